/*
 * Checks the curves by the tables they draw, and the formulas beneath them by known numbers. Small
 * helpers take a curve through its order of calls, which is initialising, setting pivots and
 * drawing, and hand back the table for comparison. The tests then cover sample values, straight
 * lines, the ranges beyond the end pivots, refused input and the state after Reset. Most tables
 * use the 16-bit boundary, some the shorter 255.
 */
#include "strategies/curve.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "strategies/curve_math.h"

namespace pixora {
namespace {

constexpr int32_t kBoundary = 65535;

// Draws into a table with one entry too many. The table proper has boundary + 1 entries, so the
// marker in the last one must survive; it is dropped before the table is returned.
template <class Curve>
std::vector<uint32_t> Drawn(const Curve& curve, int32_t boundary = kBoundary) {
    std::vector<uint32_t> table(boundary + 2, 0xA5A5A5A5);
    EXPECT_EQ(S_OK, curve.GenerateMappingTable(table.data(), boundary));
    EXPECT_EQ(0xA5A5A5A5, table.back());
    table.pop_back();
    return table;
}

// Initialises first because the Bezier curve and the line accept no pivots without it. Failed
// expectations do not stop the helper, so a refused set of pivots shows up again in the drawn
// table.
template <class Curve>
std::vector<uint32_t> Through(const std::vector<int32_t>& x, const std::vector<int32_t>& y,
                              int32_t boundary = kBoundary) {
    Curve curve;
    EXPECT_EQ(S_OK, curve.InitCurveStrategy());
    EXPECT_EQ(S_OK, curve.SetPivots(x.data(), y.data(), static_cast<int32_t>(x.size()), boundary));
    return Drawn(curve, boundary);
}

// The C1 spline needs a helper of its own, as its plain SetPivots answers E_NOTIMPL.
std::vector<uint32_t> Spline(std::vector<int32_t> x, std::vector<int32_t> y, std::vector<double> slopes) {
    CC1SplineStrategy curve;
    EXPECT_EQ(S_OK, curve.SetPivotsWithSlope(x.data(), y.data(), slopes.data(),
                                             static_cast<int32_t>(x.size()), kBoundary));
    return Drawn(curve);
}

std::vector<uint32_t> Identity(int32_t boundary = kBoundary) {
    std::vector<uint32_t> table(boundary + 1);
    std::iota(table.begin(), table.end(), 0u);
    return table;
}

TEST(Curve, DrawsTheKnownShapes) {
    const std::vector<int32_t> x{0, 16384, kBoundary}, y{0, 32768, kBoundary};
    struct Case {
        const char* name;
        std::vector<uint32_t> table;
        uint32_t at8192, at16384, at32768, at49152;
    };
    // The curves of the first five rows share their pivots. Those that pass through them read
    // 32768 at 16384, the Bezier curve only 30892. The C1 spline at 8192 is halfway through its
    // first piece: with d = 2 and slopes 3 and 1 it gives 32768 · 1.25 / 2 = 20480. The line rises
    // by 65535 / 32768 per step, is limited from 32768 on, and so reads 65535 twice.
    const Case cases[] = {
        {"Bezier", Through<CBezierStrategy>(x, y), 16380, 30892, 43691, 54613},
        {"Lagrange", Through<CLagrangeStrategy>(x, y), 17749, 32768, 54613, 65535},
        {"cardinal", Through<CCardinalStrategy>(x, y), 18432, 32768, 46118, 55827},
        {"C1 spline", Spline(x, y, {3, 1, 0.2}), 20480, 32768, 48009, 59439},
        {"cubic spline", Through<CCubicSplineStrategy>(x, y), 17408, 32768, 52793, 61895},
        {"line", Through<CLineStrategy>({32768}, {kBoundary}), 16384, 32768, 65535, 65535},
    };
    for (const Case& c : cases) {
        const auto& t = c.table;
        EXPECT_EQ((std::vector{c.at8192, c.at16384, c.at32768, c.at49152}),
                  (std::vector{t[8192], t[16384], t[32768], t[49152]}))
            << c.name;
    }
}

TEST(Curve, DiagonalPivotsGiveTheIdentity) {
    const std::vector<int32_t> ends{0, kBoundary};
    EXPECT_EQ(Identity(), Through<CLagrangeStrategy>(ends, ends));
    EXPECT_EQ(Identity(), Through<CCardinalStrategy>(ends, ends));
    EXPECT_EQ(Identity(), Through<CCubicSplineStrategy>(ends, ends));
    EXPECT_EQ(Identity(), Through<CLineStrategy>({kBoundary}, {kBoundary}));
    EXPECT_EQ(Identity(), Spline(ends, ends, {1, 1}));
    // The middle of 0...65535 is 32767.5, which no whole pivot can hit, so entries may be off by
    // one here.
    const auto bezier = Through<CBezierStrategy>({32767}, {32767});
    for (int32_t i = 0; i <= kBoundary; ++i) ASSERT_LE(std::abs(static_cast<int32_t>(bezier[i]) - i), 1);
}

// Entries 9 and 10 straddle the first pivot: the cardinal curve and the C1 spline jump from 0 to
// 20 there, while the cubic spline holds 20 down to entry 0. Beyond 200 all three stay at 150.
TEST(Curve, TablesBeyondTheEndPivots) {
    const std::vector<int32_t> x{10, 100, 200}, y{20, 200, 150};
    const auto cardinal = Through<CCardinalStrategy>(x, y, 255);
    const auto cubic = Through<CCubicSplineStrategy>(x, y, 255);
    EXPECT_EQ((std::vector<uint32_t>{0, 20, 200, 150, 150}),
              (std::vector{cardinal[9], cardinal[10], cardinal[100], cardinal[200], cardinal[255]}));
    EXPECT_EQ((std::vector<uint32_t>{20, 20, 200, 150, 150}),
              (std::vector{cubic[0], cubic[10], cubic[100], cubic[200], cubic[255]}));
    const auto spline = Spline(x, y, {1, 1, 1});
    EXPECT_EQ((std::vector<uint32_t>{0, 20, 200, 150, 150}),
              (std::vector{spline[9], spline[10], spline[100], spline[200], spline[65535]}));
}

// Equal abscissae make LagrangeValue divide by 0, and an infinite weight times the value 0 is
// not-a-number. The table must still hold plain zeros.
TEST(Curve, PivotsAtOneAbscissaDrawBlack) {
    EXPECT_EQ(std::vector<uint32_t>(256), Through<CLagrangeStrategy>({100, 100}, {0, 255}, 255));
}

TEST(Curve, TakesPivotsOutsideTheTable) {
    // A negative black point: the second pivot lies left of the first.
    const auto lifted = Through<CCardinalStrategy>({0, -9830, 29491, kBoundary}, {0, 0, 36044, kBoundary});
    EXPECT_EQ(0u, lifted[0]);
    EXPECT_GT(lifted[1000], 4000u);
    EXPECT_TRUE(std::ranges::is_sorted(lifted));
    EXPECT_EQ(kBoundary, static_cast<int32_t>(lifted[kBoundary]));

    // Both pivots lie right of the table, so all its entries are left of the first pivot and read
    // 0.
    EXPECT_EQ(std::vector<uint32_t>(256), Through<CCardinalStrategy>({300, 400}, {0, 255}, 255));
    EXPECT_EQ(255u, Through<CBezierStrategy>({-300, 90000}, {0, 255}, 255).back());
    // The whole table falls into the second segment, from -400 to 600. As the pivots lie on the
    // diagonal, the spline must stay straight there.
    EXPECT_EQ(Identity(255), Through<CCubicSplineStrategy>({-500, -400, 600}, {-500, -400, 600}, 255));
}

TEST(Curve, RefusesUnsuitablePivots) {
    // The curves are shared pointers so that several rows can try the same object, one after
    // another.
    struct Case {
        std::shared_ptr<CCurveStrategy> curve;
        std::vector<int32_t> x, y;
        int32_t boundary;
        HRESULT answer;
    };
    // One pivot more than the 64 a Bezier curve takes.
    const std::vector<int32_t> many(65, 9);
    const auto bezier = std::make_shared<CBezierStrategy>();
    const auto cardinal = std::make_shared<CCardinalStrategy>();
    const auto line = std::make_shared<CLineStrategy>();
    const auto cubic = std::make_shared<CCubicSplineStrategy>();
    const Case cases[] = {
        {bezier, many, many, 255, E_INVALIDARG},
        {bezier, {}, {}, 255, E_INVALIDARG},
        {cardinal, {}, {}, 255, E_INVALIDARG},
        {cardinal, {1}, {1}, 0, E_FAIL},
        {line, {100}, {100}, 255, E_INVALIDARG},
        {line, {256}, {255}, 255, E_INVALIDARG},
        {line, {255, 255}, {1, 1}, 255, E_INVALIDARG},
        {cubic, {0, 10, 10}, {0, 1, 2}, 255, E_INVALIDARG},
        {cubic, {5}, {5}, 255, E_INVALIDARG},
        {std::make_shared<CC1SplineStrategy>(), {0, 255}, {0, 255}, 255, E_NOTIMPL},
    };
    for (const Case& c : cases) {
        ASSERT_EQ(S_OK, c.curve->InitCurveStrategy());
        std::vector<int32_t> x = c.x, y = c.y;
        // An empty vector may return a null pointer from data(). With room for one element it does
        // not, so the rows without pivots test the count and not the pointer.
        x.reserve(1), y.reserve(1);
        // The number printed on failure is the row's index in the list.
        EXPECT_EQ(c.answer,
                  c.curve->SetPivots(x.data(), y.data(), static_cast<int32_t>(x.size()), c.boundary))
            << &c - cases;
    }
    // These checks build on the rows above: there the cardinal curve was refused each time and so
    // has nothing to draw, and the Bezier curve has been initialised.
    const int32_t one = 1;
    uint32_t entry;
    EXPECT_EQ(E_POINTER, cardinal->SetPivots(nullptr, &one, 1, 255));
    EXPECT_EQ(E_POINTER, cardinal->SetPivots(&one, nullptr, 1, 255));
    EXPECT_EQ(E_POINTER, cardinal->GenerateMappingTable(&entry, 255)) << "no pivots yet";
    EXPECT_EQ(E_POINTER, bezier->GenerateMappingTable(nullptr, 255));
    EXPECT_EQ(E_FAIL, bezier->GenerateMappingTable(&entry, 0));
}

TEST(Curve, ResetForgetsThePivots) {
    const int32_t x[] = {0, 255}, y[] = {3, 200};
    CCubicSplineStrategy cubic;
    std::vector<int32_t> readX, readY;
    ASSERT_EQ(S_OK, cubic.SetPivots(x, y, 2, 255));
    EXPECT_EQ(S_OK, cubic.GetControlPoints(readX, readY));
    EXPECT_EQ((std::vector<int32_t>{0, 255}), readX);
    EXPECT_EQ((std::vector<int32_t>{3, 200}), readY);
    // Reset costs the cubic spline only its pivots, and it takes new ones at once. The Bezier
    // curve below is refused even though it was initialised before.
    cubic.Reset();
    EXPECT_EQ(E_POINTER, cubic.GetControlPoints(readX, readY));
    EXPECT_EQ(S_OK, cubic.SetPivots(x, y, 2, 255));

    CBezierStrategy bezier;
    ASSERT_EQ(S_OK, bezier.InitCurveStrategy());
    bezier.Reset();
    EXPECT_EQ(E_POINTER, bezier.SetPivots(x, y, 2, 255));
}

TEST(CurveMath, KnownValues) {
    EXPECT_EQ(1, BinomialCoefficient(64, 64));
    EXPECT_EQ(64, BinomialCoefficient(64, 63));
    // The exact value is far above 2 to the power of 53, where double no longer holds every whole
    // number, so the comparison allows some slack.
    EXPECT_NEAR(1832624140942590534.0, BinomialCoefficient(64, 32), 1e4);
    EXPECT_NEAR(0.24197072451914337, GaussianWeight(-1, 1), 1e-10);
    EXPECT_NEAR(0.026995483256594031, GaussianWeight(4, 2), 1e-10);

    const double x[] = {1, 1, 3, 3}, y[] = {5, 5, 9, 9};
    // Both slopes are (9 - 5) / (3 - 1) = 2, so the middle of the piece lies at 5 + 2 = 7.
    EXPECT_EQ(7, CardinalSplineSegment(x, y, 0, 2)) << "repeated ends give a straight line";
    // With level ends the share of the rise at t = 0.25 is 3t² - 2t³ = 0.1875 - 0.03125 = 0.15625.
    EXPECT_EQ(5 + 4 * 0.15625, CardinalSplineSegment(x, y, 1, 1.5)) << "level ends";

    // 2x + y = 5, x + 3y + z = 11, y + 4z = 9
    double matrix[][3] = {{0, 2, 1}, {1, 3, 1}, {1, 4, 0}}, right[] = {5, 11, 9}, solution[3];
    EXPECT_EQ(1, SolveTridiagonalSystem(3, matrix, right, solution));
    // The solver has overwritten matrix and right, so the solution is put into the equations
    // written out by hand.
    EXPECT_NEAR(5, 2 * solution[0] + solution[1], 1e-14);
    EXPECT_NEAR(11, solution[0] + 3 * solution[1] + solution[2], 1e-14);
    EXPECT_NEAR(9, solution[1] + 4 * solution[2], 1e-14);
    EXPECT_EQ(0, SolveTridiagonalSystem(3, nullptr, right, solution));
}

}  // namespace
}  // namespace pixora
