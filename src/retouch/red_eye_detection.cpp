/*
 * Searches a rectangle of a picture for a red pupil and answers an ellipse with a darken level.
 * The task at the end hands its input to RedEyeDetection, which runs the detectors in turn until
 * one succeeds. The first two mark pixels in a Map, let Label join the marks to patches and choose
 * among these; they see the rectangle alone, and Try moves their answer back to the picture's
 * coordinates. EyeDetect, the last resort, measures rings around the middle of the region instead.
 * DarkenLevel then reads the picture around the pupil, so it needs the final centre and half axes.
 */
#include "retouch/red_eye_detection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "pixel/angles.h"
#include "pixel/buffer_control.h"
#include "pixel/image_stretch.h"
#include "pixel/places.h"
#include "pixel/reduced_size.h"
#include "pixel/rgb_context.h"
#include "runtime/each_row.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "runtime/saturate.h"
#include "tasks/detection_task.h"

namespace pixora {
namespace {

struct Colour {
    double red = 0, green = 0, blue = 0;

    double Sum() const { return red + green + blue; }
    // The 1.0 keeps the divisor above zero for black, and the result stays below 100. Red 200
    // alone gives 5000 / 51, about 98; a grey of 200 gives 5000 / 201, about 25.
    double Redness() const { return 25 * red / (0.25 * red + 1.0 + 0.65 * green + 0.1 * blue); }
};

// The host's own samples are read, so that only those near the eye cost anything.
Colour ColourAt(const HostRows& picture, int32_t x, int32_t y) {
    const auto read = [x](const auto* row) {
        // Samples lie as blue, green, red and a fourth that is not read. Nothing is scaled, so
        // 16-bit samples keep their larger values.
        return Colour{1.0 * row[4 * x + 2], 1.0 * row[4 * x + 1], 1.0 * row[4 * x]};
    };
    const uint8_t* const row = picture.Row(y);
    return picture.ePixelFormat == PF_BGRA32 ? read(row) : read(reinterpret_cast<const uint16_t*>(row));
}

double Area(const MVRECT& rect) {
    return 1.0 * rect.Width() * rect.Height();
}

// The least red, and the least and the largest shares of the three channels.
struct RedTest {
    double red, redShare, greenShare, blueShare;

    bool operator()(const Colour& colour) const {
        const double sum = colour.Sum();
        // For black the sum is 0, but the test of red comes first and fails, so no share is
        // divided by zero.
        return colour.red > red && colour.red / sum > redShare && colour.green / sum < greenShare &&
               colour.blue / sum < blueShare;
    }
};
constexpr RedTest kIsRed{50, 0.4, 0.31, 0.36};

// A value for each pixel of a rectangle; 0 at first.
template <class T>
class Map {
public:
    // The size comes from right and bottom, and the look-ups subtract no offset, so the rectangle
    // has to start at (0, 0).
    explicit Map(const MVRECT& rect)
        : m_rect(rect), m_values(static_cast<size_t>(rect.right) * rect.bottom) {}

    const MVRECT& Rect() const { return m_rect; }
    T& operator()(int32_t x, int32_t y) { return m_values[static_cast<size_t>(m_rect.right) * y + x]; }
    T operator()(int32_t x, int32_t y) const { return m_values[static_cast<size_t>(m_rect.right) * y + x]; }
    void Clear() { std::ranges::fill(m_values, T{}); }

private:
    MVRECT m_rect;
    std::vector<T> m_values;
};

// The sum of value(x, y) over any rectangle, in four look-ups.
template <class T>
class SummedArea {
public:
    // The map has one column and one row more than the rectangle. Column 0 and row 0 stay zero, so
    // rectangles at the left or top edge need no case of their own.
    template <class Value>
    SummedArea(const MVRECT& rect, Value value) : m_sums({0, 0, rect.right + 1, rect.bottom + 1}) {
        for (int32_t y = 0; y < rect.bottom; ++y) {
            T row = 0;
            for (int32_t x = 0; x < rect.right; ++x)
                m_sums(x + 1, y + 1) = m_sums(x + 1, y) + (row += value(x, y));
        }
    }
    // The parts to the left and above are taken away, and their common corner, taken twice, is
    // added again. With 1 everywhere, (2, 3, 5, 7) gives 35 - 14 - 15 + 6 = 12, which is 3 by 4.
    // An unsigned T may wrap on the way, yet the answer comes out right.
    T operator()(int32_t left, int32_t top, int32_t right, int32_t bottom) const {
        return m_sums(right, bottom) - m_sums(left, bottom) - m_sums(right, top) + m_sums(left, top);
    }

private:
    Map<T> m_sums;
};

// ---- Patches of marked pixels ----

struct HighlightRect {
    MVRECT box;
    int32_t nLabel = 0;

    // From the first pixel to the last, so one less than the box has.
    int32_t Width() const { return box.Width() - 1; }
    int32_t Height() const { return box.Height() - 1; }
};
using Patches = std::vector<HighlightRect>;

// Numbers the 8-connected patches from the top left and answers those that fill more than half of their box.
// Lone pixels lose their mark.
Patches Label(Map<uint8_t>& marks, Map<int32_t>& labels) {
    labels.Clear();
    Patches patches;
    std::vector<std::array<int32_t, 2>> waiting;
    int32_t nLabel = 0;
    ForEachPlace(marks.Rect(), [&](int32_t firstX, int32_t firstY) {
        if (!marks(firstX, firstY) || labels(firstX, firstY)) return;
        HighlightRect patch{{}, ++nLabel};
        // A pixel is labelled when it goes on the stack, not when it is taken off, so none is
        // stacked or counted twice.
        labels(firstX, firstY) = nLabel;
        waiting.push_back({firstX, firstY});
        double pixels = 0;
        for (; !waiting.empty(); ++pixels) {
            const auto [x, y] = waiting.back();
            waiting.pop_back();
            const MVRECT pixel = PixelRect(x, y);
            patch.box = Union(patch.box, pixel);
            ForEachPlace(GrowWithin(pixel, 1, marks.Rect()), [&](int32_t u, int32_t v) {
                if (!marks(u, v) || labels(u, v)) return;
                labels(u, v) = nLabel;
                waiting.push_back({u, v});
            });
        }
        // The number of a lone pixel is used up all the same, so labels may have gaps.
        if (pixels == 1) labels(firstX, firstY) = marks(firstX, firstY) = 0;
        const double extent = 1.0 * patch.Width() * patch.Height();
        // A line one pixel wide has an extent of 0 and is not answered, so callers may divide by
        // either side. Five pixels on a diagonal give 5 / 16 and are dropped too. The labels of
        // dropped patches stay in the map.
        if (extent > 0 && pixels / extent > 0.5) patches.push_back(patch);
    });
    return patches;
}

// Drops those whose middle lies outside the ellipse within the rectangle.
void SelectNearest(Patches& patches, const MVRECT& rect) {
    const double a = rect.Width() / 2.0, b = rect.Height() / 2.0;
    std::erase_if(patches, [&](const HighlightRect& patch) {
        // Distances count in half widths and half heights, so the ellipse becomes a circle of
        // radius 1. In 60 by 60 pixels, a box of 10 by 10 in the corner has its middle at 4.5;
        // that makes 0.85 squared twice, 1.445, and it goes. The others keep their order.
        const double dx = (patch.box.left + patch.Width() / 2.0 - a) / a;
        const double dy = (patch.box.top + patch.Height() / 2.0 - b) / b;
        return dx * dx + dy * dy > 1.0;
    });
}

struct Pupil {
    int32_t nCx = 0, nCy = 0, nMajor = 0, nMinor = 0, nLevel = 0;
};

// Each half axis grows by a share of the patch's extent.
Pupil PupilOf(const HighlightRect& patch, double growth, int32_t nLevel) {
    // With a growth of 0.2, an extent of 20 gives a half axis of 10 + 4 = 14.
    const int32_t w = patch.Width(), h = patch.Height();
    return {patch.box.left + Round(0.5 * w), patch.box.top + Round(0.5 * h),
            Round(0.5 * w) + Round(growth * w), Round(0.5 * h) + Round(growth * h), nLevel};
}

// ---- A catch-light within a red patch ----

// Small bright places with red around them, judged against ever wider rings until there is one.
HRESULT FindHighlights(const HostRows& eye, Map<int32_t>& labels, Patches& highlights) {
    const EyeLuminance luminance;
    const SummedArea<double> light(eye.Rect(), [&](int32_t x, int32_t y) {
        const Colour colour = ColourAt(eye, x, y);
        return luminance(colour.red, colour.green, colour.blue);
    });
    const SummedArea<uint32_t> red(eye.Rect(),
                                   [&](int32_t x, int32_t y) { return kIsRed(ColourAt(eye, x, y)); });

    // Marks from narrow rings stay for the wider ones, so a highlight may build up over several
    // rounds.
    Map<uint8_t> marks(eye.Rect());
    int32_t n = 2;
    for (; n <= 20; ++n) {
        // For these places the window of 2n + 2 pixels a side lies inside the picture, as the
        // summed areas need. A small picture has no places left for a large n.
        const MVRECT places = PartWithin(eye.Rect(), n, n, eye.nWidth - n - 1, eye.nHeight - n - 1);
        // A call writes marks in its own row and otherwise only reads shared data, so the rows may
        // run in any order.
        const auto markRow = [&](int32_t y) {
            const int32_t top = y - n, bottom = y + n + 2;
            for (int32_t x = places.left; x < places.right; ++x) {
                const int32_t left = x - n, right = x + n + 2;
                if (red(left, top, right, bottom) <= 10) continue;
                // The two bands both cover the inner square, so it is taken off twice, which
                // leaves one line of pixels on each side. For n = 2 that is 6 * 4 + 4 * 6 - 2 * 16
                // = 16 pixels, the 8 * n of the division below.
                const double ring =
                    light(left, top + 1, right, bottom - 1) + light(left + 1, top, right - 1, bottom) -
                    2 * light(left + 1, top + 1, right - 1, bottom - 1);  // without its corners
                // The mean of two by two pixels has to exceed that of the ring by more than 60.
                // The mark goes to the top left one of the four.
                if (0.25 * light(x, y, x + 2, y + 2) - ring / (8 * n) > 60) marks(x, y) = 1;
            }
        };
        if (!places.IsEmpty()) CHECK_HR(ForEachRow(places, markRow));
        highlights = Label(marks, labels);
        // The narrowest ring that yields a patch ends the search. If none does, the answer is
        // still S_OK with an empty list, which the caller turns into E_FAIL.
        if (!highlights.empty()) break;
    }
    DbgLog("m_fnRedEyeDetectOstra Distance(%d) ", n);
    return S_OK;
}

// A catch-light is roughly round, and its colour does not go on around it as that of skin or teeth does.
bool IsCatchLight(const HostRows& eye, const HighlightRect& highlight) {
    const auto traitsAt = [&](int32_t x, int32_t y) {
        const Colour colour = ColourAt(eye, x, y);
        // The 0.01 keeps black pixels from a division by zero.
        const double sum = 0.01 + colour.red + colour.green + colour.blue;
        return std::array{colour.red / sum, colour.green / sum, colour.red};
    };
    std::array<double, 3> mean{};
    ForEachPlace(highlight.box, [&](int32_t x, int32_t y) {
        std::ranges::transform(mean, traitsAt(x, y), mean.begin(), std::plus());
    });
    for (double& trait : mean) trait /= Area(highlight.box);

    int32_t nSimilar = 0;
    ForEachPlace(GrowWithin(highlight.box, 5, eye.Rect()), [&](int32_t x, int32_t y) {
        if (Contains(highlight.box, PixelRect(x, y))) return;
        const auto [redShare, greenShare, red] = traitsAt(x, y);
        nSimilar += std::abs(redShare - mean[0]) < 0.03 && std::abs(greenShare - mean[1]) < 0.03 &&
                    std::abs(red - mean[2]) < 20;
    });
    // Extents count one less than pixels: a box of 4 by 2 gives 3 / 1 and passes, 5 by 2 gives 4
    // and fails, as does 2 by 5 with 0.25. The height is not 0, since Label answers no such patch.
    const double ratio = 1.0 * highlight.Width() / highlight.Height();
    return nSimilar <= 20 && ratio > 0.3 && ratio <= 3.0;
}

// A test for the red that lies next to the highlight.
RedTest RedAround(const HostRows& eye, const HighlightRect& highlight) {
    Colour sum;
    double pixels = 0;
    ForEachPlace(GrowWithin(highlight.box, 2, eye.Rect()), [&](int32_t x, int32_t y) {
        const Colour colour = ColourAt(eye, x, y);
        if (!kIsRed(colour)) return;
        sum = {sum.red + colour.red, sum.green + colour.green, sum.blue + colour.blue};
        ++pixels;
    });
    if (pixels == 0) return {80, 0.4, 0.28, 0.36};
    // The limits follow the mean colour, but those for the shares are never laxer than in the
    // fixed test above. A mean of red 200, green 30 and blue 40 asks for red above 100, a red
    // share above 0.67, green below 0.14 and blue below 0.19.
    return {std::min(120.0, 0.5 * sum.red / pixels), std::max(0.4, 0.9 * sum.red / sum.Sum()),
            std::min(0.28, 1.3 * sum.green / sum.Sum()), std::min(0.36, 1.3 * sum.blue / sum.Sum())};
}

// The first label in or next to the highlight; 0 for none.
int32_t LabelAround(const HighlightRect& highlight, const Map<int32_t>& labels) {
    int32_t nLabel = 0;
    for (int32_t margin = 1; margin <= 4; ++margin) {
        ForEachPlace(GrowWithin(highlight.box, margin, labels.Rect()), [&](int32_t x, int32_t y) {
            // The narrowest margin wins: a label once found is kept while the wider ones are
            // walked.
            if (nLabel == 0) nLabel = labels(x, y);
        });
    }
    return nLabel;
}

HRESULT DetectByCatchLight(const HostRows& eye, Pupil& pupil) {
    Map<int32_t> labels(eye.Rect());
    Patches highlights;
    CHECK_HR(FindHighlights(eye, labels, highlights));
    std::erase_if(highlights, [&](const HighlightRect& highlight) { return !IsCatchLight(eye, highlight); });
    SelectNearest(highlights, eye.Rect());
    if (highlights.empty()) return E_FAIL;

    // The first highlight left sets the test of red for all of them.
    const RedTest isRed = RedAround(eye, highlights.front());
    Map<uint8_t> marks(eye.Rect());
    ForEachPlace(eye.Rect(), [&](int32_t x, int32_t y) { marks(x, y) = isRed(ColourAt(eye, x, y)); });
    // This overwrites the labels of the highlights; from here on the map numbers the red patches.
    const Patches reds = Label(marks, labels);
    for (const HighlightRect& highlight : highlights) {
        // The label may belong to a patch that Label dropped, and then nothing is found. In that
        // case, or if the patch is under five pixels wide or high, the next highlight gets its
        // turn.
        const auto red = std::ranges::find(reds, LabelAround(highlight, labels), &HighlightRect::nLabel);
        if (red == reds.end() || red->Width() <= 3 || red->Height() <= 3 || !Meet(red->box, highlight.box))
            continue;
        pupil = PupilOf(*red, 0, 100);
        return S_OK;
    }
    return E_FAIL;
}

// ---- A patch whose colour differs from the skin ----

// Marks where the eye map is lowest, and answers how far its values lie apart.
double MarkLowChroma(const HostRows& eye, Map<uint8_t>& marks) {
    const CSRGBColorContext context(GammaMode::Linear);
    const double b = eye.nChannelBoundary;
    Map<int32_t> levels(eye.Rect());
    std::array<size_t, 256> counts{};
    double lowest = 255, highest = 0;
    ForEachPlace(eye.Rect(), [&](int32_t x, int32_t y) {
        const Colour colour = ColourAt(eye, x, y);
        const double RGB[] = {colour.red, colour.green, colour.blue};
        double YUV[3];
        context.RGBToYUV(RGB, YUV, b / 2);
        const double blueness = YUV[1] / b, paleness = (b - YUV[2]) / b;
        // Low where YUV[1] is small and YUV[2] large. With both at half of b = 255 the bracket is
        // 0.25 + 0.25 + 0.004, and the value about 43.
        const double value = 255 * (blueness * blueness + paleness * paleness + YUV[1] / YUV[2] / b) / 3;
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        // The map keeps the level as it is; only the index of the count is held within 0 to 255.
        ++counts[std::clamp(levels(x, y) = Round(value), 0, 255)];
    });

    int32_t nThreshold1 = 0;
    // Stops at the last level up to which at most 5 percent of the pixels lie, or at 0 if levels 0
    // and 1 together exceed that.
    for (double share = static_cast<double>(counts[0]) / Area(eye.Rect()); nThreshold1 < 254; ++nThreshold1) {
        share += static_cast<double>(counts[nThreshold1 + 1]) / Area(eye.Rect());
        if (share > 0.05) break;
    }
    // For values from 10 to 60 this is 10 + 0.5 + 9 = 19.5 before the cast. On an even surface the
    // spread is 0, and the 0.5 lets the whole of it be marked.
    const auto nThreshold2 = SaturatingCast<int32_t>(lowest + 0.5 + 0.18 * (highest - lowest));
    DbgLog("m_fnRedEyeDetectHyBrid nThreshold1(%d) nThreshold2(%d) dMinEyeMapC(%f) dMaxEyeMapC(%f) ",
           nThreshold1, nThreshold2, lowest, highest);
    const int32_t nThreshold = std::max(nThreshold1, nThreshold2);
    ForEachPlace(eye.Rect(), [&](int32_t x, int32_t y) { marks(x, y) = levels(x, y) <= nThreshold; });
    return highest - lowest;
}

HRESULT DetectByColour(const HostRows& eye, Pupil& pupil) {
    Map<uint8_t> marks(eye.Rect());
    const double spread = MarkLowChroma(eye, marks);
    Map<int32_t> labels(eye.Rect());
    Patches patches = Label(marks, labels);
    // An extent below 3 means fewer than four pixels from side to side.
    std::erase_if(patches,
                  [](const HighlightRect& patch) { return patch.Width() < 3 || patch.Height() < 3; });
    SelectNearest(patches, eye.Rect());
    if (patches.empty()) return E_FAIL;

    const MVRECT& box = patches.front().box;
    const MVRECT counted{box.left, box.top, box.right - 1, box.bottom - 1};
    double red = 0;
    ForEachPlace(counted, [&](int32_t x, int32_t y) { red += kIsRed(ColourAt(eye, x, y)); });
    // A box of 10 by 10 counts 81 pixels and needs 58 red ones for the 80, since 58 / 82 is just
    // above 0.7. With a spread of 10 or less, as on an even surface, it is 70 however red the
    // patch.
    pupil = PupilOf(patches.front(), 0.2, spread > 10 && red / (Area(counted) + 1) > 0.7 ? 80 : 70);
    return S_OK;
}

// ---- Where the redness levels off ----

// Calls visit(dx, dy, ring, redness) for the pixels up to a ring around the centre. A pixel's ring is its
// distance, rounded.
template <class Visit>
void ForEachInRings(const HostRows& picture, const Pupil& centre, int32_t nLastRing, Visit visit) {
    const MVRECT pixel = PixelRect(centre.nCx, centre.nCy);
    ForEachPlace(GrowWithin(pixel, nLastRing, picture.Rect()), [&](int32_t x, int32_t y) {
        const double dx = x - centre.nCx, dy = y - centre.nCy;
        // Ring 1 holds eight pixels, because the diagonal distance of 1.41 rounds to 1. The
        // corners of the square lie beyond the last ring and are skipped.
        const int32_t ring = Round(std::sqrt(dx * dx + dy * dy));
        if (ring <= nLastRing) visit(dx, dy, ring, ColourAt(picture, x, y).Redness());
    });
}

// The first ring beyond which the redness falls much less than it has fallen within.
int32_t FindPupilEdge(const HostRows& picture, const Pupil& centre, int32_t nRings) {
    struct Ring {
        double sum = 0, pixels = 0;
        double MeanOr(double otherwise) const { return pixels > 0 ? sum / pixels : otherwise; }
    };
    std::vector<Ring> rings(nRings);
    // The last ring is nRings - 1, so the index stays within the vector. With no rings at all, no
    // pixel is visited.
    ForEachInRings(picture, centre, nRings - 1, [&](double, double, int32_t ring, double redness) {
        rings[ring].sum += redness;
        ++rings[ring].pixels;
    });
    Ring disc;
    // These outlive a turn of the loop, so that a ring without pixels, beyond the picture's edge,
    // takes over the mean of the one before.
    double here = 0, outside = 0;
    int32_t r = 0;
    for (; r < nRings - 2; ++r) {
        disc = {disc.sum + rings[r].sum, disc.pixels + rings[r].pixels};
        const double within = disc.MeanOr(0);
        here = rings[r].MeanOr(here);
        outside = rings[r + 2].MeanOr(outside);
        // With means of 80 within, 60 here and 57 two rings out, the fall of 3 is less than 0.2 *
        // 20 = 4, and this is the edge. Even redness compares 0 with 0 and goes on, up to nRings -
        // 2.
        if (outside <= here && here <= within && here - outside < 0.2 * (within - here)) break;
    }
    return r;
}

// Moves the centre to the middle of the red within the pupil. False if it stays, as it does for a far jump.
bool MoveToTheRed(const HostRows& picture, Pupil& pupil) {
    double sum = 0, sumX = 0, sumY = 0;
    ForEachInRings(picture, pupil, pupil.nMajor, [&](double dx, double dy, int32_t, double redness) {
        if (redness <= 70) return;
        sum += redness;
        sumX += redness * dx;
        sumY += redness * dy;
    });
    // The sum is 0 if no pixel was red enough, and testing it first avoids a division by zero.
    // With a half axis of 10, a shift of more than 6 in either direction is refused.
    if (sum == 0 || std::max(std::abs(sumX), std::abs(sumY)) / sum > 0.6 * pupil.nMajor) return false;
    const int32_t x = Round(pupil.nCx + sumX / sum), y = Round(pupil.nCy + sumY / sum);
    const bool bMoves = x != pupil.nCx || y != pupil.nCy;
    pupil.nCx = x;
    pupil.nCy = y;
    return bMoves;
}

HRESULT EyeDetect(const HostRows& picture, const CropRegion& region, Pupil& pupil) {
    const int32_t halfWidth = region.nWidth / 2, halfHeight = region.nHeight / 2;
    const double angle = TurnInRadians(region.fAngle);
    // The region turns about its top left corner, so its middle moves with the angle. Unturned it
    // is at (nLeft + halfWidth, nTop + halfHeight); for pi / 2 it is at (nLeft + halfHeight, nTop
    // - halfWidth), which may lie outside the picture.
    const double x = region.nLeft + halfWidth * std::cos(angle) + halfHeight * std::sin(angle);
    const double y = region.nTop + halfHeight * std::cos(angle) - halfWidth * std::sin(angle);
    if (x < 0 || x >= picture.nWidth || y < 0 || y >= picture.nHeight) {
        DbgLog("m_fnEyeDetect Error : Center Out Of Bound");
        return E_FAIL;
    }
    pupil = {.nCx = static_cast<int32_t>(x), .nCy = static_cast<int32_t>(y), .nLevel = 50};
    const int32_t nLargest = std::min(halfWidth, halfHeight);
    // Radius and centre depend on each other, so they are found by turns. The limit ends a search
    // in which the centre would swing to and fro.
    for (int32_t round = 0; round < 8; ++round) {
        const int32_t edge = FindPupilEdge(picture, pupil, nLargest);
        // An edge at ring 10 gives a radius of 13. MoveToTheRed searches within it, so it has to
        // be set first.
        pupil.nMajor = pupil.nMinor = std::min(static_cast<int32_t>(1.2 * edge + 1.0), nLargest);
        if (!MoveToTheRed(picture, pupil)) break;
    }
    return S_OK;
}

// The darker the pupil, the more.
int32_t DarkenLevel(const HostRows& picture, const Pupil& pupil) {
    const int64_t x = pupil.nCx, y = pupil.nCy;
    const MVRECT box =
        PartWithin(picture.Rect(), x - pupil.nMajor, y - pupil.nMinor, x + pupil.nMajor, y + pupil.nMinor);
    double sum = 0;
    ForEachPlace(box, [&](int32_t u, int32_t v) {
        const Colour colour = ColourAt(picture, u, v);
        sum += 0.25 * colour.red + 0.65 * colour.green + 0.1 * colour.blue;
    });
    const double brightness = box.IsEmpty() ? 0 : sum / Area(box);
    // The level runs from 25 to 75. Red 200, green 30 and blue 40 make a brightness of 73.5 and a
    // level of 51. An empty box counts as black and gets 75.
    return static_cast<int32_t>(125 - std::clamp(brightness, 50.0, 100.0));
}

// A way that fails leaves the eye to the next. Want of memory is no such failure.
bool Try(const char* szName, HRESULT (*detect)(const HostRows&, Pupil&), const HostRows& picture,
         const MVRECT& rect, Pupil& pupil) {
    const HRESULT hr = Guarded([&] { return detect(picture.Sub(rect), pupil); });
    // Thrown on, the shortage skips the remaining ways. Otherwise the same eye could get another
    // pupil just because memory was short.
    if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
    if (hr != S_OK) {
        DbgLog("%s Fail", szName);
        return false;
    }
    pupil.nCx += rect.left;
    pupil.nCy += rect.top;
    return true;
}

}  // namespace

HRESULT CRedEyeDetect::RedEyeDetection(const HostRows& source, const CropRegion& region,
                                       RedEyeRecoverySetting& result, bool bEyeOnly) const {
    CHECK_PTR(source.HasSamples());
    if (region.nWidth < 1 || region.nHeight < 1 || !std::isfinite(region.fAngle)) return E_INVALIDARG;
    // A region larger than the picture makes the upper limit negative, so no position passes.
    if (!IsWithin(region.nLeft, 0, source.nWidth - region.nWidth) ||
        !IsWithin(region.nTop, 0, source.nHeight - region.nHeight)) {
        DbgLog("RedEyeDetection Error : Illegal Input Rectangle");
        return E_FAIL;
    }
    const MVRECT rect = Moved({0, 0, region.nWidth, region.nHeight}, region.nLeft, region.nTop);
    Pupil pupil;
    const bool bFound = !bEyeOnly && (Try("m_fnRedEyeDetectOstra", DetectByCatchLight, source, rect, pupil) ||
                                      Try("m_fnRedEyeDetectHyBrid", DetectByColour, source, rect, pupil));
    // EyeDetect works in the coordinates of the whole picture, so its answer is not moved. If it
    // fails, the function returns before result is written.
    if (!bFound) CHECK_HR(EyeDetect(source, region, pupil));

    // The right side is complete before the assignment, so dAveLumi keeps the caller's value while
    // the rest of the record is replaced.
    result = {.nCx = pupil.nCx,
              .nCy = pupil.nCy,
              .nMajor = pupil.nMajor,
              .nMinor = pupil.nMinor,
              .nOutMajor = SaturatingCast<int32_t>(3.0 * pupil.nMajor),
              .nOutMinor = SaturatingCast<int32_t>(3.0 * pupil.nMinor),
              .nDarkenLevel = DarkenLevel(source, pupil),
              .dAveLumi = result.dAveLumi,
              .nDetectionLevel = pupil.nLevel};
    DbgLog(
        "RedEyeDetection Result nCx(%d) nCx(%d) nSemiMajor(%d) nSemiMinor(%d) nOuterSemiMajor(%d) "
        "nOuterSemiMinor(%d) Level(%d)",
        result.nCx, result.nCy, result.nMajor, result.nMinor, result.nOutMajor, result.nOutMinor,
        result.nDetectionLevel);
    return S_OK;
}

// ---- Tasks ----

namespace {

// The rendered region is the rectangle to search.
class CDetectRedeye final : public CDetectTaskProcessor<CRedEyeDetect, RedEyeRecoverySetting> {
    // In another space the same pupil would have other channel shares, and the fixed limits would
    // sort it differently.
    ColorSpace GetWorkColorSpace() const override { return SRGB_SPACE; }

    HRESULT Detect(const Call& call, RedEyeRecoverySetting& eye) const override {
        const PixelBuffer& in = call.in;
        const MVRECT reduced = ReducedRect(in.nWidth, in.nHeight);
        CHECK_HR(reduced == in.Rect()
                     ? engine().RedEyeDetection(AsHostPicture(in), {0, 0, 0, in.nWidth, in.nHeight}, eye)
                     : DetectReduced(in, reduced, eye));
        // The answer counts from the corner of the input, so the corner's place is added, and only
        // after any scaling back.
        eye.nCx += call.source.rectInput.left;
        eye.nCy += call.source.rectInput.top;
        return S_OK;
    }

    HRESULT DetectReduced(const PixelBuffer& in, const MVRECT& size, RedEyeRecoverySetting& eye) const {
        DbgLog("[CDetectRedeye][m_fnPrepareTask]  Strectch Image Width = %d", size.right);
        OwnedPixelBuffer small;
        CHECK_HR(CreateScratchBuffer(size.right, size.bottom, 4, small, in.nColorDepth, in.nChannelBoundary));
        CHECK_HR(CImageStretch().StretchImage(in, small, MV_STRETCH_IPP_LINEAR));
        CHECK_HR(
            engine().RedEyeDetection(AsHostPicture(small), {0, 0, 0, size.right, size.bottom}, eye, true));
        // The ratio of the widths serves for both directions. From 2000 to 500 pixels it is 0.25,
        // and a half axis of 12 becomes 48. The two levels are no lengths and stay.
        const double ratio = 1.0 * size.right / in.nWidth;
        for (int32_t* pValue : {&eye.nCx, &eye.nCy, &eye.nMajor, &eye.nMinor, &eye.nOutMajor, &eye.nOutMinor})
            *pValue = SaturatingCast<int32_t>(*pValue / ratio);
        return S_OK;
    }
};

}  // namespace

TaskRows RedEyeDetectionTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CDetectRedeye>(TASK_DETECT_RED_EYE, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
