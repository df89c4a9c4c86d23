// Gives each pixel the colour that make(index) returns and leaves its alpha. Colours are made in one loop and
// woven into the pixels in another: the short samples of the second would make the first run out of
// registers.
template <class Make>
inline void StoreColours(uint16_t* __restrict pixels, int32_t count, Make make) {
    constexpr int32_t kRun = 64;
    int32_t blue[kRun], green[kRun], red[kRun], alpha[kRun];
    for (int32_t first = 0; first < count; first += kRun, pixels += 4 * kRun) {
        const int32_t run = std::min(kRun, count - first);
        for (int32_t i = 0; i < run; ++i) {
            const auto colour = make(first + i);
            blue[i] = colour.blue;
            green[i] = colour.green;
            red[i] = colour.red;
        }
        for (int32_t i = 0; i < run; ++i) alpha[i] = pixels[4 * i + 3];
        for (int32_t i = 0; i < run; ++i) {
            pixels[4 * i] = blue[i];
            pixels[4 * i + 1] = green[i];
            pixels[4 * i + 2] = red[i];
            pixels[4 * i + 3] = alpha[i];
        }
    }
}
