/*
 * Softens the bags under the eyes by blending them towards the skin just below. EyeFrame turns the
 * points of an eye into a levelled box with two curves, the lower lid and a contour on the cheek,
 * both on a scale of 0..255. One task measures the skin around and below the contour for each
 * face; the other builds a feathered mask between lid and contour and blends there with the
 * measured colour. The measurement must exist before the blending task runs. An eye without a
 * usable frame or colour is left alone.
 */
#include "face/eye_bags.h"

#include "face/face_task.h"
#include "pixel/pixel_words.h"
#include "pixel/places.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "strategies/box_blur.h"
#include "strategies/curve.h"
#include "strategies/mask_edges.h"
#include "tasks/information_task.h"

namespace pixora {
namespace {

struct SkinBlend {
    EyeBagSkinColor color;
    float fStrength;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "face/eye_bags.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The lower lid, and then its copy on the cheek.
using BagPoints = std::array<FeaturePoint, 6>;

// The edges are truncated before they are subtracted, so the sizes are whole pixels: points from x
// = 10.7 to 20.2 give left 10 and width 10.
struct Box {
    explicit Box(const BagPoints& points) {
        const auto [west, east] = std::ranges::minmax(points, {}, &FeaturePoint::x);
        const auto [north, south] = std::ranges::minmax(points, {}, &FeaturePoint::y);
        left = std::trunc(west.x);
        top = std::trunc(north.y);
        width = std::trunc(east.x) - left;
        height = std::trunc(south.y) - top;
    }
    // NaN fails the comparisons and infinity fails isfinite, so broken points end up as a box
    // without pixels.
    bool HasPixels() const { return width >= 1 && height >= 1 && std::isfinite(width + height); }

    double left, top, width, height;
};

// Puts an offset within a box on the scale of the curve tables: 20 of 100 becomes 51. The size
// must not be zero, which HasPixels ensures for the boxes of a frame.
int32_t Place(double offset, double size) {
    return Round(offset / size * 255);
}

}  // namespace

HRESULT EyeFrame::Curve::Draw(std::array<uint32_t, 256>& table) const {
    // The three pivots have to be strictly increasing. Without the clamp a lid whose lowest point
    // lies under a corner would put two of them at 0 or at 255.
    const int32_t x[] = {0, std::clamp(nMiddleX, 1, 254), 255};
    CCubicSplineStrategy spline;
    // The table then holds a row for each column, both in 0..255 of the levelled box.
    CHECK_HR(spline.SetPivots(x, y.data(), 3, 255));
    return spline.GenerateMappingTable(table.data(), 255);
}

std::array<std::optional<EyeFrame>, 2> EyeFrame::Of(const FaceFeaturePoints& face, double dFeather,
                                                    const MVRECT& picture) {
    return {OfEye(face.lEye, face.nose[0].y, dFeather, picture),
            OfEye(face.rEye, face.nose[2].y, dFeather, picture)};
}

std::optional<EyeFrame> EyeFrame::OfEye(const EyePoints& eye, double dNoseY, double dFeather,
                                        const MVRECT& picture) {
    // The contour lies 1.25 heights of the eye below the lid, but not below the nose.
    const FeaturePoint &left = eye[kLeftCorner], &bottom = eye[kLidBottom], &right = eye[kRightCorner];
    const double eyeHeight = bottom.y - eye[kLidTop].y;
    // For an eye 20 high with the nose 15 below the lid this is 0.75, and the contour lies 15
    // below the lid. With the nose 40 below, the limit of 1.25 gives 25. The shift follows the
    // slant of the eye, so x moves by the same number of heights.
    const double heights = std::min((dNoseY - bottom.y) / eyeHeight, 1.25);
    const FeaturePoint shift{(bottom.x - eye[kLidTop].x) * heights, eyeHeight * heights};
    const double angle = std::asin((right.y - left.y) / Distance(left, right));
    // Corners in one spot make the sine 0 / 0. Any value that is not finite carries through the
    // sum, so one test catches them all.
    if (!std::isfinite(shift.x + shift.y + angle)) return {};
    BagPoints points{left, bottom, right};
    for (const int i : {0, 1, 2}) points[3 + i] = {points[i].x + shift.x, points[i].y + shift.y};

    const Box box(points);
    // Room around the box for the soft edge of the mask, as a percentage of the longer side: a box
    // of 80 by 30 with a feather of 10 gets 8 pixels.
    const double pad = std::trunc(std::max(box.width, box.height) * (dFeather / 100) + 0.5);
    EyeFrame frame;
    frame.rectMask = PixelsWithin(picture, box.left - pad, box.top - pad, box.left + box.width + pad,
                                  box.top + box.height + pad);
    if (!box.HasPixels() || frame.rectMask.IsEmpty()) return {};

    // Level uses the sine, the cosine and the centre of rectMask, so all three must be set before
    // the first call.
    frame.m_dSine = std::sin(angle);
    frame.m_dCosine = std::cos(angle);
    for (FeaturePoint& point : points) point = frame.Level(point);
    // Turning the points changes their extent. Everything from here on is measured in the levelled
    // box, which needs its own check for size.
    const Box level(points);
    if (!level.HasPixels()) return {};
    frame.m_dLeft = level.left;
    frame.m_dTop = level.top;
    frame.dWidth = level.width;
    frame.dHeight = level.height;
    // Takes three neighbouring points: left, middle and right, starting at 0 for the lid and at 3
    // for the contour. Only the middle one needs an x, since the outer ones are pinned to 0 and
    // 255.
    const auto curveFrom = [&](int first) {
        Curve curve{Place(points[first + 1].x - level.left, level.width)};
        for (const int i : {0, 1, 2}) curve.y[i] = Place(points[first + i].y - level.top, level.height);
        return curve;
    };
    frame.lid = curveFrom(0);
    frame.contour = curveFrom(3);
    return frame;
}

// Turns a point about the centre of rectMask so that the line between the eye's corners becomes
// horizontal. A step of (cosine, sine) along that line comes out as (1, 0).
FeaturePoint EyeFrame::Level(const FeaturePoint& point) const {
    const double centreX = rectMask.left + rectMask.Width() / 2.0;
    const double centreY = rectMask.top + rectMask.Height() / 2.0;
    const double dx = point.x - centreX, dy = point.y - centreY;
    return {dx * m_dCosine + dy * m_dSine + centreX, -dx * m_dSine + dy * m_dCosine + centreY};
}

// Calls visit for those pixels of row y that fall into the levelled box. The column arrives on the
// 0..255 scale, ready as a table index, but the row still in pixels, so that callers can add a
// margin in pixels before they scale it.
template <class Visit>
void EyeFrame::ForEachPixel(int32_t y, Visit visit) const {
    for (int32_t x = rectMask.left; x < rectMask.right; ++x) {
        const FeaturePoint level = Level({static_cast<double>(x), static_cast<double>(y)});
        const double column = std::floor(level.x + 0.5) - m_dLeft, row = std::floor(level.y + 0.5) - m_dTop;
        // The strict upper limits keep the scaled column within the 256 entries of a table.
        if (column >= 0 && column < dWidth && row >= 0 && row < dHeight) visit(x, Place(column, dWidth), row);
    }
}

// The points must run from left to right and from lid over pupil to nose. Equal coordinates pass,
// but NaN fails every comparison and makes the face implausible.
bool CEyeBagRemoval::IsPlausible(const FaceFeaturePoints& face) {
    const auto isPlausible = [](const EyePoints& eye, const FeaturePoint& nose) {
        return eye[kLeftCorner].x <= eye[kRightCorner].x && eye[kLidTop].y <= eye[kPupil].y &&
               eye[kPupil].y <= eye[kLidBottom].y && eye[kLidBottom].y <= nose.y;
    };
    return isPlausible(face.lEye, face.nose[0]) && isPlausible(face.rEye, face.nose[2]);
}

// From just above the contour downwards. Hue and brightness are averaged apart.
HRESULT CEyeBagRemoval::MeasureSkinColor(const PixelBuffer& picture, const EyeFrame& frame,
                                         std::optional<EyeBagSkinColor>& color) const {
    std::array<uint32_t, 256> contour;
    CHECK_HR(frame.contour.Draw(contour));
    // At least 2 pixels, or 5 percent of the height if that is more: 2 for a height of 30 and 5
    // for 100. Added to the row, it starts the measurement that far above the contour.
    const double margin = std::max(0.05 * frame.dHeight, 2.0);
    double count = 0, redShare = 0, greenShare = 0, intensity = 0;
    for (int32_t y = frame.rectMask.top; y < frame.rectMask.bottom; ++y) {
        frame.ForEachPixel(y, [&](int32_t x, int32_t column, double row) {
            const uint16_t* const pixel = picture.At(x, y);
            const double sum = pixel[0] + pixel[1] + pixel[2];
            // Black pixels have no hue, and their shares would divide by zero.
            if (sum == 0 || Place(row + margin, frame.dHeight) < int64_t{contour[column]}) return;
            ++count;
            // Shares instead of samples are added up, so a dark pixel counts as much for the hue
            // as a bright one. Red is the third sample of a pixel.
            redShare += pixel[2] / sum;
            greenShare += pixel[1] / sum;
            intensity += std::trunc(sum / 3 + 0.5);
        });
    }
    // Cleared first, so that an eye without a single counted pixel gives success with no colour
    // and not one from before.
    color.reset();
    if (count == 0) return S_OK;
    const auto nIntensity = static_cast<int32_t>(intensity / count + 0.5);
    // The three shares add up to 1, so the factor of 3 makes the samples average nIntensity: a red
    // share of 0.5 at 20000 gives 30000.
    const auto sample = [&](double share) { return Round<uint16_t>(share * 3 * nIntensity); };
    redShare /= count;
    greenShare /= count;
    color = {sample(redShare), sample(greenShare), sample(1 - redShare - greenShare), nIntensity};
    return S_OK;
}

// The band begins as far below the lid as the blur reaches, which spares the lashes.
HRESULT CEyeBagRemoval::GenerateEyeBagMask(const EyeFrame& frame, double dFeather, OwnedMask& mask) const {
    std::array<uint32_t, 256> lid, contour;
    CHECK_HR(frame.lid.Draw(lid));
    CHECK_HR(frame.contour.Draw(contour));
    // A width of 90 and a feather of 25 give 90 / 9 = 10.
    const auto nRadius = Round(frame.dWidth / (36 * (dFeather / 100)));
    // The radius on the vertical scale of the curves: 10 pixels in a height of 50 become 51. The
    // cast limits it to 255.
    const uint32_t gap = SaturatingCast<uint8_t>(nRadius / frame.dHeight * 255);

    const MVRECT& rect = frame.rectMask;
    CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, mask));
    CHECK_HR(ForEachRow(rect, [&](int32_t y) {
        // The mask starts at the corner of rectMask, while y and x count from that of the picture.
        // Each call writes only its own row.
        uint8_t* const samples = mask.Row(y - rect.top);
        // The visit below touches only pixels inside the band, so the rest of the row has to be
        // cleared here.
        std::fill_n(samples, rect.Width(), 0);
        frame.ForEachPixel(y, [&](int32_t x, int32_t column, double row) {
            const uint32_t place = Place(row, frame.dHeight);
            if (lid[column] + gap <= place && place <= contour[column]) samples[x - rect.left] = 255;
        });
    }));
    return FeatherMask(mask, FitBoxRadius(nRadius, mask.nWidth, mask.nHeight));
}

HRESULT CEyeBagRemoval::ApplyEffect(const PixelBuffer& buffer, const MVRECT& curROI, const OwnedMask& mask,
                                    const MVRECT& rectMask, const EyeBagSkinColor& color,
                                    int32_t nAmount) const {
    // Both rectangles are in picture coordinates, but the buffer starts at curROI and the mask at
    // rectMask. The shared part is therefore made relative to each of them separately.
    const MVRECT rect = Intersection(curROI, rectMask);
    // No overlap leaves the buffer unchanged and still counts as success.
    if (rect.IsEmpty()) return S_FALSE;
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(BlendTowardsSkin)>::Run(
        mask.Sub(RelativeTo(rect, rectMask)).View(), buffer.Sub(RelativeTo(rect, curROI)).View(),
        {color, static_cast<float>(nAmount / 100.0 * 0.8f)});
}

namespace {

// Measures all faces that have points, whatever its setting names: another amount or face measures nothing.
struct CInternalEyeBagRemovalInfo final
    : InformationTask<CEyeBagRemoval, CInternalEyeBagRemovalInfoSetting, CEyeBagRemovalEffectData> {
    CInternalEyeBagRemovalInfo()
        : InformationTask({.bConvertInput = true, .bOnlyLooks = true, .bUnedited = true}) {}

    bool IsSameSetting(const CBaseTaskInfo&, const CBaseTaskInfo&) const override { return true; }
    // Since all settings count as the same, a new revision of the face points is what marks a kept
    // measurement as outdated.
    Revision KeptRevision(const SourceInfo&, const CInternalEyeBagRemovalInfoSetting&) const override {
        return faces().GetRevision();
    }

    HRESULT Measure(const Call& call, CEyeBagRemovalEffectData& record) const override {
        // The feather of a default setting, so the measured colours do not depend on the one a
        // user picks.
        const double dFeather = CSingleFaceEyeBagRemovalSetting().dFeather;
        for (const auto& [nFaceID, pPoints] : faces().GetSrcFPtsMapRef()) {
            const auto frames = EyeFrame::Of(*pPoints, dFeather, call.in.Rect());
            SkinColors& colors = record.mapEyeBagSkinColor[nFaceID];
            for (const int i : {0, 1}) {
                if (frames[i]) CHECK_HR(engine().MeasureSkinColor(call.in, *frames[i], colors[i]));
            }
        }
        return S_OK;
    }

    const CFeaturePointsAdjuster& faces() const { return services().buffer.Get<CFeaturePointsAdjuster>(); }
};

struct CSetEyeBagRemoval final : FaceTask<CEyeBagRemoval, CEyeBagRemovalSetting> {
    HRESULT ProcessFace(const Call& call, const Face& face) const override {
        if (face.nAmount <= 0) return S_OK;
        const auto* const pEyeBagRemovalInfo = Information<CEyeBagRemovalEffectData>(call.setting);
        CHECK_PTR(pEyeBagRemovalInfo);
        // Built from the whole picture and not from the part in work, so every part sees the same
        // frames and masks.
        const auto frames = EyeFrame::Of(*face.pFaceFPts, face.dFeather, call.source.picture.Rect());
        std::shared_ptr<const std::array<OwnedMask, 2>> pMasks;
        // Frames and feather are all that GenerateEyeBagMask depends on. The amount is left out of
        // the key, so changing it alone does not call for other masks.
        CHECK_HR(GetMasks(face, std::pair(frames, face.dFeather), pMasks, [&](auto& masks) -> HRESULT {
            for (const int i : {0, 1}) {
                if (frames[i]) CHECK_HR(engine().GenerateEyeBagMask(*frames[i], face.dFeather, masks[i]));
            }
            return S_OK;
        }));
        const SkinColors colors = pEyeBagRemovalInfo->Of(face.nFaceID);
        for (const int i : {0, 1}) {
            // The mask of an eye without a frame was not generated, so it must be skipped before
            // the mask is used.
            if (!frames[i] || !colors[i]) continue;
            CHECK_HR(engine().ApplyEffect(call.out, call.source.rectInput, (*pMasks)[i], frames[i]->rectMask,
                                          *colors[i], face.nAmount));
        }
        return S_OK;
    }
};

}  // namespace

TaskRows EyeBagTasks() {
    // The blending row names the measuring task as its last argument, because ProcessFace looks up
    // that task's result.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CInternalEyeBagRemovalInfo>(TASK_EYE_BAG_REMOVAL_INFO, EFFECT_VERSION_7),
        MakeTaskRow<CSetEyeBagRemoval>(TASK_EYE_BAG_REMOVAL, EFFECT_VERSION_7, TaskDevice::Cpu,
                                       TASK_EYE_BAG_REMOVAL_INFO),
    };
    return kRows;
}

}  // namespace pixora
