#include "platform/resize.inl"

template <class Sample, int kChannels>
HRESULT StretchRows(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t> destination,
                    const Stretch& stretch) {
    float* work = stretch.pWork + stretch.nWork * part.index;
    const int32_t bottom = part.destination.bottom;
    for (int32_t y = part.destination.top; y < bottom; y += 4 / kChannels) {
        if constexpr (kChannels == 4) {
            ResizeRow(stretch.columns, stretch.rows, y, source.first,
                      reinterpret_cast<Sample*>(destination.Row(y)), work);
        } else {
            ResizePlaneRows<Sample>(stretch.columns, stretch.rows, y, std::min(4, bottom - y), source.first,
                                    destination.Row(y), destination.stride, work);
        }
    }
    return S_OK;
}
