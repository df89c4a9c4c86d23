// The steps of src/effects/light/detail_filter.inl around the pyramid.

#define WHITE 65535.0f

__kernel void GetLumi(RANGE, READS(ushort, in), WRITES(float, luminance)) {
    PLACE(x, y);
    const float3 colour = convert_float3(LOAD_COLOUR(in, x, y));
    ROW(luminance, y)[x] = (colour.x * 0.114f + (colour.y * 0.587f + colour.z * 0.299f)) / WHITE;
}

// exp(-d * d / 2) for d from -1 to 1.
float4 Bell(float4 d) {
    const float4 t = d * d;
    return (((0.0020334145f * t - 0.020355318f) * t + 0.12483262f) * t - 0.49997926f) * t + 0.9999996f;
}

// The four sample images. A word of `curves` has fill light in its lower half and recovery in its upper.
__kernel void ProcessImage_If(RANGE, READS(float, luminance), WRITES(float, samples), TABLE(uint, curves),
                              float alpha) {
    PLACE(x, y);
    const float L = ROW(luminance, y)[x], level = WHITE * L;
    const uint tones = curves[min((int)level, 65535)];
    const float lift = (tones & 65535) - level, drop = (tones >> 16) - level;
    const float change = (lift + drop) / WHITE;
    const float gain = (lift > 0 && change > 0) || (drop < 0 && change < 0) ? alpha * fabs(change) : 0.0f;
    const float4 d = L - (float4)(0.0f, 0.25f, 0.5f, 0.75f);
    vstore4((L + change) + d * Bell(d) * gain, x, ROW(samples, y));
}

__kernel void ReintroduceColor(RANGE, READS(ushort, in), WRITES(ushort, out), READS(float, luminance),
                               READS(float, filtered), float offset) {
    PLACE(x, y);
    const float ratio = max(0.7f, (min(ROW(filtered, y)[x], 1.0f) + offset) / (ROW(luminance, y)[x] + offset));
    const float3 colour = convert_float3(LOAD_COLOUR(in, x, y)) * ratio;
    const float fit = WHITE / max(max(colour.x, colour.y), max(colour.z, WHITE));  // keeps the hue
    STORE_COLOUR(out, x, y, convert_int3(colour * fit));
}
