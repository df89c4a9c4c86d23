// `curves` holds the words of BandCurves; it is null while no band has a level.
__kernel void DoMappingBW(RANGE, READS(ushort, in), WRITES(ushort, out), TABLE(uint, curves),
                          TABLE(uint, hueWeights), TABLE(ushort, weights), TABLE(ushort, skinWeights)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const int grey = (9438 * colour.z + 23327 * colour.y + 3 * colour.x) >> 15;
    Hsv hsv;
    ToHSV(colour, &hsv);
    int change = 0;
    if (curves) {
        Bands bands;
        FindBands(hsv.H, hueWeights, &bands);
        const uint word = curves[bands.band * 65536 + grey];
        change = BandChange(bands, grey, (int2)((int)(word & 65535), (int)(word >> 16)));
    }
    const int weight = hsv.H < 5500 ? skinWeights[hsv.S] : weights[hsv.S];
    const int lift = hsv.S != 0 ? (weight * change + 512) >> 9 : 0;
    STORE_COLOUR(out, x, y, (int3)clamp(grey + lift, 0, 65535));
}
