// The selection interface of an engine object, and masks and pictures for it.
#pragma once

#include <algorithm>
#include <concepts>
#include <random>

#include "com/engine_testing.h"

namespace pixora::testing {

// A mask or an 8-bit picture with padded rows; == compares the padding too.
class Sheet : public BufferData {
public:
    // sample(x, y) counts x in bytes.
    template <std::invocable<int32_t, int32_t> Sample>
    Sheet(int32_t width, int32_t height, Sample sample, int32_t padding = 3, int32_t pixelBytes = 1)
        : m_bytes(static_cast<size_t>(width * pixelBytes + padding) * height, 0xA5) {
        // The base class describes the sheet's own bytes. The padding keeps the fill of 0xA5, so a
        // write past the end of a row shows in a comparison.
        pBuffer = m_bytes.data();
        nWidth = width;
        nHeight = height;
        nStride = width * pixelBytes + padding;
        for (int32_t y = 0; y < height; ++y) {
            // The samples are taken row by row from left to right; the random sheets below depend
            // on this order to be repeatable.
            for (int32_t x = 0; x < width * pixelBytes; ++x) At(x, y) = static_cast<uint8_t>(sample(x, y));
        }
    }
    // A plain value is not invocable, so the constraint on the other constructor leaves this one
    // to take it.
    explicit Sheet(int32_t width = 400, int32_t height = 300, uint8_t value = 0)
        : Sheet(width, height, [value](int32_t, int32_t) { return value; }) {}
    // The copied description still points to the bytes of the other sheet and has to be turned to
    // the own ones. The result is not copied but starts afresh.
    Sheet(const Sheet& other) : BufferData(other), m_bytes(other.m_bytes) { pBuffer = m_bytes.data(); }

    // The cast comes before the product, so the offset is not computed in 32 bits.
    uint8_t& At(int32_t x, int32_t y) const { return pBuffer[static_cast<size_t>(nStride) * y + x]; }
    // Only full selection counts; the padding never does, since 0xA5 is not 255.
    int64_t Selected() const { return std::ranges::count(m_bytes, 255); }
    SelectionResult* Result() {
        // The mask refers to the bytes of this sheet, so the result is usable only while the sheet
        // lives.
        m_result.mask = *this;
        return &m_result;
    }

    friend bool operator==(const Sheet& a, const Sheet& b) { return a.m_bytes == b.m_bytes; }

private:
    std::vector<uint8_t> m_bytes;
    SelectionResult m_result;
};

using Rgb = std::array<int32_t, 3>;

template <class Colour>
Sheet Painted(int32_t width, int32_t height, Colour colour) {
    // Colours are given as red, green, blue but stored in reverse: byte 6 is pixel 2 with index 2,
    // its blue. The function is called for each byte, so it must answer the same for a pixel all
    // three times.
    return {width, height, [&](int32_t x, int32_t y) { return Rgb(colour(x / 3, y))[2 - x % 3]; }, 5, 3};
}

inline Sheet NoisyPicture(int32_t width, int32_t height) {
    std::minstd_rand random(3);
    return {width, height, [&](int32_t, int32_t) { return random(); }, 5, 3};
}

// Runs of 0 and 255, of any length.
inline Sheet RandomMask(int32_t width, int32_t height, uint32_t seed, int32_t padding = 3) {
    std::minstd_rand random(seed);
    uint8_t value = 0;
    // The value flips in about one of 12 pixels, and a run may go on into the next row.
    return {width, height, [&](int32_t, int32_t) { return value ^= random() % 12 ? 0 : 255; }, padding};
}

// Calls visit(x, y) for the pixels of a square window, which ends at the border; answers their number.
template <class Visit>
int32_t ForWindow(const BufferData& sheet, int32_t x, int32_t y, int32_t radius, Visit visit) {
    int32_t count = 0;
    for (int32_t v = std::max(y - radius, 0); v <= std::min(y + radius, sheet.nHeight - 1); ++v) {
        // The count grows along with u. A radius of 1 visits 9 pixels inside the sheet but 4 in a
        // corner.
        for (int32_t u = std::max(x - radius, 0); u <= std::min(x + radius, sheet.nWidth - 1); ++u, ++count)
            visit(u, v);
    }
    return count;
}

inline int32_t BoxMean(const Sheet& mask, int32_t x, int32_t y, int32_t radius) {
    int32_t sum = 0;
    const int32_t count = ForWindow(mask, x, y, radius, [&](int32_t u, int32_t v) { sum += mask.At(u, v); });
    // The mean is rounded down. The centre must lie on the sheet, or the count could be 0.
    return sum / count;
}

inline int32_t LargestDifference(const Sheet& a, const Sheet& b) {
    int32_t largest = 0;
    // The size comes from the first sheet, so the second must be as large. One byte a pixel is
    // assumed.
    for (int32_t y = 0; y < a.nHeight; ++y) {
        for (int32_t x = 0; x < a.nWidth; ++x) largest = std::max(largest, std::abs(a.At(x, y) - b.At(x, y)));
    }
    return largest;
}

inline ISelectionTool& SelectionToolOf(const EnginePtr& pEngine) {
    // No reference is added, so the tool must not outlive the engine pointer.
    return static_cast<CPixora&>(*pEngine);
}

class SelectionTest : public ::testing::Test {
protected:
    // The engine has to be declared before the tool that is taken from it.
    const EnginePtr m_pEngine = MakeEngine();
    ISelectionTool& tool = SelectionToolOf(m_pEngine);
};

}  // namespace pixora::testing
