#include "masks/dabs.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

#include "pixel/hsv.h"
#include "pixel/working_space.h"
#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "strategies/curve_math.h"
#include "tasks/mask_view.h"

namespace pixora {
namespace {

constexpr int32_t kDull = 4896;  // saturations and values up to here tell no hue

[[gnu::always_inline]] inline bool IsPaleRed(int32_t nHue, int32_t nSaturation) {
    return ((nHue <= 5000) | (nHue >= 33000)) & (nSaturation <= 22195);
}

struct DabSize {
    int32_t nInner, nOuter;

    explicit DabSize(const Dab& dab) : nInner(Round(dab.fInnerRadius)), nOuter(Round(dab.fOuterRadius)) {}

    double Softness() const { return static_cast<double>(nOuter - nInner) / nInner; }

    // A soft dab fades out well past its outer radius.
    int64_t Reach() const {
        const double softness = Softness(), edge = nOuter - nInner;
        return nOuter + static_cast<int64_t>(softness > 1.0 ? edge : softness * edge + 0.5);
    }
};

MVRECT BoxOf(const Dab& dab, const MVRECT& area) {
    const int64_t x = Round(dab.fX), y = Round(dab.fY);
    const DabSize size(dab);
    // While the host paints, nearly all dabs lie far from the little that is rendered.
    const int64_t atMost = 2 * int64_t{std::max(size.nInner, size.nOuter)};
    if (y + atMost < area.top || y - atMost >= area.bottom || !IsVisible(dab)) return {};
    const int64_t reach = size.Reach();
    return PartWithin(area, x - reach, y - reach, x + reach + 1, y + reach + 1);
}

// How strong the dabs of one size and flow are, by the distance from their centre: a ramp of one or two
// slopes, bent by a bell curve.
struct Profile {
    int64_t nReach;
    bool bTwoSlopes;
    double knee;  // where the slopes meet or the flat core ends; 1 is the reach
    double peak;
    std::vector<uint16_t> bell;

    // From the centre's row downwards. Null where calculating each dab costs less, or too much is kept.
    uint16_t* pPattern = nullptr;
    double pixels = 0.0;  // of all its dabs in the mask

    Profile(const DabSize& size, int32_t nFlow, int32_t nMaximum) : nReach(size.Reach()) {
        const double softness = size.Softness(), inner = size.nInner;
        bTwoSlopes = softness > 1.0;
        knee = bTwoSlopes       ? inner / static_cast<double>(nReach)
               : softness < 0.5 ? std::trunc(0.75 * inner * (1.0 - 2.0 * softness) + 0.5) / inner
                                : 0.0;
        const auto top = static_cast<int32_t>(nFlow * nMaximum / 100.0 + 0.5);
        peak = top;
        bell.resize(top + 1);
        bell[top] = static_cast<uint16_t>(top);
        if (top == 0 || knee >= 1.0) return;  // all core

        const double sigma = peak / (1.0 + 3.0 * std::min(1.0, softness));
        const double foot = GaussianWeight(-top, sigma), height = GaussianWeight(0, sigma) - foot;
        for (int32_t k = 1; k < top; ++k) {
            bell[k] = Round<uint16_t>((GaussianWeight(k - top, sigma) - foot) / height * peak);
        }
    }

    [[gnu::always_inline]] int32_t Ramp(double dx, double dy) const {
        const double d = std::sqrt(dx * dx + dy * dy) / static_cast<double>(nReach);
        const double outer = (1.0 - d) / (1.0 - knee);
        const double soft =
            d > knee ? outer * (0.65 * peak) + 0.5 : (knee - d) / knee * (0.35 * peak) + 0.5 + 0.65 * peak;
        const double hard = d > knee ? outer * peak + 0.5 : peak;
        return static_cast<int32_t>(d >= 1.0 ? 0.0 : bTwoSlopes ? soft : hard);
    }
};

// A dab on its way into a mask, in the mask's coordinates.
struct Stamp {
    const BrushPoint* pDab;
    const Profile* pProfile;
    MVRECT box;
    int64_t x, y;
};

constexpr int32_t kBandRows = 32;

struct Drawing {
    std::vector<std::vector<const Stamp*>> bands;  // those that meet each band of rows, in their order
    bool bInverse;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "masks/dabs.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

using Profiles = std::map<std::tuple<int32_t, int32_t, int32_t>, Profile>;

// A lens correction gives the dabs of one stroke many sizes, and few patterns would fill all workers alone.
HRESULT MakePatterns(Profiles& profiles, platform::Pages& pages) {
    struct PatternRow {
        Profile* pProfile;
        int64_t dy;
    };
    double room = 16e6;  // cells
    size_t nCells = 0;
    std::vector<PatternRow> rows;
    for (auto& [key, profile] : profiles) {
        const double reach = static_cast<double>(profile.nReach), cells = (2.0 * reach + 1.0) * (reach + 1.0);
        if (cells > room || 2.0 * cells > profile.pixels) continue;
        room -= cells;
        nCells += static_cast<size_t>(cells);
        for (int64_t dy = 0; dy <= profile.nReach; ++dy) rows.push_back({&profile, dy});
    }
    if (rows.empty()) return S_OK;

    pages = platform::Pages::Scratch(nCells * sizeof(uint16_t));
    CHECK_ALLOC(pages);
    auto* pNext = pages.Data<uint16_t>();
    for (const auto& [pProfile, dy] : rows) {
        if (dy == 0) pProfile->pPattern = pNext;
        pNext += 2 * pProfile->nReach + 1;
    }
    const auto calculate = INSTRUCTION_SETS(CalculateStrip)::Choose();
    const auto nRows = static_cast<int32_t>(rows.size()), nUsualWidth = static_cast<int32_t>(nCells / nRows);
    return ForEachRow({0, 0, nUsualWidth, nRows}, [&](int32_t i) {
        const auto& [pProfile, dy] = rows[i];
        const auto width = static_cast<int32_t>(2 * pProfile->nReach + 1);
        calculate(*pProfile, -pProfile->nReach, dy, width, pProfile->pPattern + dy * width);
    });
}

}  // namespace

void BrushPoint::SetCenterColor(uint16_t nRed, uint16_t nGreen, uint16_t nBlue) {
    int32_t H = 0, S = 0, V = 0;
    RGB16ToHSV(nRed, nGreen, nBlue, H, S, V);
    nHue = static_cast<uint16_t>(H);
    nSaturation = static_cast<uint16_t>(S);
    nValue = static_cast<uint16_t>(V);
    eColorClass = S <= kDull || V <= kDull ? ColorClass::Greyish
                  : IsPaleRed(H, S)        ? ColorClass::Reddish
                                           : ColorClass::Other;
}

bool IsVisible(const Dab& dab) {
    return dab.fInnerRadius >= 0.5f && dab.fOuterRadius >= 0.5f;
}

MVRECT BoxOfDabs(std::span<const BrushPoint> dabs, const MVRECT& area) {
    MVRECT box;
    for (const BrushPoint& dab : dabs) box = Union(box, BoxOf(dab, area));
    return box;
}

HRESULT DrawDabs(std::span<const BrushPoint> dabs, bool bInverse, const PixelBuffer* pPicture,
                 const MVRECT& rect, const BufferData& mask) {
    const int32_t nMaximum = mask.ePixelFormat == PF_GRAY8 ? 255 : 4095;
    Profiles profiles;
    std::vector<Stamp> stamps;
    MVRECT area;
    bool bNeedsColours = false;
    for (const BrushPoint& dab : dabs) {
        const MVRECT box = RelativeTo(BoxOf(dab, rect), rect);
        if (box.IsEmpty()) continue;
        const DabSize size(dab);
        Profile& profile =
            profiles.try_emplace({size.nInner, size.nOuter, dab.nFlow}, size, dab.nFlow, nMaximum)
                .first->second;
        profile.pixels += static_cast<double>(box.Width()) * box.Height();
        stamps.push_back(
            {&dab, &profile, box, int64_t{Round(dab.fX)} - rect.left, int64_t{Round(dab.fY)} - rect.top});
        area = Union(area, box);
        bNeedsColours |= dab.bColorAware;
    }
    platform::Pages patterns;
    CHECK_HR(MakePatterns(profiles, patterns));

    Drawing drawing{{}, bInverse};
    drawing.bands.resize(area.bottom / kBandRows + 1);
    for (const Stamp& stamp : stamps) {
        for (int32_t i = stamp.box.top / kBandRows; i <= (stamp.box.bottom - 1) / kBandRows; ++i) {
            drawing.bands[i].push_back(&stamp);
        }
    }

    Plane<const uint16_t> pixels;
    OwnedPixelBuffer converted;
    if (bNeedsColours) {
        CHECK_PTR(pPicture);
        if (pPicture->eColorSpace != ROMMRGB_SPACE) {  // which the colours of the centres are in
            CHECK_HR(CopyPixelBuffer(*pPicture, converted));
            CHECK_HR(g_ROMMRGBColorContext.ColorTransform(converted, ROMMRGB_SPACE));
            pPicture = &converted;
        }
        pixels = pPicture->View();
    }
    return WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
        using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(DrawStamps<Sample>)>;
        return Kernel::Run(pixels, samples, drawing, {area, area});
    });
}

}  // namespace pixora
