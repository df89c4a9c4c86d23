// Faces as a host sees them.
#include <gmock/gmock.h>

#include <climits>
#include <ctime>
#include <numbers>
#include <span>
#include <thread>

#include "face_tools.h"
#include "pictures_testing.h"
#include "runtime/memory_testing.h"
#include "runtime/rect.h"

namespace pixora::host {
namespace {

using ::testing::DoubleNear;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Colour = std::array<int32_t, 3>;  // red, green, blue

// The other fields of Way keep their defaults. Tests take this set when a result must hold
// although earlier renders have left data in the caches.
const Way kAllCaches{.workers = 3, .imageCache = true, .dataCache = true, .fastMask = true};

// The default side of 512 matches the size that QueryOriginal names to the engine, so places in
// such a picture and places in a query can be compared directly.
HostPicture Painted(const std::function<Colour(int32_t, int32_t)>& colour, int32_t side = 512) {
    return OpaquePicture(side, side, colour);
}

// Red is 100 times the column and green 100 times the row, so a sample tells where a pixel was
// read from. Red 20593 with green 10052 means the place (205.93, 100.52).
HostPicture Ramp() {
    return RampPicture(512, 512, 100, 5000);
}

// The patch covers 8 x 2 pixels, columns 243 to 250 of rows 109 and 110, below the right eye of
// PortraitFace(1). All else has one colour, so whatever the patch is blended with is known
// exactly.
HostPicture Skin(const Colour& patch) {
    return Painted([&](int32_t x, int32_t y) {
        return x >= 243 && x <= 250 && y >= 109 && y <= 110 ? patch : Colour{30000, 20000, 15000};
    });
}

// One to three samples may be given, and only those given are compared. Probes on a ramp leave out
// blue, which tells nothing about a place.
struct Probe {
    int32_t x, y;
    std::vector<int32_t> samples;  // from red on
};

// A pixel lies in memory as blue, green, red, so [2 - i] turns the order round to red first. More
// than three samples in a probe would index before the pixel. A difference of 1 is allowed for
// rounding.
void ExpectPixels(const HostPicture& picture, std::initializer_list<Probe> probes) {
    for (const auto& [x, y, samples] : probes) {
        for (size_t i = 0; i < samples.size(); ++i)
            EXPECT_NEAR(samples[i], PixelOf(picture, x, y)[2 - i], 1) << x << ", " << y << ", sample " << i;
    }
}

// The box around the pixels of a part that differ.
MVRECT Changed(const HostPicture& a, const HostPicture& b, std::vector<MVRECT> except = {}) {
    // It begins empty, and the union with an empty box is the pixel alone. An unchanged picture
    // therefore returns MVRECT(), which the tests compare with. Only the size of a is looked at,
    // so b must be at least as large.
    MVRECT box;
    for (int32_t y = 0; y < a.Rows().nHeight; ++y) {
        for (int32_t x = 0; x < a.Rows().nWidth; ++x) {
            const MVRECT pixel{x, y, x + 1, y + 1};
            // The start of the next pixel serves as the end of this one, so every sample of the
            // pixel is compared and not just the three colours.
            if (std::equal(PixelOf(a, x, y), PixelOf(a, x + 1, y), PixelOf(b, x, y))) continue;
            if (std::ranges::none_of(except, [&](auto& rect) { return Contains(rect, pixel); }))
                box = Union(box, pixel);
        }
    }
    return box;
}

// FieldsAre takes a point apart by its fields in order, so FeaturePoint has to stay a plain pair
// of x and y. The bound is absolute and applies to each axis by itself.
auto IsAt(double x, double y, double bound = 0.01) {
    return ::testing::FieldsAre(DoubleNear(x, bound), DoubleNear(y, bound));
}

// What a host keeps of its user's work, beside the masks.
struct Edits {
    // Face 1 is there by default, so a test that names only amounts already has points to apply
    // them to. In each FaceAmount the amount comes first and the identifier of the face second.
    std::vector<FaceFeaturePoints> faces = {PortraitFace(1)};
    std::vector<FaceAmount> eyes = {}, thinning = {}, bags = {};
    std::map<int32_t, MVRECT> wrinkles = {};  // by the identifier of their selection
    std::vector<TaskID> others = {};          // with their settings in the record of the session
    std::vector<SpotSetting> spots = {};
};

const Edits kAllThree{.eyes = {{100, 1}}, .thinning = {{100, 1}}, .bags = {{100, 1}}};
// The second face lies 90 pixels to the right of the first. A warp area is 167 pixels wide, so the
// two overlap and the order in which they run shows in the result. The eyes get one positive and
// one negative amount.
const Edits kTwoFaces{.faces = {PortraitFace(1), PortraitFace(2, {90, 0})},
                      .eyes = {{70, 1}, {-40, 2}},
                      .thinning = {{100, 1}, {60, 2}},
                      .bags = {{80, 1}, {50, 2}}};

// An engine with pictures in the working space, whose host sends all edits for each render.
class Session {
public:
    // Tests that look at one buffer only give the same picture to both sizes.
    explicit Session(const HostPicture& picture) : Session(picture, picture) {}
    Session(const HostPicture& full, const HostPicture& half)
        : m_pictures{full, half},
          desk(SourceOf(m_pictures[kFull]), SourceOf(m_pictures[kHalf]), Variants().front()) {
        // The settings of all tasks are filled in once here. Push then only switches the task
        // identifier, which is why Edits::others can be a bare list of identifiers. A test that
        // needs another value changes the record before it renders.
        record.eEffectVersion = EFFECT_VERSION_8;
        record.whiteBalanceSetting.nWhitePointTemperature = 5000;
        record.whiteBalanceSetting.nTemperature = 6500;
        record.toneSetting.nContrast = 30;
        record.sharpnessSetting = {.nAmount = 60, .fRadius = 4};
        record.noiseSetting = {.nLAmount = 40, .nCAmount = 40};
        record.lensCorrectSetting.nDistortion = 80;
        // The crop is 200 pixels wide, so a render with TASK_CROP_ROTATE returns a picture of
        // another size than its source.
        record.cropRotateSetting = {{.fAngle = 8, .nLeft = 150, .nTop = 70, .nWidth = 200, .nHeight = 130}};
        AddMask(record.toneMaskSetting, {MASK_TYPE_BRUSH, 0}, {.dExposure = -2});
    }

    // The result is returned unchecked, as some tests send bad records and compare the code.
    // Callers that expect success wrap the call in Check.
    HRESULT Send(const BaseMaskInfo& info, Size size = kFull) {
        return desk.Engine().Image_AddEffectInfo(desk[size].ImageID(), size, &info);
    }

    // To the brush mask of TASK_TONE_MASK.
    void Paint(const std::vector<BrushPointInfo>& dabs, Size size = kFull) {
        // The record only points to the dabs, so they have to live until Send has returned. Dabs
        // add to those sent before: FaceHistory sends them one at a time and expects what a single
        // call with all of them gives.
        const BrushMaskInfo mask;
        BaseMaskInfo info = RecordOf(MASK_TYPE_BRUSH, mask);
        info.pBrushPoints = dabs.data();
        info.nBrushPointCount = static_cast<int32_t>(dabs.size());
        Check(Send(info, size));
    }

    // All tasks go through the one shared record. A face task without amounts is not pushed at
    // all, whereas one with an amount of 0 is. The record borrows the array of amounts for the
    // length of this call.
    void Push(TaskID id, std::vector<FaceAmount> amounts = {}, Size size = kFull) {
        record.eTaskID = id;
        record.toneMaskSetting.nCount = id == TASK_TONE_MASK;  // tone would take its exposures too
        if (FaceEffectSetting* const pFaces = FaceSetting(record)) {
            if (amounts.empty()) return;
            pFaces->pArray = amounts.data();
            pFaces->nArraySize = static_cast<int32_t>(amounts.size());
        }
        desk[size].Call(&IPixora2::Image_PushTask, &record);
    }

    // The list is cleared first so that no task of an earlier edit is left in it. The points go
    // out before the tasks that refer to them by face identifier, and Start comes once everything
    // is pushed.
    void Edit(const Edits& edits, Size size = kFull) {
        desk[size].Call(&IPixora2::Image_ClearTask);
        Check(Send(PointsRecord(edits.faces), size));
        Push(TASK_FACE_THINNING, edits.thinning, size);
        Push(TASK_EYE_ENLARGE, edits.eyes, size);
        Push(TASK_EYE_BAG_REMOVAL, edits.bags, size);
        // Wrinkles and spots are pushed after the face tasks, yet
        // WhatIsRemovedIsThinnedWithItsSkin expects them to take effect before the thinning. The
        // order of the calls here is not the order of the work.
        for (const auto& [nMaskID, box] : edits.wrinkles) PushWrinkle(nMaskID, box, size);
        for (const SpotSetting& spot : edits.spots) {
            record.spotSetting = spot;
            Push(TASK_SPOT_REMOVE, {}, size);
        }
        for (const TaskID id : edits.others) Push(id, {}, size);
        desk[size].Start();
    }

    // An empty part stands for the whole picture. All edits are sent again each time, so whatever
    // the engine saves between two calls it has to find out by comparing.
    HostPicture Render(const Edits& edits, const MVRECT& part = {}, Size size = kFull) {
        Edit(edits, size);
        return desk.Render(size, part);
    }

    // The identifier 77 is a marker: the query must fill in the points and leave the identifier
    // alone. For a face it has no result for, the call still succeeds and the points stay at zero,
    // which tests check as (0, 0).
    FaceFeaturePoints FinalPoints(int32_t nFaceID, Size size = kFull) {
        FaceFeaturePoints points{.nFaceID = 77};
        desk[size].Call(&IPixora2::Query_FinalFeaturePoints, &points, nFaceID);
        EXPECT_EQ(77, points.nFaceID);
        return points;
    }

private:
    // It is filled from its right. A selection that is sent again would make its patch anew.
    void PushWrinkle(int32_t nMaskID, const MVRECT& box, Size size) {
        // For a new identifier the map creates an empty box, which differs from any real one, so
        // the selection is sent. Later calls with the same box send nothing. Each size has its own
        // map because selections are sent to each buffer separately.
        if (std::exchange(m_selections[size][nMaskID], box) != box) {
            // The selection record holds a bare pointer to the runs, so they are kept in a named
            // vector until Send is done.
            const std::vector<MaskRun> runs = RunsOfOval(box);
            const SelectionMaskInfo oval{
                .nMaskID = nMaskID, .nRunCount = int32_t(runs.size()), .nFeather = 50, .pRuns = runs.data()};
            Check(Send(RecordOf(MASK_TYPE_SELECTION, oval), size));
        }
        // The box (180, 145, 200, 165) gives 180, 145, 20, 20, 0, 200, 145: a patch of 20 x 20
        // whose filling begins at column 200, where the box ends.
        record.wrinkleSetting = {TASK_SELECTION, nMaskID, box.left,  box.top, box.Width(),
                                 box.Height(),   0,       box.right, box.top};
        // It is set apart because designated and positional initialisers cannot be mixed. The
        // assignment above replaces the whole setting, so this has to follow it each time.
        record.wrinkleSetting.bFillSelection = 1;
        Push(TASK_WRINKLE_REMOVE, {}, size);
    }

    // Declared first and so destroyed last, after the desk and its engine are gone.
    const testing::SwitchesRestored m_restored;
    const HostPicture m_pictures[2];
    std::map<int32_t, MVRECT> m_selections[2];

public:
    // It stands below the private members on purpose. Members are built in the order of their
    // declaration, and the desk is made from sources of m_pictures, which must exist before it and
    // outlive it.
    Desk desk;
    TrTaskInfo record;
};

// Each call has a session of its own, so the result owes nothing to earlier renders and can serve
// as the expected picture.
HostPicture Rendered(const HostPicture& picture, const Edits& edits) {
    return Session(picture).Render(edits);
}

// The query carries faces and amounts itself and needs no pushed task or render. On success the
// point is replaced by the place it was read from. Bags are left out, as they move no pixel. The
// edits are a copy because the settings point to writable amounts.
HRESULT QueryOriginal(IPixora2& engine, Edits edits, FeaturePoint& point) {
    const FeaturePointsInfo faces = PointsRecord(edits.faces);
    EyeEnlargeSetting eyes;
    eyes.pArray = edits.eyes.data();
    eyes.nArraySize = static_cast<int32_t>(edits.eyes.size());
    FaceThinningSetting thinning;
    thinning.pArray = edits.thinning.data();
    thinning.nArraySize = static_cast<int32_t>(edits.thinning.size());
    const OriginalFeaturePointQuery query{0, &eyes, &thinning, &faces, &point};
    return engine.Query_OriginalFeaturePoint(512, 512, &query);
}

// ---- The three effects ----

TEST(Faces, EyesAreReadFromNearerToTheirCentres) {
    // An enlarged eye is read from nearer to its centre. Pixel (252, 107) reads (250.84, 106.30),
    // which is closer to the centre near (247, 104). With an amount of -50 it reads (252.57,
    // 107.34), further away, and the eye shrinks.
    const HostPicture ramp = Ramp(), larger = Rendered(ramp, {.eyes = {{100, 1}}});
    ExpectPixels(larger, {{207, 100, {20593, 10052}}, {252, 107, {25084, 10630}}});
    // Each box surrounds one eye. Outside the two not a single sample may differ.
    EXPECT_EQ(MVRECT(), Changed(ramp, larger, {{191, 90, 213, 112}, {235, 92, 259, 116}}));
    ExpectPixels(Rendered(ramp, {.eyes = {{-50, 1}}}), {{252, 107, {25257, 10734}}});
}

TEST(Faces, CheeksAndJawAreReadFromFurtherOut) {
    // Pixel (190, 155) reads (186.32, 160.57), down and away from the face, so the outline moves
    // inwards. The last probe, (223, 140), lies in the middle of the face and stays as it was.
    const HostPicture ramp = Ramp(), thin = Rendered(ramp, {.thinning = {{100, 1}}});
    ExpectPixels(thin, {{190, 155, {18632, 16057}},
                        {262, 150, {26564, 15472}},
                        {222, 178, {22190, 18057}},
                        {180, 110, {17824, 11031}},
                        {223, 140, {22300, 14000}}});
    // Half the amount gives half the shift: 1.84 and 2.79 pixels instead of 3.68 and 5.57.
    ExpectPixels(Rendered(ramp, {.thinning = {{50, 1}}}), {{190, 155, {18816, 15779}}});

    // With the face 180 pixels further left, its jaw lies at column 10 and its warp area is cut by
    // the border. The shift there is smaller, 2.40 columns instead of 3.68, and column 0 itself
    // must not change.
    const HostPicture atBorder =
        Rendered(ramp, {.faces = {PortraitFace(1, {-180, 0})}, .thinning = {{100, 1}}});
    ExpectPixels(atBorder, {{10, 155, {760, 15863}}});
    EXPECT_EQ(1, Changed(ramp, atBorder).left);

    // At this amount the ring reads the edges of the warp area, (142, 0, 309, 220).
    const HostPicture extreme = Rendered(ramp, {.thinning = {{INT32_MAX, 1}}});
    // The reads stop at the last pixel inside the area: (142, 219) on the lower left and (308, 0)
    // on the upper right, as right and bottom are exclusive.
    ExpectPixels(extreme, {{190, 155, {14200, 21900}}, {270, 90, {30800, 0}}});
}

TEST(Faces, ATiltedHeadIsThinnedAsAnUprightOne) {
    Session session(Ramp());
    // The turning point lies between the eyes once the face is moved down by 98, as their centres
    // are near (202, 101) and (247, 104) before that.
    const auto turned = [](FeaturePoint point, double degrees) {
        const double angle = degrees * std::numbers::pi / 180, dx = point.x - 225.5, dy = point.y - 200;
        return FeaturePoint{225.5 + dx * std::cos(angle) - dy * std::sin(angle),
                            200 + dx * std::sin(angle) + dy * std::cos(angle)};
    };
    // For each place on the jaw the length of the shift is measured at -35, 0 and 35 degrees. The
    // place turns with the face, so all three lengths must agree.
    for (const FeaturePoint& jaw : {FeaturePoint{190, 253}, {262, 248}, {200, 268}, {245, 268}}) {
        double shifts[3];
        for (const int32_t i : {0, 1, 2}) {
            const double degrees = 35 * (i - 1);
            FaceFeaturePoints face = PortraitFace(1, {0, 98});
            // The nose is not turned along, so the test also expects thinning not to depend on it.
            for (const std::span<FeaturePoint> points :
                 {std::span<FeaturePoint>(face.lEye), {face.rEye}, {face.mouth}, {face.faceOutline}}) {
                for (FeaturePoint& point : points) point = turned(point, degrees);
            }
            const FeaturePoint place = turned(jaw, degrees);
            FeaturePoint source = place;
            Check(QueryOriginal(session.desk.Engine(), {.faces = {face}, .thinning = {{100, 1}}}, source));
            shifts[i] = std::hypot(source.x - place.x, source.y - place.y);
        }
        // Without this bound the comparison would also pass if nothing moved at all.
        EXPECT_GT(shifts[1], 2);
        EXPECT_THAT(shifts, ::testing::Each(DoubleNear(shifts[1], 0.01)));
    }
}

TEST(Faces, ThinningTearsNoLineApart) {
    Session session(Ramp());
    const auto sourceOf = [&](double x) {
        FeaturePoint point{x, 145};
        Check(QueryOriginal(session.desk.Engine(), {.thinning = {{100, 1}}}, point));
        return point.x;
    };
    double largest = 0;
    // Neighbouring places are 0.01 apart and their sources must stay less than 0.02 apart, so a
    // jump anywhere along the row would show. The walk goes beyond column 309, where the warp area
    // ends.
    for (double x = 240; x < 310; x += 0.01) largest = std::max(largest, sourceOf(x + 0.01) - sourceOf(x));
    EXPECT_LT(largest, 0.02);
}

TEST(Faces, EyeBagsAreBlendedTowardsTheCheekBeforeAllOtherEdits) {
    const Edits bags{.bags = {{100, 1}}};
    // Row 109 goes 48 percent of the way to the skin: 12000 + 0.48 * 18000 = 20640 in red. Row 110
    // goes 64 percent: 12000 + 0.64 * 18000 = 23520. Green and blue follow with the same shares.
    const HostPicture dark = Skin({12000, 10000, 10000}), lightened = Rendered(dark, bags);
    ExpectPixels(lightened, {{247, 109, {20640, 14800, 12400}}, {247, 110, {23520, 16400, 13200}}});
    // A patch brighter than the skin is darkened by the same share: 45000 - 0.48 * 15000 = 37800.
    ExpectPixels(Rendered(Skin({45000, 30000, 22500}), bags), {{247, 109, {37800, 25200, 18900}}});
    const HostPicture even = Skin({30000, 20000, 15000});
    EXPECT_TRUE(Same(even, Rendered(even, bags)));
    // A negative amount does not darken the bags; it leaves the picture untouched.
    EXPECT_TRUE(Same(dark, Rendered(dark, {.bags = {{-100, 1}}})));

    // Applying white balance and tone to a picture whose bags are already lightened must equal
    // doing everything in one render. That holds only if the bags come first.
    const std::vector<TaskID> others{TASK_WHITE_BALANCE, TASK_TONE};
    EXPECT_TRUE(
        Same(Rendered(lightened, {.others = others}), Rendered(dark, {.bags = bags.bags, .others = others})));
}

// A host may send points only to the buffer whose own have changed.
TEST(Faces, EyeBagsTakeTheirSkinFromTheFaceOfTheirBuffer) {
    Session session(Ramp());
    const std::vector<FaceAmount> bags{{100, 1}};
    const HostPicture expected = session.Render({.bags = bags});
    // The half size buffer now has the face 90 pixels further right. If the full size render took
    // these points, its skin would come from elsewhere and the picture would differ.
    Check(session.Send(PointsRecord({PortraitFace(1, {90, 0})}), kHalf));
    // The steps of Edit are written out here because Edit would send the points to the full size
    // buffer again and hide what is tested.
    session.desk[kFull].Call(&IPixora2::Image_ClearTask);
    session.Push(TASK_EYE_BAG_REMOVAL, bags);
    session.desk[kFull].Start();
    EXPECT_TRUE(Same(expected, session.desk.Render(kFull, {})));
}

TEST(Faces, ALaterFaceFindsItsOutlineMovedAndReadsWhatTheEarlierOneLeft) {
    // By itself the second face would read (352, 150) from (355.64, 154.72), which is the probe at
    // (262, 150) of the single face moved by 90. It reads (355.93, 155.09) because the first face
    // has already shifted its outline.
    ExpectPixels(Rendered(Ramp(), {.faces = kTwoFaces.faces, .thinning = {{100, 1}, {100, 2}}}),
                 {{270, 140, {26959, 14771}}, {352, 150, {35593, 15509}}});
}

TEST(Faces, PointsMoveOnceWhateverRuns) {
    Session session(Ramp(), Noise(256, 256));
    // Before the first render there is no result, so the points are still zero.
    EXPECT_THAT(session.FinalPoints(1).lEye[0], IsAt(0, 0));
    const auto expectMoved = [&](Size size, double bound) {
        const FaceFeaturePoints points = session.FinalPoints(1, size);
        EXPECT_THAT(points.faceOutline[0], IsAt(222.10, 175.43, bound));
        EXPECT_THAT(points.faceOutline[5], IsAt(183.79, 123.54, bound));
        EXPECT_THAT(points.lEye[1], IsAt(201.91, 94.98, bound));
        EXPECT_THAT(points.rEye[3], IsAt(247, 108, bound));
    };
    // The small part lies far from the face, yet the points must be those of a whole render. The
    // repeats show that rendering again does not move points that have already moved.
    for (const MVRECT& part : {MVRECT{450, 450, 460, 460}, {}, {}, {450, 450, 460, 460}}) {
        session.Render(kAllThree, part);
        expectMoved(kFull, 0.01);
    }
    // The half size buffer reports in the same coordinates as the full one. One of its pixels
    // covers two of those, hence the wider bound.
    session.Render(kAllThree, {}, kHalf);
    expectMoved(kHalf, 2);
    EXPECT_THAT(session.FinalPoints(2).lEye[0], IsAt(0, 0));

    // They stay without face tasks and through a render that fails.
    session.Render({});
    // These edits would move the points far less, but their render is cancelled. The query must go
    // on giving the points of the last render that succeeded.
    session.Edit({.thinning = {{10, 1}}});
    session.desk[kFull].Call(&IPixora2::Image_CancelRunAllTask);
    EXPECT_EQ(E_FAIL, session.desk.Run(kFull, session.desk.Output(kFull)));
    expectMoved(kFull, 0.01);
    // An amount of 0 is still a face task, so the points are replaced, this time by the ones that
    // were sent: (222, 178) instead of (222.10, 175.43).
    session.Render({.thinning = {{0, 1}}});
    EXPECT_THAT(session.FinalPoints(1).faceOutline[0], IsAt(222, 178));

    FeaturePoint jaw{190, 155}, eye{252, 107};
    for (FeaturePoint* pPoint : {&jaw, &eye})
        EXPECT_EQ(S_OK, QueryOriginal(session.desk.Engine(), kAllThree, *pPoint));
    EXPECT_THAT(jaw, IsAt(186.27, 160.57));
    EXPECT_THAT(eye, IsAt(250.85, 106.31));
    // The jaw now holds the result of the query before. Negative thinning moves nothing and the
    // shrunken eyes do not reach this far, so it stays where it is.
    EXPECT_EQ(S_OK, QueryOriginal(session.desk.Engine(), {.eyes = {{-50, 1}}, .thinning = {{-50, 1}}}, jaw));
    EXPECT_THAT(jaw, IsAt(186.27, 160.57));
}

TEST(Faces, PointsComeBackInTheCoordinatesOfTheHost) {
    const Pictures pictures(kPortrait, 512);
    // The sizes are the whole, a half and about a third, as 512 / 3 is 170.67. The last does not
    // divide evenly, which brings out rounding in the conversion of coordinates.
    const Picture &full = pictures.bySize[kFull], &half = pictures.bySize[kHalf],
                  third = Resized(full, 171, 171);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    const FaceFeaturePoints sent = PortraitFace(1);
    for (const Picture* pGiven : {&full, &half, &third}) {
        Photo photo(*engine, 1, full, *pGiven);
        for (const Picture* pShown : {&full, &half, &third}) {
            SCOPED_TRACE(::testing::Message() << pGiven->width << ", shown at " << pShown->width);
            Editor editor(photo, 1, *pShown);
            editor.Send(PointsRecord({sent}));
            // The same editor is used twice, first with an amount of 0, which must return the sent
            // points almost exactly, and then with 100.
            const auto pointsAfter = [&](int32_t nThinning) {
                PushFaces(editor, TASK_FACE_THINNING, {{nThinning, 1}});
                editor.Render();
                FaceFeaturePoints points;
                editor.Call(&IPixora2::Query_FinalFeaturePoints, &points, 1);
                return points;
            };
            const FaceFeaturePoints kept = pointsAfter(0);
            EXPECT_THAT(kept.faceOutline[5], IsAt(sent.faceOutline[5].x, sent.faceOutline[5].y, 1e-9));
            EXPECT_THAT(kept.lEye[1], IsAt(sent.lEye[1].x, sent.lEye[1].y, 1e-9));
            // At a width of 171 one pixel covers about three of the host's, so the moved points
            // can only be expected to within 3.
            EXPECT_THAT(pointsAfter(100).faceOutline[5], IsAt(183.79, 123.54, 3));
        }
    }
}

// ---- Among other edits ----

// Each on the jaw, and beside every face.
const std::map<int32_t, MVRECT> kWrinkles{{1, {180, 145, 200, 165}}, {2, {70, 220, 100, 240}}};
// The second pair of numbers is the place that is changed, (262, 150) on the jaw and (400, 230)
// beside the face.
const std::vector<SpotSetting> kSpots{{300, 200, 262, 150, 6, 1, 100, 2}, {300, 200, 400, 230, 6, 1, 100, 2}};

TEST(Faces, WhatIsRemovedIsThinnedWithItsSkin) {
    const HostPicture picture = Noise(512, 256);
    const Edits removed{.wrinkles = kWrinkles, .spots = kSpots};
    const HostPicture smooth = Rendered(picture, removed);
    // Boxes away from the face are excepted, so this proves that the removal changes something on
    // the jaw. Otherwise the comparison at the end would say little.
    EXPECT_NE(MVRECT(), Changed(picture, smooth, {kWrinkles.at(2), {390, 220, 410, 240}}));
    const auto thinned = [](const HostPicture& photo, Edits edits) {
        edits.thinning = {{100, 1}};
        edits.others = {TASK_TONE_MASK};
        Session session(photo);
        // The dab is aware of colour, so its mask depends on the skin it sees. Both ways can only
        // agree if the mask is made from a picture in which wrinkles and spots are already gone.
        session.Paint(
            {{.nX = 262, .nY = 150, .nInnerRadius = 30, .nOuterRadius = 30, .nFlow = 100, .bColorAware = 1}});
        return session.Render(edits);
    };
    EXPECT_TRUE(Same(thinned(smooth, {}), thinned(picture, removed)));
}

TEST(Faces, RegionsAndBlocksMayCutThroughAnything) {
    const std::vector<TaskID> lists[] = {
        {}, {TASK_SHARPNESS}, {TASK_NOISE, TASK_LENS_CORRECT}, {TASK_SHARPNESS, TASK_CROP_ROTATE}};
    for (const std::vector<TaskID>& others : lists) {
        SCOPED_TRACE(::testing::PrintToString(others));
        Edits edits = kTwoFaces;
        edits.wrinkles = kWrinkles;
        edits.others = others;
        const HostPicture whole = Rendered(Noise(512, 256), edits);
        std::vector<MVRECT> parts{{},
                                  {0, 0, 97, 44}};  // of a turned crop only those at its corner are cut-outs
        // A crop returns fewer columns and skips these parts. The first of them, rows 101 to 103,
        // straddles the start of the third block: 2 * 256 / 5 is 102.
        if (whole.Rows().nWidth == 512)
            parts.insert(
                parts.end(),
                {{203, 101, 247, 104}, {250, 120, 290, 170}, {380, 200, 512, 256}, {0, 230, 90, 256}});
        for (const MVRECT& part : parts) {
            // Of five blocks the third begins in row 102.
            Session session(Noise(512, 256, true));
            // The expected picture comes from a session with default choices, while this one cuts
            // the work into five blocks for eight workers. Neither blocks nor regions may leave a
            // trace.
            session.desk.Choose({.workers = 8, .blocks = 5, .sideBySide = part.IsEmpty()});
            EXPECT_TRUE(Same(CutOut(whole, part), session.Render(edits, part))) << Text(part);
        }
    }
}

TEST(Faces, TheirResultIsDenoised) {
    const HostPicture picture = Noise(512, 256);
    Edits edits = kTwoFaces;
    edits.wrinkles = kWrinkles;
    edits.spots = kSpots;
    // Two renders in a row, first faces and removals and then the noise alone, fix the order that
    // the single render below has to keep.
    const HostPicture expected = Rendered(Rendered(picture, edits), {.others = {TASK_NOISE}});
    edits.others = {TASK_NOISE};
    EXPECT_TRUE(Same(expected, Rendered(picture, edits)));
}

// The middle of what differs.
FeaturePoint PlaceOfDifference(const HostPicture& a, const HostPicture& b) {
    // Right and bottom are exclusive, hence the -1. A difference in columns 190 to 192 gives (190
    // + 193 - 1) / 2 = 191.
    const MVRECT box = Changed(a, b);
    return {(box.left + box.right - 1) / 2.0, (box.top + box.bottom - 1) / 2.0};
}

TEST(Faces, DabsStayOnTheirSkinAndGradientsInTheirPlace) {
    // On an even grey thinning changes no pixel, so whatever differs comes from the dab and shows
    // where it landed.
    const HostPicture grey = Painted([](int32_t, int32_t) { return Colour{20000, 20000, 20000}; });
    const BrushPointInfo dab{.nX = 187, .nY = 152, .nInnerRadius = 4, .nOuterRadius = 4, .nFlow = 100};
    Session session(grey);
    session.desk.Choose(kAllCaches);
    session.Paint({dab});
    Edits edits{.thinning = {{100, 1}}, .others = {TASK_TONE_MASK}};
    // The dab was painted at (187, 152) and follows the thinned skin to (191, 147).
    EXPECT_THAT(PlaceOfDifference(grey, session.Render(edits)), IsAt(191, 147, 0.5));
    edits.faces.push_back(PortraitFace(2, {180, 280}));
    edits.thinning.push_back({100, 2});
    EXPECT_THAT(PlaceOfDifference(grey, session.Render(edits)), IsAt(191, 147, 0.5));
    // Only the second face is thinned now. It is too far away to move the dab, which returns to
    // the place where it was painted.
    edits.thinning[0].nAmount = 0;
    EXPECT_THAT(PlaceOfDifference(grey, session.Render(edits)), IsAt(187, 152, 0.5));

    // One pixel marks the spot of the dab in the picture itself. Where it ends up after thinning
    // and lens is the place where the dab has to appear.
    const HostPicture dotted = Painted([&](int32_t x, int32_t y) {
        return Colour{x == dab.nX && y == dab.nY ? 60000 : 20000, 20000, 20000};
    });
    edits = {.thinning = {{100, 1}}, .others = {TASK_LENS_CORRECT}};
    const HostPicture bent = Rendered(grey, edits);
    const FeaturePoint dot = PlaceOfDifference(bent, Rendered(dotted, edits));
    EXPECT_GT(std::hypot(dot.x - 191, dot.y - 147), 4) << "the lens must move it";
    edits.others.push_back(TASK_TONE_MASK);
    EXPECT_THAT(PlaceOfDifference(bent, session.Render(edits)), IsAt(dot.x, dot.y, 1.5));

    const GradientInfo gradient{0, 187, 152, 20, 30};
    Check(session.Send(RecordOf(MASK_TYPE_GRADIENT, gradient)));
    // The tone task now takes its exposure through the gradient instead of the brush, with the
    // rest of its settings unchanged.
    session.record.toneMaskSetting.nMaskType[0] = MASK_TYPE_GRADIENT;
    const HostPicture shaded = session.Render({.others = {TASK_TONE_MASK}});
    EXPECT_NE(MVRECT(), Changed(grey, shaded));
    // Unlike a dab, a gradient belongs to the picture and not to the skin. On even grey, thinning
    // may therefore make no difference at all.
    EXPECT_TRUE(Same(shaded, session.Render({.thinning = {{100, 1}}, .others = {TASK_TONE_MASK}})));
}

// ---- From render to render ----

// What a render has logged of its work.
struct Work {
    std::vector<int32_t> faces;
    bool bMeasured = false;
    bool bMadeMasks = false;
};

// The work is read from the log, so this depends on the exact wording of the engine's messages.
// Faces are listed in the order of their start, and one that starts twice appears twice.
Work WorkOf(const std::function<void()>& render) {
    const std::string log = LogOf(render);
    const auto has = [&](const char* text) { return log.find(text) != log.npos; };
    Work work{{}, has("CInternalEyeBagRemovalInfo"), has("[Cache Miss]")};
    const std::string start = "work mask ID ";
    for (size_t at = 0; (at = log.find(start, at)) != log.npos;) {
        size_t nDigits = 0;
        // Moving the position past the text inside the call also makes the loop go on to the next
        // match. Twelve characters hold any 32-bit number with its sign, and nDigits tells where "
        // start" has to follow. Other messages about the same mask are passed over.
        const int32_t nFaceID = std::stoi(log.substr(at += start.size(), 12), &nDigits);
        if (log.compare(at + nDigits, 6, " start") == 0) work.faces.push_back(nFaceID);
    }
    return work;
}

TEST(Faces, TheirTasksLeaveTheListWithEachRender) {
    const HostPicture picture = Noise(512, 256);
    Session session(picture);
    Desk& desk = session.desk;
    Edits edits{.faces = kTwoFaces.faces,
                .thinning = {{100, 1}, {0, 2}},
                .wrinkles = kWrinkles,
                .others = {TASK_TONE}};
    session.Edit(edits);
    FaceAmount amounts[2];
    TrTaskInfo found;
    // The host provides the array, and its size tells how many amounts fit. The task is asked for
    // at the last index, although Edit pushed thinning before the wrinkles and tone.
    found.faceThinningSetting.pArray = amounts;
    found.faceThinningSetting.nArraySize = 2;
    desk[kFull].Call(&IPixora2::Image_GetTask, static_cast<uint32_t>(desk.Tasks(kFull).size() - 1), &found);
    EXPECT_THAT(amounts, ElementsAre(::testing::FieldsAre(100, 1), ::testing::FieldsAre(0, 2)));

    const HostPicture output = desk.Output(kFull);
    // Each way for a render to end is paired with its result: success, a cancel, no memory pages,
    // and an amount for face 3, which has no points.
    const std::pair<HRESULT, std::function<void()>> kEndings[] = {
        {S_OK, [] {}},
        {E_FAIL, [&] { desk[kFull].Call(&IPixora2::Image_CancelRunAllTask); }},
        {E_OUTOFMEMORY, [] { platform::FailPagesAfter(0); }},
        {E_FAIL, [&] { session.Push(TASK_EYE_ENLARGE, {{50, 3}}); }},
    };
    for (const auto& [hr, spoil] : kEndings) {
        // The list without face tasks is built first, just to count it. The second Edit clears it
        // and adds the thinning, and after the run the count must be back at this number, however
        // the run ended.
        session.Edit({.wrinkles = kWrinkles, .others = edits.others});
        const size_t nOthers = desk.Tasks(kFull).size();
        session.Edit(edits);
        spoil();
        EXPECT_EQ(hr, desk.Run(kFull, output));
        // The output task is left out of the count because a render that fails keeps it.
        EXPECT_EQ(nOthers, std::ranges::count_if(desk.Tasks(kFull), [](const auto& task) {
                      return task->eTaskID != TASK_OUTPUT_BUFFER;
                  }));
    }

    const HostPicture expected = session.Render(kTwoFaces);
    EXPECT_THAT(WorkOf([&] { EXPECT_TRUE(Same(expected, session.Render(kTwoFaces))); }).faces, IsEmpty());
    // Nothing was pushed since the last render, so the plain picture shows that the face tasks are
    // gone.
    EXPECT_TRUE(Same(picture, desk.Render(kFull)));

    // One record for each face, and each of another version.
    for (const size_t i : {0, 1}) {
        // Face 1 is sent with version 7 and face 2 with version 8, in separate records. The result
        // must equal that of one record for both faces.
        session.record.eEffectVersion = EFFECT_VERSION_7 + i;
        session.Push(TASK_EYE_ENLARGE, {kTwoFaces.eyes[i]});
        session.Push(TASK_FACE_THINNING, {kTwoFaces.thinning[i]});
        session.Push(TASK_EYE_BAG_REMOVAL, {kTwoFaces.bags[i]});
    }
    EXPECT_TRUE(Same(expected, desk.Render(kFull)));
}

// On 400 x 130 pixels: three faces in a chain of overlaps, and one apart.
Edits Group() {
    Edits edits{.faces = {}};
    // The shifts are halved along with the face. Warp areas about 83 pixels wide begin at columns
    // 71, 131, 191 and 311, so the first three overlap their neighbours and the fourth stands
    // alone.
    for (const double shift : {0, 120, 240, 480}) {
        // It is taken before the face is added, so identifier and index agree. FaceHistory relies
        // on that when it picks a face by its index.
        const auto nFaceID = static_cast<int32_t>(edits.faces.size());
        edits.faces.push_back(PortraitFace(nFaceID, {shift, 0}, {0.5, 0.5}));
        for (auto* pAmounts : {&edits.eyes, &edits.thinning, &edits.bags}) pAmounts->push_back({50, nFaceID});
    }
    return edits;
}

TEST(Faces, OnlyThoseRunThatAnEditTouches) {
    Session session(Noise(400, 130));
    session.desk.Choose(kAllCaches);
    Edits edits = Group();
    const auto render = [&](const MVRECT& part = {}) { return WorkOf([&] { session.Render(edits, part); }); };
    const auto runs = [](std::vector<int32_t> faces, bool bMeasured = false, bool bMadeMasks = false) {
        return ::testing::FieldsAre(faces, bMeasured, bMadeMasks);
    };
    for (FaceAmount& bags : edits.bags) bags.nAmount = 0;
    // The part lies outside every warp area, so no face has to run, even in a new session.
    EXPECT_THAT(render({0, 0, 20, 20}), runs({}));
    edits.bags = Group().bags;
    EXPECT_THAT(render(), runs({0, 1, 2, 3}, true, true));

    // After one whole render, any part can be served from what is kept.
    for (const MVRECT& part : {MVRECT{100, 40, 140, 80}, {0, 0, 20, 20}, {}})
        EXPECT_THAT(render(part), runs({}));
    edits.others = {TASK_TONE};
    EXPECT_THAT(render(), runs({}));
    // Face 3 overlaps no other, so it runs alone. Its points are unchanged, so nothing is measured
    // and no mask is made anew.
    edits.thinning[3].nAmount = 20;
    EXPECT_THAT(render(), runs({3}));
    edits.eyes[3].nAmount = 20;
    EXPECT_THAT(render(), runs({3}));
    // Face 0 is the first in the chain. Faces 1 and 2 read what it leaves behind and have to run
    // again, while face 3 does not.
    edits.bags[0].nAmount = 20;
    EXPECT_THAT(render(), runs({0, 1, 2}));
    // Even a shift far below one pixel counts as new points, with new measuring and new masks.
    edits.faces[3].lEye[0].x += 0.0005;
    EXPECT_THAT(render(), runs({3}, true, true));
    // This box lies left of column 71 and touches no warp area. The next one, in columns 330 to
    // 349, lies within that of face 3.
    edits.wrinkles[1] = {10, 10, 30, 30};
    EXPECT_THAT(render(), runs({}));
    edits.wrinkles[2] = {330, 60, 350, 80};
    EXPECT_THAT(render(), runs({3}));
    EXPECT_THAT(render(), runs({}));
}

TEST(Faces, TheirMemoryGoesWithThem) {
    // The area is that of one warp, (142, 0, 309, 220). At 8 bytes for each pixel it takes 293920
    // bytes, and at 10 bytes with the data cache 367400. Two pages are allowed for rounding.
    constexpr double kArea = 167 * 220, kPage = 4096;
    Session session(Noise(512, 256));
    for (const bool bDataCache : {false, true}) {
        session.desk.Choose({.dataCache = bDataCache});
        session.Render({});
        // The base is measured anew for each setting after a render without faces, so only the
        // memory that the face adds is compared. It must be given back in full by the next plain
        // render.
        const size_t nPlain = platform::PagesInUse();
        session.Render({.thinning = {{50, 1}}});
        EXPECT_NEAR((bDataCache ? 10 : 8) * kArea, platform::PagesInUse() - nPlain, 2 * kPage);
        session.Render({});
        EXPECT_EQ(nPlain, platform::PagesInUse());
    }
}

TEST(Faces, RedEyesAreSoughtInThoseThatWereShown) {
    // The red disc sits at the centre of the right eye, which is also the middle of the box
    // searched below: 232 + 15 = 247 and 89 + 15 = 104.
    const HostPicture picture = Painted([](int32_t x, int32_t y) {
        return std::hypot(x - 247, y - 104) < 4.5 ? Colour{24000, 5000, 3000} : Colour{30000, 28000, 26000};
    });
    const auto detect = [](Session& session) {
        session.record.redEyeDetectionSetting = {{0, 232, 89, 30, 30}};
        session.desk[kFull].Call(&IPixora2::Detect_Redeye, &session.record);
        const RedEyeRecoverySetting& eye = session.record.redEyeRecoverySetting;
        return std::tuple(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor, eye.dAveLumi);
    };
    const Edits larger{.eyes = {{100, 1}}};
    Session session(picture);
    const auto plain = detect(session);
    // The edits are sent but not rendered. The user has not seen them, so the search still finds
    // the plain eye.
    session.Edit(larger);
    EXPECT_EQ(plain, detect(session));

    // The session renders here, and its result becomes the source of a second one. A plain search
    // there must find the same as a search in the first session after its render.
    Session enlarged(session.desk.Render(kFull));
    EXPECT_NE(plain, detect(enlarged));
    EXPECT_EQ(detect(enlarged), detect(session));
    // The search must not cost the session what it kept of its faces.
    EXPECT_THAT(WorkOf([&] { session.Render(larger); }).faces, IsEmpty());
    // A render with another amount, in a part away from the eye, has not shown the eye enlarged,
    // so the search goes back to the plain one.
    session.Render({.eyes = {{20, 1}}}, {450, 450, 460, 460});
    EXPECT_EQ(plain, detect(session));
}

class FaceHistory : public ::testing::TestWithParam<int32_t> {
protected:
    // The end must be above 0, so callers check that a list is not empty before they pick from it.
    int32_t Below(size_t end) { return static_cast<int32_t>(m_random() % end); }

    // It makes one random change to the host's state. Values 12 to 14 fall to the default, so
    // amounts change most often. The face and the effect are drawn in each step, even where the
    // case does not use them.
    void Change(Session& session) {
        const int32_t nFace = Below(4);
        std::vector<FaceAmount>& amounts =
            *std::array{&m_edits.eyes, &m_edits.thinning, &m_edits.bags}[Below(3)];
        switch (Below(15)) {
            case 0:
                amounts = amounts.empty() ? Group().eyes : std::vector<FaceAmount>();
                break;
            case 1:
                m_edits.faces[nFace] = PortraitFace(
                    nFace, {std::array{0, 120, 240, 480}[nFace] - 60.0 * Below(2), 0}, {0.5, 0.5});
                break;
            case 2:
                m_edits.faces[nFace].rEye[2].x += 0.0005;
                break;
            case 3:
                // Both buffers get the dab at once, as a later step may switch the size. The fresh
                // session is sent the whole list for the size in use.
                m_dabs.push_back({.nX = 80 + Below(300),
                                  .nY = 40 + Below(60),
                                  .nInnerRadius = 3,
                                  .nOuterRadius = 6,
                                  .nFlow = 60});
                for (const Size size : {kFull, kHalf}) session.Paint({m_dabs.back()}, size);
                break;
            case 4:
                // Positions up to (169, 34) keep the part of 30 x 30 within the half size picture
                // of 200 x 65, so it fits either size.
                m_part = Below(2) ? MVRECT{} : Moved({0, 0, 30, 30}, Below(170), Below(35));
                break;
            case 5:
                m_size = m_size == kFull ? kHalf : kFull;
                break;
            case 6:
                m_nContrast = Below(50);
                break;
            case 7:
                // A new identifier is used each time, so the engine gets a new selection. The next
                // case instead moves the box of an identifier it already knows.
                m_edits.wrinkles[++m_nLastMaskID] = Moved({0, 0, 24, 12}, Below(350), Below(118));
                break;
            case 8:
                if (!m_edits.wrinkles.empty())
                    m_edits.wrinkles.begin()->second = Moved({0, 0, 24, 12}, Below(350), Below(118));
                break;
            case 9:
                if (!m_edits.wrinkles.empty())
                    m_edits.wrinkles.erase(
                        std::next(m_edits.wrinkles.begin(), Below(m_edits.wrinkles.size())));
                break;
            case 10:
                m_edits.spots.push_back({Below(400), Below(130), Below(400), Below(130), 5, 1, 100, 2});
                break;
            case 11:
                if (!m_edits.spots.empty())
                    m_edits.spots.erase(m_edits.spots.begin() + Below(m_edits.spots.size()));
                break;
            default:
                // The amounts are -30, 0, 30, 60 or 90, so negative ones and those without effect
                // take part.
                if (!amounts.empty()) amounts[nFace].nAmount = 30 * (Below(5) - 1);
        }
    }

    // A render is broken off at a random moment, by failing pages or by a cancel from another
    // thread. Its result is ignored, as it may well finish first. What counts is that the next
    // render is right.
    void Interrupt(Session& session) {
        session.Edit(m_edits, m_size);
        const HostPicture output = session.desk.Output(m_size, m_part);
        std::jthread user;
        if (Below(2)) {
            platform::FailPagesAfter(Below(16));
        } else {
            // The delay is drawn here and not in the new thread, which keeps the random sequence
            // in one thread and a failing step repeatable. The thread is joined on return, so its
            // cancel comes before the next render is sent.
            user = std::jthread([&, delay = std::chrono::microseconds(Below(600))] {
                std::this_thread::sleep_for(delay);
                session.desk[m_size].Call(&IPixora2::Image_CancelRunAllTask);
            });
        }
        session.desk.Run(m_size, output, m_part);
        // Pages must be available again before the next render, which is expected to succeed.
        platform::FailPagesAfter(-1);
    }

    // A seed of 0 would be turned into 1 by this generator and repeat the next history, hence the
    // + 1.
    std::minstd_rand m_random{static_cast<uint32_t>(GetParam() + 1)};
    Edits m_edits = Group();
    std::vector<BrushPointInfo> m_dabs;
    int32_t m_nLastMaskID = 0;
    int32_t m_nContrast = 30;
    MVRECT m_part;
    Size m_size = kFull;
};

TEST_P(FaceHistory, EndsAsAFreshEngineDoes) {
    const HostPicture full = Noise(400, 130), half = Noise(200, 65);
    Session session(full, half);
    // Parameters 0 to 3 go through all pairs of the two caches. Parameter 4 has both bits clear
    // and tries the fast mask without them.
    session.desk.Choose({.imageCache = (GetParam() & 1) != 0,
                         .dataCache = (GetParam() & 2) != 0,
                         .fastMask = GetParam() == 4});
    m_edits.others = {TASK_TONE, TASK_TONE_MASK, TASK_SHARPNESS};
    for (const Size size : {kFull, kHalf}) session.Paint({}, size);
    for (int32_t step = 0; step < (testing::kSanitized ? 40 : 300); ++step) {
        Change(session);
        // The long-lived session and a new one are given the same state in each step. Any
        // difference in their pictures comes from something the first has kept too long.
        Session fresh(full, half);
        session.record.toneSetting.nContrast = fresh.record.toneSetting.nContrast = m_nContrast;
        fresh.Paint(m_dabs, m_size);
        const HostPicture expected = fresh.Render(m_edits, m_part, m_size);
        if (Below(5) == 0) Interrupt(session);
        // It stops at the first difference, since later steps build on the same history.
        ASSERT_TRUE(Same(expected, session.Render(m_edits, m_part, m_size))) << "step " << step;
    }
}
INSTANTIATE_TEST_SUITE_P(Caches, FaceHistory, ::testing::Range(0, 5));

TEST(Faces, ARenderWithoutMemoryLeavesNothingThatTheNextBelieves) {
    const HostPicture picture = Noise(160, 110);
    Edits before = Group(), after = before;
    after.faces[0] = PortraitFace(0, {-20, 0}, {0.5, 0.5});
    // Only the first amount of each effect is kept, so of the four faces just face 0 runs. Between
    // the two edits it moves 10 pixels to the left, as the shift is halved.
    before.thinning.resize(1), before.eyes.resize(1), before.bags.resize(1);
    after.thinning.resize(1), after.eyes.resize(1), after.bags.resize(1);
    after.wrinkles = before.wrinkles = {{1, {90, 60, 110, 72}}};
    const HostPicture expected = Rendered(picture, after);
    Session session(picture);
    session.desk.Choose({.dataCache = true});
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        // Each round first fills the cache with the old state, so that data left by the refused
        // render could be taken for new.
        session.Render(before);
        session.Edit(after);
        const HostPicture output = session.desk.Output(kFull);
        // The output task is written and pushed by hand so that all work of the host is done
        // beforehand, and only Image_RunAllTask runs while allocations are refused.
        output.Output().WriteRecord(session.record.outputBufferSetting);
        session.Push(TASK_OUTPUT_BUFFER);
        const auto run = [&] {
            return session.desk.Engine().Image_RunAllTask(session.desk[kFull].ImageID(), kFull, {});
        };
        // A run that fails must not spoil the render after it, and one that copes with the refusal
        // must have written the right picture itself.
        EXPECT_TRUE(Same(expected, FAILED(refusal.During(run)) ? session.Render(after) : output));
    });
}

// ---- Bad input ----

TEST(Faces, BadRecordsAndQueriesChangeNothing) {
    Session session(Ramp());
    IPixora2& engine = session.desk.Engine();
    const int32_t nImageID = session.desk[kFull].ImageID();
    std::vector faces{PortraitFace(5), PortraitFace(6)};
    const FeaturePointsInfo good = PointsRecord(faces);
    // The copy as a BaseMaskInfo cuts off the fields of the points record, so there is no array to
    // read.
    EXPECT_EQ(E_POINTER, session.Send(BaseMaskInfo(good)));
    EXPECT_EQ(E_INVALIDARG, engine.Image_AddEffectInfo(9, kFull, &good));
    FeaturePointsInfo noArray;
    noArray.nMaskEntryCount = 1;
    EXPECT_EQ(E_POINTER, session.Send(noArray));
    // The record points into this vector, so the change makes it bad without building it again.
    // One number that is not finite is enough to refuse all faces in it.
    faces[1].mouth[2].y = INFINITY;
    EXPECT_EQ(E_INVALIDARG, session.Send(good));
    session.Render(kAllThree);
    // Face 5 was only ever part of refused records, so no points of it may turn up after a render.
    EXPECT_THAT(session.FinalPoints(5).lEye[0], IsAt(0, 0));

    FaceFeaturePoints points = PortraitFace(1);
    EXPECT_EQ(E_POINTER, engine.Query_FinalFeaturePoints(nImageID, kFull, nullptr, 1));
    EXPECT_EQ(E_INVALIDARG, engine.Query_FinalFeaturePoints(9, kFull, &points, 1));
    EXPECT_EQ(E_INVALIDARG, engine.Query_FinalFeaturePoints(nImageID, 9, &points, 1));
    // The points were filled in before the failing queries and must still hold their own values.
    EXPECT_THAT(points.faceOutline[0], IsAt(222, 178));

    FeaturePoint point{190, 155}, wild{NAN, 0};
    const FeaturePointsInfo none;
    EyeEnlargeSetting noEyes;
    noEyes.nArraySize = 1;
    // Each query but the last has a single reason to be refused. The last shows the least that
    // succeeds: a point and a record without faces, which leaves the point as it is.
    const std::pair<HRESULT, OriginalFeaturePointQuery> kQueries[] = {
        {E_POINTER, {.pPt_InOut = &point}},
        {E_POINTER, {.pFeaturePointsInfo = &none}},
        {E_POINTER, {.pFeaturePointsInfo = &noArray, .pPt_InOut = &point}},
        {E_POINTER, {.pEyeEnlarge = &noEyes, .pFeaturePointsInfo = &none, .pPt_InOut = &point}},
        {E_INVALIDARG, {.pFeaturePointsInfo = &good, .pPt_InOut = &point}},
        {E_INVALIDARG, {.pFeaturePointsInfo = &none, .pPt_InOut = &wild}},
        {S_OK, {.pFeaturePointsInfo = &none, .pPt_InOut = &point}},
    };
    for (const auto& [hr, query] : kQueries)
        EXPECT_EQ(hr, engine.Query_OriginalFeaturePoint(512, 512, &query));
    EXPECT_EQ(E_POINTER, engine.Query_OriginalFeaturePoint(512, 512, nullptr));
    EXPECT_THAT(point, IsAt(190, 155));
}

TEST(Faces, ImpossibleOnesAreRefusedInEveryRegion) {
    // Each case names the effect through a pointer to member, damages the second face, and states
    // the expected result. The first case gives the face another identifier, so its amount finds
    // no points.
    const struct {
        std::vector<FaceAmount> Edits::* pTask;
        void (*spoil)(FaceFeaturePoints&);
        HRESULT hr = PIXORA_E_FACE_GEOMETRY;
    } kCases[] = {
        {&Edits::eyes, [](auto& f) { f.nFaceID = 3; }, E_FAIL},
        {&Edits::thinning, [](auto& f) { f.mouth[0] = {150, 139}; }},
        {&Edits::thinning, [](auto& f) { f.lEye[0] = f.rEye[2]; }},
        {&Edits::thinning, [](auto& f) { f.faceOutline[0] = {225.5, 102}; }},
        {&Edits::bags, [](auto& f) { std::swap(f.rEye[0], f.rEye[2]); }},
        {&Edits::bags, [](auto& f) { f.nose[0].y = 104; }},
    };
    for (const auto& [pTask, spoil, hr] : kCases) {
        Session session(Noise(512, 256));
        Edits edits{.faces = {PortraitFace(1), PortraitFace(2)}};
        spoil(edits.faces[1]);
        edits.*pTask = {{50, 1}, {50, 2}};
        // The second part lies far from both faces, and the render must be refused there too.
        // Whether an edit is accepted may not depend on the region shown.
        for (const MVRECT& part : {MVRECT{}, {500, 250, 512, 256}}) {
            session.Edit(edits);
            const HostPicture output = session.desk.Output(kFull, part);
            EXPECT_EQ(hr, session.desk.Run(kFull, output, part));
            // The first face is fine and comes before the damaged one, yet nothing of it may have
            // reached the output.
            EXPECT_TRUE(output == session.desk.Output(kFull, part));
            EXPECT_EQ(1u, session.desk.Tasks(kFull).size()) << "the output waits for the next render";
        }
        EXPECT_THAT(session.FinalPoints(1).lEye[0], IsAt(0, 0));
        FeaturePoint point{190, 155};
        // The query looks at the outline only where thinning is asked for. Cases with eyes or bags
        // alone succeed and leave this point on the jaw in its place.
        EXPECT_EQ(edits.thinning.empty() ? S_OK : E_INVALIDARG,
                  QueryOriginal(session.desk.Engine(), edits, point));
        EXPECT_THAT(point, IsAt(190, 155));

        (edits.*pTask)[1].nAmount = 0;
        // With an amount of 0 the damaged face is not used, and the same edits render without an
        // error.
        session.Render(edits);
    }
}

TEST(Faces, OddOnesTurnNothingBlack) {
    const auto skin = [](int32_t, int32_t) { return Colour{30000, 20000, 15000}; };
    // Every pixel has the same colour, so any warp or blend that reads real pixels returns the
    // same picture. A read from outside would show as another colour.
    const HostPicture even = Painted(skin), tiny = Painted(skin, 16);
    FaceFeaturePoints flat = PortraitFace(1);
    for (FeaturePoint& point : flat.lEye) point.y = 100;
    // The faces lie across the left and the lower border and wholly outside, one has an eye
    // without height, and the last group uses extreme identifiers.
    const std::vector<FaceFeaturePoints> kGroups[] = {
        {PortraitFace(1, {-225, 0})},
        {PortraitFace(1, {0, 404})},
        {PortraitFace(1, {900, -900})},
        {flat},
        {PortraitFace(-1), PortraitFace(0, {90, 0}), PortraitFace(INT32_MAX, {0, 200})},
    };
    for (const auto& faces : kGroups) {
        Edits edits{.faces = faces};
        for (const auto& face : faces) edits.eyes.push_back({100, face.nFaceID});
        edits.thinning = edits.bags = edits.eyes;
        Session session(even, tiny);
        session.desk.Choose(kAllCaches);
        EXPECT_TRUE(Same(even, session.Render(edits)));
        EXPECT_TRUE(Same(tiny, session.Render(edits, {}, kHalf)));
    }

    // Below the right eye only the patch is not black, so there is no skin to measure.
    const HostPicture patch = Painted([](int32_t, int32_t y) { return Colour{y == 109 ? 9000 : 0, 0, 0}; });
    // Columns below 225 are excepted, so only the side of the right eye is checked.
    EXPECT_EQ(MVRECT(), Changed(patch, Rendered(patch, {.bags = {{100, 1}}}), {{0, 0, 225, 512}}));
}

TEST(Faces, WildNumbersEndSoon) {
    std::vector<Edits> cases;
    const Edits small{.faces = {PortraitFace(1, {}, {0.25, 0.25}), PortraitFace(2, {90, 0}, {0.25, 0.25})}};
    for (const auto pTask : {&Edits::eyes, &Edits::thinning, &Edits::bags}) {
        Edits edits = small;
        // The 100 comes last on purpose: the edits keep it, and the wild points below are then
        // tried with an ordinary amount.
        for (const int32_t nAmount : {INT32_MIN, INT32_MAX, 100}) {
            edits.*pTask = {{nAmount, 1}, {nAmount, 2}};
            cases.push_back(edits);
        }
        FaceFeaturePoints& face = edits.faces[0];
        for (const auto group : std::initializer_list<std::span<FeaturePoint>>{
                 face.lEye, face.rEye, face.nose, std::span(face.mouth, 6), face.faceOutline}) {
            // Each coordinate is made wild by itself and then put back, so every case has exactly
            // one number out of range.
            for (FeaturePoint& point : group) {
                for (double* pNumber : {&point.x, &point.y}) {
                    const double usual = *pNumber;
                    for (const double wild : {1e300, -1e300, 1e18}) {
                        *pNumber = wild;
                        cases.push_back(edits);
                    }
                    *pNumber = usual;
                }
            }
        }
    }
    Session session(Noise(128, 64));
    session.desk.Choose(kAllCaches);
    // The dabs lie on the jaw and on the right eye of the first face at a quarter of its size, as
    // (190, 155) becomes about (47, 38) and (247, 104) about (62, 26). The mask thus has to follow
    // the wild warps too.
    session.Paint({{.nX = 47, .nY = 38, .nOuterRadius = 3, .nFlow = 100},
                   {.nX = 62, .nY = 26, .nOuterRadius = 3, .nFlow = 100}});
    const HostPicture output = session.desk.Output(kFull);
    for (size_t i = 0; i < cases.size(); ++i) {
        cases[i].others = {TASK_TONE_MASK};
        session.Edit(cases[i]);
        const std::clock_t start = std::clock();
        // Wild numbers may be refused or rendered, but no other result is accepted.
        EXPECT_THAT(session.desk.Run(kFull, output), ::testing::AnyOf(S_OK, PIXORA_E_FACE_GEOMETRY)) << i;
        FeaturePoint point{47, 38};
        EXPECT_THAT(QueryOriginal(session.desk.Engine(), cases[i], point),
                    ::testing::AnyOf(S_OK, E_INVALIDARG))
            << i;
        // The limit of one second covers the render and the query together. A loop whose length
        // followed the wild numbers would run far beyond it.
        EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC) << i;
    }
}

}  // namespace
}  // namespace pixora::host
