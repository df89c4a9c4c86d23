// The strokes of the liquify brush as they are kept, and the way of a brush from one point to the next.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "pixora/masks.h"
#include "tasks/revision.h"

namespace pixora {

// Warp strokes and protect strokes have identifiers of their own.
struct MaskKey {
    bool bProtect = false;
    int32_t nMaskID = 0;

    friend auto operator<=>(const MaskKey&, const MaskKey&) = default;
};
using MaskKeys = std::set<MaskKey>;

// In the host's coordinates.
struct LiquifyPoint {
    int32_t nMode = LIQUIFY_PUSH;
    float fX = 0.0f;
    float fY = 0.0f;
    bool bStrokeStart = false;
    bool bErase = false;
    float fRadius = 0.0f;
    int32_t nMaskID = 0;
    int32_t nStrength = 0;

    static LiquifyPoint Of(const LiquifyPointSetting& setting);
    MaskKey Key() const { return {nMode == LIQUIFY_PROTECT, nMaskID}; }
};

// Points in the order in which they came. A copy shares them, and may be read while more are appended to a
// later copy; only the newest copy may be appended to.
class CLiquifyData {
public:
    // Where the points of one mask lie.
    struct Strokes {
        size_t nFirst = 0;
        size_t nEnd = 0;
        Revision nRevision = 0;
    };

    void Append(const LiquifyPoint& point);
    CLiquifyData Without(const MaskKey& key) const;

    size_t Count() const { return m_nCount; }
    const LiquifyPoint& operator[](size_t index) const { return (*m_chunks[index / kChunk])[index % kChunk]; }
    const std::map<MaskKey, Strokes>& Masks() const { return m_mapMaskKeys; }

    // Stays while points are only appended.
    Revision Started() const { return m_nStarted; }

private:
    static constexpr size_t kChunk = 512;

    std::vector<std::shared_ptr<std::array<LiquifyPoint, kChunk>>> m_chunks;
    size_t m_nCount = 0;
    std::map<MaskKey, Strokes> m_mapMaskKeys;
    Revision m_nStarted = NewRevision();
};

// In cells. Half a radius is less only where a cell spans hundreds of the host's pixels, and then there would
// be no bound to the stamps that fall on one cell.
inline constexpr float kLeastStampSpacing = 1.0f / 256;

// Stamps at (x, y) + k * (stepX, stepY), for k from nFirst to nLast.
struct StampLine {
    double x, y, stepX, stepY;
    int64_t nFirst, nLast;

    // Leaves out most of those that stay further than `reach` from the rectangle, without walking there.
    void KeepNear(const MVRECT& rect, double reach);
};

// The part of `area` within the square of `reach` around a centre that may lie anywhere.
MVRECT StampSquare(const MVRECT& area, double x, double y, double reach);

// For RegionKernel: a small stamp is done before the workers have woken up.
int32_t StampPartCount(const MVRECT& square);

}  // namespace pixora
