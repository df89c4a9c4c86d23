/*
 * Solves for the colours of a patch's unknown pixels by conjugate gradients, three colours at once
 * in the lanes of a vector. SolveHeal sets up the equations at full size, has SolveFirstPass solve
 * them on a grid of every fourth pixel, and takes that result as the start of the second Solve.
 * CreateSystem has to come before both, since it fills the solution with the target, whose known
 * pixels fix the result. Solving changes the planes of a System even where the System itself is
 * const. The target is written last, after both solves have succeeded.
 */
#include "pixel/heal_solver.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <vector>

#include "platform/pages.h"
#include "platform/vectors.h"
#include "runtime/check.h"

namespace pixora {
namespace {

constexpr int32_t kColours = 3;

// Unknown pixels that follow each other in a row.
struct UnknownRun {
    int32_t y = 0;
    int32_t left = 0;
    // One past the last unknown pixel, so a run holds right - left of them.
    int32_t right = 0;
};

// The equations of one pass. Values count in samples, with the colours in the lanes of a vector.
struct System {
    std::vector<UnknownRun> runs;  // row after row
    int64_t nUnknown = 0;
    float fBoundary = 0;
    Plane<Float4> solution;   // with the known pixels
    Plane<Float4> residual;   // read only at the unknown ones
    Plane<Float4> direction;  // 0 at the known ones; it has a frame of one pixel
    platform::Pages pages;
};

using Sums = std::array<double, kColours>;

void Add(Float4 lanes, Sums& sums) {
    for (int32_t c = 0; c < kColours; ++c) sums[c] += lanes[c];
}

// With the edge repeated in the frame, the one stencil lets nothing flow across it.
void RepeatEdge(const Plane<Float4>& plane, const UnknownRun& run) {
    Float4* const row = plane.Row(run.y);
    const int32_t count = run.right - run.left;
    if (run.left == 0) row[-1] = row[0];
    if (run.right == plane.width) row[plane.width] = row[plane.width - 1];
    if (run.y == 0) std::copy_n(row + run.left, count, plane.At(run.left, -1));
    if (run.y == plane.height - 1) std::copy_n(row + run.left, count, plane.At(run.left, plane.height));
}

}  // namespace
}  // namespace pixora

#define PIXORA_UP_TO_AVX2
#define PIXORA_INL "pixel/heal_solver.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Which pixels of the patch a pass looks at, along one side.
struct Axis {
    int32_t size = 0;  // of the patch
    int32_t step = 1;
    int32_t cut = 0;  // below the step

    // The last place is at or past the last pixel. With size 23, step 4 and cut 1, (23 + 1 + 4 -
    // 2) / 4 + 1 = 7 places start at -1, 3, 7, 11, 15, 19 and 23, and Pixel moves the outer two to
    // 0 and 22. With step 1 and cut 0 the count is the size.
    int32_t Count() const { return (size + cut + step - 2) / step + 1; }
    int32_t Start(int32_t index) const { return index * step - cut; }
    int32_t Pixel(int32_t index) const { return std::clamp(Start(index), 0, size - 1); }
};

struct Grid {
    Axis columns;
    Axis rows;

    // A cut of whole steps moves no grid line, so just its remainder counts: 5 columns cut at step
    // 4 are like 1.
    Grid(const HealPatch& patch, int32_t step)
        : columns{patch.target.width, step, patch.nCutColumns % step},
          rows{patch.target.height, step, patch.nCutRows % step} {}
};

Float4 Colours(const uint16_t* pixel) {
    // The fourth lane is 0, so alpha takes no part in the solve.
    return __builtin_convertvector((Int4{pixel[0], pixel[1], pixel[2], 0}), Float4);
}

Int4 Rounded(Float4 samples) {
    return __builtin_convertvector(samples + 0.5f, Int4);
}

// The flags 0 0 1 1 0 1 give the runs 2 to 4 and 5 to 6. The outer loop may step over the pixel
// that ended a run, since that one is known.
std::vector<UnknownRun> FindRuns(const HealPatch& patch, const Grid& grid) {
    std::vector<UnknownRun> runs;
    const int32_t width = grid.columns.Count(), height = grid.rows.Count();
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* const unknown = patch.unknown.Row(grid.rows.Pixel(y));
        for (int32_t x = 0; x < width; ++x) {
            const int32_t left = x;
            while (x < width && unknown[grid.columns.Pixel(x)]) ++x;
            if (x > left) runs.push_back({y, left, x});
        }
    }
    return runs;
}

// The solution begins as the target.
HRESULT CreateSystem(const HealPatch& patch, const Grid& grid, System& system) {
    system.runs = FindRuns(patch, grid);
    for (const UnknownRun& run : system.runs) system.nUnknown += run.right - run.left;
    system.fBoundary = static_cast<float>(patch.nBoundary);

    const int32_t width = grid.columns.Count(), height = grid.rows.Count();
    const size_t stride = width + 2, planeSize = stride * (height + 2);
    system.pages = platform::Pages::Scratch(3 * planeSize * sizeof(Float4));
    CHECK_ALLOC(system.pages);
    // The frame needs one row above and one pixel to the left, so pixel 0, 0 of a patch 3 wide is
    // element 5 + 1 = 6 of its plane.
    Float4* const first = system.pages.Data<Float4>() + stride + 1;
    system.solution = {first, width, height, stride};
    system.residual = {first + planeSize, width, height, stride};
    system.direction = {first + 2 * planeSize, width, height, stride};
    for (int32_t y = 0; y < height; ++y) {
        const uint16_t* const target = patch.target.Row(grid.rows.Pixel(y));
        Float4* const solution = system.solution.Row(y);
        for (int32_t x = 0; x < width; ++x) solution[x] = Colours(target + 4 * grid.columns.Pixel(x));
    }
    return S_OK;
}

// The residual is what the solution's Laplacian lacks to be the source's. Answers its length, squared.
Sums FindResidual(const HealPatch& patch, const Grid& grid, const System& system) {
    // The direction is not in use yet, so its plane lends room for source minus solution. The
    // Laplacian of this difference is the difference of the two Laplacians.
    const Plane<Float4>& lack = system.direction;
    for (int32_t y = 0; y < lack.height; ++y) {
        const uint16_t* const source = patch.source.Row(grid.rows.Pixel(y));
        const Float4* const solution = system.solution.Row(y);
        Float4* const row = lack.Row(y);
        for (int32_t x = 0; x < lack.width; ++x)
            row[x] = Colours(source + 4 * grid.columns.Pixel(x)) - solution[x];
        RepeatEdge(lack, {y, 0, lack.width});
    }
    Sums length{};
    for (const UnknownRun& run : system.runs) {
        const Float4* const row = lack.Row(run.y);
        Float4* const residual = system.residual.Row(run.y);
        Float4 sum{};
        for (int32_t x = run.left; x < run.right; ++x) {
            residual[x] = plain::Stencil<Float4>(row + x, lack.stride);
            sum += residual[x] * residual[x];
        }
        // Floats add up within one run and doubles over the runs, which keeps small terms from
        // vanishing in a large sum.
        Add(sum, length);
    }
    // Clears the borrowed plane together with its frame, because the direction has to be 0 at the
    // known pixels from here on.
    std::fill_n(lack.At(-1, -1), lack.stride * (lack.height + 2), Float4{});
    return length;
}

// Conjugate gradients, until the squared residual of each colour is within the tolerance, which counts in
// samples from 0 to 1.
HRESULT Solve(const HealPatch& patch, const Grid& grid, const System& system, double tolerance) {
    DbgLog("CCSRMatrix : m_fnCovariantDerivativeSolver : Solving (%d), (%d) with (%lld) unknowns",
           system.solution.width, system.solution.height, static_cast<long long>(system.nUnknown));
    // The residuals count in squared samples, so the tolerance grows by the boundary squared:
    // 1e-05 at 65535 becomes about 42948.
    tolerance *= static_cast<double>(patch.nBoundary) * patch.nBoundary;
    const auto turn = INSTRUCTION_SETS(TurnDirection)::Choose();
    const auto advance = INSTRUCTION_SETS(Advance)::Choose();

    Sums length = FindResidual(patch, grid, system);  // 0 for a colour that has stopped
    Float4 keptDirection{};
    // 50 times the root passes 10000 above 40000 unknown pixels; a million of them allow 50000
    // steps.
    const auto maxSteps = static_cast<int32_t>(std::max(10000.0, 50 * std::sqrt(system.nUnknown)));
    for (int32_t step = 0; length != Sums{}; ++step) {
        if (step == maxSteps) {
            DbgLog("CCSRMatrix : ConjGradSolver stopped after (%d) steps without a solution", maxSteps);
            return E_FAIL;
        }
        const Sums curvature = turn(system, keptDirection);
        Float4 stepLength{};
        for (int32_t c = 0; c < kColours; ++c) {
            // A colour that has stopped keeps a step length of 0, so its solution stays put while
            // the others go on.
            if (length[c] == 0) continue;
            if (curvature[c] == 0 || !std::isfinite(curvature[c])) return E_FAIL;
            stepLength[c] = static_cast<float>(length[c] / curvature[c]);
        }
        const Sums next = advance(system, stepLength);
        for (int32_t c = 0; c < kColours; ++c) {
            // The new squared residual over the old one is the share of the direction kept for the
            // next step. A length of 0 marks the colour as done and ends the loop once the three
            // are 0.
            const bool bGoesOn = length[c] != 0 && next[c] > tolerance;
            keptDirection[c] = bGoesOn ? static_cast<float>(next[c] / length[c]) : 0;
            length[c] = bGoesOn ? next[c] : 0;
        }
    }
    return S_OK;
}

// Spreads each unknown pixel of the first pass over the unknown ones of its 4 x 4 pixels, in whole samples.
void Predict(const HealPatch& patch, const Grid& grid, const System& coarse, const Plane<Float4>& start) {
    for (const UnknownRun& run : coarse.runs) {
        const Float4* const upper = coarse.solution.Row(run.y);
        const Float4* const lower = coarse.solution.Row(std::min(run.y + 1, coarse.solution.height - 1));
        const int32_t top = grid.rows.Start(run.y);
        for (int32_t y = std::max(top, 0); y < std::min(top + 4, start.height); ++y) {
            // Counted from the uncut start: with a top of -1, row 0 has b = 0.25.
            const float b = 0.25f * static_cast<float>(y - top);
            for (int32_t i = run.left; i < run.right; ++i) {
                const int32_t next = std::min(i + 1, coarse.solution.width - 1), left = grid.columns.Start(i);
                const Float4 own = (1 - b) * upper[i] + b * lower[i];
                const Float4 beside = (1 - b) * upper[next] + b * lower[next];
                for (int32_t x = std::max(left, 0); x < std::min(left + 4, start.width); ++x) {
                    // Known pixels must keep their target values, or the second pass would meet
                    // the wrong colours.
                    if (!*patch.unknown.At(x, y)) continue;
                    const float a = 0.25f * static_cast<float>(x - left);
                    *start.At(x, y) = __builtin_convertvector(Rounded((1 - a) * own + a * beside), Float4);
                }
            }
        }
    }
}

HRESULT SolveFirstPass(const HealPatch& patch, const Plane<Float4>& start) {
    const Grid grid(patch, 4);
    System system;
    CHECK_HR(CreateSystem(patch, grid, system));
    const Float4 grey = Float4{0.5f, 0.5f, 0.5f, 0} * system.fBoundary;
    for (const UnknownRun& run : system.runs)
        std::fill_n(system.solution.At(run.left, run.y), run.right - run.left, grey);
    CHECK_HR(Solve(patch, grid, system, 1e-05));
    Predict(patch, grid, system, start);
    return S_OK;
}

}  // namespace

HRESULT SolveHeal(const HealPatch& patch) {
    CHECK_PTR(patch.source.first);
    CHECK_PTR(patch.unknown.first);
    CHECK_PTR(patch.target.first);
    const Grid grid(patch, 1);
    System system;
    CHECK_HR(CreateSystem(patch, grid, system));
    if (system.nUnknown == 0) {
        DbgLog("CCSRMatrix : m_fnCovariantDerivativeSolver : No masked pixels found");
        return S_OK;
    }
    // Without a known pixel the equations leave a constant open for each colour, so there is no
    // single solution to look for and the source is taken as it is.
    const bool bAnyKnown = system.nUnknown < int64_t{patch.target.width} * patch.target.height;
    if (bAnyKnown) {
        CHECK_HR(SolveFirstPass(patch, system.solution));
        // The tolerance grows with the area: 196344 unknown pixels get 1e-05 + 0.00999 = 0.01.
        CHECK_HR(Solve(patch, grid, system, 1e-05 + static_cast<double>(system.nUnknown) * 0.00999 / 196344));
    }
    for (const UnknownRun& run : system.runs) {
        for (int32_t x = run.left; x < run.right; ++x) {
            const Int4 samples =
                Rounded(bAnyKnown ? *system.solution.At(x, run.y) : Colours(patch.source.At(x, run.y)));
            uint16_t* const pixel = patch.target.At(x, run.y);
            for (int32_t c = 0; c < kColours; ++c) pixel[c] = static_cast<uint16_t>(samples[c]);
        }
    }
    return S_OK;
}

}  // namespace pixora
