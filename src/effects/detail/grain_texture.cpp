/*
 * Makes Gaussian noise from one fixed sequence of uniform values, with the same result however the
 * work is divided. In each round one part advances the generator and notes its state at the start
 * of each stretch, while the others turn the stretches noted in the round before into texels. The
 * polar method drops some pairs, so the length of a stretch is known only afterwards. The
 * stretches are then copied one behind the other until the output is full.
 */
#include "effects/detail/grain_texture.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/each_row.h"

namespace pixora {
namespace {

// Subtract-with-carry on fractions of 48 bits, with the lags 5 and 12.
class UniformSource {
public:
    static constexpr size_t kBatch = 1024;

    UniformSource() {
        uint64_t seed = 19780503;
        const auto next = [&] { return seed = seed * 40014 % 2147483563; };
        // The seeds go to the end of the array, because NextBatch begins by moving the last 12
        // values to the front.
        for (int64_t& value : std::span(m_values).last(kLongLag)) {
            // This number has a statement of its own: the order of two calls within one sum is not
            // fixed, and the whole sequence depends on it.
            const uint64_t high = next() << 16;
            value = static_cast<int64_t>(high + next() % 65536);
        }
    }

    // The next values, in units of 2^-48.
    std::span<const int64_t> NextBatch() {
        std::copy_n(m_values + kBatch, kLongLag, m_values);
        int64_t borrow = m_nBorrow;
        for (size_t i = kLongLag; i < kLongLag + kBatch; ++i) {
            const int64_t difference = m_values[i - kShortLag] - m_values[i - kLongLag] + borrow;
            // For 3 - 5 the difference is -2. The shift makes its sign a borrow of -1, and the
            // mask turns the value into 2^48 - 2.
            borrow = difference >> 63;
            m_values[i] = difference & ((int64_t{1} << 48) - 1);
        }
        m_nBorrow = borrow;
        return std::span(m_values).last(kBatch);
    }

private:
    static constexpr size_t kShortLag = 5, kLongLag = 12;

    int64_t m_values[kLongLag + kBatch] = {};
    int64_t m_nBorrow = 0;  // 0 or -1
};

// A stretch of the sequence that one worker makes. Some values are thrown away, so only afterwards is it
// known where the next stretch belongs.
struct Stretch {
    UniformSource source;
    size_t nTexels = 0;
};

// Marsaglia's polar method.
void MakeTexels(Stretch& stretch, size_t nBatches, const uint16_t* pGrainAdjuestTable, uint16_t* pTexels) {
    uint16_t* texel = pTexels;
    for (size_t batch = 0; batch < nBatches; ++batch) {
        const std::span<const int64_t> uniform = stretch.source.NextBatch();
        double inCircle[UniformSource::kBatch];
        size_t count = 0;
        for (size_t i = 0; i < uniform.size(); i += 2) {
            const double a = inCircle[count] = static_cast<double>(uniform[i]) * 0x1p-47 - 1;
            const double b = inCircle[count + 1] = static_cast<double>(uniform[i + 1]) * 0x1p-47 - 1;
            // Each pair is written, but count moves on only for one inside the unit circle, so the
            // next pair overwrites a rejected one.
            count += 2 * (a * a + b * b < 1);
        }
        for (size_t i = 0; i < count; i += 2) {
            const double a = inCircle[i], b = inCircle[i + 1], square = a * a + b * b;
            const double factor = std::sqrt(std::log(square) * -2 / square);
            for (const double gaussian : {a * factor, b * factor}) {
                // The range 0 to 1 spans 4.5 standard deviations on either side, and values beyond
                // it are dropped, not clamped. A pair of exact zeros gives an infinite factor and
                // then NaN, which fails both comparisons.
                const double value = gaussian * (1.0 / 9) + 0.5;
                if (value >= 0 && value <= 1)
                    *texel++ = pGrainAdjuestTable[static_cast<int32_t>(65535 * value)];
            }
        }
    }
    stretch.nTexels = texel - pTexels;
}

// Pulls all levels but the ends towards the middle.
std::vector<uint16_t> AdjustTable() {
    std::vector<uint16_t> table(65536);
    for (int32_t i = 0; i < 65536; ++i) {
        // The exponent below 1 lifts the lower half, so 16384 becomes about 20882, and the upper
        // half mirrors this. The ends stay 0 and 65535.
        table[i] = static_cast<uint16_t>(i < 32768 ? 32768 * std::pow(i / 32768.0, 0.65)
                                                   : 65535 - 32767 * std::pow((65535 - i) / 32767.0, 0.65));
    }
    return table;
}

}  // namespace

HRESULT GenerateGrainTexture(uint16_t* pTexels, size_t nTexels) {
    const std::vector<uint16_t> adjusted = AdjustTable();
    std::vector<Stretch> stretches(RegionPartCount()), next(stretches.size());
    // A request for 3 texels takes one batch for each stretch. Large ones take rounds of at most
    // 128 batches, which bounds the scratch memory.
    const size_t batches = std::min<size_t>(nTexels / stretches.size() / UniformSource::kBatch + 1, 128);
    const size_t room = batches * UniformSource::kBatch;
    const auto made = platform::Pages::Scratch(room * stretches.size() * sizeof(uint16_t));
    CHECK_ALLOC(made);
    const Plane<uint16_t> rows{made.Data<uint16_t>(), static_cast<int32_t>(room),
                               static_cast<int32_t>(stretches.size()), room};

    // The uniform values are cheap but come in order: one worker runs ahead through those of the next round,
    // while the others make theirs once more for the logarithms.
    UniformSource source;
    const auto runAhead = [&] {
        for (Stretch& stretch : next) {
            stretch.source = source;
            for (size_t i = 0; i < batches; ++i) source.NextBatch();
        }
        return S_OK;
    };
    runAhead();
    while (nTexels > 0) {
        // The swap has to come before the parts start: part 0 overwrites next while the others
        // read stretches.
        stretches.swap(next);
        CHECK_HR(RunParts(rows.height + 1, [&](int32_t part) {
            if (part == 0) return runAhead();
            MakeTexels(stretches[part - 1], batches, adjusted.data(), rows.Row(part - 1));
            return S_OK;
        }));
        // With stretches of 800 and 810 texels and 1000 still wanted, the starts are 0, 800 and
        // 1000, so the second stretch gives only its first 200.
        std::vector<size_t> starts{0};
        for (const Stretch& stretch : stretches)
            starts.push_back(std::min(starts.back() + stretch.nTexels, nTexels));
        CHECK_HR(ForEachRow(rows.Rect(), [&](int32_t y) {
            std::copy_n(rows.Row(y), starts[y + 1] - starts[y], pTexels + starts[y]);
        }));
        pTexels += starts.back();
        nTexels -= starts.back();
    }
    return S_OK;
}

}  // namespace pixora
