// How many clicks of the magic selection a cut-out takes.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <string>

#include "example.h"
#include "selection_tools.h"

namespace pixora::host {
namespace {

// A thing to cut out, given as a polygon from which the lasso draws the wanted mask. Several
// outlines share a photo, so small and large things are asked for on the same ground.
struct Outline {
    const Sample* sample;
    // The photo is read without scaling, so these numbers hold for the size of the file only.
    std::vector<std::pair<int32_t, int32_t>> corners;  // in pixels of the sample
};

// Drawn by hand.
const Outline kOutlines[] = {
    {&kPortrait,
     {{230, 15},  {212, 19},  {196, 31},  {172, 42},  {159, 55},  {153, 75},  {156, 97},  {167, 117},
      {175, 129}, {183, 131}, {184, 148}, {160, 150}, {137, 161}, {125, 177}, {121, 192}, {114, 188},
      {116, 205}, {100, 214}, {75, 235},  {60, 255},  {47, 285},  {35, 310},  {25, 335},  {20, 370},
      {19, 410},  {25, 430},  {24, 465},  {22, 490},  {37, 512},  {277, 512}, {278, 480}, {282, 450},
      {292, 420}, {310, 390}, {320, 372}, {345, 355}, {362, 348}, {361, 330}, {352, 290}, {345, 270},
      {330, 250}, {305, 234}, {304, 220}, {297, 205}, {280, 187}, {255, 172}, {256, 170}, {265, 150},
      {270, 136}, {280, 131}, {295, 110}, {301, 87},  {300, 70},  {295, 50},  {282, 35},  {265, 22},
      {247, 16}}},
    {&kPortrait, {{230, 15},  {212, 19},  {196, 31},  {172, 42},  {159, 55},  {153, 75},  {156, 97},
                  {167, 117}, {175, 129}, {183, 131}, {186, 165}, {188, 178}, {205, 187}, {225, 190},
                  {240, 190}, {254, 185}, {256, 170}, {265, 150}, {270, 136}, {280, 131}, {295, 110},
                  {301, 87},  {300, 70},  {295, 50},  {282, 35},  {265, 22},  {247, 16}}},
    {&kPortrait,
     {{278, 512},
      {278, 480},
      {282, 450},
      {292, 420},
      {310, 390},
      {320, 372},
      {345, 355},
      {362, 348},
      {395, 343},
      {425, 347},
      {452, 362},
      {475, 387},
      {490, 420},
      {497, 452},
      {507, 457},
      {512, 470},
      {512, 512}}},
    {&kPortrait,
     {{171, 348},
      {185, 351},
      {198, 358},
      {206, 371},
      {208, 386},
      {205, 401},
      {196, 413},
      {183, 421},
      {170, 423},
      {156, 420},
      {144, 411},
      {136, 398},
      {134, 385},
      {137, 370},
      {145, 358},
      {157, 351}}},
    {&kPortrait,
     {{407, 0},   {400, 12},  {397, 30},  {396, 48},  {390, 42},  {383, 50},  {380, 70},  {380, 100},
      {378, 140}, {377, 185}, {356, 207}, {355, 222}, {378, 230}, {367, 260}, {369, 273}, {390, 277},
      {410, 277}, {450, 277}, {459, 270}, {455, 240}, {455, 215}, {455, 190}, {453, 110}, {454, 60},
      {450, 45},  {443, 40},  {437, 50},  {437, 30},  {432, 12},  {424, 0}}},
    {&kLandscape,
     {{322, 127},
      {315, 134},
      {311, 147},
      {311, 178},
      {313, 182},
      {313, 407},
      {331, 407},
      {331, 182},
      {333, 178},
      {333, 147},
      {329, 134}}},
    {&kLandscape, {{267, 427}, {267, 408}, {375, 407}, {376, 427}}},
    {&kStill, {{285, 18},  {250, 21},  {215, 33},  {190, 52},  {175, 80},  {173, 110}, {176, 160}, {190, 200},
               {210, 225}, {218, 234}, {205, 250}, {196, 280}, {197, 297}, {210, 306}, {225, 305}, {240, 290},
               {258, 280}, {275, 284}, {300, 284}, {320, 270}, {330, 260}, {352, 240}, {372, 227}, {385, 207},
               {400, 160}, {407, 120}, {406, 90},  {396, 65},  {370, 40},  {340, 25},  {310, 19}}},
    {&kStill, {{285, 18},  {250, 21},  {215, 33},  {185, 62},  {180, 72},  {150, 85},  {110, 120}, {85, 165},
               {76, 210},  {82, 255},  {100, 300}, {140, 345}, {190, 374}, {245, 387}, {300, 389}, {360, 380},
               {410, 355}, {450, 315}, {473, 265}, {479, 220}, {470, 170}, {450, 130}, {420, 102}, {424, 76},
               {417, 68},  {405, 67},  {398, 70},  {388, 55},  {360, 33},  {320, 20}}},
    {&kStill,
     {{286, 95},
      {255, 97},
      {228, 105},
      {210, 125},
      {205, 145},
      {215, 165},
      {240, 183},
      {270, 192},
      {300, 193},
      {335, 187},
      {360, 170},
      {369, 152},
      {364, 130},
      {345, 109},
      {320, 99}}},
    {&kStill, {{285, 18},  {250, 21},  {215, 33},  {190, 52},  {175, 80},  {173, 110}, {180, 140},
               {200, 170}, {230, 193}, {265, 205}, {300, 208}, {340, 201}, {375, 182}, {397, 155},
               {405, 130}, {407, 110}, {403, 85},  {390, 58},  {365, 37},  {335, 23},  {310, 19}}},
    {&kStill,
     {{375, 237},
      {350, 241},
      {332, 255},
      {326, 280},
      {330, 303},
      {345, 320},
      {360, 325},
      {385, 320},
      {400, 302},
      {406, 280},
      {400, 257},
      {388, 243}}},
};

// Also the length of the array of means, in which index i stands for the state after i + 1 clicks.
constexpr int32_t kClicks = 8;

// The next click of a patient user: where to click, and whether to add or to subtract. The default
// is what LargestError returns when both masks agree.
struct Error {
    int32_t x = 0, y = 0;  // in its middle
    bool bSubtract = false;
};

// The largest connected part that is wrongly left out, or wrongly selected.
Error LargestError(const Canvas& mask, const Canvas& wanted) {
    // Works in two passes: a flood fill finds the largest part, then peeling finds its middle.
    // Pixels are addressed by a single index, y * width + x, which relies on rows without gaps.
    const int32_t width = mask.Buffer()->nWidth, count = static_cast<int32_t>(mask.samples.size());
    // The samples are widened to int before the subtraction, so the sign survives: 255 means left
    // out, -255 wrongly selected, 0 right.
    const auto kind = [&](int32_t i) { return wanted.samples[i] - mask.samples[i]; };
    // Visits the up to four neighbours that share an edge. The tests on the column keep the last
    // pixel of a row from touching the first of the next.
    const auto forNeighbours = [&](int32_t i, auto visit) {
        if (i % width > 0) visit(i - 1);
        if (i % width < width - 1) visit(i + 1);
        if (i >= width) visit(i - width);
        if (i + width < count) visit(i + width);
    };
    std::vector<bool> seen(count);
    std::vector<int32_t> largest;
    for (int32_t first = 0; first < count; ++first) {
        if (seen[first] || kind(first) == 0) continue;
        // The list is the result and the queue at once: pixels added at the end are visited later
        // by the same loop. It runs by index because push_back may move the elements.
        std::vector<int32_t> part{first};
        seen[first] = true;
        for (size_t k = 0; k < part.size(); ++k) {
            forNeighbours(part[k], [&](int32_t next) {
                // Only errors of the same kind join. A missing part that touches a surplus one
                // stays separate, since one click cannot mend both.
                if (seen[next] || kind(next) != kind(first)) return;
                seen[next] = true;
                part.push_back(next);
            });
        }
        // With equal sizes the part found first stays, so the clicks are the same in each run.
        if (part.size() > largest.size()) largest = std::move(part);
    }

    // Peels it from outside; the last layer is the middle.
    std::vector<int32_t> depths(count), layer;
    // 0 is outside the part, -1 inside and not yet peeled, 1 peeled. All pixels must be marked
    // before the next loop counts neighbours, or inner pixels would pass for rim.
    for (const int32_t i : largest) depths[i] = -1;
    for (const int32_t i : largest) {
        int32_t inside = 0;
        forNeighbours(i, [&](int32_t next) { inside += depths[next] != 0; });
        // A pixel at the border of the picture has fewer than four neighbours to visit, so it
        // counts as rim too.
        if (inside < 4) layer.push_back(i);
    }
    for (const int32_t i : layer) depths[i] = 1;
    // Layer follows layer, so the last pixel is one of those farthest from the rim. A square of 5
    // by 5 gives 16 pixels, then 8, then its centre. Unlike a centre of gravity, this pixel always
    // belongs to the part, even to a ring.
    for (size_t k = 0; k < layer.size(); ++k) {
        forNeighbours(layer[k], [&](int32_t next) {
            if (depths[next] < 0) depths[next] = 1, layer.push_back(next);
        });
    }
    // Nothing differs, so there is no middle to give.
    if (layer.empty()) return {};
    return {layer.back() % width, layer.back() / width, kind(layer.back()) < 0};
}

// The shared area divided by the area that either mask covers: 80 common pixels of 100 give 0.8.
// The last bit stands for a selected pixel, so samples have to be 0 or 255. At least one mask must
// select something, as the union is the divisor.
double Overlap(const Canvas& a, const Canvas& b) {
    int32_t both = 0, any = 0;
    for (size_t i = 0; i < a.samples.size(); ++i) {
        both += a.samples[i] & b.samples[i] & 1;
        any += (a.samples[i] | b.samples[i]) & 1;
    }
    return static_cast<double>(both) / any;
}

// The tool is another interface of the engine object. By the rules of COM its reference keeps that
// object alive after the local engine reference is gone.
Reference<ISelectionTool> OpenTool() {
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    void* object = nullptr;
    Check(engine->QueryInterface(IID_ISelectionTool, &object));
    return Reference<ISelectionTool>(static_cast<ISelectionTool*>(object));
}

TEST(MagicSelection, NeedsFewClicksAndLosesNothing) {
    const Reference<ISelectionTool> tool = OpenTool();
    std::array<double, kClicks> means{};
    for (const Outline& outline : kOutlines) {
        Picture photo = ReadPicture(ProjectFile(std::string("samples/") + outline.sample->file));
        const Canvas picture(Describe(photo));
        Canvas wanted(photo.width, photo.height), mask(photo.width, photo.height);
        // The same tool object first draws the wanted mask with its lasso, then starts the magic
        // selection on the photo.
        Check(tool->BasicLasso_Begin(wanted.Buffer()));
        for (const auto& [x, y] : outline.corners) Check(tool->BasicLasso_AddPoint(x, y));
        Check(tool->BasicLasso_DrawMask(&wanted.result));
        Check(tool->MagicSelection_Begin(picture.Buffer()));
        double before = 0;
        // The mask starts empty, so the first click goes into the middle of the wanted thing.
        // Later clicks depend on what the tool made of the earlier ones.
        for (double& mean : means) {
            const auto [x, y, bSubtract] = LargestError(mask, wanted);
            // The radius is a hundredth of the width, which is 5 in a photo 512 pixels wide.
            const SelectionStroke click{x, y, photo.width / 100, bSubtract, 25};
            Check(tool->MagicSelection_Op5(&click, &mask.result));
            const double overlap = Overlap(mask, wanted);
            // A click may cost up to 0.05 of the overlap, so a small setback passes but losing the
            // selection does not.
            EXPECT_GT(overlap, before - 0.05);
            // Each outline adds its share, so the entry is the mean over the outlines once the
            // outer loop is done.
            mean += overlap / std::size(kOutlines);
            before = overlap;
        }
    }
    // Index 2 is the state after the third click. The state after the last click is checked too,
    // because later clicks could spoil a good start.
    EXPECT_GT(means[2], 0.9);
    EXPECT_GT(means[kClicks - 1], 0.9);
    for (size_t i = 0; i < means.size(); ++i)
        RecordProperty("overlap" + std::to_string(i + 1), std::to_string(means[i]));
}

TEST(MagicSelection, OneClickTakesAPlainGroundOrWhatStandsInFrontOfIt) {
    struct Ground {
        int32_t nTop, nBottom;  // its levels
        // The standard deviation of the noise, in levels. It is drawn for each channel separately,
        // so the grain is coloured.
        float fGrain;
        float fRadius = 90;  // of the ball in front of it
        int32_t nWidth = 600;
    };
    constexpr int32_t kHeight = 400;
    const Reference<ISelectionTool> tool = OpenTool();
    // From plain white over a smooth gradient to coarse grain, once with a smaller ball and once
    // in a much wider picture.
    for (const auto [nTop, nBottom, fGrain, fRadius, nWidth] :
         {Ground{255, 255, 0}, Ground{230, 150, 0}, Ground{150, 90, 7, 45}, Ground{150, 90, 25},
          Ground{150, 90, 25, 90, 1600}}) {
        Canvas picture(nWidth, kHeight, PF_BGR24), ball(nWidth, kHeight), ground(nWidth, kHeight);
        // The fixed seed gives the same grain in each run, so a result near the limit does not
        // come and go.
        std::minstd_rand random(1);
        std::normal_distribution<float> noise;
        for (int32_t i = 0; i < nWidth * kHeight; ++i) {
            const int32_t x = i % nWidth, y = i / nWidth;
            const bool bBall = std::hypot(x - 350, y - 220) < fRadius;
            (bBall ? ball : ground).samples[i] = 255;
            for (int32_t colour = 0; colour < 3; ++colour) {
                // The ball has the levels 40, 100 and 160. The ground changes evenly from top to
                // bottom: 230 to 150 is 190 at row 200.
                const int32_t level = bBall ? 40 + 60 * colour : nTop + (nBottom - nTop) * y / kHeight;
                const float sample = static_cast<float>(level) + fGrain * noise(random);
                // Grain can carry a sample past either end, and converting such a float to uint8_t
                // is undefined, so it is clamped first.
                picture.samples[3 * i + colour] = static_cast<uint8_t>(std::clamp(sample, 0.0f, 255.0f));
            }
        }
        Check(tool->MagicSelection_Begin(picture.Buffer()));
        const auto overlap = [&](int32_t x, int32_t y, const Canvas& wanted) {
            // A new empty mask for each click keeps the three independent of each other, although
            // Begin is called once for all.
            Canvas mask(nWidth, kHeight);
            const SelectionStroke click{x, y, 6, false, 25};
            Check(tool->MagicSelection_Op5(&click, &mask.result));
            return Overlap(mask, wanted);
        };
        SCOPED_TRACE(testing::Message()
                     << nTop << " to " << nBottom << ", grain " << fGrain << ", width " << nWidth);
        EXPECT_GT(overlap(350, 220, ball), 0.95);
        EXPECT_GT(overlap(130, 200, ground), 0.95);
        // Counted from the right border, so in the wide picture the click lies far from the ball
        // and the ground must still be taken as a whole.
        EXPECT_GT(overlap(nWidth - 150, 60, ground), 0.95);
    }
}

// As a lens shows a small animal: its rim is soft, the grass behind it blurred, that in front of it sharp.
TEST(MagicSelection, OneClickOnASoftThingLeavesTheBlurredGroundBehindIt) {
    constexpr int32_t kWidth = 600, kHeight = 400;
    constexpr std::array kBall = {140.0, 195.0, 220.0};
    Canvas picture(kWidth, kHeight, PF_BGR24), ball(kWidth, kHeight), mask(kWidth, kHeight);
    for (int32_t i = 0; i < kWidth * kHeight; ++i) {
        const int32_t x = i % kWidth, y = i / kWidth;
        // The waves repeat about every 70 pixels, much wider than the blades of 8 pixels in front.
        const double distance = std::hypot(x - 300, y - 170),
                     blurred = 35 * std::sin(0.09 * x) * std::sin(0.09 * y);
        // The sharp grass begins at row 290. The rim of the ball ends at 170 + 102 = 272, so the
        // two never touch.
        const double light = y < 290 ? blurred : (x / 8 + y / 40) % 2 ? 40 : -40;
        const std::array grass = {80 + light, 140 + light / 2, 120 + light};
        // Full colour up to 78 pixels from the centre, none from 102 on. Half is reached at 90,
        // which is where the wanted mask ends.
        const double share = std::clamp((102 - distance) / 24, 0.0, 1.0);
        if (share > 0.5) ball.samples[i] = 255;
        for (int32_t colour = 0; colour < 3; ++colour) {
            const double sample = std::lerp(grass[colour], kBall[colour], share);
            // No clamp is needed: the grass stays between 40 and 160 and the ball reaches 220 at
            // most.
            picture.samples[3 * i + colour] = static_cast<uint8_t>(sample);
        }
    }
    const Reference<ISelectionTool> tool = OpenTool();
    Check(tool->MagicSelection_Begin(picture.Buffer()));
    const SelectionStroke click{300, 170, 6, false, 25};
    Check(tool->MagicSelection_Op5(&click, &mask.result));
    EXPECT_GT(Overlap(mask, ball), 0.8);
}

// Both photos show several things on a ground that runs out of the picture. A photo with rounded corners has
// white specks there.
TEST(MagicSelection, OneClickDoesNotTakeTheWholePhoto) {
    const Reference<ISelectionTool> tool = OpenTool();
    for (const Sample& sample : {kLandscape, kStill}) {
        for (const int32_t corner : {0, 6}) {
            Picture photo = ReadPicture(ProjectFile(std::string("samples/") + sample.file));
            // Whitens a triangle in the upper left corner: six pixels in the first row, one less
            // in each further row, four bytes per pixel. With a corner of 0 the photo stays as it
            // is.
            for (int32_t y = 0; y < corner; ++y) std::fill_n(photo.Row(y), 4 * (corner - y), 255);
            const Canvas picture(Describe(photo));
            Check(tool->MagicSelection_Begin(picture.Buffer()));
            // Four places from a third to five sixths of the width, all in the upper part of the
            // photo. Each starts with an empty mask.
            for (const int32_t sixth : {2, 3, 4, 5}) {
                Canvas mask(photo.width, photo.height);
                const int32_t x = photo.width * sixth / 6, y = photo.height / 6;
                const SelectionStroke click{x, y, photo.width / 100, false, 25};
                Check(tool->MagicSelection_Op5(&click, &mask.result));
                const auto nSelected = std::ranges::count(mask.samples, 255);
                EXPECT_LT(static_cast<double>(nSelected) / std::ssize(mask.samples), 0.9)
                    << sample.file << ", corner of " << corner << ", click at " << x;
            }
        }
    }
}

// One tool with one mask on the portrait. Tests write to the mask between clicks, as an undo or
// another tool would, and the tool has to judge from its contents which earlier clicks still
// count.
struct PortraitClicks {
    PortraitClicks() { Check(tool->MagicSelection_Begin(picture.Buffer())); }
    void Click(int32_t x, int32_t y, bool bSubtract = false, int32_t nRadius = 10) {
        const SelectionStroke stroke{x, y, nRadius, bSubtract, 25};
        Check(tool->MagicSelection_Op5(&stroke, &mask.result));
    }

    // The order matters: the picture is described from the photo and the mask takes its size, and
    // the constructor needs both tool and picture.
    const Reference<ISelectionTool> tool = OpenTool();
    const Picture photo = LoadSample(kPortrait, 512);
    const Canvas picture{Describe(photo)};
    Canvas mask{photo.width, photo.height};
};

TEST(MagicSelection, AnEmptiedSelectionBeginsAnew) {
    PortraitClicks fresh, emptied;
    // The first 20 rows are selected without a click, so the tool starts from a mask that it did
    // not make.
    std::fill_n(emptied.mask.samples.begin(), 20 * emptied.photo.width, 255);  // by another tool
    emptied.Click(200, 330);
    emptied.Click(220, 80, true);
    // Once the mask is empty, neither the foreign rows nor the two clicks may influence the next
    // click. It must act as the first one of a fresh tool.
    std::ranges::fill(emptied.mask.samples, 0);
    for (PortraitClicks* clicks : {&fresh, &emptied}) clicks->Click(200, 330);
    EXPECT_TRUE(fresh.mask.samples == emptied.mask.samples);
}

TEST(MagicSelection, ClicksCountAgainOnceTheSelectionIsBack) {
    PortraitClicks straight, undone;
    for (PortraitClicks* clicks : {&straight, &undone}) clicks->Click(380, 341);
    const auto earlier = undone.mask.samples;
    // Emptying the mask alone would make the tool start anew. Putting the earlier mask back must
    // revive the click at (380, 341) and drop the one at (307, 90), so that both tools end with
    // equal masks.
    std::ranges::fill(undone.mask.samples, 0);
    undone.Click(307, 90);
    undone.mask.samples = earlier;
    for (PortraitClicks* clicks : {&straight, &undone}) clicks->Click(207, 348);
    EXPECT_TRUE(straight.mask.samples == undone.mask.samples);
}

// The third click leaves the mask as the first has left it, as an undo of the second would.
TEST(MagicSelection, AClickThatMendsTheOneBeforeItCounts) {
    PortraitClicks clicks;
    clicks.Click(210, 361, false, 3);
    const auto first = clicks.mask.samples;
    clicks.Click(489, 21, false, 3);
    clicks.Click(488, 17, true, 3);
    // The test needs this state: if the mask differed here, the last check would say nothing about
    // clicks that cancel each other.
    ASSERT_TRUE(clicks.mask.samples == first);
    clicks.Click(465, 59, false, 3);
    // The last click adds near the subtracted place. A tool that took the equal mask for an undo
    // would forget the subtraction and could select this pixel again.
    EXPECT_EQ(clicks.mask.samples[17 * clicks.photo.width + 488], 0);
}

TEST(MagicSelection, AClickThatIsTakenBackNoLongerCounts) {
    PortraitClicks straight, undone;
    for (PortraitClicks* clicks : {&straight, &undone}) clicks->Click(195, 333);
    const auto earlier = undone.mask.samples;
    undone.Click(256, 51, true);
    // Restoring the mask takes back the subtraction at (256, 51). The last click adds ten pixels
    // beside it, where a subtraction that was still remembered would hold the selection back.
    undone.mask.samples = earlier;
    for (PortraitClicks* clicks : {&straight, &undone}) clicks->Click(246, 51);
    EXPECT_TRUE(straight.mask.samples == undone.mask.samples);
}

}  // namespace
}  // namespace pixora::host
