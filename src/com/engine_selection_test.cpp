// Paths, combinations, the polygon lasso and the brush; and what all selection methods refuse.
#include <climits>
#include <cmath>
#include <numbers>

#include "com/selection_testing.h"

namespace pixora::testing {
namespace {

using Corners = std::vector<std::pair<int32_t, int32_t>>;

// Adds the two sequences of calls that the tests repeat. Both check each answer on the way, so a
// test can use the returned value directly.
class Selection : public SelectionTest {
protected:
    // Asks for the count, makes room for that many runs and then fetches them, the order the
    // interface requires. The mask must have something selected: with no runs, data() may be null,
    // which CopySelectionPath refuses.
    std::vector<MaskRun> PathOf(const Sheet& mask) {
        uint32_t count = 0;
        EXPECT_EQ(S_OK, tool.GetSelectionPath(&mask, &count));
        std::vector<MaskRun> runs(count);
        EXPECT_EQ(S_OK, tool.CopySelectionPath(runs.data()));
        return runs;
    }
    // Uses one sheet as canvas and as output. It starts at 77, a value the drawing does not
    // produce, so samples left unwritten make a comparison fail. The lasso is not ended, so each
    // further use also checks that Begin replaces the session before it.
    Sheet Polygon(const Corners& corners, int32_t width = 400, int32_t height = 300) {
        Sheet mask(width, height, 77);
        EXPECT_EQ(S_OK, tool.BasicLasso_Begin(&mask));
        for (const auto& [x, y] : corners) EXPECT_EQ(S_OK, tool.BasicLasso_AddPoint(x, y));
        EXPECT_EQ(S_OK, tool.BasicLasso_DrawMask(mask.Result()));
        return mask;
    }
};

TEST_F(Selection, MaskGoesToRunsAndBack) {
    Sheet mask = RandomMask(400, 300, 1), back(400, 300, 77);
    // The runs carry canvas coordinates, so both sheets must have the same rectangle to get the
    // same samples back.
    mask.rectROI = back.rectROI = {100, 50, 500, 350};
    std::vector<MaskRun> runs = PathOf(mask);
    // The run of -1 values ends the list although the count goes on. The one behind it would
    // select the whole first row, 400 samples from (100, 50), and so shows whether reading really
    // stopped.
    runs.insert(runs.end(), {{-1, -1, -1}, {100, 50, 400}});
    const auto count = static_cast<int32_t>(runs.size());
    EXPECT_EQ(S_OK, tool.SelectionPathToMask(count, runs.data(), &back, false));
    EXPECT_TRUE(mask == back);
    EXPECT_EQ(S_OK, tool.SelectionPathToMask(count, runs.data(), &back, true));
    // The complement of 0 is -1 and that of 255 is -256; stored in a byte they become 255 and 0.
    EXPECT_TRUE(Sheet(400, 300, [&](int32_t x, int32_t y) { return ~mask.At(x, y); }) == back);

    Sheet part(31, 20);
    // A window into the same canvas, to be cut out of longer runs. It begins 130 - 100 = 30
    // columns and 60 - 50 = 10 rows into the mask, which gives the offsets in the comparison
    // below.
    part.rectROI = {130, 60, 161, 80};
    EXPECT_EQ(S_OK, tool.SelectionPathToMask(count, runs.data(), &part, false));
    EXPECT_TRUE(Sheet(31, 20, [&](int32_t x, int32_t y) { return mask.At(x + 30, y + 10); }) == part);

    // The rows next to both edges, and one far away: 65536 + 50 cut to 16 bits would be 50 again,
    // the mask's first row.
    for (const int32_t y : {-1, 0, 150, 299, 300, 65536}) {
        for (int32_t x = -1; x <= 400; ++x) {
            // 9 is neither answer, so the call has to write 0 or 1 even for a point outside.
            uint8_t bInside = 9;
            ASSERT_EQ(S_OK, tool.HitTestSelectionPath(count, runs.data(), x + 100, y + 50, &bInside));
            // The bounds come first in the condition, since At may be asked for samples inside the
            // sheet only.
            ASSERT_EQ(x >= 0 && x < 400 && y >= 0 && y < 300 && mask.At(x, y), bInside) << x << ", " << y;
        }
    }
    // The middle run has a negative x without being the end mark, so the list is refused there.
    const MaskRun broken[] = {{130, 60, 2}, {-1, 60, 2}, {130, 61, 2}};
    EXPECT_EQ(E_FAIL, tool.SelectionPathToMask(3, broken, &part, false));
    // The sheet was cleared of its earlier content and the first run drawn, two samples; the third
    // run, behind the broken one, was not.
    EXPECT_EQ(2, part.Selected());
}

TEST_F(Selection, BoundaryAndAlphaFollowTheSamples) {
    Sheet mask;
    mask.rectROI = {100, 50, 500, 350};
    // The smallest value above zero already counts as selected.
    mask.At(7, 3) = 1;
    uint32_t box[4];
    EXPECT_EQ(S_OK, tool.GetSelectionBoundary(&mask, box));
    // The box counts from the sheet's own corner: the rectangle's offset of (100, 50) is not
    // added.
    EXPECT_THAT(box, ::testing::ElementsAre(7, 3, 1, 1));
    mask.At(399, 20) = mask.At(2, 299) = 255;
    EXPECT_EQ(S_OK, tool.GetSelectionBoundary(&mask, box));
    // The three samples span columns 2 to 399 and rows 3 to 299, so the size is 399 - 2 + 1 = 398
    // by 299 - 3 + 1 = 297.
    EXPECT_THAT(box, ::testing::ElementsAre(2, 3, 398, 297));

    const Sheet colours = NoisyPicture(9, 5), output(9, 5, [](int32_t, int32_t) { return 0; }, 2, 4);
    // Here x counts bytes, not pixels. Each fourth byte is the alpha of pixel x / 4; for the
    // others, the alphas passed so far are taken off. Byte 5 is the second colour of pixel 1 and
    // comes from byte 5 - 1 = 4 of the three-byte row.
    const auto joined = [&](int32_t x, int32_t y) {
        return x % 4 == 3 ? mask.At(x / 4, y) : colours.At(x - x / 4, y);
    };
    // The mask is larger than the picture, which is accepted; its top left part is used, where (7,
    // 3) gives one alpha that is not zero.
    EXPECT_EQ(S_OK, tool.ComposeSelectionAlpha(&colours, &mask, &output));
    EXPECT_TRUE(Sheet(9, 5, joined, 2, 4) == output);
}

TEST_F(Selection, CombinationsAgreeWithNaiveLoops) {
    // The last arguments give the masks rows of different length in memory, so an operation that
    // used one stride for both would be noticed.
    const Sheet a = RandomMask(400, 300, 1, 1), b = RandomMask(400, 300, 2, 6);
    // The sample at a position, with positions outside moved to the nearest edge, so the border
    // repeats outwards without end.
    const auto within = [&](double x, double y) {
        return a.At(std::clamp(static_cast<int32_t>(x), 0, 399), std::clamp(static_cast<int32_t>(y), 0, 299));
    };
    // Counts the selected samples among five: the centre and its four direct neighbours, which is
    // the disc of radius 1. Growing by 1 needs at least one of them, shrinking by 1 needs all
    // five.
    const auto inDisc = [&](int32_t x, int32_t y) {
        int32_t count = 0;
        ForWindow(a, x, y, 1, [&](int32_t u, int32_t v) { count += (u == x || v == y) && a.At(u, v); });
        return count;
    };
    // Finds the source position of an output sample by turning it 23 degrees and adding the
    // offset, then blends the four samples around it. The output corner (0, 0) leads to (-20, 90),
    // which the limit at zero turns into (0, 90).
    const auto turned = [&](int32_t x, int32_t y) {
        const double s = std::sin(23 * std::numbers::pi / 180), c = std::cos(23 * std::numbers::pi / 180);
        const double u = std::max(0.0, -20 + c * x + s * y), v = std::max(0.0, 90 - s * x + c * y);
        // Blends two neighbours in one row by the fraction of u; the return below does the same
        // between two rows by the fraction of v.
        const auto row = [&](double at) {
            return std::lerp(within(u, at), within(u + 1, at), u - std::floor(u));
        };
        return static_cast<int32_t>(std::lerp(row(v), row(v + 1), v - std::floor(v)));
    };
    // Named variables, because the interface takes settings by address, and because the loop
    // recognises the turned case by its address.
    const int32_t zero = 0, one = 1, minusOne = -1, four = 4;
    // An angle of 0.05 degrees is expected to count as none: the shift case compares with a plain
    // move by (7, -9), without blending and without tolerance.
    const RotateCropMaskSetting turn{23, -20, 90, 400, 300}, shift{0.05f, 7, -9, 400, 300};
    const struct {
        int32_t eKind;
        const void* pSetting;
        std::function<int32_t(int32_t, int32_t)> sample;
    } cases[] = {
        {SELECTION_MASK_UNION, nullptr, [&](auto x, auto y) { return a.At(x, y) | b.At(x, y); }},
        {SELECTION_MASK_INTERSECTION, nullptr, [&](auto x, auto y) { return a.At(x, y) & b.At(x, y); }},
        {SELECTION_MASK_FEATHER, &four, [&](auto x, auto y) { return BoxMean(a, x, y, 4); }},
        {SELECTION_MASK_FEATHER, &zero, within},
        {SELECTION_MASK_GROW, &zero, within},
        {SELECTION_MASK_GROW, &one, [&](auto x, auto y) { return inDisc(x, y) > 0 ? 255 : 0; }},
        {SELECTION_MASK_GROW, &minusOne, [&](auto x, auto y) { return inDisc(x, y) == 5 ? 255 : 0; }},
        {SELECTION_MASK_ROTATE_CROP, &shift, [&](auto x, auto y) { return within(x + 7, y - 9); }},
        {SELECTION_MASK_ROTATE_CROP, &turn, turned},
    };
    for (const auto& [eKind, pSetting, sample] : cases) {
        // The second sheet is a copy of the first mask with samples of its own, so it can be
        // overwritten while the expected values are still computed from the original.
        const Sheet apart(400, 300, 77), inPlace = a;
        EXPECT_EQ(S_OK, tool.CombineSelectionMasks(&a, &b, eKind, pSetting, &apart));
        // Input and output are the same buffer. The operation must not read samples it has already
        // replaced, and has to give the same result as with a separate output.
        EXPECT_EQ(S_OK, tool.CombineSelectionMasks(&inPlace, &b, eKind, pSetting, &inPlace));
        // The comparison on the right yields 1 for the turned case and 0 for the others:
        // interpolated values may be off by one step, the rest must agree exactly.
        EXPECT_LE(LargestDifference(Sheet(400, 300, sample), apart), pSetting == &turn) << eKind;
        // Lets one sheet be rebuilt with the row length of the other, so the two results can be
        // compared whole, once in each layout. It holds a reference, so the sheet has to outlive
        // the function it returns.
        const auto cut = [](const Sheet& from) {
            return [&from](int32_t x, int32_t y) { return from.At(x, y); };
        };
        EXPECT_TRUE(Sheet(400, 300, cut(apart), 1) == inPlace) << eKind;
        EXPECT_TRUE(Sheet(400, 300, cut(inPlace)) == apart) << eKind;
    }
}

TEST_F(Selection, PolygonsAreFilled) {
    // The triangle's area is 2650. The outline belongs to the mask as well, which brings the count
    // to 2753.
    EXPECT_EQ(2753, Polygon({{10, 10}, {90, 20}, {40, 80}}).Selected());
    uint32_t count = 9;
    EXPECT_EQ(S_OK, tool.BasicLasso_GetPathCount(&count));
    // Drawing has emptied the path.
    EXPECT_EQ(0u, count);
    EXPECT_EQ(1, Polygon({{5, 5}}).Selected());
    // The line runs over columns 5 to 15 and is flatter than 45 degrees, so it takes one sample in
    // each of the 11 columns. The repeated corner adds nothing.
    EXPECT_EQ(11, Polygon({{5, 5}, {15, 9}, {15, 9}}).Selected());
    // Each corner is moved to the nearest canvas corner, (0, 0), (399, 0), (399, 299) and (0,
    // 299), so the polygon covers everything.
    EXPECT_TRUE(Sheet(400, 300, 255) == Polygon({{INT_MIN, -1}, {INT_MAX, 0}, {400, 300}, {0, INT_MAX}}));

    const Sheet steep = Polygon({{29990, 0}, {29991, 699}}, 30000, 700);
    // Reads and clears both columns the line may use. At least one of them must be set in each
    // row, and whatever is still selected afterwards lies outside the line's box.
    for (int32_t y = 0; y < 700; ++y)
        ASSERT_EQ(255, std::exchange(steep.At(29990, y), 0) | std::exchange(steep.At(29991, y), 0)) << y;
    EXPECT_EQ(0, steep.Selected()) << "beside the box of its ends";
}

TEST_F(Selection, ASpiralLeavesItsCorridorFree) {
    // One closed outline that winds inwards and back out. At x = 50 its edges lie at y = 5, 15, 25
    // and so on to 95, so filled bands and free corridors take turns.
    const Corners spiral{{5, 5},   {95, 5},  {95, 95}, {5, 95},  {5, 25},  {75, 25}, {75, 75},
                         {25, 75}, {25, 45}, {55, 45}, {55, 55}, {35, 55}, {35, 65}, {65, 65},
                         {65, 35}, {15, 35}, {15, 85}, {85, 85}, {85, 15}, {5, 15}};
    // Bits 1 and 2 flip the axes and bit 4 swaps them. Together they give the eight positions of a
    // square, so the result may not depend on the direction in which the outline meets the rows.
    for (int32_t mirror = 0; mirror < 8; ++mirror) {
        // With mirror 5, for example, (5, 25) is flipped to (95, 25) and then swapped to (25, 95).
        const auto mirrored = [&](int32_t x, int32_t y) {
            const std::pair p{mirror & 1 ? 100 - x : x, mirror & 2 ? 100 - y : y};
            return mirror & 4 ? std::pair{p.second, p.first} : p;
        };
        Corners corners;
        for (const auto& [x, y] : spiral) corners.push_back(mirrored(x, y));
        const Sheet mask = Polygon(corners);
        // Sends the question through the same mapping as the corners, so the expectation can stay
        // in the coordinates of the unmirrored spiral.
        const auto at = [&](int32_t x, int32_t y) {
            return mask.At(mirrored(x, y).first, mirrored(x, y).second);
        };
        // y = 10 lies between the edges 5 and 15 and is filled; y = 20 lies between 15 and 25 and
        // is free.
        for (int32_t y = 10; y <= 90; y += 10) EXPECT_EQ(y % 20 ? 255 : 0, at(50, y)) << mirror << ", " << y;
    }
}

TEST_F(Selection, BrushStampsAlongItsStroke) {
    // The second sheet holds 77 and has 9 spare bytes in each row, so it shows both what the brush
    // overwrites and what it must leave alone.
    const Sheet mask, other(400, 300, [](int32_t, int32_t) { return 77; }, 9);
    const auto add = [&](int32_t x, int32_t y, int32_t nRadius, bool bNew, bool bPaint, const Sheet& output) {
        EXPECT_EQ(S_OK, tool.ManualBrush_AddPoint(x, y, nRadius, bNew, bPaint, &output));
        return output.Selected();
    };
    ASSERT_EQ(S_OK, tool.ManualBrush_Begin(&mask));
    // A stamp takes the samples nearer to its centre than the radius; for 10 that makes 305.
    EXPECT_EQ(305, add(50, 50, 10, false, true, mask)) << "the first point starts a stroke";
    EXPECT_EQ(305, add(52, 50, 10, false, true, mask)) << "too near";
    // The sweep moves 100 columns to the right, and the stamp is 19 rows high: 305 + 100 * 19 =
    // 2205.
    EXPECT_EQ(2205, add(150, 50, 10, false, true, mask));
    // By the same rule a radius of 0 has no samples, so the move changes nothing.
    EXPECT_EQ(2205, add(300, 200, 0, false, true, mask));
    // A new stroke is not joined to the point before it, so one stamp is added. The other sheet
    // gets the complete mask, including what was painted earlier.
    EXPECT_EQ(2205 + 305, add(300, 250, 10, true, true, other));
    // The stamp at (300, 250) is gone again: a new stroke starts from the sheet given to Begin,
    // which still holds 2205 because the last output went elsewhere. Erasing takes 305 from that.
    EXPECT_EQ(2205 - 305, add(50, 50, 10, true, false, other));
    EXPECT_EQ(0, other.At(399, 299));
    // Column 400 is the first spare byte behind the row and must keep its filling.
    EXPECT_EQ(0xA5, other.At(400, 0));
    // The outermost coordinates the brush accepts. The stroke between them runs along the
    // diagonal, and with radius 1 each stamp is a single sample, so (299, 299) must be hit.
    add(-32768, -32768, 1, true, true, mask);
    add(32767, 32767, 1, false, true, mask);
    EXPECT_EQ(255, mask.At(299, 299));
    EXPECT_EQ(400 * 300, add(-32768, -32768, 32767, false, true, mask));
}

// One call that has already been made, with its answer, the expected answer and its text for the
// message.
struct Refused {
    HRESULT hr, hrExpected;
    const char* szCall;
};
// The call has commas of its own, hence the variable arguments. Within braces the calls run in the
// order they are written, so a list can open a tool in one line and use it in the next. All of
// them have run before the first answer is compared.
#define ANSWERS(hrExpected, ...) (Refused{tool.__VA_ARGS__, hrExpected, #__VA_ARGS__})

void ExpectAnswers(std::initializer_list<Refused> calls) {
    for (const auto& [hr, hrExpected, szCall] : calls) EXPECT_EQ(hrExpected, hr) << szCall;
}

// Sound buffers, and descriptors of the same samples that are not.
class BadSelection : public Selection {
protected:
    // Each copy differs from a sound descriptor in one respect: a stride one byte short of the 40
    // or 3 * 40 bytes of a row, a missing row, or a rectangle that is a column too wide, too wide
    // for an int, past 32767 or above zero.
    BadSelection() {
        narrow.nStride = 39;
        thin.nStride = 119;
        low.nHeight = 29;
        wide.rectROI = {0, 0, 41, 30};
        endless.rectROI = {INT_MIN, 0, INT_MAX, 30};
        far.rectROI = {32760, 0, 32800, 30};
        above.rectROI = {0, -1, 40, 29};
    }
    // Runs after each test of this fixture. The sheet serves as output for the refused calls, so
    // it must still hold its 77s.
    ~BadSelection() override { EXPECT_TRUE(Sheet(40, 30, 77) == mask) << "something was written"; }

    Sheet mask{40, 30, 77}, empty{40, 30}, picture = NoisyPicture(40, 30);
    // These are plain descriptors cut from the sheets: they share the sheets' samples and own
    // none. The sheets are declared first because the copies need their buffer pointers.
    BufferData none, thin = picture, narrow = mask, low = mask, wide = mask, endless = mask, far = mask,
                     above = mask;
    // The first result has no pixels, the second has the mask's samples but one row too few.
    SelectionResult noResult, lowResult{0, {{mask.pBuffer}, {40, 29, 43}}};
    const MaskRun run{1, 1, 1}, end{-1, -1, -1};
    const SelectionStroke stroke{5, 5, 1}, negative{5, 5, -1};
    uint32_t numbers[4] = {};
    int32_t n = 0;
    uint8_t flag = 0;
    LassoPoint points[2];
};

TEST_F(BadSelection, MasksAndPaths) {
    const RotateCropMaskSetting tooLarge{0, 0, 0, 41, 30}, noAngle{NAN, 0, 0, 40, 30};
    const LensCorrectMaskSetting noLens{{.params1 = {.distortion = {NAN}}}};
    // Stores a path and a count before the refusals, to show at the end that none of them
    // disturbed either.
    ASSERT_EQ(S_OK, tool.GetSelectionPath(&mask, numbers));
    // Missing pointers answer E_POINTER, descriptors or settings that do not fit E_INVALIDARG, and
    // E_FAIL is left for sound input without a result, such as the box of an empty mask.
    ExpectAnswers({
        ANSWERS(E_POINTER, GetSelectionPath(nullptr, numbers)),
        ANSWERS(E_POINTER, GetSelectionPath(&empty, nullptr)),
        ANSWERS(E_POINTER, CopySelectionPath(nullptr)),
        ANSWERS(E_POINTER, SelectionPathToMask(0, nullptr, &mask, 0)),
        ANSWERS(E_POINTER, SelectionPathToMask(1, &run, &none, 0)),
        ANSWERS(E_POINTER, ComposeSelectionAlpha(&picture, &none, &mask)),
        ANSWERS(E_POINTER, CombineSelectionMasks(&empty, &none, SELECTION_MASK_GROW, &n, &mask)),
        ANSWERS(E_POINTER, CombineSelectionMasks(&empty, &empty, SELECTION_MASK_GROW, nullptr, &mask)),
        ANSWERS(E_POINTER,
                CombineSelectionMasks(&empty, &empty, SELECTION_MASK_LENS_CORRECT, nullptr, &mask)),
        ANSWERS(E_POINTER, GetSelectionBoundary(&mask, nullptr)),
        ANSWERS(E_POINTER, HitTestSelectionPath(1, &run, 0, 0, nullptr)),
        ANSWERS(E_INVALIDARG, GetSelectionPath(&narrow, numbers)),
        ANSWERS(E_INVALIDARG, GetSelectionPath(&far, numbers)),
        ANSWERS(E_INVALIDARG, GetSelectionPath(&above, numbers)),
        ANSWERS(E_INVALIDARG, SelectionPathToMask(1, &run, &wide, 0)),
        ANSWERS(E_INVALIDARG, SelectionPathToMask(1, &run, &endless, 0)),
        ANSWERS(E_INVALIDARG, ComposeSelectionAlpha(&picture, &empty, &mask)),
        ANSWERS(E_INVALIDARG, CombineSelectionMasks(&empty, &low, SELECTION_MASK_UNION, nullptr, &mask)),
        ANSWERS(E_INVALIDARG, CombineSelectionMasks(&empty, &empty, SELECTION_MASK_FEATHER, &n, &low)),
        ANSWERS(E_INVALIDARG,
                CombineSelectionMasks(&empty, &empty, SELECTION_MASK_ROTATE_CROP, &tooLarge, &mask)),
        ANSWERS(E_INVALIDARG,
                CombineSelectionMasks(&empty, &empty, SELECTION_MASK_ROTATE_CROP, &noAngle, &mask)),
        ANSWERS(E_INVALIDARG,
                CombineSelectionMasks(&empty, &empty, SELECTION_MASK_LENS_CORRECT, &noLens, &mask)),
        ANSWERS(E_INVALIDARG, CombineSelectionMasks(&empty, &empty, 7, &n, &mask)),
        ANSWERS(E_INVALIDARG, GetSelectionBoundary(&narrow, numbers)),
        ANSWERS(E_FAIL, GetSelectionBoundary(&empty, numbers)),
        ANSWERS(E_FAIL, HitTestSelectionPath(1, &end, 0, 0, &flag)),
    });
    // The mask is selected throughout, so it has one run for each of its 30 rows. The other three
    // numbers are still zero, as no refused call wrote a box.
    EXPECT_THAT(numbers, ::testing::ElementsAre(30, 0, 0, 0));
    MaskRun path[30];
    EXPECT_EQ(S_OK, tool.CopySelectionPath(path));
    EXPECT_EQ(40, path[29].length);
}

TEST_F(BadSelection, ClosedTools) {
    // The order matters. Mode 4 is out of range, yet the closed tool is reported first. Later a
    // good MagicSelection_Begin is followed by a refused one, after which Op6 must find the tool
    // closed.
    ExpectAnswers({
        ANSWERS(E_FAIL, BasicLasso_AddPoint(1, 1)),
        ANSWERS(E_FAIL, BasicLasso_DrawMask(mask.Result())),
        ANSWERS(E_POINTER, ManualBrush_AddPoint(1, 1, 5, 1, 1, &mask)),
        ANSWERS(E_POINTER, MagicSelection_Op5(&stroke, mask.Result())),
        ANSWERS(E_POINTER, MagicSelection_Op6()),
        ANSWERS(E_POINTER, MagicSelection_End()),
        ANSWERS(E_POINTER, MagneticLasso_GetPath(points)),
        ANSWERS(S_OK, MagneticLasso_End()),
        ANSWERS(E_POINTER, AlphaMatting_Op5(4)),
        ANSWERS(E_POINTER, AlphaMatting_End()),
        ANSWERS(S_OK, AlphaMatting_Reserved()),
        ANSWERS(S_OK, MagicSelection_Begin(&picture)),
        ANSWERS(E_INVALIDARG, MagicSelection_Begin(&thin)),
        ANSWERS(E_POINTER, MagicSelection_Op6()),
        ANSWERS(E_POINTER, MagneticLasso_Begin(&none)),
        ANSWERS(E_POINTER, AlphaMatting_Begin(&picture, nullptr, &mask, 1)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Begin(&picture, &empty, &mask, 101)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Begin(&picture, &low, &mask, 1)),
        ANSWERS(E_POINTER, AlphaMatting_Op7(5)),
        ANSWERS(E_POINTER, PostProcessing_Op2(&empty, &none)),
        ANSWERS(E_INVALIDARG, PostProcessing_Op2(&empty, &low)),
        ANSWERS(E_INVALIDARG, PostProcessing_Op4(&thin, &empty, &mask)),
    });
}

TEST_F(BadSelection, OpenTools) {
    const Sheet hard = RandomMask(40, 30, 5), matte(40, 30), hardLater(40, 30), matteLater(40, 30);
    // The second stroke has a negative radius, so a count of 2 is refused for it, while the call
    // with a count of 1 is refused for its value of 256.
    const SelectionStroke strokes[] = {stroke, negative};
    // Each tool is opened first, so the refusals concern the arguments or a missing earlier step.
    // The refused lasso drawings must leave the path for GetPath, and the magnetic lasso calls
    // stand on both sides of Op6 because their answers change with it.
    ExpectAnswers({
        ANSWERS(S_OK, BasicLasso_Begin(&mask)),
        ANSWERS(S_OK, BasicLasso_AddPoint(3, 99)),
        ANSWERS(E_INVALIDARG, BasicLasso_DrawMask(&lowResult)),
        ANSWERS(E_POINTER, BasicLasso_DrawMask(&noResult)),
        ANSWERS(S_OK, BasicLasso_GetPath(points)),
        ANSWERS(S_OK, ManualBrush_Begin(&empty)),
        ANSWERS(E_INVALIDARG, ManualBrush_AddPoint(1, 1, -1, 1, 1, &mask)),
        ANSWERS(E_INVALIDARG, ManualBrush_AddPoint(1, 1, 32768, 1, 1, &mask)),
        ANSWERS(E_INVALIDARG, ManualBrush_AddPoint(1, -32769, 5, 1, 1, &mask)),
        ANSWERS(E_INVALIDARG, ManualBrush_AddPoint(1, 1, 5, 1, 1, &low)),
        ANSWERS(S_OK, MagicSelection_Begin(&picture)),
        ANSWERS(E_POINTER, MagicSelection_Op5(&stroke, &noResult)),
        ANSWERS(E_POINTER, MagicSelection_Op10(mask.Result(), nullptr, 0, 0)),
        ANSWERS(E_INVALIDARG, MagicSelection_Op5(&stroke, &lowResult)),
        ANSWERS(E_INVALIDARG, MagicSelection_Op10(mask.Result(), strokes, 0, 2)),
        ANSWERS(E_INVALIDARG, MagicSelection_Op10(mask.Result(), strokes, 0, -1)),
        ANSWERS(E_INVALIDARG, MagicSelection_Op10(mask.Result(), strokes, 256, 1)),
        ANSWERS(S_OK, MagneticLasso_Begin(&picture)),
        ANSWERS(E_FAIL, MagneticLasso_Op7(1, 1, 40, 1, 0, 0)),
        ANSWERS(E_FAIL, MagneticLasso_Op11(1, 1)),
        ANSWERS(E_FAIL, MagneticLasso_Op13(1, 1)),
        ANSWERS(E_FAIL, MagneticLasso_Op21(mask.Result())),
        ANSWERS(S_OK, MagneticLasso_Op6(8, 9)),
        ANSWERS(E_FAIL, MagneticLasso_Op12(1, 1)),
        ANSWERS(E_FAIL, MagneticLasso_Op14(1, 1, 0, 0)),
        ANSWERS(E_INVALIDARG, MagneticLasso_Op7(1, 1, 1001, 1, 0, 0)),
        ANSWERS(E_INVALIDARG, MagneticLasso_Op7(1, 1, 40, NAN, 0, 0)),
        ANSWERS(E_INVALIDARG, MagneticLasso_Op10(0, points, 1, 1, -1)),
        ANSWERS(E_INVALIDARG, MagneticLasso_Op21(&lowResult)),
        ANSWERS(E_POINTER, MagneticLasso_Op9(&n, nullptr, 1, 1)),
        ANSWERS(S_OK, MagneticLasso_GetPathCount(&n)),
        ANSWERS(S_OK, AlphaMatting_Begin(&picture, &hard, &matte, 3)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op5(4)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op6(0, 0, 0, 0, 0, &narrow)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op7(0.5f)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op8(3, 256)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op9(INFINITY, 3)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op10(-1, 1)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op11(101, 1)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op12(NAN)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op13(2, &empty, &mask)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op13(1, &above, &above)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op13(1, &low, &mask)),
        ANSWERS(E_INVALIDARG, AlphaMatting_Op15(&mask, &low)),
        ANSWERS(E_POINTER, AlphaMatting_Op18(&none, &mask)),
    });
    // None of these methods has parameters, so one type of member pointer fits them all. Their
    // tools are open by now; closed ones would answer E_POINTER and hide the E_NOTIMPL.
    for (const auto unused : {&ISelectionTool::MagicSelection_Op6, &ISelectionTool::MagicSelection_Op7,
                              &ISelectionTool::MagicSelection_Op8, &ISelectionTool::MagicSelection_Op9,
                              &ISelectionTool::MagneticLasso_Op5, &ISelectionTool::MagneticLasso_Op15,
                              &ISelectionTool::MagneticLasso_Op18, &ISelectionTool::MagneticLasso_Op19,
                              &ISelectionTool::MagneticLasso_Op20, &ISelectionTool::AlphaMatting_Op2,
                              &ISelectionTool::AlphaMatting_Op16, &ISelectionTool::AlphaMatting_Op21,
                              &ISelectionTool::AlphaMatting_Op22})
        EXPECT_EQ(E_NOTIMPL, (tool.*unused)());
    // The polygon point (3, 99) was moved to the last row, 29, and the magnetic lasso counts one
    // point after Op6.
    EXPECT_EQ(std::tuple(3, 29, 1), std::tuple(points[0].x, points[0].y, n));
    // The refused operations must not have changed the session: it still returns the hard mask and
    // the matte that it was begun with.
    EXPECT_EQ(S_OK, tool.AlphaMatting_Op15(&hardLater, &matteLater));
    EXPECT_TRUE(hard == hardLater && matte == matteLater);
}

TEST_F(Selection, ExtremesAreHarmless) {
    // A sheet of a single sample has no neighbours at all; the other size is an ordinary one.
    for (const int32_t side : {1, 40}) {
        const Sheet picture = NoisyPicture(side, side);
        for (const int32_t far : {INT_MIN, INT_MAX}) {
            Sheet mask(side, side, 255);
            // The angle is finite, so it has to be accepted, however large it is.
            const RotateCropMaskSetting turn{1e30f, far, far, side, side};
            const SelectionStroke stroke{far, far, INT_MAX, 0, 255};
            int32_t x = -1, y = -1;
            LassoPoint anchor;
            // An empty rectangle at the far end of the range. Its corner is also the position of
            // the piece in AlphaMatting_Op6, so position and shift are extreme together.
            mask.rectROI = {far, far, far, far};
            // The complement of one extreme is the other, so Op7 spans the whole range of int. The
            // margin of 1000 and the matting radius of 100 are the largest values accepted.
            ExpectAnswers({
                ANSWERS(S_OK, CombineSelectionMasks(&mask, &mask, SELECTION_MASK_GROW, &far, &mask)),
                ANSWERS(S_OK, CombineSelectionMasks(&mask, &mask, SELECTION_MASK_FEATHER, &far, &mask)),
                ANSWERS(S_OK, CombineSelectionMasks(&mask, &mask, SELECTION_MASK_ROTATE_CROP, &turn, &mask)),
                ANSWERS(S_OK, MagneticLasso_Begin(&picture)),
                ANSWERS(S_OK, MagneticLasso_Op6(far, far)),
                ANSWERS(S_OK, MagneticLasso_Op7(far, ~far, 1000, 0, 0, 0)),
                ANSWERS(S_OK, MagneticLasso_Op8(~far, ~far)),
                ANSWERS(S_OK, MagneticLasso_Op9(&x, &y, far, far)),
                ANSWERS(S_OK, MagneticLasso_Op10(0, &anchor, far, far, INT_MAX)),
                ANSWERS(S_OK, MagneticLasso_Op21(mask.Result())),
                ANSWERS(S_OK, AlphaMatting_Begin(&picture, &mask, &mask, 100)),
                ANSWERS(S_OK, AlphaMatting_Op6(0, 0, far, far, far, &mask)),
                ANSWERS(S_OK, PostProcessing_Op2(&mask, &mask)),
                ANSWERS(S_OK, PostProcessing_Op4(&picture, &mask, &mask)),
                ANSWERS(S_OK, MagicSelection_Begin(&picture)),
                ANSWERS(S_OK, MagicSelection_Op10(mask.Result(), &stroke, 0, 1)),
            });
            // A full mask stays full. Even shrinking by INT_MIN takes nothing away, because the
            // area outside the sheet does not count as unselected.
            EXPECT_TRUE(Sheet(side, side, 255) == mask);
        }
    }
}

}  // namespace
}  // namespace pixora::testing
