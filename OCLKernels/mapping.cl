// Maps the largest and the smallest sample. The middle one keeps its place between them, as far as that lies
// between its old and its mapped value. Entries may pass 65535: the hue is found before the limit.
__kernel void DoMappingAvoidHueShiftEX_Fast(RANGE, READS(ushort, in), WRITES(ushort, out),
                                            TABLE(int, table)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const int high = Largest(colour), low = Smallest(colour);
    const int middle = colour.x + colour.y + colour.z - high - low;
    const int newHigh = table[high], newLow = table[low], mapped = table[middle];
    const int newMiddle =
        clamp(PlaceBetween(low, middle, high, newLow, newHigh), min(middle, mapped), max(middle, mapped));
    // Sample by sample: vectors within a work item would keep the items from sharing vectors.
#define MAPPED(sample) min(sample == middle ? newMiddle : sample == high ? newHigh : newLow, 65535)
    STORE_COLOUR(out, x, y, (int3)(MAPPED(colour.x), MAPPED(colour.y), MAPPED(colour.z)));
}
