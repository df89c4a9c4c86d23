#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace pixora {

// Exposure up to effect version 6. Light is multiplied as in a camera; the stronger the exposure, the more a
// shoulder holds the highlights back and a toe deepens the shadows.
class ExposureTables {
public:
    static constexpr int32_t kMaxAmount = 12000;  // thousandths of EV, to either side

    // Made when first asked for, then shared and never changed. Throws std::bad_alloc.
    static std::shared_ptr<const ExposureTables> Get();

    ExposureTables();

    // The response to one amount. Values above 65535 are of use to whoever compares channels.
    class Response {
    public:
        int32_t operator[](uint32_t nSample) const {
            const float light = static_cast<float>(nSample) * m_fGain;
            return m_bBrighter ? Brighten(nSample, light) : Darken(nSample, light);
        }

    private:
        friend ExposureTables;
        Response(const ExposureTables& tables, int32_t nAmount)
            : m_tables(tables), m_fGain(tables.m_gain[nAmount + kMaxAmount]), m_bBrighter(nAmount >= 0) {
            const int32_t size = std::abs(nAmount);
            m_nBend = size < 4000 ? ((32768 * size + 2) / 4 + 500) / 1000 : 32768;
        }

        int32_t Brighten(uint32_t nSample, float fLight) const {
            const auto level = static_cast<int32_t>(fLight + 0.5);
            if (level < 65535) return level + Bend(m_tables.m_shoulder[level] - level);
            return static_cast<int32_t>(static_cast<float>(level - 65535) * m_tables.m_toe[nSample] +
                                        65535.5f);
        }
        int32_t Darken(uint32_t nSample, float fLight) const {
            const auto level = static_cast<int32_t>(fLight + 0.5f);
            const auto light = static_cast<float>(level);
            return level + Bend(static_cast<int32_t>(0.5f - light + light * m_tables.m_toe[nSample]));
        }
        int32_t Bend(int32_t nWay) const { return (m_nBend * nWay + 16384) / 32768; }

        const ExposureTables& m_tables;
        float m_fGain;
        int32_t m_nBend;  // how far the level goes to the bent one; 32768 is all the way
        bool m_bBrighter;
    };

    // Beyond kMaxAmount the response stays the same.
    Response At(int64_t nAmount) const {
        return {*this, static_cast<int32_t>(std::clamp<int64_t>(nAmount, -kMaxAmount, kMaxAmount))};
    }

    // The tables themselves, for effects that expose by another formula.
    float Gain(int32_t nAmount) const { return m_gain[nAmount + kMaxAmount]; }
    const uint16_t* Shoulder() const { return m_shoulder.data(); }
    const float* Toe() const { return m_toe.data(); }

private:
    std::vector<float> m_gain;         // 2^(n / 1000), from -kMaxAmount on
    std::vector<uint16_t> m_shoulder;  // for each level
    std::vector<float> m_toe;          // for each sample, 0..1
};

}  // namespace pixora
