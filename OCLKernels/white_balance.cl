// The matrix has `bits` binary places. Single precision would round one sample in a few hundred otherwise
// than the doubles of the processor do.
int Mix(TABLE(long, row), int bits, int3 colour) {
    const long sum = row[0] * colour.z + row[1] * colour.y + row[2] * colour.x + (1L << (bits - 1));
    return clamp(sum >> bits, 0L, 65535L);
}

// The matrix has rows for red, green and blue. The table for blue may be null.
__kernel void colorTemperature(RANGE, READS(ushort, in), WRITES(ushort, out), TABLE(long, matrix), int bits,
                               TABLE(ushort, blueTable)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const int blue = Mix(matrix + 6, bits, colour), green = Mix(matrix + 3, bits, colour);
    STORE_COLOUR(out, x, y, (int3)(blueTable ? blueTable[blue] : blue, green, Mix(matrix, bits, colour)));
}
