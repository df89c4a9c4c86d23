// The denoiser of the companion modules: it takes grain and coloured blotches out of a picture.
//
// Prepare it with a picture and the five values, then ask for as many rectangles as you like. A denoised
// pixel depends on the 44 pixels around it and on its place in the picture, so rectangles fit together
// without a seam. So do parts of a picture that are prepared one by one, if each tells where it begins and
// has that margin. All editions give the same pixels.
#pragma once

#include <cstdint>

#include "pixora/companions/module.h"

namespace pixora {

// Pixels are four linear 16-bit samples: blue, green, red, alpha. They stay the caller's.
struct DenoiseImage {
    static constexpr int32_t kFormat = 1;

    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;        // bytes from row to row; 1 for a chunk image
    int32_t nFormat = kFormat;  // not read for a chunk image
    void* pData = nullptr;      // the first pixel; for a chunk image nHeight pointers to rows
    float resize_ratio = 1.0f;  // a reduced picture has that much less noise; outside (0, 1] it counts as 1
    int32_t nStartX = 0;        // GetImage: where the rectangle begins in what was prepared; SetImage and
    int32_t nStartY = 0;        // SetImageChunk: where that begins in the whole picture, if it is a part
    int32_t raw_iso_speed = 0;  // no influence
};
static_assert(sizeof(DenoiseImage) == 40);

// Each is 0..100. An amount is the noise to remove: its deviation in a channel, where each has its own, in
// thousandths of the range of the samples' square roots. One for luminance grows faster above 60, up to a
// deviation of 150 at 100. One for colour counts 1.9 times, since the samples show colour noise that much
// weaker than the sRGB in which it is removed. A detail of 100 keeps half of what would be removed.
struct DenoiseValues {
    int32_t nLAmount = 0;  // luminance; 0 leaves it alone
    int32_t nLDetail = 0;  // of its finest grain
    int32_t nLThird = 0;   // of its coarser grain
    int32_t nCAmount = 0;  // colour; 0 leaves it alone
    int32_t nCDetail = 0;  // of all its sizes
};

// All answer E_POINTER for a null pointer, and E_INVALIDARG for a value out of range or a record without
// pixels. SetExtra and GetImage may be called from several threads at a time.
class IDenoise : public IUnknown {
public:
    // Only notes where the pixels are. They must stay as they are until Reset or the next picture.
    virtual HRESULT SetImage(const DenoiseImage* pImage) = 0;

    // Ends the preparation in effect versions 3 and 4. No influence.
    virtual HRESULT EndPreparation() = 0;

    // Writes the denoised pixels of a rectangle of the prepared picture, with their alpha, into memory that
    // does not overlap that picture. E_INVALIDARG without a picture or for a rectangle that leaves it;
    // E_OUTOFMEMORY.
    virtual HRESULT GetImage(const DenoiseImage* pResult) = 0;

    virtual HRESULT SetLAmount(int32_t nLAmount) = 0;
    virtual HRESULT SetCAmount(int32_t nCAmount) = 0;
    virtual HRESULT SetLDetail(int32_t nLDetail) = 0;
    virtual HRESULT SetCDetail(int32_t nCDetail) = 0;

    // The engine always says 300. No influence.
    virtual HRESULT SetConstant(int32_t nConstant) = 0;

    // Forgets the picture and sets all values to 0.
    virtual HRESULT Reset() = 0;

    virtual HRESULT SetLThird(int32_t nLThird) = 0;  // from effect version 5 on

    // Measures the noise of a picture: the two amounts that remove it, the other values 0. They hold for all
    // its sizes if resize_ratio tells this one's, and are best at full size, where fine texture does not pass
    // for noise. The preparation stays as it is.
    virtual HRESULT GetAutoValues(const DenoiseImage* pImage, DenoiseValues* pValues) = 0;
    virtual HRESULT GetAutoValuesChunk(const DenoiseImage* pImage, DenoiseValues* pValues) = 0;

    virtual HRESULT SetImageChunk(const DenoiseImage* pImage) = 0;

    // Comes before each GetImage from effect version 5 on. No influence.
    virtual HRESULT SetExtra(int32_t nV5Extra) = 0;

protected:
    ~IDenoise() = default;
};

}  // namespace pixora
