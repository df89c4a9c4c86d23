// Stands in front of every kernel file. Kernels are OpenCL C 1.2 without doubles.
//
// For the simulator of the tests, no function answers a struct (it cannot run those once they are inlined),
// and min, max and clamp of integer vectors get only vectors (it gets the forms with a scalar wrong).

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
#define LOAD_COLOUR(picture, x, y) ColourOf((__global const Pixel*)ROW(picture, y) + (x))
#define STORE_COLOUR(picture, x, y, colour) SetColour((__global Pixel*)ROW(picture, y) + (x), colour)

// As one word, so that a processor can run neighbouring work items in the lanes of its vectors.
typedef struct __attribute__((packed, aligned(2))) {
    ulong samples;
} Pixel;

int3 ColourOf(__global const Pixel* pixel) {
    const ulong samples = pixel->samples;
    return (int3)((ushort)samples, (ushort)(samples >> 16), (ushort)(samples >> 32));
}

void SetColour(__global Pixel* pixel, int3 colour) {
    const uint blueGreen = (ushort)colour.x | (uint)colour.y << 16;
    pixel->samples = pixel->samples >> 48 << 48 | (ulong)(ushort)colour.z << 32 | blueGreen;
}

// ---- Shared rules ----

int Largest(int3 colour) {
    return max(max(colour.x, colour.y), colour.z);
}
int Smallest(int3 colour) {
    return min(min(colour.x, colour.y), colour.z);
}

// Where a middle value goes that keeps its place between low and high while these move; halves round away
// from newLow. A falling table makes the way negative.
int PlaceBetween(int low, int middle, int high, int newLow, int newHigh) {
    const int span = max(high - low, 1), place = middle - low, size = abs(newHigh - newLow);
    // Vectors cannot divide integers. What a guess leaves over is small enough for single precision to be
    // exact.
    const int guess = (float)place / span * size;
    const int rest = as_int((uint)place * size - (uint)guess * span);
    const int way = guess + (int)floor((2 * rest + span + 0.5f) / (2 * span));
    return newHigh < newLow ? newLow - way : newLow + way;
}

// ---- L*a*b*, step for step as src/pixel/lab_luv.cpp ----

#define CUBE 0x1.0002p-32f  // 1 / 65535^2

int LinearY(int3 colour) {
    return (4719 * colour.z + 11663 * colour.y + colour.x + 8192) >> 14;
}

// L, a and b. The table holds the function f.
int3 ToLAB(int3 colour, TABLE(ushort, f)) {
    const int fX = f[(13554 * colour.z + 2297 * colour.y + 533 * colour.x + 8192) >> 14];
    const int fY = f[LinearY(colour)], fZ = f[colour.x];
    return (int3)((int)(1.16f * fY - 10485.1f), 5 * (fX - fY), 2 * (fY - fZ));
}

float FromF(int f) {
    const int limited = min(f, 166457), bent = max(limited, 13559);
    const float x = bent;
    return (int)(CUBE * (x * x * x) + 0.12841916f * (limited - bent) + 0.5f);
}

int3 FromLAB(int3 lab) {
    const int fY = (lab.x + 10486.18f) * (1 / 1.16f);
    const float X = FromF(fY + (int)(lab.y * 0.2f)), Y = FromF(fY), Z = FromF(fY - (int)(lab.z * 0.5f));
    const float red = 1.2977854f * X - 0.2556075f * Y - 0.0421779f * Z;
    const float green = -0.5251131f * X + 1.5081673f * Y + 0.0169457f * Z;
    const float scale = 65535.03f / max(max(red, green), max(Z, 65535.0f));
    return max(convert_int3((float3)(Z, green, red) * scale), (int3)0);
}

// ---- Integer HSV, as src/pixel/hsv.cpp ----

#define HSV_FULL 32640
#define SECTOR 6000

typedef struct {
    int H, S, V;
} Hsv;

void ToHSV(int3 colour, Hsv* hsv) {
    const int highest = Largest(colour), chroma = highest - Smallest(colour), divisor = max(highest, 1);
    const int primary = colour.z == highest ? 0 : colour.y == highest ? 1 : 2;
    const int lean = primary == 0   ? colour.y - colour.x
                     : primary == 1 ? colour.x - colour.z
                                    : colour.z - colour.y;
    const int hue = 2 * 5440 * primary + (lean * 5440 + (chroma >> 1)) / max(chroma, 1);
    hsv->H = (75 * (hue < 0 ? hue + HSV_FULL : hue) + 34) / 68;
    hsv->S = HSV_FULL - (HSV_FULL * (divisor - chroma) + (divisor >> 1)) / divisor;
    hsv->V = (HSV_FULL * highest + 32768) / 65535;
}

// The sample of a channel that loses a share of the value.
int SampleOf(int value, int share) {
    const int kept = ((HSV_FULL - share) * value + HSV_FULL / 2) / HSV_FULL;
    return 2 * kept + ((kept + 64) >> 7);
}

int3 FromHSV(Hsv hsv) {
    const int third = hsv.H / (2 * SECTOR), way = hsv.H % (2 * SECTOR) - SECTOR;
    const int highest = SampleOf(hsv.V, 0), lowest = SampleOf(hsv.V, hsv.S);
    const int middle = SampleOf(hsv.V, (hsv.S * (int)abs(way) + SECTOR / 2) / SECTOR);
    const int before = way >= 0 ? middle : highest, next = way >= 0 ? highest : middle;
    return third == 0   ? (int3)(lowest, next, before)
           : third == 1 ? (int3)(next, before, lowest)
                        : (int3)(before, lowest, next);
}

// ---- The hue bands, as src/effects/colour/hue_bands.inl ----

#define BANDS 8

// Where a hue lies between two neighbouring bands.
typedef struct {
    int band, weight, nextWeight;
} Bands;

void FindBands(int hue, TABLE(uint, hueWeights), Bands* bands) {
    const uint word = hueWeights[hue];
    *bands = (Bands){word & 255, word >> 8 & 4095, word >> 20};
}

int Weigh(int number, int weight) {
    return (number * weight + 512) >> 10;
}

// How far both bands together move a level, if each alone would move it to its target.
int BandChange(Bands bands, int level, int2 target) {
    return Weigh(target.x - level, bands.weight) + Weigh(target.y - level, bands.nextWeight);
}
