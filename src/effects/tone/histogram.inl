void CountTurned(const PixelBuffer& buffer, const Turn& turn, const MVRECT& band, SampleLevels levels,
                 Counts& counts) {
    using Strip = TurnedStrip<uint64_t>;
    const auto rowOf = [plane = buffer.View()](int32_t y) { return plane.Row(y); };
    for (int32_t j = band.top; j < band.bottom; ++j) {
        for (int32_t left = band.left; left < band.right; left += Strip::kSize) {
            const Strip strip(turn, rowOf, left, j, std::min(Strip::kSize, band.right - left));
            uint64_t blended[Strip::kSize];
            strip.Blend(blended);
            for (int32_t i = 0; i < strip.count; ++i)
                counts.Add(levels, std::bit_cast<std::array<uint16_t, 4>>(blended[i]).data());
        }
    }
}
