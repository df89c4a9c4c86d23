// The lens blurs of the companion modules, and the masks of a zone of focus.
//
// A generate call notes the picture's size and the centre or the motion; it gets no pixels. The get calls of
// its kind then blur what their buffer holds, where it stands. Positions outside the picture read its border.
// Pixels that have the blur's reach (at the end of this file) or the picture's border on each side are those
// of the whole picture, so blocks fit together without a seam.
//
// In place of alpha a pixel has a weight: 65535 gives its colour whole, and 0 keeps it out of the blur, as a
// sharp subject that must not shine into the ground behind it. A get call leaves 0 there where the weights in
// reach tell no colour.
//
// Sizes follow S, the longer side of the picture, so a preview looks like the full picture. A value beyond
// its range counts as the end. Angles are degrees clockwise.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "pixora/companions/module.h"

namespace pixora {

// Pixels are four linear 16-bit samples: blue, green, red, weight. They stay the caller's.
//
//                       width, height   x, y                 regionWidth, regionHeight
//     generate calls    the picture     0                    the picture
//     bokeh get calls   the buffer      its place in the     the picture
//     other get calls   the picture       picture            the buffer
struct BlurImageDesc {
    int32_t width = 0;
    int32_t height = 0;
    int32_t stride = 0;    // bytes from row to row; not read in chunk calls
    void* data = nullptr;  // the first pixel; in chunk calls a pointer for each row
    int32_t x = 0;
    int32_t y = 0;
    int32_t regionWidth = 0;
    int32_t regionHeight = 0;
};
static_assert(sizeof(BlurImageDesc) == 40);

// Any other mode lets lights stand out, any other shape is a disc.
enum BokehProcessMode : int32_t {
    BOKEH_PLAIN = 0,
    BOKEH_LIGHTS = 1,  // a pixel of weight w, from 0 to 1, weighs w + 15 * w^2 * (largest channel / 65535)^4
};
enum BokehShape : int32_t {
    BOKEH_DISC = 0,
    BOKEH_HEXAGON = 1,  // with corners left and right
};

// A part of a mask of the picture, one 16-bit sample a pixel.
struct FocusMaskTarget {
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;  // bytes from row to row
    int32_t nReserved = 0;
    void* pData = nullptr;
    int32_t nROILeft = 0;
    int32_t nROITop = 0;
    int32_t nImageWidth = 0;
    int32_t nImageHeight = 0;
};
static_assert(sizeof(FocusMaskTarget) == 40);

// A focus mask is 0 up to the inner distance and rises in an S-curve to this value at the outer one. Where
// that is not the larger, it jumps at the inner.
inline constexpr int32_t kOutOfFocus = 4096;

// Distances are pixels from the centre.
struct CircleFocus {
    float fCenterX = 0, fCenterY = 0;
    float fInnerRadius = 0, fOuterRadius = 0;
    float fReserved = 1;  // no influence
};

// Distances are pixels from the line through the centre, which is level at angle 0.
struct LinearFocus {
    float fCenterX = 0, fCenterY = 0;
    float fAngle = 0;
    float fInnerDist = 0, fOuterDist = 0;
};

// All answer E_POINTER for a null pointer, except for the data of a generate call, and E_INVALIDARG for an
// empty size or a buffer that leaves the picture. A get call answers E_FAIL unless the last generate call was
// of its kind; after E_OUTOFMEMORY its buffer may hold anything. Get calls and draws may come from several
// threads at a time.
class IBlur : public IUnknown {
public:
    // ---- Bokeh: the mean over a disc or hexagon ----

    // On a preview these get the size of the master picture; S is that of the picture in the get calls.
    virtual HRESULT GenerateBokeh(const BlurImageDesc* pMaster) = 0;
    virtual HRESULT GenerateBokehChunk(const BlurImageDesc* pMaster) = 0;

    // nStrength is 0..100.
    virtual HRESULT GetBokehImage(const BlurImageDesc* pImage, BokehProcessMode mode, BokehShape shape,
                                  int32_t nStrength) = 0;

    // The same, and the blurs of half and of a quarter of the radius into two more buffers like that one,
    // whatever they hold.
    virtual HRESULT GetBokehSteps(const BlurImageDesc* pImage, void* pHalf, void* pQuarter,
                                  BokehProcessMode mode, BokehShape shape, int32_t nStrength) = 0;

    // Each release gives back the memory that waits for the next call. What was generated stays.
    virtual HRESULT ReleaseBokehBuffers() = 0;

    // ---- Focus masks: they need no generate call, and write all samples ----

    virtual HRESULT DrawCircleFocusMask(const FocusMaskTarget* pTarget, int32_t nImageWidth,
                                        int32_t nImageHeight, const CircleFocus* pFocus) = 0;
    virtual HRESULT DrawLinearFocusMask(const FocusMaskTarget* pTarget, int32_t nImageWidth,
                                        int32_t nImageHeight, const LinearFocus* pFocus) = 0;
    virtual HRESULT ReleaseFocusEffectBuffers() = 0;

    // ---- Paths: the even mean along an arc, a ray or a line ----
    //
    // A centre counts as at most S outside the picture. fStrength is 0..100. fBlurDirection is -1..1: at 0 a
    // light trails to both sides, at 1 only clockwise or outward.

    // An arc of strength / 5 degrees.
    virtual HRESULT GenerateCircularBlur(const BlurImageDesc* pImage, float fCenterX, float fCenterY) = 0;
    virtual HRESULT GenerateCircularBlurChunk(const BlurImageDesc* pImage, float fCenterX,
                                              float fCenterY) = 0;
    virtual HRESULT GetCircularBlurImage(const BlurImageDesc* pImage, float fStrength,
                                         float fBlurDirection) = 0;
    virtual HRESULT GetCircularBlurImageChunk(const BlurImageDesc* pImage, float fStrength,
                                              float fBlurDirection) = 0;

    // A ray that spans a size factor of exp(strength / 400).
    virtual HRESULT GenerateZoomBlur(const BlurImageDesc* pImage, float fCenterX, float fCenterY) = 0;
    virtual HRESULT GenerateZoomBlurChunk(const BlurImageDesc* pImage, float fCenterX, float fCenterY) = 0;
    virtual HRESULT GetZoomBlurImage(const BlurImageDesc* pImage, float fStrength, float fBlurDirection) = 0;
    virtual HRESULT GetZoomBlurImageChunk(const BlurImageDesc* pImage, float fStrength,
                                          float fBlurDirection) = 0;

    // A line, level at angle 0. Its length is in pixels of the master picture, at most the longer side of
    // that; the sign is ignored.
    virtual HRESULT GenerateMotionBlur(const BlurImageDesc* pImage, float fLength, float fAngle,
                                       int32_t nMasterWidth, int32_t nMasterHeight) = 0;
    virtual HRESULT Reserved20() { return E_NOTIMPL; }
    virtual HRESULT GenerateMotionBlurChunk(const BlurImageDesc* pImage, float fLength, float fAngle,
                                            int32_t nMasterWidth, int32_t nMasterHeight) = 0;
    virtual HRESULT Reserved22() { return E_NOTIMPL; }
    virtual HRESULT GetMotionBlurImage(const BlurImageDesc* pImage) = 0;
    virtual HRESULT Reserved24() { return E_NOTIMPL; }

    virtual HRESULT ReleaseRadialBlurBuffers() = 0;

protected:
    ~IBlur() = default;
};

// ---- What the values mean in the pixels of a picture, and how far each blur reaches ----

struct BokehSize {
    double radius;
    int32_t cell;  // larger discs are made of cells of this many pixels a side

    static constexpr int32_t kMostCells = 16;  // in a radius

    BokehSize(int32_t nWidth, int32_t nHeight, int32_t nStrength)
        : radius(std::clamp(nStrength, 0, 100) * 1.0 * std::max(nWidth, nHeight) / 5000),
          cell(std::max(1, static_cast<int32_t>(std::ceil(radius / kMostCells)))) {}

    int32_t Reach() const { return static_cast<int32_t>(std::ceil(radius)) + 3 * cell; }
};

// From its start to its end a path turns and grows about the centre, and moves.
struct BlurPath {
    double centreX = 0, centreY = 0;
    double turn = 0;    // radians
    double growth = 0;  // logarithm of the size factor
    double moveX = 0, moveY = 0;
    double direction = 0;
    double longest = 0;  // pixels; of all paths in the picture

    static BlurPath Circular(int32_t nWidth, int32_t nHeight, float fCenterX, float fCenterY, float fStrength,
                             float fBlurDirection) {
        BlurPath path = About(nWidth, nHeight, fCenterX, fCenterY, fBlurDirection);
        path.turn = Within(fStrength, 0, 100) / 5 * kDegree;
        path.longest *= path.turn;
        return path;
    }

    static BlurPath Zoom(int32_t nWidth, int32_t nHeight, float fCenterX, float fCenterY, float fStrength,
                         float fBlurDirection) {
        BlurPath path = About(nWidth, nHeight, fCenterX, fCenterY, fBlurDirection);
        path.growth = Within(fStrength, 0, 100) / 400;
        path.longest *= std::expm1(path.growth);
        return path;
    }

    static BlurPath Motion(int32_t nWidth, int32_t nHeight, float fLength, float fAngle, int32_t nMasterWidth,
                           int32_t nMasterHeight) {
        const double master = std::max({nMasterWidth, nMasterHeight, 1});
        const double length = Within(std::fabs(fLength), 0, master) * std::max(nWidth, nHeight) / master;
        const double angle = std::isfinite(fAngle) ? std::fmod(fAngle, 360.0f) * kDegree : 0;
        return {.moveX = length * std::cos(angle), .moveY = length * std::sin(angle), .longest = length};
    }

    // Each averages three samples, a third as far apart as those of the one before.
    int32_t Passes() const {
        int32_t passes = 0;
        for (double samples = 1; samples < longest; samples *= 3) ++passes;
        return passes;
    }

    int32_t Reach() const {
        return static_cast<int32_t>(std::ceil(longest * (1 + std::fabs(direction)) / 2)) + Passes() + 1;
    }

private:
    static constexpr double kDegree = std::numbers::pi / 180;

    // Not-a-number gives the lower end.
    static double Within(double value, double lowest, double highest) {
        return value > lowest ? std::min(value, highest) : lowest;
    }

    // `longest` is the way to the farthest corner.
    static BlurPath About(int32_t nWidth, int32_t nHeight, float fCenterX, float fCenterY, float fDirection) {
        const double side = std::max(nWidth, nHeight), right = nWidth - 1, bottom = nHeight - 1;
        const double x = Within(fCenterX, -side, right + side), y = Within(fCenterY, -side, bottom + side);
        return {.centreX = x,
                .centreY = y,
                .direction = Within(fDirection, -1, 1),
                .longest = std::hypot(std::max(x, right - x), std::max(y, bottom - y))};
    }
};

}  // namespace pixora
