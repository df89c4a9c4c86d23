// The points of a cardinal curve, from x = 0 on. None stands for the identity.
typedef struct {
    int count, x[5], y[5];
} CurvePivots;

float ChordSlope(TABLE(CurvePivots, curve), int point) {
    const int before = max(point - 1, 0), next = min(point + 1, curve->count - 1);
    return (float)(curve->y[next] - curve->y[before]) / (curve->x[next] - curve->x[before]);
}

int CurveValue(TABLE(CurvePivots, curve), int x) {
    if (curve->count == 0) return x;
    int i = 0;
    while (i + 1 < curve->count && x >= curve->x[i + 1]) ++i;
    if (i + 1 == curve->count) return curve->y[i];

    // Only the way from the pivot is calculated in single precision, which is short of digits.
    const float h = curve->x[i + 1] - curve->x[i], way = x - curve->x[i], t = way / h, u = 1 - t;
    const float chord = (curve->y[i + 1] - curve->y[i]) / h;
    const float bend = (ChordSlope(curve, i) - chord) * u - (ChordSlope(curve, i + 1) - chord) * t;
    return curve->y[i] + (int)floor(way * (chord + bend * u) + 0.5f);
}

// Draws one curve into each row.
__kernel void UpdateMappingTable(RANGE, TABLE(CurvePivots, curves), WRITES(ushort, tables)) {
    PLACE(x, y);
    ROW(tables, y)[x] = clamp(CurveValue(curves + y, x), 0, width - 1);
}

// A set is one curve for each band. Luminance has only the first two.
enum { SATURATION_CURVE, VALUE_CURVE, BRIGHT_SATURATION_CURVE };

enum { SATURATION, LUMINANCE, MASTER };

typedef struct {
    int movedBands;       // a bit for each whose slider is not at 0
    int start[3][BANDS];  // of each curve among all of them
} CurveGroup;

#define GROUP TABLE(ushort, curves), TABLE(CurveGroup, group)

bool Moves(TABLE(CurveGroup, group), Bands bands) {
    return group->movedBands & (1 << bands.band | 1 << (bands.band + 1) % BANDS);
}

int2 Targets(GROUP, int set, Bands bands, int level) {
    __global const int* const start = group->start[set];
    return (int2)(curves[start[bands.band] + level], curves[start[(bands.band + 1) % BANDS] + level]);
}

int Change(GROUP, int set, Bands bands, int level) {
    return BandChange(bands, level, Targets(curves, group, set, bands, level));
}

// Pale pixels change their value less, and dark ones their saturation.
void LuminanceStep(Hsv* hsv, Bands bands, GROUP, TABLE(ushort, bySaturation), TABLE(ushort, byValue)) {
    const Hsv old = *hsv;
    hsv->S = clamp(old.S + Weigh(Change(curves, group, SATURATION_CURVE, bands, old.S), byValue[old.V]), 0,
                   HSV_FULL);
    hsv->V = clamp(old.V + Weigh(Change(curves, group, VALUE_CURVE, bands, old.V), bySaturation[old.S]), 0,
                   HSV_FULL);
}

// A loss of saturation starts gently, the more so the darker the pixel is.
void SaturationStep(Hsv* hsv, Bands bands, GROUP, TABLE(float, powers)) {
    const Hsv old = *hsv;
    const int2 dark = Targets(curves, group, SATURATION_CURVE, bands, old.S);
    const int2 bright = Targets(curves, group, BRIGHT_SATURATION_CURVE, bands, old.S);
    const int change = BandChange(bands, old.S, (dark * (HSV_FULL - old.V) + bright * old.V) / HSV_FULL);
    if (change >= 0) {
        hsv->S = min(old.S + change, HSV_FULL);
    } else {
        const int column = min(-change, old.S) * 4096 / max(old.S, 1);
        hsv->S = old.S - (int)(old.S * powers[16 * old.V / HSV_FULL * 4097 + column] + 0.5f);
    }
    hsv->V = clamp(old.V + old.S * Change(curves, group, VALUE_CURVE, bands, old.V) / HSV_FULL, 0, HSV_FULL);
}

// Without a hue slider `hues` is null. All steps take the bands of the hue as it came.
__kernel void DoMappingHSV(RANGE, READS(ushort, in), WRITES(ushort, out), TABLE(int, hues),
                           TABLE(ushort, curves), TABLE(CurveGroup, groups), TABLE(uint, hueWeights),
                           TABLE(ushort, bySaturation), TABLE(ushort, byValue), TABLE(float, powers)) {
    PLACE(x, y);
    Hsv hsv;
    ToHSV(LOAD_COLOUR(in, x, y), &hsv);
    Bands bands;
    FindBands(hsv.H, hueWeights, &bands);
    if (Moves(groups + LUMINANCE, bands))
        LuminanceStep(&hsv, bands, curves, groups + LUMINANCE, bySaturation, byValue);
    if (Moves(groups + SATURATION, bands)) SaturationStep(&hsv, bands, curves, groups + SATURATION, powers);
    if (Moves(groups + MASTER, bands)) SaturationStep(&hsv, bands, curves, groups + MASTER, powers);
    if (hues) hsv.H = hues[hsv.H];
    STORE_COLOUR(out, x, y, FromHSV(hsv));
}
