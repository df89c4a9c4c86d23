#pragma once

#include <mutex>

#include "bridges/companion.h"
#include "masks/shape_maker.h"
#include "pixora/companions/blur.h"

namespace pixora {

// The object of the blur module that draws the focus masks of a buffer, made by the first draw.
class FocusStrategy {
public:
    // Blocks may ask side by side. E_POINTER without the module.
    HRESULT Get(IBlur*& pLensBlurStrategy);

private:
    std::mutex m_lock;
    CompanionHandle<IBlur> m_pLensBlurStrategy;
};

// Masks that are empty in a zone of focus and full away from it. Entry is CircleFocusInfo or LinearFocusInfo.
template <class Entry>
class CFocusAdjustment final : public ShapeMaker<Entry> {
public:
    explicit CFocusAdjustment(Kept& kept) : m_strategy(kept.Get<FocusStrategy>()) {}

    MaskFormat Format() const override;
    HRESULT GetMask(const Entry& focus, const MVRECT& picture, const MVRECT& rect,
                    const BufferData& mask) const override;

private:
    Entry TakeIn(Entry focus, const RecordTarget& target) const override;
    bool IsSame(const Entry& a, const Entry& b) const override;

    FocusStrategy& m_strategy;
};

extern template class CFocusAdjustment<CircleFocusInfo>;
extern template class CFocusAdjustment<LinearFocusInfo>;

}  // namespace pixora
