/*
 * Judges the records that a host hands over, before the engine works with them. Each CheckRecord
 * overload looks at the fields that matter for its kind of record and puts its answer together
 * from the small helpers above it. Pointers are tested before what they point to, and ranges
 * before the calculations that use them, so the order of the steps matters. A check ends at the
 * first fault it finds, keeps no state and takes its record as const.
 */
#include "com/host_checks.h"

#include <algorithm>

#include "effects/tone/camera_correction.h"
#include "runtime/check.h"
#include "tasks/host_record.h"
#include "tasks/setting.h"
#include "tasks/task_role.h"

namespace pixora {

// Lets AreFinite take points beside plain numbers. A point passes if both of its coordinates are
// finite.
static bool IsFiniteParameter(const FeaturePoint& point) {
    return std::isfinite(point.x) && std::isfinite(point.y);
}

namespace {

template <class... Field>
bool AreFinite(const Field&... fields) {
    // The fold stops at the first field that is not finite.
    return (IsFiniteParameter(fields) && ...);
}

HRESULT Require(bool bValid) {
    return bValid ? S_OK : E_INVALIDARG;
}

// A count of zero or less means an empty array, for which a null pointer is fine: null with 0 or
// -1 gives S_OK, null with 1 gives E_POINTER. A negative count therefore passes, and code that
// walks the array must cope with it.
HRESULT CheckArray(const void* pArray, int32_t nCount) {
    return pArray || nCount <= 0 ? S_OK : E_POINTER;
}

HRESULT CheckFaces(const FaceEffectSetting& faces) {
    return CheckArray(faces.pArray, faces.nArraySize);
}

HRESULT CheckLayout(const BufferLayout& buffer) {
    if (buffer.nWidth < 1 || buffer.nHeight < 1) return E_INVALIDARG;
    // The stride of the working picture, with its eight bytes a pixel, has 32 bits too.
    if (buffer.nWidth > INT32_MAX / 8) return E_INVALIDARG;
    // Has to come before PixelLayoutOf below, which is then asked about formats within the range
    // alone.
    if (!IsWithin(buffer.ePixelFormat, PF_BGR24, PF_GRAY16)) return E_INVALIDARG;
    // Pictures in the working space are used as they are, and tables have an entry for each sample.
    if (buffer.eColorSpace == ROMMRGB_SPACE && !IsBoundary(buffer.nChannelBoundary)) return E_INVALIDARG;
    // The row is measured in 64 bits. Four pixels of four bytes need 16, so a stride of 16 passes
    // and 15 fails. Negative strides fail as well, being less than any row.
    const int64_t nRowBytes = int64_t{buffer.nWidth} * PixelLayoutOf(buffer.ePixelFormat).BytesPerPixel();
    return Require(buffer.nStride >= nRowBytes);
}

// Tests the presence of the entries first and then each entry with isValid. Entry must be the type
// that the host's untyped array really has for this kind of mask, as the cast cannot check it.
template <class Entry, class IsValid>
HRESULT CheckEntries(const BaseMaskInfo& info, IsValid isValid) {
    CHECK_HR(CheckArray(info.pMaskEntries, info.nMaskEntryCount));
    const auto* pEntries = static_cast<const Entry*>(info.pMaskEntries);
    // CheckArray lets negative counts through, so the count is raised to zero here. Otherwise the
    // end would lie before the beginning and all_of would run out of the array. An empty array
    // passes.
    return Require(std::all_of(pEntries, pEntries + std::max(info.nMaskEntryCount, 0), isValid));
}

HRESULT CheckPoints(const FeaturePointsInfo* pFeaturePointsInfo) {
    CHECK_PTR(pFeaturePointsInfo);
    return CheckEntries<FaceFeaturePoints>(*pFeaturePointsInfo, [](const auto& e) {
        return AreFinite(e.lEye, e.rEye, e.nose, e.mouth, e.faceOutline);
    });
}

// Both limits are allowed: 2 by 4096 passes, while 1 by 2 and 2 by 4097 fail.
bool IsGridSize(int32_t nRows, int32_t nColumns) {
    return IsWithin(nRows, 2, 4096) && IsWithin(nColumns, 2, 4096);
}

// Rows and columns count in grid modes only, so a free mesh may carry any numbers there. The grid
// is judged before the points, so a bad grid without points answers E_INVALIDARG.
HRESULT CheckMesh(const MeshData& mesh) {
    constexpr int32_t kGrid = 1;  // all grid modes have this bit
    const bool bGrid = mesh.eMeshMode & kGrid;
    if (bGrid && !IsGridSize(mesh.nRows, mesh.nColumns)) return E_INVALIDARG;
    return CheckArray(mesh.pMeshPoints, mesh.nPointCount);
}

}  // namespace

HRESULT CheckRecord(const TrTaskInfo& info) {
    switch (info.eTaskID) {
        case TASK_TONE_CURVE:
            // One bad curve refuses the whole record, for example a third channel with nMaxValue
            // 65536.
            for (const ChannelSetting& curve : info.toneCurveSetting.channels) CHECK_HR(CheckRecord(curve));
            return S_OK;
        case TASK_TONE_CURVE_RGB:
            return CheckRecord(info.toneCurveRGBSetting);
        case TASK_CAMERA_CORRECT:
            // A negative cell count stands for a grid that is refused, while zero cells pass.
            return Require(CountGridCells(info.cameraCorrectSetting) >= 0);
        case TASK_OBJECT_REMOVE:
            // NaN fails here too, since comparing it with zero gives false. Positive infinity gets
            // past this line.
            return Require(info.objectSetting.fScale > 0);
        case TASK_WRINKLE_REMOVE:
            return Require(info.wrinkleSetting.fScale > 0);
        case TASK_EYE_ENLARGE:
            return CheckFaces(info.eyeEnlargeSetting);
        case TASK_FACE_THINNING:
            return CheckFaces(info.faceThinningSetting);
        case TASK_EYE_BAG_REMOVAL:
            return CheckFaces(info.eyeBagRemovalSetting);
        default:
            if (IsHistogram(info.eTaskID)) CHECK_PTR(info.histogramSetting.pHistogramDist);
            return S_OK;
    }
}

HRESULT CheckRecord(const BufferData& buffer) {
    // Also makes sure that the format is in range before PixelLayoutOf is called with it again.
    CHECK_HR(CheckLayout(buffer));
    // Renders read the block where it is and count its stride in samples.
    return Require(buffer.nStride % PixelLayoutOf(buffer.ePixelFormat).nSampleBytes == 0);
}

HRESULT CheckRecord(const BufferDataChunk& buffer) {
    // Ensures a height of at least one, on which the walk over the row pointers below depends.
    CHECK_HR(CheckLayout(buffer));
    CHECK_PTR(buffer.ppBuffer);
    return Require(std::all_of(buffer.ppBuffer, buffer.ppBuffer + buffer.nHeight,
                               [](const uint8_t* pRow) { return pRow != nullptr; }));
}

HRESULT CheckRecord(const BaseMaskInfo& info) {
    switch (info.effectID) {
        case MASK_TYPE_BRUSH:
            CHECK_HR(CheckArray(info.pBrushPoints, info.nBrushPointCount));
            return CheckArray(info.pMaskEntries, info.nMaskEntryCount);
        case MASK_TYPE_GRADIENT:
            return CheckEntries<GradientInfo>(info,
                                              [](const auto& e) { return AreFinite(e.fDistance, e.fAngle); });
        case MASK_TYPE_SELECTION: {
            CHECK_HR(CheckArray(info.pMaskEntries, info.nMaskEntryCount));
            const auto* pEntries = static_cast<const SelectionMaskInfo*>(info.pMaskEntries);
            // With a count of zero or less the loop does not run, so a null pEntries that
            // CheckArray has let through is not touched.
            for (int32_t i = 0; i < info.nMaskEntryCount; ++i)
                CHECK_HR(CheckArray(pEntries[i].pRuns, pEntries[i].nRunCount));
            return S_OK;
        }
        case MASK_TYPE_ELLIPSE:
            return CheckEntries<EllipseInfo>(info,
                                             [](const auto& e) { return AreFinite(e.dFeather, e.dAngle); });
        case MASK_TYPE_CIRCLE_FOCUS:
            return CheckEntries<CircleFocusInfo>(info, [](const auto& e) {
                return AreFinite(e.fCenterX, e.fCenterY, e.fInnerRadius, e.fOuterRadius, e.fCircleParam);
            });
        case MASK_TYPE_LINEAR_FOCUS:
            return CheckEntries<LinearFocusInfo>(info, [](const auto& e) {
                return AreFinite(e.fCenterX, e.fCenterY, e.fLinearParam, e.fInnerDist, e.fOuterDist);
            });
        case MASK_TYPE_FEATURE_POINTS:
            return CheckPoints(RecordAs<FeaturePointsInfo>(info));
        case MASK_TYPE_WARP: {
            // RecordAs gives null when the object is not the type that its effectID promises, and
            // the host then gets E_POINTER.
            const auto* pLiquifyInfo = RecordAs<LiquifyMaskInfo>(info);
            CHECK_PTR(pLiquifyInfo);
            return CheckArray(pLiquifyInfo->liquifyData.pPoints, pLiquifyInfo->liquifyData.nCount);
        }
        case MASK_TYPE_MESH: {
            const auto* pMeshInfo = RecordAs<MeshDataInfo>(info);
            CHECK_PTR(pMeshInfo);
            return CheckMesh(pMeshInfo->meshData);
        }
        default:
            // The type of the entries is not known here, so just their presence is tested.
            return CheckArray(info.pMaskEntries, info.nMaskEntryCount);
    }
}

HRESULT CheckRecord(const MeshTableInfo& table) {
    return table.pMeshCtlPoints ? Require(IsGridSize(table.nRows, table.nColumns)) : E_POINTER;
}

HRESULT CheckRecord(const EffectInfo& info) {
    if (info.effectID == TASK_BRUSH_LIST)
        return CheckArray(info.brushPoints.pPoints, info.brushPoints.nCount);
    if (info.effectID == TASK_SELECTION) return CheckArray(info.pRuns, info.nRunCount);
    return S_OK;
}

HRESULT CheckRecord(const OriginalFeaturePointQuery& query) {
    CHECK_HR(CheckPoints(query.pFeaturePointsInfo));
    CHECK_PTR(query.pPt_InOut);
    // Both face settings are optional and are checked only when present.
    if (query.pEyeEnlarge) CHECK_HR(CheckFaces(*query.pEyeEnlarge));
    if (query.pFaceThinning) CHECK_HR(CheckFaces(*query.pFaceThinning));
    return Require(AreFinite(*query.pPt_InOut));
}

HRESULT CheckRecord(const ChannelSetting& curve) {
    return Require(IsWithin(curve.nMaxValue, 1, 65535));
}

HRESULT CheckRecord(const GradientEffectSetting& setting) {
    return Require(IsWithin(setting.nCount, 1, 23));
}

HRESULT CheckRecord(const BrushEffectSetting& setting) {
    return Require(IsWithin(setting.nCount, 1, 23));
}

}  // namespace pixora
