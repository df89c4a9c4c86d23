// The selection interface. Its methods take no lock and log no entry; they only forward.
#include "com/engine_object.h"
#include "com/services.h"
#include "geometry/lens_correction.h"
#include "selection/host_mask.h"
#include "selection/selection_handler.h"

namespace pixora {
namespace {

// A missing descriptor is one without pixels.
const BufferData& OrNone(const BufferData* pBuffer) {
    // Static, because the function returns a reference: an automatic object would be gone before
    // the caller could read it. All null descriptors share this one constant object.
    static constexpr BufferData kNone;
    return pBuffer ? *pBuffer : kNone;
}

// Reads the untyped setting as a LensCorrectMaskSetting. The bytes carry no type or size that
// could be tested here, so the caller must have settled from the kind of operation that this is
// the record it holds.
HRESULT SeeThroughLens(const BufferData& mask, const void* pSetting, const BufferData& output) {
    CHECK_PTR(pSetting);
    const auto& record = *static_cast<const LensCorrectMaskSetting*>(pSetting);
    CLensCorrectSetting setting;
    setting.ReadRecord(record.lensCorrect);
    // Tested before the correction runs, so a record with a NaN or an infinity ends in
    // E_INVALIDARG and the output is not touched.
    if (!setting.IsFinite()) return E_INVALIDARG;
    // Just the exact value 1 selects the destination. Other values, such as 0, 2 or -1, mean the
    // source and are not an error.
    const LensDirection direction = record.nDirection == 1 ? LENS_TO_DESTINATION : LENS_TO_SOURCE;
    return CLensCorrect().ApplyLensCorrectMask(mask, setting, direction, output);
}

// Starts a tool on a new picture. The old session is closed before the new picture is looked at,
// so a refused picture leaves the tool closed: after a Begin that answers E_INVALIDARG, the next
// operation answers E_POINTER instead of working on the earlier picture.
template <class Tool>
HRESULT BeginOn(Tool& tool, const BufferData& input) {
    // It has to span both Close and Begin, so it is declared ahead of them and is destroyed after
    // Begin has returned.
    const platform::PageKeeper keeper;  // from one picture to the next
    tool.Close();
    CHECK_PTR(input.pBuffer);
    return tool.Begin(OrvinImageOf(input));
}

// Shared by the operations that take a pair of masks. Both pixel pointers are tested before the
// tool is called, so a missing mask answers E_POINTER whatever state the tool is in.
template <class Tool, class Operation>
HRESULT CallWithMatte(Tool& tool, Operation operation, const BufferData& hard, const BufferData& matte) {
    CHECK_PTR(hard.pBuffer);
    CHECK_PTR(matte.pBuffer);
    return tool.Call(operation, OrvinMaskOf(hard), OrvinMaskOf(matte));
}

// Writes the region only after GetRegion has accepted the mask; on failure the caller's object
// stays as it was. The position comes from the rectangle, the size and first sample from the
// plane, and the stride from the descriptor itself.
HRESULT GetOrvinRegion(const BufferData& mask, OrvinRegion& region) {
    CHECK_PTR(mask.pBuffer);
    MVRECT rect;
    MaskPlane plane;
    CHECK_HR(GetRegion(mask, rect, plane));
    region = {rect.left, rect.top, {plane.width, plane.height, mask.nStride, 0, plane.first}};
    return S_OK;
}

}  // namespace

// The way to the tools for the methods below. The services are bound on each call, before the
// handler is handed out, so a new method should fetch its tool here and not read
// m_SelectionHandler directly. The pointer is dereferenced at once and must be set by then.
CSelectionHandler& CPixora::Tools() const {
    BindServices(ServiceOwner());
    return *m_SelectionHandler;
}

// ---- Masks and paths ----

HRESULT CPixora::GetSelectionPath(const BufferData* pMask, uint32_t* pnRunCount) {
    // First half of a pair: the tool keeps the runs it found and reports their number, and
    // CopySelectionPath then delivers them. A refused call leaves the runs of the last good one in
    // place.
    return Guarded([&] { return Tools().selectionTool.GetPath(OrNone(pMask), pnRunCount); });
}

// Despite the name SetPath, the runs travel outwards, into pslPath. No length is passed, so the
// caller must have room for the count that GetSelectionPath reported last.
HRESULT CPixora::CopySelectionPath(MaskRun* pslPath) {
    return Tools().selectionTool.SetPath(pslPath);
}

HRESULT CPixora::SelectionPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData* pMask,
                                     uint8_t bInvert) {
    // The run count is an upper limit: a run of three -1 values ends the list earlier.
    return Guarded(
        [&] { return Tools().selectionTool.m_fnPathToMask(nRunCount, pslPath, OrNone(pMask), bInvert); });
}

HRESULT CPixora::ComposeSelectionAlpha(const BufferData* pInputBGR, const BufferData* pInputAlpha,
                                       const BufferData* pOutput) {
    return Guarded([&] {
        return Tools().selectionTool.ComposeAlpha(OrNone(pInputBGR), OrNone(pInputAlpha), OrNone(pOutput));
    });
}

HRESULT CPixora::CombineSelectionMasks(const BufferData* pMask1, const BufferData* pMask2, int32_t eKind,
                                       const void* pSetting, const BufferData* pOutput) {
    return Guarded([&] {
        // Fetched before the kind is looked at, so the services are bound for the lens correction
        // too, although that branch does not use the tool.
        const CSelectionTool& tool = Tools().selectionTool;
        // The lens correction works on the first mask alone. pMask2 is not read in this branch and
        // may be null, while the other kinds get both descriptors.
        if (eKind == SELECTION_MASK_LENS_CORRECT)
            return SeeThroughLens(OrNone(pMask1), pSetting, OrNone(pOutput));
        return tool.m_fnMakeMask(OrNone(pMask1), OrNone(pMask2), eKind, pSetting, OrNone(pOutput));
    });
}

HRESULT CPixora::GetSelectionBoundary(const BufferData* pMask, uint32_t* pnBoundary) {
    // pnBoundary must have room for four numbers: left, top, width and height, counted from the
    // mask's first sample. A mask with nothing selected answers E_FAIL.
    return Guarded([&] { return Tools().selectionTool.GetBoundary(OrNone(pMask), pnBoundary); });
}

HRESULT CPixora::HitTestSelectionPath(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                      uint8_t* pbInside) {
    // Called on the class, not on an object: the test needs just the runs and the point, so this
    // method works without Tools() and binds no services.
    return CSelectionTool::m_fnPathToMaskEx(nRunCount, pslPath, x, y, pbInside);
}

// ---- Post-processing ----

HRESULT CPixora::PostProcessing_Op2(const BufferData* pSource, const BufferData* pDestination) {
    // Fixed here, as callers of this method have no parameter for it.
    constexpr int32_t kWindowRadius = 2;
    const BufferData& source = OrNone(pSource);
    const BufferData& destination = OrNone(pDestination);
    // Both pointers are tested before Open, so a call without pixels does not open the tool.
    CHECK_PTR(source.pBuffer);
    CHECK_PTR(destination.pBuffer);
    // Post-processing has no Begin in this interface, so each request opens the tool itself before
    // calling it.
    CHECK_HR(Tools().postProcessing.Open());
    return Tools().postProcessing.Call(&IPostProcessing::Op2, OrvinMaskOf(source), OrvinMaskOf(destination),
                                       kWindowRadius);
}

HRESULT CPixora::PostProcessing_Op4(const BufferData* pImage, const BufferData* pHard,
                                    const BufferData* pMatte) {
    const BufferData& image = OrNone(pImage);
    const BufferData& hard = OrNone(pHard);
    const BufferData& matte = OrNone(pMatte);
    CHECK_PTR(image.pBuffer);
    CHECK_PTR(hard.pBuffer);
    CHECK_PTR(matte.pBuffer);
    // Comes after the three pointer tests and before the call, for the same reasons as in
    // PostProcessing_Op2.
    CHECK_HR(Tools().postProcessing.Open());
    return Tools().postProcessing.Call(&IPostProcessing::Op4, OrvinImageOf(image), OrvinMaskOf(hard),
                                       OrvinMaskOf(matte));
}

// ---- Magic selection ----

HRESULT CPixora::MagicSelection_Begin(const BufferData* pInput) {
    return BeginOn(Tools().magicSelection, OrNone(pInput));
}

HRESULT CPixora::MagicSelection_End() {
    // Ending a selection that is not open answers E_POINTER, unlike MagneticLasso_End, which
    // accepts it.
    return Tools().magicSelection.End();
}

HRESULT CPixora::MagicSelection_Op5(const SelectionStroke* pStroke, SelectionResult* pResult) {
    CHECK_PTR(pStroke);
    CHECK_PTR(pResult);
    const SelectionResult& result = *pResult;
    CHECK_PTR(result.mask.pBuffer);
    // The result is passed twice: its mask is converted to the form the tool draws into, and the
    // structure itself goes along as the last argument.
    return Tools().magicSelection.Call(&IMagicSelection::Op5, *pStroke, OrvinMaskOf(result.mask), pResult);
}

HRESULT CPixora::MagicSelection_Op6() {
    // An open tool answers E_NOTIMPL here, as it does for Op7 to Op9; a closed one answers
    // E_POINTER.
    return Tools().magicSelection.Call(&IMagicSelection::Op6);
}

HRESULT CPixora::MagicSelection_Op7() {
    return Tools().magicSelection.Call(&IMagicSelection::Op7);
}

HRESULT CPixora::MagicSelection_Op8() {
    return Tools().magicSelection.Call(&IMagicSelection::Op8);
}

HRESULT CPixora::MagicSelection_Op9() {
    return Tools().magicSelection.Call(&IMagicSelection::Op9);
}

// pStroke points to nCount strokes, here just tested for null. The count and nValue are judged
// behind the call, which refuses a count of -1 or a value of 256. Unlike Op5, the tool gets the
// mask alone and not the SelectionResult.
HRESULT CPixora::MagicSelection_Op10(SelectionResult* pResult, const SelectionStroke* pStroke, int32_t nValue,
                                     int32_t nCount) {
    CHECK_PTR(pStroke);
    CHECK_PTR(pResult);
    const SelectionResult& result = *pResult;
    CHECK_PTR(result.mask.pBuffer);
    return Tools().magicSelection.Call(&IMagicSelection::Op10, OrvinMaskOf(result.mask), pStroke, nValue,
                                       nCount);
}

// ---- Magnetic lasso ----

HRESULT CPixora::MagneticLasso_Begin(const BufferData* pInput) {
    return BeginOn(Tools().magneticLasso, OrNone(pInput));
}

HRESULT CPixora::MagneticLasso_End() {
    CMagneticLasso& lasso = Tools().magneticLasso;
    // Closing twice is allowed: a lasso that is not open answers S_OK, where End itself would have
    // nothing to end.
    return lasso.IsOpen() ? lasso.End() : S_OK;
}

HRESULT CPixora::MagneticLasso_Op6(int32_t x, int32_t y) {
    // Has to follow MagneticLasso_Begin and precede the operations that work from a point: before
    // it Op7, Op11, Op13 and Op21 answer E_FAIL.
    return Tools().magneticLasso.Call(&ISmartLasso::Op6, OrvinPoint{x, y});
}

HRESULT CPixora::MagneticLasso_Op21(SelectionResult* pResult) {
    CHECK_PTR(pResult);
    const SelectionResult& result = *pResult;
    CHECK_PTR(result.mask.pBuffer);
    // The mask is the one part of the result handed over; its other fields keep their values.
    return Tools().magneticLasso.Call(&ISmartLasso::Op21, OrvinMaskOf(result.mask));
}

HRESULT CPixora::MagneticLasso_Op5() {
    return Tools().magneticLasso.Call(&ISmartLasso::Op5);
}

HRESULT CPixora::MagneticLasso_Op7(int32_t x, int32_t y, int32_t nMargin, float fPull, uint64_t b,
                                   uint64_t c) {
    // A margin of 1000 is still accepted, 1001 is not, and a pull of NaN is refused. These limits
    // are applied behind the call.
    return Tools().magneticLasso.Call(&ISmartLasso::Op7, OrvinPoint{x, y}, nMargin, fPull, b, c);
}

HRESULT CPixora::MagneticLasso_Op8(int32_t x, int32_t y) {
    return Tools().magneticLasso.Call(&ISmartLasso::Op8, OrvinPoint{x, y});
}

HRESULT CPixora::MagneticLasso_Op9(int32_t* pnEdgeX, int32_t* pnEdgeY, int32_t x, int32_t y) {
    CHECK_PTR(pnEdgeX);
    CHECK_PTR(pnEdgeY);
    // Filled by the tool and copied out after success, so on failure both of the caller's integers
    // keep their old values.
    OrvinPoint edge;
    CHECK_HR(Tools().magneticLasso.Call(&ISmartLasso::Op9, edge, OrvinPoint{x, y}));
    *pnEdgeX = edge.x;
    *pnEdgeY = edge.y;
    return S_OK;
}

HRESULT CPixora::MagneticLasso_Op18() {
    return Tools().magneticLasso.Call(&ISmartLasso::Op18);
}

HRESULT CPixora::MagneticLasso_Op10(uint64_t a, LassoPoint* pAnchor, int32_t x, int32_t y, int32_t nReach) {
    CHECK_PTR(pAnchor);
    // A local again, so pAnchor changes only when the call succeeded. The reach may be as large as
    // INT_MAX but not negative.
    LassoPoint anchor;
    CHECK_HR(Tools().magneticLasso.Call(&ISmartLasso::Op10, a, anchor, OrvinPoint{x, y}, nReach));
    *pAnchor = anchor;
    return S_OK;
}

HRESULT CPixora::MagneticLasso_Op11(int32_t x, int32_t y) {
    return Tools().magneticLasso.Call(&ISmartLasso::Op11, OrvinPoint{x, y});
}

HRESULT CPixora::MagneticLasso_Op12(int32_t x, int32_t y) {
    // A preceding Op6 is not enough for this operation or for Op14: both still answer E_FAIL right
    // after it.
    return Tools().magneticLasso.Call(&ISmartLasso::Op12, OrvinPoint{x, y});
}

HRESULT CPixora::MagneticLasso_Op13(int32_t x, int32_t y) {
    return Tools().magneticLasso.Call(&ISmartLasso::Op13, OrvinPoint{x, y});
}

HRESULT CPixora::MagneticLasso_Op14(int32_t x, int32_t y, uint64_t a, uint64_t b) {
    return Tools().magneticLasso.Call(&ISmartLasso::Op14, OrvinPoint{x, y}, a, b);
}

HRESULT CPixora::MagneticLasso_Op15() {
    return Tools().magneticLasso.Call(&ISmartLasso::Op15);
}

HRESULT CPixora::MagneticLasso_GetPathCount(int32_t* pnCount) {
    CHECK_PTR(pnCount);
    return Tools().magneticLasso.Call(&ISmartLasso::GetPathCount, pnCount);
}

HRESULT CPixora::MagneticLasso_GetPath(LassoPoint* plpPath) {
    CHECK_PTR(plpPath);
    int32_t nCount = 0;
    // A lasso that cannot report its count ends the call before plpPath is touched. The buffer's
    // size is not passed, so the caller must have made room according to
    // MagneticLasso_GetPathCount.
    CHECK_HR(MagneticLasso_GetPathCount(&nCount));
    return Tools().magneticLasso.Call(&ISmartLasso::GetPath, plpPath);
}

HRESULT CPixora::MagneticLasso_Op19() {
    return Tools().magneticLasso.Call(&ISmartLasso::Op19);
}

HRESULT CPixora::MagneticLasso_Op20() {
    return Tools().magneticLasso.Call(&ISmartLasso::Op20);
}

// ---- Polygon lasso ----

HRESULT CPixora::BasicLasso_Begin(const BufferData* pCanvas) {
    // Covers the descriptor pointer alone, since it is dereferenced in the next line; the pixel
    // pointer is left to the tool.
    CHECK_PTR(pCanvas);
    return Tools().basicLasso.Begin(*pCanvas);
}

HRESULT CPixora::BasicLasso_End() {
    return Tools().basicLasso.End();
}

HRESULT CPixora::BasicLasso_AddPoint(int32_t x, int32_t y) {
    // A point outside the canvas is moved to its edge: on a canvas of 40 by 30, (3, 99) is stored
    // as (3, 29).
    return Guarded([&] { return Tools().basicLasso.AddPoint(x, y); });
}

HRESULT CPixora::BasicLasso_DrawMask(SelectionResult* pResult) {
    CHECK_PTR(pResult);
    // A successful drawing empties the path, so the next one starts from no points. A refused
    // drawing keeps the path, and the caller can try again with another mask.
    return Guarded([&] { return Tools().basicLasso.DrawMask(pResult->mask); });
}

HRESULT CPixora::BasicLasso_GetPathCount(uint32_t* pnCount) {
    return Tools().basicLasso.GetPathCount(pnCount);
}

HRESULT CPixora::BasicLasso_GetPath(LassoPoint* plpPath) {
    return Tools().basicLasso.GetPath(plpPath);
}

HRESULT CPixora::BasicLasso_ClearPath() {
    return Tools().basicLasso.ClearPath();
}

// ---- Soft masking ----

HRESULT CPixora::AlphaMatting_Begin(const BufferData* pInput, const BufferData* pForeImage,
                                    const BufferData* pAlphaImage, int32_t nRadius) {
    // Closed before the arguments are tested, as in BeginOn: a refused Begin leaves no earlier
    // session open.
    Tools().alphaMatting.Close();
    const BufferData& input = OrNone(pInput);
    const BufferData& foreImage = OrNone(pForeImage);
    const BufferData& alphaImage = OrNone(pAlphaImage);
    CHECK_PTR(input.pBuffer);
    CHECK_PTR(foreImage.pBuffer);
    CHECK_PTR(alphaImage.pBuffer);
    return Tools().alphaMatting.Begin(OrvinImageOf(input), OrvinMaskOf(foreImage), OrvinMaskOf(alphaImage),
                                      nRadius);
}

HRESULT CPixora::AlphaMatting_End() {
    return Tools().alphaMatting.End();
}

HRESULT CPixora::AlphaMatting_Op5(int32_t eMode) {
    // The state is tested before the argument, so a closed tool answers E_POINTER even for a mode
    // out of range.
    CHECK_HR(Tools().alphaMatting.RequireOpen());
    if (eMode < MATTING_REPLACE || eMode > MATTING_INTERSECT) return E_INVALIDARG;
    return Tools().alphaMatting.Call(&ISoftMasking::Op5, eMode);
}

HRESULT CPixora::AlphaMatting_Op6(uint64_t a, uint64_t b, int32_t nShiftX, int32_t nShiftY,
                                  int32_t nThreshold, const BufferData* pPiece) {
    const BufferData& piece = OrNone(pPiece);
    CHECK_PTR(piece.pBuffer);
    // The piece's rectangle supplies its position and the descriptor its samples. The shift stays
    // separate and is passed beside the region, not added to it, so extreme values cannot overflow
    // here.
    const OrvinRegion region{piece.rectROI.left, piece.rectROI.top, OrvinMaskOf(piece)};
    return Tools().alphaMatting.Call(&ISoftMasking::Op6, a, b, nThreshold,
                                     OrvinPiece{{nShiftX, nShiftY}, region});
}

HRESULT CPixora::AlphaMatting_Op7(float fSoftness) {
    // Softness, like the numbers of Op8 to Op12, is passed on as it came. The limits lie behind
    // the call, which answers E_INVALIDARG for 0.5 here.
    return Tools().alphaMatting.Call(&ISoftMasking::Op7, fSoftness);
}

HRESULT CPixora::AlphaMatting_Op8(float fGain, int32_t nLevel) {
    return Tools().alphaMatting.Call(&ISoftMasking::Op8, fGain, nLevel);
}

HRESULT CPixora::AlphaMatting_Op9(float fShare, int32_t nRadius) {
    return Tools().alphaMatting.Call(&ISoftMasking::Op9, fShare, nRadius);
}

HRESULT CPixora::AlphaMatting_Op10(int32_t nRadius, uint8_t bGrow) {
    return Tools().alphaMatting.Call(&ISoftMasking::Op10, nRadius, bGrow);
}

HRESULT CPixora::AlphaMatting_Op11(int32_t nRadius, uint8_t bInvert) {
    return Tools().alphaMatting.Call(&ISoftMasking::Op11, nRadius, bInvert);
}

HRESULT CPixora::AlphaMatting_Op12(float fOpacity) {
    return Tools().alphaMatting.Call(&ISoftMasking::Op12, fOpacity);
}

HRESULT CPixora::AlphaMatting_Op13(float fShare, const BufferData* pBase, const BufferData* pMixed) {
    // Tested first, because the conversions below can fail too and would otherwise hide that the
    // tool is closed.
    CHECK_HR(Tools().alphaMatting.RequireOpen());
    OrvinRegion base, mixed;
    CHECK_HR(GetOrvinRegion(OrNone(pBase), base));
    CHECK_HR(GetOrvinRegion(OrNone(pMixed), mixed));
    return Tools().alphaMatting.Call(&ISoftMasking::Op13, fShare, base, mixed);
}

HRESULT CPixora::AlphaMatting_Reserved() {
    // Succeeds without asking for the tool, so it answers S_OK even when soft masking is closed.
    return S_OK;
}

HRESULT CPixora::AlphaMatting_Op15(const BufferData* pHard, const BufferData* pMatte) {
    // The two masks are outputs: right after AlphaMatting_Begin they receive the hard mask and the
    // matte given there.
    return CallWithMatte(Tools().alphaMatting, &ISoftMasking::Op15, OrNone(pHard), OrNone(pMatte));
}

HRESULT CPixora::AlphaMatting_Op18(const BufferData* pHard, const BufferData* pMatte) {
    return CallWithMatte(Tools().alphaMatting, &ISoftMasking::Op18, OrNone(pHard), OrNone(pMatte));
}

HRESULT CPixora::AlphaMatting_Op2() {
    return Tools().alphaMatting.Call(&ISoftMasking::Op2);
}

HRESULT CPixora::AlphaMatting_Op16() {
    return Tools().alphaMatting.Call(&ISoftMasking::Op16);
}

HRESULT CPixora::AlphaMatting_Op21() {
    return Tools().alphaMatting.Call(&ISoftMasking::Op21);
}

HRESULT CPixora::AlphaMatting_Op22() {
    return Tools().alphaMatting.Call(&ISoftMasking::Op22);
}

// ---- Manual brush ----

HRESULT CPixora::ManualBrush_Begin(const BufferData* pMask) {
    // A null descriptor is passed on as one without pixels, so the tool does the refusing.
    return Tools().manualBrush.Begin(OrNone(pMask));
}

HRESULT CPixora::ManualBrush_End() {
    return Tools().manualBrush.End();
}

HRESULT CPixora::ManualBrush_AddPoint(int32_t x, int32_t y, int32_t nRadius, uint8_t bNewStroke,
                                      uint8_t bPaint, const BufferData* pOutput) {
    // The first point after Begin starts a stroke even if bNewStroke is 0. The output receives the
    // whole mask, not just the new stamp.
    return Guarded(
        [&] { return Tools().manualBrush.AddPoint(x, y, nRadius, bNewStroke, bPaint, OrNone(pOutput)); });
}

}  // namespace pixora
