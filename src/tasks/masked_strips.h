// What the engines have in common that change strips of pixels through masks.
#pragma once

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "pixel/change_strips.h"
#include "tasks/mask_view.h"

namespace pixora {

// E_INVALIDARG unless there are entries, and for each a mask that suits the picture.
HRESULT CheckMasks(std::span<const MaskView> masks, size_t nEntries, const PixelBuffer& picture);

// For engines without a path for 8-bit sRGB: E_NOTIMPL for that, E_FAIL for any other space.
HRESULT NeedsWorkingSpace(const PixelBuffer& picture);

// Positive shares go to the nearest whole number; of an odd maximum, a trifle less than a half goes up too.
// Stored edits rely on what each tool does with negative ones.
enum class ShareRounding {
    TowardsZero,   // after a half is added, so a full mask gives -99 of -100
    Down,          // after a half is added, so a full mask gives -100 of -100: no saturation is left
    AwayFromZero,  // halves, as for positive ones
    None,
};

// The part of an amount that the sample of a mask gives.
class MaskShare {
public:
    // `bNegative` is the sign of the amounts that Of will be given. A share that is rounded TowardsZero, or
    // not at all, serves both signs.
    explicit MaskShare(const MaskView& mask, ShareRounding eRounding = ShareRounding::TowardsZero,
                       bool bNegative = false);

    template <class T = int32_t>
    [[gnu::always_inline]] T Of(double amount, int32_t sample) const {
        return static_cast<T>((amount * sample + m_dOffset) * m_dPerMaximum);
    }

private:
    double m_dOffset = 0;
    double m_dPerMaximum;
};

// An amount for each mask. Where masks overlap, their shares add up.
class MaskAmounts {
public:
    MaskAmounts(const MaskView& mask, int32_t nAmount, ShareRounding eRounding) {
        Add(mask, nAmount, eRounding);
    }

    // `amount` is a member of an entry or a function of it.
    template <class Entry, class Amount>
    MaskAmounts(std::span<const MaskView> masks, const std::vector<Entry>& entries, Amount amount,
                ShareRounding eRounding) {
        for (size_t i = 0; i < masks.size(); ++i) Add(masks[i], std::invoke(amount, entries[i]), eRounding);
    }

    // Those with an amount.
    std::span<const MaskView> Masks() const { return m_masks; }

    // The same, seen through a rectangle that lies inside the masks.
    MaskAmounts Sub(const MVRECT& rect) const;

    // What all masks give to each pixel of a strip. False: none covers any of them, and `sums` is not
    // written.
    template <class T>
    [[gnu::always_inline]] bool Sum(const RowStrip& strip, StripOf<T>& __restrict sums) const {
        const int32_t count = strip.count;
        bool bCovered = false;
        for (size_t n = 0; n < m_masks.size(); ++n) {
            StripOf<> samples;
            if (!m_masks[n].ReadStrip(strip.x, strip.y, count, samples)) continue;
            if (!std::exchange(bCovered, true)) std::fill_n(sums, count, T{0});
            const Term term = m_terms[n];
            for (int32_t i = 0; i < count; ++i) sums[i] += term.share.Of<T>(term.dAmount, samples[i]);
        }
        return bCovered;
    }

private:
    struct Term {
        double dAmount;
        MaskShare share;
    };

    void Add(const MaskView& mask, int32_t nAmount, ShareRounding eRounding);

    std::vector<MaskView> m_masks;
    std::vector<Term> m_terms;
};

// The percentage that a sum of amounts stands for in clarity and sharpness: each further full mask, up to
// three, adds twice as much as the one before, or takes half as much away. From -175 to 700.
template <class T>
[[gnu::always_inline]] inline T StackedStrength(T sum) {
    const auto between = [=](T low, T high) { return std::min(std::max(sum, low), high); };
    return between(-100, 100) + 2 * (between(100, 200) - 100) + 4 * (between(200, 300) - 200) +
           (between(-200, -100) + 100) / 2 + (between(-300, -200) + 200) / 4;
}

// A block that is changed in place by an engine that blurs it.
struct BlockWithMargin {
    PixelBuffer pixels;
    MVRECT wanted;  // the rest is only read
    int32_t nImgWidth = 0;
    int32_t nImgHeight = 0;
};

struct BlurBox {
    MVRECT box;     // holds what masks cover
    MVRECT around;  // the same with its margin

    MVRECT BoxInAround() const { return RelativeTo(box, around); }
};

// What has to be blurred for the wanted pixels that the masks cover. No box reaches into the margin of
// another, so they can be changed one after the other.
HRESULT FindBlurBoxes(std::span<const MaskView> masks, const BlockWithMargin& block, int32_t nMargin,
                      std::vector<BlurBox>& boxes);

}  // namespace pixora
