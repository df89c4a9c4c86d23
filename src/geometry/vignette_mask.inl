// How far along its way to the outline the cell (x, y) lies, from 0 at the start of the fade to 1.
inline float WayToOutline(const OutlineAxis& ax, const OutlineAxis& ay, float x, float y) {
    const auto wayToSide = [](const OutlineAxis& axis, float v) {
        return v * (v < 0 ? 1 / (axis.fMiddle - axis.fHalfSize) : 1 / (axis.fMiddle + axis.fHalfSize));
    };
    const float toBox = std::max(wayToSide(ax, x), wayToSide(ay, y));

    // Where the ray leaves the box, from the middle and times toBox
    const float hitX = x - ax.fMiddle * toBox, hitY = y - ay.fMiddle * toBox;
    const float straightX = ax.fHalfSize - ax.fCornerRadius, straightY = ay.fHalfSize - ay.fCornerRadius;
    const bool bCorner = (std::abs(hitX) > straightX * toBox) & (std::abs(hitY) > straightY * toBox);

    // The cell and the centre of that corner, in a space where the corner is the unit circle
    const float u = x * (1 / ax.fCornerRadius), v = y * (1 / ay.fCornerRadius);
    const float cu = (ax.fMiddle + std::copysign(straightX, hitX)) * (1 / ax.fCornerRadius);
    const float cv = (ay.fMiddle + std::copysign(straightY, hitY)) * (1 / ay.fCornerRadius);
    const float square = u * u + v * v, aside = u * cv - v * cu;
    const float toCorner = square / (u * cu + v * cv + std::sqrt(std::max(square - aside * aside, 0.0f)));
    return bCorner ? toCorner : toBox;
}

HRESULT DrawCells(const RegionPart& part, Plane<const uint8_t>, Plane<uint8_t> cells, const Drawing& param) {
    const Drawing drawing = param;
    const float perPosition = 1 / (drawing.fInner - drawing.fOuter);
    const int32_t left = part.destination.left, right = part.destination.right;
    for (int32_t j = part.destination.top; j < part.destination.bottom; ++j) {
        uint8_t* const row = cells.Row(j);
        const auto y = static_cast<float>(drawing.y.nFirstCell + j);
        for (int32_t i = left; i < right; ++i) {
            const auto x = static_cast<float>(drawing.x.nFirstCell + i);
            const float position = 1 - WayToOutline(drawing.x, drawing.y, x, y);
            const float share = (drawing.fInner - position) * perPosition;
            row[i] = LimitedSample(drawing.fAlpha * share + 0.5f, drawing.fAlpha);
        }
    }
    return S_OK;
}
