// For each of `count` samples in one row the number of the nearest centre, the first of equals. Works on
// whole vectors, and so reads and writes a little beyond the last sample.
void FindNearest(const LabSamples& row, int32_t count, float left, float step, const Centre* const* centres,
                 int32_t centreCount, float y, float weight, int32_t* nearest) {
    const auto load = [](const int16_t* samples, Float8& lanes) {
        Short8 whole;
        std::memcpy(&whole, samples, sizeof(whole));
        lanes = __builtin_convertvector(whole, Float8);
    };
    const Float8 places = left + step * Float8{0, 1, 2, 3, 4, 5, 6, 7};
    for (int32_t i = 0; i < count; i += kLanes) {
        Float8 lightness, a, b;
        load(row[0] + i, lightness);
        load(row[1] + i, a);
        load(row[2] + i, b);
        const Float8 x = places + step * static_cast<float>(i);
        Float8 least = Float8{} + std::numeric_limits<float>::max();
        Int8 found{};
        for (int32_t k = 0; k < centreCount; ++k) {
            const Centre& centre = *centres[k];
            const float down = weight * (y - centre.y) * (y - centre.y);
            const Float8 dl = lightness - centre.colour[0], da = a - centre.colour[1],
                         db = b - centre.colour[2], dx = x - centre.x;
            const Float8 distance = dl * dl + da * da + db * db + weight * dx * dx + down;
            const Int8 nearer = distance < least;
            found = nearer ? k + Int8{} : found;
            least = nearer ? distance : least;
        }
        std::memcpy(nearest + i, &found, sizeof(found));
    }
}
