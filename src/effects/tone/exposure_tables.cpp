/*
 * Fills the gain, shoulder and toe tables once and shares them between all who ask, so that a
 * response needs no exponentials of its own.
 */
#include "effects/tone/exposure_tables.h"

#include <cmath>

namespace pixora {

ExposureTables::ExposureTables() : m_gain(2 * kMaxAmount + 1), m_shoulder(65536), m_toe(65536) {
    for (int32_t n = -kMaxAmount; n <= kMaxAmount; ++n) {
        // The index is shifted by kMaxAmount, so entry 12000 is a gain of 1 and entry 13000 a gain
        // of 2.
        m_gain[n + kMaxAmount] = static_cast<float>(std::pow(2.0, n / 1000.0));
    }
    // Dividing by these makes both curves end exactly at 1 for the brightest sample.
    const double shoulderEnd = 1.0 - std::exp(-4.0), toeEnd = std::exp(2.0) - 1.0;
    for (int32_t i = 0; i < 65536; ++i) {
        const double x = i / 65535.0;
        m_shoulder[i] = static_cast<uint16_t>((1.0 - std::exp(-4.0 * x)) / shoulderEnd * 65535.0 + 0.5);
        m_toe[i] = static_cast<float>((std::exp(2.0 * x) - 1.0) / toeEnd);
    }
}

std::shared_ptr<const ExposureTables> ExposureTables::Get() {
    // Never destroyed: a render may still run while the process ends.
    static const auto& tables = *new auto(std::make_shared<const ExposureTables>());
    return tables;
}

}  // namespace pixora
