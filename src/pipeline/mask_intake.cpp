// The way of the host's mask records to those who keep them.
#include "masks/brush_strokes.h"
#include "pipeline/all_masks.h"
#include "pipeline/master_image.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// Tells a store the scale and size of the picture that the host's coordinates are meant for.
RecordTarget TargetOf(const SourceInfo& source) {
    return {source.fHostScale, source.picture.nWidth, source.picture.nHeight};
}

// For records that live with a buffer or the information image. Those that belong to the picture
// are taken from m_kept instead.
RecordStore& StoreOf(const MaskKind& kind, Renderer& renderer) {
    return kind.store(renderer.Services().buffer);
}

CBrushInfoContainer& BrushesIn(Renderer& renderer) {
    return renderer.Services().buffer.Get<CBrushInfoContainer>();
}

// The brush masks of which a buffer has strokes, or that its tasks name.
std::set<int32_t> BrushesOf(CImage& image) {
    // Collects from three places: masks with strokes in the buffer, masks named by the current
    // edits, and masks the renderer was last given. Missing one of them would let strokes be
    // forgotten that are still wanted.
    std::set<int32_t> brushes;
    image.WithRenderer([&](Renderer& renderer, const RenderRequest& edits) {
        brushes = BrushesIn(renderer).PaintedMasks();
        for (const MaskSet& masks : {NamedMasks(edits), renderer.Masks().LastNamed()}) {
            for (const MaskRef& mask : masks) {
                if (mask.nMaskType == MASK_TYPE_BRUSH) brushes.insert(mask.nMaskID);
            }
        }
        return S_OK;
    });
    return brushes;
}

// Answers clear(store) and gives back the memory of what that has taken away.
template <class Clear>
HRESULT ClearIn(Renderer& renderer, const MaskKind& kind, Clear clear) {
    // The clearing has to come first, since only then is the mask data out of date. The release
    // follows even if the clearing failed.
    const HRESULT hr = clear(StoreOf(kind, renderer));
    renderer.Services().buffer.Get<MaskData>().ReleaseOutdated();
    return hr;
}

template <class Clear>
HRESULT ClearIn(CImage& image, const MaskKind& kind, Clear clear) {
    return image.WithRenderer(
        [&](Renderer& renderer, const RenderRequest&) { return ClearIn(renderer, kind, clear); });
}

}  // namespace

// At ratio 1 the size is that of the host's own buffer.
RecordTarget CMasterImage::FullPicture() const {
    return TargetOf(m_Property.SourceAt(1.0f, m_Property.buffer));
}

HRESULT CMasterImage::AddEffectInfo(int32_t nBufferID, const BaseMaskInfo& maskInfo) {
    const MaskKind* pKind = FindMaskKind(maskInfo.effectID);
    if (!pKind) return E_INVALIDARG;
    // Records of the picture need no buffer, so the buffer ID is not looked at here.
    if (pKind->eHome == RecordHome::Picture) return pKind->store(m_kept).Add(maskInfo, FullPicture());
    const auto pImage = GetImage(nBufferID);
    if (!pImage) {
        DbgLog("Image_AddEffectInfo Buffer ID: (%d) fail..", nBufferID);
        // The answer for an unknown buffer differs from kind to kind and comes from the table.
        return pKind->hrNoBuffer;
    }
    return pImage->WithRenderer([&](Renderer& renderer, const RenderRequest&) -> HRESULT {
        if (pKind->eHome == RecordHome::Buffer)
            return StoreOf(*pKind, renderer).Add(maskInfo, TargetOf(renderer.Source()));
        // A stroke that a host sends again after a failure must not stand in one of the two yet.
        const auto prepare = [&](Renderer& home) {
            return StoreOf(*pKind, home).Prepare(maskInfo, TargetOf(home.Source()));
        };
        // Both stores prepare before either adds, so an exception in a Prepare leaves neither with
        // the stroke. The buffer is already held when the information image is locked, and this
        // order has to stay, or two threads could wait for each other.
        const auto addToBuffer = prepare(renderer);
        m_information.WithRenderer([&](Renderer& information) { prepare(information)(); });
        addToBuffer();
        return S_OK;
    });
}

HRESULT CImage::AddEffectInfo(const EffectInfo& effectInfo) {
    const MaskKind* pKind = FindMaskKindOfTool(effectInfo.effectID);
    // A tool without masks has nothing to store here, which is no error.
    if (!pKind) return S_OK;
    return WithRenderer([&](Renderer& renderer, const RenderRequest&) {
        return StoreOf(*pKind, renderer).AddEffectInfo(effectInfo, TargetOf(renderer.Source()));
    });
}

HRESULT CMasterImage::ClearEffectInfo(int32_t nBufferID, int32_t effectID, const void* pParam) {
    CHECK_PTR(pParam);
    const MaskKind* pKind = FindMaskKind(effectID);
    // The ID may name a mask or a tool; the mask is tried first.
    if (!pKind) pKind = FindMaskKindOfTool(effectID);
    if (!pKind) return S_OK;
    const auto clear = [&](RecordStore& store) { return store.ClearByParameter(pParam); };
    if (pKind->eHome == RecordHome::Picture) return clear(pKind->store(m_kept));
    const auto pImage = GetImage(nBufferID);
    // Without the buffer there is nothing left to clear, so this succeeds, unlike the call with a
    // clear record below.
    return pImage ? ClearIn(*pImage, *pKind, clear) : S_OK;
}

HRESULT CMasterImage::ClearEffectInfo(int32_t nBufferID, const BaseMaskClearInfo& clearInfo) {
    const MaskKind* pKind = FindMaskKind(clearInfo.effectID);
    // Stricter than the call above: an unknown kind, or one that takes no clear records, is
    // refused.
    if (!pKind || !pKind->bClearRecord) return E_INVALIDARG;
    const auto clear = [&](RecordStore& store) { return store.Clear(clearInfo); };
    if (pKind->eHome == RecordHome::Picture) return clear(pKind->store(m_kept));
    const auto* pBrush =
        clearInfo.effectID == MASK_TYPE_BRUSH ? RecordAs<BrushMaskClearInfo>(clearInfo) : nullptr;
    // Such a record clears the strokes of the information image only, and no buffer needs to exist
    // for it.
    if (pBrush && pBrush->bInfoImage) {
        return m_information.WithRenderer(
            [&](Renderer& renderer) { return ClearIn(renderer, *pKind, clear); });
    }
    const auto pImage = GetImage(nBufferID);
    CHECK_PTR(pImage);
    return ClearIn(*pImage, *pKind, clear);
}

HRESULT CMasterImage::ClearAllEffectInfo(int32_t nBufferID) {
    const auto pImage = GetImage(nBufferID);
    if (!pImage) {
        DbgLog("Image_ClearAllEffectInfo Buffer ID: (%d) fail..", nBufferID);
        return E_INVALIDARG;
    }
    return pImage->WithRenderer([&](Renderer& renderer, const RenderRequest&) {
        // Records of the picture go too, although the call names a single buffer, so the other
        // buffers lose them as well.
        for (const MaskKind& kind : AllMaskKinds()) {
            (kind.eHome == RecordHome::Picture ? kind.store(m_kept) : StoreOf(kind, renderer)).ClearAll();
        }
        // Masks already made from those records go with them.
        renderer.Services().buffer.Get<MaskData>().m_mapMasks = {};
        return S_OK;
    });
}

// The information image keeps a stroke while a buffer has strokes of its mask or names it. A failure leaves
// strokes to the next call.
HRESULT CMasterImage::ForgetUnusedStrokes() {
    const auto isThereAny = [](Renderer& renderer) { return !BrushesIn(renderer).PaintedMasks().empty(); };
    // With no strokes in the information image there is nothing to forget, and no buffer has to be
    // held.
    if (!m_information.WithRenderer(isThereAny)) return S_OK;

    const auto images = AllImages();
    std::vector<std::unique_lock<CriticalSectionObj>> held;  // or another buffer could get strokes meanwhile
    std::set<int32_t> used;
    for (const auto& image : images) {
        // All buffers stay held until the function returns. The information image is locked only
        // after them, in the same order as when a stroke is added.
        held.push_back(image->Hold());
        used.merge(BrushesOf(*image));
    }
    m_information.WithRenderer([&](Renderer& renderer) {
        CBrushInfoContainer& brushes = BrushesIn(renderer);
        for (const int32_t nMaskID : brushes.PaintedMasks()) {
            // With strokes of masks 1, 2 and 3, and 1 and 3 in use by any buffer, only those of
            // mask 2 go.
            if (!used.contains(nMaskID)) brushes.Forget(nMaskID);
        }
    });
    return S_OK;
}

}  // namespace pixora
