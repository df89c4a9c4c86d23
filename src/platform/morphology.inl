// Row maths of growing and shrinking masks: running maxima, or minima, of 8-bit samples.

template <bool kGrow>
uint8_t Outer(uint8_t a, uint8_t b) {
    return kGrow ? std::max(a, b) : std::min(a, b);
}

// From windows of `side` samples to windows of twice as many. A window is named by its first sample.
template <bool kGrow>
void DoubleWindows(uint8_t* wide, const uint8_t* narrow, int32_t side, int32_t windows) {
    for (int32_t i = 0; i < windows; ++i) wide[i] = Outer<kGrow>(narrow[i], narrow[i + side]);
}

// Adds to each sample a window that two overlapping ones cover, beginning at `left` and `right`.
template <bool kGrow>
void AddWindows(uint8_t* samples, const uint8_t* left, const uint8_t* right, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        samples[i] = Outer<kGrow>(samples[i], Outer<kGrow>(left[i], right[i]));
}
