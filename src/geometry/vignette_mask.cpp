#include "geometry/vignette_mask.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "geometry/vignette.h"
#include "pixel/image_stretch.h"
#include "pixel/pixel_words.h"
#include "pixel/plane_record.h"
#include "strategies/curve.h"

namespace pixora {
namespace {

// One direction of a rectangle with rounded corners, in cells. With corners of its own size it is an ellipse.
struct OutlineAxis {
    float fMiddle;  // from the point where the fade starts, which lies up to a cell before it
    float fHalfSize;
    float fCornerRadius;
    int32_t nFirstCell;  // of the window, counted from that point
};

// A cell's position is 1 where the fade starts and 0 on the outline. Between fOuter and fInner its byte falls
// from fAlpha to 0.
struct Drawing {
    OutlineAxis x, y;
    float fOuter, fInner;
    float fAlpha;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "geometry/vignette_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

constexpr int32_t kSmallPicture = 150;  // sides below this are too short to be halved

// The outline is about twice as large as the drawing of W x H cells.
void CreateMaskPath(int32_t nRoundness, int32_t W, int32_t H, const MVRECT& window, Drawing& drawing) {
    const int64_t halfW = (W + 1) / 2, halfH = (H + 1) / 2;
    const auto axis = [&](int32_t cells, int64_t half, int64_t otherHalf, int32_t first) {
        const double towardsCircle = static_cast<double>(std::max(nRoundness, 0) * (otherHalf - half)) / 100;
        const auto size = static_cast<double>(cells + 2 * half) + 4 * std::trunc(towardsCircle * 0.5 + 0.5);
        const auto sharpest = static_cast<double>((2 * (halfW + halfH) + W + H) / 16);
        const double corner = std::trunc(size + 0.5 + (size - sharpest) * std::min(nRoundness, 0) / 100);
        const auto start = static_cast<int32_t>(half - 1);
        return OutlineAxis{static_cast<float>(cells / 2.0 - start), static_cast<float>(size / 2),
                           static_cast<float>(std::clamp(corner, 1.0, size) / 2), first - start};
    };
    drawing.x = axis(W, halfW, halfH, window.left);
    drawing.y = axis(H, halfH, halfW, window.top);
}

// The fade narrows as the outline nears a rectangle.
void SetFade(const CVignetteSetting& setting, bool bSmall, Drawing& drawing) {
    const float k = 1 + static_cast<float>(std::min(setting.nRoundness, 0)) / (bSmall ? 130 : 115);
    const bool bInwards = setting.nMidpoint <= 50;
    const float centre =
        0.5f + static_cast<float>(50 - setting.nMidpoint) / 50 * (bInwards ? 0.16f : 0.18f) * k;
    const float room = bInwards ? 0.995f - centre : centre - 0.005f;
    const float half = 0.005f + static_cast<float>(setting.nFeather) / 100 * k * room;
    drawing.fOuter = std::max(centre - half, 0.0f);
    drawing.fInner = std::min(centre + half, 1.0f);
}

}  // namespace

HRESULT CreateMaskCurveMapping(int32_t nMidpoint, VignetteWeights& weights) {
    constexpr int32_t kFull = 255 * 255;
    const auto pivot = [&](double start, double firstWay, double middle, double secondWay) {
        const double share = nMidpoint <= 50 ? start + firstWay * nMidpoint / 50
                                             : middle + secondWay * ((nMidpoint - 50) / 50.0);
        return static_cast<int32_t>(share * kFull + 0.5);
    };
    const int32_t x[] = {0,     pivot(0.13, 0.12, 0.25, 0.12),   pivot(0.28, 0.09, 0.37, 0.08),
                         32513, pivot(0.72, -0.09, 0.63, -0.09), pivot(0.87, -0.12, 0.75, -0.18),
                         kFull};
    const int32_t y[] = {0, 3902, 13005, 32513, 52020, 61124, kFull};
    CCardinalStrategy curve;
    std::vector<uint32_t> table(kFull + 2);
    CHECK_HR(curve.SetPivots(x, y, 7, kFull + 1));
    CHECK_HR(curve.GenerateMappingTable(table.data(), kFull + 1));
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<float>(table[255 * i]) / kFull;
    return S_OK;
}

HRESULT GetVignetteMask(const CVignetteSetting& setting, int32_t nStrength, const PicturePart& part,
                        VignetteMask& mask) {
    // Of an odd side the last cell is part of the drawing, but is not stretched.
    const int32_t scale = std::min(part.nWidth, part.nHeight) < kSmallPicture ? 1 : 2;
    const int32_t W = (part.nWidth - 1) / scale + 1, H = (part.nHeight - 1) / scale + 1;
    const StretchWindow window{part.nWidth / scale, part.nHeight / scale, part.nWidth, part.nHeight,
                               part.rect};
    const MVRECT rectCells = window.SourceRect();

    Drawing drawing{.fAlpha = std::trunc(255 * (static_cast<float>(nStrength) / 100))};
    CreateMaskPath(setting.nRoundness, W, H, rectCells, drawing);
    SetFade(setting, std::min(W, H) < kSmallPicture, drawing);

    OwnedMask cells;
    CHECK_HR(CreateScratchBuffer(rectCells.Width(), rectCells.Height(), 1, cells));
    CHECK_HR(CreateScratchBuffer(part.rect.Width(), part.rect.Height(), 1, mask));
    CHECK_HR(
        RegionKernel<Split::Rows, INSTRUCTION_SETS(DrawCells)>::Run(cells.View(), cells.View(), drawing));
    return CImageStretch().StretchImage(Describe(cells.View()), Describe(mask.View()), window);
}

}  // namespace pixora
