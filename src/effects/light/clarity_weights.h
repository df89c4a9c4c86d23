#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "pixel/pixel_buffer.h"

namespace pixora {

// How much of clarity a sample gets, from 0 to 1: all in the midtones, next to none near black and white.
class ClarityWeights {
public:
    // For the colour space and the boundary of a buffer.
    explicit ClarityWeights(const PixelBuffer& buffer);
    ClarityWeights(const ClarityWeights&) = delete;

    // A sample above the boundary counts as the boundary.
    float operator()(int32_t sample) const {
        return m_table[std::min(sample, static_cast<int32_t>(m_table.size()) - 1)];
    }
    std::span<const float> Table() const { return m_table; }

private:
    std::vector<float> m_encoded;  // the large table of the working space is shared instead
    std::span<const float> m_table;
};

}  // namespace pixora
