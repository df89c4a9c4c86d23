// Selections: turning masks into paths and back, combining them, and the interactive tools that make them.
//
// Selection masks have one byte per pixel, 0 outside and 255 inside. The region of a mask's descriptor says
// which part of the picture it covers; an empty one stands for the whole buffer at (0, 0). All memory belongs
// to the host and is used during the call only, except where a Begin says otherwise. Flags are bytes,
// non-zero means set.
//
// Every method answers E_POINTER for missing pixels, records and arrays, and E_INVALIDARG for a buffer,
// stride or region that is too small for what is read or written, and for a value that is not finite or
// outside its range. Such a call writes nothing, and no call writes the padding of rows. The methods of one
// engine object are meant for one thread at a time.
//
// To edit inside a selection, send its path as a SelectionMaskInfo, or its matte as a RawMaskInfo (masks.h).
#pragma once

#include <cstdint>

#include "pixora/com.h"
#include "pixora/image.h"
#include "pixora/masks.h"
#include "pixora/task_info.h"

namespace pixora {

// What CombineSelectionMasks does, and what its pSetting points to.
enum SelectionMaskKind : int32_t {
    SELECTION_MASK_UNION = 0,  // both work on bits, so they suit masks of 0 and 255
    SELECTION_MASK_INTERSECTION = 1,
    SELECTION_MASK_LENS_CORRECT = 2,  // LensCorrectMaskSetting; mask2 is not used
    SELECTION_MASK_ROTATE_CROP = 3,   // RotateCropMaskSetting; a turn may give 254 inside
    SELECTION_MASK_FEATHER = 4,       // int32_t, radius in pixels; 0 or less copies
    SELECTION_MASK_GROW = 5,          // int32_t, radius in pixels; negative shrinks, from the border too
};

struct LensCorrectMaskSetting {
    LensCorrectRecord lensCorrect = {};
    uint32_t nDirection = 0;  // 0: the mask as the corrected picture shows it, 1: back
    uint32_t nReserved = 0;
};

struct RotateCropMaskSetting {
    float fAngle = 0.0f;  // degrees
    int32_t nLeft = 0;
    int32_t nTop = 0;
    int32_t nWidth = 0;  // of the output, which must have room for it
    int32_t nHeight = 0;
    uint8_t byReserved[16] = {};
};

struct SelectionResult {
    uint64_t nReserved = 0;
    BufferData mask = {};  // pBuffer, nWidth, nHeight and nStride count
};

// One click of the magic selection: "this belongs to it" or, with bSubtract, "this does not". It changes what
// lies under the disc, and with it all that looks alike or can be reached without crossing an edge of the
// picture, so that an object comes with its highlights and its fur. Click into the middle of what you mean:
// on the badge for the badge, on the chest for the coat. A plain ground comes with a click anywhere on it.
// The tolerance says how much follows: 25 is even-handed, 100 takes more, 5 less. Clicks add up: each that
// changes more than a speck counts until the mask contradicts it. A mask that comes back, by undo or redo,
// brings back the clicks that counted when a click last found or left it. So undo a wrong click: a "this does
// not" in its place would go on counting. A click close beside the edge of the selection only mends the edge.
//
// In a smaller copy the same clicks select other things. So select once, in the photo, and scale the mask for
// other buffers.
//
// With bEverywhere a click takes a colour instead, near and far: all pixels whose channels lie between the
// lowest and the highest value under the disc, widened by the tolerance.
struct SelectionStroke {
    int32_t x = 0;
    int32_t y = 0;
    int32_t nRadius = 0;  // 0 or more
    uint8_t bSubtract = 0;
    uint8_t nTolerance = 0;
    uint8_t bEverywhere = 0;
    uint64_t nReserved = 0;
};

// How a piece joins the hard mask of soft masking.
enum MattingMode : int32_t {
    MATTING_REPLACE = 0,
    MATTING_ADD = 1,
    MATTING_SUBTRACT = 2,
    MATTING_INTERSECT = 3
};

struct LassoPoint {
    int32_t x = 0;
    int32_t y = 0;
    uint8_t bFlag = 0;  // the magnetic lasso sets it to 1 on an anchor; the polygon lasso leaves it alone
};

class ISelectionTool : public IUnknown {
public:
    // ---- Masks and paths ----

    // Computes the path of a mask. CopySelectionPath hands it out once, into room for *pnRunCount runs.
    // E_INVALIDARG where a run would leave 0..32767.
    virtual HRESULT GetSelectionPath(const BufferData* pMask, uint32_t* pnRunCount) = 0;
    virtual HRESULT CopySelectionPath(MaskRun* pslPath) = 0;

    // Draws a path into the mask's pixels. E_FAIL for a run at a negative place, behind which nothing
    // is drawn.
    virtual HRESULT SelectionPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData* pMask,
                                        uint8_t bInvert) = 0;

    // Joins a PF_BGR24 picture and a mask into a PF_BGRA32 picture.
    virtual HRESULT ComposeSelectionAlpha(const BufferData* pInputBGR, const BufferData* pInputAlpha,
                                          const BufferData* pOutput) = 0;

    // eKind is a SelectionMaskKind, else E_INVALIDARG. Only the lens does without pMask2. The output may be
    // one of the inputs. Union and intersection fill all of it, feather and grow as much as pMask1 has.
    virtual HRESULT CombineSelectionMasks(const BufferData* pMask1, const BufferData* pMask2, int32_t eKind,
                                          const void* pSetting, const BufferData* pOutput) = 0;

    // Left, top, width and height of what is selected, in pixels of the buffer. E_FAIL for an empty mask.
    virtual HRESULT GetSelectionBoundary(const BufferData* pMask, uint32_t* pnBoundary) = 0;

    // *pbInside is 1 for a point inside the path. E_FAIL for an empty path.
    virtual HRESULT HitTestSelectionPath(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                         uint8_t* pbInside) = 0;

    // ---- Tools of the segmentation module ----
    //
    // Begin opens a tool on a copy of an 8-bit blue-green-red picture, whatever format its descriptor names.
    // End closes it, and so does a Begin that fails. While a tool is closed, and without Orvin.so, its
    // methods answer E_POINTER. Masks have the picture's size unless said, and a point outside the picture
    // counts as its nearest pixel. Arguments without a name have no influence; numbered methods without
    // arguments answer E_NOTIMPL.

    // Removes specks and holes: a pixel becomes 255 where more than half of the 5 x 5 around it are 128 or
    // more, else 0. Post-processing needs no Begin.
    virtual HRESULT PostProcessing_Op2(const BufferData* pSource, const BufferData* pDestination) = 0;

    // Soft masking with its first values and a radius of 1/200 of the longer side, from 2 to 100.
    virtual HRESULT PostProcessing_Op4(const BufferData* pImage, const BufferData* pHard,
                                       const BufferData* pMatte) = 0;

    // ---- Magic selection ----

    virtual HRESULT MagicSelection_Begin(const BufferData* pInput) = 0;
    virtual HRESULT MagicSelection_End() = 0;

    // Sets what changes to 255 (subtract: 0) and leaves the rest of the mask. Between clicks the host may
    // undo, paint and lasso in it: a click goes on from what it finds there, and begins anew in an empty one.
    virtual HRESULT MagicSelection_Op5(const SelectionStroke* pStroke, SelectionResult* pResult) = 0;
    virtual HRESULT MagicSelection_Op6() = 0;
    virtual HRESULT MagicSelection_Op7() = 0;
    virtual HRESULT MagicSelection_Op8() = 0;
    virtual HRESULT MagicSelection_Op9() = 0;

    // Fills the mask with nValue (0..255) and makes nCount clicks anew, with the same result as one by one.
    virtual HRESULT MagicSelection_Op10(SelectionResult* pResult, const SelectionStroke* pStroke,
                                        int32_t nValue, int32_t nCount) = 0;

    // ---- Magnetic lasso ----
    //
    // Anchors, joined by the cheapest ways. A pixel's edge strength e is (|gx| + |gy|) / 4 of the Sobel
    // filter in its strongest channel, at most 255. Where both ends of a way lie in the 10 rows or columns
    // next to one border of the picture, e is at least 60 in the first of them, so that the way follows the
    // border that cuts an object off. A step onto a pixel costs 5, diagonally 7, times floor(1024 / (4 +
    // floor(pull * e))). A way stays in the box around its ends, grown by the margin, and is searched again
    // only when one of its ends changes. Without the anchor or way that it needs, a method answers E_FAIL.

    virtual HRESULT MagneticLasso_Begin(const BufferData* pInput) = 0;
    virtual HRESULT MagneticLasso_End() = 0;  // S_OK for a closed tool too

    // Starts anew with one anchor.
    virtual HRESULT MagneticLasso_Op6(int32_t x, int32_t y) = 0;

    // Closes the anchors with one more way and fills the mask as the polygon lasso does. The anchors stay.
    virtual HRESULT MagneticLasso_Op21(SelectionResult* pResult) = 0;
    virtual HRESULT MagneticLasso_Op5() = 0;

    // The pointer is at x, y: a loose way leads there from the last anchor, until the next change. Margin
    // (0..1000, at first 40) and pull (0..1, at first 1) hold for later ways too.
    virtual HRESULT MagneticLasso_Op7(int32_t x, int32_t y, int32_t nMargin, float fPull, uint64_t,
                                      uint64_t) = 0;

    // Adds an anchor at the end.
    virtual HRESULT MagneticLasso_Op8(int32_t x, int32_t y) = 0;

    // The nearest clear edge within 10 pixels: a careful pointer stays on its own, beside a stronger one.
    virtual HRESULT MagneticLasso_Op9(int32_t* pnEdgeX, int32_t* pnEdgeY, int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op18() = 0;

    // The nearest anchor within nReach pixels (0 or more) with flag 1, else x, y with flag 0.
    virtual HRESULT MagneticLasso_Op10(uint64_t, LassoPoint* pAnchor, int32_t x, int32_t y,
                                       int32_t nReach) = 0;

    // Removes the nearest anchor.
    virtual HRESULT MagneticLasso_Op11(int32_t x, int32_t y) = 0;

    // Puts a new anchor into the way that passes nearest.
    virtual HRESULT MagneticLasso_Op12(int32_t x, int32_t y) = 0;

    // Op13 takes hold of the nearest anchor, Op14 moves the held one.
    virtual HRESULT MagneticLasso_Op13(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op14(int32_t x, int32_t y, uint64_t, uint64_t) = 0;
    virtual HRESULT MagneticLasso_Op15() = 0;

    // All pixels of the ways in order, the loose one last; joints once, flag 1 on anchors.
    virtual HRESULT MagneticLasso_GetPathCount(int32_t* pnCount) = 0;
    virtual HRESULT MagneticLasso_GetPath(LassoPoint* plpPath) = 0;  // room for the path's count
    virtual HRESULT MagneticLasso_Op19() = 0;
    virtual HRESULT MagneticLasso_Op20() = 0;

    // ---- Polygon lasso ----

    // Only the size of the canvas is kept.
    virtual HRESULT BasicLasso_Begin(const BufferData* pCanvas) = 0;
    virtual HRESULT BasicLasso_End() = 0;

    // A point outside the canvas counts as its nearest pixel. E_FAIL without a canvas.
    virtual HRESULT BasicLasso_AddPoint(int32_t x, int32_t y) = 0;

    // Closes the polygon, fills it into a mask of the canvas's size and forgets its points, unless there
    // is only one. Outside is all that can be reached from the border without touching an edge. E_FAIL
    // without points.
    virtual HRESULT BasicLasso_DrawMask(SelectionResult* pResult) = 0;
    virtual HRESULT BasicLasso_GetPathCount(uint32_t* pnCount) = 0;
    virtual HRESULT BasicLasso_GetPath(LassoPoint* plpPath) = 0;  // room for the path's count
    virtual HRESULT BasicLasso_ClearPath() = 0;

    // ---- Soft masking, again of the module ----
    //
    // Turns the hard outline of a selection into a matte that shows each hair, in four steps. First values
    // stand in brackets.
    //   1. Near the outline, each pixel is as much inside as its colour is like the colours inside. They are
    //      learnt up to two and a half radii away, and less from the outline itself, which may be rough: the
    //      radius should be as large as its errors, or as the hair is long. Far from the outline the mask
    //      stays as it is, whatever its colours. The softness is the difference in levels that counts as
    //      noise.
    //   2. Contrast: level + gain × (value − level).
    //   3. Feather: a share of the box blur is mixed in.
    //   4. Inversion, then times the opacity.

    // Copies pForeImage as the hard mask and writes its first matte into pAlphaImage. Radius 0..100.
    virtual HRESULT AlphaMatting_Begin(const BufferData* pInput, const BufferData* pForeImage,
                                       const BufferData* pAlphaImage, int32_t nRadius) = 0;
    virtual HRESULT AlphaMatting_End() = 0;

    // Op6 joins a piece of any size to the hard mask, in the MattingMode of Op5 [replace]. The piece lies at
    // the corner of its region plus the shift; its samples above the threshold count as 255, all else as 0.
    virtual HRESULT AlphaMatting_Op5(int32_t eMode) = 0;
    virtual HRESULT AlphaMatting_Op6(uint64_t, uint64_t, int32_t nShiftX, int32_t nShiftY, int32_t nThreshold,
                                     const BufferData* pPiece) = 0;

    // Softness 1..255 [2]; gain 0..100 [1.3] and level 0..255 [128]; the feather's share 0..1 [0] and radius
    // 0..100 [0].
    virtual HRESULT AlphaMatting_Op7(float fSoftness) = 0;
    virtual HRESULT AlphaMatting_Op8(float fGain, int32_t nLevel) = 0;
    virtual HRESULT AlphaMatting_Op9(float fShare, int32_t nRadius) = 0;

    // Grows the hard mask by 0..100 pixels, or without the flag shrinks it.
    virtual HRESULT AlphaMatting_Op10(int32_t nRadius, uint8_t bGrow) = 0;

    // The radius of Begin, and inversion [off]; opacity 0..1 [1].
    virtual HRESULT AlphaMatting_Op11(int32_t nRadius, uint8_t bInvert) = 0;
    virtual HRESULT AlphaMatting_Op12(float fOpacity) = 0;

    // For one rectangle of the picture, the region of both masks: mixed = share × matte + (1 − share) × base,
    // with a share of 0..1.
    virtual HRESULT AlphaMatting_Op13(float fShare, const BufferData* pBase, const BufferData* pMixed) = 0;
    virtual HRESULT AlphaMatting_Reserved() = 0;  // S_OK at any time, does nothing

    // Op15 hands out the hard mask and its matte. Op18 makes the matte of another mask, and keeps nothing.
    virtual HRESULT AlphaMatting_Op15(const BufferData* pHard, const BufferData* pMatte) = 0;
    virtual HRESULT AlphaMatting_Op18(const BufferData* pHard, const BufferData* pMatte) = 0;
    virtual HRESULT AlphaMatting_Op2() = 0;
    virtual HRESULT AlphaMatting_Op16() = 0;
    virtual HRESULT AlphaMatting_Op21() = 0;
    virtual HRESULT AlphaMatting_Op22() = 0;

    // ---- Manual brush ----

    // The host keeps the mask alive and unchanged until End.
    virtual HRESULT ManualBrush_Begin(const BufferData* pMask) = 0;
    virtual HRESULT ManualBrush_End() = 0;

    // Copies the mask into the output unless both are the same, then paints (or erases) from the last point
    // to this one; bNewStroke starts anew. So a stroke adds up only where the mask of Begin is the output
    // too. Point and radius fit 16 bits with a sign; radius 0 only moves the last point.
    virtual HRESULT ManualBrush_AddPoint(int32_t x, int32_t y, int32_t nRadius, uint8_t bNewStroke,
                                         uint8_t bPaint, const BufferData* pOutput) = 0;

protected:
    ~ISelectionTool() = default;
};

}  // namespace pixora
