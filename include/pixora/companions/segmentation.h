// The segmentation module, Orvin.so: the selection tools that look at the picture. It has no class factory,
// only the two exports below and the optional ones of module.h. What the operations mean, their ranges and
// their errors stand with the host's methods of the same numbers in selection_tool.h. Null pointers do not
// come this far; all else the module refuses itself.
//
// Operations are numbered by their place in the object's table; the destructor takes 0 and 1. Records and
// their samples live for the call only, so Begin copies the picture. No call throws, and the engine calls
// nothing but the destructor on an object whose Begin failed.
#pragma once

#include <cstdint>

#include "pixora/com.h"
#include "pixora/selection_tool.h"

namespace pixora {

inline constexpr GUID IID_IMagicSelection{
    0x3D71A6E8, 0x40BC, 0x4F25, {0x91, 0x5A, 0xE3, 0x0C, 0x87, 0x2D, 0xB4, 0x69}};
inline constexpr GUID IID_ISmartLasso{
    0xB59C0E47, 0xD213, 0x4A7B, {0x8E, 0xF6, 0x24, 0x71, 0x5B, 0xC0, 0x3A, 0x9D}};
inline constexpr GUID IID_ISoftMasking{
    0x72E4F19A, 0x6B58, 0x43D0, {0xA7, 0x1C, 0x98, 0xDE, 0x46, 0x03, 0xF5, 0xB2}};
inline constexpr GUID IID_IPostProcessing{
    0xC8205BD3, 0xAF97, 0x4961, {0xB3, 0x4E, 0x5F, 0x1A, 0xD2, 0x88, 0x6C, 0x07}};

// Blue, green and red, a byte each. All strides count bytes.
struct OrvinImage {
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nChannels = 3;
    int32_t nStride = 0;
    int32_t nReserved = 0;
    const uint8_t* pSamples = nullptr;
};

struct OrvinMask {
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;
    int32_t nReserved = 0;
    uint8_t* pSamples = nullptr;
};

// A mask whose first sample lies at (nLeft, nTop) of the picture.
struct OrvinRegion {
    int32_t nLeft = 0;
    int32_t nTop = 0;
    OrvinMask mask;
};

struct OrvinPoint {
    int32_t x = 0;
    int32_t y = 0;
};

struct OrvinPiece {
    OrvinPoint offset;  // added to the region's place
    OrvinRegion region;
};

using OrvinStroke = SelectionStroke;

static_assert(sizeof(OrvinImage) == 32 && sizeof(OrvinMask) == 24 && sizeof(OrvinRegion) == 32);

class IOrvinObject {
public:
    virtual ~IOrvinObject() = default;
};

class IMagicSelection : public IOrvinObject {
public:
    virtual HRESULT Op2() { return E_NOTIMPL; }
    virtual HRESULT Begin(const OrvinImage& image) = 0;
    virtual HRESULT End() = 0;
    virtual HRESULT Op5(const OrvinStroke& stroke, const OrvinMask& mask, SelectionResult* pResult) = 0;
    virtual HRESULT Op6() { return E_NOTIMPL; }
    virtual HRESULT Op7() { return E_NOTIMPL; }
    virtual HRESULT Op8() { return E_NOTIMPL; }
    virtual HRESULT Op9() { return E_NOTIMPL; }
    virtual HRESULT Op10(const OrvinMask& mask, const OrvinStroke* pStrokes, int32_t nValue,
                         int32_t nCount) = 0;
};

class ISmartLasso : public IOrvinObject {
public:
    virtual HRESULT Op2() { return E_NOTIMPL; }
    virtual HRESULT Begin(const OrvinImage& image) = 0;
    virtual HRESULT End() = 0;
    virtual HRESULT Op5() { return E_NOTIMPL; }
    virtual HRESULT Op6(const OrvinPoint& first) = 0;
    virtual HRESULT Op7(const OrvinPoint& pointer, int32_t nMargin, float fPull, const uint64_t&,
                        const uint64_t&) = 0;
    virtual HRESULT Op8(const OrvinPoint& next) = 0;
    virtual HRESULT Op9(OrvinPoint& edge, const OrvinPoint& point) = 0;
    virtual HRESULT Op10(uint64_t, LassoPoint& anchor, const OrvinPoint& point, int32_t nReach) = 0;
    virtual HRESULT Op11(const OrvinPoint& point) = 0;
    virtual HRESULT Op12(const OrvinPoint& point) = 0;
    virtual HRESULT Op13(const OrvinPoint& point) = 0;
    virtual HRESULT Op14(const OrvinPoint& point, const uint64_t&, const uint64_t&) = 0;
    virtual HRESULT Op15() { return E_NOTIMPL; }
    virtual HRESULT GetPathCount(int32_t* pnCount) = 0;
    virtual HRESULT GetPath(LassoPoint* pPath) = 0;
    virtual HRESULT Op18() { return E_NOTIMPL; }
    virtual HRESULT Op19() { return E_NOTIMPL; }
    virtual HRESULT Op20() { return E_NOTIMPL; }
    virtual HRESULT Op21(const OrvinMask& mask) = 0;
};

class ISoftMasking : public IOrvinObject {
public:
    virtual HRESULT Op2() { return E_NOTIMPL; }
    virtual HRESULT Op3() { return E_NOTIMPL; }
    virtual HRESULT Begin(const OrvinImage& image, const OrvinMask& hard, const OrvinMask& matte,
                          int32_t nRadius) = 0;
    virtual HRESULT Op5(const int32_t& eMode) = 0;
    virtual HRESULT Op6(uint64_t, uint64_t, int32_t nThreshold, const OrvinPiece& piece) = 0;
    virtual HRESULT Op7(const float& fSoftness) = 0;
    virtual HRESULT Op8(const float& fGain, const int32_t& nLevel) = 0;
    virtual HRESULT Op9(const float& fShare, const int32_t& nRadius) = 0;
    virtual HRESULT Op10(const int32_t& nRadius, const uint8_t& bGrow) = 0;
    virtual HRESULT Op11(const int32_t& nRadius, const uint8_t& bInvert) = 0;
    virtual HRESULT Op12(const float& fOpacity) = 0;
    virtual HRESULT Op13(const float& fShare, const OrvinRegion& base, const OrvinRegion& mixed) = 0;
    virtual HRESULT Op14() { return E_NOTIMPL; }
    virtual HRESULT Op15(const OrvinMask& hard, const OrvinMask& matte) = 0;
    virtual HRESULT Op16() { return E_NOTIMPL; }
    virtual HRESULT Op17() { return E_NOTIMPL; }
    virtual HRESULT Op18(const OrvinMask& hard, const OrvinMask& matte) = 0;
    virtual HRESULT End() = 0;
    virtual HRESULT Op20() { return E_NOTIMPL; }
    virtual HRESULT Op21() { return E_NOTIMPL; }
    virtual HRESULT Op22() { return E_NOTIMPL; }
};

class IPostProcessing : public IOrvinObject {
public:
    virtual HRESULT Op2(const OrvinMask& source, const OrvinMask& destination,
                        int32_t nRadius) = 0;  // 0..100
    virtual HRESULT Op3() { return E_NOTIMPL; }
    virtual HRESULT Op4(const OrvinImage& image, const OrvinMask& hard, const OrvinMask& matte) = 0;
};

// Makes the object of one of the four interfaces; *ppObject is null after a failure.
extern "C" HRESULT CreateOrvinObject(const GUID* pKind, IOrvinObject** ppObject);

// Ends the object, if there is one, and clears the pointer.
extern "C" HRESULT ReleaseOrvinObject(IOrvinObject** ppObject);

}  // namespace pixora
