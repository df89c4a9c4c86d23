struct Colour {
    int32_t blue, green, red;
};

// Gives each pixel the colour that make(index) returns, samples from 0 to 65535, and leaves its alpha.
// Colours are made in one loop and woven into the pixels in another, or the first would run out of registers.
template <class Make>
inline void StoreColours(uint16_t* pixels, int32_t count, Make make) {
    constexpr int32_t kStrip = 64;
    int32_t blue[kStrip], green[kStrip], red[kStrip];
    for (int32_t first = 0; first < count; first += kStrip) {
        const int32_t length = std::min(kStrip, count - first);
        for (int32_t i = 0; i < length; ++i) {
            const auto colour = make(first + i);
            blue[i] = colour.blue;
            green[i] = colour.green;
            red[i] = colour.red;
        }
        PixelWords* const __restrict words = AsWords(pixels) + first;
        for (int32_t i = 0; i < length; ++i) words[i].SetColour(blue[i], green[i], red[i]);
    }
}
