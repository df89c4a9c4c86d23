#include "selection_tools.h"

#include <algorithm>

namespace pixora::host {
namespace {

// Each pixel takes what lies in its middle.
Canvas Scaled(const Canvas& mask, int32_t width, int32_t height) {
    const BufferData& from = *mask.Buffer();
    const double right = 1.0 * from.nWidth / width, down = 1.0 * from.nHeight / height;
    Canvas scaled(width, height);
    uint8_t* to = scaled.samples.data();
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* const row = from.pBuffer + static_cast<size_t>((y + 0.5) * down) * from.nStride;
        for (int32_t x = 0; x < width; ++x) *to++ = row[static_cast<size_t>((x + 0.5) * right)];
    }
    return scaled;
}

}  // namespace

Canvas::Canvas(int32_t width, int32_t height, PixelFormat format) {
    BufferData& buffer = result.mask;
    buffer.nWidth = width;
    buffer.nHeight = height;
    buffer.nStride = format == PF_BGR24 ? 3 * width : width;
    buffer.ePixelFormat = format;
    samples.resize(static_cast<size_t>(buffer.nStride) * height);
    buffer.pBuffer = samples.data();
}

Canvas::Canvas(const BufferData& picture) : Canvas(picture.nWidth, picture.nHeight, PF_BGR24) {
    const int32_t bytes = picture.ePixelFormat == PF_BGRA64 ? 2 : 1;
    uint8_t* to = samples.data();
    for (int32_t y = 0; y < picture.nHeight; ++y) {
        const uint8_t* upperByte = picture.pBuffer + static_cast<size_t>(picture.nStride) * y + bytes - 1;
        for (int32_t x = 0; x < picture.nWidth; ++x, upperByte += 4 * bytes) {
            for (int32_t colour = 0; colour < 3; ++colour) *to++ = upperByte[colour * bytes];
        }
    }
}

Canvas SelectByClicks(const Editor& e, std::span<const MagicClick> clicks) {
    const auto tool = e.SelectionTool();
    Canvas mask(e.Width(), e.Height());
    Check(tool->MagicSelection_Begin(Canvas(e.PhotoPixels()).Buffer()));
    for (const auto& [x, y, radius, bSubtract, tolerance] : clicks) {
        const SelectionStroke stroke{e.X(x), e.Y(y), e.Length(radius), bSubtract, tolerance};
        Check(tool->MagicSelection_Op5(&stroke, &mask.result));
    }
    Check(tool->MagicSelection_End());
    return mask;
}

MaskRef SendSurroundings(Editor& e, std::span<const MagicClick> clicks) {
    const auto tool = e.SelectionTool();
    const BufferData& pixels = e.Pixels();
    Canvas hard = Scaled(SelectByClicks(e, clicks), pixels.nWidth, pixels.nHeight);
    Canvas matte(pixels.nWidth, pixels.nHeight);
    const int32_t radius = std::clamp(e.BufferX(.01), 1, 100);
    Check(tool->AlphaMatting_Begin(Canvas(pixels).Buffer(), hard.Buffer(), matte.Buffer(), radius));
    Check(tool->AlphaMatting_Op11(radius, true));  // inverted
    Check(tool->AlphaMatting_Op15(hard.Buffer(), matte.Buffer()));
    Check(tool->AlphaMatting_End());
    return e.SendRaw(std::move(matte.samples));
}

MaskRef SendSelection(Editor& e, const Canvas& mask, SelectionMaskInfo info) {
    const Reference<ISelectionTool> tool = e.SelectionTool();
    uint32_t count = 0;
    Check(tool->GetSelectionPath(mask.Buffer(), &count));
    std::vector<MaskRun> runs(count);
    if (count > 0) Check(tool->CopySelectionPath(runs.data()));
    info.nRunCount = static_cast<int32_t>(count);
    info.pRuns = runs.data();
    return e.Send(MASK_TYPE_SELECTION, info);
}

}  // namespace pixora::host
