// Pushes each sample away from its blur. Only the way is calculated in single precision.
__kernel void DoClarity_pipeline(RANGE, READS(ushort, in), READS(ushort, blur), WRITES(ushort, out),
                                 float gain, TABLE(float, weights)) {
    PLACE(x, y);
    const int3 colour = LOAD_COLOUR(in, x, y);
    const float3 weight = (float3)(weights[colour.x], weights[colour.y], weights[colour.z]);
    const float3 way = convert_float3(colour - LOAD_COLOUR(blur, x, y)) * gain * weight;
    STORE_COLOUR(out, x, y, clamp(colour + convert_int3(floor(way + 0.5f)), (int3)0, (int3)65535));
}
