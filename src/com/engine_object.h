/*
 * Gathers picture registration, tasks, masks, lens and mesh queries and selection tools behind one
 * COM-style object. A host names pictures and buffers by number; FindImage turns the picture's
 * number into a shared_ptr, so a picture in use survives its release by another thread. A picture
 * has to be set before buffers can be registered for it, and tasks and masks then refer to both
 * numbers. Registration and release take m_csLock and, inside it, m_csState, while mesh queries
 * need just the short lookup. The order of the data members matters too, since pictures point to
 * one of them.
 */
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "com/host_call.h"
#include "com/unknown.h"
#include "opencl/devices.h"
#include "pipeline/image_property.h"
#include "pixora/engine.h"
#include "pixora/selection_tool.h"
#include "runtime/sync.h"
#include "tasks/task_manager.h"

namespace pixora {

class CImage;
class CMasterImage;
// Stays incomplete in this header. The unique_ptr below needs the full type where the constructor
// and destructor are compiled, so both are defined in engine_object.cpp, which includes
// selection/selection_handler.h.
struct CSelectionHandler;

// The engine object: what a host holds and calls.
class CPixora final : public CUnknown, public ISelectionTool, public IPixora2 {
public:
    // The constructor is private, so code outside the class makes an engine here. pOuter is passed
    // on to CUnknown for COM aggregation.
    static CUnknown* CreateInstance(IUnknown* pOuter) { return new CPixora(pOuter); }
    ~CPixora() override;

    // Answers for this object itself, whereas QueryInterface asks Owner(). Identifiers other than
    // those of IPixora, IPixora2 and ISelectionTool go on to CUnknown.
    HRESULT InnerQueryInterface(const GUID& riid, void** ppv) override;

    // For both interfaces
    HRESULT QueryInterface(const GUID& riid, void** ppv) override {
        return Owner()->QueryInterface(riid, ppv);
    }
    // ISelectionTool and IPixora2 both have these methods, and one override serves both.
    // Forwarding to Owner() means that under aggregation a reference taken through either
    // interface counts on the outer object.
    uint32_t AddRef() override { return Owner()->AddRef(); }
    uint32_t Release() override { return Owner()->Release(); }

    // IBasicAdjustCtrl
    HRESULT AdjustWhiteBalance(const BufferData* pInput, const BufferData* pOutput,
                               const WhiteBalanceSetting* pSetting) override;
    // The record is writable here and const in RedEyeRecovery, so the same structure can be passed
    // from one call to the next.
    HRESULT RedEyeDetection(const BufferData* pInput, const CropRegion* pRegion,
                            RedEyeRecoverySetting* pRecovery) override;
    HRESULT RedEyeRecovery(const BufferData* pInput, const BufferData* pOutput,
                           const RedEyeRecoverySetting* pSetting) override;
    HRESULT AdjustToneSetting(const BufferData* pInput, const BufferData* pOutput,
                              const ToneSetting* pSetting) override;
    HRESULT AdjustToneLevel(const BufferData* pInput, const BufferData* pOutput,
                            const LevelSetting* pSetting) override;
    HRESULT AdjustClarity(const BufferData* pInput, const BufferData* pOutput,
                          const ClaritySetting* pSetting) override;
    HRESULT AdjustHSLColor(const BufferData* pInput, const BufferData* pOutput,
                           const HSLColorSetting* pSetting) override;
    HRESULT CropRotate(const BufferData* pInput, const BufferData* pOutput,
                       const CropRegion* pSetting) override;
    HRESULT RemoveNoise(const BufferData* pInput, const BufferData* pOutput,
                        const NoiseSetting* pSetting) override;
    // Works from the two sizes, without pixels. The SharpnessSetting it can write to is the type
    // that SetSharpeness reads.
    HRESULT GetResizeSharpSetting(int32_t nSrcWidth, int32_t nSrcHeight, int32_t nDstWidth,
                                  int32_t nDstHeight, SharpnessSetting* pSetting) override;
    HRESULT SetSharpeness(const BufferData* pInput, const BufferData* pOutput,
                          const SharpnessSetting* pSetting, int32_t bAuto) override;
    HRESULT ApplyVignetteEffect(const BufferData* pInput, const BufferData* pOutput,
                                const VignetteSetting* pSetting) override;
    HRESULT SetBlackWhite(const BufferData* pInput, const BufferData* pOutput,
                          const BWSetting* pSetting) override;
    HRESULT SpotRemove(const BufferData* pInput, const BufferData* pOutput,
                       const SpotSetting* pSetting) override;
    HRESULT SpotRemoveDetection(const BufferData* pInput, SpotSetting* pSetting) override;
    HRESULT GetHistogram(const BufferData* pInput, const CropRegion* pRegion,
                         HistogramDist* pHistogramDist) override;
    // With no output parameter, the HRESULT is all that the caller gets back; the same holds for
    // GetAutoWhiteBalance.
    HRESULT GetHistogramStrategy() override;
    HRESULT GetAutoToneSetting(const BufferData* pInput, ToneSetting* pToneSetting) override;
    HRESULT GetToneSettingInfo(ToneSetting* pToneSetting) override;
    HRESULT GetAutoWhiteBalance() override;
    HRESULT WhiteBalanceEffect(const BufferData* pInput, const BufferData* pOutput,
                               const WhiteBalanceSetting* pSetting) override;
    HRESULT ToneEffect(const BufferData* pInput, const BufferData* pOutput,
                       const ToneSetting* pSetting) override;
    HRESULT ClarityEffect(const BufferData* pInput, const BufferData* pOutput,
                          const ClaritySetting* pSetting) override;
    HRESULT LevelEffect(const BufferData* pInput, const BufferData* pOutput,
                        const LevelSetting* pSetting) override;
    HRESULT VignetteEffect(const BufferData* pInput, const BufferData* pOutput,
                           const VignetteSetting* pSetting) override;
    HRESULT HSLColorEffect(const BufferData* pInput, const BufferData* pOutput,
                           const HSLColorSetting* pSetting) override;
    HRESULT BlackWhiteEffect(const BufferData* pInput, const BufferData* pOutput,
                             const BWSetting* pSetting) override;
    HRESULT OvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                           const OvUdExpsrSetting* pSetting) override;
    HRESULT SharpnessEffect(const BufferData* pInput, const BufferData* pOutput,
                            const SharpnessSetting* pSetting) override;
    HRESULT SpotRemoveEffect(const BufferData* pInput, const BufferData* pOutput,
                             const SpotSetting* pSetting) override;
    HRESULT RedEyeRecoveryEffect(const BufferData* pInput, const BufferData* pOutput,
                                 const RedEyeRecoverySetting* pSetting) override;
    HRESULT GradientEffect(const BufferData* pInput, const BufferData* pOutput,
                           const GradientEffectSetting* pSetting) override;
    HRESULT BrushEffect(const BufferData* pInput, const BufferData* pOutput,
                        const BrushEffectSetting* pSetting, const BrushPointList* pPoints) override;
    HRESULT GetToneMappingInfo(ToneMappingInfo* pMappingInfo) override;
    HRESULT GetToneCurveInfo(const ChannelSetting* pCurveSetting, ToneMappingInfo* pMappingInfo) override;
    // curveSetting is passed by value, unlike the pointer in GetToneCurveInfo, so there is no null
    // case for it.
    HRESULT GetToneCurveSplitInfo(ToneCurveSetting curveSetting, ToneMappingInfo* pMappingInfo,
                                  int32_t eChannel) override;
    HRESULT GetDropperWhiteBalance(const double* dDropperRGB, double* dTemperatureVal, double* dTintVal,
                                   int32_t nChannelBoundary) override;
    HRESULT GetWhitePointValue(const double* dXYZ, double* pdTemperature, double* pdTint) override;
    HRESULT GetOvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                              const OvUdExpsrSetting* pSetting) override;
    HRESULT GetPixelInfo(const BufferData* pInput, int32_t x, int32_t y, PixelInfo* pPixelInfo) override;

    // IPixoraConfig
    HRESULT SetImage(int32_t lImageID, const BufferData* pBufferData, const float& fScale) override;
    // Needs a picture that SetImage or SetImageChunk has registered; without one it answers
    // E_INVALIDARG. Those two refuse an identifier in use, so replacing picture 5 takes
    // ReleaseImage for 5, SetImage for 5 and then this call for each of its buffers.
    HRESULT RegisterImageRatio(int32_t lImageID, int32_t lBufferID, float fRatio,
                               const BufferData* pRatioBuffer) override;
    HRESULT UnregisterImageRatio(int32_t lImageID, int32_t lBufferID) override;
    // A second release of the same identifier answers E_INVALIDARG, since the first has taken it
    // out of the map. A thread that already got the picture from FindImage keeps a valid object
    // until it lets go.
    HRESULT ReleaseImage(int32_t lImageID) override;
    HRESULT ReleaseAllImage() override;
    HRESULT Detect_Redeye(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Detect_CloneHeal(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Detect_AutoTone(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Detect_AutoWB(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Detect_AutoDenoise(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Query_ColorTemperature(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                                   TrTaskInfo* pTaskInfo) override;
    HRESULT Query_TATMapInfo(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                             PixelInfo* pPixelInfo) override;
    HRESULT Query_ToneCurveTATMapInfo(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                                      PixelInfo* pPixelInfo) override;
    // Needs no registered picture. Each side must lie between 1 and 1048576 and the lens numbers
    // must be finite; otherwise the answer is E_INVALIDARG and *pRectAutoCrop keeps its content.
    HRESULT GetCropRegion(int32_t nWidth, int32_t nHeight, const LensCorrectRecord* pLensCorrectTask,
                          CropRect* pRectAutoCrop) override;
    // *pWarpPoint is read and then changed in place, so a host that still needs the old point has
    // to copy it first. nStyle has to be LENS_TO_SOURCE or LENS_TO_DESTINATION.
    HRESULT GetWarppedPointSetting(int32_t nWidth, int32_t nHeight, const LensCorrectRecord* pLensCorrectTask,
                                   int32_t nStyle, WarpPoint* pWarpPoint) override;
    HRESULT Query_PerformanceInfo(int32_t lImageID, int32_t lBufferID, uint32_t* pnCount,
                                  PerformanceRecord* pRecords) override;
    // The three mesh queries read the warps kept with the picture, not with one of its buffers,
    // which is why they take no lBufferID.
    HRESULT Mesh_QueryMeshTable(int32_t lImageID, MeshTableInfo* pMeshTable) override;
    HRESULT Mesh_QueryValidMeshPoint(int32_t lImageID, int32_t nWarpMeshID, int32_t nRadius,
                                     MeshPoint* pMeshPoint) override;
    // *pbIsEnable is set only on success, so the HRESULT has to be looked at first.
    HRESULT Mesh_IsEnableAddMeshPoint(int32_t lImageID, int32_t nWarpMeshID, const MeshPoint* pMeshPoint,
                                      int32_t nRadius, int32_t* pbIsEnable) override;
    HRESULT Image_StartRunAllTask(int32_t lImageID, int32_t lBufferID) override;
    // Works on what Image_PushTask has queued for the same picture and buffer. The mask tests push
    // three tasks and then run them with an empty region.
    HRESULT Image_RunAllTask(int32_t lImageID, int32_t lBufferID, ROI region) override;
    HRESULT Image_CancelRunAllTask(int32_t lImageID, int32_t lBufferID) override;
    // One record can serve several pushes: the mask tests fill in the settings once and change
    // just eTaskID between calls.
    HRESULT Image_PushTask(int32_t lImageID, int32_t lBufferID, const TrTaskInfo* pTaskInfo) override;
    HRESULT Image_PopTask(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Image_EraseTask(int32_t lImageID, int32_t lBufferID, uint32_t beginIndex,
                            uint32_t endIndex) override;
    HRESULT Image_ClearTask(int32_t lImageID, int32_t lBufferID) override;
    HRESULT Image_GetTask(int32_t lImageID, int32_t lBufferID, uint32_t index,
                          TrTaskInfo* pTaskInfo) override;
    // Records of this type go to the CMasterImage. With a second overload for EffectInfo, a bare
    // nullptr is ambiguous and needs a cast to one of the pointer types.
    HRESULT Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID, const BaseMaskInfo* pMaskInfo) override;
    // Records of this type go to one buffer's CImage, so that buffer must be registered.
    HRESULT Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID, const EffectInfo* pEffectInfo) override;
    // Expected to give back memory as well: a test adds and clears 100 selections of 10000 runs
    // and lets the heap grow by less than 1,000,000 bytes.
    HRESULT Image_ClearAllEffectInfo(int32_t lImageID, int32_t lBufferID) override;
    // What pParam points to goes with effectID. The other overload, declared with IPixora2, takes
    // a typed BaseMaskClearInfo instead.
    HRESULT Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID, int32_t effectID,
                                  const void* pParam) override;
    HRESULT ReleaseAllLensBlurBuffers() override;
    HRESULT ConfigProperty(int32_t nPropertyID, uint32_t cbValue, const void* pValue) override;

    // IMemoryChunkImageControl
    HRESULT SetImageChunk(int32_t lImageID, const BufferDataChunk* pBufferData, const float& fScale) override;
    // Pictures from SetImage and SetImageChunk share one map, so an identifier used by one is
    // taken for the other, and the lookup here does not tell them apart.
    HRESULT RegisterImageRatioChunk(int32_t lImageID, int32_t lBufferID, float fRatio,
                                    const BufferDataChunk* pRatioBuffer) override;
    HRESULT GetOvUdExpsrImageChunk(const BufferDataChunk* pInput, const BufferDataChunk* pOutput,
                                   const OvUdExpsrSetting* pSetting) override;
    HRESULT GetPixelInfoChunk(const BufferDataChunk* pInput, int32_t x, int32_t y,
                              PixelInfo* pPixelInfo) override;

    // IOpenCLControl
    HRESULT GetDeviceCount(uint32_t* pnDevCount) override;
    HRESULT GetDeviceInfo(uint32_t nCount, OclDevInfo* pDevInfo) override;
    HRESULT SelectDevice(const OclDevInfo* pDevInfo) override;

    // IPixora
    HRESULT RunAllTask(const BufferData* pInput, const BufferData* pOutput) override;
    // No identifier names a picture here. Tasks of this kind are kept in m_TaskManager, apart from
    // those that Image_PushTask adds for a buffer.
    HRESULT PushTask(const TrTaskInfo* pTaskInfo) override;
    HRESULT PopTask(TrTaskInfo* pTaskInfo) override;
    HRESULT EraseTask(uint32_t beginIndex, uint32_t endIndex) override;
    HRESULT ClearTask() override;
    HRESULT GetTask(uint32_t index, TrTaskInfo* pTaskInfo) override;
    HRESULT AddEffectInfo(const EffectInfo* pEffectInfo) override;
    HRESULT ClearAllEffectInfo() override;

    // IPixora2
    HRESULT Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID,
                                  const BaseMaskClearInfo* pMaskClearInfo) override;
    // Goes through the buffer's renderer, so the picture and the buffer have to be registered.
    // Query_OriginalFeaturePoint needs neither and works from the sizes and the record.
    HRESULT Query_FinalFeaturePoints(int32_t lImageID, int32_t lBufferID, FaceFeaturePoints* pFPTs,
                                     int32_t nFaceID) override;
    // The record is const, yet the answer is written through its pPt_InOut, since the record only
    // points to the point.
    HRESULT Query_OriginalFeaturePoint(int32_t nWidth, int32_t nHeight,
                                       const OriginalFeaturePointQuery* pQOriFPtSetting) override;
    HRESULT ReleaseLensBlurBuffers(int32_t lImageID, int32_t lBufferID) override;
    HRESULT CompareEffectVersion(const int32_t* nEffectID_Ori, const int32_t* nEffectVer_Ori, int32_t nOri,
                                 const int32_t* nEffectID_New, const int32_t* nEffectVer_New,
                                 int32_t nNew) override;
    HRESULT Detect_AutoSaturation(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;
    HRESULT Detect_AutoSettings(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) override;

    // ISelectionTool
    HRESULT GetSelectionPath(const BufferData* pMask, uint32_t* pnRunCount) override;
    // Takes no array size, so the host has to provide room for the runs beforehand;
    // GetSelectionPath is the call with a run count to report.
    HRESULT CopySelectionPath(MaskRun* pslPath) override;
    HRESULT SelectionPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData* pMask,
                                uint8_t bInvert) override;
    HRESULT ComposeSelectionAlpha(const BufferData* pInputBGR, const BufferData* pInputAlpha,
                                  const BufferData* pOutput) override;
    HRESULT CombineSelectionMasks(const BufferData* pMask1, const BufferData* pMask2, int32_t eKind,
                                  const void* pSetting, const BufferData* pOutput) override;
    HRESULT GetSelectionBoundary(const BufferData* pMask, uint32_t* pnBoundary) override;
    HRESULT HitTestSelectionPath(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                 uint8_t* pbInside) override;
    HRESULT PostProcessing_Op2(const BufferData* pSource, const BufferData* pDestination) override;
    HRESULT PostProcessing_Op4(const BufferData* pImage, const BufferData* pHard,
                               const BufferData* pMatte) override;
    HRESULT MagicSelection_Begin(const BufferData* pInput) override;
    // None of the MagicSelection calls from here on takes the input buffer again; they have to
    // rely on what MagicSelection_Begin was given.
    HRESULT MagicSelection_End() override;
    HRESULT MagicSelection_Op5(const SelectionStroke* pStroke, SelectionResult* pResult) override;
    HRESULT MagicSelection_Op6() override;
    HRESULT MagicSelection_Op7() override;
    HRESULT MagicSelection_Op8() override;
    HRESULT MagicSelection_Op9() override;
    HRESULT MagicSelection_Op10(SelectionResult* pResult, const SelectionStroke* pStroke, int32_t nValue,
                                int32_t nCount) override;
    HRESULT MagneticLasso_Begin(const BufferData* pInput) override;
    HRESULT MagneticLasso_End() override;
    HRESULT MagneticLasso_Op6(int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op21(SelectionResult* pResult) override;
    HRESULT MagneticLasso_Op5() override;
    // The unnamed parameters belong to the interface's signature; without them override would not
    // compile. The same goes for MagneticLasso_Op10 and MagneticLasso_Op14 below and for
    // AlphaMatting_Op6.
    HRESULT MagneticLasso_Op7(int32_t x, int32_t y, int32_t nMargin, float fPull, uint64_t,
                              uint64_t) override;
    HRESULT MagneticLasso_Op8(int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op9(int32_t* pnEdgeX, int32_t* pnEdgeY, int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op18() override;
    HRESULT MagneticLasso_Op10(uint64_t, LassoPoint* pAnchor, int32_t x, int32_t y, int32_t nReach) override;
    HRESULT MagneticLasso_Op11(int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op12(int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op13(int32_t x, int32_t y) override;
    HRESULT MagneticLasso_Op14(int32_t x, int32_t y, uint64_t, uint64_t) override;
    HRESULT MagneticLasso_Op15() override;
    HRESULT MagneticLasso_GetPathCount(int32_t* pnCount) override;
    // plpPath comes without a length. MagneticLasso_GetPathCount has an int32_t for the count,
    // while its BasicLasso counterpart uses uint32_t.
    HRESULT MagneticLasso_GetPath(LassoPoint* plpPath) override;
    HRESULT MagneticLasso_Op19() override;
    HRESULT MagneticLasso_Op20() override;
    HRESULT BasicLasso_Begin(const BufferData* pCanvas) override;
    HRESULT BasicLasso_End() override;
    HRESULT BasicLasso_AddPoint(int32_t x, int32_t y) override;
    HRESULT BasicLasso_DrawMask(SelectionResult* pResult) override;
    HRESULT BasicLasso_GetPathCount(uint32_t* pnCount) override;
    HRESULT BasicLasso_GetPath(LassoPoint* plpPath) override;
    HRESULT BasicLasso_ClearPath() override;
    HRESULT AlphaMatting_Begin(const BufferData* pInput, const BufferData* pForeImage,
                               const BufferData* pAlphaImage, int32_t nRadius) override;
    HRESULT AlphaMatting_End() override;
    HRESULT AlphaMatting_Op5(int32_t eMode) override;
    HRESULT AlphaMatting_Op6(uint64_t, uint64_t, int32_t nShiftX, int32_t nShiftY, int32_t nThreshold,
                             const BufferData* pPiece) override;
    HRESULT AlphaMatting_Op7(float fSoftness) override;
    HRESULT AlphaMatting_Op8(float fGain, int32_t nLevel) override;
    HRESULT AlphaMatting_Op9(float fShare, int32_t nRadius) override;
    HRESULT AlphaMatting_Op10(int32_t nRadius, uint8_t bGrow) override;
    HRESULT AlphaMatting_Op11(int32_t nRadius, uint8_t bInvert) override;
    HRESULT AlphaMatting_Op12(float fOpacity) override;
    HRESULT AlphaMatting_Op13(float fShare, const BufferData* pBase, const BufferData* pMixed) override;
    HRESULT AlphaMatting_Reserved() override;
    HRESULT AlphaMatting_Op15(const BufferData* pHard, const BufferData* pMatte) override;
    HRESULT AlphaMatting_Op18(const BufferData* pHard, const BufferData* pMatte) override;
    HRESULT AlphaMatting_Op2() override;
    HRESULT AlphaMatting_Op16() override;
    HRESULT AlphaMatting_Op21() override;
    HRESULT AlphaMatting_Op22() override;
    HRESULT ManualBrush_Begin(const BufferData* pMask) override;
    HRESULT ManualBrush_End() override;
    HRESULT ManualBrush_AddPoint(int32_t x, int32_t y, int32_t nRadius, uint8_t bNewStroke, uint8_t bPaint,
                                 const BufferData* pOutput) override;

    // Public but part of no interface: code inside the engine can reach a picture this way, while
    // hosts deal in identifiers.
    std::shared_ptr<CMasterImage> FindImage(int32_t lImageID);  // null for an unknown identifier

private:
    explicit CPixora(IUnknown* pOuter);

    // The name under which code below finds this object's services.
    int64_t ServiceOwner() const { return OwnerOf(this); }

    // The only way to the selection tools, since it does for the calling thread what a HostCall does.
    CSelectionHandler& Tools() const;

    // ---- Configuration ----

    static void m_fnReadRegistry();
    // The constructor calls this after m_fnReadRegistry and AcquireServices. The reading is
    // static, so it needs nothing of the object and can come before the services.
    void ApplyRegistry();
    void SetProperty(int32_t nPropertyID, int32_t nValue);
    void ApplyProperties();
    HRESULT SetThreadAffinity(uint32_t nMask);
    HRESULT SetMaxThreads(int32_t nCount);

    // ---- Images ----

    template <class Buffer>
    HRESULT RegisterImage(const HostCall& call, int32_t lImageID, const Buffer* pBufferData, float fScale);
    // The body stands in engine_images.cpp, so only code there can instantiate it, as it does for
    // BufferData and BufferDataChunk. RegisterImage above follows the same rule.
    template <class Buffer>
    HRESULT RegisterRatio(const HostCall& call, int32_t lImageID, int32_t lBufferID, float fRatio,
                          const Buffer* pRatioBuffer);

    // Answers work(pImage) for a buffer, which lives on meanwhile even if another thread releases its
    // picture. It stands in engine_buffers.h.
    template <class Work>
    HRESULT WithBuffer(const HostCall& call, int32_t lImageID, int32_t lBufferID, Work work);

    // ---- Tasks ----

    // Checks the host's record and translates it. S_FALSE: this engine does not know the task.
    HRESULT m_fnSourceFilter(const TrTaskInfo& info, TaskList& vecPtrTaskInfos, TaskList& vecPtrInfoTasks);

    template <class Take>
    HRESULT AnswerTask(const HostCall& call, TrTaskInfo* pTaskInfo, Take take);

    // Answers detect(image, record) while nothing renders, and records its time if it has a name.
    template <class Detect>
    HRESULT AnswerDetection(const HostCall& call, const char* szName, int32_t lImageID, int32_t lBufferID,
                            TrTaskInfo* pTaskInfo, Detect detect);

    // Each picture is given this member's address through ImageProperty. Members end in reverse
    // order of declaration, so standing above m_mapImage keeps that pointer valid while a picture
    // is destroyed.
    CEffectHandler m_EffectHandler;  // must outlive the images
    const std::unique_ptr<CSelectionHandler> m_SelectionHandler;

    // Where both are needed, this lock is taken before m_csState. FindImage takes m_csState under
    // it, so a thread that held m_csState and waited for this lock could deadlock.
    CriticalSectionObj m_csLock;  // held while images are registered, rendered and released
    std::mutex m_csConfig;        // held while a property reaches all images

    // Not recursive: code that holds it must not call FindImage, which locks it again.
    // RegisterImage therefore looks up first and locks afterwards.
    std::mutex m_csState;  // guards all below; held only to look up or change them
    // Shared ownership lets ReleaseImage take a picture out at once while other threads finish
    // with it. An identifier has at most one picture, because RegisterImage refuses a second.
    std::map<int32_t, std::shared_ptr<CMasterImage>> m_mapImage;
    // RegisterImage hands this block to a new picture under m_csState, so a picture set after a
    // change starts with the new values.
    PropertyBlock m_PropertyBlock = kInitialProperties;
    int32_t m_bInPlaceEffect = 0;
    // Empty before that moment, so a reader has to check that it holds a value.
    std::optional<OclShare> m_OclShare;  // from the moment that OpenCL is first switched on
    CTaskManager m_TaskManager;          // the tasks that belong to no image
};

}  // namespace pixora
