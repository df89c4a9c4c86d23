/*
 * Cuts a turned rectangle out of a picture held in host rows, both as a direct call and as a
 * finishing task. The public call picks sample type and channel count from the two pixel formats.
 * The cut then checks size, angle and bounds before it writes anything, and hands tables of row
 * pointers to a copying or a sampling kernel. The task uses the same bounds test to say beforehand
 * whether it can finish a part, so a part it accepts is not refused later for leaving the source.
 */
#include "geometry/crop_rotate.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <vector>

#include "pixel/turned_strip.h"
#include "platform/prefetch.h"
#include "runtime/check.h"

#define PIXORA_INL "geometry/crop_rotate.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class Sample, int32_t kChannels>
using TurnKernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(TurnPixels<Sample, kChannels>)>;
template <class Sample, int32_t kChannels>
using CopyKernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(CopyPixels<Sample, kChannels>)>;

Turn TurnOf(const CropRegion& region, int32_t nSourceWidth, int32_t nSourceHeight) {
    Turn turn(region.fAngle, region.nLeft, region.nTop, nSourceWidth, nSourceHeight);
    // Quarter turns are exact, otherwise some pixels would take the alpha of their neighbours.
    if (std::fabs(turn.dSine) < 1e-8) turn.dSine = 0;
    // At 90 degrees the computed cosine is a tiny number and not 0. A position such as 99.9999999
    // would then be cut down to 99, and the alpha would come from there instead of from 100.
    if (std::fabs(turn.dCosine) < 1e-8) turn.dCosine = 0;
    return turn;
}

// Whether all pixels of the output lie in the source or close enough to it. The corners tell.
bool IsInside(const Turn& turn, const CropRegion& region, int32_t nSlack) {
    // In a picture 100 wide, a pixel read at column 100 still passes and one at 101 does not. A
    // copy reads at whole columns, so without slack "more than -1" means from column 0 on, while a
    // turned rectangle may reach to just short of -2.
    const double before = (turn.bStraight ? 1.0 : 2.0) + nSlack, behind = 2.0 + nSlack;
    for (const int32_t i : {0, region.nWidth - 1}) {
        for (const int32_t j : {0, region.nHeight - 1}) {
            const double x = turn.X(i, j), y = turn.Y(i, j);
            // Written as a negation so that a position that is not a number counts as outside.
            if (!(x > -before && x < turn.nLastColumn + behind && y > -before && y < turn.nLastRow + behind))
                return false;
        }
    }
    return true;
}

// One pointer for each row, whether the host gave a single block or rows apart, so that the
// kernels need only one way to read.
std::vector<uint8_t*> RowsOf(const HostRows& buffer) {
    std::vector<uint8_t*> rows(buffer.nHeight);
    for (int32_t y = 0; y < buffer.nHeight; ++y) rows[y] = buffer.Row(y);
    return rows;
}

template <class Sample, int32_t kChannels>
HRESULT Cut(const HostRows& source, const CropRegion& region, const HostRows& destination, int32_t nSlack) {
    if (region.nWidth != destination.nWidth || region.nHeight != destination.nHeight) {
        DbgLog("[CropRotate] setting: (%d, %d, %d, %d, %f) output: (%d, %d) not match!", region.nLeft,
               region.nTop, region.nWidth, region.nHeight, region.fAngle, destination.nWidth,
               destination.nHeight);
        return E_INVALIDARG;
    }
    if (!std::isfinite(region.fAngle)) return E_INVALIDARG;
    // An empty result is a success even if the source is empty or the region lies outside it, so
    // this comes before the bounds test.
    if (destination.Rect().IsEmpty()) return S_OK;

    const Turn turn = TurnOf(region, source.nWidth, source.nHeight);
    if (source.Rect().IsEmpty() || !IsInside(turn, region, nSlack)) {
        DbgLog("CropRotate Error : Out Of Bound");
        return E_FAIL;
    }

    // The planes below point into these two tables, which must therefore live until Run has
    // returned.
    const std::vector<uint8_t*> from = RowsOf(source);
    std::vector<uint8_t*> to = RowsOf(destination);
    const Plane<const uint8_t* const> in{from.data(), 1, source.nHeight, 1};
    // The elements are row pointers and not samples, yet the width is that of the picture, so that
    // out.Rect() covers the whole result.
    const Plane<uint8_t*> out{to.data(), destination.nWidth, destination.nHeight, 1};
    const Region whole{.source = out.Rect()};
    DbgLog(turn.bStraight ? "CropRotate : Angle Too Small" : "CropRotate Start:");
    const HRESULT hr = turn.bStraight ? CopyKernel<Sample, kChannels>::Run(in, out, turn, whole)
                                      : TurnKernel<Sample, kChannels>::Run(in, out, turn, whole);
    DbgLog("CropRotate End:");
    return hr;
}

}  // namespace

HRESULT CCropRotate::CropRotate(const HostRows& source, const CropRegion& region, const HostRows& destination,
                                int32_t nSlack) const {
    CHECK_PTR(source.HasSamples());
    CHECK_PTR(destination.HasSamples());
    const PixelFormat from = source.ePixelFormat, to = destination.ePixelFormat;
    // The pair of formats fixes how many samples are written. The depth is never converted, so
    // PF_BGRA64 to PF_BGR24 ends at E_INVALIDARG.
    if (from == PF_BGRA32 && to == PF_BGR24) return Cut<uint8_t, 3>(source, region, destination, nSlack);
    if (from == PF_BGRA32 && to == PF_BGRA32) return Cut<uint8_t, 4>(source, region, destination, nSlack);
    if (from == PF_BGRA64 && to == PF_BGRA64) return Cut<uint16_t, 4>(source, region, destination, nSlack);
    return E_INVALIDARG;
}

// ---- Tasks ----

namespace {

struct CSetCropRotate final : CFinishTaskProcessor {
    using EngineType = CCropRotate;
    using SettingType = CCropRotateSetting;

    // Only the angle comes from the setting; place and size are those of the part.
    static CropRegion RegionOf(const CBaseTaskInfo& task, const PicturePart& part) {
        const float angle = static_cast<const CBaseCropSetting&>(task).fAngle;
        return {angle, part.rect.left, part.rect.top, part.rect.Width(), part.rect.Height()};
    }
    bool CanFinish(const CBaseTaskInfo& task, const PicturePart& part) const override {
        const CropRegion region = RegionOf(task, part);
        return IsInside(TurnOf(region, part.nWidth, part.nHeight), region, part.nSlack);
    }
    // Expects the same part that CanFinish was asked about, as its slack and rectangle decide the
    // bounds again.
    HRESULT Finish(const CBaseTaskInfo& task, const PicturePart& part, const HostRows& source,
                   const HostRows& destination) const override {
        return static_cast<const CCropRotate&>(*m_pEngine)
            .CropRotate(source, RegionOf(task, part), destination, part.nSlack);
    }
};

}  // namespace

TaskRows CropRotateTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetCropRotate>(TASK_CROP_ROTATE, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
