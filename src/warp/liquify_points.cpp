/*
 * Stores brush points and limits the work of a brush line to what can touch a field. CLiquifyData
 * appends points to chunks and notes for each mask where its points lie. StampLine::KeepNear cuts
 * the line down to the stamps near the field, StampSquare clips one stamp to it, and
 * StampPartCount splits that stamp among workers.
 */
#include "warp/liquify_points.h"

#include <algorithm>
#include <cmath>

#include "pixel/places.h"
#include "runtime/region_kernel.h"
#include "runtime/saturate.h"

namespace pixora {

LiquifyPoint LiquifyPoint::Of(const LiquifyPointSetting& setting) {
    return {.nMode = setting.nMode,
            .fX = static_cast<float>(setting.nX),
            .fY = static_cast<float>(setting.nY),
            .bStrokeStart = setting.bStrokeStart != 0,
            .bErase = setting.bErase != 0,
            .fRadius = static_cast<float>(setting.nRadius),
            .nMaskID = setting.nMaskID,
            .nStrength = setting.nStrength};
}

void CLiquifyData::Append(const LiquifyPoint& point) {
    // Chunks are added at 0, 512, 1024 and so on. Points never move once written, so older copies
    // can go on reading them.
    if (m_nCount % kChunk == 0) m_chunks.push_back(std::make_shared<std::array<LiquifyPoint, kChunk>>());
    // A known key keeps its nFirst. Points of other masks may lie between nFirst and nEnd, so a
    // reader has to compare keys.
    Strokes& strokes = m_mapMaskKeys.try_emplace(point.Key(), Strokes{.nFirst = m_nCount}).first->second;
    (*m_chunks.back())[m_nCount % kChunk] = point;
    strokes.nEnd = ++m_nCount;
    strokes.nRevision = NewRevision();
}

CLiquifyData CLiquifyData::Without(const MaskKey& key) const {
    CLiquifyData rest;
    for (size_t i = 0; i < m_nCount; ++i) {
        if ((*this)[i].Key() != key) rest.Append((*this)[i]);
    }
    // Append gave the remaining masks new revisions, though their points are the same; the old
    // ones are put back.
    for (auto& [other, strokes] : rest.m_mapMaskKeys) strokes.nRevision = m_mapMaskKeys.at(other).nRevision;
    return rest;
}

void StampLine::KeepNear(const MVRECT& rect, double reach) {
    const auto keep = [&](double start, double step, int32_t first, int32_t end) {
        // Centres are rounded, and those of a line from far away are coarse in single precision.
        const double margin = reach + 2 + std::fabs(start) / (1 << 21);
        // A line that does not move along this axis is near for all k or for none, and must not be
        // divided by 0.
        if (step == 0) {
            if (start < first - margin || start > end + margin) nLast = std::min(nLast, nFirst - 1);
            return;
        }
        // From 0 in steps of 10, with a rectangle from 100 to 200 and a margin of 22, a is 7.8 and
        // b is 22.2, which leaves k from 7 to 23. A negative step swaps a and b, hence the min and
        // max.
        const double a = (first - margin - start) / step, b = (end + margin - start) / step;
        nFirst = std::max(nFirst, SaturatingCast<int64_t>(std::floor(std::min(a, b))));
        nLast = std::min(nLast, SaturatingCast<int64_t>(std::ceil(std::max(a, b))));
    };
    keep(x, stepX, rect.left, rect.right);
    keep(y, stepY, rect.top, rect.bottom);
}

MVRECT StampSquare(const MVRECT& area, double x, double y, double reach) {
    return PixelsWithin(area, x - reach, y - reach, x + reach + 1, y + reach + 1);
}

int32_t StampPartCount(const MVRECT& square) {
    constexpr int64_t kCellsOfPart = 10000;
    // 200 by 150 cells make 3 parts if there are as many workers; 199 by 100 stay in one.
    const int64_t parts = int64_t{square.Width()} * square.Height() / kCellsOfPart;
    return parts < 2 ? 1 : static_cast<int32_t>(std::min<int64_t>(parts, RegionWorkerCount()));
}

}  // namespace pixora
