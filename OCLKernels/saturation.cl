int2 ScaleChroma(int2 chroma, int percent) {
    return (chroma * percent + 50) / 100;
}

__kernel void ApplySaturationProPhotoRGB_LAB(RANGE, READS(ushort, in), WRITES(ushort, out), int percent,
                                             TABLE(ushort, f)) {
    PLACE(x, y);
    const int3 lab = ToLAB(LOAD_COLOUR(in, x, y), f);
    STORE_COLOUR(out, x, y, FromLAB((int3)(lab.x, ScaleChroma(lab.yz, percent))));
}

// ---- L*u*v*, step for step as src/pixel/lab_luv.cpp ----

#define WHITE_U 0.20916005f
#define WHITE_V 0.48807338f

int2 ToUV(int L, int3 colour) {
    const int X = (13069 * colour.z + 2215 * colour.y + 514 * colour.x + 8192) >> 14;
    const int Y = LinearY(colour), Z = (13520 * colour.x + 8192) >> 14;
    const float share = 1 / (float)max(X + 15 * Y + 3 * Z, 1), scale = 13 * L;
    return (int2)((int)(scale * (4 * X * share - WHITE_U) + 0.5f),
                  (int)(scale * (9 * Y * share - WHITE_V) + 0.5f));
}

// Not-a-number gives 0.
int ToSample(float value) {
    return min(value > 0 ? value : 0, 65535.0f) + 0.5f;
}

int3 FromLUV(float L, int2 uv) {
    const float f = (L + 10485.6f) * (1 / 1.16f);
    const float Y = L > 5242.8f ? CUBE * (f * f * f) : 0.1107056f * L;
    const float scale = 13 * max(L, 1.0f);
    const float ratio = Y / (WHITE_V * scale + uv.y);
    const float X = 2.25f * (WHITE_U * scale + uv.x) * ratio;
    const float Z = 3 * scale * ratio - 5 * Y - X * (1 / 3.0f);
    return (int3)(ToSample(1.2118128f * Z), ToSample(-0.5445989f * X + 1.5081673f * Y + 0.0205351f * Z),
                  ToSample(1.3459433f * X - 0.2556075f * Y - 0.0511118f * Z));
}

__kernel void ApplySaturationProPhotoRGB_LUV(RANGE, READS(ushort, in), WRITES(ushort, out), int percent,
                                             TABLE(ushort, lightness)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const int L = lightness[LinearY(colour)];
    const int2 uv =
        clamp(ScaleChroma(ToUV(L, colour), percent), (int2)(-87817, -91749), (int2)(144177, 79953));
    STORE_COLOUR(out, x, y, FromLUV(L, uv));
}
