/*
 * Darkens or lightens pixels in place toward the edges of the uncropped picture. ApplyVignette
 * draws the mask for the part, then either blends toward an end of the range or moves each tone
 * along a curve, with the weights that GenerateEffectData made beforehand. The curve is a spline
 * through pivots that depend on the amount, stored as a table of differences, and the vignette
 * after the crop builds its own table by the same method.
 */
#include "geometry/vignette.h"

#include <immintrin.h>

#include <cstring>

#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "strategies/curve.h"
#include "strategies/mapping_rules.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

struct BlendParam {
    const VignetteWeights& weights;
    // The top of the range for a positive amount, 0 for a negative one.
    float fTarget;
};

struct ToneParam {
    const VignetteWeights& weights;
    // Borrowed from the vector in ApplyVignette, which lives until the kernel has run.
    const float* moves;
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "geometry/vignette.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

enum VignetteMode : int32_t { VIGNETTE_BY_TONE = 0, VIGNETTE_BY_BLEND = 1 };

// The pivots of a tone curve behind (0, 0), in shares of the range.
struct ToneShares {
    // One more y than x, because the last pivot stands at the end of the range and only its height
    // varies.
    double x[3], y[4];
};

ToneShares SharesOf(int32_t nAmount) {
    // Up to 100 the pivots follow s. Beyond that they follow t, which grows from 0 at 100 to 1 at
    // 300 and stays there.
    const double s = std::abs(nAmount) / 100.0, t = 0.5 * std::min(2.0, s - 1), t3 = t * t * t;
    if (nAmount > 100) {
        return {{0.0763 - 0.0663 * t, 0.19074 - 0.12074 * t, 0.48829 - 0.01869 * t},
                {0.53574 + 0.0663 * t, 0.81636 + 0.12074 * t, 0.96131 + 0.01869 * t, 1}};
    }
    // Pivots move left and up by equal distances. At 100 the first one is (0.0763, 0.53574), just
    // where the branch above starts with t = 0.
    if (nAmount > 0) {
        return {{0.30602 - 0.22972 * s, 0.50355 - 0.31281 * s, 0.7248 - 0.23651 * s},
                {0.30602 + 0.22972 * s, 0.50355 + 0.31281 * s, 0.7248 + 0.23651 * s, 1}};
    }
    // An amount of 0 comes here and gives each x its own y, so nothing moves. At -100 even the
    // brightest sample falls, to 0.64 of the range.
    if (nAmount >= -100) {
        return {{0.38148 + 0.27924 * s, 0.57984 + 0.31281 * s, 0.8011 + 0.18201 * s},
                {0.38148 - 0.27924 * s, 0.57984 - 0.31281 * s, 0.8011 - 0.18201 * s, 1 - 0.36 * s}};
    }
    return {{0.66072 + 0.06928 * t, 0.89265 + 0.05735 * t, 0.98311 + 0.00889 * t3},
            {0.10224 - 0.06928 * t, 0.26703 - 0.19735 * t, 0.61909 - 0.53206 * t3, 0.61909 - 0.49 * t3}};
}

}  // namespace

// The boundary may be at most 65535, as the table of moves has 65536 entries.
HRESULT CVignette::m_fnCreateToneMapping(int32_t nBoundary, int32_t nAmount, std::vector<float>& moves) {
    const ToneShares shares = SharesOf(nAmount);
    int32_t x[5] = {0, 0, 0, 0, nBoundary}, y[5] = {};
    for (int i = 0; i < 3; ++i) x[i + 1] = static_cast<int32_t>(shares.x[i] * nBoundary + 0.5);
    for (int i = 0; i < 4; ++i) y[i + 1] = static_cast<int32_t>(shares.y[i] * nBoundary + 0.5);

    // Under a tiny boundary two pivots may fall on one sample.
    const auto rise = [&](int i) {
        return static_cast<double>(y[i + 1] - y[i]) / std::max(x[i + 1] - x[i], 1);
    };
    double slopes[5] = {rise(0)};
    // Each slope mixes the rise ahead with the slope just computed, so they have to be filled from
    // left to right.
    slopes[1] = (nAmount > 0 ? 0.42 : 0.5) * (rise(1) + slopes[0]);
    slopes[2] = (nAmount > 100 ? 0.1 : 0.5) * (rise(2) + slopes[1]);
    slopes[3] = nAmount > 0 ? rise(3) : 0.5 * (rise(3) + slopes[2]);
    // The curve flattens toward the top as the amount grows: 0.35 at 50, 0.1 at 100 and 0.02 at
    // 300.
    slopes[4] = nAmount > 100 ? 0.5 * (1 - 0.5 * (nAmount / 100.0 - 1)) + 0.02
                : nAmount > 0 ? 0.5 * (1 - nAmount / 100.0) + 0.1
                              : slopes[3];

    CC1SplineStrategy curve;
    std::vector<uint32_t> table(nBoundary + 1);
    CHECK_HR(curve.SetPivotsWithSlope(x, y, slopes, 5, nBoundary));
    CHECK_HR(curve.GenerateMappingTable(table.data(), nBoundary));
    moves.assign(65536, 0.0f);
    // The table is unsigned, so each value is made signed before the subtraction; a darker tone
    // gives a negative move.
    for (int32_t i = 0; i <= nBoundary; ++i)
        moves[i] = static_cast<float>(static_cast<int32_t>(table[i]) - i);
    return S_OK;
}

HRESULT CVignette::ApplyVignette(const PixelBuffer& pixels, const PicturePart& part,
                                 const CVignetteSetting& setting, const CVignetteData& data) const {
    CHECK_PTR(pixels.pBuffer);
    // Any other mode counts as success and leaves the pixels alone.
    if (setting.nMode != VIGNETTE_BY_TONE && setting.nMode != VIGNETTE_BY_BLEND) return S_OK;
    VignetteMask mask;
    // The amount limits the mask as well: at -60 its bytes rise to 153.
    CHECK_HR(GetVignetteMask(setting, std::abs(setting.nAmount), part, mask));
    const int32_t boundary = pixels.nChannelBoundary;
    if (setting.nMode == VIGNETTE_BY_BLEND) {
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(BlendToEdgeColour)>::Run(
            mask.View(), pixels.View(),
            {data.weights, static_cast<float>(setting.nAmount > 0 ? boundary : 0)});
    }
    std::vector<float> moves;
    CHECK_HR(m_fnCreateToneMapping(boundary, setting.nAmount, moves));
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(ChangeEdgeTones)>::Run(
        mask.View(), pixels.View(), {data.weights, moves.data(), boundary});
}

// ---- Tasks ----

namespace {

struct CSetVignette final : EffectTask<CVignette, CVignetteSetting, CVignetteData> {
    HRESULT Process(const Call& call) const override {
        const SourceInfo& info = call.source;
        // The whole picture's size goes along with the output rectangle, so the mask of a block
        // fits those of its neighbours.
        const PicturePart part{info.picture.nWidth, info.picture.nHeight, info.rectOutput};
        return engine().ApplyVignette(call.out.Sub(info.OutputInInput()), part, call.setting, *call.data);
    }
};

}  // namespace

// TASK_VIGNETTE_MASK has no row: each block draws the cells under its own rectangle.
TaskRows VignetteTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetVignette>(TASK_VIGNETTE, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
