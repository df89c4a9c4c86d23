// The methods of the engine object that nothing stands behind yet. They write nothing.
#include "com/engine_object.h"

namespace pixora {

#define MISSING(name, ...)               \
    HRESULT CPixora::name(__VA_ARGS__) { \
        return E_NOTIMPL;                \
    }

MISSING(RedEyeDetection, const BufferData*, const CropRegion*, RedEyeRecoverySetting*)
MISSING(OvUdExpsrImage, const BufferData*, const BufferData*, const OvUdExpsrSetting*)
MISSING(GetOvUdExpsrImage, const BufferData*, const BufferData*, const OvUdExpsrSetting*)
MISSING(GetPixelInfo, const BufferData*, int32_t, int32_t, PixelInfo*)
MISSING(Detect_Redeye, int32_t, int32_t, TrTaskInfo*)
MISSING(Detect_CloneHeal, int32_t, int32_t, TrTaskInfo*)
MISSING(Detect_AutoTone, int32_t, int32_t, TrTaskInfo*)
MISSING(Detect_AutoWB, int32_t, int32_t, TrTaskInfo*)
MISSING(Detect_AutoDenoise, int32_t, int32_t, TrTaskInfo*)
MISSING(Query_ColorTemperature, int32_t, int32_t, int32_t, int32_t, TrTaskInfo*)
MISSING(Query_TATMapInfo, int32_t, int32_t, int32_t, int32_t, PixelInfo*)
MISSING(Query_ToneCurveTATMapInfo, int32_t, int32_t, int32_t, int32_t, PixelInfo*)
MISSING(Query_PerformanceInfo, int32_t, int32_t, uint32_t*, PerformanceRecord*)
MISSING(Mesh_QueryMeshTable, int32_t, MeshTableInfo*)
MISSING(Mesh_QueryValidMeshPoint, int32_t, int32_t, int32_t, MeshPoint*)
MISSING(Mesh_IsEnableAddMeshPoint, int32_t, int32_t, const MeshPoint*, int32_t, int32_t*)
MISSING(ReleaseAllLensBlurBuffers)
MISSING(GetOvUdExpsrImageChunk, const BufferDataChunk*, const BufferDataChunk*, const OvUdExpsrSetting*)
MISSING(GetPixelInfoChunk, const BufferDataChunk*, int32_t, int32_t, PixelInfo*)
MISSING(Query_FinalFeaturePoints, int32_t, int32_t, FaceFeaturePoints*, int32_t)
MISSING(Query_OriginalFeaturePoint, int32_t, int32_t, const OriginalFeaturePointQuery*)
MISSING(ReleaseLensBlurBuffers, int32_t, int32_t)
MISSING(CompareEffectVersion, const int32_t*, const int32_t*, int32_t, const int32_t*, const int32_t*,
        int32_t)
MISSING(Detect_AutoSaturation, int32_t, int32_t, TrTaskInfo*)
MISSING(Detect_AutoSettings, int32_t, int32_t, TrTaskInfo*)

#undef MISSING

}  // namespace pixora
