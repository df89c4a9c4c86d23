#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace pixora {

// Exposure up to effect version 7, and that of the camera correction in all versions. Light is multiplied as
// in a camera; the stronger the exposure, the more a shoulder holds the highlights back and a toe deepens the
// shadows.
class ExposureTables {
public:
    static constexpr int32_t kMaxAmount = 12000;  // thousandths of EV, to either side

    // Made when first asked for, then shared and never changed. Throws std::bad_alloc.
    static std::shared_ptr<const ExposureTables> Get();

    ExposureTables();

    // The response to one amount. Values above 65535 are of use to whoever compares channels.
    struct Response {
        const ExposureTables& tables;
        int32_t nAmount;

        [[gnu::always_inline]] int32_t operator[](uint32_t nSample) const {
            const int32_t level = Level(nSample, tables.Gain(nAmount));
            return Bent(level, nAmount >= 0, Bend(nAmount), tables.m_shoulder[std::min(level, 65535)],
                        tables.m_toe[nSample]);
        }
    };

    Response At(double dAmount) const { return {*this, Limited(dAmount)}; }

    // ---- The steps of a response, for loops in which each pixel has an amount of its own ----

    // Beyond kMaxAmount the response stays the same.
    [[gnu::always_inline]] static int32_t Limited(double dAmount) {
        const double atLeast = dAmount > -kMaxAmount ? dAmount : -kMaxAmount;
        return static_cast<int32_t>(atLeast < kMaxAmount ? atLeast : kMaxAmount);
    }

    // How far a level goes to the bent one; 32768 is all the way.
    [[gnu::always_inline]] static int32_t Bend(int32_t nAmount) {
        return (8192u * std::min(std::abs(nAmount), 4000) + 500) / 1000;
    }

    [[gnu::always_inline]] static int32_t Level(int32_t nSample, float fGain) {
        constexpr float kNoFraction = 8388608;  // from here on, adding a half would make odd numbers even
        const float light = static_cast<float>(nSample) * fGain;
        return static_cast<int32_t>(light + (light < kNoFraction ? 0.5f : 0.0f));
    }

    // Takes the shoulder of the level, for brighter ones, and the toe of the sample, for darker ones and
    // those that reach white.
    [[gnu::always_inline]] static int32_t Bent(int32_t nLevel, bool bBrighter, int32_t nBend,
                                               int32_t nShoulder, float fToe) {
        const int32_t level = std::min(nLevel, 65535);
        const auto light = static_cast<float>(level);
        const auto down = static_cast<int32_t>(0.5f - light + light * fToe);
        const int32_t way = bBrighter ? nShoulder - level : down;
        const auto beyondWhite = static_cast<int32_t>(static_cast<float>(nLevel - level) * fToe + 65535.5f);
        return bBrighter & (nLevel >= 65535) ? beyondWhite : level + (nBend * way + 16384) / 32768;
    }

    // The tables themselves, also for effects that expose by another formula.
    float Gain(int32_t nAmount) const { return Gains()[nAmount]; }
    const float* Gains() const { return m_gain.data() + kMaxAmount; }
    const uint16_t* Shoulder() const { return m_shoulder.data(); }
    const float* Toe() const { return m_toe.data(); }

private:
    std::vector<float> m_gain;         // 2^(n / 1000), from -kMaxAmount on
    std::vector<uint16_t> m_shoulder;  // for each level
    std::vector<float> m_toe;          // for each sample, 0..1
};

}  // namespace pixora
