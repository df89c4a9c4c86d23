/*
 * Draws a mask that fades across a line through the gradient's centre. GetMask turns the angle
 * into a direction and fills a table of 256 samples, then runs the row kernel with both in a Ramp.
 * Step projects a pixel onto that direction and returns its index in the table.
 */
#include "masks/gradient.h"

#include <array>
#include <cmath>
#include <numbers>
#include <tuple>

namespace pixora {
namespace {

struct Ramp {
    double left, top;  // the mask's corner, from the centre
    double cosine, sine;
    double distance;
    std::array<int32_t, 256> samples = {};  // from the full side to the empty one

    [[gnu::always_inline]] int32_t Step(int32_t x, int32_t y) const {
        const double along = (left + x) * cosine + (top + y) * sine;
        // Runs from 0 at -distance to 1 at +distance: with a distance of 100, a pixel at -50 gets
        // 0.25 and step 64. Without a positive distance the side alone decides, which avoids a
        // division by zero; the line itself counts as 1.
        const double share = distance > 0.0 ? (along + distance) / (2.0 * distance) : along < 0.0 ? 0.0 : 1.0;
        // The clamp keeps the index within 0 to 255. A share that is not a number fails the first
        // test and becomes 0.
        return static_cast<int32_t>(255.0 * (share > 0.0 ? std::min(share, 1.0) : 0.0) + 0.5);
    }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "masks/gradient.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

GradientInfo CGradientAdjustment::TakeIn(GradientInfo gradient, const RecordTarget& target) const {
    gradient.nCenterX = target.Rounded(gradient.nCenterX);
    gradient.nCenterY = target.Rounded(gradient.nCenterY);
    gradient.fDistance = target.Scaled(gradient.fDistance);
    DbgLog("[MaskInfo] Gradient Mask ID: (%d) (%d, %d, %f, %f)", gradient.nMaskID, gradient.nCenterX,
           gradient.nCenterY, gradient.fDistance, gradient.fAngle);
    return gradient;
}

bool CGradientAdjustment::IsSame(const GradientInfo& a, const GradientInfo& b) const {
    const auto values = [](auto& r) { return std::tie(r.nCenterX, r.nCenterY, r.fDistance, r.fAngle); };
    return values(a) == values(b);
}

HRESULT CGradientAdjustment::GetMask(const GradientInfo& gradient, const MVRECT&, const MVRECT& rect,
                                     const BufferData& mask) const {
    // Quarter turns are exact, otherwise a hard edge would jump by a pixel at the centre.
    const auto exact = [](double value) { return std::fabs(value) < 1e-12 ? 0.0 : value; };
    const double radians = std::fmod(double{gradient.fAngle}, 360.0) * std::numbers::pi / 180.0;
    Ramp ramp{static_cast<double>(rect.left) - gradient.nCenterX,
              static_cast<double>(rect.top) - gradient.nCenterY, exact(std::cos(radians)),
              exact(std::sin(radians)), gradient.fDistance};

    const auto logistic = [](double x) { return 1.0 / (std::exp(x) + 1.0); };
    // The curve runs from about 0.018 to 0.982. Taking off the lowest value and dividing by the
    // range stretches it to exactly 0 and 1.
    const double lowest = logistic(4.0), range = logistic(-4.0) - lowest;
    for (int32_t k = 0; k < 256; ++k) {
        const double share = (logistic(4.0 - 8.0 * k / 255.0) - lowest) / range;
        // Filled backwards, so step 0 is full and step 255 is 0. For a maximum of 4095, k = 127
        // puts 2031 at step 128.
        ramp.samples[255 - k] = static_cast<int32_t>(mask.nChannelBoundary * share + 0.5);
    }
    return WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(DrawRamp<Sample>)>::Run(samples, samples, ramp);
    });
}

}  // namespace pixora
