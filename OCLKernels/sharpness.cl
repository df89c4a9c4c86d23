// Only the lightness: the chroma is found again where it is needed.
__kernel void ProPhotoRGB48toLAB(RANGE, READS(ushort, in), WRITES(ushort, luma), TABLE(ushort, f)) {
    PLACE(x, y);
    ROW(luma, y)[x] = ToLAB(LOAD_COLOUR(in, x, y), f).x;
}

#define RANGES 32

// A work item counts the edges of a whole row. Its row of `counts` gets the strongest and the weakest edge,
// then the number in each range.
__kernel void GetSharpenessInfo_Accelerator_ROIProc(RANGE, READS(ushort, luma), READS(int, blur), int length,
                                                    int step, WRITES(int, counts)) {
    PLACE(row, unused);
    int strongest = 0, weakest = INT_MAX, numbers[RANGES] = {0};
    for (int x = 0; x < length; ++x) {
        const int edge = abs(ROW(luma, row)[x] - ROW(blur, row)[x] / 10);
        strongest = max(strongest, edge);
        weakest = min(weakest, edge);
        if (edge / step < RANGES) ++numbers[edge / step];
    }
    ROW(counts, row)[0] = strongest;
    ROW(counts, row)[1] = weakest;
    for (int i = 0; i < RANGES; ++i) ROW(counts, row)[2 + i] = numbers[i];
}

// Edges above `first` rise by `slope` from `start` on.
typedef struct {
    int first;
    float start, slope;
} EdgeScale;

// Replaces ten times the blur by ten times the edge.
__kernel void ApplyNormalEdge(RANGE, READS(ushort, luma), WRITES(int, image), EdgeScale scale) {
    PLACE(x, y);
    const int edge = 10 * ROW(luma, y)[x] - ROW(image, y)[x], size = abs(edge);
    const int limited =
        size > scale.first ? convert_int_sat((size - scale.first) * scale.slope + scale.start) : size;
    ROW(image, y)[x] = edge < 0 ? -limited : limited;
}

// The mask may be null.
__kernel void LABToProPhotoRGB48(RANGE, READS(ushort, in), WRITES(ushort, out), READS(int, edges),
                                 READS(ushort, mask), float gain, float threshold, TABLE(ushort, f)) {
    PLACE(x, y);
    const int3 lab = ToLAB(LOAD_COLOUR(in, x, y), f);
    const float edge = ROW(edges, y)[x] * 0.1f, size = fabs(edge);
    const float detail = size >= 0.9f * threshold ? copysign(size - threshold / 2, edge) : 0.0f;
    const float weight = mask ? gain / 65535.0f * ROW(mask, y)[x] : gain;
    STORE_COLOUR(out, x, y, FromLAB((int3)((int)clamp(lab.x + weight * detail, 0.0f, 65535.0f), lab.yz)));
}
