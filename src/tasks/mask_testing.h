/*
 * Gives tests a small mask that owns its samples and can tell whether code wrote outside its rows.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "tasks/mask_view.h"

namespace pixora {

// A mask with padded rows. It has 8 bits where its maximum is 255, else 16.
class TestMask {
public:
    // Each row has 3 samples of padding that keep the pattern 0xA5, so a stray write shows when
    // two masks are compared. A width of 5 gives a stride of 8 bytes at 8 bits, 16 at 16 bits.
    TestMask(int32_t nWidth, int32_t nHeight, int32_t nMaximum = 4095, int32_t nValue = 0)
        : m_samples(static_cast<size_t>(nWidth + 3) * nHeight, 0xA5A5) {
        m_mask.pBuffer = reinterpret_cast<uint8_t*>(m_samples.data());
        m_mask.nWidth = nWidth;
        m_mask.nHeight = nHeight;
        m_mask.nChannelBoundary = nMaximum;
        m_mask.ePixelFormat = nMaximum == 255 ? PF_GRAY8 : PF_GRAY16;
        m_mask.nStride = (nWidth + 3) * (nMaximum == 255 ? 1 : 2);
        Fill({0, 0, nWidth, nHeight}, nValue);
    }
    // A moved vector keeps its memory, so pBuffer stays valid. A copy would look at the samples of
    // the original; declaring this constructor rules copies out.
    TestMask(TestMask&&) = default;

    int32_t At(int32_t x, int32_t y) const {
        return WithSamples(m_mask, [&](auto samples) -> int32_t { return *samples.At(x, y); });
    }
    void Set(int32_t x, int32_t y, int32_t nValue) {
        WithSamples(m_mask, [&](auto samples) { *samples.At(x, y) = nValue; });
    }
    void Fill(const MVRECT& rect, int32_t nValue) {
        for (int32_t y = rect.top; y < rect.bottom; ++y) {
            for (int32_t x = rect.left; x < rect.right; ++x) Set(x, y, nValue);
        }
    }

    MaskView View() const { return m_mask; }

    // Samples and padding.
    friend bool operator==(const TestMask& a, const TestMask& b) { return a.m_samples == b.m_samples; }

private:
    std::vector<uint16_t> m_samples;
    BufferData m_mask;
};

}  // namespace pixora
