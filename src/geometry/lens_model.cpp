/*
 * Turns a setting and a picture size into radial tables and a projective matrix, and carries
 * points, arrows and rectangles through them. The polynomials are sampled once, on construction,
 * into tables indexed by the distance from the centre in pixels; later queries just read these.
 * Towards the source a point passes profile, perspective and slider stage, and the way back undoes
 * them in reverse. LensGeometry answers for points and the crop, and LensModel adds the colour
 * stages and the gain and finds the source area behind a destination rectangle.
 */
#include "geometry/lens_model.h"

#include <algorithm>
#include <limits>

#include "pixel/angles.h"
#include "pixel/matrix3.h"
#include "runtime/log.h"
#include "runtime/round.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

constexpr double kRadiansPerDegree = kHostPi / 180;
constexpr int kNewtonSteps = 50;

// ---- Lens profiles ----

bool HasCurve(const LensPolynomial& p) {
    return p.dK1 != 0 || p.dK2 != 0 || p.dK3 != 0;
}

bool IsOn(const LensPolynomial& p) {
    return HasCurve(p) && p.dScale > 0;
}

double RadiusScale(const CLensCorrectSetting& setting) {
    // 0 / 0 fails the comparison and gives 1, like each quotient from 1 upwards; a negative one
    // becomes 0.
    const double scale = setting.params1.dRadiusScaleNum / setting.params1.dRadiusScaleDen;
    return scale < 1 ? std::max(scale, 0.0) : 1.0;
}

double Factor(const LensPolynomial& p, double r) {
    const double q = r * r;
    return 1 + q * (p.dK1 + q * (p.dK2 + q * p.dK3));
}

// Of r * Factor(r), for q = r * r.
double Slope(const LensPolynomial& p, double q) {
    return 1 + q * (3 * p.dK1 + q * (5 * p.dK2 + q * 7 * p.dK3));
}

// A q at which r * Factor(r) falls before it rises once more. Infinite if there is none.
double Dip(const LensPolynomial& p) {
    // The minimum of the slope, in the form that holds for dK3 = 0 too
    const double a = 21 * p.dK3, b = 5 * p.dK2, c = 3 * p.dK1;
    // A negative number under the root gives NaN, which fails the test at the end: the slope has
    // no minimum then.
    const double root = std::sqrt(b * b - a * c);
    // Both forms give the same root; the first avoids dividing by a = 0. With dK1 = -1, dK2 = 0.4
    // and dK3 = 0, b is 2 and c is -3, so q = 3 / 4, where the slope is -0.125: a dip.
    const double q = b > 0 ? -c / (b + root) : (root - b) / a;
    return q > 0 && Slope(p, q) <= 0 ? q : std::numeric_limits<double>::infinity();
}

// For each radius r the ratio u / r, where u is the one that the polynomial takes to r. Where its rising
// branch has ended, the last ratio holds.
std::vector<double> InvertRadialPolynomial(const LensPolynomial& p, double radius, size_t count) {
    const double dip = Dip(p);
    std::vector<double> ratios(count, 1.0);
    double last = 0, rise = 1 / radius;
    for (size_t i = 1; i < count; ++i) {
        const double target = static_cast<double>(i) / radius;
        double u = last + rise;
        bool bFound = false;
        for (int n = 0; n < kNewtonSteps && !bFound; ++n) {
            const double step = (u * Factor(p, u) - target) / Slope(p, u * u);
            bFound = std::abs(step) < 1e-8 * std::abs(u);
            u -= step;
        }
        // Accepts a root on the first rising branch. With dK1 = -0.5 alone the curve peaks at u =
        // 0.816 with 0.544, so radii beyond 0.544 of the corner's take the last ratio.
        if (!bFound || !(u > last && u * u < dip && Slope(p, u * u) > 0)) {
            std::fill(ratios.begin() + i, ratios.end(), ratios[i - 1]);
            break;
        }
        ratios[i] = u / target;
        rise = u - last;
        last = u;
    }
    // Entry 0 would be 0 / 0, so it borrows from its neighbour; count must be 2 or more, and
    // BlendEntries passes at least 3.
    ratios[0] = ratios[1];
    return ratios;
}

std::vector<double> Gains(const LensPolynomial& p, double radius, size_t count) {
    std::vector<double> gains(count);
    for (size_t i = 0; i < count; ++i) gains[i] = Factor(p, static_cast<double>(i) / radius);
    return gains;
}

// What `curve` makes of one polynomial of both entries, blended and brought to the picture's radius scale.
std::vector<double> BlendEntries(const char* name, decltype(Gains) curve, const CLensCorrectSetting& setting,
                                 LensPolynomial LensProfileEntry::* which, double radius) {
    const LensPolynomial &first = setting.params1.*which, &second = setting.params2.*which;
    for (const LensPolynomial* p : {&first, &second}) {
        DbgLog("[%s] Params%d: %+.6f, %+.6f, %+.6f, scale: %+.6f, weight: %+.6f", name, p == &first ? 1 : 2,
               p->dK1, p->dK2, p->dK3, p->dScale, p->dWeight);
    }
    // Goes one entry past the corner, so that the corner can be interpolated: a 400 by 300 picture
    // has a radius of 249.3 and gets entries 0 to 250.
    const auto count = static_cast<size_t>(radius + 2.5);
    if (radius <= 1) return std::vector<double>(count, 1.0);

    std::vector<double> values = curve(first, radius, count);
    // Without a second curve the first counts in full and its weight is not used.
    if (HasCurve(second)) {
        const std::vector<double> others = curve(second, radius, count);
        for (size_t i = 0; i < count; ++i) values[i] = first.dWeight * values[i] + second.dWeight * others[i];
    }
    const double scale = RadiusScale(setting);
    // Runs downwards because it works in place: entry i reads entries at or below i, which still
    // hold their old values. With a scale of 0.5 entry 5 becomes the mean of entries 2 and 3.
    for (size_t i = count - 1; scale < 1 && i > 0; --i) {
        const double position = static_cast<double>(i) * scale;
        const auto j = static_cast<size_t>(position);
        values[i] = values[j] + (position - static_cast<double>(j)) * (values[j + 1] - values[j]);
    }
    return values;
}

RadialTable TableOf(const std::vector<double>& values) {
    RadialTable table{{values.begin(), values.end()}};
    // At reads a pair even where the radius is clamped to the last entry, so the pair there needs
    // a second half.
    table.entries.push_back(table.entries.back());
    return table;
}

// Scaled so that the corrected picture is filled: to its corners, or to the middle of its longer sides.
std::optional<ProfileStage> CalRadialVector_Inv(const CLensCorrectSetting& setting,
                                                LensPolynomial LensProfileEntry::* which,
                                                LensPoint<> centre) {
    if (!IsOn(setting.params1.*which)) return {};
    std::vector<double> ratios =
        BlendEntries("m_fnCalRadialVector_Inv", InvertRadialPolynomial, setting, which, centre.Radius());
    const double largest = std::ranges::max(ratios);
    // Dividing by a largest ratio above 1 brings all down to 1 or less, so no point reads from
    // farther out than it lies. Otherwise the ratio at the middle of the longer sides serves as
    // the unit: entry 149 for 400 by 300.
    const double unit = largest > 1 ? largest : ratios[static_cast<size_t>(std::min(centre.x, centre.y))];
    for (size_t k = 0; k < ratios.size(); ++k) {
        ratios[k] /= unit;
        const bool bRises = largest <= 1 && k >= 2 && ratios[k] > ratios[k - 1];
        // Goes on in a straight line instead of rising: after 0.99 and 0.97 comes 0.95. It reads
        // entries that are already divided, so the order of the loop matters.
        if (bRises) ratios[k] = 2 * ratios[k - 1] - ratios[k - 2];
    }
    return ProfileStage{TableOf(ratios)};
}

std::optional<RadialTable> CalRadialVector(const CLensCorrectSetting& setting, LensPoint<> centre) {
    if (!IsOn(setting.params1.vignetting)) return {};
    return TableOf(
        BlendEntries("m_fnCalRadialVector", Gains, setting, &LensProfileEntry::vignetting, centre.Radius()));
}

// ---- Sliders ----

std::optional<ManualStage> SetRadialTerm(int32_t nAmount, double dFactor, LensPoint<> centre) {
    if (nAmount == 0) return {};
    // An amount of 50 with -0.0016 gives a strength of -0.08, so the ratio runs from 1.24 at the
    // centre to 1 at the corners.
    return ManualStage{nAmount * dFactor, 1 / centre.Radius()};
}

// Tilts the middle half of the picture in front of a camera.
std::optional<PerspectiveStage> CalPerspective(const CLensCorrectSetting& setting, int32_t nWidth,
                                               int32_t nHeight, LensPoint<> centre) {
    if (setting.nVertical == 0 && setting.nHorizontal == 0) return {};
    const double tilt = setting.nVertical / 100.0 * 35 * kRadiansPerDegree;
    const double pan = setting.nHorizontal / 100.0 * 35 * kRadiansPerDegree;
    const int32_t focus = std::max(nWidth, nHeight) / 2;
    platform::Quad quad{{{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};
    double depths[4];
    for (size_t i = 0; i < 4; ++i) {
        const double x = quad[i][0] * centre.x / 2, y = quad[i][1] * centre.y / 2, z = y * std::sin(tilt);
        depths[i] = z * std::cos(pan) - x * std::sin(pan);
        // A corner nearer to the camera grows. For 400 by 300 and nVertical at 100 the lower
        // corners have a depth of 42.9 and a size of 200 / 157.1 = 1.27, the upper ones 0.82.
        const double size = focus / (focus - depths[i]);
        quad[i] = {(x * std::cos(pan) + z * std::sin(pan)) * size, y * std::cos(tilt) * size};
    }

    const double left = nWidth / 4 - centre.x, top = nHeight / 4 - centre.y;
    const auto forward = platform::RectToQuad(left, top, left + nWidth / 2 - 1, top + nHeight / 2 - 1, quad);
    if (!forward) {
        const auto x = [&](size_t i) { return quad[i][0] + centre.x; };
        const auto y = [&](size_t i) { return quad[i][1] + centre.y; };
        DbgLog("[CLensCorrect] GetPerspectiveTransform failed. (error %d)", E_FAIL);
        DbgLog("[CLensCorrect] dQuad2D = (%+.6f, %+.6f), (%+.6f, %+.6f), (%+.6f, %+.6f), (%+.6f, %+.6f)",
               x(0), y(0), x(1), y(1), x(2), y(2), x(3), y(3));
        DbgLog("[CLensCorrect] FocusDistance = %d, dQuad3D = (%+.6f, %+.6f, %+.6f, %+.6f)", focus, depths[0],
               depths[1], depths[2], depths[3]);
        return {};
    }
    // RectToQuad leads from the source to the destination; toSource stays blank until the inverse
    // fills it.
    PerspectiveStage stage{{}, *forward};
    if (!FAILED(MatrixInverse3x3(forward->data(), stage.toSource.data()))) return stage;
    DbgLog("[CLensCorrect] Inverse matrix doesn't exist.");
    return {};
}

// Whether visit(x, y) is true for a pixel on the rectangle's border; the walk ends there.
template <class Visit>
bool AnyOfBorder(const MVRECT& rect, Visit visit) {
    for (int32_t x = rect.left; x < rect.right; ++x) {
        if (visit(x, rect.top) || visit(x, rect.bottom - 1)) return true;
    }
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        if (visit(rect.left, y) || visit(rect.right - 1, y)) return true;
    }
    return false;
}

}  // namespace

// ---- Stages ----

LensPoint<> ProfileStage::Back(LensPoint<> p) const {
    const std::vector<float>& table = ratios.entries;
    const double radius = p.Radius();
    const auto reached = [&](size_t j) { return static_cast<double>(j) * table[j]; };
    size_t inner = 0, outer = table.size() - 2;
    // The last ratio holds from here outwards, so a division is enough. The negated test sends a
    // NaN this way too.
    if (!(radius < reached(outer))) return p * (1.0 / table[outer]);
    // Keeps reached(inner) <= radius < reached(outer), which narrows to one crossing even where
    // the table folds.
    while (outer - inner > 1) {
        const size_t middle = (inner + outer) / 2;
        (reached(middle) <= radius ? inner : outer) = middle;
    }
    // Between the two the radius grows by t * (slope + t * change).
    const double change = table[outer] - table[inner], rest = radius - reached(inner);
    const double slope = table[inner] + change * static_cast<double>(inner);
    // This form of the root holds for change = 0 too. With ratios 0.9 and 0.91 at 10 and 11,
    // radius 9.5 leaves a rest of 0.5, a slope of 1 and t = 0.4975, so the point goes back to
    // radius 10.4975.
    const double t = 2 * rest / (slope + std::sqrt(slope * slope + 4 * change * rest));
    return p * (1 / (table[inner] + t * change));
}

bool ProfileStage::Folds() const {
    const std::vector<float>& table = ratios.entries;
    for (size_t j = 1; j < table.size(); ++j) {
        if (!(static_cast<double>(j) * table[j] > static_cast<double>(j - 1) * table[j - 1])) return true;
    }
    return false;
}

LensPoint<> ManualStage::Back(LensPoint<> p) const {
    const double target = p.Radius() * dInverseRadius, k = dStrength;
    // The centre would divide by 0 below; the corners and all beyond do not move. A one-pixel
    // picture has an infinite inverse radius, and its target, infinite or NaN, leaves here too.
    if (!(target > 0 && target < 1)) return p;
    // The curve bends one way only, so from this end Newton's method stays on its rising branch.
    double r = k < 0 ? 0 : 1;
    for (int n = 0; n < kNewtonSteps; ++n) {
        // With k = -0.08 and a target of 0.451 the first step from 0 is 0.451 / 1.24 = 0.364, and
        // the steps settle at 0.378.
        const double value = r * (1 + k * (((r + 1) * r + 1) * r - 3));
        const double step = (value - target) / (1 + k * (((4 * r + 3) * r + 2) * r - 3));
        r -= step;
        if (std::abs(step) < 1e-7) break;
    }
    return p * (r / target);
}

LensPoint<> LensStages::ToSource(LensPoint<> p) const {
    ForEach([&](const auto& stage) { p = stage(p); });
    return p;
}

LensPoint<> LensStages::ToDestination(LensPoint<> p) const {
    if (manual) p = manual->Back(p);
    if (perspective) p = perspective->Back(p);
    return profile ? profile->Back(p) : p;
}

// ---- Geometry ----

LensGeometry::LensGeometry(const CLensCorrectSetting& setting, int32_t nWidth, int32_t nHeight)
    : m_nWidth(nWidth),
      m_nHeight(nHeight),
      m_bLeavesGaps(setting.nDistortion > 0 || setting.nVertical || setting.nHorizontal ||
                    setting.nChromaticRed || setting.nChromaticBlue),
      m_stages{CalRadialVector_Inv(setting, &LensProfileEntry::distortion, Centre()),
               CalPerspective(setting, nWidth, nHeight, Centre()),
               SetRadialTerm(setting.nDistortion, -0.0016, Centre())} {}

// Chromatic amounts and vignetting do not count, nor does a distortion in params2 alone, since the
// profile stage is built only if params1 has one.
bool LensGeometry::Moves(const CLensCorrectSetting& setting) {
    return setting.nDistortion || setting.nVertical || setting.nHorizontal ||
           IsOn(setting.params1.distortion);
}

bool LensGeometry::MoveAlike(const CLensCorrectSetting& a, const CLensCorrectSetting& b) {
    const auto geometry = [](const CLensCorrectSetting& s) {
        // The clamped scale is compared, so scales of 1.2 and 1.5 are alike.
        return std::tuple_cat(std::tuple(s.nDistortion, s.nVertical, s.nHorizontal, RadiusScale(s)),
                              s.Polynomial(s.params1.distortion), s.Polynomial(s.params2.distortion));
    };
    return geometry(a) == geometry(b);
}

LensPoint<> LensGeometry::Map(LensDirection direction, double x, double y) const {
    const LensPoint<> from = FromCentre(x, y);
    const LensPoint<> to =
        direction == LENS_TO_SOURCE ? m_stages.ToSource(from) : m_stages.ToDestination(from);
    return {to.x + Centre().x, to.y + Centre().y};
}

// Returns the unrounded position, so that lengths measured from it do not suffer from the rounding
// of nX and nY.
LensPoint<> LensGeometry::MoveCentre(LensDirection direction, WarpPoint& point) const {
    const LensPoint<> moved = Map(direction, point.nX, point.nY);
    point.nX = Round(moved.x);
    point.nY = Round(moved.y);
    return moved;
}

void LensGeometry::MoveArrow(LensDirection direction, WarpPoint& point) const {
    const double angle = point.fAngle * kRadiansPerDegree;
    // The tip goes first, since MoveCentre overwrites the start that it is counted from.
    const LensPoint<> tip = Map(direction, point.nX + point.fLength * std::cos(angle),
                                point.nY + point.fLength * std::sin(angle));
    const LensPoint<> start = MoveCentre(direction, point), arrow{tip.x - start.x, tip.y - start.y};
    const auto length = static_cast<float>(arrow.Radius());
    if (!std::isfinite(length)) return;
    const double degrees = std::atan2(arrow.y, arrow.x) / kRadiansPerDegree;
    point.fLength = length;
    point.fAngle = static_cast<float>(degrees < 0 ? degrees + 360 : degrees);
}

void LensGeometry::MapArrow(LensDirection direction, WarpPoint& point) const {
    if (m_stages.IsEmpty()) return;
    const float length = point.fLength;
    // An arrow of length 0 has no direction to follow, so it is stretched to 1 while it moves.
    point.fLength = std::max(length, 1.0f);
    MoveArrow(direction, point);
    if (length < 1) point.fLength = length;
}

void LensGeometry::MapPoint(LensDirection direction, WarpPoint& point) const {
    if (m_stages.IsEmpty()) return;
    if (point.fLength != -1 && point.fAngle != -1) return MoveArrow(direction, point);

    // The radius is measured towards the middle of the picture.
    const LensPoint<> from = FromCentre(point.nX, point.nY);
    const double radius = point.nRadius, distance = from.Radius();
    // In the very middle no direction leads inwards, so x serves. A radius of -1 passes through
    // here and is dropped below.
    const LensPoint<> inwards = distance > 0 ? from * (-radius / distance) : LensPoint<>{radius, 0};
    const LensPoint<> rim = Map(direction, point.nX + inwards.x, point.nY + inwards.y);
    const LensPoint<> middle = MoveCentre(direction, point);
    if (point.nRadius == -1) return;
    const double moved = LensPoint<>{rim.x - middle.x, rim.y - middle.y}.Radius();
    // For a radius of 20, 17.49 becomes 17 and 45 is held at 40. A radius of 0 makes 0 / 0, which
    // fails the comparison and ends at 0.
    point.nRadius = SaturatingCast<int32_t>(moved / radius > 2 ? 2 * radius : moved + 0.5);
}

bool LensGeometry::m_fnIsRectOutside(const MVRECT& rect) const {
    return AnyOfBorder(rect, [&](int32_t x, int32_t y) {
        const LensPoint<> p = Map(LENS_TO_SOURCE, x, y);
        // Negated so that a NaN counts as outside.
        return !(p.x >= 0 && p.x < m_nWidth && p.y >= 0 && p.y < m_nHeight);
    });
}

CropRect LensGeometry::GetCropRegion() const {
    const LensPoint<> centre = Centre();
    const bool bPortrait = m_nWidth < m_nHeight;
    const double shortHalf = bPortrait ? centre.x : centre.y, longHalf = bPortrait ? centre.y : centre.x;
    const double aspect = static_cast<double>(std::max(m_nWidth, m_nHeight)) / std::min(m_nWidth, m_nHeight);
    const auto insetBy = [&](int32_t inset) {
        // For 400 by 300 an inset of 30 leaves 119.5 of the short half; times 4 / 3 that is 159.33
        // of the long half's 199.5, so the other inset is 40 and 320 by 240 remain.
        const auto other = static_cast<int32_t>(std::floor(0.5 + longHalf - (shortHalf - inset) * aspect));
        const int32_t left = bPortrait ? inset : other, top = bPortrait ? other : inset;
        return MVRECT{left, top, m_nWidth - left, m_nHeight - top};
    };
    const auto withSafetyMargin = [&](const MVRECT& rect) {
        const int32_t left = std::min(rect.left + 2, m_nWidth / 2),
                      top = std::min(rect.top + 2, m_nHeight / 2);
        return MVRECT{left, top, std::max(rect.right - 3, left + 1), std::max(rect.bottom - 3, top + 1)};
    };

    int32_t low = 0, high = static_cast<int32_t>(std::floor(shortHalf - 0.5)), tested = 0;
    if (!m_bLeavesGaps || high < 2) return {0, 0, m_nWidth, m_nHeight};
    // Bisects between an inset taken to show gaps and one taken to show none; neither end is
    // tested itself. With high at 2 or more the loop runs at least once, so tested is set.
    while (high - low > 1) {
        tested = (low + high) / 2;
        (m_fnIsRectOutside(insetBy(tested)) ? low : high) = tested;
    }
    // The margin makes up for a last rectangle that was a step too large, except in a long picture.
    MVRECT crop = withSafetyMargin(insetBy(tested));
    if (m_fnIsRectOutside(crop)) crop = withSafetyMargin(insetBy(high));
    return {crop.left, crop.top, crop.Width(), crop.Height()};
}

// ---- Model ----

LensModel::LensModel(const CLensCorrectSetting& setting, int32_t nWidth, int32_t nHeight)
    : LensGeometry(setting, nWidth, nHeight),
      m_red{.profile = CalRadialVector_Inv(setting, &LensProfileEntry::chromaticRed, Centre()),
            .manual = SetRadialTerm(setting.nChromaticRed, 0.00002, Centre())},
      m_blue{.profile = CalRadialVector_Inv(setting, &LensProfileEntry::chromaticBlue, Centre()),
             .manual = SetRadialTerm(setting.nChromaticBlue, -0.00002, Centre())},
      m_gain(CalRadialVector(setting, Centre())),
      m_bWildAmounts(
          std::apply([](auto... n) { return ((n < -100 || n > 100) || ...); }, setting.Amounts(setting))) {}

// What the border reads encloses what the inside reads, as long as the map neither folds nor passes the
// horizon.
MVRECT LensModel::GetSrcROI(const MVRECT& destination) const {
    const MVRECT picture{0, 0, Width(), Height()};
    const LensStages& green = Stages();
    const auto folds = [](const LensStages& stages) { return stages.profile && stages.profile->Folds(); };
    // Here the border says nothing certain about the inside, so all of the source is asked for.
    if (m_bWildAmounts || folds(green) || folds(m_red) || folds(m_blue)) return picture;

    const auto isBehindHorizon = [&](int32_t x, int32_t y) {
        const LensPoint<> p = FromCentre(x, y);
        return green.perspective && green.perspective->Depth(green.profile ? (*green.profile)(p) : p) <= 0;
    };
    const bool bBehind = isBehindHorizon(destination.left, destination.top);
    // The box starts with the destination itself, so the answer covers its part of the picture
    // even if everything moves to one side.
    LensPoint<> low = FromCentre(destination.left, destination.top - 1);
    LensPoint<> high = FromCentre(destination.right, destination.bottom - 1);
    const bool bPassesHorizon = AnyOfBorder(destination, [&](int32_t x, int32_t y) {
        const LensPoint<> position = green.ToSource(FromCentre(x, y));
        for (const LensPoint<> p : {position, m_red.ToSource(position), m_blue.ToSource(position)}) {
            low = {std::min(low.x, p.x), std::min(low.y, p.y)};
            high = {std::max(high.x, p.x), std::max(high.y, p.y)};
        }
        // A change of sign ends the walk with an unfinished box, which is then not used.
        return isBehindHorizon(x, y) != bBehind;
    });
    if (bPassesHorizon) return picture;

    const auto column = [&](double x) {
        return std::clamp(SaturatingCast<int32_t>(x + Centre().x), 0, Width());
    };
    const auto row = [&](double y) {
        return std::clamp(SaturatingCast<int32_t>(y + Centre().y), 0, Height());
    };
    // Adds four pixels on each side; the far edges are exclusive and so need 5. Columns 10 to 20
    // give the edges 6 and 25.
    return {column(low.x - 4), row(low.y - 4), column(high.x + 5), row(high.y + 5)};
}

}  // namespace pixora
