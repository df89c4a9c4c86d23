// Magic selection: a flood fill over colours like those under a stroke.
#include <span>

#include "colour_planes.h"
#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "strategies/flood_fill.h"
#include "tools.h"

namespace pixora::segmentation {
namespace {

struct Stroke {
    explicit Stroke(const OrvinStroke& record)
        : centre{record.nValues[0], record.nValues[1]},
          nRadius(record.nValues[2]),
          value(record.byValues[0] ? 0 : 255),
          nTolerance(record.byValues[1]),
          bEverywhere(record.byValues[2]) {}

    OrvinPoint centre;
    int64_t nRadius;
    uint8_t value;
    int32_t nTolerance;
    bool bEverywhere;
};

struct ColourRange {
    std::array<uint8_t, 3> lowest;
    std::array<uint8_t, 3> highest;
};

ColourRange RangeUnder(const ColourPlanes& picture, const Stroke& stroke) {
    const auto [x, y] = picture.Nearest(stroke.centre);
    const MVRECT box = GrowWithin(PixelRect(x, y), stroke.nRadius, picture.Rect());
    ColourRange range;
    for (int32_t colour = 0; colour < 3; ++colour) {
        uint8_t lowest = 255, highest = 0;
        for (int32_t row = box.top; row < box.bottom; ++row) {
            const MVRECT chord = ChordWithin(box, row, x, y, stroke.nRadius * stroke.nRadius + 1);
            for (const uint8_t sample : std::span(picture.Row(colour, row) + chord.left, chord.Width())) {
                lowest = std::min(lowest, sample);
                highest = std::max(highest, sample);
            }
        }
        range.lowest[colour] = static_cast<uint8_t>(std::max(lowest - stroke.nTolerance, 0));
        range.highest[colour] = static_cast<uint8_t>(std::min(highest + stroke.nTolerance, 255));
    }
    return range;
}

// Gives the value to the samples of row y whose colours lie in the range.
void MarkRange(const ColourPlanes& picture, const ColourRange range, int32_t y, uint8_t value,
               uint8_t* __restrict marks) {
    const uint8_t* const rows[] = {picture.Row(0, y), picture.Row(1, y), picture.Row(2, y)};
    const int32_t width = picture.Rect().Width();
    for (int32_t x = 0; x < width; ++x) {
        uint8_t inside = 255;
        for (int32_t c = 0; c < 3; ++c)
            inside &= -((range.lowest[c] <= rows[c][x]) & (rows[c][x] <= range.highest[c]));
        marks[x] = (inside & value) | (~inside & marks[x]);
    }
}

class MagicSelection final : public IMagicSelection {
public:
    HRESULT Begin(const OrvinImage& image) override {
        return Guarded([&]() -> HRESULT {
            CHECK_HR(m_picture.Take(image));
            return CreateScratchBuffer(image.nWidth, image.nHeight, 1, m_cells);
        });
    }
    HRESULT End() override { return S_OK; }

    HRESULT Op5(const OrvinStroke& stroke, const OrvinMask& mask, SelectionResult*) override {
        return ApplyAll({&stroke, 1}, mask, std::nullopt);
    }
    HRESULT Op10(const OrvinMask& mask, const OrvinStroke* pStrokes, int32_t nValue,
                 int32_t nCount) override {
        if (nCount < 0 || !InRange(nValue, 0, 255)) return E_INVALIDARG;
        return ApplyAll({pStrokes, pStrokes + nCount}, mask, nValue);
    }

private:
    HRESULT ApplyAll(std::span<const OrvinStroke> strokes, const OrvinMask& mask,
                     std::optional<uint8_t> fill) {
        MaskPlane plane;
        CHECK_HR(GetPlane(mask, m_picture.Rect(), plane));
        if (std::ranges::any_of(strokes,
                                [](const OrvinStroke& stroke) { return Stroke(stroke).nRadius < 0; }))
            return E_INVALIDARG;
        return Guarded([&]() -> HRESULT {
            if (fill) CHECK_HR(FillPlane(plane, *fill));
            for (const OrvinStroke& stroke : strokes) CHECK_HR(Apply(Stroke(stroke), plane));
            return S_OK;
        });
    }

    HRESULT Apply(const Stroke& stroke, MaskPlane mask) {
        const ColourRange range = RangeUnder(m_picture, stroke);
        if (stroke.bEverywhere) {
            return ForEachRow(mask.Rect(),
                              [&](int32_t y) { MarkRange(m_picture, range, y, stroke.value, mask.Row(y)); });
        }
        std::vector<bool> marked(mask.height);
        const auto markOnce = [&](int32_t y) {
            if (marked[y]) return;
            marked[y] = true;
            std::fill_n(m_cells.Row(y), mask.width, 0);
            MarkRange(m_picture, range, y, 255, m_cells.Row(y));
        };
        const auto take = [&](RowSpan span) {
            std::fill(mask.At(span.left, span.y), mask.At(span.right, span.y), stroke.value);
        };
        const auto [x, y] = m_picture.Nearest(stroke.centre);
        FloodFill(m_cells.View(), {{y, x, x + 1}}, markOnce, take);
        return S_OK;
    }

    ColourPlanes m_picture;
    OwnedMask m_cells;  // what the flood may still take, in the rows that it has reached
};

}  // namespace

IOrvinObject* NewMagicSelection() {
    return new MagicSelection;
}

}  // namespace pixora::segmentation
