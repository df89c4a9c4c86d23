// Selections: turning masks into paths and back, combining them, and the interactive tools that make them.
//
// Selection masks have one byte per pixel, 0 outside and 255 inside. The region of a mask's descriptor says
// which part of the picture it covers; an empty one stands for the whole buffer at (0, 0). All memory belongs
// to the host and is used during the call only, except where a Begin says otherwise. Flags are bytes,
// non-zero means set.
//
// Every method answers E_POINTER for missing pixels, records and arrays. The methods of one engine object are
// meant for one thread at a time.
#pragma once

#include <cstdint>

#include "pixora/com.h"
#include "pixora/image.h"
#include "pixora/masks.h"
#include "pixora/task_info.h"

namespace pixora {

// What CombineSelectionMasks does, and what its pSetting points to.
enum SelectionMaskKind : int32_t {
    SELECTION_MASK_UNION = 0,
    SELECTION_MASK_INTERSECTION = 1,
    SELECTION_MASK_LENS_CORRECT = 2,  // LensCorrectMaskSetting; mask2 is not used
    SELECTION_MASK_ROTATE_CROP = 3,   // RotateCropMaskSetting
    SELECTION_MASK_FEATHER = 4,       // int32_t, radius in pixels
    SELECTION_MASK_GROW = 5,          // int32_t, radius in pixels; negative shrinks
};

struct LensCorrectMaskSetting {
    LensCorrectRecord lensCorrect;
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
    BufferData mask;  // pBuffer, nWidth, nHeight and nStride count
};

// Handed to the selection library as it is.
struct SelectionStroke {
    int32_t nValues[3] = {};
    uint8_t byValues[3] = {};
    uint64_t nValue = 0;
};

struct LassoPoint {
    int32_t x = 0;
    int32_t y = 0;
    uint8_t bFlag = 0;
};

class ISelectionTool : public IUnknown {
public:
    // ---- Masks and paths ----

    // Computes the path of a mask. CopySelectionPath hands it out once, into room for *pnRunCount runs.
    virtual HRESULT GetSelectionPath(const BufferData* pMask, uint32_t* pnRunCount) = 0;
    virtual HRESULT CopySelectionPath(MaskRun* pslPath) = 0;

    // Draws a path into the mask's pixels. E_FAIL for a run at a negative place, behind which nothing
    // is drawn.
    virtual HRESULT SelectionPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData* pMask,
                                        uint8_t bInvert) = 0;

    // Joins a PF_BGR24 picture and a mask into a PF_BGRA32 picture.
    virtual HRESULT ComposeSelectionAlpha(const BufferData* pInputBGR, const BufferData* pInputAlpha,
                                          const BufferData* pOutput) = 0;

    // eKind is a SelectionMaskKind, E_INVALIDARG for any other. All three masks are required for every kind.
    virtual HRESULT CombineSelectionMasks(const BufferData* pMask1, const BufferData* pMask2, int32_t eKind,
                                          const void* pSetting, const BufferData* pOutput) = 0;

    // Left, top, width and height of what is selected, in pixels of the buffer. E_FAIL for an empty mask.
    virtual HRESULT GetSelectionBoundary(const BufferData* pMask, uint32_t* pnBoundary) = 0;

    // *pbInside is 1 for a point inside the path. E_FAIL for an empty path.
    virtual HRESULT HitTestSelectionPath(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                         uint8_t* pbInside) = 0;

    // ---- Tools of the selection library ----
    //
    // Begin opens a tool on an 8-bit blue-green-red picture, End closes it. In between the other methods
    // answer what the library answers; outside, and without the library, E_POINTER. Methods declared without
    // arguments hand theirs on to the library, which defines them.

    virtual HRESULT PostProcessing_Op2(const BufferData* pSource, const BufferData* pDestination) = 0;
    virtual HRESULT PostProcessing_Op4(const BufferData* pImage, const BufferData* pA,
                                       const BufferData* pB) = 0;

    virtual HRESULT MagicSelection_Begin(const BufferData* pInput) = 0;
    virtual HRESULT MagicSelection_End() = 0;
    virtual HRESULT MagicSelection_Op5(const SelectionStroke* pStroke, SelectionResult* pResult) = 0;
    virtual HRESULT MagicSelection_Op6() = 0;
    virtual HRESULT MagicSelection_Op7() = 0;
    virtual HRESULT MagicSelection_Op8() = 0;
    virtual HRESULT MagicSelection_Op9() = 0;
    virtual HRESULT MagicSelection_Op10(SelectionResult* pResult, const SelectionStroke* pStroke,
                                        int32_t nValue, int32_t nCount) = 0;

    virtual HRESULT MagneticLasso_Begin(const BufferData* pInput) = 0;
    virtual HRESULT MagneticLasso_End() = 0;
    virtual HRESULT MagneticLasso_Op6(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op21(SelectionResult* pResult) = 0;
    virtual HRESULT MagneticLasso_Op5() = 0;
    virtual HRESULT MagneticLasso_Op7(int32_t x, int32_t y, int32_t a, float f, uint64_t b, uint64_t c) = 0;
    virtual HRESULT MagneticLasso_Op8(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op9(int32_t* pnX, int32_t* pnY, int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op18() = 0;
    virtual HRESULT MagneticLasso_Op10(uint64_t a, LassoPoint* pPoint, int32_t x, int32_t y, int32_t b) = 0;
    virtual HRESULT MagneticLasso_Op11(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op12(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op13(int32_t x, int32_t y) = 0;
    virtual HRESULT MagneticLasso_Op14(int32_t x, int32_t y, uint64_t a, uint64_t b) = 0;
    virtual HRESULT MagneticLasso_Op15() = 0;
    virtual HRESULT MagneticLasso_GetPathCount(int32_t* pnCount) = 0;
    virtual HRESULT MagneticLasso_GetPath(LassoPoint* plpPath) = 0;  // room for the path's count
    virtual HRESULT MagneticLasso_Op19() = 0;
    virtual HRESULT MagneticLasso_Op20() = 0;

    // ---- Polygon lasso ----

    // Only the size of the canvas is kept.
    virtual HRESULT BasicLasso_Begin(const BufferData* pCanvas) = 0;
    virtual HRESULT BasicLasso_End() = 0;
    virtual HRESULT BasicLasso_AddPoint(int32_t x, int32_t y) = 0;

    // Closes the polygon, fills it into a mask of the canvas's size and forgets its points. E_FAIL if it
    // has none.
    virtual HRESULT BasicLasso_DrawMask(SelectionResult* pResult) = 0;
    virtual HRESULT BasicLasso_GetPathCount(uint32_t* pnCount) = 0;
    virtual HRESULT BasicLasso_GetPath(LassoPoint* plpPath) = 0;  // room for the path's count
    virtual HRESULT BasicLasso_ClearPath() = 0;

    // ---- Soft masks, again from the library ----

    virtual HRESULT AlphaMatting_Begin(const BufferData* pInput, const BufferData* pForeImage,
                                       const BufferData* pAlphaImage, int32_t n) = 0;
    virtual HRESULT AlphaMatting_End() = 0;
    virtual HRESULT AlphaMatting_Op5(int32_t eMode) = 0;  // 0..3, E_INVALIDARG otherwise
    virtual HRESULT AlphaMatting_Op6(uint64_t a, uint64_t b, int32_t c, int32_t d, int32_t e,
                                     const BufferData* pMask) = 0;
    virtual HRESULT AlphaMatting_Op7(float f) = 0;
    virtual HRESULT AlphaMatting_Op8(float f, int32_t n) = 0;
    virtual HRESULT AlphaMatting_Op9(float f, int32_t n) = 0;
    virtual HRESULT AlphaMatting_Op10(int32_t n, uint8_t bFlag) = 0;
    virtual HRESULT AlphaMatting_Op11(int32_t n, uint8_t bFlag) = 0;
    virtual HRESULT AlphaMatting_Op12(float f) = 0;
    virtual HRESULT AlphaMatting_Op13(float f, const BufferData* pA, const BufferData* pB) = 0;
    virtual HRESULT AlphaMatting_Reserved() = 0;  // S_OK, does nothing
    virtual HRESULT AlphaMatting_Op15(const BufferData* pA, const BufferData* pB) = 0;
    virtual HRESULT AlphaMatting_Op18(const BufferData* pA, const BufferData* pB) = 0;
    virtual HRESULT AlphaMatting_Op2() = 0;
    virtual HRESULT AlphaMatting_Op16() = 0;
    virtual HRESULT AlphaMatting_Op21() = 0;
    virtual HRESULT AlphaMatting_Op22() = 0;

    // ---- Manual brush ----

    // The host keeps the mask alive and unchanged until End.
    virtual HRESULT ManualBrush_Begin(const BufferData* pMask) = 0;
    virtual HRESULT ManualBrush_End() = 0;

    // Copies the mask into the output unless both are the same, then paints (or erases) from the last point
    // to this one; bNewStroke starts anew.
    virtual HRESULT ManualBrush_AddPoint(int32_t x, int32_t y, int32_t nRadius, uint8_t bNewStroke,
                                         uint8_t bPaint, const BufferData* pOutput) = 0;

protected:
    ~ISelectionTool() = default;
};

}  // namespace pixora
