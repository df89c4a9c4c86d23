// The tone compressor of the companion modules: it opens the shadows and holds the lights of a harsh scene,
// and brings out its texture.
//
// Log luminance L is split into a base G(radius), which follows strong edges, and the detail L - G(radius). A
// pixel changes by this many stops:
//
//     -strength / 200 * balance(G(radius) - P) * (1 - l²)  +  (gain - 1) * balance(L - G(detail radius))
//
// The pivot P lies halfway between the snapshot's mean and white, and l is the share of the way from there to
// white at which L stands, 0 below P, so that lamps, suns and clouds stay white. A detail radius of less than
// a pixel weakens its term by as much. Red, green and blue get the same factor, lowered so that none passes
// 65535; alpha stays. All editions give the same pixels.
#pragma once

#include <cstdint>

#include "pixora/companions/module.h"

namespace pixora {

// Pixels are four linear 16-bit samples: blue, green, red, alpha. They stay the caller's.
struct HdrImage {
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;  // bytes from row to row
    int32_t nReserved = 0;
    void* pData = nullptr;
    int32_t nImageWidth = 0;  // of the whole picture
    int32_t nImageHeight = 0;
    int32_t nX = 0;  // where the first pixel stands in it; no influence
    int32_t nY = 0;
};
static_assert(sizeof(HdrImage) == 40);

// All answer E_POINTER for a null pointer, and E_INVALIDARG for a record without pixels. A value beyond its
// range counts as the end. Radii are in 2000ths of the picture's longer side, so a preview looks like the
// full picture. A balance of 100 spares the dark side, -100 the bright one.
class IHdr : public IUnknown {
public:
    // Takes the mean log luminance of a small copy of the whole picture, and nothing else.
    virtual HRESULT SetSnapshot(const HdrImage* pSnapshot) = 0;

    // Changes a block where it stands. Pixels that have the overlap or the picture's border on each side are
    // those of the whole picture. E_FAIL without a snapshot; E_OUTOFMEMORY leaves the block as it was.
    virtual HRESULT Process(const HdrImage* pBlock) = 0;

    // Twice the larger radius in use, in pixels.
    virtual HRESULT GetOverlap(uint32_t* pnOverlap, int32_t nImageWidth, int32_t nImageHeight) = 0;

    virtual HRESULT Reserved6() { return E_NOTIMPL; }

    virtual HRESULT SetStrength(int32_t nStrength) = 0;      // 0..100; at first 0, which compresses nothing
    virtual HRESULT SetRadius(int32_t nRadius) = 0;          // 1..50
    virtual HRESULT SetBalance(int32_t nBalance) = 0;        // -100..100
    virtual HRESULT SetDetailGain(float fGain) = 0;          // 0..5; at first 1, which leaves the detail
    virtual HRESULT SetDetailRadius(int32_t nRadius) = 0;    // 1..50
    virtual HRESULT SetDetailBalance(int32_t nBalance) = 0;  // -100..100

protected:
    ~IHdr() = default;
};

}  // namespace pixora
