// The HDR object. Log luminance is kept in whole levels, so that the sum over a window does not depend on
// where a block began.
#include "pixora/companions/hdr.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <optional>

#include "pixel/pixel_buffer.h"
#include "pixel/pixel_words.h"
#include "roles.h"
#include "runtime/counted_object.h"
#include "samples.h"

namespace pixora {
namespace {

constexpr float kLevelsPerStop = 4096;
constexpr int32_t kDarkestStop = 5;  // level 0; below it there is more noise than picture
constexpr float kWhiteLevel = (16 - kDarkestStop) * kLevelsPerStop;

// Of a window with this variance the base follows half.
constexpr float kEdgeVariance = 0.25f * kLevelsPerStop * kLevelsPerStop;

// One of the two terms: the stops by which a pixel changes for each level of a difference.
struct Term {
    float above, below;

    Term(float fGain, int32_t nBalance)
        : above(fGain / kLevelsPerStop * std::min(1.0f, 1 + nBalance / 100.0f)),
          below(fGain / kLevelsPerStop * std::min(1.0f, 1 - nBalance / 100.0f)) {}

    [[gnu::always_inline]] float Stops(float levels) const { return levels * (levels > 0 ? above : below); }
};

struct Change {
    Plane<const uint16_t> base, detailBase;
    float pivot;
    Term compression, detail;
};

// Each part has two rows of column sums, and two of running sums along them that repeat their ends for the
// windows that reach over the border.
struct Windows {
    int32_t radius;
    uint64_t* memory;
    Plane<const uint16_t> levels;

    size_t RunningSums() const { return size_t{2} * radius + 1 + levels.width; }
    size_t SumsOfPart() const { return 2 * (levels.width + RunningSums()); }
};

struct LevelSum {
    std::atomic<uint64_t>& total;
};

struct Nothing {};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "hdr.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {
namespace {

// The guided filter, with the levels as their own guide. `base` may be `levels`.
HRESULT FindBase(Plane<const uint16_t> levels, int32_t radius, Plane<uint16_t> base) {
    const Region region{.parts = RegionWorkerCount()};
    Windows windows{std::min(radius, std::max(levels.width, levels.height)), nullptr, levels};
    const auto sums = platform::Pages::Scratch(region.parts * windows.SumsOfPart() * sizeof(uint64_t));
    CHECK_ALLOC(sums);
    windows.memory = sums.Data<uint64_t>();
    OwnedPixelBuffer lines;
    CHECK_HR(CreateScratchBuffer(levels.width, levels.height, 2, lines));
    CHECK_HR(
        RegionKernel<Split::Rows, INSTRUCTION_SETS(FitLines)>::Run(levels, lines.View(), windows, region));
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(FollowLines)>::Run(lines.View(), base, windows, region);
}

HRESULT ReadRecord(const HdrImage* pImage, Plane<uint16_t>& pixels) {
    CHECK_PTR(pImage);
    return ReadSamples(pImage->pData, pImage->nWidth, pImage->nHeight, pImage->nStride, 4, pixels);
}

class Hdr final : public CountedObject<IHdr, IID_IHdr> {
    HRESULT SetSnapshot(const HdrImage* pSnapshot) override {
        m_pivot.reset();
        Plane<uint16_t> pixels;
        CHECK_HR(ReadRecord(pSnapshot, pixels));
        std::atomic<uint64_t> total{0};
        CHECK_HR(Guarded([&] {
            return RegionKernel<Split::Rows, INSTRUCTION_SETS(SumLevels)>::Run(pixels, pixels, {total});
        }));
        m_pivot =
            static_cast<float>((static_cast<double>(total) / pixels.width / pixels.height + kWhiteLevel) / 2);
        return S_OK;
    }

    HRESULT Process(const HdrImage* pBlock) override {
        Plane<uint16_t> pixels;
        CHECK_HR(ReadRecord(pBlock, pixels));
        if (!m_pivot) return E_FAIL;
        return Guarded([&] { return Compress(pixels, std::max(pBlock->nImageWidth, pBlock->nImageHeight)); });
    }

    HRESULT GetOverlap(uint32_t* pnOverlap, int32_t nImageWidth, int32_t nImageHeight) override {
        CHECK_PTR(pnOverlap);
        const int32_t side = std::max(nImageWidth, nImageHeight);
        *pnOverlap = 2 * std::max(BaseRadius(side), DetailRadius(side));
        return S_OK;
    }

    HRESULT SetStrength(int32_t nStrength) override { return Set(m_nStrength, nStrength, 0, 100); }
    HRESULT SetRadius(int32_t nRadius) override { return Set(m_nRadius, nRadius, 1, 50); }
    HRESULT SetBalance(int32_t nBalance) override { return Set(m_nBalance, nBalance, -100, 100); }
    HRESULT SetDetailGain(float fGain) override { return Set(m_fDetailGain, fGain, 0.0f, 5.0f); }
    HRESULT SetDetailRadius(int32_t nRadius) override { return Set(m_nDetailRadius, nRadius, 1, 50); }
    HRESULT SetDetailBalance(int32_t nBalance) override { return Set(m_nDetailBalance, nBalance, -100, 100); }

    template <class T>
    static HRESULT Set(T& value, T wanted, T lowest, T highest) {
        value = wanted > lowest ? std::min(wanted, highest) : lowest;
        return S_OK;
    }

    // In pixels; 0 for a term that is neutral.
    int32_t BaseRadius(int32_t side) const { return m_nStrength == 0 ? 0 : InPixels(m_nRadius, side); }
    int32_t DetailRadius(int32_t side) const {
        return m_fDetailGain == 1 ? 0 : InPixels(m_nDetailRadius, side);
    }
    static int32_t InPixels(int64_t nRadius, int32_t side) {
        return std::max(1, static_cast<int32_t>((nRadius * side + 1000) / 2000));
    }

    // The last filter writes over the levels: taking them from the pixels again costs less than a plane.
    HRESULT Compress(Plane<uint16_t> pixels, int32_t side) const {
        OwnedPixelBuffer levels, ownBase;
        CHECK_HR(CreateScratchBuffer(pixels.width, pixels.height, 1, levels));
        CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(FindLevels)>::Run(pixels, levels.View(), {}));
        const int32_t baseRadius = BaseRadius(side), detailRadius = DetailRadius(side);
        if (baseRadius && detailRadius)
            CHECK_HR(CreateScratchBuffer(pixels.width, pixels.height, 1, ownBase));
        const Plane<uint16_t> base = ownBase.pBuffer ? ownBase.View() : levels.View();
        if (baseRadius) CHECK_HR(FindBase(levels.View(), baseRadius, base));
        if (detailRadius) CHECK_HR(FindBase(levels.View(), detailRadius, levels.View()));
        // A small copy lacks what is finer than its pixels.
        const float fShown = std::clamp(m_nDetailRadius / 2000.0f * side, 0.0f, 1.0f);
        const Change change{base, levels.View(), *m_pivot, Term(m_nStrength / -200.0f, m_nBalance),
                            Term((m_fDetailGain - 1) * fShown, m_nDetailBalance)};
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(ChangeByStops)>::Run(pixels, pixels, change);
    }

    std::optional<float> m_pivot;  // a level
    int32_t m_nStrength = 0;
    int32_t m_nRadius = 1;
    int32_t m_nBalance = 0;
    float m_fDetailGain = 1;
    int32_t m_nDetailRadius = 1;
    int32_t m_nDetailBalance = 0;
};

}  // namespace

HRESULT MakeHdr(const GUID& riid, void** ppv) {
    return MakeObject<Hdr>(riid, ppv);
}

}  // namespace pixora::companions
