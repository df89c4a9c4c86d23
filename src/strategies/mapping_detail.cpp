/*
 * Prepares the brightening of pixels by a gradient and starts the kernels that do it. Each public
 * mapping first checks both destination and gradient against the source, then gathers tables,
 * planes and factors in a small structure that the row kernels read. WeightMapping brings in the
 * shared power tables, while LevelsMapping uses the caller's own tables and factors worked out
 * once for the picture. The structures hold references, so what they refer to must outlive the
 * run.
 */
#include "strategies/mapping_detail.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/round.h"

namespace pixora {
namespace {

constexpr int32_t kEntries = 65536;

// Entries of an exponential table for a factor of e.
constexpr double kExponentialScale = 5909.0;

constexpr double kHighestLevel = std::numeric_limits<int32_t>::max();

struct PowerTables {
    // Counting from 1 gives sample 0 the logarithm 0 instead of minus infinity.
    double logarithm[kEntries];     // of i + 1
    // Runs from 1 at entry 0 to 65536 at the last one, which no longer fits into 16 bits.
    int32_t exponential[kEntries];  // 65536 to the power i / 65535, rounded

    PowerTables() {
        const double logarithmOf65536 = 11.090354888959125;
        for (int32_t i = 0; i < kEntries; ++i) {
            logarithm[i] = std::log(i + 1.0);
            exponential[i] = static_cast<int32_t>(std::exp(i / 65535.0 * logarithmOf65536) + 0.5);
        }
    }
};

const PowerTables& Powers() {
    // Built on the first call, and the language makes other threads wait until that is done. The
    // tables take 768 KB, too much for a stack, and later calls only read them.
    static const PowerTables tables;
    return tables;
}

struct WeightMapping {
    const RuleTable& table;
    Plane<const uint16_t> gradient;
    double dWeight;
    const PowerTables& powers;
    const SaturationTables& saturation;
};

struct LevelsMapping {
    const RuleTable& table;
    Plane<const uint16_t> gradient;
    const DetailLevels& levels;
    double dScale;   // from the tones of the picture to those of the table
    double dBase;    // the table's value for the darkest tones that count
    double dFactor;  // from the tones of the table back to those of the picture
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mapping_detail.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

HRESULT CheckMapping(const PixelBuffer& source, const PixelBuffer& destination, const PixelBuffer& gradient) {
    const HRESULT hr = CheckMapping(source, destination);
    // The gradient is held to the same rule as a destination: it needs pixels and must cover the
    // source.
    return FAILED(hr) ? hr : CheckMapping(source, gradient);
}

}  // namespace

std::span<const int32_t> CRGBDetailMappingStrategy::Exponentials() {
    return Powers().exponential;
}

HRESULT CRGBDetailMappingStrategy::DoMappingWeightAndSaturationEx(
    const RuleTable& table, const SaturationTables& saturation, const PixelBuffer& source,
    const PixelBuffer& destination, const PixelBuffer& gradient, double dWeight) {
    const HRESULT hr = CheckMapping(source, destination, gradient);
    if (FAILED(hr)) return hr;
    const WeightMapping mapping{.table = table,
                                .gradient = gradient.View(),
                                .dWeight = dWeight,
                                .powers = Powers(),
                                .saturation = saturation};
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(MapByGradient<WeightMapping>)>;
    return Kernel::Run(source.View(), destination.View(), mapping);
}

HRESULT CRGBDetailMappingStrategy::ApplyMappingDetailFnv(const RuleTable& table, const PixelBuffer& source,
                                                         const PixelBuffer& destination,
                                                         const PixelBuffer& gradient,
                                                         const DetailLevels& levels) {
    const HRESULT hr = CheckMapping(source, destination, gradient);
    if (FAILED(hr)) return hr;

    const int32_t boundary = table.nBoundary;
    const double range = levels.dHigh - levels.dLow;
    // Without a spread of tones, dark stays 0 and the division by the range is skipped.
    int32_t dark = 0;
    if (range > 0) {
        // The dark point lies at 0.8 of the mean, as a share of the range. With tones from 1000 to
        // 11000 and a mean of 3750 this is (3000 - 1000) / 10000 = 0.2, entry 13107 for a boundary
        // of 65535. A mean too close to the low end would give a negative share, so that becomes
        // 0.
        const double share = std::max(levels.dMean * 0.8 - levels.dLow, 0.0) / range;
        dark = std::min(Round(share * boundary), boundary);
    }
    const int32_t base = table.entry[dark];
    // The table's climb from the dark point to its end; it can be 0 or negative, depending on the
    // table.
    const int32_t rise = table.entry[boundary] - base;
    // With a range of 10000, a boundary of 65535 and a rise of 40000, dScale is 6.5535 and dFactor
    // 0.25. A table without a rise gets the factor 1, since the range cannot be divided by 0.
    const LevelsMapping mapping{.table = table,
                                .gradient = gradient.View(),
                                .levels = levels,
                                .dScale = range > 0 ? boundary / range : 0,
                                .dBase = static_cast<double>(base),
                                .dFactor = rise != 0 ? range / rise : 1};
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(MapByGradient<LevelsMapping>)>;
    return Kernel::Run(source.View(), destination.View(), mapping);
}

}  // namespace pixora
