// Warps as a host sees them. Most pictures are ramps, whose pixels tell where they were read.
#include <gmock/gmock.h>

#include <ctime>
#include <thread>

#include "face_tools.h"
#include "pictures_testing.h"
#include "warps_testing.h"

namespace pixora::host {
namespace {

// At slope 100 red is 100 times the column and green 100 times the row, so a red of 18271 was read
// at column 182.71.
HostPicture Ramp(int32_t width = 400, int32_t height = 300, int32_t slope = 100) {
    return RampPicture(width, height, slope);
}

// An engine with a picture in the working space, and a second buffer of it.
struct Table {
    explicit Table(const HostPicture& picture = Ramp()) : Table(picture, picture) {}
    Table(const HostPicture& picture, const HostPicture& smaller) : full(picture), small(smaller) {}

    HostPicture Render(const MVRECT& part = {}) { return desk.Render(kFull, part); }
    // Sets the same pixels again under the same number, with another scale. Earlier strokes do not
    // survive this, and callers push their tasks again afterwards.
    void SetScale(float fScale) {
        const BufferData pixels = SourceOf(full).shown;
        engine.ReleaseImage(id);
        Check(engine.SetImage(id, &pixels, fScale));
        Check(engine.RegisterImageRatio(id, kFull, 1, &pixels));
    }
    void Send(const WarpPoints& points) { EXPECT_EQ(S_OK, SendPoints(e, points)); }
    void Mesh(int32_t eMode, const std::vector<MeshPoint>& points, int32_t nMeshID = 1) {
        EXPECT_EQ(S_OK, EditMesh(e, eMode, points, nMeshID));
    }
    void Show(int32_t nMaskID) {
        e.task.showMaskSetting = {{MASK_TYPE_WARP, nMaskID}, {65535, 65535, 65535}};
        e.Push(TASK_SHOW_MASK);
    }
    void ClearStrokes(const LiquifyPointSetting& point) {
        EXPECT_EQ(S_OK, engine.Image_ClearEffectInfo(id, kFull, MASK_TYPE_WARP, &point));
    }
    // The query replaces the offered 5 by 5 with the mesh's true size, and the list is cut to it.
    // A 3 by 3 mesh gives 9 points, row after row, with the centre at index 4. An empty list means
    // that the query was refused, as after a stroke has closed the mesh.
    std::vector<MeshPoint> Points(int32_t nMeshID = 1) {
        std::vector<MeshPoint> points(25);
        MeshTableInfo table{nMeshID, 5, 5, 0, points.data()};
        if (engine.Mesh_QueryMeshTable(id, &table) != S_OK) return {};
        points.resize(table.nRows * table.nColumns);
        return points;
    }

    // The pictures must come first: the desk is built from them, and the members below are taken
    // from the desk.
    const HostPicture full, small;
    Desk desk{SourceOf(full), SourceOf(small), Variants().front()};
    Editor& e = desk[kFull];
    IPixora2& engine = desk.Engine();
    const int32_t id = e.ImageID();
};

::testing::AssertionResult Reads(const HostPicture& picture, int32_t x, int32_t y, int32_t red,
                                 int32_t green) {
    // Index 2 holds red and index 1 green. At slope 100 the tolerance of 2 is a fiftieth of a
    // pixel.
    const uint16_t* pixel = PixelOf(picture, x, y);
    if (std::abs(pixel[2] - red) <= 2 && std::abs(pixel[1] - green) <= 2)
        return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure() << pixel[2] << ", " << pixel[1];
}

const WarpPoints kPush = Along(LIQUIFY_PUSH, 60, 80, {{170, 150}, {230, 160}});
const WarpPoints kProtect = Along(LIQUIFY_PROTECT, 20, 100, {{240, 160}});
// (200, 150) is the middle of a grid with three lines each way over 400 by 300. It goes 40 columns
// right and 20 rows up.
constexpr MeshPoint kCentreMoved{200, 150, 240, 130};

// Each call uses a fresh table, so only the given records, in their order, shape the result. A
// protection number of -1 names none.
HostPicture Liquified(const std::vector<WarpPoints>& records, int32_t nProtectID = 1,
                      const HostPicture& picture = Ramp()) {
    Table t(picture);
    for (const WarpPoints& points : records) t.Send(points);
    PushLiquify(t.e, 1, nProtectID);
    return t.Render();
}

HostPicture Bent() {
    Table t;
    t.Mesh(MESH_GRID_MOVE, {kCentreMoved});
    PushMeshWarp(t.e);
    return t.Render();
}

class Warps : public ::testing::Test {
    const testing::SwitchesRestored m_restored;
};

// ---- Strokes ----

TEST_F(Warps, PushAndRestore) {
    // At the end of the stroke the pixel comes from (182.71, 152.07): it has travelled 47.3 of 60
    // columns, close to the strength of 80. Column 290 is the stroke's end plus the radius, and
    // from there on nothing may change.
    const HostPicture pushed = Liquified({kPush});
    EXPECT_TRUE(Reads(pushed, 230, 160, 18271, 15207));
    EXPECT_TRUE(Reads(pushed, 200, 130, 17429, 12577));
    EXPECT_TRUE(Reads(pushed, 260, 180, 24913, 17815));
    EXPECT_TRUE(Same(CutOut(pushed, {290, 0, 400, 300}), CutOut(Ramp(), {290, 0, 400, 300})));

    // Two points in one place let the brush act without moving. It halves the shift: the pixel now
    // comes from column 206.30, so it is off by 23.7 columns instead of 47.3.
    const WarpPoints restore = Along(LIQUIFY_RESTORE, 60, 100, {{230, 160}, {230, 160}});
    EXPECT_TRUE(Reads(Liquified({kPush, restore}), 230, 160, 20630, 15603));

    // The border is fixed: column 0 still reads its own row 120, while six columns further in the
    // pixel comes from row 112.03.
    const HostPicture atBorder = Liquified({Along(LIQUIFY_PUSH, 60, 80, {{10, 100}, {10, 120}})});
    EXPECT_TRUE(Reads(atBorder, 0, 120, 0, 12000));
    EXPECT_TRUE(Reads(atBorder, 6, 120, 600, 11203));
}

TEST_F(Warps, OtherModes) {
    // Mode, starting column, and the red and green expected 20 columns and 15 rows from the
    // brush's centre. The first case reads at (218.28, 163.78), nearer the centre, so the picture
    // swells; the second reads further out, so it shrinks. The mirrored modes treat the axes in
    // opposite ways: 8.4 columns further out and 6.3 rows further in, or the reverse. In the last
    // case the brush arrives from ten columns away and has about a sixth of the first effect.
    const int32_t kCases[][4] = {{LIQUIFY_RADIAL_1, 200, 21828, 16378},
                                 {LIQUIFY_RADIAL_2, 200, 22172, 16622},
                                 {LIQUIFY_MIRRORED_1, 200, 22839, 15873},
                                 {LIQUIFY_MIRRORED_2, 200, 21161, 17127},
                                 {LIQUIFY_RADIAL_1, 190, 21970, 16479}};
    for (const auto& [mode, fromX, red, green] : kCases) {
        EXPECT_TRUE(
            Reads(Liquified({Along(mode, 80, 100, {{fromX, 150}, {200, 150}})}), 220, 165, red, green))
            << mode;
    }
}

TEST_F(Warps, NoLineIsDrawnFromAPointThatDoesNotCount) {
    // The first point claims to continue a stroke, but the point sent before it belongs to mask 2.
    // Were that one used as a start, the push would begin at (20, 20).
    WarpPoints goesOn = kPush;
    goesOn[0].bStrokeStart = false;
    EXPECT_TRUE(Same(Liquified({Along(LIQUIFY_PUSH, 60, 80, {{20, 20}}, 2), goesOn}), Liquified({kPush})));
}

TEST_F(Warps, ProtectionHoldsLaterStrokesBack) {
    // (230, 160) is 10 columns from the middle of the protected spot and does not move. (222, 160)
    // is 18 away, on the soft rim, and still moves by 37.4 columns. Protection changes nothing if
    // it comes after the push or if the task does not name it.
    const HostPicture held = Liquified({kProtect, kPush});
    EXPECT_TRUE(Reads(held, 230, 160, 23000, 16000));
    EXPECT_TRUE(Reads(held, 222, 160, 18460, 15381));
    EXPECT_TRUE(Same(Liquified({kPush, kProtect}), Liquified({kPush})));
    EXPECT_TRUE(Same(Liquified({kProtect, kPush}, -1), Liquified({kPush})));
}

TEST_F(Warps, MaskShowsProtection) {
    // Slope 0 gives a black picture, so blue holds the overlay alone. A full mask shows as half of
    // 65535, which maskAt turns back into 4095.
    Table t(Ramp(400, 300, 0));
    t.desk.Choose({.imageCache = true, .dataCache = true});
    t.Show(1);
    // The overlay is white at half the mask's strength.
    const auto maskAt = [&](int32_t x) {
        return std::lround(PixelOf(t.Render(), x, 160)[0] * 2 * 4095.0 / 65535);
    };
    EXPECT_EQ(0, maskAt(240));
    t.Send(kProtect);
    for (const auto& [distance, value] : {std::pair{15, 4095}, {17, 3295}, {19, 1245}, {20, 0}}) {
        EXPECT_EQ(value, maskAt(240 + distance));
    }
    t.Send(kProtect);
    // A second dab covers its share of what the first left open. At 17 pixels 4095 - 3295 = 800
    // were open; 800 * 800 / 4095 is 156, and 4095 - 156 gives 3939.
    EXPECT_EQ(3939, maskAt(257));

    // Column 80 is 60 away from both points and the radius is 20, so only the line between them
    // can reach it.
    t.Send(Along(LIQUIFY_PROTECT, 20, 100, {{20, 160}, {140, 160}}));
    EXPECT_EQ(4095, maskAt(80)) << "the gap is filled";
    WarpPoints eraser = Along(LIQUIFY_PROTECT, 10, 100, {{80, 160}});
    eraser[0].bErase = true;
    t.Send(eraser);
    EXPECT_EQ(0, maskAt(80));

    t.Mesh(MESH_GRID_MOVE, {kCentreMoved});
    EXPECT_EQ(0, maskAt(240)) << "a moved mesh ends the entry";
    // Clearing the mesh brings the strokes before it back into view, with their protection as it
    // was.
    MeshMaskClearInfo clearMesh;
    clearMesh.nMaskID = 1;
    EXPECT_EQ(S_OK, t.engine.Image_ClearEffectInfo(t.id, kFull, &clearMesh));
    EXPECT_EQ(4095, maskAt(240));
    LiquifyMaskClearInfo clearStrokes;
    clearStrokes.pLiquifyPointSetting = kProtect.data();
    EXPECT_EQ(S_OK, t.engine.Image_ClearEffectInfo(t.id, kFull, &clearStrokes));
    EXPECT_EQ(0, maskAt(240));
}

TEST_F(Warps, EachTaskGetsItsOwnMask) {
    Table t;
    t.Send(kProtect);
    // Mask 2, around (100, 100), darkens; mask 1, around (240, 160), is only shown. So the overlay
    // must leave the left 200 columns alone, and the exposure must not touch (240, 160).
    t.Send(Along(LIQUIFY_PROTECT, 20, 100, {{100, 100}}, 2));
    AddMask(t.e.task.toneMaskSetting, {MASK_TYPE_WARP, 2}, {.dExposure = -1});
    t.e.Push(TASK_TONE_MASK);
    const HostPicture exposed = t.Render();
    t.Show(1);
    const HostPicture both = t.Render();
    EXPECT_LT(PixelOf(exposed, 100, 100)[2], 8000);
    EXPECT_TRUE(Same(CutOut(both, {0, 0, 200, 300}), CutOut(exposed, {0, 0, 200, 300})));
    EXPECT_TRUE(Reads(both, 240, 160, (24000 + 65535) / 2, (16000 + 65535) / 2));
}

// ---- Meshes ----

TEST_F(Warps, MeshBends) {
    const HostPicture bent = Bent();
    EXPECT_TRUE(Reads(bent, 240, 130, 20000, 15000));
    EXPECT_TRUE(Reads(bent, 120, 70, 10583, 7633));
    EXPECT_TRUE(Reads(bent, 320, 220, 30950, 22605));
    EXPECT_LT(PixelOf(bent, 399, 130)[1], 14000) << "the last column is bent too";
}

TEST_F(Warps, LieInTheOrderOfTheirRecords) {
    // The order of sending decides, not that of pushing. With the stroke sent first the mesh lies
    // on top: it leads from (240, 130) to (200, 150), and the push leads on from there to (163.35,
    // 143.93).
    for (const bool bMeshSentFirst : {false, true}) {
        for (const bool bMeshPushedFirst : {false, true}) {
            Table t;
            if (!bMeshSentFirst) t.Send(kPush);
            t.Mesh(MESH_GRID_MOVE, {kCentreMoved});
            if (bMeshSentFirst) t.Send(kPush);
            if (!bMeshPushedFirst) PushLiquify(t.e);
            PushMeshWarp(t.e);
            PushLiquify(t.e);
            EXPECT_TRUE(bMeshSentFirst ? Reads(t.Render(), 240, 130, 18121, 14524)
                                       : Reads(t.Render(), 240, 130, 16335, 14393));
        }
    }
}

TEST_F(Warps, NeutralOnesLeaveEveryBit) {
    // Noise betrays even a slight resampling.
    Table t(Noise(401, 301));
    PushLiquify(t.e);
    PushMeshWarp(t.e);
    EXPECT_TRUE(Same(t.full, t.Render()));
    t.Mesh(MESH_GRID_MOVE, {});
    EXPECT_TRUE(Same(t.full, t.Render()));
    t.Send(Along(LIQUIFY_PUSH, 60, 0, {{170, 150}, {430, 160}}));
    EXPECT_TRUE(Same(t.full, t.Render()));
    t.Mesh(MESH_GRID_MOVE, {{0, 0, 9, 9}, {0, 0, -9, -9}});
    EXPECT_TRUE(Same(t.full, t.Render())) << "moved back, and limited to the picture";
}

TEST_F(Warps, DraggedPointsStayWhereTheMeshDoesNotFold) {
    Table t;
    t.Mesh(MESH_GRID_MOVE, {});
    const auto valid = [&](MeshPoint point, int32_t nRadius = 10) {
        EXPECT_EQ(S_OK, t.engine.Mesh_QueryValidMeshPoint(t.id, 1, nRadius, &point));
        return std::pair(point.nDstX, point.nDstY);
    };
    // A point moves along the line to its goal until the radius stops it. With the last column at
    // 399 and a radius of 10, that is column 389. On the way to (300, -90), row 10 is reached
    // after 140 of 240 rows, which gives column 200 + 58. The corner stays, and border points
    // slide along their border: (200, 0) ends at (389, 0).
    const std::pair<MeshPoint, std::pair<int32_t, int32_t>> kCases[] = {
        {kCentreMoved, {240, 130}},         {{200, 150, 500, 150}, {389, 150}},
        {{200, 150, 300, -90}, {258, 10}},  {{200, 150, -50, 400}, {62, 288}},
        {{399, 299, 300, 200}, {399, 299}}, {{200, 0, 500, 40}, {389, 0}},
        {{0, 150, 30, -5}, {0, 10}}};
    for (const auto& [point, expected] : kCases) EXPECT_EQ(expected, valid(point));

    // The neighbour now stands at column 300, so a radius of 10 leaves room up to 290. If a radius
    // leaves no room, the point stays where it was last dragged, not at its source.
    t.Mesh(MESH_GRID_MOVE, {kCentreMoved, {399, 150, 300, 150}});
    EXPECT_LE(valid({200, 150, 500, 150}).first, 290) << "a neighbour has come nearer";
    for (const int32_t nRadius : {150, INT32_MAX})
        EXPECT_EQ(std::pair(240, 130), valid({200, 150, 7, 7}, nRadius));
}

TEST_F(Warps, FreeMeshGrowsAndShrinks) {
    Table t;
    PushMeshWarp(t.e);
    PushLiquify(t.e);
    // The first click adds a row and a column, which makes 3 by 3. The second lies on the same row
    // and adds only a column.
    t.Mesh(MESH_FREE_ADD, {{0, 0, 200, 150}, {0, 0, 300, 150}});
    EXPECT_EQ(12u, t.Points().size()) << "the second finds its row";
    t.Mesh(MESH_FREE_DELETE, {{300, 150, 300, 150}});
    // Deleting took away the point's row as well as its column, so the centre has to be added
    // again.
    t.Mesh(MESH_FREE_ADD, {{0, 0, 200, 150}});
    t.Mesh(MESH_FREE_MOVE, {kCentreMoved});
    const HostPicture bent = Bent();
    EXPECT_TRUE(Same(bent, t.Render()));

    // The answer starts at -1, so a call that leaves it unset is noticed. (243, 133) is refused
    // because it is about 4 pixels from the moved centre, within the radius of 10.
    const auto mayAdd = [&](int32_t x, int32_t y) {
        const MeshPoint click{0, 0, x, y};
        int32_t bIsEnable = -1;
        EXPECT_EQ(S_OK, t.engine.Mesh_IsEnableAddMeshPoint(t.id, 1, &click, 10, &bIsEnable));
        return bIsEnable;
    };
    EXPECT_EQ((std::array{1, 1, 0, 0}),
              (std::array{mayAdd(100, 60), mayAdd(240, 200), mayAdd(243, 133), mayAdd(399, 299)}));

    // In the second round a stroke closes the mesh. Once that stroke is cleared, the mesh is open
    // again as it was.
    for (const bool bStroke : {false, true}) {
        t.Mesh(MESH_FREE_ADD, {{0, 0, 100, 60}});
        if (bStroke) {
            t.Send(kPush);
            EXPECT_TRUE(t.Points().empty()) << "the stroke has closed it";
            t.ClearStrokes(kPush[0]);
        }
        // The click makes 4 by 4 points, and index 5 is row 1, column 1. Its destination is the
        // click itself, and its source, (90, 64), is the place that the bent mesh shows there. Row
        // 1 and column 1 share these sources.
        const std::vector<MeshPoint> points = t.Points();
        ASSERT_EQ(16u, points.size());
        EXPECT_EQ((MeshPoint{90, 64, 100, 60}), points[5]);
        EXPECT_EQ((MeshPoint{90, 150, 108, 139}), points[9]);
        EXPECT_EQ((MeshPoint{200, 64, 221, 55}), points[6]);
        t.Mesh(MESH_FREE_DELETE, {points[5]});
        EXPECT_TRUE(Same(bent, t.Render()));
    }
}

// What bends a wide picture bends a tall one, with across and down swapped.
TEST_F(Warps, TallPicturesBendAsWideOnesDo) {
    const auto warped = [](bool bTall) {
        Table t(bTall ? Ramp(300, 400) : Ramp());
        WarpPoints push = Along(LIQUIFY_PUSH, 60, 80, {{310, 150}, {370, 160}});
        MeshPoint point{300, 150, 320, 130};
        if (bTall) {
            for (LiquifyPointSetting& p : push) std::swap(p.nX, p.nY);
            point = {point.nSrcY, point.nSrcX, point.nDstY, point.nDstX};
        }
        t.Send(push);
        for (const int32_t nLines : {3, 5}) {  // another number begins another grid
            MeshDataInfo mesh;
            mesh.meshData = {.nWarpMaskID = 1,
                             .nRows = bTall ? nLines : 3,
                             .nColumns = bTall ? 3 : nLines,
                             .nPointCount = nLines == 5,
                             .pMeshPoints = &point};
            EXPECT_EQ(S_OK, t.engine.Image_AddEffectInfo(t.id, kFull, &mesh));
        }
        PushLiquify(t.e);
        PushMeshWarp(t.e);
        return t.Render();
    };
    const HostPicture wide = warped(false), tall = warped(true);
    int32_t worst = 0;
    for (int32_t y = 0; y < 300; ++y) {
        for (int32_t x = 0; x < 400; ++x) {
            // Red in the wide picture counts what green counts in the tall one, so the channels
            // are compared crosswise.
            const uint16_t *const a = PixelOf(wide, x, y), *const b = PixelOf(tall, y, x);
            worst = std::max({worst, std::abs(a[2] - b[1]), std::abs(a[1] - b[2])});
        }
    }
    EXPECT_LE(worst, 10) << "of 100 for each pixel of way";
}

TEST_F(Warps, AnOpenMeshIsOneEntry) {
    Table t;
    PushMeshWarp(t.e);
    t.Mesh(MESH_GRID_MOVE, {{200, 150, 100, 100}});
    t.Mesh(MESH_GRID_MOVE, {{200, 150, 180, 180}}, 2);
    // The centre is still named by its source, though it was dragged to (100, 100) before. The new
    // destination replaces the old one, and mesh 2, sent in between, does not close mesh 1.
    t.Mesh(MESH_GRID_MOVE, {kCentreMoved});
    EXPECT_TRUE(Same(Bent(), t.Render()));

    // A reset keeps the picture bent, starts a regular grid on top and ignores the point sent
    // along. After the next record (240, 130) shows what the bent picture has at (200, 150).
    t.Mesh(MESH_GRID_RESET, {kCentreMoved});
    EXPECT_EQ((MeshPoint{200, 150, 200, 150}), t.Points().at(4));
    EXPECT_TRUE(Same(Bent(), t.Render()));
    t.Mesh(MESH_GRID_MOVE, {{200, 150, 10, 10}, {200, 150, 240, 130}});
    EXPECT_TRUE(Reads(t.Render(), 240, 130, PixelOf(Bent(), 200, 150)[2], PixelOf(Bent(), 200, 150)[1]))
        << "on top";
}

// ---- Sizes ----

TEST_F(Warps, OneFieldServesAllBuffers) {
    // The smaller buffer has a quarter of the width and four times the slope, so both have the
    // same colour at the same place. One stroke, in the coordinates of the large one, must warp
    // them alike.
    Table t(Ramp(2048, 1536, 30), Ramp(512, 384, 120));
    t.Send(Along(LIQUIFY_PUSH, 300, 80, {{850, 750}, {1150, 800}}));
    for (const Size size : {kFull, kHalf}) PushLiquify(t.desk[size]);
    EXPECT_TRUE(Reads(t.Render({1000, 650, 1001, 651}), 0, 0, 26162, 18862));
    EXPECT_TRUE(Reads(t.desk.Render(kHalf), 250, 162, 26166, 18807));
}

TEST_F(Warps, FollowTheScaleOfTheHost) {
    Table t;
    const auto setScale = [&](float fScale) {
        t.SetScale(fScale);
        PushLiquify(t.e);
        PushMeshWarp(t.e);
    };
    setScale(2);
    // At scale 2 the coordinates count double: radius 120 and (340, 300) stand for 60 and (170,
    // 150), which is kPush.
    t.Send(Along(LIQUIFY_PUSH, 120, 80, {{340, 300}, {460, 320}}));
    EXPECT_TRUE(Same(Liquified({kPush}), t.Render()));
    for (const float fScale : {2.0f, 0.5f}) {
        setScale(fScale);
        const auto at = [&](int32_t value) { return static_cast<int32_t>(value * fScale); };
        t.Mesh(MESH_GRID_MOVE, {{at(200), at(150), at(240), at(130)}});
        EXPECT_TRUE(Same(Bent(), t.Render())) << fScale;
    }
    setScale(3000);
    EXPECT_EQ(E_INVALIDARG, EditMesh(t.e, MESH_GRID_MOVE, {}));
}

TEST_F(Warps, ThinPictures) {
    for (const auto& [width, height] : {std::pair{1, 1}, {1, 50}, {8000, 5}}) {
        Table t(Noise(width, height));
        t.Send(Along(LIQUIFY_PROTECT, 3, 100, {{0, 0}, {9, 9}}));
        t.Send(Along(LIQUIFY_PUSH, 900, 80, {{0, 0}, {width, height}}));
        t.Mesh(MESH_GRID_MOVE, {});
        // The source is asked of the engine, because a point must be named exactly and the middle
        // of a thin picture depends on rounding.
        MeshPoint centre = t.Points().at(4);
        centre.nDstX = centre.nSrcX / 2;
        centre.nDstY = centre.nSrcY / 2;
        t.Mesh(MESH_GRID_MOVE, {centre});
        EXPECT_EQ(S_OK, t.engine.Mesh_QueryValidMeshPoint(t.id, 1, 0, &centre));
        PushLiquify(t.e);
        PushMeshWarp(t.e);
        const HostPicture whole = t.Render();
        EXPECT_EQ(width == 1, whole == t.full) << "a single column is all border";
        const MVRECT part{width / 2, height / 2, width, height};
        EXPECT_TRUE(Same(CutOut(whole, part), t.Render(part)));
    }
}

// ---- Among others ----

// It folds, and parts of the result read from far away.
void Crumple(Table& t) {
    t.Send(Along(LIQUIFY_PROTECT, 25, 100, {{-30, 90}, {250, 200}}));
    t.Send(Along(LIQUIFY_PUSH, 120, 100, {{20, 20}, {390, 280}}));
    // With four lines each way the inner columns are 133 and 267. The two inner points change
    // sides, which makes the mesh fold, and a corner is pulled inwards.
    EXPECT_EQ(S_OK, EditMesh(t.e, MESH_GRID_MOVE, {{133, 100, 390, 250}, {267, 200, 20, 10}, {0, 0, 50, 40}},
                             1, 4));
    t.Send(Along(LIQUIFY_PROTECT, 33, 100, {{-40, -20}, {170, 310}}));
    PushLiquify(t.e);
    PushMeshWarp(t.e);
}

TEST_F(Warps, AFoldedMeshAndAMaskAreTheSameInEveryWay) {
    const auto crumpled = [](const Way& way, const MVRECT& part) {
        Table t(Noise(400, 300));
        t.desk.Choose(way);
        Crumple(t);
        t.Show(1);
        return t.Render(part);
    };
    // The default way and the whole picture set the standard. Each instruction set must match it
    // with eight workers, for the whole, a part, a single pixel and a strip of the last row.
    const HostPicture whole = crumpled({}, {});
    for (const InstructionSet set : testing::AvailableInstructionSets()) {
        const Way way{.workers = 8, .blocks = 8, .sideBySide = true, .instructions = set};
        for (const MVRECT& part : {MVRECT{}, {131, 77, 398, 150}, {333, 211, 334, 212}, {1, 299, 400, 300}}) {
            EXPECT_TRUE(Same(CutOut(whole, part), crumpled(way, part))) << way << ", " << Text(part);
        }
    }
}

TEST_F(Warps, MoveWhatLiesInFront) {
    const Editor::Tool kInFront[] = {
        [](Editor& e) {
            e.task.noiseSetting = {.nLAmount = 50, .nCAmount = 50};
            e.Push(TASK_NOISE);
        },
        [](Editor& e) {
            const std::vector faces{FindFace(e, 1)};
            e.Send(PointsRecord(faces));
            PushFaces(e, TASK_EYE_ENLARGE, {{.nAmount = 100, .nFaceID = 1}});
        },
    };
    for (const Editor::Tool tool : kInFront) {
        Table t(testing::WorkingPhoto(400, 300, 20000, 3));
        t.e.Apply(tool);
        // This table starts from the tool's finished result, so its warps work on plain pixels.
        // Doing both in one run must give the same. The check below ensures that the tool changed
        // something, or the comparison would prove little.
        Table twoSteps(t.Render());
        ASSERT_FALSE(twoSteps.full == t.full);
        Crumple(t);
        Crumple(twoSteps);
        // The small part contains (390, 250), to which the mesh brings (133, 100). So the tool in
        // front must have worked far outside the part asked for.
        for (const MVRECT& part : {MVRECT{}, {370, 240, 391, 261}}) {
            EXPECT_TRUE(Same(twoSteps.Render(part), t.Render(part))) << Text(part);
        }
    }
}

TEST_F(Warps, LeaveASpotThatTheyDoNotTouch) {
    Table t(Noise(400, 300));
    t.e.task.spotSetting = {.nSrcX = 200,
                            .nSrcY = 150,
                            .nDstX = 50,
                            .nDstY = 50,
                            .nRadius = 20,
                            .nStyle = 1,
                            .nOpacity = 100,
                            .nFeather = 8};
    t.e.Push(TASK_SPOT_REMOVE);
    const MVRECT spot{10, 10, 90, 90}, stroke{150, 100, 250, 200};
    // Healed before there is a stroke. It must look the same afterwards, since the spot takes its
    // source as it was before the push.
    const HostPicture healed = t.Render(spot);
    ASSERT_FALSE(healed == CutOut(t.full, spot));

    // The stroke runs through the spot's source.
    t.Send(kPush);
    PushLiquify(t.e);
    const HostPicture both = t.Render();
    EXPECT_TRUE(Same(healed, CutOut(both, spot)));
    EXPECT_TRUE(Same(CutOut(Liquified({kPush}, 1, t.full), stroke), CutOut(both, stroke)));
}

// ---- Histories ----

using Step = std::function<void(Table&)>;

// All random numbers are drawn here and captured by value, so a Step repeats exactly on another
// table. Of 40 kinds, 24 are strokes, 3 clear strokes, 2 clear a mesh, 1 clears all and 10 edit
// meshes.
Step RandomRecord(std::minstd_rand& random, int32_t width, int32_t height) {
    const auto below = [&](int32_t end) { return static_cast<int32_t>(random() % end); };
    const int32_t nID = 1 + below(2), x = below(width), y = below(height), kind = below(40);
    LiquifyPointSetting point{nID, x, y, 5 + below(30), below(101), 0, below(4) == 0, below(4) == 0};
    point.nMode = below(4) == 0 ? LIQUIFY_PROTECT : below(7);
    if (kind < 24) return [=](Table& t) { t.Send({point}); };
    if (kind < 27) return [=](Table& t) { t.ClearStrokes(point); };
    if (kind < 29)
        return [=](Table& t) { Check(t.engine.Image_ClearEffectInfo(t.id, kHalf, MASK_TYPE_MESH, &nID)); };
    if (kind < 30) return [=](Table& t) { Check(t.engine.Image_ClearAllEffectInfo(t.id, kHalf)); };

    // Mesh 1 is a grid and mesh 2 is free. Some of these are refused.
    constexpr MeshMode kModes[2][4] = {{MESH_GRID_MOVE, MESH_GRID_MOVE, MESH_GRID_MOVE, MESH_GRID_RESET},
                                       {MESH_FREE_ADD, MESH_FREE_MOVE, MESH_FREE_MOVE, MESH_FREE_DELETE}};
    const MeshMode mode = kModes[nID - 1][below(4)];
    return [=](Table& t) {
        // A free mesh needs an inner point before one can be moved or deleted, so the middle is
        // added if the mesh is missing or closed. Results go unchecked, as a refusal is part of
        // the history too.
        if (nID == 2 && t.Points(nID).size() < 9)
            EditMesh(t.e, MESH_FREE_ADD, {{0, 0, width / 2, height / 2}}, nID);
        EditMesh(t.e, mode, {{width / 2, height / 2, x, y}}, nID);
    };
}

// Bits 0 and 1 name strokes, 2 and 3 meshes, 4 the protection, 5 a mask to show, and 6 the version.
void NameWarps(Editor& e, uint32_t bits) {
    e.Call(&IPixora2::Image_ClearTask);
    e.task.eEffectVersion = bits & 64 ? EFFECT_VERSION_8 : EFFECT_VERSION_5;
    // The numbers 1 and 2 serve as bit masks themselves. For example 21 is 1 + 4 + 16: stroke 1
    // with its protection and mesh 1, while mask 2 is shown.
    for (const int32_t nID : {1, 2}) {
        if (bits & nID) PushLiquify(e, nID, bits & 16 ? nID : -1);
        if (bits >> 2 & nID) PushMeshWarp(e, nID);
    }
    e.task.showMaskSetting = {{MASK_TYPE_WARP, bits & 32 ? 1 : 2}, {65535}};
    e.Push(TASK_SHOW_MASK);
}

// After each random step a long-lived table, with its caches and its interrupted runs, must give
// the same picture as a new one that replays all records.
TEST_F(Warps, AnyHistoryEndsInTheFreshPicture) {
    const HostPicture full = Noise(120, 90), small = Noise(60, 45);
    Table t(full, small);
    t.desk.Choose({.workers = 3, .blocks = 2, .imageCache = true, .dataCache = true, .fastMask = true});

    // Meanwhile another thread asks, and sends what is refused.
    std::jthread other([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            MeshPoint point{60, 45, 500, 3};
            t.engine.Mesh_QueryValidMeshPoint(t.id, 1, 3, &point);
            t.Points(2);
            // (7, 7) is no point of the mesh, so the whole record is refused, and its valid first
            // entry must leave no trace either.
            EXPECT_EQ(E_INVALIDARG, EditMesh(t.e, MESH_GRID_MOVE, {{60, 45, 1, 1}, {7, 7, 1, 1}}));
            std::this_thread::sleep_for(std::chrono::microseconds(300));
        }
    });
    std::minstd_rand random(7);
    std::vector<Step> records;
    uint32_t named[2] = {127, 127};
    for (int32_t step = 0; step < 300 && !HasFailure(); ++step) {
        SCOPED_TRACE(step);
        records.push_back(RandomRecord(random, 120, 90));
        records.back()(t);
        const Size size = random() % 3 ? kFull : kHalf;
        // Joining two draws with OR sets a bit about three times in four, so warps are named more
        // often than not.
        if (random() % 10 == 0) named[size] = (random() | random()) % 128;
        if (random() % 10 == 0) named[size] = named[1 - size];
        NameWarps(t.desk[size], named[size]);

        // Cancelled and failing runs write into this separate picture. The render after them is
        // the one compared.
        const HostPicture spoilt = t.desk.Output(size);
        t.desk[size].Start();
        if (random() % 8 == 0) {
            const std::jthread user([&] { t.desk[size].Call(&IPixora2::Image_CancelRunAllTask); });
            t.desk.Run(size, spoilt);
        } else if (random() % 6 == 0) {
            platform::FailPagesAfter(random() % 3);
            const HRESULT hr = t.desk.Run(size, spoilt);
            // Asked after the run, the call with -1 tells by its result which of the two outcomes
            // is right.
            EXPECT_EQ(platform::FailPagesAfter(-1) ? S_OK : E_OUTOFMEMORY, hr);
        }
        const HostPicture result = t.desk.Render(size);

        Table fresh(full, small);
        for (const Step& record : records) record(fresh);
        NameWarps(fresh.desk[size], named[size]);
        EXPECT_TRUE(Same(fresh.desk.Render(size), result));
    }
}

TEST_F(Warps, PointsMayComeWhileItRenders) {
    WarpPoints stroke;
    for (int32_t i = 0; i < 1200; ++i)
        stroke.push_back({1, i / 3, 150 + i % 40, 12, 30, 0, i == 0, 0, 0, i % 7});
    Table t, fresh;
    t.desk.Choose({.workers = 4, .blocks = 4, .sideBySide = true, .imageCache = true});
    for (Table* table : {&t, &fresh}) NameWarps(table->e, 127);
    std::atomic<bool> bDone = false;
    const std::jthread hand([&] {
        for (const LiquifyPointSetting& point : stroke) {
            t.Send({point});
            t.Points();
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
        // Set after the last point is sent, so the render after the loop must show the whole
        // stroke. Sent point by point, it must equal the same stroke sent as one record.
        bDone = true;
    });
    while (!bDone) t.Render();
    fresh.Send(stroke);
    EXPECT_TRUE(Same(fresh.Render(), t.Render()));
}

TEST_F(Warps, StrokesAroundAnUnnamedMeshCountOnce) {
    const WarpPoints second = Along(LIQUIFY_PUSH, 50, 60, {{200, 100}, {210, 170}});
    Table t;
    t.Send(kPush);
    t.Mesh(MESH_GRID_MOVE, {kCentreMoved});
    t.Send(second);
    PushLiquify(t.e);
    // The mesh is not named, so it must not bend anything. Repeated renders would reveal a stroke
    // that is added again each time.
    for (int32_t i = 0; i < 3; ++i) EXPECT_TRUE(Same(Liquified({kPush, second}), t.Render()));
}

// ---- Bad input ----

TEST_F(Warps, BadInputLeavesAllAsItWas) {
    Table t;
    t.Mesh(MESH_FREE_ADD, {{0, 0, 200, 150}});
    t.Mesh(MESH_FREE_MOVE, {kCentreMoved});
    PushMeshWarp(t.e);
    const std::vector<MeshPoint> before = t.Points();

    // The first names no point of the mesh, the second lies one column beyond the last, 399, and
    // the third names the existing centre.
    constexpr MeshPoint kStranger{5, 5, 9, 9}, kOutside{0, 0, 400, 10}, kValid{200, 150, 500, 9};
    MeshPoint stranger = kStranger, valid = kValid;
    std::vector<MeshPoint> room(9);
    int32_t answer = 7;
    LiquifyMaskInfo noPoints;
    noPoints.liquifyData.nCount = 1;
    MeshDataInfo noMeshPoints;
    noMeshPoints.meshData = {.eMeshMode = MESH_FREE_MOVE, .nPointCount = 1};
    const auto add = [&](const BaseMaskInfo& record) {
        return t.engine.Image_AddEffectInfo(t.id, kFull, &record);
    };
    const auto clear = [&](const BaseMaskClearInfo& record) {
        return t.engine.Image_ClearEffectInfo(t.id, kFull, &record);
    };
    const auto copy = [&](MeshTableInfo table, int32_t nImage = 1) {
        return t.engine.Mesh_QueryMeshTable(nImage, &table);
    };

    EXPECT_THAT((std::vector{add(noPoints), add(noMeshPoints), add(BaseMaskInfo(MASK_TYPE_WARP)),
                             add(BaseMaskInfo(MASK_TYPE_MESH)), clear(LiquifyMaskClearInfo()),
                             clear(MaskClearInfo(MASK_TYPE_WARP)), clear(MaskClearInfo(MASK_TYPE_MESH)),
                             t.engine.Image_ClearEffectInfo(t.id, kFull, MASK_TYPE_MESH, nullptr),
                             copy({1, 3, 3}), t.engine.Mesh_QueryMeshTable(t.id, nullptr),
                             t.engine.Mesh_QueryValidMeshPoint(t.id, 1, 10, nullptr),
                             t.engine.Mesh_IsEnableAddMeshPoint(t.id, 1, nullptr, 10, &answer),
                             t.engine.Mesh_IsEnableAddMeshPoint(t.id, 1, &kStranger, 10, nullptr)}),
                ::testing::Each(E_POINTER));
    // Here the pointers are present but a value is wrong: an unknown image or mode, a negative
    // radius, 1 or 4097 lines, a click too close to (240, 130), or too small a table, such as 4 by
    // 2 for a 3 by 3 mesh. One wrong point refuses its whole record.
    EXPECT_THAT((std::vector{
                    copy({1, 3, 3, 0, room.data()}, 9), t.engine.Mesh_QueryValidMeshPoint(9, 1, 10, &valid),
                    t.engine.Mesh_IsEnableAddMeshPoint(9, 1, &kStranger, 10, &answer), EditMesh(t.e, 16, {}),
                    EditMesh(t.e, MESH_FREE_ADD, {{0, 0, 100, 60}}, 1, 3, -1),
                    t.engine.Mesh_QueryValidMeshPoint(t.id, 1, -1, &valid),
                    t.engine.Mesh_IsEnableAddMeshPoint(t.id, 1, &kStranger, -1, &answer),
                    EditMesh(t.e, MESH_FREE_MOVE, {kValid, kStranger}),
                    EditMesh(t.e, MESH_GRID_MOVE, {kValid, kStranger}),
                    t.engine.Mesh_QueryValidMeshPoint(t.id, 1, 10, &stranger),
                    EditMesh(t.e, MESH_FREE_ADD, {{0, 0, 100, 60}, kOutside}),
                    EditMesh(t.e, MESH_FREE_ADD, {{0, 0, 100, -1}}),
                    t.engine.Mesh_IsEnableAddMeshPoint(t.id, 1, &kOutside, 10, &answer),
                    EditMesh(t.e, MESH_FREE_ADD, {{0, 0, 243, 133}}), EditMesh(t.e, MESH_GRID_MOVE, {}, 1, 1),
                    EditMesh(t.e, MESH_GRID_MOVE, {}, 1, 4097), copy({1, 1, 9, 0, room.data()}),
                    copy({1, 3, 4097, 0, room.data()}), copy({1, 4, 2, 0, room.data()})}),
                ::testing::Each(E_INVALIDARG));
    // The refused calls must not have written anything: the points keep their destinations, the
    // answer its 7 and the room its zeros. This check must precede the last query, which fills the
    // room although it is refused.
    EXPECT_EQ(std::tuple(kStranger, kValid, 7, std::vector<MeshPoint>(9)),
              std::tie(stranger, valid, answer, room));
    EXPECT_EQ(before, t.Points());
    EXPECT_TRUE(Same(Bent(), t.Render()));

    EXPECT_EQ(E_INVALIDARG, copy({8, 3, 3, 0, room.data()}));
    EXPECT_EQ((MeshPoint{200, 299, 200, 299}), room[7]) << "a regular grid in place of an unknown mesh";
}

TEST_F(Warps, ExtremeNumbersAreQuick) {
    using Point = LiquifyPointSetting;
    // Ten changes are tried one at a time: radius 0, an unknown mode, and position, radius and
    // strength at both ends of int32_t.
    std::vector<std::pair<int32_t Point::*, int32_t>> changes{{&Point::nRadius, 0}, {&Point::nMode, 99}};
    for (const int32_t value : {INT32_MIN, INT32_MAX}) {
        for (const auto field : {&Point::nX, &Point::nY, &Point::nRadius, &Point::nStrength})
            changes.emplace_back(field, value);
    }
    Table t(Noise(200, 150));
    t.desk.Choose({});
    NameWarps(t.e, 127);
    // Both renders together get one second. Clearing at the end gives the next round an empty
    // start.
    const auto expectQuick = [&] {
        const std::clock_t start = std::clock();
        const MVRECT part{70, 70, 73, 73};
        EXPECT_TRUE(Same(CutOut(t.Render(), part), t.Render(part)));
        EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
        Check(t.engine.Image_ClearAllEffectInfo(t.id, kFull));
    };
    for (const auto& [field, value] : changes) {
        for (const int32_t mode : {LIQUIFY_PUSH, LIQUIFY_MIRRORED_1, LIQUIFY_RESTORE, LIQUIFY_PROTECT}) {
            WarpPoints points = Along(mode, 20, 80, {{60, 60}, {80, 70}, {100, 90}});
            // The middle point gets the extreme value, so the line to it, the line from it and the
            // later stroke all have to cope.
            points[1].*field = value;
            t.Send(Along(LIQUIFY_PUSH, 40, 80, {{50, 50}, {90, 80}}));
            t.Send(points);
            t.Send(Along(LIQUIFY_PUSH, 40, 80, {{90, 50}, {50, 80}}));
            expectQuick();
        }
        t.Mesh(MESH_GRID_MOVE, {{100, 75, value, 20}, {100, 0, 20, value}});
        MeshPoint asked{100, 75, value, value};
        EXPECT_EQ(S_OK, t.engine.Mesh_QueryValidMeshPoint(t.id, 1, 1, &asked));
        expectQuick();
    }

    // At this scale a far point lies within the picture, a hundred million radii away.
    t.SetScale(1e9f);
    // INT32_MAX / 1e9 is column 2.1. The image was released for the new scale, so the warps are
    // named again.
    NameWarps(t.e, 127);
    for (const int32_t mode : {LIQUIFY_PUSH, LIQUIFY_PROTECT}) {
        t.Send(Along(mode, 20, 80, {{60, 60}, {INT32_MAX, 70}}));
        expectQuick();
    }
}

}  // namespace
}  // namespace pixora::host
