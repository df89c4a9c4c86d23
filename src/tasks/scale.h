#pragma once

#include <cstdint>

#include "runtime/round.h"

namespace pixora {

// From the coordinates of the host to those of a buffer that shows the picture at another size.
class Scale {
public:
    // The pixels in the host's coordinates for each pixel of the buffer.
    explicit constexpr Scale(float fHostPixels) : m_fHostPixels(fHostPixels) {}

    float HostPixels() const { return m_fHostPixels; }

    template <class... Value>
    void Places(Value&... values) const {
        ((values = Round(static_cast<float>(values) / m_fHostPixels)), ...);
    }

    // No size becomes 0.
    template <class... Value>
    void Sizes(Value&... values) const {
        Places(values...);
        ((values = values == 0 ? 1 : values), ...);
    }

private:
    float m_fHostPixels;
};

}  // namespace pixora
