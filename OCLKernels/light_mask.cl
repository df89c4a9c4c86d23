// ---- The box blur: the truncated mean of a window that ends at the borders ----

// A work item for each row: entry x becomes the sum of the samples before x. It may wrap round, since only
// differences are used.
__kernel void Blur_Horizontal_Gray_sub_sum(RANGE, READS(ushort, plane), int length, WRITES(uint, sums)) {
    PLACE(row, unused);
    uint sum = ROW(sums, row)[0] = 0;
    for (int x = 0; x < length; ++x) ROW(sums, row)[x + 1] = sum += ROW(plane, row)[x];
}

// A work item slides the window down `share` of the `rows` of one column.
__kernel void Blur_Vertical_Gray(RANGE, READS(uint, sums), WRITES(ushort, blur), int rows, int share,
                                 int radius) {
    PLACE(x, part);
    const int left = max(x - radius, 0), right = min(x + radius + 1, width);
    const int first = part * share, end = min(first + share, rows);
#define ROW_SUM(y) (ROW(sums, y)[right] - ROW(sums, y)[left])
    ulong sum = 0;
    for (int y = max(first - radius, 0); y < min(first + radius, rows); ++y) sum += ROW_SUM(y);
    for (int y = first; y < end; ++y) {
        if (y + radius < rows) sum += ROW_SUM(y + radius);
        ROW(blur, y)[x] = sum / ((ulong)(right - left) * (min(y + radius + 1, rows) - max(y - radius, 0)));
        if (y >= radius) sum -= ROW_SUM(y - radius);
    }
}

// ---- The mask, bit for bit as src/effects/light/light_mask.inl: its power turns an index of 1 into 147 ----

__kernel void GetLuminance(RANGE, READS(ushort, in), WRITES(ushort, luminance), TABLE(uint, power)) {
    PLACE(x, y);
    const float3 colour = convert_float3(LOAD_COLOUR(in, x, y));
    const int mean = rint((colour.x * 0.3333333f + colour.y * 0.3333334f) + colour.z * 0.3333333f);
    ROW(luminance, y)[x] = power[min(mean, 65535)];
}

// Adds the share of one blur to the gradient.
__kernel void GradientMask1(RANGE, READS(ushort, luminance), READS(ushort, blur), WRITES(float, gradient),
                            int isFirst, TABLE(float, logarithm)) {
    PLACE(x, y);
    const float third = (logarithm[ROW(luminance, y)[x]] - logarithm[ROW(blur, y)[x]]) * 0.33333334f;
    ROW(gradient, y)[x] = isFirst ? third : ROW(gradient, y)[x] + third;
}

__kernel void GradientMask2(RANGE, READS(float, gradient), WRITES(ushort, mask), float full,
                            TABLE(uint, power)) {
    PLACE(x, y);
    const float share = clamp(ROW(gradient, y)[x] / full, 0.0f, 1.0f);
    // The exact product has 40 bits, so it is rounded in integers. Below 2^-17 the bits that get lost do not
    // count.
    ROW(mask, y)[x] = power[((long)(share * 0x1p40f) * 65535 + (1L << 39)) >> 40];
}

// ---- The mapping, as src/strategies/mapping_detail.inl ----

int Brightened(int mapped, float weight, TABLE(float, logarithm), TABLE(int, exponential)) {
    const float power = logarithm[mapped] + weight;
    return power > 0 ? exponential[(int)min(power * 5909.0f + 0.5f, 65535.0f)] : 0;
}

// A full mask brightens by e to the power `fullWeight`.
__kernel void DoMappingWeightAndSaturationEx(RANGE, READS(ushort, in), WRITES(ushort, out),
                                             READS(ushort, mask), float fullWeight, TABLE(ushort, table),
                                             TABLE(float, logarithm), TABLE(int, exponential),
                                             TABLE(uint, wantedSaturation), TABLE(uint, saturationWeight)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const int high = Largest(colour), low = Smallest(colour),
              middle = colour.x + colour.y + colour.z - high - low;
    const float weight = ROW(mask, y)[x] / 65535.0f * fullWeight;
    int newHigh = Brightened(table[high], weight, logarithm, exponential);
    int newMiddle = Brightened(table[middle], weight, logarithm, exponential);
    float saturation = (float)(high - low) / max(high, 1);
    if (high < table[high]) {
        newHigh = max(newHigh, high);
        newMiddle = max(newMiddle, middle);
        const float left = newHigh ? (float)high / newHigh : 1;
        const float wanted = wantedSaturation[((high - low) * 65535u + high / 2) / max(high, 1)] / 65535.0f;
        saturation += (wanted - saturation) * (1 - left) * saturationWeight[high] / 65535.0f;
    }
    const int newLow = min((int)(max(newHigh * (1 - saturation), 0.0f) + 0.5f), newMiddle);
    if (high != low) newMiddle = PlaceBetween(low, middle, high, newLow, newHigh);

    // Among equal samples the largest is the first in the pixel, then the smallest.
    const int3 channel = (int3)(0, 1, 2);
    const int highAt = colour.x == high ? 0 : colour.y == high ? 1 : 2;
    const int lowAt = colour.x == low && highAt != 0 ? 0 : colour.y == low && highAt != 1 ? 1 : 2;
    const int3 result = channel == highAt ? (int3)newHigh : channel == lowAt ? (int3)newLow : (int3)newMiddle;
    STORE_COLOUR(out, x, y, min(result, (int3)65535));
}
