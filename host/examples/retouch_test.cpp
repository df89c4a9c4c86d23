// Spots and objects as a host sees them.
#include <gmock/gmock.h>

#include <cmath>
#include <ctime>
#include <set>
#include <thread>

#include "bridges/companion_testing.h"
#include "com/engine_object.h"

#include "pictures_testing.h"
#include "retouch/patches.h"
#include "runtime/memory_testing.h"
#include "runtime/rect.h"
#include "warps_testing.h"

namespace pixora::host {
namespace {

using testing::CompanionFolder;
using testing::Probe;

// Renders small made-up photos through the engine and compares the output with worked greys, with
// another render, or with a count of the patches made. An Edits value holds the whole of a user's
// work; Retoucher sends it as a new task list before a render, so a test changes the value and
// sends it again. Patches outlive a render in the engine's PatchStore, so a desk used for several
// calls shows what is kept, while a new Retoucher gives the answer without a history. Session
// plays random edits and interruptions against that answer.
constexpr int32_t kWidth = 400, kHeight = 200, kClone = 0, kHeal = 1;
const Way kAllCaches{.workers = 3, .blocks = 3, .imageCache = true, .dataCache = true, .fastMask = true};

// Calls grey once for each pixel and writes the result to the three colour bytes. Alpha is 255, so
// a test that takes a minimum over all bytes is not disturbed by it.
Picture GreyPicture(const std::function<int(int, int)>& grey, int width = kWidth, int height = kHeight) {
    Picture picture{.width = width, .height = height};
    picture.Allocate();
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            std::fill_n(picture.Row(y) + 4 * x, 3, grey(x, y));
            picture.Row(y)[4 * x + 3] = 255;
        }
    }
    return picture;
}

// The arguments run style, source, target, while the struct starts with the source and has the
// style after the radius. Two fields of the same type that change places here would still compile.
SpotSetting Spot(int32_t nStyle, int32_t nSrcX, int32_t nSrcY, int32_t nDstX, int32_t nDstY, int32_t nRadius,
                 int32_t nFeather = 0, int32_t nOpacity = 100) {
    return {nSrcX, nSrcY, nDstX, nDstY, nRadius, nStyle, nOpacity, nFeather};
}

// The initialiser goes by position, so it depends on the order of the fields in TrObjectInfo. The
// box is given as edges and stored as corner and size: {60, 60, 100, 100} becomes 60, 60, 40, 40.
// The shift is the place of the box's corner in the picture, not a distance.
TrObjectInfo Object(int32_t nMaskID, const MVRECT& box, int32_t nShiftX, int32_t nShiftY, bool bFill,
                    int32_t nCloneMode = 1, float fScale = 1) {
    return {TASK_SELECTION, nMaskID, box.left, box.top, box.Width(), box.Height(), 0,         nShiftX,
            nShiftY,        0,       0,        0,       bFill,       fScale,       nCloneMode};
}

// The mask that an object names by its ID: a rectangle, with nFeather to soften its rim.
struct Selection {
    MVRECT rect;
    int32_t nFeather = 0;
};

// All that a host keeps of its user's work. It sends the whole of it for each render.
struct Edits {
    std::vector<SpotSetting> spots = {};
    std::vector<TrObjectInfo> objects = {};
    std::map<int32_t, Selection> selections = {};
    int32_t nNoise = 0;
    int32_t nBrightness = 0;
    // Tasks with this ID are taken out of the finished list again, as the last step of Send.
    TaskID eErased = TASK_NONE;
    // The objects of one Edits all go to the same tool, either object or wrinkle removal.
    TaskID eObjectTask = TASK_OBJECT_REMOVE;
};

// A desk that takes its work as Edits. The engine behind it lives as long as the desk, so a second
// call on the same desk meets whatever patches the first one left.
class Retoucher : public Desk {
public:
    // Without a preview of its own, the same picture serves for both sizes.
    explicit Retoucher(const Source& full) : Retoucher(full, full) {}
    Retoucher(const Source& full, const Source& half) : Desk(full, half, Variants()[0]) {}

    // Builds the list anew from nothing: clear, masks, spots, objects, then noise and tone. Noise
    // comes after the patches here, although the tests expect patches to be made from the denoised
    // picture, so the result must not hang on the order of pushing.
    void Send(const Edits& edits, Size size = kFull) {
        Editor& e = (*this)[size];
        e.Call(&IPixora2::Image_ClearTask);
        for (const auto& [nMaskID, selection] : edits.selections) Select(e, nMaskID, selection);
        for (const SpotSetting& spot : edits.spots) {
            e.task.spotSetting = spot;
            e.Push(TASK_SPOT_REMOVE);
        }
        for (const TrObjectInfo& object : edits.objects) {
            (edits.eObjectTask == TASK_OBJECT_REMOVE ? e.task.objectSetting : e.task.wrinkleSetting) = object;
            e.Push(edits.eObjectTask);
        }
        e.task.noiseSetting = {.nLAmount = edits.nNoise, .nCAmount = edits.nNoise};
        // An amount of zero pushes no task at all, so the list is the same as for a user who never
        // touched the tool.
        if (edits.nNoise) e.Push(TASK_NOISE);
        e.task.toneSetting = {.nBrightness = edits.nBrightness};
        if (edits.nBrightness) e.Push(TASK_TONE);
        // Send itself never pushes the TASK_GENERATE tasks that Session asks to erase, so they can
        // only be found by looking through the finished list.
        const TaskList tasks = Tasks(size);
        for (uint32_t i = 0; i < tasks.size(); ++i) {
            if (tasks[i]->eTaskID == edits.eErased) Check(Buffer(size).EraseTask(i, i + 1));
        }
    }

    HostPicture Show(const Edits& edits, Size size = kFull, const MVRECT& part = {}) {
        Send(edits, size);
        return Render(size, part);
    }
    Picture Show8(const Edits& edits) {
        Send(edits);
        return (*this)[kFull].Render();
    }

    // A failure writes nothing.
    HRESULT Try(const Edits& edits) {
        Send(edits);
        // The output is taken before the run and compared with a second, untouched one afterwards.
        // This works because Output hands out the same contents each time.
        const HostPicture output = Output(kFull);
        (*this)[kFull].Start();
        const HRESULT hr = Run(kFull, output);
        EXPECT_TRUE(SUCCEEDED(hr) || Same(output, Output(kFull)));
        return hr;
    }

    // How many patches a render of the edits has to make.
    int32_t CountMade(const Edits& edits, const MVRECT& part = {}) {
        // Patches with a later revision than this one were made by the render below; those that
        // were kept still carry an older one. The count covers what the store holds after the
        // render, spots and objects together, not how often the engine tried.
        const Revision before = NewRevision();
        Show(edits, kFull, part);
        int32_t count = 0;
        Buffer(kFull).WithRenderer([&](Renderer& renderer, const RenderRequest&) {
            const PatchStore& store = renderer.Services().buffer.Get<PatchStore>();
            for (const PatchLayer* layer : {&store.Spots(), &store.Objects()}) {
                for (const auto& patch : layer->Named()) count += patch->revision > before;
            }
            return S_OK;
        });
        return count;
    }

    CImage& Buffer(Size size) {
        // Goes past the public interface to the engine's own image, for what a host cannot do:
        // erase single tasks, look into the patch store or run without the desk's output.
        return *static_cast<CPixora&>(Engine()).FindImage((*this)[size].ImageID())->GetImage(size);
    }

private:
    // Describes the rectangle as one run per row, so {12, 152, 28, 168} gives 16 runs of width 16.
    // Coordinates are cut to 16 bits and must fit them. An empty rectangle sends a mask with no
    // runs.
    static void Select(Editor& e, int32_t nMaskID, const Selection& selection) {
        const MVRECT& rect = selection.rect;
        std::vector<MaskRun> runs;
        for (int32_t y = rect.top; y < rect.bottom; ++y)
            runs.push_back({int16_t(rect.left), int16_t(y), int16_t(rect.Width())});
        const SelectionMaskInfo info{.nMaskID = nMaskID,
                                     .nRunCount = int32_t(runs.size()),
                                     .nFeather = selection.nFeather,
                                     .pRuns = runs.data()};
        // The record points into runs, so it has to be sent before this method returns.
        e.Send(RecordOf(MASK_TYPE_SELECTION, info));
    }
};

// Allows a difference of 2 in each colour channel, for rounding. Alpha is not looked at.
void ExpectRow(Picture picture, int y, const std::vector<int>& columns, const std::vector<int>& greys) {
    for (size_t i = 0; i < columns.size(); ++i) {
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(greys[i], picture.Row(y)[4 * columns[i] + c], 2) << "column " << columns[i];
    }
}

// Compares all four channels exactly, alpha included.
bool SamePixel(const HostPicture& a, const HostPicture& b, int32_t x, int32_t y) {
    return std::equal(PixelOf(a, x, y), PixelOf(a, x, y) + 4, PixelOf(b, x, y));
}

// GoogleTest builds a new fixture for each test, so the member spans exactly one test and its
// switches cannot leak into the next.
class Retouch : public ::testing::Test {
    const testing::SwitchesRestored m_restored;
};

TEST_F(Retouch, ACloneFadesOverItsRimAndSeesEarlierSpots) {
    const HostPicture photo = testing::WorkingPhoto(kWidth, kHeight, 10000);
    // Fills the right half, alpha too, with 50000. The clone must bring over the colour but leave
    // the target's alpha at 10000.
    for (int32_t y = 0; y < kHeight; ++y) std::fill_n(PixelOf(photo, 200, y), 4 * 200, 50000);
    Retoucher desk(SourceOf(photo));
    // With radius 20 and feather 10, the source counts fully up to 19 pixels from the centre and
    // then falls by elevenths to nothing at 30. At 25 it is 5/11 of the way from 10000 to 50000,
    // which gives 28182.
    const HostPicture full = desk.Show({{Spot(kClone, 300, 100, 100, 100, 20, 10)}});
    for (const auto& [distance, grey] :
         {std::pair{19, 50000}, {20, 46364}, {25, 28182}, {29, 13636}, {30, 10000}}) {
        EXPECT_THAT(std::span(PixelOf(full, 100 + distance, 100), 4),
                    ::testing::ElementsAre(grey, grey, grey, 10000));
        EXPECT_EQ(grey, *PixelOf(full, 100, 100 - distance));
    }
    // Half opacity gives 30000, midway between the two levels. The second spot copies from the
    // first one's target, and would show 10000 if it read the untouched photo.
    const HostPicture half =
        desk.Show({{Spot(kClone, 300, 100, 100, 100, 20, 10, 50), Spot(kClone, 100, 100, 30, 30, 5)}});
    EXPECT_EQ(30000, *PixelOf(half, 100, 100));
    EXPECT_EQ(30000, *PixelOf(half, 30, 30));
}

TEST_F(Retouch, AHealTakesTheTextureOfItsSourceAndTheLevelAroundIt) {
    const Picture photo = GreyPicture([](int x, int y) {
        // The source is flat 60 with a small dot of 80, so its texture is +20 in the middle and
        // zero elsewhere. The target is a ramp with a black speck on it.
        if (x >= 200) return std::abs(x - 300) <= 1 && std::abs(y - 100) <= 1 ? 80 : 60;
        return std::hypot(x - 100, y - 100) <= 8 ? 0 : 100 + x / 2;
    });
    // The speck must give way to the ramp that surrounds it: column 90 gets 100 + 45 = 145. At
    // column 100 the dot's 20 comes on top of the ramp's 150 and makes 170.
    ExpectRow(Retoucher(photo).Show8({{Spot(kHeal, 300, 100, 100, 100, 20, 5)}}), 100,
              {90, 96, 100, 104, 110}, {145, 148, 170, 152, 155});
}

TEST_F(Retouch, DustOnTheBorderGoesWithoutATrace) {
    // These centres lie on or next to an edge, some in a corner, so part of the spot falls outside
    // the picture and the level has to come from the sides that remain.
    for (const auto& [dustX, dustY] :
         {std::pair{0, 77}, {130, 1}, {398, 50}, {51, 199}, {1, 2}, {399, 199}}) {
        const Picture photo = GreyPicture([at = std::pair(dustX, dustY)](int x, int y) {
            return std::hypot(x - at.first, y - at.second) <= 8 ? 0 : 140;
        });
        const Picture healed = Retoucher(photo).Show8({{Spot(kHeal, 200, 100, dustX, dustY, 20, 5)}});
        // The minimum runs over the whole picture, so a dark remnant anywhere fails, not just one
        // at the spot.
        EXPECT_GE(std::ranges::min(healed.pixels), 138) << dustX << ", " << dustY;
    }
}

TEST_F(Retouch, ASpeckOnBlackGoesWhereAlphaIsUnused) {
    Picture photo = GreyPicture([](int x, int y) { return std::hypot(x - 100, y - 100) <= 5 ? 255 : 0; });
    // With alpha at zero throughout, a method that weighs colours by alpha would have nothing to
    // work with. The maximum below includes alpha, so it must stay at zero as well.
    for (size_t alpha = 3; alpha < photo.pixels.size(); alpha += 4) photo.pixels[alpha] = 0;
    for (const int32_t nStyle : {kClone, kHeal}) {
        const Picture clean = Retoucher(photo).Show8({{Spot(nStyle, 200, 100, 100, 100, 9, 3)}});
        EXPECT_LE(std::ranges::max(clean.pixels), 1) << nStyle;
    }
}

TEST_F(Retouch, ObjectsInEachMode) {
    const Picture photo = GreyPicture([](int x, int y) {
        // A two-toned square of 60 and 130 stands on flat 100. The right half is a ramp, so that a
        // level taken from one place can be told from a level taken from another.
        if (x >= 70 && x < 90 && y >= 70 && y < 90) return x < 80 ? 60 : 130;
        return x < 200 ? 100 : x - 100;
    });
    constexpr MVRECT kBox{60, 60, 100, 100};
    const auto edits = [&](bool bFill, int32_t nMode, float fScale = 1) {
        // The selection is the whole box without feather, so each pixel compared lies inside it.
        return Edits{.objects = {Object(1, kBox, 260, 60, bFill, nMode, fScale)},
                     .selections = {{1, {kBox}}}};
    };
    // Copy lands on a ramp of 164, 174, 186. Mode 2 brings the plain values. Mode 1 moves them by
    // the difference in level at each column: 60 + 74 = 134. Mode 0 moves them all by about 80,
    // the ramp's middle less 100. Modes 3 and 4 give the darker and the lighter of mode 1's result
    // and what was there, so 216 against 186 becomes 186 or 216.
    const struct {
        int32_t nMode;
        std::vector<int> copy, fill;
    } kCases[] = {{2, {100, 60, 130}, {164, 174, 186}},  {0, {180, 140, 209}, {85, 95, 106}},
                  {1, {164, 134, 216}, {100, 100, 100}}, {7, {164, 134, 216}, {100, 100, 100}},
                  {3, {164, 134, 186}, {100, 60, 100}},  {4, {164, 174, 216}, {100, 100, 130}}};
    Retoucher desk(photo);
    for (const auto& [nMode, copy, fill] : kCases) {
        SCOPED_TRACE(nMode);
        ExpectRow(desk.Show8(edits(false, nMode)), 80, {264, 274, 286}, copy);
        ExpectRow(desk.Show8(edits(true, nMode)), 80, {64, 74, 86}, fill);
    }
    // Scale 2 enlarges about the middle of the box: column 261 is 19 left of 280 and reads 9.5
    // left of 80, which is still 60. The edge between the tones stays at 280.
    ExpectRow(desk.Show8(edits(false, 2, 2)), 80, {261, 270, 278, 281, 290, 298},
              {60, 60, 60, 130, 130, 130});

    Edits wrinkle = edits(true, 4);
    wrinkle.eObjectTask = TASK_WRINKLE_REMOVE;
    // The wrinkle tool must match the object tool to the last bit, and on a new engine, so that no
    // patch of the first can be reused.
    EXPECT_TRUE(Same(desk.Show(edits(true, 4)), Retoucher(photo).Show(wrinkle)));
}

TEST_F(Retouch, NothingElseChanges) {
    const HostPicture photo = Noise(kWidth, kHeight);
    Retoucher desk(SourceOf(photo));
    constexpr MVRECT kSelected{230, 60, 260, 90}, kBox{200, 30, 300, 130};
    for (const bool bFill : {false, true}) {
        // A fill changes the selection where it stands. A copy changes its image: the box's corner
        // goes from (200, 30) to (50, 50), so the selection moves by -150, 20.
        const MVRECT changed = bFill ? kSelected : Moved(kSelected, -150, 20);
        // The healed spot lies inside the object's box but outside the selection. The object's
        // patch covers that place and must hand it back as healed, not as it was in the photo.
        const int32_t x0 = changed.right + 20, y0 = changed.bottom + 20;  // in the object's box
        Edits edits{{Spot(kHeal, 340, 160, x0, y0, 9, 3)}};
        const HostPicture healed = desk.Show(edits);
        edits.objects = {Object(1, kBox, 50, 50, bFill)};
        edits.selections = {{1, {kSelected}}};
        const HostPicture both = desk.Show(edits);
        EXPECT_FALSE(SamePixel(photo, healed, x0, y0));
        EXPECT_FALSE(SamePixel(photo, both, changed.left, changed.top));
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                // Radius 9 and feather 3 bound the spot's reach at 12 pixels; beyond that the
                // photo must be untouched to the last bit.
                ASSERT_TRUE(std::hypot(x - x0, y - y0) < 12 || SamePixel(photo, healed, x, y))
                    << x << ' ' << y;
                ASSERT_TRUE(Contains(changed, {x, y, x + 1, y + 1}) || SamePixel(healed, both, x, y))
                    << x << ' ' << y;
                ASSERT_EQ(PixelOf(photo, x, y)[3], PixelOf(both, x, y)[3]);
            }
        }
    }
}

TEST_F(Retouch, AFeatheredObjectFarFromTheCornerHasASoftRim) {
    const Picture photo = GreyPicture([](int x, int) { return x < 200 ? 50 : 200; });
    // The box reads from columns 20 to 139, which are flat 50, so everything between 50 and 200
    // comes from the mask's soft rim. Ten pixels outside the selection, at 280 and 360, the photo
    // is back at 200.
    Picture filled = Retoucher(photo).Show8({.objects = {Object(1, {260, 60, 380, 180}, 20, 60, true, 2)},
                                             .selections = {{1, {{290, 90, 350, 150}, 100}}}});
    ExpectRow(filled, 120, {280, 320, 360}, {200, 50, 200});
    std::set<int> levels;
    for (int x = 280; x < 300; ++x) {
        EXPECT_GE(filled.Row(120)[4 * x], filled.Row(120)[4 * x + 4]);
        levels.insert(filled.Row(120)[4 * x]);
    }
    // A hard edge would give just two levels here. Several, never rising towards the inside, prove
    // a gradual rim.
    EXPECT_GE(levels.size(), 7u);
}

TEST_F(Retouch, PatchesAreMadeFromTheDenoisedPicture) {
    const Picture photo = LoadSample(kPortrait, kWidth);
    Retoucher desk(photo);
    const HostPicture denoised = desk.Show({.nNoise = 40});
    Edits edits{{Spot(kClone, 300, 100, 110, 190, 20, 10), Spot(kHeal, 100, 200, 5, 10, 12)},
                {Object(1, {200, 200, 240, 230}, 330, 20, false)},
                {{1, {{205, 205, 235, 225}}}}};
    // The same edits on a picture that was denoised beforehand must match noise and edits in one
    // list, to the last bit.
    const HostPicture expected = Retoucher(SourceOf(denoised)).Show(edits);
    edits.nNoise = 40;
    EXPECT_TRUE(Same(expected, desk.Show(edits)));
}

TEST_F(Retouch, ObjectsAreMadeFromTheHealedPicture) {
    const HostPicture photo = Noise(kWidth, kHeight);
    // Each spot lies where an object reads: the first inside the box of object 1, the second
    // inside the box of object 2, which is also where object 1 lands.
    const std::vector<SpotSetting> spots{Spot(kHeal, 300, 100, 100, 100, 12, 3),
                                         Spot(kClone, 350, 150, 215, 60, 8)};
    Edits edits{.objects = {Object(1, {80, 80, 120, 120}, 200, 40, false),
                            Object(2, {200, 40, 240, 80}, 20, 20, false, 2)},
                .selections = {{1, {{85, 85, 115, 115}}}, {2, {{205, 45, 235, 75}}}}};
    const HostPicture expected = Retoucher(SourceOf(Retoucher(SourceOf(photo)).Show({spots}))).Show(edits);
    edits.spots = spots;
    EXPECT_TRUE(Same(expected, Retoucher(SourceOf(photo)).Show(edits)));
}

TEST_F(Retouch, WarpsMoveWhatIsHealed) {
    const HostPicture photo = Noise(kWidth, kHeight);
    const Edits edits{{Spot(kHeal, 240, 100, 200, 100, 9, 3)},
                      {Object(1, {20, 20, 60, 60}, 100, 80, false)},
                      {{1, {{25, 25, 55, 55}}}}};
    // Runs the same two warps over either picture. Healing first and warping the result must equal
    // doing both in one list, which fails if spots are placed in warped coordinates.
    const auto warped = [](const HostPicture& picture, const Edits& underneath) {
        Retoucher desk(SourceOf(picture));
        Editor& e = desk[kFull];
        Check(SendPoints(e, Along(LIQUIFY_PUSH, 60, 80, {{170, 100}, {210, 100}})));
        Check(EditMesh(e, MESH_GRID_MOVE, {{200, 100, 170, 120}}));
        desk.Send(underneath);
        PushLiquify(e);
        PushMeshWarp(e);
        return desk.Render(kFull);
    };
    EXPECT_TRUE(Same(warped(Retoucher(SourceOf(photo)).Show(edits), {}), warped(photo, edits)));
}

// ---- What is kept ----

// A user at work on a crowded picture, and all that can come between an edit and its render.
class Session {
public:
    // One step: an edit, sometimes a new way of working, size or part, then in one case out of
    // three a run that is cancelled or runs out of pages. Whatever that run left behind, the next
    // render must equal a new engine's.
    void Advance() {
        Edit();
        if (Below(8) == 0) ChooseWay();
        const Size size = Below(4) == 0 ? kHalf : kFull;
        const MVRECT part = Below(4) == 0 ? m_desk.RandomPart(size, m_random) : MVRECT{};
        m_desk.Send(m_edits, size);
        const int32_t trouble = Below(6);
        // 0 cancels from a second thread, 1 lets the pages fail, and the rest go straight to the
        // render. The outcome of the troubled run is ignored, since it may finish before the
        // trouble arrives.
        if (trouble < 2) {
            const HostPicture output = m_desk.Output(size, part);
            m_desk[size].Start();
            // The thread joins at the end of this block, so a late cancel cannot hit the render
            // that is compared.
            std::jthread user([&, delay = std::chrono::microseconds(Below(500))] {
                std::this_thread::sleep_for(delay);
                if (trouble == 0) m_desk[size].Call(&IPixora2::Image_CancelRunAllTask);
            });
            platform::FailPagesAfter(trouble == 1 ? Below(16) : -1);
            m_desk.Run(size, output, part);
            // Failing has to be switched off again before the render below, which is expected to
            // succeed.
            platform::FailPagesAfter(-1);
        }
        const HostPicture result = m_desk.Render(size, part);
        Retoucher fresh(SourceOf(m_photo), SourceOf(m_preview));
        // The new engine renders the whole picture and the part is cut out afterwards, so this
        // also checks that a partial render equals the same region of a full one.
        ASSERT_TRUE(Same(CutOut(fresh.Show(m_edits, size), part), result));
    }

private:
    static constexpr int32_t kW = 120, kH = 80;

    // A range of zero would divide by zero, so Edit looks for empty lists before it picks from
    // them.
    int32_t Below(size_t end) { return static_cast<int32_t>(m_random() % end); }

    void ChooseWay() {
        m_desk.Choose({1 + Below(3), 1 + Below(5), Below(3) == 0, Below(4) > 0, Below(4) > 0, Below(2) > 0});
    }

    SpotSetting AnySpot() {
        return Spot(Below(2), Below(kW), Below(kH), Below(kW), Below(kH), 2 + Below(12), Below(4),
                    60 + Below(41));
    }

    void Redraw(const TrObjectInfo& o) {
        // The selection starts at most 7 pixels into the box and is at most 17 long, so it ends
        // within the box's 24.
        const int32_t left = o.nSelectX + Below(8), top = o.nSelectY + Below(8);
        m_edits.selections[o.nMaskID] = {{left, top, left + 6 + Below(12), top + 6 + Below(12)},
                                         100 * Below(2)};
    }

    TrObjectInfo AnyObject(int32_t nMaskID) {
        // The box itself lies inside the picture, but its shift may go up to 103 of 120 columns,
        // so the other end can stick out by 7.
        const int32_t left = Below(kW - 24), top = Below(kH - 24);
        const TrObjectInfo object = Object(nMaskID, {left, top, left + 24, top + 24}, Below(kW - 16),
                                           Below(kH - 16), Below(2), Below(5), Below(2) ? 1 : 1.5f);
        Redraw(object);
        return object;
    }

    void Edit() {
        // The names bind to the fields by position, so a field added to Edits has to be added here
        // too.
        auto& [spots, objects, selections, nNoise, nBrightness, eErased, eObjectTask] = m_edits;
        // An erased task lasts for one step; the next edit sends the full list again.
        eErased = TASK_NONE;
        const int32_t step = Below(20);
        if (step < 4) spots.push_back(AnySpot());
        // IDs count on even after everything was cleared, so a new object never takes over the ID
        // of an old one. Step 11 reuses an ID on purpose, with another object and selection behind
        // it.
        if (step == 4 || step == 5) objects.push_back(AnyObject(++m_nLastMaskID));
        if (step >= 6 && step < 11 && !spots.empty()) {
            const auto spot = spots.begin() + Below(spots.size());
            step < 9 ? void(*spot = AnySpot()) : void(spots.erase(spot));
        }
        if (step >= 11 && step < 15 && !objects.empty()) {
            const auto object = objects.begin() + Below(objects.size());
            if (step == 11) *object = AnyObject(object->nMaskID);
            if (step == 12) objects.erase(object);
            // Changes the mask under an unchanged ID, so a patch recognised by the object's
            // numbers alone would be stale.
            if (step > 12) Redraw(*object);
        }
        if (step == 15) eErased = Below(2) ? TASK_GENERATE_SPOT : TASK_GENERATE_OBJECT;
        // Gives 0 three times out of five, else 30 or 60, so that noise is often switched off
        // again.
        if (step == 16) nNoise = 30 * std::max(Below(5) - 2, 0);
        if (step == 17 || step == 18) nBrightness = Below(30);
        if (step == 19 && Below(2)) m_edits = {};
    }

    const HostPicture m_photo = Noise(kW, kH), m_preview = Noise(kW / 2, kH / 2);
    // The desk works on these and the new engine on the plain pictures above, so the comparison
    // needs both to hold the same pixels.
    const HostPicture m_chunks = Noise(kW, kH, true), m_previewChunks = Noise(kW / 2, kH / 2, true);
    Retoucher m_desk{SourceOf(m_chunks), SourceOf(m_previewChunks)};
    // The fixed seed repeats the same edits in each run; only the timing of the cancel differs.
    std::minstd_rand m_random{1};
    Edits m_edits;
    int32_t m_nLastMaskID = 0;
};

TEST_F(Retouch, AnyHistoryEqualsAFreshEngine) {
    Session session;
    for (int32_t i = 0; i < testing::Repetitions(300); ++i)
        ASSERT_NO_FATAL_FAILURE(session.Advance()) << "step " << i;
}

TEST_F(Retouch, OnlyWhatChangedIsMade) {
    const HostPicture photo = Noise(kWidth, kHeight);
    Retoucher desk(SourceOf(photo));
    Edits edits{
        .objects = {Object(1, {10, 150, 30, 170}, 50, 150, false),
                    Object(2, {50, 150, 70, 170}, 90, 150, false),
                    Object(3, {200, 150, 220, 170}, 250, 150, true)},
        .selections = {{1, {{12, 152, 28, 168}}}, {2, {{52, 152, 68, 168}}}, {3, {{202, 152, 218, 168}}}}};
    for (int32_t i = 0; i < 100; ++i)
        edits.spots.push_back(Spot(kHeal, 390, 190, 10 + 20 * (i % 20), 10 + 20 * (i / 20), 4));
    // A part of 5 by 5 pixels still makes all 100 spots and 3 objects, so the full render after it
    // finds nothing left to do.
    EXPECT_EQ(103, desk.CountMade(edits, {0, 0, 5, 5}));
    EXPECT_EQ(0, desk.CountMade(edits));
    EXPECT_EQ(0, desk.CountMade(edits, {100, 50, 200, 150}));
    edits.nBrightness = 20;
    EXPECT_EQ(0, desk.CountMade(edits));
    // No other patch reads this spot or lies against it, so it is made alone.
    edits.spots[50].nDstX += 2;
    EXPECT_EQ(1, desk.CountMade(edits));
    // The later spots move up by one in the list. Their patches are found again all the same, so
    // they cannot be tied to a position.
    edits.spots.erase(edits.spots.begin() + 30);
    EXPECT_EQ(0, desk.CountMade(edits));

    // A chain: the second reads the first, and the third lands beside the second.
    edits.spots.push_back(Spot(kClone, 10, 10, 320, 150, 4));
    edits.spots.push_back(Spot(kClone, 390, 190, 326, 150, 4));
    EXPECT_EQ(2, desk.CountMade(edits));
    // Spot 0 leaves (10, 10), where the first of the chain reads, so that one is made again, and
    // so is its neighbour 6 pixels away, which it overlaps.
    edits.spots[0].nDstY = 120;
    EXPECT_EQ(3, desk.CountMade(edits));
    // Object 1 lands exactly on the box that object 2 reads, so both are made. Object 3 has
    // nothing to do with them.
    edits.selections[1].rect.right -= 3;
    EXPECT_EQ(2, desk.CountMade(edits));

    // A run of another list drops nothing; one of the host's does.
    EXPECT_EQ(S_OK, desk.Buffer(kFull).WithRenderer(
                        [](Renderer& renderer, const RenderRequest&) { return renderer.Render({}); }));
    EXPECT_EQ(0, desk.CountMade(edits));
    const size_t before = platform::PagesInUse();
    EXPECT_TRUE(Same(photo, desk.Show({})));
    EXPECT_LT(platform::PagesInUse(), before);
    // 100 spots less the erased one plus the two of the chain, and 3 objects: the empty list has
    // dropped them all.
    EXPECT_EQ(104, desk.CountMade(edits));
}

TEST_F(Retouch, AColourAwareDabTakesTheHealedColour) {
    const auto isDust = [](int x, int y) { return std::hypot(x - 100, y - 100) <= 8; };
    const Picture photo = GreyPicture([&](int x, int y) { return isDust(x, y) ? 10 : 160; });
    Retoucher desk(photo);
    // With the caches on, a mask computed before the healing could be handed out after it. The
    // three calls go back and forth to catch that.
    desk.Choose(kAllCaches);
    Editor& e = desk[kFull];
    const MaskRef brush =
        SendBrush(e, {{{.innerRadius = .1, .outerRadius = .1, .colourAware = true}, {{.25, .5}}}});
    const auto paintsTheSky = [&](const Edits& edits) {
        desk.Send(edits);
        e.task.showMaskSetting = {.mask = brush, .color = {255, 0, 0, 255, SRGB_SPACE}};
        e.Push(TASK_SHOW_MASK);
        // The sky's green is 160 and the mask is shown in red, so a lower green 30 pixels from the
        // centre means the dab took in the sky. It does so only if its centre has the sky's
        // colour, not the dust's 10.
        return e.Render().Row(100)[4 * 130 + 1] < 150;
    };
    EXPECT_FALSE(paintsTheSky({}));
    EXPECT_TRUE(paintsTheSky({{Spot(kHeal, 300, 100, 100, 100, 12, 2)}}));
    EXPECT_FALSE(paintsTheSky({}));
}

// ---- Failures and extremes ----

const Edits kGoodEdits{{Spot(kHeal, 300, 100, 100, 100, 10, 2)},
                       {Object(1, {20, 20, 50, 50}, 220, 20, false, 1, 1.2f)},
                       {{1, {{25, 25, 45, 45}, 100}}}};

// The odd spot goes in front, so the good ones come after it in the list.
Edits With(const SpotSetting& spot) {
    Edits edits = kGoodEdits;
    edits.spots.insert(edits.spots.begin(), spot);
    return edits;
}

Edits With(const TrObjectInfo& object) {
    Edits edits = kGoodEdits;
    // Mask 2 covers the whole picture, so an object that uses it cannot fail for want of a
    // selection.
    edits.selections[2] = {{0, 0, kWidth, kHeight}};
    edits.objects.insert(edits.objects.begin(), object);
    return edits;
}

TEST_F(Retouch, BadInputWritesNothingAndLeavesTheOtherPatches) {
    constexpr int32_t kMost = INT32_MAX, kLeast = INT32_MIN;
    constexpr MVRECT kBox{60, 60, 100, 100};
    TrObjectInfo far = Object(2, kBox, 0, 0, false);
    // Left edge plus width overflows 32 bits, so a check that adds them without care would see a
    // negative right edge.
    far.nSelectX = far.nSelectWidth = kMost;
    // Among these are sums that wrap: twice INT32_MAX gives -2, and INT32_MIN with INT32_MIN + 5
    // gives 5. The spot at -6 with radius 5 reaches -1 and just misses the picture. The last
    // object names a mask that was never sent.
    const Edits kBad[] = {
        With(Spot(2, 50, 50, 90, 90, 5)),
        With(Spot(kClone, 50, 50, 90, 90, 5, 0, 101)),
        With(Spot(kHeal, 50, 50, 90, 90, 5, 0, -1)),
        With(Spot(kClone, 50, 50, 90, 90, 0)),
        With(Spot(kHeal, 50, 50, 90, 90, 5, -5)),
        With(Spot(kClone, 50, 50, 90, 90, 4096, 1)),
        With(Spot(kHeal, 50, 50, 90, 90, 4090, 5)),
        With(Spot(kClone, 50, 50, 90, 90, kMost, kMost)),
        With(Spot(kClone, 50, 50, 90, 90, kLeast, kLeast + 5)),
        With(Spot(kClone, -6, 50, 90, 90, 5)),
        With(Spot(kHeal, 50, 50, 90, 207, 5)),
        With(Spot(kClone, kMost, kMost, 90, 90, 5)),
        With(Spot(kHeal, 50, 50, kLeast, kLeast, 5)),
        With(Object(2, {60, 60, 60, 100}, 10, 10, false)),
        With(Object(2, kBox, kWidth + 1, 10, false)),
        With(Object(2, kBox, 10, -42, true)),
        With(Object(2, kBox, kLeast, kMost, true)),
        With(far),
        With(Object(3, kBox, 10, 10, false)),
    };
    const HostPicture photo = Noise(kWidth, kHeight);
    Retoucher desk(SourceOf(photo));
    desk.Show(kGoodEdits);
    for (const Edits& edits : kBad) {
        SCOPED_TRACE(&edits - kBad);
        EXPECT_EQ(E_INVALIDARG, desk.Try(edits));
        // The second try must fail too: a refusal may not be remembered as a finished patch.
        EXPECT_EQ(E_INVALIDARG, desk.Try(edits));
        EXPECT_EQ(0, desk.CountMade(kGoodEdits));
    }
    for (const TaskID id : {TASK_OBJECT_REMOVE, TASK_WRINKLE_REMOVE}) {
        for (const float fScale : {0.0f, -1.0f}) {
            TrTaskInfo task;
            task.eTaskID = id;
            (id == TASK_OBJECT_REMOVE ? task.objectSetting : task.wrinkleSetting).fScale = fScale;
            // A scale of zero or less is already refused on pushing, for both tools, and never
            // gets as far as a render.
            EXPECT_EQ(E_INVALIDARG, desk.Engine().Image_PushTask(desk[kFull].ImageID(), kFull, &task));
        }
    }
}

TEST_F(Retouch, OnlyPlainSpotsDoWithoutAModule) {
    const CompanionFolder empty;
    const HostPicture photo = Noise(kWidth, kHeight);
    Retoucher desk(SourceOf(photo));
    EXPECT_EQ(S_OK, desk.Try({kGoodEdits.spots}));
    // Objects need the module, and its absence is reported again on the second try. The spot's
    // patch survives both failures, as the count of zero below shows.
    for (int32_t i = 0; i < 2; ++i) EXPECT_EQ(E_POINTER, desk.Try(kGoodEdits));
    EXPECT_EQ(0, desk.CountMade({kGoodEdits.spots}));
    EXPECT_EQ(E_POINTER, desk.Try({.spots = kGoodEdits.spots, .nNoise = 20}));
}

TEST_F(Retouch, TheModulesFirstFailureIsTheAnswer) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Draxil5.so");
    const HostPicture photo = Noise(kWidth, kHeight);
    const Edits edits{.objects = {Object(1, {20, 20, 50, 50}, 220, 20, false, 0),
                                  Object(2, {20, 120, 50, 150}, 220, 120, true, 2)},
                      .selections = {{1, {}}, {2, {}}}};
    {
        Retoucher desk(SourceOf(photo));
        EXPECT_EQ(S_OK, desk.Try(edits));
        // The calls come in the order of the objects, the copy before the fill. 19 and 219 are one
        // less than the box's left edge at 20 and the shift's 220.
        EXPECT_THAT(probe.TakeText(),
                    ::testing::EndsWith("QueryInterface SetPictureSize(400) SetCopySource(19) Copy(2) "
                                        "SetPictureSize(400) SetFillSource(219) SetFillMask(19) Fill(0)"));
    }
    for (const std::string call :
         {"SetPictureSize", "SetCopySource", "Copy", "SetFillSource", "SetFillMask", "Fill"}) {
        Retoucher desk(SourceOf(photo));
        for (int32_t i = 0; i < 2; ++i) {
            probe.Fail(call);
            EXPECT_EQ(Probe::kFailure, desk.Try(edits)) << call;
        }
        // If a call for the copy fails, neither patch exists and two are made. If one for the fill
        // fails, the copy's patch was already finished and is kept, so one is left.
        EXPECT_EQ(call.find("Fill") == std::string::npos ? 2 : 1, desk.CountMade(edits)) << call;
    }
    Retoucher desk(SourceOf(photo));
    probe.Fail("GetImage");
    EXPECT_EQ(Probe::kFailure, desk.Try({.spots = kGoodEdits.spots, .nNoise = 20}));
}

TEST_F(Retouch, ExtremesStayQuick) {
    constexpr MVRECT kBox{60, 60, 100, 100};
    const Picture photo = LoadSample(kLandscape, kWidth),
                  dot = GreyPicture([](int, int) { return 90; }, 1, 1);
    Retoucher desk(photo);
    // Sizes at the far end of what is accepted. The clone with radius 4000 and feather 96 has its
    // centres far outside and reaches only 96 columns in from either side. The last spot has a
    // huge radius, but its negative feather brings the sum down to 5.
    for (const Edits& edits :
         {With(Object(2, kBox, 200, 60, false, 1, 1e-30f)), With(Object(2, kBox, 200, 60, true, 1, 1e-30f)),
          With(Object(2, kBox, 200, 60, false, 1, 1e30f)), With(Object(2, kBox, 200, 60, true, 0, 1e30f)),
          With(Spot(kHeal, 210, 100, 200, 100, 4094)), With(Spot(kHeal, 200, 100, 200, 100, 4094)),
          With(Spot(kClone, -4000, 100, 4400, 100, 4000, 96)),
          With(Spot(kClone, 9, 9, 50, 50, INT32_MAX, 5 - INT32_MAX))}) {
        const std::clock_t start = std::clock();
        EXPECT_EQ(S_OK, desk.Try(edits));
        // Counts processor time and allows one second, so work must follow the picture's size and
        // not the spot's. Sanitized builds are exempt.
        EXPECT_TRUE(testing::kSanitized || std::clock() - start < CLOCKS_PER_SEC);
    }
    // On a single pixel there is nothing around a spot to take a level from, and two of the places
    // lie outside the picture. The result must still be the same grey.
    const Edits onADot{{Spot(kHeal, 0, 0, 0, 0, 3), Spot(kClone, 1, 0, 0, 1, 3)},
                       {Object(1, {0, 0, 1, 1}, 0, 0, true), Object(2, {0, 0, 1, 1}, 0, 0, false, 0, 0.5f)},
                       {{1, {{0, 0, 1, 1}}}, {2, {{0, 0, 1, 1}, 100}}}};
    EXPECT_EQ(dot.pixels, Retoucher(dot).Show8(onADot).pixels);
}

TEST_F(Retouch, ARefusedAllocationLeavesNothingBehind) {
    const HostPicture photo = Noise(60, 40);
    const Edits edits{{Spot(kHeal, 40, 20, 20, 20, 5)},
                      {Object(1, {2, 2, 14, 14}, 30, 20, false)},
                      {{1, {{4, 4, 12, 12}}}}};
    const HostPicture expected = Retoucher(SourceOf(photo)).Show(edits);
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        Retoucher desk(SourceOf(photo));
        desk.Choose({});
        desk.Show({{}, {Object(1, {2, 2, 9, 9}, 9, 9, true)}, edits.selections});  // loads the module
        desk.Send(edits);
        refusal.During([&] { return desk.Buffer(kFull).RunAllTask({}); });
        // Renders without sending the edits again, so the list and the kept patches must have come
        // through the refused run intact.
        EXPECT_TRUE(Same(expected, desk.Render(kFull)));
    });
}

}  // namespace
}  // namespace pixora::host
