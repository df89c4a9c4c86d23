/*
 * Filters a window of a picture through a pyramid of halved levels. LDFPyramid first works out
 * which part of each level is needed, then reduces from fine to coarse, then collapses from coarse
 * to fine into the sink. Sources and sinks are template arguments, so pixels or ready-made planes
 * can go in, and colours or luminance come out. The levels share one block of scratch memory, and
 * level 0 is computed from the source each time.
 */
#include "effects/light/detail_filter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "pixel/pixel_words.h"
#include "platform/pages.h"
#include "platform/prefetch.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kMaxLevels = 8;
constexpr int32_t kCoarsestSide = 20;

// The planes of a level: the sample images, then the luminance.
constexpr int32_t kSamples = CLightDetailFilter::kIntensity, kLuminance = kSamples, kPlanes = kSamples + 1;

// Level 0 is never stored. It is made twice, a strip of one row at a time, which stays in the nearest cache.
constexpr int32_t kColumns = 256, kStripSize = kColumns + 16;
using Strip = float[kPlanes][kStripSize];
using HalfStrip = float[kPlanes][kColumns / 2];

struct Extent {
    int32_t width = 0, height = 0;
};

// A plane that shows a rectangle of the picture, by the picture's coordinates.
template <class T>
struct Placed {
    Plane<T> plane;
    MVRECT rect;

    // Takes coordinates of the whole picture; the caller must stay inside rect, as nothing is
    // checked.
    T* At(int32_t x, int32_t y) const { return plane.At(x - rect.left, y - rect.top); }
};

struct Level {
    Extent extent;            // in the whole picture
    MVRECT wanted;            // where the finer level reads its result
    MVRECT window;            // where this and the coarser levels read its images
    float* values = nullptr;  // of the window; each row holds all planes, one after the other

    size_t Size() const { return static_cast<size_t>(window.Width()) * window.Height() * kPlanes; }
    float* At(int32_t plane, int32_t x, int32_t y) const {
        // With 5 planes and a window 10 wide, plane 2 in the third row below the top starts at (3
        // * 5 + 2) * 10 = 170. The cast comes first so that the product is formed in the wider
        // type.
        return values + (static_cast<ptrdiff_t>(y - window.top) * kPlanes + plane) * window.Width() + x -
               window.left;
    }
};

struct PixelSource {
    Placed<const uint16_t> pixels;
    float fBoundary;
    std::span<const LightTones> curves;

    PixelSource(const PixelBuffer& buffer, const MVRECT& rect, std::span<const LightTones> tones)
        : pixels{buffer.View(), rect},
          fBoundary(static_cast<float>(std::max(buffer.nChannelBoundary, 1))),
          curves(tones) {}
};

struct PlaneSource {
    Placed<const float> luminance, samples;
};

struct ColourSink {
    // A reference, so the source must be a named object that outlives the filter run, as it is in
    // Process.
    const PixelSource& source;
    Placed<uint16_t> destination;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/light/detail_filter.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Shares the rows of a rectangle out, unless waking the workers takes longer than the work.
template <class Functions, class... Arguments>
HRESULT RunRows(const MVRECT& rect, const Arguments&... arguments) {
    const auto kernel = Functions::Choose();
    const auto call = [&](const RegionPart& part) { return kernel(part.source, arguments...); };
    // 100 by 80 pixels are 8000 and stay on the calling thread. The product is taken in 64 bits so
    // that large rectangles can't overflow.
    if (int64_t{rect.Width()} * rect.Height() < 8192) return kernel(rect, arguments...);
    return RunRegion(rect, rect, Split::Rows, 0, call);
}

// Adds levels while the shorter side of the coarsest exceeds 20, up to 8 levels. A side of 1000
// shrinks to 500, 250, 125, 62, 31 and 15, which makes 7 levels; a side of 20 or less makes just
// one. A side therefore never shrinks to 0 unless it was 0 before.
int32_t CountLevels(int32_t nImgWidth, int32_t nImgHeight) {
    int32_t count = 1;
    while (count < kMaxLevels && std::min(nImgWidth, nImgHeight) >> (count - 1) > kCoarsestSide) ++count;
    return count;
}

// The windows of the picture's pyramid that one call needs.
class LDFPyramid {
public:
    // Two passes: the first goes down and finds where results are needed, the second comes back up
    // and widens that to what the reductions must read. The second needs the coarsest wanted
    // rectangle as its start. The wanted rectangle must be non-empty and inside the picture, which
    // Filter has checked.
    explicit LDFPyramid(const FilterPlace& place)
        : m_nLevels(CountLevels(place.nImgWidth, place.nImgHeight)) {
        m_levels[0] = {{place.nImgWidth, place.nImgHeight}, place.rectWanted};
        for (int32_t l = 1; l < m_nLevels; ++l) {
            const auto [width, height] = m_levels[l].extent = {place.nImgWidth >> l, place.nImgHeight >> l};
            const MVRECT& finer = m_levels[l - 1].wanted;
            // Room for the coarse pixel x / 2 and its right neighbour: columns 100 to 199 need 50
            // to 100, so 100..200 becomes 50..101. Halving drops an odd last column; in a picture
            // 5 wide, column 4 would ask for column 2 of a level that has only 0 and 1, hence the
            // limit of width - 1.
            m_levels[l].wanted = {std::min(finer.left / 2, width - 1), std::min(finer.top / 2, height - 1),
                                  std::min(finer.right / 2 + 1, width),
                                  std::min(finer.bottom / 2 + 1, height)};
        }
        m_levels[m_nLevels - 1].window = m_levels[m_nLevels - 1].wanted;
        for (int32_t l = m_nLevels - 2; l >= 0; --l) {
            const auto [width, height] = m_levels[l].extent;
            const MVRECT& coarser = m_levels[l + 1].window;
            // Leaves room for the fine columns 2x - 1 to 2x + 2 around each coarse column x, cut
            // off at the picture's edge: 50..101 becomes 99..203. That also covers the 100..200
            // which this level itself has to deliver.
            m_levels[l].window = {std::max(2 * coarser.left - 1, 0), std::max(2 * coarser.top - 1, 0),
                                  std::min(2 * coarser.right + 1, width),
                                  std::min(2 * coarser.bottom + 1, height)};
        }
    }

    // What the source must cover for the wanted rectangle to come out as in the whole picture.
    const MVRECT& Input() const { return m_levels[0].window; }

    template <class Source, class Sink>
    HRESULT Filter(const Source& source, const Sink& sink) {
        // A picture of one level has nothing to reduce and needs no memory; only the last collapse
        // below runs.
        if (m_nLevels > 1) {
            CHECK_HR(Allocate());
            CHECK_HR(ReduceLevel(0, source));
        }
        // Each level is made from the one before, so the order is fixed.
        for (int32_t l = 1; l < m_nLevels - 1; ++l) CHECK_HR(ReduceLevel(l, m_levels[l]));
        // Starts at the coarsest, because each level builds on the finished result of the next
        // coarser one. A level is both source and sink here: its result goes into its own memory.
        for (int32_t l = m_nLevels - 1; l > 0; --l) CHECK_HR(CollapseLevel(l, m_levels[l], m_levels[l]));
        // The sink is first written here, after the reduction has read level 0. That is why source
        // and destination can share a buffer, as long as no earlier step writes to the sink.
        CHECK_HR(CollapseLevel(0, source, sink));
        DbgLog("[LDF] Laplacian Pyramid Compute Done");
        return S_OK;
    }

private:
    // Level 0 gets no memory and keeps its null pointer. The others lie one behind the other in a
    // single block, which the pyramid owns, so their pointers end with it.
    HRESULT Allocate() {
        size_t size = 0;
        for (int32_t l = 1; l < m_nLevels; ++l) size += m_levels[l].Size();
        m_pages = platform::Pages::Scratch(size * sizeof(float));
        CHECK_ALLOC(m_pages);
        m_levels[1].values = m_pages.Data<float>();
        for (int32_t l = 2; l < m_nLevels; ++l)
            m_levels[l].values = m_levels[l - 1].values + m_levels[l - 1].Size();
        return S_OK;
    }

    template <class Source>
    HRESULT ReduceLevel(int32_t l, const Source& source) const {
        const Level& coarse = m_levels[l + 1];
        // Fills the whole window of the coarser level, not just its wanted part, since the next
        // reduction reads beyond that part.
        return RunRows<INSTRUCTION_SETS(Reduce<Source>)>(coarse.window, source, m_levels[l].extent, coarse);
    }

    template <class Source, class Sink>
    HRESULT CollapseLevel(int32_t l, const Source& source, const Sink& sink) const {
        const Level& level = m_levels[l];
        DbgLog("[LDF] Laplacian Pyramid Compute Lv %d, W(%d), H(%d)", l, level.extent.width,
               level.extent.height);
        // Null marks the coarsest level, which has nothing below it to add.
        const Level* const coarse = l + 1 < m_nLevels ? &m_levels[l + 1] : nullptr;
        // Only the wanted rectangle is computed; the rest of the window served the reductions.
        return RunRows<INSTRUCTION_SETS(Collapse<Source, Sink>)>(level.wanted, source, level.extent, coarse,
                                                                 sink);
    }

    const int32_t m_nLevels;
    std::array<Level, kMaxLevels> m_levels;
    platform::Pages m_pages;
};

template <class Source, class Sink>
HRESULT Filter(const FilterPlace& place, const Source& source, const Sink& sink) {
    if (place.rectWanted.IsEmpty()) return S_OK;
    // Must precede the pyramid, whose rectangles make sense only for a wanted part inside the
    // picture.
    if (!Contains({0, 0, place.nImgWidth, place.nImgHeight}, place.rectWanted)) return E_INVALIDARG;
    LDFPyramid pyramid(place);
    // An input short of the margin is refused before any memory is taken or any pixel written.
    return Contains(place.rectInput, pyramid.Input()) ? pyramid.Filter(source, sink) : E_INVALIDARG;
}

}  // namespace

// A pixel reads the coarsest level up to one of its pixels away, and that was made from up to two further.
int32_t CLightDetailFilter::GetMargin(int32_t nImgWidth, int32_t nImgHeight) {
    // With 7 levels a coarsest pixel is 64 wide, and the margin is 3 * 64 - 3 = 189. Going down,
    // the rounding and the extra neighbour reach at most 126 pixels further, and the way back up
    // adds 1 + 2 + 4 + ... + 32 = 63. One level gives 0.
    return (3 << (CountLevels(nImgWidth, nImgHeight) - 1)) - 3;
}

HRESULT CLightDetailFilter::Process(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                    const FilterPlace& place) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    DbgLog("[LDF] pixelBufferSrc Width(%d), Height(%d), nChannel(%d), nBoundary(%d)", pixelBufferSrc.nWidth,
           pixelBufferSrc.nHeight, pixelBufferSrc.nChannel, pixelBufferSrc.nChannelBoundary);
    DbgLog("[LDF] Alpha(%f), Intensity(%d)", kAlpha, kIntensity);
    const PixelSource source(pixelBufferSrc, place.rectInput, m_curves);
    return Filter(place, source, ColourSink{source, {pixelBufferDst.View(), place.rectInput}});
}

HRESULT CLightDetailFilter::GetSampleImages(const PixelBuffer& pixelBufferSrc, Plane<float> luminance,
                                            Plane<float> samples) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    const MVRECT all = pixelBufferSrc.Rect();
    // Computes level 0 alone, without a pyramid, and so needs no margin.
    return RunRows<INSTRUCTION_SETS(StoreSampleImages)>(all, PixelSource(pixelBufferSrc, all, m_curves),
                                                        luminance, samples);
}

HRESULT CLightDetailFilter::FilterLuminance(const PixelBuffer& pixelBufferSrc, Plane<float> filtered,
                                            const FilterPlace& place) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    // The plane has the size of rectInput, but only rectWanted within it is written.
    return Filter(place, PixelSource(pixelBufferSrc, place.rectInput, m_curves),
                  Placed<float>{filtered, place.rectInput});
}

HRESULT CLightDetailFilter::BlendAndCollapse(Plane<const float> luminance, Plane<const float> samples,
                                             Plane<float> filtered, const FilterPlace& place) {
    const MVRECT& rect = place.rectInput;
    // The planes already contain what the curves did, so this needs no filter object. Both inputs
    // and the output are placed by the same rectangle.
    return Filter(place, PlaneSource{{luminance, rect}, {samples, rect}}, Placed<float>{filtered, rect});
}

}  // namespace pixora
