// Masks that an information task has found in a small copy of the picture, laid over a block of any size.
#pragma once

#include <algorithm>

#include "pixel/change_strips.h"
#include "strategies/mask_plane.h"
#include "tasks/effect.h"
#include "tasks/source_info.h"

namespace pixora {

// Where a block lies in its picture.
struct BlockPlace {
    int32_t nImgWidth = 0;
    int32_t nLeft = 0;
    int32_t nTop = 0;
};

inline BlockPlace PlaceOf(const SourceInfo& source) {
    return {source.picture.nWidth, source.rectInput.left, source.rectInput.top};
}

// Such a mask as the effect data of the task that works through it.
struct StretchedMaskData : CBaseEffectData {
    OwnedMask mask;

    bool Fits(const SourceInfo& source) const override { return m_mappings == MappingsOf(source); }

    // Copies what was found, and moves it as the render moves what lies under it. A revision that the data
    // has already is passed over.
    HRESULT Take(ConstMaskPlane found, Revision nRevision, const SourceInfo& source);

private:
    static MaskMappings MappingsOf(const SourceInfo& source) {
        return source.render.pMappings ? *source.render.pMappings : MaskMappings();
    }

    Revision m_nRevision = 0;
    MaskMappings m_mappings;
};

// The mask under each pixel of a strip, read between its samples. False: all are 0. Compiled with the kernel
// that calls it.
[[gnu::always_inline]] inline bool ReadStretchedMask(const RowStrip& strip, const Plane<const uint8_t>& mask,
                                                     const BlockPlace& place, StripOf<>& __restrict values) {
    const int32_t count = strip.count, left = place.nLeft + strip.x;
    const float scale = static_cast<float>(mask.width) / place.nImgWidth;
    const auto in256ths = [=](int32_t position, int32_t size) {
        return static_cast<int32_t>(std::min(position * scale, static_cast<float>(size - 1)) * 256);
    };
    const int32_t y = in256ths(place.nTop + strip.y, mask.height);
    const uint8_t* const upper = mask.Row(y >> 8);
    const uint8_t* const lower = mask.Row(std::min((y >> 8) + 1, mask.height - 1));
    const int32_t first = in256ths(left, mask.width) >> 8;
    const int32_t last = std::min((in256ths(left + count - 1, mask.width) >> 8) + 1, mask.width - 1);

    // Most strips lie far from an edge.
    uint8_t differences = 0;
    for (int32_t i = first; i <= last; ++i)
        differences |= (upper[i] ^ upper[first]) | (lower[i] ^ upper[first]);
    if (!differences) {
        std::fill_n(values, count, upper[first]);
        return upper[first] != 0;
    }

    const auto column = [&](int32_t x) { return upper[x] * (256 - (y & 255)) + lower[x] * (y & 255); };
    StripOf<> x;
    for (int32_t i = 0; i < count; ++i) x[i] = in256ths(left + i, mask.width);
    for (int32_t i = 0; i < count; ++i) {
        const int32_t from = x[i] >> 8, way = x[i] & 255;
        values[i] = (column(from) * (256 - way) + column(std::min(from + 1, last)) * way) >> 16;
    }
    return true;
}

}  // namespace pixora
