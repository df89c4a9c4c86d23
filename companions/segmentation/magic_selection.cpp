// Magic selection: clicks on the pieces of a picture, or everywhere on colours like those under a click.
#include <atomic>
#include <cmath>
#include <map>
#include <optional>
#include <span>

#include "colour_planes.h"
#include "piece_selection.h"
#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "tools.h"

namespace pixora::segmentation {
namespace {

// A stroke subtracts by writing 0 and adds by writing 255. The radius is held in 64 bits so that
// its square has room.
struct Stroke {
    explicit Stroke(const OrvinStroke& record)
        : centre{record.x, record.y},
          nRadius(record.nRadius),
          value(record.bSubtract ? 0 : 255),
          nTolerance(record.nTolerance),
          bEverywhere(record.bEverywhere) {}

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

// Takes the lowest and highest sample of each colour under the disc, then widens by the tolerance
// and stops at 0 and 255: samples from 100 to 120 with a tolerance of 10 give 90 to 130.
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
        // Becomes 0 as soon as one colour is out of range: a true comparison negated is -1, all
        // bits set, and a false one is 0. Without branches the loop can vectorise.
        uint8_t inside = 255;
        for (int32_t c = 0; c < 3; ++c)
            inside &= -((range.lowest[c] <= rows[c][x]) & (rows[c][x] <= range.highest[c]));
        marks[x] = (inside & value) | (~inside & marks[x]);
    }
}

// Holds one picture cut into pieces and the clicks made on it. Begin has to succeed before Op5 or
// Op10, since ApplyAll copies from m_selection, which is empty until then. ApplyAll replaces that
// state at its end; Apply and its helpers are const and work on the copy they are handed.
class MagicSelection final : public IMagicSelection {
public:
    HRESULT Begin(const OrvinImage& image) override {
        return Guarded([&]() -> HRESULT {
            // The pieces are made from the picture and the selection from the pieces, so this
            // order is needed.
            CHECK_HR(m_picture.Take(image));
            CHECK_HR(m_pieces.Make(m_picture));
            m_selection.emplace(m_pieces);
            return S_OK;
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
        // Checked for all strokes ahead of the first, so a bad one late in the list changes
        // nothing.
        if (std::ranges::any_of(strokes,
                                [](const OrvinStroke& stroke) { return Stroke(stroke).nRadius < 0; }))
            return E_INVALIDARG;
        // A failure leaves the mask and the clicks so far as they were.
        return Guarded([&]() -> HRESULT {
            PieceSelection selection = *m_selection;
            // Without a fill this is the caller's mask itself. That suffices because Op5, the one
            // caller without a fill, passes a single stroke; with a fill, several strokes gather
            // in a scratch mask that is copied over at the end.
            MaskPlane changed = plane;
            OwnedMask filled;
            if (fill) {
                CHECK_HR(CreateScratchBuffer(plane.width, plane.height, 1, filled));
                changed = filled.View();
                CHECK_HR(FillPlane(changed, *fill));
                selection.Forget();
            }
            for (const OrvinStroke& stroke : strokes) CHECK_HR(Apply(Stroke(stroke), selection, changed));
            if (fill) CHECK_HR(CopyPlane<uint8_t>(changed, plane));
            m_selection.emplace(std::move(selection));
            return S_OK;
        });
    }

    // Writes to the mask in one last step.
    HRESULT Apply(const Stroke& stroke, PieceSelection& selection, MaskPlane mask) const {
        // Read anew from the mask for each stroke, since the stroke before, or the caller between
        // calls, may have changed it.
        std::vector<uint8_t> inside;
        CHECK_HR(FindInside(mask, inside));
        selection.Follow(inside);
        if (stroke.bEverywhere) {
            // Works on pixels and passes over the pieces, so Click is not called for such a
            // stroke.
            const ColourRange range = RangeUnder(m_picture, stroke);
            return ForEachRow(mask.Rect(),
                              [&](int32_t y) { MarkRange(m_picture, range, y, stroke.value, mask.Row(y)); });
        }
        const PieceClick click{PiecesUnder(stroke), stroke.value == 0, stroke.nTolerance,
                               Reach(stroke, mask)};
        std::vector<int32_t> changed;
        CHECK_HR(selection.Click(click, inside, changed));
        std::vector<uint8_t> changes(m_pieces.Pieces().size());
        for (const int32_t piece : changed) changes[piece] = 1;
        return ForEachRow(mask.Rect(), [&](int32_t y) {
            m_pieces.ForEachRun(y, 0, mask.width, [&](int32_t left, int32_t right, int32_t piece) {
                if (changes[piece]) std::fill(mask.At(left, y), mask.At(right, y), stroke.value);
            });
        });
    }

    // Those that the disc covers by more than half, and that in its middle.
    std::vector<int32_t> PiecesUnder(const Stroke& stroke) const {
        const auto [x, y] = m_picture.Nearest(stroke.centre);
        const MVRECT box = GrowWithin(PixelRect(x, y), stroke.nRadius, m_picture.Rect());
        std::map<int32_t, int32_t> covered;
        for (int32_t row = box.top; row < box.bottom; ++row) {
            const MVRECT chord = ChordWithin(box, row, x, y, stroke.nRadius * stroke.nRadius + 1);
            m_pieces.ForEachRun(
                row, chord.left, chord.right,
                [&](int32_t left, int32_t right, int32_t piece) { covered[piece] += right - left; });
        }
        // The middle piece counts however little of it is covered, so a small disc still hits
        // something. Others need more than half: of 100 pixels, 50 are too few and 51 enough. The
        // map yields each piece once, in ascending order.
        const int32_t middle = m_pieces.At(x, y);
        std::vector<int32_t> pieces;
        for (const auto& [piece, nPixels] : covered) {
            if (piece == middle || 2 * nPixels > m_pieces.Pieces()[piece].nPixels) pieces.push_back(piece);
        }
        return pieces;
    }

    // Whoever clicks close beside the edge of what is selected wants to mend that edge, not to add the whole
    // ground behind it.
    int32_t Reach(const Stroke& stroke, ConstMaskPlane mask) const {
        // The limit grows with the distance to the nearest pixel that already has the wanted
        // state. With a side of 10, a distance of 5 gives 3 · 5 / 10 = 1.5, cut to 1. INT_MAX is
        // the answer if the centre itself is done, or if nothing done lies within two sides.
        constexpr int32_t kPiecesPerSide = 3;
        const auto isDone = [&](int32_t x, int32_t y) {
            return (*mask.At(x, y) >= 128) == (stroke.value != 0);
        };
        const PixelPoint centre = m_picture.Nearest(stroke.centre);
        if (isDone(centre.x, centre.y)) return INT_MAX;
        const int64_t side = m_pieces.Side(), close = 2 * side;
        // Starts at the bound, so the corners of the box, which lie further off, do not count, and
        // an unchanged value means nothing was found.
        int64_t nearest = close * close;
        ForEachPlace(GrowWithin(PixelRect(centre.x, centre.y), close, mask.Rect()),
                     [&](int32_t x, int32_t y) {
                         const int64_t distance = SquaredDistance({x, y}, centre);
                         if (distance < nearest && isDone(x, y)) nearest = distance;
                     });
        if (nearest == close * close) return INT_MAX;
        return static_cast<int32_t>(kPiecesPerSide * std::sqrt(nearest) / side);
    }

    // The pieces of which more than half is selected.
    HRESULT FindInside(ConstMaskPlane mask, std::vector<uint8_t>& inside) const {
        const auto& pieces = m_pieces.Pieces();
        // Rows may run at the same time and share a piece, so the counts are atomic. Relaxed order
        // is enough, as they are read after ForEachRow has returned.
        std::vector<std::atomic<int32_t>> selected(pieces.size());
        CHECK_HR(ForEachRow(mask.Rect(), [&](int32_t y) {
            const uint8_t* const row = mask.Row(y);
            m_pieces.ForEachRun(y, 0, mask.width, [&](int32_t left, int32_t right, int32_t piece) {
                int32_t count = 0;
                // Adds 1 for samples from 128 up, the same threshold as in Reach.
                for (int32_t x = left; x < right; ++x) count += row[x] >> 7;
                if (count > 0) selected[piece].fetch_add(count, std::memory_order_relaxed);
            });
        }));
        inside.resize(pieces.size());
        for (size_t i = 0; i < pieces.size(); ++i) inside[i] = 2 * selected[i] > pieces[i].nPixels;
        return S_OK;
    }

    ColourPlanes m_picture;
    Superpixels m_pieces;
    std::optional<PieceSelection> m_selection;
};

}  // namespace

// Hands over a bare pointer; nothing here keeps or frees the object.
IOrvinObject* NewMagicSelection() {
    return new MagicSelection;
}

}  // namespace pixora::segmentation
