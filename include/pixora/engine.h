// Everything a host asks of the engine.
//
//     SetImage                 makes a picture known under an identifier of the host's choice
//     RegisterImageRatio       adds a buffer with a scaled copy of it, which the host wants to see edited
//     Image_PushTask           adds an edit, or replaces the one of the same kind
//     Image_StartRunAllTask,   render the buffer with all its edits into the memory that the edit
//     Image_RunAllTask         TASK_OUTPUT_BUFFER names
//
// A first render, of the BufferData `photo` into w x h pixels at `result` (host/ shows how to get `engine`):
//
//     engine->SetImage(1, &photo, 1.0f);
//     engine->RegisterImageRatio(1, 1, 1.0f, &photo);
//     TrTaskInfo task;
//     task.eTaskID = TASK_TONE;
//     task.toneSetting.nContrast = 30;
//     engine->Image_PushTask(1, 1, &task);
//     task.eTaskID = TASK_OUTPUT_BUFFER;
//     task.outputBufferSetting = {.pBuffer = result, .nWidth = w, .nHeight = h, .nStride = 4 * w};
//     engine->Image_PushTask(1, 1, &task);
//     engine->Image_StartRunAllTask(1, 1);
//     engine->Image_RunAllTask(1, 1, ROI{});
//
// One habit avoids most traps: for each render clear the list, push all edits, push the output, start, run.
//
// All calls answer S_OK, and yet the picture is not the expected one, when
//   - the record has no eTaskID: only the task that it names is read;
//   - the output was not pushed again: each render uses it up;
//   - a value went back to 0 without Image_ClearTask: exposure, light and HDR of 0 replace no earlier one;
//   - one value of a task is out of range: that switches the whole task off;
//   - the eColorSpace of 16-bit pixels was left at sRGB: a picture comes out white, an output nearly black;
//   - the tasks of one render left out a brush, and with that its strokes were lost: tools that make their
//     brush start full (MaskRef) then cover everything, dodge and burn, teeth and smooth skin do nothing,
//     skin tone and colour splash go on without the strokes, and all others fail;
//   - the eEffectVersion of the record lies before the first one of its task (task_ids.h).
//
// The log on the standard error stream tells why a call failed. To switch it on, name a file with these lines
// in the environment variable PIXORA_REGISTRY:
//
//     [HKEY_LOCAL_MACHINE\SOFTWARE\Morvane\Common\MvPixora]
//     "DumpDebugMsg"=dword:00000001
//
// A new host may skip IBasicAdjustCtrl, with which this file opens, and read on at PropertyID.
//
// Every method answers E_POINTER for a missing record or array and E_INVALIDARG for an unknown image or
// buffer identifier and for records that hold impossible sizes or numbers; nothing is changed then. The
// comments name what else can happen. E_OUTOFMEMORY is possible everywhere.
//
// Records are read during the call and never kept; their reserved fields stay as a fresh record has them.
// Pixels belong to the host: those of a picture and its buffers stay in place and unchanged until
// ReleaseImage and UnregisterImageRatio.
//
// Methods may be called from any thread. While a buffer renders, all calls for it wait, except
// Image_CancelRunAllTask. So do renders, Image_StartRunAllTask and detections for other buffers,
// ConfigProperty, and all that sets, registers or releases. An engine object renders one buffer at a time, on
// all its workers, so a slider waits while it exports; what shall render side by side needs an engine object
// each.
//
// A forked child may go on with the engine objects of its parent, if none was at work when it was forked.
// Where the parent has used OpenCL, the child first switches PROPERTY_OPENCL off.
#pragma once

#include <cstdint>

#include "pixora/com.h"
#include "pixora/image.h"
#include "pixora/masks.h"
#include "pixora/results.h"
#include "pixora/task_info.h"

namespace pixora {

// Lets the compiler warn of a call, and an editor strike it out.
#define PIXORA_USE_INSTEAD(method) [[deprecated("edits nothing; use " #method)]]

// Adjustments of whole buffers, made for older hosts. Only those that say so do something; the others leave
// an unedited copy in the output and answer E_NOTIMPL. Push a task in their place. An output of
// another size gets nothing, and a success becomes E_FAIL. E_FAIL too for a buffer without pixels or with
// fewer than four channels.
class IBasicAdjustCtrl : public IUnknown {
public:
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT AdjustWhiteBalance(const BufferData* pInput, const BufferData* pOutput,
                                       const WhiteBalanceSetting* pSetting) = 0;

    // Looks for a pupil in the region and answers it in pRecovery; its thresholds are made for 8 bits. E_FAIL
    // for a region outside and for a grey or 3-channel picture, E_INVALIDARG for an empty region.
    virtual HRESULT RedEyeDetection(const BufferData* pInput, const CropRegion* pRegion,
                                    RedEyeRecoverySetting* pRecovery) = 0;

    // S_OK, but nothing is done.
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT RedEyeRecovery(const BufferData* pInput, const BufferData* pOutput,
                                   const RedEyeRecoverySetting* pSetting) = 0;

    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT AdjustToneSetting(const BufferData* pInput, const BufferData* pOutput,
                                      const ToneSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT AdjustToneLevel(const BufferData* pInput, const BufferData* pOutput,
                                    const LevelSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT AdjustClarity(const BufferData* pInput, const BufferData* pOutput,
                                  const ClaritySetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT AdjustHSLColor(const BufferData* pInput, const BufferData* pOutput,
                                   const HSLColorSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT CropRotate(const BufferData* pInput, const BufferData* pOutput,
                               const CropRegion* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT RemoveNoise(const BufferData* pInput, const BufferData* pOutput,
                                const NoiseSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT GetResizeSharpSetting(int32_t nSrcWidth, int32_t nSrcHeight, int32_t nDstWidth,
                                          int32_t nDstHeight, SharpnessSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT SetSharpeness(const BufferData* pInput, const BufferData* pOutput,
                                  const SharpnessSetting* pSetting, int32_t bAuto) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT ApplyVignetteEffect(const BufferData* pInput, const BufferData* pOutput,
                                        const VignetteSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT SetBlackWhite(const BufferData* pInput, const BufferData* pOutput,
                                  const BWSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT SpotRemove(const BufferData* pInput, const BufferData* pOutput,
                               const SpotSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Detect_CloneHeal)
    virtual HRESULT SpotRemoveDetection(const BufferData* pInput, SpotSetting* pSetting) = 0;

    // Counts the levels of the region. E_INVALIDARG for limits above 255, E_FAIL for a region outside.
    virtual HRESULT GetHistogram(const BufferData* pInput, const CropRegion* pRegion,
                                 HistogramDist* pHistogramDist) = 0;

    PIXORA_USE_INSTEAD(GetHistogram)
    virtual HRESULT GetHistogramStrategy() = 0;  // S_OK, but nothing is done
    PIXORA_USE_INSTEAD(Detect_AutoTone)
    virtual HRESULT GetAutoToneSetting(const BufferData* pInput, ToneSetting* pToneSetting) = 0;
    PIXORA_USE_INSTEAD(Detect_AutoTone)
    virtual HRESULT GetToneSettingInfo(ToneSetting* pToneSetting) = 0;
    PIXORA_USE_INSTEAD(Detect_AutoWB)
    virtual HRESULT GetAutoWhiteBalance() = 0;  // E_FAIL

    // These work on the region of the input's descriptor.
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT WhiteBalanceEffect(const BufferData* pInput, const BufferData* pOutput,
                                       const WhiteBalanceSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT ToneEffect(const BufferData* pInput, const BufferData* pOutput,
                               const ToneSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT ClarityEffect(const BufferData* pInput, const BufferData* pOutput,
                                  const ClaritySetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT LevelEffect(const BufferData* pInput, const BufferData* pOutput,
                                const LevelSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT VignetteEffect(const BufferData* pInput, const BufferData* pOutput,
                                   const VignetteSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT HSLColorEffect(const BufferData* pInput, const BufferData* pOutput,
                                   const HSLColorSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT BlackWhiteEffect(const BufferData* pInput, const BufferData* pOutput,
                                     const BWSetting* pSetting) = 0;

    // Copies the picture and paints the pixels of its region that are too bright or too dark; with
    // PROPERTY_IN_PLACE_EFFECT in a 16-bit input too. E_INVALIDARG for limits or colours out of range and for
    // an output of another size.
    virtual HRESULT OvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                                   const OvUdExpsrSetting* pSetting) = 0;

    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT SharpnessEffect(const BufferData* pInput, const BufferData* pOutput,
                                    const SharpnessSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT SpotRemoveEffect(const BufferData* pInput, const BufferData* pOutput,
                                     const SpotSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT RedEyeRecoveryEffect(const BufferData* pInput, const BufferData* pOutput,
                                         const RedEyeRecoverySetting* pSetting) = 0;  // S_OK, nothing is done
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT GradientEffect(const BufferData* pInput, const BufferData* pOutput,
                                   const GradientEffectSetting* pSetting) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT BrushEffect(const BufferData* pInput, const BufferData* pOutput,
                                const BrushEffectSetting* pSetting, const BrushPointList* pPoints) = 0;

    PIXORA_USE_INSTEAD(GetToneCurveInfo)
    virtual HRESULT GetToneMappingInfo(ToneMappingInfo* pMappingInfo) = 0;

    // The table of a tone curve, as a host draws it. E_INVALIDARG for points or splits that share an entry.
    virtual HRESULT GetToneCurveInfo(const ChannelSetting* pCurveSetting, ToneMappingInfo* pMappingInfo) = 0;

    // The same for one channel of three: eChannel 0 red, 1 green, 2 blue.
    virtual HRESULT GetToneCurveSplitInfo(ToneCurveSetting curveSetting, ToneMappingInfo* pMappingInfo,
                                          int32_t eChannel) = 0;

    // The temperature in kelvin of an sRGB colour (red, green, blue, 0..nChannelBoundary), and a relative
    // tint. A white balance does not take them: for one that makes the colour neutral there is
    // Query_ColorTemperature. The boundary is 1..65535.
    virtual HRESULT GetDropperWhiteBalance(const double* dDropperRGB, double* dTemperatureVal,
                                           double* dTintVal, int32_t nChannelBoundary) = 0;

    // Colour temperature in kelvin, and tint, of a white point given as CIE X, Y, Z.
    virtual HRESULT GetWhitePointValue(const double* dXYZ, double* pdTemperature, double* pdTint) = 0;

    // As OvUdExpsrImage, but copies the region alone. Input and output region may lie at different places but
    // have the same size, E_INVALIDARG otherwise; an empty region stands for the whole buffer.
    virtual HRESULT GetOvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                                      const OvUdExpsrSetting* pSetting) = 0;

    // Fills RGB and, where the record asks for them, ROMMRGB and HSV. E_FAIL for a position outside the
    // buffer and for a pixel format without rendering.
    virtual HRESULT GetPixelInfo(const BufferData* pInput, int32_t x, int32_t y, PixelInfo* pPixelInfo) = 0;

protected:
    ~IBasicAdjustCtrl() = default;
};

// What ConfigProperty sets. Each value is one int32_t; switches are 0 or 1, and their comments begin with the
// default. A value in the configuration store fixes its property: the call then succeeds without effect.
// Set them before SetImage: a call reaches the buffers that exist, but a new buffer starts with the values of
// the time when its picture was set. PROPERTY_THREADED_KERNELS, PROPERTY_PERFORMANCE and
// PROPERTY_OPENCL_LEVEL hold for all engines of the process.
//
// Caches are for one picture at a time. Switch them on once its preview is registered, register the buffer
// for the export after that, and switch them off when the picture is released: on 48 megapixels this spares
// the export 900 MB.
enum PropertyID : int32_t {
    PROPERTY_IN_PLACE_EFFECT = 1,     // 0; OvUdExpsrImage paints a 16-bit input too
    PROPERTY_CACHE_IMAGE = 2,         // 0; keep rendered steps for the next render
    PROPERTY_BLOCK_PROCESSING = 3,    // 1; render in blocks, which takes less memory
    PROPERTY_MULTI_THREAD = 4,        // 1; off, the calling thread renders alone
    PROPERTY_CACHE_DATA = 5,          // 0; keep masks and tables for the next render
    PROPERTY_FAST_MASK = 6,           // 0; render only what new brush points touch, unless a histogram is
                                      // asked for or noise removed
    PROPERTY_ALL_CACHES = 7,          // sets both caches and the fast mask
    PROPERTY_VIDEO_MODE = 8,          // 0; for films: from effect version 4 on, fill light and recovery stay
                                      // even from frame to frame, and look different; noise and HDR that are
                                      // pushed while it is on belong to a film
    PROPERTY_THREADED_KERNELS = 9,    // 1; several threads share each step of a block
    PROPERTY_OPENCL = 16,             // 0; effects that can do so run on the device of SelectDevice
    PROPERTY_PERFORMANCE = 17,        // 0; record times for Query_PerformanceInfo
    PROPERTY_REGENERATE_DATA = 18,    // 0; compute masks and tables anew for every render
    PROPERTY_BLOCK_DIVIDE_SIZE = 19,  // 0; 1 cuts regions of 36 megapixels and more into smaller blocks
    PROPERTY_THREAD_AFFINITY = 21,    // bit n: workers may use processor n; 0 for all
    PROPERTY_MAX_THREADS = 22,        // workers; can only fall (E_FAIL), until 0 brings all back
    PROPERTY_OPENCL_LEVEL = 23,       // 0..4 for OpenCL 1.0, 1.1, 1.2, 2.0, 2.1; SelectDevice sets it too
};

class IPixoraConfig : public IBasicAdjustCtrl {
public:
    // ---- Pictures and their buffers ----

    // fScale is the size of the picture that coordinates refer to, divided by the size of this one;
    // usually 1. E_INVALIDARG when the identifier is taken, and for a scale that is not above 0. Effects that
    // measure the whole picture read these pixels, and fail where RegisterImageRatio would refuse the format.
    // They also count colours beneath transparent pixels. Recovery and fill light follow the histogram, so an
    // engine that exports gets the same pixels here as the one that showed the preview. A render needs a
    // buffer too, which may have the same ones.
    virtual HRESULT SetImage(int32_t lImageID, const BufferData* pBufferData, const float& fScale) = 0;

    // fRatio is the size of the buffer divided by that of the picture, above 0. E_FAIL when the identifier is
    // taken. A buffer in ROMMRGB_SPACE is read where it is; of one in sRGB the engine keeps a converted copy,
    // 8 bytes a pixel. E_NOTIMPL for anything but PF_BGRA64, or PF_BGRA32 in SRGB_SPACE.
    virtual HRESULT RegisterImageRatio(int32_t lImageID, int32_t lBufferID, float fRatio,
                                       const BufferData* pRatioBuffer) = 0;

    virtual HRESULT UnregisterImageRatio(int32_t lImageID, int32_t lBufferID) = 0;  // E_FAIL: unknown buffer

    // With all its buffers. With the last picture goes the memory that was kept for the next render: whoever
    // has many small pictures to render, as of a film, sets the next one first.
    virtual HRESULT ReleaseImage(int32_t lImageID) = 0;
    virtual HRESULT ReleaseAllImage() = 0;

    // ---- Detections: the answer stands in the named record of *pTaskInfo ----
    //
    // They see the edits that come before their own, work in the eEffectVersion of the record, and change
    // neither the task list nor a cancel. After a failure the record is as it was.
    //
    // Places of detections, queries and histograms are pixels of the buffer, while a push takes those of the
    // picture: on a preview the host scales a found pupil or spot before it pushes it.

    // Searches the upright box around redEyeDetectionSetting and fills redEyeRecoverySetting. It always finds
    // something: see nDetectionLevel. Faces are as the last render of the buffer showed them. E_INVALIDARG
    // for a rectangle that is empty or reaches outside.
    virtual HRESULT Detect_Redeye(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // Finds the source of spotSetting in the unedited picture, within an upright crop. E_FAIL for a spot
    // without a size, E_INVALIDARG for one far outside.
    virtual HRESULT Detect_CloneHeal(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // toneSetting, with a brightness of 0.
    virtual HRESULT Detect_AutoTone(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // whiteBalanceSetting, whose white point the host sets before.
    virtual HRESULT Detect_AutoWB(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // noiseSetting; not from a thumbnail, where texture passes for noise. E_INVALIDARG below version 5.
    virtual HRESULT Detect_AutoDenoise(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // ---- Queries ----

    // White balance that makes the unedited pixel neutral: temperature and tint of whiteBalanceSetting, whose
    // white point the host sets before. E_INVALIDARG outside the picture.
    virtual HRESULT Query_ColorTemperature(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                                           TrTaskInfo* pTaskInfo) = 0;

    // What the last render recorded for TASK_HSL_TAT_MAP and TASK_TONE_CURVE_TAT_MAP. E_FAIL when it recorded
    // nothing at this place. With PROPERTY_FAST_MASK, a render that only adds dabs leaves it as it was.
    virtual HRESULT Query_TATMapInfo(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                                     PixelInfo* pPixelInfo) = 0;
    virtual HRESULT Query_ToneCurveTATMapInfo(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y,
                                              PixelInfo* pPixelInfo) = 0;

    // The largest part of a corrected picture without empty corners, in the picture's proportions: all of it
    // for a lens profile alone and for a negative distortion. Here and in the next method, a side outside 1
    // to 2^20 and a value that is not finite give E_INVALIDARG. Any thread may ask, also during a render.
    virtual HRESULT GetCropRegion(int32_t nWidth, int32_t nHeight, const LensCorrectRecord* pLensCorrectTask,
                                  CropRect* pRectAutoCrop) = 0;

    // Moves a point with the lens correction: nStyle 1 from the source to the corrected picture, 0 back;
    // E_INVALIDARG for others. An arrow moves along, else a radius, which at most doubles.
    virtual HRESULT GetWarppedPointSetting(int32_t nWidth, int32_t nHeight,
                                           const LensCorrectRecord* pLensCorrectTask, int32_t nStyle,
                                           WarpPoint* pWarpPoint) = 0;

    // Without pRecords answers how many records there are. Otherwise *pnCount is the room in pRecords and
    // becomes the number of records written. S_FALSE, with nothing written, while PROPERTY_PERFORMANCE
    // is off.
    virtual HRESULT Query_PerformanceInfo(int32_t lImageID, int32_t lBufferID, uint32_t* pnCount,
                                          PerformanceRecord* pRecords) = 0;

    // Copies the control points of a mesh. E_INVALIDARG when they need more room than the record offers, and
    // for an unknown mesh, in whose place a regular grid of the offered size is written.
    virtual HRESULT Mesh_QueryMeshTable(int32_t lImageID, MeshTableInfo* pMeshTable) = 0;

    // Moves the destination of a dragged point to the nearest place where the mesh does not fold, or to where
    // the point is if its neighbours leave it no room of nRadius. E_INVALIDARG: its source is no control
    // point.
    virtual HRESULT Mesh_QueryValidMeshPoint(int32_t lImageID, int32_t nWarpMeshID, int32_t nRadius,
                                             MeshPoint* pMeshPoint) = 0;

    // Whether a point can be added at its destination: not within nRadius of both a row and a column.
    // E_INVALIDARG outside the picture. For both methods an unknown or closed mesh is the four corners.
    virtual HRESULT Mesh_IsEnableAddMeshPoint(int32_t lImageID, int32_t nWarpMeshID,
                                              const MeshPoint* pMeshPoint, int32_t nRadius,
                                              int32_t* pbIsEnable) = 0;

    // ---- Edits and renders ----

    // Announces a render and takes back an earlier cancel. Waits for a running render.
    virtual HRESULT Image_StartRunAllTask(int32_t lImageID, int32_t lBufferID) = 0;

    // Returns when the region is rendered. On a failure the output may hold some finished blocks. Unless it
    // was refused, a failed or cancelled render has used up the output and the queries and forgotten masks,
    // like any other. With OpenCL on, each failure of a render is PIXORA_E_OPENCL. A region may reach one
    // pixel past the border, with an upright crop only on the right and below: the output then holds the
    // clipped rectangle, or, with a crop, repeats the border. With TASK_POST_VIGNETTE, keep within the crop
    // or, without one, the picture. E_INVALIDARG for a region that reaches further, and for a buffer without
    // pixels.
    virtual HRESULT Image_RunAllTask(int32_t lImageID, int32_t lBufferID, ROI region) = 0;

    // Makes a running render stop soon. It then answers like any other failure, E_FAIL or with OpenCL on
    // PIXORA_E_OPENCL, as do all later ones until Image_StartRunAllTask. Never waits for a render.
    virtual HRESULT Image_CancelRunAllTask(int32_t lImageID, int32_t lBufferID) = 0;

    // Adds the edit that eTaskID names, or replaces the one of the same task. An unknown task is passed over
    // with S_OK, as is one that lacks so early an effect version.
    //
    // The order of the pushes matters only among spots and objects, and where several tasks set the same.
    // Coordinates are rounded to pixels of the buffer; Image_GetTask tells how large the output of a crop is.
    //
    // Of exposures the last that is not 0 counts; of local ones, and of recovery, fill light and HDR, the
    // last record that has any. So TASK_TONE_MASK and TASK_EXPOSURE_MASK take the same masks. Exposures are
    // applied in the highest of their versions since the list was cleared, and the record of masks counts as
    // version 4 at most. So with local exposures always push TASK_TONE too, if need be a neutral one:
    // otherwise the first touch of contrast changes what was painted, a middle grey under 1 EV by 12 levels.
    //
    // Every push of a spot, red eye, mesh or liquify adds to the earlier ones. To change or remove one, clear
    // the list and push the others anew: only the spots that this changes are made again.
    //
    // Places of spots and objects are those of the unwarped picture, so a host shows it without its warps
    // while the user places them. Objects lie above all spots. Masks, analyses and mended red eyes do not
    // follow a warp. Red eyes are found on the picture with its warps and larger eyes: where either changes
    // an eye that was mended, the host has it found anew.
    //
    // Face tasks are pushed for each render, like the output, and leave the list whatever it answers. Until
    // then they add up, also those of one kind: where a slider moves again before the render, clear the list
    // first. They work on the unedited picture, and cost nothing while they stay the same. A render answers
    // E_FAIL for a face that has an amount and no points.
    virtual HRESULT Image_PushTask(int32_t lImageID, int32_t lBufferID, const TrTaskInfo* pTaskInfo) = 0;

    // The task list is sorted as it will run and holds the engine's own steps too. Pop takes its last task;
    // from an empty list it answers S_OK and leaves the record alone. Positions come back in pixels of the
    // buffer. Tasks that a host does not push may answer E_NOTIMPL or E_INVALIDARG in place of a record: a
    // search goes on until E_FAIL. Erase removes the tasks from beginIndex up to endIndex, without the
    // latter, or nothing if the list ends before. One push can make several tasks: to take an edit back,
    // clear the list.
    //
    // To render an edit again, a host keeps its own records: spots, objects and warps do not come back from
    // here, light comes with its oldest look, camera correction without its exposure, and from a preview
    // sharpness with smaller radii and noise removal with the preview's resize_ratio.
    virtual HRESULT Image_PopTask(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;
    virtual HRESULT Image_EraseTask(int32_t lImageID, int32_t lBufferID, uint32_t beginIndex,
                                    uint32_t endIndex) = 0;
    virtual HRESULT Image_ClearTask(int32_t lImageID, int32_t lBufferID) = 0;
    virtual HRESULT Image_GetTask(int32_t lImageID, int32_t lBufferID, uint32_t index,
                                  TrTaskInfo* pTaskInfo) = 0;  // E_FAIL for an index beyond the list

    // ---- Masks, face points and warps, which tasks refer to ----
    //
    // These calls wait for a running render of the buffer; warps do not, and count from the next. A record
    // that is refused leaves nothing. A render that needs a mask which is not there answers E_INVALIDARG; a
    // brush mask is there once it has a BrushMaskInfo, or while a task names it that decides how it starts.
    //
    // Masks and face points belong to one buffer. A mask is forgotten by the first render, also a cancelled
    // one, whose tasks no longer name it, if those of the render before did; selections stay. A task names
    // its masks also while its amount is 0.

    // Brush strokes also reach the reduced picture in which skin tone and colour splash look for their
    // colours. All buffers share it, and each BaseMaskInfo adds its strokes to it, even if they are there
    // already. So before the strokes of a mask are sent once more, to whichever buffer, a BrushMaskClearInfo
    // with bInfoImage takes them there; or, where another thread may render meanwhile, they come under a new
    // identifier. They also go once no buffer has strokes of their mask or names it, now or in its last
    // render.
    virtual HRESULT Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID,
                                        const BaseMaskInfo* pMaskInfo) = 0;

    // Reaches this buffer alone, as the two methods below do with masks.
    virtual HRESULT Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID,
                                        const EffectInfo* pEffectInfo) = 0;

    // Removes the strokes of all brush masks, selections, liquify strokes and meshes. Each BrushMaskInfo
    // stays, as do gradients, ellipses, focus and raw masks.
    virtual HRESULT Image_ClearAllEffectInfo(int32_t lImageID, int32_t lBufferID) = 0;

    // pParam points to the int32_t identifier of a brush mask (MASK_TYPE_BRUSH, TASK_BRUSH, TASK_BRUSH_LIST)
    // or mesh (MASK_TYPE_MESH), or to a LiquifyPointSetting (MASK_TYPE_WARP). S_OK for an unknown buffer.
    virtual HRESULT Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID, int32_t effectID,
                                          const void* pParam) = 0;

    // Does ReleaseLensBlurBuffers for all buffers and ends the effects' engines. Waits for a running render.
    virtual HRESULT ReleaseAllLensBlurBuffers() = 0;

    // nPropertyID is a PropertyID, cbValue 4 and pValue an int32_t. E_FAIL for another size; E_INVALIDARG for
    // an unknown property, and for an affinity with a processor that the process may not use.
    virtual HRESULT ConfigProperty(int32_t nPropertyID, uint32_t cbValue, const void* pValue) = 0;

protected:
    ~IPixoraConfig() = default;
};

// The same for pictures whose rows lie apart.
class IMemoryChunkImageControl : public IPixoraConfig {
public:
    virtual HRESULT SetImageChunk(int32_t lImageID, const BufferDataChunk* pBufferData,
                                  const float& fScale) = 0;

    // For the buffers of a picture that was set with SetImageChunk, and only for those: E_INVALIDARG where
    // the two kinds meet. The buffer is PF_BGRA64 in ROMMRGB_SPACE, E_NOTIMPL otherwise.
    virtual HRESULT RegisterImageRatioChunk(int32_t lImageID, int32_t lBufferID, float fRatio,
                                            const BufferDataChunk* pRatioBuffer) = 0;

    // Whole buffers of the same size.
    virtual HRESULT GetOvUdExpsrImageChunk(const BufferDataChunk* pInput, const BufferDataChunk* pOutput,
                                           const OvUdExpsrSetting* pSetting) = 0;
    virtual HRESULT GetPixelInfoChunk(const BufferDataChunk* pInput, int32_t x, int32_t y,
                                      PixelInfo* pPixelInfo) = 0;

protected:
    ~IMemoryChunkImageControl() = default;
};

// OpenCL devices. All three answer PIXORA_E_OPENCL when OpenCL fails. Before its first SetImage, a host that
// wants the first device writes
//
//     const int32_t on = 1;
//     OclDevInfo device;
//     engine->ConfigProperty(PROPERTY_OPENCL, sizeof(on), &on);
//     if (SUCCEEDED(engine->GetDeviceInfo(1, &device)) && device.name[0]) engine->SelectDevice(&device);
class IOpenCLControl : public IMemoryChunkImageControl {
public:
    virtual HRESULT GetDeviceCount(uint32_t* pnDevCount) = 0;

    // nCount is the room in pDevInfo. Records beyond the number of devices stay as they are.
    virtual HRESULT GetDeviceInfo(uint32_t nCount, OclDevInfo* pDevInfo) = 0;

    // Only nIndex is read. Holds for all engine objects of the process; ignored while PROPERTY_OPENCL is off.
    virtual HRESULT SelectDevice(const OclDevInfo* pDevInfo) = 0;

protected:
    ~IOpenCLControl() = default;
};

// A task list that belongs to no picture, and from which nothing is rendered. Tasks stay in the order of
// their pushes, and none replaces another.
class IPixora : public IOpenCLControl {
public:
    // Edits nothing: the output gets a copy of the input, as from the methods of IBasicAdjustCtrl. S_OK for a
    // list that holds at most red eyes, else S_FALSE.
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT RunAllTask(const BufferData* pInput, const BufferData* pOutput) = 0;
    PIXORA_USE_INSTEAD(Image_PushTask)
    virtual HRESULT PushTask(const TrTaskInfo* pTaskInfo) = 0;  // E_INVALIDARG for an unknown task
    virtual HRESULT PopTask(TrTaskInfo* pTaskInfo) = 0;  // S_OK without an answer when the list is empty
    virtual HRESULT EraseTask(uint32_t beginIndex, uint32_t endIndex) = 0;  // S_FALSE: no such range
    virtual HRESULT ClearTask() = 0;
    virtual HRESULT GetTask(uint32_t index, TrTaskInfo* pTaskInfo) = 0;  // E_FAIL beyond the list's end
    virtual HRESULT AddEffectInfo(const EffectInfo* pEffectInfo) = 0;    // E_NOTIMPL
    virtual HRESULT ClearAllEffectInfo() = 0;                            // E_NOTIMPL

protected:
    ~IPixora() = default;
};

#undef PIXORA_USE_INSTEAD

class IPixora2 : public IPixora {
public:
    using IPixora::Image_ClearEffectInfo;

    // The type of the record belongs to its effectID, E_POINTER otherwise and for an unknown buffer.
    virtual HRESULT Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID,
                                          const BaseMaskClearInfo* pMaskClearInfo) = 0;

    // Where the last successful render with a face task put the points of a face, about, in pixels of the
    // picture also for a preview; all zero for a face that it did not know. nFaceID of the record stays.
    virtual HRESULT Query_FinalFeaturePoints(int32_t lImageID, int32_t lBufferID, FaceFeaturePoints* pFPTs,
                                             int32_t nFaceID) = 0;

    // Where a point of a picture of this size lay before the face effects moved it. Negative amounts count
    // as 0. E_INVALIDARG for a face that cannot be thinned; the point then stays.
    virtual HRESULT Query_OriginalFeaturePoint(int32_t nWidth, int32_t nHeight,
                                               const OriginalFeaturePointQuery* pQOriFPtSetting) = 0;

    // Gives back the blurred blocks that lens blur keeps for this buffer. E_INVALIDARG for an unknown one.
    virtual HRESULT ReleaseLensBlurBuffers(int32_t lImageID, int32_t lBufferID) = 0;

    // Whether a picture edited with the first list of tasks looks the same with the second: S_OK if so,
    // S_FALSE if not and for a null array. Each list is a count of TaskIDs with their effect versions. A
    // version counts as different only where the new one is 7 or more.
    virtual HRESULT CompareEffectVersion(const int32_t* nEffectID_Ori, const int32_t* nEffectVer_Ori,
                                         int32_t nOri, const int32_t* nEffectID_New,
                                         const int32_t* nEffectVer_New, int32_t nNew) = 0;

    // saturationSetting. E_INVALIDARG below version 8.
    virtual HRESULT Detect_AutoSaturation(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

    // Noise, white balance, tone and saturation at once, in the latest version and from 5000 K; not from a
    // thumbnail either. White balance and tone are pushed on the way, and stay also after a failure; the
    // record then holds what was found.
    virtual HRESULT Detect_AutoSettings(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) = 0;

protected:
    ~IPixora2() = default;
};

}  // namespace pixora
