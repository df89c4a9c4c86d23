#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <type_traits>

#include "pixora/image.h"
#include "pixora/result.h"
#include "runtime/processor.h"
#include "runtime/thread_pool.h"

namespace pixora {

// How a region is cut into parts: bands of rows, or bands of four-column groups.
enum class Split { Rows, Columns4 };

// Part `index` of `count` of a region. Parts are disjoint and cover it; a region with fewer rows (columns)
// than parts goes whole to part 0.
MVRECT SplitRows(const MVRECT& region, int32_t index, int32_t count);
MVRECT SplitColumns4(const MVRECT& region, int32_t index, int32_t count);

// A buffer as a kernel sees it. An element may itself be a pointer to a row.
template <class T>
struct Plane {
    T* first = nullptr;
    int32_t width = 0;
    int32_t height = 0;
    size_t stride = 0;  // elements from row to row
    int32_t step = 1;   // elements from pixel to pixel

    T* Row(int32_t y) const { return first + static_cast<ptrdiff_t>(stride) * y; }
    T* At(int32_t x, int32_t y) const { return Row(y) + static_cast<ptrdiff_t>(step) * x; }
    MVRECT Rect() const { return {0, 0, width, height}; }
    operator Plane<const T>() const { return {first, width, height, stride, step}; }
};

// The share of one call of a kernel.
struct RegionPart {
    MVRECT source;
    MVRECT destination;
    int32_t index = 0;
    int32_t count = 1;
};

// What a run covers. Rectangles are taken as they are, never clipped.
struct Region {
    std::optional<MVRECT> source;       // the whole source buffer
    std::optional<MVRECT> destination;  // the whole destination buffer
    int32_t parts = 0;                  // of about 32,768 pixels; at least one a worker, at most one a row
};

// How many parts to ask for when each needs memory or a slot of its own. There are four a worker, since the
// pool hands them out as workers come free, and with one each all would wait for the slowest.
int32_t RegionPartCount();

// One a worker, for parts that are costly to begin, as those of a wide sliding window are.
int32_t RegionWorkerCount();

// Calls part(0) to part(count - 1) as CThreadPool::Run does. For work that is no region's, even whole jobs.
HRESULT RunParts(int32_t count, PartFunction part);

// Cuts both rectangles into parts, as many as Region tells, and calls call(part) for each on the workers.
HRESULT RunRegion(const MVRECT& source, const MVRECT& destination, Split split, int32_t parts,
                  BorrowedFunction<const RegionPart&> call);

// The workers and switches of this module, for a companion.
extern const WorkerLoan kOwnWorkers;

// One function compiled for each InstructionSet, in that order; see instruction_sets.inl. The last one given
// also serves those behind it.
template <auto kPlain, auto... kWider>
struct InstructionSets {
    using Function = decltype(kPlain);
    static Function Choose(InstructionSet set = CurrentInstructionSet()) {
        static constexpr Function kForms[]{kPlain, kWider...};
        return kForms[std::min(static_cast<size_t>(set), sizeof...(kWider))];
    }
};

// For a function that gains nothing from them.
template <auto kFunction>
using OneInstructionSet = InstructionSets<kFunction>;

#define INSTRUCTION_SETS(...)                                                               \
    ::pixora::InstructionSets<&plain::__VA_ARGS__, &sse41::__VA_ARGS__, &avx2::__VA_ARGS__, \
                              &avx512::__VA_ARGS__>

// Runs a kernel over a region, one call a part, on the thread pool of the calling thread. A kernel may read
// the whole source; it writes only inside its destination rectangle or into its own slot in the parameters.
// Source and destination may be the same buffer if each pixel is made from itself alone, since other parts
// run meanwhile.
template <Split kSplit, class Functions, class Function = typename Functions::Function>
class RegionKernel;

template <Split kSplit, class Functions, class In, class Out, class Param>
class RegionKernel<kSplit, Functions,
                   HRESULT (*)(const RegionPart&, Plane<const In>, Plane<Out>, const Param&)> {
public:
    static HRESULT Run(std::type_identity_t<Plane<const In>> source,
                       std::type_identity_t<Plane<Out>> destination, const Param& param,
                       const Region& region = {}) {
        const auto kernel = Functions::Choose();
        const auto call = [&](const RegionPart& part) { return kernel(part, source, destination, param); };
        return RunRegion(region.source.value_or(source.Rect()),
                         region.destination.value_or(destination.Rect()), kSplit, region.parts, call);
    }
};

}  // namespace pixora
