// Questions about a lens correction. They need no picture and share nothing, so they take no lock.
#include <cmath>

#include "com/engine_object.h"
#include "geometry/lens_model.h"
#include "runtime/guarded.h"

namespace pixora {
namespace {

// Calls ask(geometry) if the host's numbers make one.
template <class Ask>
HRESULT AskLens(int32_t nWidth, int32_t nHeight, const LensCorrectRecord& record, Ask ask) {
    // 1 << 20 is 1048576: a side of that length passes, 1048577 is refused.
    constexpr int32_t kLongestSide = 1 << 20;
    CLensCorrectSetting setting;
    setting.ReadRecord(record);
    // The smaller side shows whether either is below 1, the larger whether either is too long.
    // Since ask runs only after this test, refused input leaves the host's output record
    // untouched.
    if (std::min(nWidth, nHeight) < 1 || std::max(nWidth, nHeight) > kLongestSide || !setting.IsFinite())
        return E_INVALIDARG;
    ask(LensGeometry(setting, nWidth, nHeight));
    return S_OK;
}

}  // namespace

HRESULT CPixora::GetCropRegion(int32_t nWidth, int32_t nHeight, const LensCorrectRecord* pLensCorrectTask,
                               CropRect* pRectAutoCrop) {
    return Guarded([&]() -> HRESULT {
        CHECK_PTR(pLensCorrectTask);
        CHECK_PTR(pRectAutoCrop);
        const auto crop = [&](const LensGeometry& lens) { *pRectAutoCrop = lens.GetCropRegion(); };
        return LOG_HR(AskLens(nWidth, nHeight, *pLensCorrectTask, crop));
    });
}

HRESULT CPixora::GetWarppedPointSetting(int32_t nWidth, int32_t nHeight,
                                        const LensCorrectRecord* pLensCorrectTask, int32_t nStyle,
                                        WarpPoint* pWarpPoint) {
    return Guarded([&]() -> HRESULT {
        CHECK_PTR(pLensCorrectTask);
        CHECK_PTR(pWarpPoint);
        // nStyle becomes a LensDirection below without a further look, so other values have to be
        // turned away here.
        if (nStyle != LENS_TO_SOURCE && nStyle != LENS_TO_DESTINATION) return E_INVALIDARG;
        // The point is both input and output: its length and angle are read here and MapPoint then
        // works on it in place, so they must be finite beforehand.
        if (!std::isfinite(pWarpPoint->fLength) || !std::isfinite(pWarpPoint->fAngle)) return E_INVALIDARG;
        const auto move = [&](const LensGeometry& lens) {
            lens.MapPoint(LensDirection{nStyle}, *pWarpPoint);
        };
        return LOG_HR(AskLens(nWidth, nHeight, *pLensCorrectTask, move));
    });
}

}  // namespace pixora
