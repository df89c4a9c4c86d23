// For each of `count` samples in one row the number of the nearest centre, the first of equals.
void FindNearest(const LabSamples& row, int32_t count, float left, float step, const Centre* const* centres,
                 int32_t centreCount, float y, float weight, float* __restrict least,
                 int32_t* __restrict nearest) {
    const int16_t *const lightness = row[0], *const a = row[1], *const b = row[2];
    for (int32_t i = 0; i < count; ++i) least[i] = std::numeric_limits<float>::max();
    for (int32_t k = 0; k < centreCount; ++k) {
        const Centre centre = *centres[k];
        const float down = weight * (y - centre.y) * (y - centre.y);
        for (int32_t i = 0; i < count; ++i) {
            const float dl = lightness[i] - centre.colour[0], da = a[i] - centre.colour[1],
                        db = b[i] - centre.colour[2], dx = left + step * static_cast<float>(i) - centre.x;
            const float distance = dl * dl + da * da + db * db + weight * dx * dx + down;
            nearest[i] = distance < least[i] ? k : nearest[i];
            least[i] = distance < least[i] ? distance : least[i];
        }
    }
}
