// Where a lens correction takes each pixel from. The corrected picture is the destination, the uncorrected
// one the source. A model is made from a setting and a size and never changes, so any thread may ask it.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

#include "geometry/lens_correction.h"
#include "pixora/results.h"
#include "platform/perspective.h"

namespace pixora {

// A position, counted from the middle of the picture. Kernels use float, everything else double.
template <class Real = double>
struct LensPoint {
    Real x, y;

    [[gnu::always_inline]] Real Radius() const { return std::sqrt(x * x + y * y); }
    [[gnu::always_inline]] LensPoint operator*(Real factor) const { return {x * factor, y * factor}; }
};

// A value for each whole radius in pixels. Between two it is linear, and beyond the last it stays.
struct RadialTable {
    std::vector<float> entries;  // the last one twice

    template <class Real>
    [[gnu::always_inline]] Real At(Real radius) const {
        Real share;
        const float* const pair = entries.data() + Place(radius, share);
        return Between(pair, share);
    }

    // The two steps of At, which a kernel takes in loops of their own.
    template <class Real>
    [[gnu::always_inline]] int32_t Place(Real radius, Real& share) const {
        const auto last = static_cast<Real>(static_cast<int32_t>(entries.size()) - 2);
        radius = radius < last ? radius : last;
        const auto j = static_cast<int32_t>(radius);
        share = radius - static_cast<Real>(j);
        return j;
    }
    template <class Real>
    [[gnu::always_inline]] static Real Between(const float* pair, Real share) {
        const Real inner = pair[0], outer = pair[1];
        return inner + share * (outer - inner);
    }
};

// The three kinds of stage. Each moves a point towards the source; Back undoes that.

// The distortion of a lens profile: the ratio of the two radii.
struct ProfileStage {
    RadialTable ratios;

    template <class Real>
    [[gnu::always_inline]] LensPoint<Real> operator()(LensPoint<Real> p) const {
        return p * ratios.At(p.Radius());
    }
    LensPoint<> Back(LensPoint<> p) const;
    bool Folds() const;
};

struct PerspectiveStage {
    platform::Perspective toSource, toDestination;

    template <class Real>
    [[gnu::always_inline]] LensPoint<Real> operator()(LensPoint<Real> p) const {
        return Apply(toSource, p);
    }
    LensPoint<> Back(LensPoint<> p) const { return Apply(toDestination, p); }

    // Changes its sign at the horizon.
    double Depth(LensPoint<> p) const { return Row(toSource, 2, p); }

private:
    template <class Real>
    [[gnu::always_inline]] static Real Row(const platform::Perspective& m, size_t row, LensPoint<Real> p) {
        return static_cast<Real>(m[3 * row]) * p.x + static_cast<Real>(m[3 * row + 1]) * p.y +
               static_cast<Real>(m[3 * row + 2]);
    }
    template <class Real>
    [[gnu::always_inline]] static LensPoint<Real> Apply(const platform::Perspective& m, LensPoint<Real> p) {
        return LensPoint<Real>{Row(m, 0, p), Row(m, 1, p)} * (1 / Row(m, 2, p));
    }
};

// A slider's radial distortion, which leaves the centre, the corners and all beyond them in place.
struct ManualStage {
    double dStrength;
    double dInverseRadius;  // of the corners

    template <class Real>
    [[gnu::always_inline]] LensPoint<Real> operator()(LensPoint<Real> p) const {
        const Real r = p.Radius() * static_cast<Real>(dInverseRadius);
        const Real ratio = 1 + static_cast<Real>(dStrength) * (((r + 1) * r + 1) * r - 3);
        return p * (r < 1 ? ratio : 1);
    }
    LensPoint<> Back(LensPoint<> p) const;
};

// Stages in the order from the destination to the source.
struct LensStages {
    std::optional<ProfileStage> profile;
    std::optional<PerspectiveStage> perspective;
    std::optional<ManualStage> manual;

    bool IsEmpty() const { return !profile && !perspective && !manual; }

    template <class Visit>
    [[gnu::always_inline]] void ForEach(Visit visit) const {
        if (profile) visit(*profile);
        if (perspective) visit(*perspective);
        if (manual) visit(*manual);
    }
    LensPoint<> ToSource(LensPoint<> p) const;
    LensPoint<> ToDestination(LensPoint<> p) const;
};

// What moves things in the picture: all that points, masks and the crop need. Throws std::bad_alloc.
class LensGeometry {
public:
    LensGeometry(const CLensCorrectSetting& setting, int32_t nWidth, int32_t nHeight);

    // Whether the setting moves anything, and whether two move things alike in pictures of any size.
    static bool Moves(const CLensCorrectSetting& setting);
    static bool MoveAlike(const CLensCorrectSetting& a, const CLensCorrectSetting& b);

    int32_t Width() const { return m_nWidth; }
    int32_t Height() const { return m_nHeight; }
    const LensStages& Stages() const { return m_stages; }

    LensPoint<> Centre() const { return {0.5 * (m_nWidth - 1), 0.5 * (m_nHeight - 1)}; }
    LensPoint<> FromCentre(double x, double y) const { return {x - Centre().x, y - Centre().y}; }

    // A pixel's position, counted from the top left as the answer is.
    LensPoint<> Map(LensDirection direction, double x, double y) const;

    // Moves the point with its arrow if it has one, else with its radius, which at most doubles.
    void MapPoint(LensDirection direction, WarpPoint& point) const;

    // Moves the point with its arrow, whatever that is. One shorter than 1 keeps its length.
    void MapArrow(LensDirection direction, WarpPoint& point) const;

    // The largest part of the destination in the picture's proportions that shows only the source.
    CropRect GetCropRegion() const;

private:
    void MoveArrow(LensDirection direction, WarpPoint& point) const;
    LensPoint<> MoveCentre(LensDirection direction, WarpPoint& point) const;
    bool m_fnIsRectOutside(const MVRECT& rect) const;

    int32_t m_nWidth;
    int32_t m_nHeight;
    bool m_bLeavesGaps;  // a profile and a negative distortion are made to fill the picture
    LensStages m_stages;
};

// The geometry with what a render adds to it. Throws std::bad_alloc.
class LensModel : public LensGeometry {
public:
    LensModel(const CLensCorrectSetting& setting, int32_t nWidth, int32_t nHeight);

    // Both start from where green is read, and so does the gain.
    const LensStages& Red() const { return m_red; }
    const LensStages& Blue() const { return m_blue; }
    const std::optional<RadialTable>& Gain() const { return m_gain; }

    // Any of the tables that are looked up from there; null without one.
    const RadialTable* TableFromGreen() const {
        return m_gain           ? &*m_gain
               : m_red.profile  ? &m_red.profile->ratios
               : m_blue.profile ? &m_blue.profile->ratios
                                : nullptr;
    }

    // The part of the source that a part of the destination is made from.
    MVRECT GetSrcROI(const MVRECT& destination) const;

private:
    LensStages m_red;
    LensStages m_blue;
    std::optional<RadialTable> m_gain;
    bool m_bWildAmounts;
};

}  // namespace pixora
