/*
 * Runs the hue-keeping mapping as an OpenCL kernel, with one work item a source pixel, after the
 * same buffer checks as on the processor.
 */
#include "strategies/mapping_opencl.h"

#include "opencl/kernel.h"
#include "runtime/check.h"

namespace pixora {

HRESULT ApplyMappingAvoidHueShift_OCL(CMemoryPool& pool, const PixelBuffer& pixelBufferSrc,
                                      const PixelBuffer& pixelBufferDst, std::span<const uint32_t> table) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    // The length must match exactly, because a 16-bit sample can index any of the 65536 entries.
    if (table.size() != 65536 || !Contains(pixelBufferDst.Rect(), pixelBufferSrc.Rect())) return E_INVALIDARG;
    return OclGuarded("CRGBMappingStrategy::ApplyMappingAvoidHueShift_OCL", [&] {
        OclLaunch(pool, {"mapping.cl", "DoMappingAvoidHueShiftEX_Fast"}, pixelBufferSrc.nWidth,
                  pixelBufferSrc.nHeight,
                  {OclReads(pixelBufferSrc), OclWrites(pixelBufferDst), OclTable(table)});
    });
}

}  // namespace pixora
