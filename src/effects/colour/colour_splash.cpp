/*
 * Keeps the colours near a picked one and greys the rest, in two passes. An information task first
 * searches the whole picture and records a mask, 0 where colour stays and 255 where it goes. The
 * render task linked to it takes that record in Generate and blends each block by it in Process.
 * The unmasked variant also draws brush strokes into the recorded mask, and keeps the mask from
 * colour alone in a cache; the masked variant limits the blend to a selection.
 */
#include "effects/colour/colour_splash.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "cache/data_cache.h"
#include "effects/colour/picked_colour.h"
#include "masks/brush_strokes.h"
#include "pixel/hsv_strip.h"
#include "pixel/plane_record.h"
#include "runtime/check.h"
#include "tasks/information_task.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

constexpr int32_t kGrey = 255;  // the sample of a dropper mask where no colour stays

// Works out the answer for each hue once, so that a pixel needs a table lookup instead of sines
// and roots.
struct Dropper {
    Dropper(const PickedColour& picked, float fTolerance)
        : fSaturation(picked.S / float{kHsvFull}), fReach(2 * fTolerance), byHue(kHueCircle) {
        const auto angle = [](int32_t hue) { return hue / float{kHueCircle} * 6.2831855f; };
        const float sine = std::sin(angle(picked.H)), cosine = std::cos(angle(picked.H));
        for (int32_t hue = 0; hue < kHueCircle; ++hue) {
            // Hues are compared as points on the unit circle, so the seam between the last hue and
            // 0 needs no special case.
            const float dy = sine - std::sin(angle(hue)), dx = cosine - std::cos(angle(hue));
            // Tolerance 0.25 gives a reach of 0.5, which covers hues up to about 29 degrees away
            // on either side. The comparison is strict, so at tolerance 0 even the picked hue
            // turns grey.
            byHue[hue] = fReach > std::sqrt(dy * dy + dx * dx) ? 0 : kGrey;
        }
    }

    float fSaturation;
    float fReach;                // the longest chord between two hues on the unit circle
    std::vector<uint8_t> byHue;  // the sample of a pixel whose saturation is near enough
};

// What the strips need for one block. The mask covers the whole picture, so place is needed to
// find the block's part of it. pSelection is null when no selection limits the effect. Nothing
// here is owned.
struct Splash {
    ConstMaskPlane mask;
    BlockPlace place;
    float fHueShift;
    const MaskView* pSelection;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/colour/hue_shift.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/colour_splash.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CColorsplashControl::GenerateDropperMask(const PixelBuffer& in, MaskPlane mask,
                                                 const SplashValues& values) const {
    DbgLog("CHSVColorControl::GenerateDropperMask");
    // The fourth component plays no part in the search.
    const auto& [red, green, blue, unused] = values.nDropperColor;
    const auto picked = PickedColour::From(red, green, blue, values.eDropperColorSpace);
    if (!picked) return E_INVALIDARG;
    // The mask is the only result, so the picture is passed as its own output.
    return ChangeStrips<INSTRUCTION_SETS(MarkOtherColours)>(in, in, Dropper(*picked, values.fTolerance),
                                                            mask);
}

HRESULT CColorsplashControl::ApplyColorsplashMapping(const PixelBuffer& in, const PixelBuffer& out,
                                                     ConstMaskPlane dropperMask, const SplashValues& values,
                                                     const BlockPlace& place,
                                                     const MaskView* pSelection) const {
    CHECK_PTR(dropperMask.first);
    // A selection must fit the block, while the dropper mask has the size of the information image
    // and is not held to that.
    if (pSelection) CHECK_HR(CheckMask(*pSelection, in));
    return ChangeStrips<INSTRUCTION_SETS(SplashColours)>(
        in, out, Splash{dropperMask, place, values.fHueShift, pSelection});
}

namespace {

// Which pixels of the information image turn grey.
struct CColorsplashInfoData final : CBaseEffectData {
    OwnedMask mask;
};

// The same by colour alone, without brush strokes. It is kept so that a new dab does not search the picture
// for the colour again.
struct ColorSplashInfoTaskCache final : OwnSettingTaskCache {
    static constexpr TaskID kTaskID = TASK_COLOR_SPLASH_INFO;
    static constexpr const char* kContent = "dropper mask";

    OwnedMask mask;

    // One channel is enough, since a sample only says how grey the pixel becomes.
    HRESULT CreateCache(int32_t nWidth, int32_t nHeight) {
        return CreateScratchBuffer(nWidth, nHeight, 1, mask);
    }
};

class CSetColorsplashInfo final
    : public InformationTask<CColorsplashControl, CColorsplashInfoSetting, CColorsplashInfoData> {
public:
    using Cache = CKeyedDataCache<ColorSplashInfoTaskCache>;

    // The brush is compared as well, because other strokes give another mask from the same dropper
    // values. Two settings without a brush count as alike in this respect.
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return BrushOf(Cast(a)) == BrushOf(Cast(b)) && a.IsEqual(&b);
    }

private:
    // A mask of any other kind has no strokes, and so means nothing here.
    static std::optional<int32_t> BrushOf(const CColorsplashInfoSetting& setting) {
        const MaskRef& mask = setting.vecMasks[0];
        return mask.nMaskType == MASK_TYPE_BRUSH ? std::optional(mask.nMaskID) : std::nullopt;
    }
    const CBrushInfoContainer& brushes() const { return services().buffer.Get<CBrushInfoContainer>(); }

    // Follows the brush, so that new strokes under the same mask ID give a new revision although
    // the setting has not changed. Without a brush it stays 0.
    Revision KeptRevision(const SourceInfo&, const CColorsplashInfoSetting& setting) const override {
        const std::optional<int32_t> brush = BrushOf(setting);
        return brush ? brushes().GetBrushInfo(*brush).revision : 0;
    }

    // Gets the mask by colour from the cache or makes it there, copies it into the record, and
    // draws the strokes on the copy.
    HRESULT Measure(const Call& call, CColorsplashInfoData& record) const override {
        const MVRECT& rect = call.source.rectInput;
        CachedData<ColorSplashInfoTaskCache> dropper;
        CHECK_HR(dropper.Prepare(services(), 0, rect, [&](ColorSplashInfoTaskCache& entry) {
            return engine().GenerateDropperMask(call.in, entry.mask.View(), call.setting);
        }));
        // The copy has to come before the strokes. Drawn straight into the cached mask, they would
        // still be there at the next dab, even after being undone.
        CHECK_HR(CopyMask(dropper->mask.View(), record.mask));
        const std::optional<int32_t> brush = BrushOf(call.setting);
        // Describe only gives a view, so the strokes land in the record's own mask.
        return brush ? brushes().DrawBrushMask(*brush, call.in, rect, Describe(record.mask.View())) : S_OK;
    }
};

// Has no strokes to add, so it writes the mask by colour straight into the record and keeps
// nothing in the cache.
class CSetMaskColorsplashInfo final
    : public InformationTask<CColorsplashControl, CMaskColorsplashInfoSetting, CColorsplashInfoData> {
    HRESULT Measure(const Call& call, CColorsplashInfoData& record) const override {
        CHECK_HR(CreateScratchBuffer(call.in.nWidth, call.in.nHeight, 1, record.mask));
        return engine().GenerateDropperMask(call.in, record.mask.View(), call.setting);
    }
};

// The cast relies on the link in the task table: both information tasks here record a
// CColorsplashInfoData. A record without data fails at the check instead of being read. The
// revision goes along with the mask, so that data can tell one finding from the next.
HRESULT TakeFound(const InformationRecord& found, const SourceInfo& source, StretchedMaskData& data) {
    const auto* pColorsplashInfoData = static_cast<const CColorsplashInfoData*>(found.data);
    CHECK_PTR(pColorsplashInfoData);
    return data.Take(pColorsplashInfoData->mask.View(), found.nRevision, source);
}

class CSetColorsplash final : public EffectTask<CColorsplashControl, CColorsplashSetting, StretchedMaskData> {
    // Runs before Process, which reads the mask stored here.
    HRESULT Generate(const GenerateCall& call, StretchedMaskData& data) const override {
        return TakeFound(LinkedRecord(call.setting), call.source, data);
    }
    HRESULT Process(const Call& call) const override {
        return engine().ApplyColorsplashMapping(call.in, call.out, call.data->mask.View(), call.setting,
                                                PlaceOf(call.source));
    }
};

class CSetMaskColorsplash final
    : public MaskedEffectTask<CColorsplashControl, CMaskColorsplashSetting, StretchedMaskData> {
    HRESULT Generate(const GenerateCall& call, StretchedMaskData& data) const override {
        return TakeFound(LinkedRecord(call.setting), call.source, data);
    }
    HRESULT Process(const Call& call) const override {
        // Only the first mask serves as the selection, and there must be one.
        if (call.taskData.masks.empty()) return E_INVALIDARG;
        return engine().ApplyColorsplashMapping(call.in, call.out, call.data->mask.View(), call.setting,
                                                PlaceOf(call.source), &call.taskData.masks.front());
    }
};

}  // namespace

// The last argument of a render row names the information task whose record LinkedRecord returns.
// Each render task must name its own partner, as the two search with different settings.
TaskRows ColourSplashTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetColorsplashInfo>(TASK_COLOR_SPLASH_INFO, EFFECT_VERSION_8),
        MakeTaskRow<CSetMaskColorsplashInfo>(TASK_COLOR_SPLASH_MASK_INFO, EFFECT_VERSION_8),
        MakeTaskRow<CSetColorsplash>(TASK_COLOR_SPLASH, EFFECT_VERSION_8, TaskDevice::Cpu,
                                     TASK_COLOR_SPLASH_INFO),
        MakeTaskRow<CSetMaskColorsplash>(TASK_COLOR_SPLASH_MASK, EFFECT_VERSION_8, TaskDevice::Cpu,
                                         TASK_COLOR_SPLASH_MASK_INFO),
    };
    return kRows;
}

}  // namespace pixora
