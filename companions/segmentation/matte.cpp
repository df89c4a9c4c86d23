/*
 * Softens a hard mask into a matte, tile by tile on several threads. MakeMatte fills one MatteJob
 * completely before the workers start, since they all share it and only read it. Each worker keeps
 * its own TileMaker for scratch memory and draws tile numbers from a common counter. A tile goes
 * through the guided filter, the contrast table, the feather blur and the finish table, or is
 * simply filled where the mask around it is even.
 */
#include "matte.h"

#include <atomic>

#include "guided_filter.h"
#include "runtime/check.h"
#include "runtime/round.h"

namespace pixora::segmentation {
namespace {

struct MatteJob {
    MatteJob(const ColourPlanes& guide, ConstMaskPlane mask, const MatteRecipe& steps)
        : picture(guide),
          hard(mask),
          recipe(steps),
          guided(guide, mask, steps.nRadius, steps.fSoftness),
          nFeather(steps.fFeatherShare > 0 ? steps.nFeatherRadius : 0) {
        for (int32_t value = 0; value < 256; ++value) {
            // With level 128 and gain 1.3, a value of 100 becomes 91.6 and so 92.
            contrast[value] = Round<uint8_t>(steps.nLevel + double{steps.fGain} * (value - steps.nLevel));
            // Inversion comes before opacity: at opacity 0.5, an inverted 55 becomes 200 and then
            // 100.
            finish[value] = Mixed(steps.fOpacity, steps.bInvert ? 255 - value : value, 0);
        }
    }

    // How far a sample of the hard mask is felt.
    int32_t Reach() const { return guided.Reach() + nFeather; }

    const ColourPlanes& picture;
    ConstMaskPlane hard;
    const MatteRecipe& recipe;
    GuidedMask guided;
    // 0 if no blur is mixed in, so that tiles get no needless margin.
    int32_t nFeather;
    std::array<uint8_t, 256> contrast, finish;
};

// Compares each row with the mask's first sample, so even rows that differ from one another fail
// too. The mask must not be empty.
bool IsEven(ConstMaskPlane mask) {
    for (int32_t y = 0; y < mask.height; ++y) {
        if (EndOfValue(mask.Row(y), 0, mask.width, *mask.first) < mask.width) return false;
    }
    return true;
}

// Makes tiles of a matte, one after the other in the same memory.
class TileMaker {
public:
    explicit TileMaker(const MatteJob& job) : m_job(job) {}

    void Make(const MVRECT& tile, MaskPlane output) {
        const MVRECT picture = m_job.picture.Rect();
        // Filtering one constant value would not change it, so the two tables suffice if the mask
        // is even as far as the tile feels it.
        if (IsEven(SubPlane(m_job.hard, GrowWithin(tile, m_job.Reach(), picture)))) {
            const uint8_t value = m_job.finish[m_job.contrast[*m_job.hard.At(tile.left, tile.top)]];
            for (int32_t y = 0; y < output.height; ++y) std::fill_n(output.Row(y), output.width, value);
            return;
        }
        const MVRECT area = GrowWithin(tile, m_job.nFeather, picture);
        // Comes before the plane takes the pointer, since growing may move the samples.
        m_samples.resize(static_cast<size_t>(area.Width()) * area.Height());
        const MaskPlane guided{m_samples.data(), area.Width(), area.Height(),
                               static_cast<size_t>(area.Width())};
        m_filter.Run(m_job.guided, area, guided);
        for (uint8_t& sample : m_samples) sample = m_job.contrast[sample];

        const MVRECT inner = RelativeTo(tile, area);
        const auto sharp = [guided](int32_t x, int32_t y) { return *guided.At(x, y); };
        // With a share of 0.25, a mean of 100 and a sharp 200 mix to 175.
        const auto finish = [&](int32_t x, int32_t y, uint32_t sum, uint32_t pixels) {
            *output.At(x - inner.left, y - inner.top) =
                m_job.finish[Mixed(m_job.recipe.fFeatherShare, sum / pixels, sharp(x, y))];
        };
        SlideOne(m_feather, inner, m_job.nFeather, guided.Rect(), sharp, finish);
    }

private:
    const MatteJob& m_job;
    GuidedFilter m_filter;
    WindowSums<uint32_t, 1> m_feather;
    std::vector<uint8_t> m_samples;
};

}  // namespace

HRESULT MakeMatte(const ColourPlanes& picture, ConstMaskPlane hard, const MatteRecipe& recipe,
                  const MVRECT& rect, MaskPlane output) {
    OwnedMask copy;
    // Workers write tiles while others still read the mask around theirs, so the two must not
    // share memory.
    CHECK_HR(KeepApart(hard, output, copy));
    MatteJob job(picture, hard, recipe);
    CHECK_HR(job.guided.TakeSamples());

    // Smaller tiles follow the edge more closely, but each is worked with its margin.
    const int32_t side = std::clamp(2 * job.Reach(), 64, 256);
    const int32_t columns = (rect.Width() + side - 1) / side,
                  count = columns * ((rect.Height() + side - 1) / side);
    std::atomic<int32_t> next = 0;
    return RunParts(std::min(RegionWorkerCount(), count), [&](int32_t) {
        TileMaker maker(job);
        for (int32_t i; (i = next++) < count;) {
            // With 3 columns, tile 7 lies in column 1 of row 2.
            const int64_t left = rect.left + i % columns * side, top = rect.top + i / columns * side;
            const MVRECT tile = PartWithin(rect, left, top, left + side, top + side);
            maker.Make(tile, SubPlane(output, RelativeTo(tile, rect)));
        }
        return S_OK;
    });
}

}  // namespace pixora::segmentation
