// Local edits and portrait tools in whole renders: known colours, masks and caches, and edits that make no
// sense.
#include <optional>

#include "pictures_testing.h"
#include "runtime/configuration.h"
#include "runtime/log.h"
#include "stripes_testing.h"

namespace pixora::host {
namespace {

using testing::Grey;
using testing::IsNear;
using testing::kOrange;
using testing::Rgb;

// 16-bit colours in the order red, green, blue. The first is also the first triple of kTan, so a
// stripe of it counts as skin, while the bluish one lies outside the range and can be compared
// exactly.
constexpr Rgb kSkin{30000, 22000, 15000}, kNoSkin{8000, 12000, 30000};
// The last two numbers, 100 and 150, point into the left stripe of the 400 by 300 picture m_skin.
// A narrower picture needs another nDropperX, as SkinToneTakesAnyNumbers sets for its 80 columns.
constexpr SkinToneSetting kTan{{30000, 22000, 15000}, {24000, 15000, 8000}, 30, 100, 0, 0, 0, {}, 100, 150};
// The tools that AddEntry can set. TASK_SKIN_TONE is not among them: it has no branch there and
// takes its values from skinToneSetting.
constexpr TaskID kMaskedTasks[] = {TASK_TONE_MASK,      TASK_WHITE_BALANCE_MASK, TASK_SATURATION_MASK,
                                   TASK_DODGE_BURN,     TASK_TOOTH_WHITENING,    TASK_CLARITY_MASK,
                                   TASK_SHARPNESS_MASK, TASK_SKIN_SMOOTH};

// The two values of a tool in one mask, which is even.
struct Entry {
    // What the two numbers mean depends on the tool: brightness and contrast for the tone mask,
    // amount and radius for sharpness. Clarity and saturation ignore the second.
    int32_t first = 0, second = 0;
    // Fill spreads this one sample over the whole mask: 255 applies the tool in full, 128 about
    // half, 0 not at all.
    uint8_t sample = 255;
};

// An ID matches one branch or none. Tools set through AddMask can hold several entries with a mask
// each, while the assigned settings keep just the last entry they are given.
void AddEntry(TrTaskInfo& t, TaskID id, MaskRef mask, const Entry& entry) {
    const auto [a, b, sample] = entry;
    if (id == TASK_TONE_MASK) AddMask(t.toneMaskSetting, mask, {.nBrightness = a, .nContrast = b});
    if (id == TASK_WHITE_BALANCE_MASK) AddMask(t.whiteBalanceMaskSetting, mask, {{5000, 0, a, b}});
    if (id == TASK_SATURATION_MASK) AddMask(t.saturationMaskSetting, mask, {a});
    // The sign picks the half that is set, so the entries 3 and -2 fill dodge and burn side by
    // side, where two entries of one sign would replace each other. Zero goes to burn.
    if (id == TASK_DODGE_BURN)
        (a > 0 ? t.dodgeBurnSetting.dodge : t.dodgeBurnSetting.burn) = {1.0 * a, 1.0 * b, mask};
    if (id == TASK_TOOTH_WHITENING) t.toothSetting = {a, b, mask};
    if (id == TASK_CLARITY_MASK) AddMask(t.clarityMaskSetting, mask, {a});
    if (id == TASK_SHARPNESS_MASK) AddMask(t.sharpnessMaskSetting, mask, {a, 1.0f * b});
    if (id == TASK_SKIN_SMOOTH) t.skinSmoothSetting = {a, b, mask};
}

// Values with which each tool shows.
Entry Usual(TaskID id) {
    // One number cannot serve all tools: 80 lies below the 2000 at which white balance begins and
    // above the 12 at which dodge and burn end. The second value, 12, is within range wherever it
    // is used.
    return {id == TASK_WHITE_BALANCE_MASK ? 7000 : id == TASK_DODGE_BURN ? 3 : 80, 12};
}

// Makes this the only edit, without pushing it.
Editor& Fill(Stripes& photo, TaskID id, const std::vector<Entry>& entries,
             int32_t version = EFFECT_VERSION_8) {
    // Clear and the empty task drop what an earlier case left on this photo. The effect version
    // and kTan have to follow the reset, which would wipe them. With no entries the caller can
    // push TASK_SKIN_TONE and gets kTan alone.
    Editor& e = photo.Edit();
    e.Clear();
    e.task = {};
    e.task.eEffectVersion = version;
    e.task.skinToneSetting = kTan;
    const size_t pixels = static_cast<size_t>(e.Width()) * e.Height();
    // Each entry sends a plane of its own, so two entries of one tool overlap completely and their
    // effects add up on the same pixels.
    for (const Entry& entry : entries)
        AddEntry(e.task, id, e.SendRaw(std::vector(pixels, entry.sample)), entry);
    return e;
}

// Adds one dab to the mask with this ID, or takes one away with bErase. Only the ID of the brush
// is read, so dabs with the same ID collect in one mask. The second radius is four pixels larger
// than the first.
void Paint(Editor& e, MaskRef brush, int32_t x, int32_t y, int32_t radius, bool bErase = false) {
    SendDab(e, {brush.nMaskID, x, y, radius, radius + 4, 100, 0, bErase, 1});
}

// With nShowMask set, the alpha channel carries the skin mask in 16 bits. Dividing by 257 brings
// it back to 0 to 255, since 257 * 255 = 65535.
int32_t SkinAt(const HostPicture& shown, int32_t x, int32_t y) {
    return PixelOf(shown, x, y)[3] / 257;
}

class Local : public ::testing::Test {
protected:
    // Some tests switch to 8 bits and may leave early on a failed assertion. The body of a
    // destructor runs before the members go, so m_skin is torn down with the switch on again.
    ~Local() override { s_lEnableProPhotoRGB = 1; }

    // Declared before m_skin, so it is built first and destroyed last, and spans the whole life of
    // the photo.
    const testing::SwitchesRestored m_restored;
    // Two stripes of 200 columns each: skin from 0 to 199, the other colour from 200 on. The
    // positions in the tests rely on this border.
    Stripes m_skin{{kSkin, kNoSkin}, 400, 300};
};

// Of the sample's own size.
class Portrait {
public:
    // Both sizes have their own task, so the effect version must be set in each. The desk already
    // exists here, although it is declared further down.
    Portrait() { desk[kFull].task.eEffectVersion = desk[kHalf].task.eEffectVersion = EFFECT_VERSION_8; }

    // Only the skin setting of this size is replaced. Other edits already pushed there, such as a
    // lens correction, stay in force.
    HostPicture Render(const SkinToneSetting& skin, Size size = kFull) {
        desk[size].task.skinToneSetting = skin;
        desk[size].Push(TASK_SKIN_TONE);
        return desk.Render(size);
    }

    // The last two numbers are a place on the face in the picture of 512 pixels. They stay the
    // same when the half size is rendered.
    static constexpr SkinToneSetting kCheek{
        {42900, 36400, 28400}, {30000, 21000, 13000}, 30, 100, 0, 0, 0, {}, 250, 127};

private:
    // Members are built in the order of their declaration, and the desk is made from these two
    // pictures, so they have to stand before it.
    const Picture m_full = LoadSample(kPortrait, 512), m_half = Resized(m_full, 256, 256);

public:
    Desk desk{m_full, m_half, Variants().front()};
};

// Each row gives entries for an even orange and the 16-bit colour they must lead to. The rows for
// saturation keep the highest channel at 30001 and move the others: -100 makes all three equal,
// and 80 with -30 brings the lowest to 0.
TEST_F(Local, KnownColours) {
    const struct {
        TaskID id;
        std::vector<Entry> entries;
        Rgb expected;
        // The effect version changes the result: 6500 in the white balance mask gives a red of
        // 38673 with version 4, but 31815 with version 3.
        int32_t version = EFFECT_VERSION_4;
    } cases[] = {
        {TASK_TONE_MASK, {{50}}, {46406, 37790, 29173}},
        {TASK_TONE_MASK, {{-60, 40, 128}}, {22743, 14844, 6945}},
        {TASK_TONE_MASK, {{100}, {100}}, {63509, 59800, 56091}},
        {TASK_WHITE_BALANCE_MASK, {{6500}}, {38673, 24187, 9252}},
        {TASK_WHITE_BALANCE_MASK, {{6500}}, {31815, 19899, 7611}, EFFECT_VERSION_3},
        {TASK_WHITE_BALANCE_MASK, {{3500, 20, 128}}, {30087, 21207, 14961}},
        {TASK_SATURATION_MASK, {{30}}, {30001, 17000, 4000}},
        {TASK_SATURATION_MASK, {{-50, 0, 128}}, {30001, 22502, 15000}},
        {TASK_SATURATION_MASK, {{-100}}, Grey(30001)},
        {TASK_SATURATION_MASK, {{80}, {-30}}, {30001, 15000, 0}},
        {TASK_SATURATION_MASK, std::vector<Entry>(kMaxTaskMasks, {-2, 0, 128}), {30001, 24600, 19200}},
        {TASK_DODGE_BURN, {{3}}, {43772, 38000, 30977}},
        {TASK_DODGE_BURN, {{3, 1}}, {43772, 29208, 11489}},
        {TASK_DODGE_BURN, {{-7}}, {5807, 2439, 632}},
        {TASK_DODGE_BURN, {{3, 0, 128}, {-2}}, {25162, 18127, 11105}},
        {TASK_TOOTH_WHITENING, {{50, 10000}}, {46406, 41291, 36173}},
        {TASK_TOOTH_WHITENING, {{50, 20000}}, {37066, 30593, 24118}},
        {TASK_TOOTH_WHITENING, {{50, 30000}}, {30001, 22502, 15000}},
        {TASK_TOOTH_WHITENING, {{0, 10000}}, {36553, 27105, 17659}},
    };
    Stripes photo({kOrange}, 40, 20);
    for (const auto& one : cases) {
        Fill(photo, one.id, one.entries, one.version).Push(one.id);
        // The difference of the addresses is the index of the row, which tells a failure apart. It
        // needs the loop to run by reference, as a copy would not lie in the array.
        EXPECT_TRUE(IsNear(one.expected, photo.RenderAt({.5, .5}), 3)) << &one - cases;
    }
}

// The levels are those of the two pixels at a border between 20000 and 30000. Clarity 50 pushes
// them apart by 1190 each, to 18810 and 31190; clarity -100 draws them together to 22380 and
// 27619. Even stripes would not show these tools elsewhere.
TEST_F(Local, KnownEdges) {
    const struct {
        TaskID id;
        std::vector<Entry> entries;
        int32_t left, right;
    } cases[] = {
        {TASK_CLARITY_MASK, {{50}}, 18810, 31190},
        {TASK_CLARITY_MASK, {{-100}}, 22380, 27619},
        {TASK_CLARITY_MASK, {{100}, {100}, {100}}, 3337, 46667},
        {TASK_SHARPNESS_MASK, {{100, 12}}, 16512, 35126},
        {TASK_SHARPNESS_MASK, {{-100, 12}}, 23946, 25389},
        {TASK_SHARPNESS_MASK, {{100, 12}, {50, 3}}, 13456, 40813},
        {TASK_SKIN_SMOOTH, {{100, 0}}, 24520, 26572},
        {TASK_SKIN_SMOOTH, {{50, 100}}, 21954, 28458},
    };
    Stripes photo({Grey(20000), Grey(30000)}, 640, 640);
    for (const auto& one : cases) {
        Fill(photo, one.id, one.entries).Push(one.id);
        // The border lies at 320, so this region of two columns and one row holds the last dark
        // pixel as x = 0 and the first bright one as x = 1.
        const HostPicture edge = photo.desk.Render(kFull, {319, 300, 321, 301});
        for (const auto& [x, level] : {std::pair(0, one.left), {1, one.right}}) {
            EXPECT_NEAR(level, Stripes::At(edge, x, 0)[1], 3) << &one - cases;
            // On the way through L*a*b* red and blue part a little from green.
            EXPECT_TRUE(IsNear(Grey(level), Stripes::At(edge, x, 0), one.id == TASK_SHARPNESS_MASK ? 12 : 3));
        }
    }
}

TEST_F(Local, SkinShowsInAlphaWithItsStrokes) {
    Editor& e = Fill(m_skin, TASK_SKIN_TONE, {});
    SkinToneSetting& skin = e.task.skinToneSetting;
    skin.nShowMask = 1;
    skin.mask = {MASK_TYPE_GRADIENT, e.NewMaskID()};  // the kind does not count, and nothing was sent yet
    // The setting is changed through the reference skin, so it has to be pushed again before each
    // render.
    const auto show = [&] { return e.Push(TASK_SKIN_TONE), m_skin.desk.Render(kFull); };
    const HostPicture found = show();
    // The mask fades over the border at 200, from 255 at column 194 to 0 at 205. The colours on
    // both sides must be exactly those of the photo, because showing the mask writes to alpha
    // alone.
    for (const auto& [x, sample] : {std::pair(194, 255), {195, 231}, {199, 139}, {204, 23}, {205, 0}}) {
        EXPECT_EQ(257 * sample, PixelOf(found, x, 150)[3]) << x;
        EXPECT_EQ(x < 200 ? kSkin : kNoSkin, Stripes::At(found, x, 150));
    }

    // One dab adds to the mask where no skin is, the other erases where skin was found, so both
    // directions of the brush can be told from the search.
    Paint(e, skin.mask, 300, 100, 20);
    Paint(e, skin.mask, 50, 100, 20, true);
    // The second 30 repeats the edit unchanged and must give the same mask. With 0 no skin is
    // found any more, so (100, 250) drops to 0, yet the painted dab at (300, 100) still counts.
    for (const float fRange : {30.0f, 30.0f, 0.0f}) {
        skin.fRange = fRange;
        const HostPicture painted = show();
        EXPECT_GE(SkinAt(painted, 300, 100), 254);
        EXPECT_LE(SkinAt(painted, 50, 100), 1);
        EXPECT_EQ(fRange > 0 ? 255 : 0, SkinAt(painted, 100, 250));
    }
}

TEST_F(Local, SkinIsOnlyMeasuredForAnAmountAndKeepsItsStrokes) {
    Editor& e = Fill(m_skin, TASK_SKIN_TONE, {});
    SkinToneSetting& skin = e.task.skinToneSetting;
    skin.mask = {MASK_TYPE_BRUSH, e.NewMaskID()};
    // The dab lies in the stripe that is no skin, so a change of colour there can only come from
    // the stroke.
    Paint(e, skin.mask, 300, 100, 20);
    // HostPicture gets a first value here because LogOf returns the log alone; the render inside
    // its lambda assigns the real one.
    HostPicture picture = m_skin.desk.Output(kFull);
    const auto isMeasured = [&](float fAmount) {
        skin.fAmount = fAmount;
        e.Push(TASK_SKIN_TONE);
        return LogOf([&] { picture = m_skin.desk.Render(kFull); }).find("CSetSkinToneInfo::") !=
               std::string::npos;
    };
    // With an amount of 0 the search for skin must be left out, which only the log can tell. The
    // stroke was sent before that and has to work once the amount is 100.
    EXPECT_FALSE(isMeasured(0));
    EXPECT_EQ(kNoSkin, Stripes::At(picture, 300, 100));
    EXPECT_TRUE(isMeasured(100));
    EXPECT_NE(kNoSkin, Stripes::At(picture, 300, 100));
}

TEST_F(Local, FindsTheFaceOfThePortrait) {
    SkinToneSetting skin = Portrait::kCheek;
    skin.nShowMask = 1;
    const HostPicture shown = Portrait().Render(skin);
    for (const auto& [x, y] : {std::pair(200, 125), {225, 88}, {222, 168}})
        EXPECT_GT(SkinAt(shown, x, y), 150) << x;
    for (const auto& [x, y] : {std::pair(150, 330), {40, 80}, {330, 100}})
        EXPECT_EQ(0, SkinAt(shown, x, y)) << x;
}

// Half the amount goes half the way: red moves from 30000 to 27404 at 100 and to 28702 at 50,
// which is the middle of the two.
TEST_F(Local, KnownSkinTones) {
    const std::pair<void (*)(SkinToneSetting&), Rgb> cases[] = {
        {[](auto&) {}, {27404, 16107, 8081}},
        {[](auto& s) { s.fAmount = 50; }, {28702, 19053, 11540}},
        {[](auto& s) { s.fWarmth = 50, s.fTint = -20; }, {26310, 16549, 7368}},
        {[](auto& s) { s.fWhiten = 40; }, {25661, 16812, 9774}},
        {[](auto& s) { std::ranges::copy(std::array{38000, 30000, 24000}, s.DstColor); },
         {36597, 25629, 16686}},
    };
    const HostPicture unedited = m_skin.desk.Render(kFull);
    for (const auto& one : cases) {
        for (const Size size : {kHalf, kFull}) {
            Editor& e = m_skin.Edit(size);
            // The assignment yields the setting itself, so each change starts from kTan and
            // nothing of the row before it remains.
            one.first(e.task.skinToneSetting = kTan);
            e.Push(TASK_SKIN_TONE);
            EXPECT_TRUE(IsNear(one.second, m_skin.RenderAt({.25, .5}, size), 3)) << &one - cases;
            // 0.52 of 400 columns is column 208, just beyond the soft rim of the mask, which ends
            // at 205. The colour must not change by a single level there.
            EXPECT_EQ(kNoSkin, m_skin.RenderAt({.52, .5}, size));
        }
        const HostPicture result = m_skin.desk.Render(kFull);
        // Without nShowMask the tool leaves alpha alone, even where it changes the colour.
        EXPECT_EQ(PixelOf(unedited, 100, 150)[3], PixelOf(result, 100, 150)[3]);
        const MVRECT other{205, 0, 400, 300};
        EXPECT_TRUE(Same(CutOut(unedited, other), CutOut(result, other)));
    }
}

// The curve of the lightness only rises here, so a pixel that loses a third of its green is a speck.
TEST_F(Local, FairSkinGetsNoDarkSpecks) {
    Portrait portrait;
    const HostPicture before = portrait.desk.Render(kFull);
    SkinToneSetting skin = Portrait::kCheek;
    std::ranges::copy(std::array{46000, 40000, 34000}, skin.DstColor);
    skin.fWhiten = -100;
    const HostPicture after = portrait.Render(skin);
    // Without a visible change the loop below would pass for a tool that does nothing.
    EXPECT_FALSE(Same(before, after, 500));
    for (int32_t i = 0; i < 512 * 512; ++i) {
        // A green of 10000 may fall to 6970 at most. The 30 gives way in the darkest pixels, where
        // a few levels are a large share. ASSERT ends at the first speck, where EXPECT could
        // report thousands.
        ASSERT_GE(PixelOf(after, i % 512, i / 512)[1], 0.7 * PixelOf(before, i % 512, i / 512)[1] - 30) << i;
    }
}

TEST_F(Local, APreviewChangesTheSameSkin) {
    Portrait portrait;
    SkinToneSetting skin = Portrait::kCheek;
    skin.nShowMask = 1;
    const HostPicture full = portrait.Render(skin), half = portrait.Render(skin, kHalf);
    // Pixel (x, y) of the half size stands for (2x, 2y) of the full one, and the masks must agree
    // exactly. A preview that searched its own smaller picture would differ at the edges.
    for (int32_t i = 0; i < 256 * 256; ++i)
        ASSERT_EQ(SkinAt(full, i % 256 * 2, i / 256 * 2), SkinAt(half, i % 256, i / 256)) << i;
}

// Skin that a lens correction moves is still found, whatever the size.
TEST_F(Local, SkinFollowsALensCorrection) {
    SkinToneSetting skin = Portrait::kCheek;
    skin.nShowMask = 1;
    Portrait plain, corrected;
    const HostPicture before = plain.Render(skin);
    for (const Size size : {kFull, kHalf}) {
        Editor& e = corrected.desk[size];
        // Pushed before Render adds the skin tone, so the corrected picture and the mask come from
        // the same task.
        e.task.lensCorrectSetting = {.nVertical = -40};
        e.Push(TASK_LENS_CORRECT);
        const HostPicture after = corrected.Render(skin, size);
        double difference = 0;
        int32_t count = 0;
        for (int32_t y = 8; y < 512; y += 8) {
            for (int32_t x = 8; x < 512; x += 8) {
                // The grid has 63 by 63 points. The call replaces each by its place after the
                // correction, in pixels of the full size, whatever size is rendered.
                WarpPoint point{x, y};
                Check(e.Engine().GetWarppedPointSetting(512, 512, &e.task.lensCorrectSetting, 1, &point));
                // The correction moves some points out of the picture, where there is no pixel to
                // compare.
                if (point.nX < 0 || point.nY < 0 || point.nX >= 512 || point.nY >= 512) continue;
                const int32_t scale = size == kFull ? 1 : 2;
                difference +=
                    std::abs(SkinAt(before, x, y) - SkinAt(after, point.nX / scale, point.nY / scale));
                ++count;
            }
        }
        // More than half of the 3969 points must remain, or the mean below would say little. The
        // mean allows for the resampling at the rim of the mask, where single pixels may differ
        // more.
        EXPECT_GT(count, 2000);
        EXPECT_LT(difference / count, 3);
    }
}

TEST_F(Local, PixelsOutsideTheMasksAndAllAlphaStay) {
    Portrait portrait;
    Editor& e = portrait.desk[kFull];
    const HostPicture before = portrait.desk.Render(kFull);
    for (const TaskID id : kMaskedTasks) {
        e.Clear();
        // The painted part ends at 0.4 * 512 = 204.8 columns and at row 256. The two rectangles
        // below cover the rest: everything from column 205 on, and what lies under row 256 to the
        // left of it. Settings of earlier tools remain in the task, but after Clear only this ID
        // is pushed.
        AddEntry(e.task, id, SendPainted(e, [](Place p) { return p.x < .4 && p.y < .5; }), Usual(id));
        e.Push(id);
        const HostPicture after = portrait.desk.Render(kFull);
        const bool bThroughHsv = id == TASK_SATURATION_MASK || id == TASK_TOOTH_WHITENING;
        // Some tools convert the whole picture to another colour space and back, which moves even
        // untouched pixels by a few levels. The others must leave them exactly as they were.
        const int32_t bound = bThroughHsv ? 30 : id == TASK_SHARPNESS_MASK ? 12 : 0;
        for (const MVRECT& outside : {MVRECT{205, 0, 512, 512}, {0, 256, 205, 512}})
            EXPECT_TRUE(Same(CutOut(before, outside), CutOut(after, outside), bound)) << id;
        EXPECT_FALSE(Same(before, after, 500)) << id;

        // Here the mask covers the whole photo, so alpha is checked where the tool really works.
        // The stripes carry an alpha of 4000 + x, which would show a shift as well as a change.
        Fill(m_skin, id, {Usual(id)}).Push(id);
        const HostPicture striped = m_skin.desk.Render(kFull);
        for (int32_t x = 0; x < 400; ++x) ASSERT_EQ(4000 + x, PixelOf(striped, x, 10)[3]) << id;
    }
}

TEST_F(Local, EightBitWork) {
    s_lEnableProPhotoRGB = 0;
    const auto render = [](const Rgb& colour, TaskID id, const Entry& entry) {
        Picture picture{.width = 8, .height = 8};
        picture.Allocate();
        for (size_t i = 0; i < picture.pixels.size(); ++i)
            picture.pixels[i] = i % 4 == 3 ? 255 : colour[2 - i % 4];
        Desk desk(picture, picture, Variants().front());
        s_lEnableProPhotoRGB = 0;
        Editor& e = desk[kFull];
        std::vector<uint8_t> plane(64, entry.sample);
        // With a sample of 0 one pixel is still selected, so the mask is not empty and the tool
        // has work to do. The result is read from the first pixel, which keeps entry.sample.
        plane[63] = 255;
        AddEntry(e.task, id, e.SendRaw(plane), entry);
        e.Push(id);
        const Picture result = e.Render();
        return Rgb{result.pixels[2], result.pixels[1], result.pixels[0]};
    };
    constexpr Rgb kColour{150, 110, 80};
    EXPECT_EQ(Grey(150), render(kColour, TASK_SATURATION_MASK, {-100}));
    // White is already at the top of the range, so a channel that is raised has to stop at 255 and
    // not wrap to a dark value.
    EXPECT_EQ(Grey(255), render(Grey(255), TASK_WHITE_BALANCE_MASK, {3000, 50}));
    EXPECT_GT(render(kColour, TASK_WHITE_BALANCE_MASK, {3000})[2], 100);
    EXPECT_EQ((Rgb{1, 3, 5}), render({1, 3, 5}, TASK_WHITE_BALANCE_MASK, {3000, 0, 0}));
    EXPECT_TRUE(IsNear(Grey(255), render(Grey(255), TASK_SKIN_SMOOTH, {100, 100}), 1));
    for (const TaskID id : {TASK_CLARITY_MASK, TASK_SHARPNESS_MASK})
        EXPECT_TRUE(IsNear(kColour, render(kColour, id, Usual(id)), 1)) << id;
    const Rgb up = render(kColour, TASK_TONE_MASK, {40}), down = render(kColour, TASK_TONE_MASK, {-40});
    for (int c = 0; c < 3; ++c) {
        EXPECT_GT(up[c], kColour[c] + 5);
        // Equal steps up and down must move a channel equally far. A conversion that only cuts off
        // would favour one direction.
        EXPECT_EQ(up[c] - kColour[c], kColour[c] - down[c]);
    }
}

// Two far dabs leave a block without any, and the stroke runs across the border of two.
TEST_F(Local, BlocksAndThinRegionsDoNotShow) {
    // In 512 pixels the far dabs lie near (15, 10) and (486, 506). The other stroke runs from
    // about (204, 51) to (230, 230).
    const std::vector<Stroke> far{{{}, {{.03, .02}}}, {{}, {{.95, .99}}}},
        across{{{}, {{.4, .1}, {.45, .45}}}};
    Portrait portrait;
    Desk& desk = portrait.desk;
    for (const TaskID id : kMaskedTasks) {
        for (const auto& strokes : {far, across}) {
            SCOPED_TRACE(id);
            Editor& e = desk[kFull];
            e.Clear();
            e.task = {};
            AddEntry(e.task, id, SendBrush(e, strokes), Usual(id));
            e.Push(id);
            // The plain setting gives the reference. Three workers with five blocks side by side
            // must then match it to the last level, and so must the regions below.
            desk.Choose({});
            const HostPicture whole = desk.Render(kFull);
            desk.Choose({.workers = 3, .blocks = 5, .sideBySide = true});
            EXPECT_TRUE(Same(whole, desk.Render(kFull)));
            // Two rows or columns at three borders, and a strip that the long stroke crosses.
            // Tools that look at neighbours need pixels from outside such a region, so a render
            // that read only the region would differ.
            for (const MVRECT& part :
                 {MVRECT{0, 0, 512, 2}, {0, 510, 512, 512}, {510, 0, 512, 512}, {200, 99, 230, 101}})
                EXPECT_TRUE(Same(CutOut(whole, part), desk.Render(kFull, part))) << Text(part);
        }
    }
}

TEST_F(Local, ARetouchingSessionEqualsFreshEngines) {
    const struct {
        // Tells whether the step forces a new search for skin. The first step, a new nDropperX and
        // a new fRange do; strokes, amounts and target colours must reuse the mask that was found.
        bool bFindsSkin;
        void (*edit)(Editor&);
    } steps[] = {
        {true,
         [](Editor& e) {
             // The mask IDs are fixed, so replaying the steps on a fresh engine addresses the same
             // masks.
             e.task.skinSmoothSetting = {70, 20, {MASK_TYPE_BRUSH, 1}};
             e.task.skinToneSetting = Portrait::kCheek;
             e.task.skinToneSetting.mask = {MASK_TYPE_BRUSH, 2};
             Paint(e, e.task.skinSmoothSetting.mask, 197, 124, 11);
         }},
        {false, [](Editor& e) { Paint(e, e.task.skinSmoothSetting.mask, 252, 127, 11); }},
        {false, [](Editor& e) { Paint(e, e.task.skinToneSetting.mask, 150, 330, 30); }},
        {false, [](Editor& e) { e.task.skinToneSetting.fAmount = 60; }},
        {false, [](Editor& e) { e.task.skinToneSetting.fWarmth = -40; }},
        {false, [](Editor& e) { Paint(e, e.task.skinSmoothSetting.mask, 222, 168, 11); }},
        {false, [](Editor& e) { e.task.skinToneSetting.fTint = 30; }},
        {true, [](Editor& e) { e.task.skinToneSetting.nDropperX = 200; }},
        {false, [](Editor& e) { e.task.skinToneSetting.fWhiten = 30; }},
        {false, [](Editor& e) { Paint(e, e.task.skinToneSetting.mask, 225, 88, 10, true); }},
        {false, [](Editor& e) { e.task.skinSmoothSetting.nLevel = 90; }},
        {false, [](Editor& e) { e.task.skinToneSetting.DstColor[0] = 40000; }},
        {true, [](Editor& e) { e.task.skinToneSetting.fRange = 45; }},
    };
    // Session and fresh engine must push both tasks in the same order, or their pictures could not
    // be compared.
    const auto push = [](Editor& e) {
        e.Push(TASK_SKIN_SMOOTH);
        e.Push(TASK_SKIN_TONE);
    };
    Portrait session;
    const Picture still = LoadSample(kStill, 200);
    // A second photo on the same engine. Its dropper moves by three before each step, so its work
    // comes between two renders of the session and must not leak into what is kept for the
    // portrait.
    Photo otherPhoto(session.desk.Engine(), 77, still);
    Editor other(otherPhoto, 0, still);
    other.task.eEffectVersion = EFFECT_VERSION_8;
    other.task.skinToneSetting = kTan;
    std::optional<HostPicture> last;
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        session.desk.Choose({.workers = 3, .imageCache = true, .dataCache = true, .fastMask = true});
        other.task.skinToneSetting.nDropperX += 3;
        other.Push(TASK_SKIN_TONE);
        other.Render();

        step.edit(session.desk[kFull]);
        push(session.desk[kFull]);
        std::optional<HostPicture> rendered;
        const std::string log = LogOf([&] { rendered = session.desk.Render(kFull); });
        const HostPicture& result = *rendered;
        EXPECT_EQ(step.bFindsSkin, log.find("GenerateSkinMask") != std::string::npos);
        // A step without effect would let a stale picture pass as right. The first step has
        // nothing to compare with, hence the optional.
        EXPECT_FALSE(last && *last == result) << "the step does nothing";
        last = result;

        Portrait fresh;
        // The span ends after the current step: at the fourth step the fresh portrait gets edits
        // one to four, then a single push and render, with nothing kept from before.
        for (const auto& taken : std::span(steps, &step + 1)) taken.edit(fresh.desk[kFull]);
        push(fresh.desk[kFull]);
        EXPECT_TRUE(Same(fresh.desk.Render(kFull), result));
    }
}

// Each limit is tried from both sides, with the extremes of int32_t added. The picture must change
// exactly when the value is within its range.
TEST_F(Local, ValuesOutOfRangeSkipTheWholeTask) {
    const struct {
        TaskID id;
        int32_t Entry::* field;
        int32_t lowest, highest;
    } ranges[] = {
        {TASK_TONE_MASK, &Entry::first, -100, 100},
        {TASK_TONE_MASK, &Entry::second, -100, 100},
        {TASK_WHITE_BALANCE_MASK, &Entry::first, 2000, 50000},
        {TASK_WHITE_BALANCE_MASK, &Entry::second, -300, 300},
        {TASK_SATURATION_MASK, &Entry::first, -100, 100},
        {TASK_DODGE_BURN, &Entry::first, -12, 12},
        {TASK_TOOTH_WHITENING, &Entry::first, -255, 255},
        {TASK_TOOTH_WHITENING, &Entry::second, 0, INT32_MAX},
        {TASK_CLARITY_MASK, &Entry::first, -100, 100},
        {TASK_SHARPNESS_MASK, &Entry::first, -100, 100},
        {TASK_SKIN_SMOOTH, &Entry::first, 1, 100},
        {TASK_SKIN_SMOOTH, &Entry::second, 0, 100},
    };
    Stripes photo({kSkin, kNoSkin}, 130, 130);
    const HostPicture unedited = photo.desk.Render(kFull);
    for (const auto& [id, field, lowest, highest] : ranges) {
        // Adds 1 unless the limit is already INT32_MAX, where the sum would overflow.
        const int32_t above = highest + (highest < INT32_MAX);
        for (const int32_t value : {INT32_MIN, lowest - 1, lowest, highest, above, INT32_MAX}) {
            Entry entry = Usual(id);
            entry.*field = value;
            // The first entry is sound and would show by itself. An unchanged picture therefore
            // proves that one bad entry stops the sound one too.
            Fill(photo, id, {Usual(id), entry}).Push(id);
            EXPECT_EQ(IsWithin(value, lowest, highest), !(unedited == photo.desk.Render(kFull)))
                << id << ": " << value;
        }
    }
}

TEST_F(Local, ARefusedEditWritesNothingAndLeavesNoTrace) {
    using Change = void (*)(TrTaskInfo&);
    // Changes the global switch instead of the task, which is why it ignores its argument. The
    // loop has to switch back before it renders again.
    constexpr Change k8Bits = [](auto&) { s_lEnableProPhotoRGB = 0; };
    const struct {
        TaskID id;
        Change change;
        HRESULT hr;
    } cases[] = {
        {TASK_SHARPNESS_MASK, [](auto& t) { t.sharpnessMaskSetting.entries[0].fRadius = 0.4f; },
         E_INVALIDARG},
        {TASK_SHARPNESS_MASK, [](auto& t) { t.sharpnessMaskSetting.entries[0].fRadius = 15.6f; },
         E_INVALIDARG},
        {TASK_SHARPNESS_MASK, [](auto& t) { t.sharpnessMaskSetting.entries[0].fRadius = 3e38f; },
         E_INVALIDARG},
        {TASK_WHITE_BALANCE_MASK,
         [](auto& t) { t.whiteBalanceMaskSetting.entries[0].nWhitePointTemperature = 1666; }, E_INVALIDARG},
        {TASK_SKIN_TONE, [](auto& t) { std::ranges::fill(t.skinToneSetting.DstColor, 0); }, E_FAIL},
        {TASK_DODGE_BURN, k8Bits, E_NOTIMPL},
        {TASK_TOOTH_WHITENING, k8Bits, E_NOTIMPL},
        {TASK_SKIN_TONE, k8Bits, E_NOTIMPL},
    };
    Desk& desk = m_skin.desk;
    // The caches are on, so that anything a refused edit left in them would show in the later
    // render.
    desk.Choose({.workers = 2, .blocks = 3, .imageCache = true, .dataCache = true});
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        Editor& e = Fill(m_skin, one.id, {Usual(one.id)});
        const TrTaskInfo sound = e.task;
        e.Push(one.id);
        const HostPicture before = desk.Render(kFull), output = desk.Output(kFull);
        one.change(e.task);
        e.Push(one.id);
        // Start and Run are called one by one here because the result code itself is checked, and
        // the output must still hold what it held before.
        e.Start();
        EXPECT_EQ(one.hr, desk.Run(kFull, output));
        EXPECT_TRUE(Same(desk.Output(kFull), output));
        // Both the switch and the task go back to the sound state. The render that follows must
        // equal the one from before the refusal.
        s_lEnableProPhotoRGB = 1;
        e.task = sound;
        e.Push(one.id);
        EXPECT_TRUE(Same(before, desk.Render(kFull)));
    }
    // A target colour of zeros was refused above with E_FAIL. When only the mask is shown that
    // colour is not needed, and the same setting renders.
    Editor& e = Fill(m_skin, TASK_SKIN_TONE, {});
    std::ranges::fill(e.task.skinToneSetting.DstColor, 0);
    e.task.skinToneSetting.nShowMask = 1;
    e.Push(TASK_SKIN_TONE);
    EXPECT_EQ(255, SkinAt(desk.Render(kFull), 100, 150));
}

TEST_F(Local, SkinToneTakesAnyNumbers) {
    // Four stripes of 20 columns: skin up to 19, black up to 39, white up to 59, and the other
    // colour up to 79.
    Stripes photo({kSkin, Grey(0), Grey(65535), kNoSkin}, 80, 40);
    Editor& e = photo.Edit();
    const auto render = [&](auto change) {
        e.task.skinToneSetting = kTan;
        // Column 100 of kTan lies outside this picture, so the dropper moves into the skin stripe.
        // The change runs after this and may move it again.
        e.task.skinToneSetting.nDropperX = 10;
        change(e.task.skinToneSetting);
        e.Push(TASK_SKIN_TONE);
        return photo.desk.Render(kFull);
    };
    using S = SkinToneSetting;
    for (float S::* number : {&S::fRange, &S::fAmount, &S::fWarmth, &S::fTint, &S::fWhiten}) {
        // Nothing is compared: huge, negative and tiny numbers only have to render without an
        // error.
        for (const float value : {1e30f, -1e30f, 1e-30f}) render([&](S& s) { s.*number = value; });
    }
    const auto pick = [&](int32_t x, int32_t y) {
        return render([&](S& s) { s.nDropperX = x, s.nDropperY = y; });
    };
    // A position outside is moved to the nearest pixel: INT32_MIN becomes column 0 and INT32_MAX
    // row 39, the lower left corner.
    EXPECT_TRUE(Same(pick(0, 39), pick(INT32_MIN, INT32_MAX)));
    EXPECT_TRUE(Same(pick(79, 0), pick(INT32_MAX, INT32_MIN)));
    EXPECT_LT(Stripes::At(pick(50, 20), 50, 20)[1], 65535) << "white is darkened";
    pick(30, 20);

    // Results end at black; they do not wrap.
    EXPECT_EQ(Grey(0), Stripes::At(render([](S& s) { s.fAmount = 5000; }), 10, 20));
}

TEST_F(Local, TinyPicturesRender) {
    // Pictures smaller than the reach of the tools, down to one pixel, where the second stripe has
    // no room and the dropper of kTan lies outside. They pass if they render at all.
    for (const auto& [width, height] : {std::pair(1, 1), {3, 200}, {200, 3}}) {
        Stripes photo({kSkin, kNoSkin}, width, height);
        for (const TaskID id : kMaskedTasks) {
            Fill(photo, id, {Usual(id)}).Push(id);
            photo.desk.Render(kFull);
        }
        Fill(photo, TASK_SKIN_TONE, {}).Push(TASK_SKIN_TONE);
        photo.desk.Render(kFull);
    }
}

}  // namespace
}  // namespace pixora::host
