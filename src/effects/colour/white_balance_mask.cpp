/*
 * Applies several white balances to one picture, each through its own mask. Every mask's setting
 * first becomes a matrix of its own; all matrices then go together with their masks to one pass
 * over strips of the picture. Pictures in the working space are used as they are, others go
 * through gamma tables made for their channel boundary. The two task rows at the end share a
 * number, and the effect version picks the engine.
 */
#include "effects/colour/white_balance_mask.h"

#include <array>
#include <cmath>
#include <map>
#include <mutex>

#include "pixel/colour_strip.h"
#include "runtime/round.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

struct MaskedBalance {
    explicit MaskedBalance(const MaskView& mask) : mask(mask), share(mask) {}

    // The matrix begins with red, pixels with blue.
    const double* RowOf(int32_t channel) const { return dTransform + 3 * (ColourStrip::kRed - channel); }

    MaskView mask;
    MaskShare share;
    double dTransform[9] = {};
};

// Between encoded samples and linear light of the same range.
class GammaTables {
public:
    // Built once for each boundary and never destroyed.
    static const GammaTables& Get(int32_t nBoundary) {
        static std::mutex lock;
        static auto& tables = *new std::map<int32_t, GammaTables>;
        // The lock covers the lookup only. The reference stays good after it is released, because
        // map elements keep their address when others are added and nothing is ever erased.
        const std::lock_guard guard(lock);
        return tables.try_emplace(nBoundary, nBoundary).first->second;
    }

    explicit GammaTables(int32_t nBoundary) : nBoundary(nBoundary) {
        constexpr double kGamma = 2.22;
        const double N = nBoundary, steps = kSteps * N;
        for (int32_t i = 0; i <= nBoundary; ++i) m_decode.push_back(std::pow(i / N, kGamma) * N);
        // One entry for each tenth of a level, so a boundary of 255 needs 2551 entries here but
        // only 256 for decoding.
        for (int32_t i = 0; i <= steps; ++i) {
            const auto fine = static_cast<int32_t>(std::pow(i / steps, 1 / kGamma) * steps + 0.5);
            // Rounds tenths to the nearest level: 1274 becomes 127 and 1275 becomes 128.
            m_encode.push_back(static_cast<uint16_t>((fine + kSteps / 2) / kSteps));
        }
    }

    // A sample above the boundary counts as the boundary; a negative one must not be passed.
    double Decode(int32_t sample) const { return m_decode[std::min(sample, nBoundary)]; }
    uint16_t Encode(double linear) const {
        return m_encode[std::clamp(Round(linear * kSteps), 0, kSteps * nBoundary)];
    }

    const int32_t nBoundary;
    const CSRGBColorContext context{GammaMode::Linear};

private:
    static constexpr int32_t kSteps = 10;  // of linear light for each level

    std::vector<double> m_decode;
    std::vector<uint16_t> m_encode;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/colour/white_balance_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

template <class Temperature, class Setting>
HRESULT MaskWhiteBalanceAdjuster<Temperature, Setting>::AdjustMaskWhiteBalance(
    const PixelBuffer& input, const PixelBuffer& output, std::span<const MaskView> masks,
    const Setting& setting) const {
    CHECK_HR(CheckMasks(masks, setting.vecMaskSetting.size(), input));
    const int32_t nBoundary = input.nChannelBoundary;
    // Zero would be a divisor in the gamma tables, and more than 65535 would not fit into their
    // 16-bit results.
    if (!IsWithin(nBoundary, 1, 65535)) return E_INVALIDARG;
    const bool bLinear = input.eColorSpace == ROMMRGB_SPACE;
    std::vector<MaskedBalance> balances;
    for (size_t i = 0; i < masks.size(); ++i) {
        CWhiteBalanceSetting lights;
        // Both sides are tuples of references in the same order, so this copies the four numbers
        // of the light by position.
        Setting::Parameters(lights) = Setting::Parameters(setting.vecMaskSetting[i]);
        // The pointer holds only until the next emplace_back, which may move the elements, so it
        // must be used up within this round.
        double* const dTransform = balances.emplace_back(masks[i]).dTransform;
        CHECK_HR(bLinear ? m_colorTemperature.m_fnGetRGBTransform(lights, dTransform)
                         : m_colorTemperature.m_fnDumpTransform(lights, dTransform));
    }
    if (bLinear) return ChangeStrips<INSTRUCTION_SETS(AddBalances)>(input, output, balances, nBoundary);
    return ChangeStrips<INSTRUCTION_SETS(AddBalancesInSRGB)>(input, output, balances,
                                                             GammaTables::Get(nBoundary));
}

// The member function is defined in this source file, so another engine or setting needs its own
// line here to link.
template class MaskWhiteBalanceAdjuster<CColorTemperature, CMaskWBSettingArray>;
template class MaskWhiteBalanceAdjuster<CColorTemperature4, CMaskWBSettingArray4>;

namespace {

struct CSetWhiteBalanceMask final : LocalEditTask<CMaskWhiteBalanceAdjuster, CMaskWBSettingArray,
                                                  &CMaskWhiteBalanceAdjuster::AdjustMaskWhiteBalance> {};
struct CSetWhiteBalanceMask4 final : LocalEditTask<CMaskWhiteBalanceAdjuster4, CMaskWBSettingArray4,
                                                   &CMaskWhiteBalanceAdjuster4::AdjustMaskWhiteBalance> {};

}  // namespace

TaskRows WhiteBalanceMaskTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetWhiteBalanceMask>(TASK_WHITE_BALANCE_MASK, EFFECT_VERSION_3),
        MakeTaskRow<CSetWhiteBalanceMask4>(TASK_WHITE_BALANCE_MASK, EFFECT_VERSION_4),
    };
    return kRows;
}

}  // namespace pixora
