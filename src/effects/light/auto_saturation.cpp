/*
 * Measures how strong the colours of a 16-bit picture are and turns the lack of them into a
 * proposed saturation. Rows are counted separately into sums of whole numbers, and these are added
 * up before any division. Mean and spread on the two axes then give one figure, which
 * GetAutoSaturation maps to its answer. The detect task is a thin way into the same function.
 */
#include "effects/light/auto_saturation.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "runtime/each_row.h"
#include "tasks/detection_task.h"

namespace pixora {
namespace {

// How far the coloured pixels lie apart on one axis of opposite colours.
struct Opposition {
    uint64_t nNonZero = 0, nSum = 0, nSquares = 0;

    void Add(uint32_t distance) {
        nNonZero += distance != 0;
        nSum += distance;
        // The product is formed in 32 bits and just fits: 65535 * 65535 is 4294836225, below 2^32.
        nSquares += distance * distance;
    }
    void Add(const Opposition& other) {
        nNonZero += other.nNonZero;
        nSum += other.nSum;
        nSquares += other.nSquares;
    }
    double Mean(double pixels) const { return static_cast<double>(nSum) / pixels; }

    // Distances of 0 count for the mean only.
    double Variance(double pixels) const {
        const double mean = Mean(pixels);
        // Expands the sum of (d - mean)^2 over the distances other than 0, so that no second pass
        // is needed. For distances 0 and 4000 the mean is 2000, the shift 2000 * (2000 - 8000) =
        // -12000000, and the variance (16000000 - 12000000) / 2 = 2000000. Rounding could push a
        // tiny result below 0, hence the max before the caller's square root.
        const double shift = mean * (mean * static_cast<double>(nNonZero) - 2 * static_cast<double>(nSum));
        return std::max(static_cast<double>(nSquares) + shift, 0.0) / pixels;
    }
};

struct Colours {
    uint64_t nPixels = 0;
    Opposition redGreen, yellowBlue;
};

Colours CountColours(const uint16_t* pixel, int32_t nWidth) {
    constexpr uint32_t kNearGrey = 2550;
    Colours row;
    for (int32_t x = 0; x < nWidth; ++x, pixel += 4) {
        const int32_t blue = pixel[0], green = pixel[1], red = pixel[2];
        const uint32_t redGreen = std::abs(red - green), yellowBlue = std::abs(((red + green) >> 1) - blue);
        // One axis above the limit is enough to count a pixel on both. As a factor of 0 or 1 this
        // replaces a branch, and a greyish pixel adds nothing to any sum.
        const uint32_t coloured = std::max(redGreen, yellowBlue) > kNearGrey;
        row.nPixels += coloured;
        row.redGreen.Add(coloured * redGreen);
        row.yellowBlue.Add(coloured * yellowBlue);
    }
    return row;
}

HRESULT GetColourfulness(const PixelBuffer& image, double& dColourfulness) {
    // One slot a row: no two rows write to the same counters, so their order doesn't matter.
    std::vector<Colours> rows(image.nHeight);
    CHECK_HR(
        ForEachRow(image.Rect(), [&](int32_t y) { rows[y] = CountColours(image.Row(y), image.nWidth); }));
    Colours all;
    for (const Colours& row : rows) {
        all.nPixels += row.nPixels;
        all.redGreen.Add(row.redGreen);
        all.yellowBlue.Add(row.yellowBlue);
    }
    // Without coloured pixels the sums are 0, and dividing by 1 gives 0 instead of NaN.
    const double pixels = std::max(static_cast<double>(all.nPixels), 1.0);
    dColourfulness = std::hypot(all.redGreen.Mean(pixels), all.yellowBlue.Mean(pixels)) +
                     0.3 * std::sqrt(all.redGreen.Variance(pixels) + all.yellowBlue.Variance(pixels));
    return S_OK;
}

struct CDetectAutoSaturation final : CDetectTaskProcessor<CBaseEffect, SaturationSetting> {
    HRESULT Detect(const Call& call, SaturationSetting& answer) const override {
        return GetAutoSaturation(call.in, answer.nSaturation);
    }
};

}  // namespace

HRESULT GetAutoSaturation(const PixelBuffer& pixelBufferIn, int32_t& nSaturation) {
    constexpr double kColourful = 11475;
    CHECK_PTR(pixelBufferIn.pBuffer);
    double dColourfulness = 0;
    CHECK_HR(GetColourfulness(pixelBufferIn, dColourfulness));
    // A colourfulness of 0 means that no pixel passed the limit, and such a picture gets no
    // proposal instead of the largest. Otherwise 8606.25, for example, lacks a quarter, whose root
    // is 0.5, so the answer is 15.
    const double lack = dColourfulness > 0 ? std::max(kColourful - dColourfulness, 0.0) / kColourful : 0;
    nSaturation = static_cast<int32_t>(30 * std::sqrt(lack) + 0.5);
    DbgLog("[CSaturationControl] GetAutoSaturation Colourfulness(%f) nSaturation(%d)", dColourfulness,
           nSaturation);
    return S_OK;
}

TaskRows AutoSaturationTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CDetectAutoSaturation>(TASK_DETECT_AUTO_SATURATION, EFFECT_VERSION_8)};
    return kRows;
}

}  // namespace pixora
