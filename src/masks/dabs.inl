// The strengths of `count` pixels of a row, from (dx, dy) beside the centre on. Single precision finds all
// but those that lie so close to a whole number that only double precision tells the side.
void CalculateStrip(const Profile& profile, int64_t dx, int64_t dy, int32_t count, uint16_t* strengths) {
    constexpr int32_t kStrip = 64;
    const auto x = static_cast<double>(dx), y = static_cast<double>(dy);
    const auto left = static_cast<float>(dx), ySquared = static_cast<float>(y * y);
    const float perReach = 1.0f / static_cast<float>(profile.nReach);
    const auto knee = static_cast<float>(profile.knee), peak = static_cast<float>(profile.peak);
    const float atKnee = profile.bTwoSlopes ? 0.65f * peak : peak;
    const float outerSlope = atKnee / (1.0f - knee);
    const float innerSlope = profile.bTwoSlopes ? 0.35f * peak / knee : 0.0f;
    // With an outer radius below the inner one the core ends in a step, where no error is small.
    const float error = knee < 1.0f ? 1e-6f * (outerSlope + innerSlope + peak) : 1.0f;
    for (int32_t first = 0; first < count; first += kStrip) {
        const int32_t length = std::min(kStrip, count - first);
        uint16_t* const __restrict out = strengths + first;
        int32_t unsure[kStrip], any = 0;
        for (int32_t i = 0; i < length; ++i) {
            const float across = left + static_cast<float>(first + i);
            const float d = std::sqrt(across * across + ySquared) * perReach;
            const float ramp = d > knee ? (1.0f - d) * outerSlope : (knee - d) * innerSlope + atKnee;
            const float value = (d < 1.0f ? ramp : 0.0f) + 0.5f;
            const auto whole = static_cast<int32_t>(value);
            const float above = value - static_cast<float>(whole);
            out[i] = static_cast<uint16_t>(whole);
            any |= unsure[i] = (above < error) | (above > 1.0f - error);
        }
        for (int32_t i = 0; any && i < length; ++i) {
            if (unsure[i]) out[i] = static_cast<uint16_t>(profile.Ramp(x + first + i, y));
        }
    }
    for (int32_t i = 0; i < count; ++i) strengths[i] = profile.bell[strengths[i]];
}

// A piece of a row. Dabs overlap many times, so its colours are converted once, when the first asks for them.
struct Stretch {
    static constexpr int32_t kStrip = 64, kSize = 32 * kStrip;

    Plane<const uint16_t> pixels;
    int32_t left, right, y;
    uint32_t convertedStrips;
    int32_t hue[kSize], saturation[kSize], value[kSize];

    void Convert(int32_t first, int32_t count) {
        for (int32_t strip = first / kStrip; strip <= (first + count - 1) / kStrip; ++strip) {
            if (convertedStrips >> strip & 1) continue;
            convertedStrips |= 1u << strip;
            const int32_t i = strip * kStrip;
            RGB16ToHSVRow(pixels.At(left + i, y), hue + i, saturation + i, value + i,
                          std::min(kStrip, right - left - i));
        }
    }
};

// Weakens a dab where the colour is unlike that under its centre.
void WeighByColour(const BrushPoint& dab, Stretch& stretch, int32_t first, int32_t count,
                   const uint16_t* strengths, uint16_t* weighed) {
    stretch.Convert(first, count);
    const int32_t *H = stretch.hue + first, *S = stretch.saturation + first, *V = stretch.value + first;
    const int32_t H0 = dab.nHue, S0 = dab.nSaturation, V0 = dab.nValue;
    const bool bGreyish = dab.eColorClass == ColorClass::Greyish;
    const bool bReddish = dab.eColorClass == ColorClass::Reddish;
    const int32_t unlike = bGreyish ? 12240 : 7808;
    const float perStep = 1.0f / static_cast<float>(unlike);
    int32_t likeness[Stretch::kSize];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t dH = std::abs(H[i] - H0), dS = std::abs(S[i] - S0), dV = std::abs(V[i] - V0);
        const int32_t grey = std::max(dS, dV) <= kDull ? unlike - dS - dV : 0;
        const int32_t distance = std::min(dH, 36000 - dH) + dS + dV;
        const int32_t colour = distance <= 6246 ? unlike - distance : 0;
        const bool bSkin = bReddish & IsPaleRed(H[i], S[i]) & (V[i] >= kDull);
        likeness[i] = bGreyish ? grey : bSkin ? unlike : colour;
    }
    for (int32_t i = 0; i < count; ++i) {
        const float strength = static_cast<float>(strengths[i] * likeness[i]) * perStep;
        weighed[i] = static_cast<uint16_t>(static_cast<int32_t>(strength + 0.5f));
    }
}

// Each sample keeps the share that the dab leaves; painting then adds the dab.
template <class Sample>
void Blend(const uint16_t* strengths, int32_t count, bool bPaints, Sample* __restrict samples) {
    constexpr uint32_t kBits = sizeof(Sample) == 1 ? 8 : 12, kMaximum = (1 << kBits) - 1;
    const uint16_t added = bPaints ? 0xFFFF : 0;
    for (int32_t i = 0; i < count; ++i) {
        const auto left = static_cast<uint16_t>(kMaximum - strengths[i]);
        const uint32_t y = uint32_t{left} * samples[i] + (kMaximum + 1) / 2 + 1;
        const auto kept = static_cast<uint16_t>((y + (y >> kBits)) >> kBits);  // (y - 1) / kMaximum
        samples[i] = static_cast<Sample>(kept + (strengths[i] & added));
    }
}

template <class Sample>
void DrawStamp(const Stamp& stamp, bool bInverse, Stretch& stretch, Sample* row) {
    const int32_t x = std::max(stamp.box.left, stretch.left);
    const int32_t count = std::min(stamp.box.right, stretch.right) - x;
    if (count <= 0 || stretch.y < stamp.box.top || stretch.y >= stamp.box.bottom) return;

    const Profile& profile = *stamp.pProfile;
    const int64_t dx = x - stamp.x, dy = std::abs(stretch.y - stamp.y);
    uint16_t strip[Stretch::kSize];
    const uint16_t* strengths = strip;
    if (!profile.pPattern) {
        CalculateStrip(profile, dx, dy, count, strip);
    } else {
        strengths = profile.pPattern + dy * (2 * profile.nReach + 1) + profile.nReach + dx;
    }
    uint16_t weighed[Stretch::kSize];
    if (stamp.pDab->bColorAware) {
        WeighByColour(*stamp.pDab, stretch, x - stretch.left, count, strengths, weighed);
        strengths = weighed;
    }
    Blend(strengths, count, stamp.pDab->bErase == bInverse, row + x);
}

template <class Sample>
HRESULT DrawStamps(const RegionPart& part, Plane<const uint16_t> pixels, Plane<Sample> mask,
                   const Drawing& drawing) {
    const MVRECT& area = part.destination;
    Stretch stretch;
    stretch.pixels = pixels;
    for (stretch.y = area.top; stretch.y < area.bottom; ++stretch.y) {
        for (stretch.left = area.left; stretch.left < area.right; stretch.left = stretch.right) {
            stretch.right = stretch.left + std::min(Stretch::kSize, area.right - stretch.left);
            stretch.convertedStrips = 0;
            for (const Stamp* stamp : drawing.bands[stretch.y / kBandRows]) {
                DrawStamp(*stamp, drawing.bInverse, stretch, mask.Row(stretch.y));
            }
        }
    }
    return S_OK;
}
