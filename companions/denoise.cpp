// The denoise object: it checks and notes what it is told, and leaves the work to cosine_shrink.
#include "pixora/companions/denoise.h"

#include "cosine_shrink.h"
#include "roles.h"
#include "runtime/check.h"
#include "runtime/counted_object.h"
#include "samples.h"

namespace pixora::companions {
namespace {

// Turns a caller's record into rows that point at the caller's own memory; no pixel is copied. On
// failure `rows` stays as it was.
HRESULT ReadRecord(const DenoiseImage* pImage, Rows eRows, PictureRows& rows) {
    CHECK_PTR(pImage);
    CHECK_PTR(pImage->pData);
    if (pImage->nWidth < 1 || pImage->nHeight < 1) return E_INVALIDARG;
    // Here pData is an array of row pointers, which alone say where the rows lie, so format and
    // stride are not looked at.
    if (eRows == Rows::Chunked) {
        rows = {pImage->nWidth, pImage->nHeight, nullptr, 0, static_cast<uint8_t* const*>(pImage->pData)};
        return S_OK;
    }
    if (pImage->nFormat != DenoiseImage::kFormat || !IsStrideOf(pImage->nStride, pImage->nWidth, 4))
        return E_INVALIDARG;
    rows = {pImage->nWidth, pImage->nHeight, static_cast<uint8_t*>(pImage->pData), pImage->nStride};
    return S_OK;
}

// The setters only note values, in any order, and each GetImage does the whole work anew with what
// is noted by then.
class Denoise final : public CountedObject<IDenoise, IID_IDenoise> {
    HRESULT SetImage(const DenoiseImage* pImage) override { return Prepare(pImage, Rows::Contiguous); }
    HRESULT SetImageChunk(const DenoiseImage* pImage) override { return Prepare(pImage, Rows::Chunked); }
    HRESULT SetLAmount(int32_t nLAmount) override { return Set(m_values.nLAmount, nLAmount); }
    HRESULT SetLDetail(int32_t nLDetail) override { return Set(m_values.nLDetail, nLDetail); }
    HRESULT SetLThird(int32_t nLThird) override { return Set(m_values.nLThird, nLThird); }
    HRESULT SetCAmount(int32_t nCAmount) override { return Set(m_values.nCAmount, nCAmount); }
    HRESULT SetCDetail(int32_t nCDetail) override { return Set(m_values.nCDetail, nCDetail); }
    // These three succeed with any value and have no influence on the result.
    HRESULT SetConstant(int32_t) override { return S_OK; }
    HRESULT SetExtra(int32_t) override { return S_OK; }
    HRESULT EndPreparation() override { return S_OK; }

    // The empty picture makes GetImage refuse until an image is set again. The ratio may stay,
    // since Prepare replaces it along with the picture.
    HRESULT Reset() override {
        m_picture = {};
        m_values = {};
        return S_OK;
    }

    HRESULT GetImage(const DenoiseImage* pResult) override {
        PictureRows result;
        CHECK_HR(ReadRecord(pResult, Rows::Contiguous, result));
        const int32_t x = pResult->nStartX, y = pResult->nStartY;
        const PictureRows& picture = m_picture.rows;
        // Subtracting keeps a huge start from overflowing, as x + width could. A result 8 wide
        // fits a picture 20 wide at x from 0 to 12. Without an image the limit is negative, so no
        // place passes.
        if (x < 0 || x > picture.width - result.width || y < 0 || y > picture.height - result.height)
            return E_INVALIDARG;
        const MVRECT rect{x, y, x + result.width, y + result.height};
        return Guarded([&] { return RemoveNoise(m_picture, rect, m_values, m_fRatio, result); });
    }

    HRESULT GetAutoValues(const DenoiseImage* pImage, DenoiseValues* pValues) override {
        return Measure(pImage, Rows::Contiguous, pValues);
    }
    HRESULT GetAutoValuesChunk(const DenoiseImage* pImage, DenoiseValues* pValues) override {
        return Measure(pImage, Rows::Chunked, pValues);
    }

    static float RatioOf(const DenoiseImage& image) {
        // NaN fails both comparisons and so becomes 1 as well.
        return image.resize_ratio > 0 && image.resize_ratio <= 1 ? image.resize_ratio : 1;
    }

    HRESULT Prepare(const DenoiseImage* pImage, Rows eRows) {
        // Cleared first, so that after a refused record GetImage fails instead of denoising the
        // previous picture.
        m_picture = {};
        CHECK_HR(ReadRecord(pImage, eRows, m_picture.rows));
        // The mask also brings negative starts into the period: -3 becomes 29, and 1000 becomes 8.
        m_picture.nGridX = pImage->nStartX & (kGridPeriod - 1);
        m_picture.nGridY = pImage->nStartY & (kGridPeriod - 1);
        m_fRatio = RatioOf(*pImage);
        return S_OK;
    }

    static HRESULT Set(int32_t& nValue, int32_t nNew) {
        if (nNew < 0 || nNew > 100) return E_INVALIDARG;
        nValue = nNew;
        return S_OK;
    }

    // Static, as it neither reads nor changes what the object has noted: the caller must hand the
    // measured values to the setters for them to take effect.
    static HRESULT Measure(const DenoiseImage* pImage, Rows eRows, DenoiseValues* pValues) {
        CHECK_PTR(pValues);
        PictureRows picture;
        CHECK_HR(ReadRecord(pImage, eRows, picture));
        return Guarded([&] { return MeasureNoise(picture, RatioOf(*pImage), *pValues); });
    }

    // Points into the caller's memory, which therefore has to last until the last GetImage.
    GriddedPicture m_picture;
    DenoiseValues m_values;
    float m_fRatio = 1;
};

}  // namespace

HRESULT MakeDenoise(const GUID& riid, void** ppv) {
    return MakeObject<Denoise>(riid, ppv);
}

}  // namespace pixora::companions
