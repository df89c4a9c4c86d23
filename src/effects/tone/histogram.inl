void CountTurned(const PixelBuffer& buffer, const Turn& turn, const MVRECT& band, SampleLevels levels,
                 Counts& counts) {
    using Run = TurnedRun<uint64_t>;
    const auto rowOf = [plane = buffer.View()](int32_t y) { return plane.Row(y); };
    for (int32_t j = band.top; j < band.bottom; ++j) {
        for (int32_t left = band.left; left < band.right; left += Run::kSize) {
            const Run run(turn, rowOf, left, j, std::min(Run::kSize, band.right - left));
            uint64_t blended[Run::kSize];
            run.Blend(blended);
            for (int32_t i = 0; i < run.count; ++i)
                counts.Add(levels, std::bit_cast<std::array<uint16_t, 4>>(blended[i]).data());
        }
    }
}
