/*
 * Hands circle and linear focus entries to the blur module, whose IBlur object draws the mask.
 * Both kinds run through the same CFocusAdjustment methods, which take from FocusKind what
 * differs: names, lengths, angle and draw call. TakeIn scales an entry for the picture, IsSame
 * compares two entries, and GetMask fetches the IBlur object from FocusStrategy before it draws.
 */
#include "masks/focus_mask.h"

#include <tuple>

#include "bridges/draxil_loader.h"

namespace pixora {
namespace {

template <class Entry>
struct FocusKind;

template <>
struct FocusKind<CircleFocusInfo> {
    static constexpr const char *kName = "CircleFocus", *kLength = "Radius";

    // The tuple holds references, so TakeIn can change an entry through it and IsSame can compare
    // two without copying.
    static auto Lengths(auto& r) { return std::tie(r.fCenterX, r.fCenterY, r.fInnerRadius, r.fOuterRadius); }
    // A constant, so the comparison of angles in IsSame never tells two circles apart.
    static float Angle(const CircleFocusInfo&) { return 0; }

    static HRESULT Draw(IBlur& blur, const FocusMaskTarget& target, const CircleFocusInfo& r) {
        const CircleFocus focus{r.fCenterX, r.fCenterY, r.fInnerRadius, r.fOuterRadius};
        return blur.DrawCircleFocusMask(&target, target.nImageWidth, target.nImageHeight, &focus);
    }
};

template <>
struct FocusKind<LinearFocusInfo> {
    static constexpr const char *kName = "LinearFocus", *kLength = "Dist";

    static auto Lengths(auto& r) { return std::tie(r.fCenterX, r.fCenterY, r.fInnerDist, r.fOuterDist); }
    static float Angle(const LinearFocusInfo& r) { return r.fLinearParam; }

    static HRESULT Draw(IBlur& blur, const FocusMaskTarget& target, const LinearFocusInfo& r) {
        const LinearFocus focus{r.fCenterX, r.fCenterY, r.fLinearParam, r.fInnerDist, r.fOuterDist};
        return blur.DrawLinearFocusMask(&target, target.nImageWidth, target.nImageHeight, &focus);
    }
};

}  // namespace

HRESULT FocusStrategy::Get(IBlur*& pLensBlurStrategy) {
    // Held through both the test and the creation, so that blocks asking together share one
    // object. While the handle is empty, each call tries again.
    const std::lock_guard lock(m_lock);
    if (!m_pLensBlurStrategy) {
        const auto pLoader = g_DraxilLoaderPtr.Get();
        CHECK_PTR(pLoader);
        CHECK_HR(pLoader->CreateBlur(m_pLensBlurStrategy, EFFECT_VERSION_7));
    }
    pLensBlurStrategy = m_pLensBlurStrategy.get();
    return S_OK;
}

template <class Entry>
MaskFormat CFocusAdjustment<Entry>::Format() const {
    return {FocusKind<Entry>::kName, PF_GRAY16, kOutOfFocus};
}

template <class Entry>
Entry CFocusAdjustment<Entry>::TakeIn(Entry focus, const RecordTarget& target) const {
    using Kind = FocusKind<Entry>;
    const auto [x, y, inner, outer] = Kind::Lengths(focus);
    // The bindings name the members of `focus` itself, so this scales the entry that is returned.
    // An angle is not among the lengths and stays as it is.
    for (float* pLength : {&x, &y, &inner, &outer}) *pLength = target.Scaled(*pLength);
    DbgLog("[MaskInfo] Circle Mask ID: (%d) Center(%f,%f) Inner%s(%f) Outer%s(%f)", focus.nMaskID, x, y,
           Kind::kLength, inner, Kind::kLength, outer);
    return focus;
}

template <class Entry>
bool CFocusAdjustment<Entry>::IsSame(const Entry& a, const Entry& b) const {
    using Kind = FocusKind<Entry>;
    return Kind::Lengths(a) == Kind::Lengths(b) && Kind::Angle(a) == Kind::Angle(b);
}

template <class Entry>
HRESULT CFocusAdjustment<Entry>::GetMask(const Entry& focus, const MVRECT& picture, const MVRECT& rect,
                                         const BufferData& mask) const {
    IBlur* pLensBlurStrategy = nullptr;
    CHECK_HR(m_strategy.Get(pLensBlurStrategy));
    // The buffer covers `rect` alone, but the image size is the whole picture's. A block that
    // starts at (100, 50) passes 100 and 50 as its origin.
    const FocusMaskTarget target{.nWidth = mask.nWidth,
                                 .nHeight = mask.nHeight,
                                 .nStride = mask.nStride,
                                 .pData = mask.pBuffer,
                                 .nROILeft = rect.left,
                                 .nROITop = rect.top,
                                 .nImageWidth = picture.Width(),
                                 .nImageHeight = picture.Height()};
    return FocusKind<Entry>::Draw(*pLensBlurStrategy, target, focus);
}

// The header declares these two as extern, so another Entry needs a FocusKind above and a line
// here.
template class CFocusAdjustment<CircleFocusInfo>;
template class CFocusAdjustment<LinearFocusInfo>;

}  // namespace pixora
