// Records that describe masks, face points and warps, and the records that remove them again.
//
// A mask is named by its kind and the identifier that the host gave it. Lengths and positions are pixels of
// the picture that was set with SetImage. Arrays belong to the host and need to live only until the call
// returns, except for the pixels of a raw mask.
//
// Under a lens correction, brushes, gradients and selections move with the picture; ellipses, raw and focus
// masks stay where they are.
#pragma once

#include <cstdint>

#include "pixora/image.h"

namespace pixora {

// What a mask or effect record describes. Where a task names a mask, the identifier of the tool that made it
// is accepted as well: TASK_BRUSH, TASK_GRADIENT and TASK_SELECTION.
enum MaskType : int32_t {
    MASK_TYPE_BRUSH = 22,
    MASK_TYPE_GRADIENT = 38,
    MASK_TYPE_SELECTION = 54,
    MASK_TYPE_RAW = 70,
    MASK_TYPE_WARP = 86,   // liquify strokes
    MASK_TYPE_MESH = 102,  // control points of a mesh warp
    MASK_TYPE_ELLIPSE = 118,
    MASK_TYPE_FEATURE_POINTS = 134,  // points of faces, not a mask
    MASK_TYPE_CIRCLE_FOCUS = 150,
    MASK_TYPE_LINEAR_FOCUS = 262,
};

// One point of a stroke. The first is a dab; from there dabs follow half an inner radius apart towards each
// next point. A point with a radius below 1 or a flow out of range leaves no mark.
struct BrushPointInfo {
    int32_t nMaskID = 0;
    int32_t nX = 0;
    int32_t nY = 0;
    int32_t nInnerRadius = 0;  // a hard brush has both alike, and is flat over three quarters of them
    int32_t nOuterRadius = 0;  // the larger, the softer; a dab fades out up to their difference beyond it
    int32_t nFlow = 0;         // strength, 0..100 percent
    uint8_t bColorAware = 0;   // paints only over colours like the one under the stroke
    uint8_t bErase = 0;        // takes mask away
    uint8_t bStrokeStart = 0;  // begins a new stroke
    uint8_t byReserved[29] = {};
};

struct BrushPointList {
    const BrushPointInfo* pPoints = nullptr;
    int32_t nCount = 0;
};

// How a brush mask starts, before its points.
struct BrushMaskInfo {
    int32_t nMaskID = 0;
    int32_t bInverse = 0;  // the mask starts full and strokes take it away
    int32_t nReserved = 0;
};

// Full on one side of a line, empty on the other, with a soft band between.
struct GradientInfo {
    int32_t nMaskID = 0;
    int32_t nCenterX = 0;
    int32_t nCenterY = 0;
    float fDistance = 0.0f;  // half the width of the band
    float fAngle = 0.0f;     // 0..360 degrees; 0 fades from left to right, 90 from top to bottom
};

// A horizontal run of selected pixels. Lists are sorted by row, then by column; {-1, -1, -1} ends one early.
struct MaskRun {
    int16_t x = 0;
    int16_t y = 0;
    int16_t length = 0;
};

// A mask made of the nRunCount runs at pRuns, as GetSelectionPath gives them (selection_tool.h).
struct SelectionMaskInfo {
    int32_t nMaskID = 0;
    int32_t nReserved = 0;
    int32_t nRunCount = 0;
    int32_t nFeather = 0;  // 0..100; 100 softens the edge over 5 percent of the longer side, mostly outside
    int32_t nExpand = 0;   // 100 grows it by 1.25 percent of the longer side, negative shrinks it
    uint8_t bInvert = 0;   // selects what lies outside the runs
    const MaskRun* pRuns = nullptr;
};

// A mask that the host painted itself.
struct RawMaskInfo {
    int32_t nMaskID = 0;
    // One byte per pixel, 0..255, at the size of the buffer that is rendered: pBuffer, nWidth, nHeight and
    // nStride. The host keeps the pixels alive and unchanged until the mask is gone.
    BufferData mask = {};
    uint8_t byReserved[20] = {};
    int32_t nFeather = 0;  // 0..100; 100 softens the edge over 5 percent of the longer side
    int32_t nReserved = 0;
    uint8_t bInverse = 0;
};

struct EllipseInfo {
    int32_t nMaskID = 0;
    int32_t nCenterX = 0;
    int32_t nCenterY = 0;
    int32_t nRadiusX = 0;  // along the ellipse's own axes; 0 leaves the mask empty
    int32_t nRadiusY = 0;
    double dFeather = 0.0;  // 0..100, 100 is the softest edge
    double dAngle = 0.0;    // degrees
    uint8_t bInverse = 0;   // covers what lies outside
};

// The two zones of focus, made for lens blur: their masks cover what is out of focus.
struct CircleFocusInfo {
    int32_t nMaskID = 0;
    float fCenterX = 0.0f;
    float fCenterY = 0.0f;
    float fInnerRadius = 0.0f;  // the mask is empty up to here: in focus
    float fOuterRadius = 0.0f;  // and full from here on; it jumps at the inner radius unless this is larger
    float fCircleParam = 0.0f;  // kept for the host, no influence on the mask
};

struct LinearFocusInfo {
    int32_t nMaskID = 0;
    float fCenterX = 0.0f;
    float fCenterY = 0.0f;
    float fLinearParam = 0.0f;  // direction of the band, degrees clockwise; 0 is level
    float fInnerDist = 0.0f;    // as the radii of a circle, from the line through the centre
    float fOuterDist = 0.0f;
};

struct FeaturePoint {
    double x = 0.0;
    double y = 0.0;
};

// The landmarks of one face. Points of an eye: left corner, top of the lid, right corner, bottom of the
// lid, centre. Left is the picture's left. Beside the eyes the effects read:
//   nose          0 left wing, 2 right wing                                    (eye bags)
//   mouth         0 left corner, 1 right corner, 2 upper lip, 5 lower lip      (thinning)
//   faceOutline   0 chin, 5 left cheek, 7 right cheek                          (thinning)
// A render answers PIXORA_E_FACE_GEOMETRY for eye bags unless corners, lids and pupil of both eyes are in
// their order and above the nose, and for thinning unless the outer eye corners and the mouth lie within the
// ellipse through chin and cheek. Of all masks only the dabs of a brush follow a face that changes shape.
struct FaceFeaturePoints {
    int32_t nFaceID = 0;
    FeaturePoint reserved[8] = {};
    FeaturePoint lEye[5] = {};
    FeaturePoint rEye[5] = {};
    FeaturePoint nose[4] = {};
    FeaturePoint mouth[12] = {};
    FeaturePoint faceOutline[9] = {};
};

// Any number of masks of one kind, for Image_AddEffectInfo. What pMaskEntries points to, by effectID:
//   MASK_TYPE_BRUSH         BrushMaskInfo        MASK_TYPE_ELLIPSE       EllipseInfo
//   MASK_TYPE_GRADIENT      GradientInfo         MASK_TYPE_CIRCLE_FOCUS  CircleFocusInfo
//   MASK_TYPE_SELECTION     SelectionMaskInfo    MASK_TYPE_LINEAR_FOCUS  LinearFocusInfo
//   MASK_TYPE_RAW           RawMaskInfo
// The derived records below serve the remaining kinds. Their type is checked (E_POINTER), unless the host is
// built with -fno-rtti.
struct BaseMaskInfo {
    BaseMaskInfo() = default;
    explicit BaseMaskInfo(int32_t eMaskType) : effectID(eMaskType) {}
    BaseMaskInfo(const BaseMaskInfo&) = default;
    BaseMaskInfo& operator=(const BaseMaskInfo&) = default;
    virtual ~BaseMaskInfo() = default;

    int32_t effectID = 0;  // MaskType
    const void* pMaskEntries = nullptr;
    int32_t nMaskEntryCount = 0;                   // 0 or less: none
    const BrushPointInfo* pBrushPoints = nullptr;  // MASK_TYPE_BRUSH only: points to add, of any of its masks
    int32_t nBrushPointCount = 0;
    int32_t nReserved = 0;
};

// pMaskEntries points to FaceFeaturePoints. A face sent again replaces the one with the same identifier.
struct FeaturePointsInfo : BaseMaskInfo {
    FeaturePointsInfo() : BaseMaskInfo(MASK_TYPE_FEATURE_POINTS) {}
};

// Warps belong to the picture, whichever buffer they are sent to, and stay until they are cleared. They lie
// on top of each other in the order in which they were sent. Each moved mesh is one entry of that list, and
// so are all strokes between two such meshes. A TASK_LIQUIFY or TASK_MESH_WARP names what is applied.
//
// Protection holds only within its entry, and a warp mask (MASK_TYPE_WARP in a task) shows only the last
// entry, so a moved mesh ends both. All warp masks of a task are drawn as one: a task with amounts for each
// mask fails when it names two. A clear reaches only the last entry that has an effect, and otherwise answers
// S_OK.

// The first point of a stroke only sets the brush down. A point that is repeated acts with its full strength
// each time; on the move all modes but LIQUIFY_PUSH have a fifth of it. Other values push, with that fifth.
// Strokes fade out within a fifth of their radius from the border, under partial protection twice as fast.
enum LiquifyMode : int32_t {
    LIQUIFY_PUSH = 0,        // moves pixels along the stroke
    LIQUIFY_RADIAL_1 = 1,    // swells
    LIQUIFY_RADIAL_2 = 2,    // shrinks
    LIQUIFY_RESTORE = 3,     // takes back up to half of all warping so far, that of meshes too
    LIQUIFY_PROTECT = 4,     // holds later strokes back, and paints the warp mask; from its first point on
    LIQUIFY_MIRRORED_1 = 5,  // makes narrower and taller
    LIQUIFY_MIRRORED_2 = 6,  // makes wider and flatter
};

struct LiquifyPointSetting {
    int32_t nMaskID = 0;
    int32_t nX = 0;
    int32_t nY = 0;
    int32_t nRadius = 0;    // below 1 the point warps nothing
    int32_t nStrength = 0;  // percent; protection is always full
    uint8_t byReserved0 = 0;
    uint8_t bStrokeStart = 0;  // begins a new stroke
    uint8_t bErase = 0;        // LIQUIFY_PROTECT only: takes protection away
    uint8_t byReserved1 = 0;
    int32_t nMode = LIQUIFY_PUSH;  // LiquifyMode
    uint8_t byReserved2[16] = {};
};

struct LiquifyData {
    uint64_t nReserved = 0;
    const LiquifyPointSetting* pPoints = nullptr;
    int32_t nCount = 0;
};

struct LiquifyMaskInfo : BaseMaskInfo {
    LiquifyMaskInfo() : BaseMaskInfo(MASK_TYPE_WARP) {}

    LiquifyData liquifyData;
};

// A control point of a mesh. It deforms the picture once its destination differs from its source.
struct MeshPoint {
    int32_t nSrcX = 0;
    int32_t nSrcY = 0;
    int32_t nDstX = 0;
    int32_t nDstY = 0;

    friend constexpr bool operator==(const MeshPoint&, const MeshPoint&) = default;
};

// A grid has fixed rows and columns; a free mesh starts with the four corners and grows by added points.
// Either spans the picture times the fScale of SetImage, up to 2^20 a side. A record of another kind or size
// than its mesh starts a fresh one on top of it, and so does one that comes after a stroke has closed the
// mesh. What no cell covers, where border points have left their border, is read from the left or top edge.
enum MeshMode : int32_t {
    MESH_GRID_MOVE = 1,      // gives the points with these sources their destinations, within the picture
    MESH_GRID_DEFAULT = 17,  // the same
    MESH_GRID_RESET = 33,    // a fresh grid on top of a moved one; the points of the record are ignored
    MESH_FREE_KEEP = 2,      // no edit
    MESH_FREE_ADD = 18,      // a row and a column through each destination, unless one lies within nRadius
    MESH_FREE_DELETE = 34,   // the row and the column through each source; the borders stay
    MESH_FREE_MOVE = 50,     // as MESH_GRID_MOVE
};

struct MeshData {
    uint64_t nReserved = 0;
    int32_t eMeshMode = MESH_GRID_MOVE;
    int32_t nWarpMaskID = 0;
    int32_t nRows = 0;  // grids: 2..4096 each
    int32_t nColumns = 0;
    int32_t nPointCount = 0;
    const MeshPoint* pMeshPoints = nullptr;
    int32_t nRadius = 0;  // 0 or more: how far from its neighbours an added line must lie
};

struct MeshDataInfo : BaseMaskInfo {
    MeshDataInfo() : BaseMaskInfo(MASK_TYPE_MESH) {}

    MeshData meshData;
};

// The records that take something away again, for Image_ClearEffectInfo.
struct BaseMaskClearInfo {
    BaseMaskClearInfo() = default;
    explicit BaseMaskClearInfo(int32_t eMaskType) : effectID(eMaskType) {}
    BaseMaskClearInfo(const BaseMaskClearInfo&) = default;
    BaseMaskClearInfo& operator=(const BaseMaskClearInfo&) = default;
    virtual ~BaseMaskClearInfo() = default;

    int32_t effectID = 0;   // MaskType
    int32_t nReserved = 0;  // without it, compilers would move the first field of derived records here
};

// A gradient, ellipse, circle focus or linear focus: MaskClearInfo clear(MASK_TYPE_ELLIPSE).
struct MaskClearInfo : BaseMaskClearInfo {
    using BaseMaskClearInfo::BaseMaskClearInfo;

    int32_t nMaskID = 0;
};

struct BrushMaskClearInfo : BaseMaskClearInfo {
    BrushMaskClearInfo() : BaseMaskClearInfo(MASK_TYPE_BRUSH) {}

    int32_t nMaskID = 0;
    int32_t bInfoImage = 0;  // clears it in the reduced picture of the analyses, not in the buffer
};

struct MeshMaskClearInfo : BaseMaskClearInfo {
    MeshMaskClearInfo() : BaseMaskClearInfo(MASK_TYPE_MESH) {}

    int32_t nMaskID = 0;
};

struct LiquifyMaskClearInfo : BaseMaskClearInfo {
    LiquifyMaskClearInfo() : BaseMaskClearInfo(MASK_TYPE_WARP) {}

    // Takes the strokes of its nMaskID: those that protect if its nMode is LIQUIFY_PROTECT, else all others.
    const LiquifyPointSetting* pLiquifyPointSetting = nullptr;
};

// The older way to add brush points and selections. effectID is TASK_BRUSH for the one point in brushPoint,
// TASK_BRUSH_LIST for brushPoints, or TASK_SELECTION; any other value is ignored.
//
// These strokes do not reach the picture that all buffers share (Image_AddEffectInfo). So while another
// buffer has the strokes of a mask, they can go this way, behind the BrushMaskInfo that each buffer gets, and
// nothing needs to be cleared. Otherwise they come in a BaseMaskInfo.
struct EffectInfo {
    int32_t effectID = 0;
    BrushPointInfo brushPoint = {};
    BrushPointList brushPoints = {};
    uint8_t byReserved0[16] = {};
    int32_t nSelectionID = 0;
    int32_t nReserved = 0;
    int32_t nRunCount = 0;
    int32_t nFeather = 0;  // as in SelectionMaskInfo
    uint8_t byReserved1[8] = {};
    const MaskRun* pRuns = nullptr;
};

}  // namespace pixora
