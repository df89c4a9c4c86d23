constexpr int32_t kRun = 64;

// Runs of pixels pass through small planes, where the compiler makes vector code of the arithmetic.
struct Run {
    int32_t blue[kRun], green[kRun], red[kRun];
};

inline void Load(const uint16_t* pixels, int32_t count, Run& run) {
    for (int32_t i = 0; i < count; ++i) {
        run.blue[i] = pixels[4 * i];
        run.green[i] = pixels[4 * i + 1];
        run.red[i] = pixels[4 * i + 2];
    }
}

inline void Transform(const double (&m)[9], int32_t highest, Run& run) {
    for (int32_t i = 0; i < kRun; ++i) {
        const double red = run.red[i], green = run.green[i], blue = run.blue[i];
        const auto sample = [&](const double* row) {
            const double value = row[0] * red + row[1] * green + row[2] * blue + 0.5;
            return std::min(std::max(static_cast<int32_t>(value), 0), highest);
        };
        run.red[i] = sample(m);
        run.green[i] = sample(m + 3);
        run.blue[i] = sample(m + 6);
    }
}

inline void CompressHighlights(const RuleTable& table, Run& run) {
    Run mapped;
    for (int32_t i = 0; i < kRun; ++i) {
        mapped.blue[i] = table.entry[run.blue[i]];
        mapped.green[i] = table.entry[run.green[i]];
        mapped.red[i] = table.entry[run.red[i]];
    }
    for (int32_t i = 0; i < kRun; ++i) {
        const Bgr result = AvoidHueShift(table, {run.blue[i], run.green[i], run.red[i]},
                                         {mapped.blue[i], mapped.green[i], mapped.red[i]});
        run.blue[i] = result.b;
        run.green[i] = result.g;
        run.red[i] = result.r;
    }
}

template <Finish kFinish>
HRESULT BalancePixels(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                      const Balance& balance) {
    const CWhiteBalanceData& data = balance.data;
    Run run{};
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kRun) {
            const int32_t count = std::min(kRun, part.source.right - x);
            Load(source.At(x, y), count, run);
            Transform(data.dTransform, balance.nBoundary, run);
            if (kFinish == Finish::CompressHighlights) CompressHighlights(data.highlights, run);
            if (kFinish == Finish::CorrectBlue) {
                for (int32_t& blue : run.blue) blue = data.p_blue_correction_table[blue];
            }
            StoreColours(destination.At(x, y), count, [&](int32_t i) {
                return Colour{run.blue[i], run.green[i], run.red[i]};
            });
        }
    }
    return S_OK;
}
