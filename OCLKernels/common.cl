// Stands in front of every kernel file. Kernels are OpenCL C 1.2 without doubles. They give min, max and clamp of
// integer vectors only vectors: the simulator of the tests gets the forms with a scalar wrong.

// A contracted multiply-add rounds once where the processor's code rounds twice.
#pragma OPENCL FP_CONTRACT OFF

// ---- Arguments, as src/opencl/kernel.h passes them ----

#define RANGE int width, int height
#define TABLE(Type, name) __global const Type* name
#define READS(Type, name) __global const Type *name, long name##Offset, long name##Stride
#define WRITES(Type, name) __global Type *name, long name##Offset, long name##Stride

// The place of this work item. Rows are rounded up to whole groups.
#define PLACE(x, y)                                       \
    const int x = get_global_id(0), y = get_global_id(1); \
    if (x >= width) return

#define ROW(plane, y) (plane + plane##Offset + plane##Stride * (y))

// Blue, green and red of a picture as x, y and z. Alpha stays as it is.
#define LOAD_COLOUR(picture, x, y) convert_int3(vload4(x, ROW(picture, y)).xyz)
#define STORE_COLOUR(picture, x, y, colour) vstore3(convert_ushort3(colour), 0, ROW(picture, y) + 4 * (x))

// ---- Shared rules ----

int Largest(int3 colour) {
    return max(max(colour.x, colour.y), colour.z);
}
int Smallest(int3 colour) {
    return min(min(colour.x, colour.y), colour.z);
}

#define LOOK_UP(table, colour) (int3)(table[(colour).x], table[(colour).y], table[(colour).z])

// Where a middle value goes that keeps its place between low and high while these move; halves round away from
// newLow. A falling table makes the way negative.
int PlaceBetween(int low, int middle, int high, int newLow, int newHigh) {
    const ulong span = max(high - low, 1);
    const int way = (2 * (ulong)(middle - low) * abs(newHigh - newLow) + span) / (2 * span);
    return newHigh < newLow ? newLow - way : newLow + way;
}
