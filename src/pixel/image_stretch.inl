#include "platform/resize.inl"

template <class Sample, int kChannels>
HRESULT StretchRows(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t> destination,
                    const Stretch& stretch) {
    float* work = stretch.pWork + stretch.nWork * part.index;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        ResizeRow<Sample, kChannels>(stretch.columns, stretch.rows, y, source.first, destination.Row(y),
                                     work);
    }
    return S_OK;
}
