/*
 * Turns five execution orders into tables at compile time, so that a rank is one array lookup.
 * Order A is written out in full and the others are derived from it by removing and moving tasks,
 * E by way of C, so a change in A reaches them too. RanksOf then numbers the tasks of each order
 * from 1, and GetExecutionRank reads the result.
 */
#include "tasks/task_order.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace pixora {
namespace {

// A list of tasks in execution order. The other orders are told by what they change in the first one.
struct Order {
    // The longest orders hold 91 tasks. Past 96 the constants would no longer compile, since
    // constant evaluation refuses a write outside the array.
    std::array<TaskID, 96> tasks{};
    size_t nCount = 0;

    constexpr Order(std::initializer_list<TaskID> list) : nCount(list.size()) {
        std::copy(list.begin(), list.end(), tasks.begin());
    }

    constexpr Order Without(std::initializer_list<TaskID> removed) const {
        // There is no default constructor, so the empty braces call the list constructor with no
        // tasks and nCount starts at 0.
        Order order{};
        for (size_t i = 0; i < nCount; ++i) {
            if (std::find(removed.begin(), removed.end(), tasks[i]) == removed.end()) order.Append(tasks[i]);
        }
        return order;
    }

    // Puts the tasks behind `place`, whether they stood elsewhere or are new.
    constexpr Order WithBehind(TaskID place, std::initializer_list<TaskID> moved) const {
        // The moved tasks are taken out first, so none stands twice. If `place` is missing, or is
        // itself among them, they are not put back and vanish from the order.
        const Order others = Without(moved);
        Order order{};
        for (size_t i = 0; i < others.nCount; ++i) {
            order.Append(others.tasks[i]);
            if (others.tasks[i] != place) continue;
            for (const TaskID task : moved) order.Append(task);
        }
        return order;
    }

    constexpr void Append(TaskID task) { tasks[nCount++] = task; }
};

// TASK_BLACK_WHITE and TASK_LIQUIFY are not listed, so they have rank 0 here and in B and D, which
// do not add them.
constexpr Order kOrderA = {
    TASK_LENS_CORRECT_INFO,
    TASK_DETECT_AUTO_WHITE_BALANCE,
    TASK_DETECT_SPOT,
    TASK_VELMOR_DENOISE,
    TASK_VELMOR_HDR,
    TASK_VELMOR_NEW_SEGMENT,
    TASK_VELMOR_PROPERTY,
    TASK_NOISE_INFO,
    TASK_SHARPNESS_INFO,
    TASK_VIGNETTE_MASK,
    TASK_BLUR_INFO,
    TASK_SPOT_REMOVE,
    TASK_GENERATE_SPOT,
    TASK_WRINKLE_REMOVE,
    TASK_OBJECT_REMOVE,
    TASK_GENERATE_OBJECT,
    TASK_ADD_BRUSH_POINT,
    TASK_NOISE,
    TASK_GENERATE_WARP,
    TASK_APPLY_SPOT,
    TASK_APPLY_OBJECT,
    TASK_APPLY_WARP,
    TASK_VIGNETTE,
    TASK_LENS_CORRECT,
    TASK_CREATE_BRUSH,
    TASK_COLOR_SPLASH_INFO,
    TASK_COLOR_SPLASH_MASK_INFO,
    TASK_NOISE_MASK,
    TASK_WHITE_BALANCE,
    TASK_LIGHT_INFO,
    TASK_DETECT_AUTO_TONE,
    TASK_RED_EYE_RECOVERY,
    TASK_WHITE_BALANCE_MASK,
    TASK_LIGHT,
    TASK_HDR_INFO,
    TASK_HDR,
    TASK_CAMERA_CORRECT_EXPOSURE,
    TASK_EXPOSURE_MASK,
    TASK_CAMERA_CORRECT,
    TASK_TONE,
    TASK_TONE_MASK,
    TASK_DETECT_AUTO_SATURATION,
    TASK_LEVEL_HISTOGRAM,
    TASK_LEVEL,
    TASK_LEVEL_RGB_HISTOGRAM,
    TASK_LEVEL_RGB,
    TASK_TONE_CURVE_TAT_MAP,
    TASK_TONE_CURVE_HISTOGRAM,
    TASK_TONE_CURVE_RGB,
    TASK_TONE_CURVE_RGB_HISTOGRAM,
    TASK_TONE_CURVE,
    TASK_CLARITY,
    TASK_CLARITY_MASK,
    TASK_SATURATION,
    TASK_SATURATION_MASK,
    TASK_HSL_TAT_MAP,
    TASK_HSL_COLOR,
    TASK_HSL_COLOR_MASK,
    TASK_SPLIT_TONE,
    TASK_DETECT_RED_EYE,
    TASK_EYE_BAG_REMOVAL_INFO,
    TASK_EYE_BAG_REMOVAL,
    TASK_TOOTH_WHITENING,
    TASK_DODGE_BURN,
    TASK_BLACK_WHITE_MASK,
    TASK_COLOR_SPLASH,
    TASK_COLOR_SPLASH_MASK,
    TASK_HUE_SHIFT,
    TASK_BW_TINT,
    TASK_BW_TINT_MASKS,
    TASK_COLOR_REPLACE,
    TASK_COLOR_REPLACE_MASK,
    TASK_BLUR_MASK,
    TASK_LENS_BLUR_MASK,
    TASK_MEAN_BLUR_MASKS,
    TASK_SKIN_SMOOTH,
    TASK_SKIN_TONE_INFO,
    TASK_SKIN_TONE,
    TASK_SHARPNESS,
    TASK_SHARPNESS_MASK,
    TASK_GRAIN,
    TASK_EYE_ENLARGE,
    TASK_FACE_THINNING,
    TASK_SHOW_MASK,
    TASK_CROP_ROTATE,
    TASK_POST_VIGNETTE,
    TASK_OUTPUT_BUFFER,
    TASK_HISTOGRAM,
    TASK_RELEASE_DENOISE,
};

// The corrections land directly behind TASK_LIGHT_INFO and so ahead of TASK_DETECT_AUTO_TONE. The
// two removed tasks drop to rank 0 and would run first if a list held them.
constexpr Order kOrderB =
    kOrderA.Without({TASK_VELMOR_DENOISE, TASK_VELMOR_HDR})
        .WithBehind(TASK_LENS_CORRECT, {TASK_SKIN_TONE_INFO})
        .WithBehind(TASK_LIGHT_INFO, {TASK_CAMERA_CORRECT_EXPOSURE, TASK_EXPOSURE_MASK, TASK_CAMERA_CORRECT});

constexpr Order kOrderC =
    kOrderA.WithBehind(TASK_CREATE_BRUSH, {TASK_HSL_COLOR_MASK})
        .WithBehind(TASK_OBJECT_REMOVE, {TASK_WRINKLE_REMOVE})
        .WithBehind(TASK_LENS_CORRECT, {TASK_SKIN_TONE_INFO})
        .WithBehind(TASK_WHITE_BALANCE_MASK, {TASK_DETECT_RED_EYE, TASK_HSL_TAT_MAP, TASK_COLOR_REPLACE,
                                              TASK_COLOR_REPLACE_MASK, TASK_BLACK_WHITE})
        .WithBehind(TASK_SHOW_MASK, {TASK_LIQUIFY});

constexpr Order kOrderD = kOrderA.WithBehind(TASK_HSL_COLOR_MASK, {TASK_CAMERA_CORRECT});
// The place differs from D because C has moved TASK_HSL_COLOR_MASK up behind TASK_CREATE_BRUSH;
// behind the mask, TASK_CAMERA_CORRECT would run before TASK_WHITE_BALANCE.
constexpr Order kOrderE = kOrderC.WithBehind(TASK_HSL_COLOR, {TASK_CAMERA_CORRECT});

// Identifiers are below 1024, those of the sibling libraries above 0x100000.
constexpr size_t kIndexSize = 2048;
constexpr size_t IndexOf(TaskID task) {
    const auto id = static_cast<uint32_t>(task);
    // Only the low ten bits and bit 20 may be set. Bit 20 shifts down to 1024, so 0x100017 becomes
    // 23 + 1024 = 1047. Anything else shares entry 0; an order that listed such an identifier
    // would give its rank to every unknown task.
    return (id & ~0x1003FFu) ? 0 : (id & 0x3FF) | (id >> 10);
}

using Ranks = std::array<uint8_t, kIndexSize>;

constexpr Ranks RanksOf(const Order& order) {
    Ranks ranks{};
    for (size_t i = 0; i < order.nCount; ++i) ranks[IndexOf(order.tasks[i])] = static_cast<uint8_t>(i + 1);
    return ranks;
}

constexpr Ranks kRanks[] = {RanksOf(kOrderA), RanksOf(kOrderB), RanksOf(kOrderC), RanksOf(kOrderD),
                            RanksOf(kOrderE)};

}  // namespace

int32_t GetExecutionRank(ExecutionOrder order, TaskID task) {
    // The tables stand in the sequence of the enumerators, and `order` is not checked against
    // them.
    return kRanks[order][IndexOf(task)];
}

}  // namespace pixora
