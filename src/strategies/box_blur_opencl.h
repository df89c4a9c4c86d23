#pragma once

#include "opencl/memory_pool.h"

namespace pixora {

// The box blur of one plane on an OpenCL device, bit for bit as CFastBlurStrategy::BlurLuminance. Throws what
// OclGuarded catches.
class CBlurStrategyOCL {
public:
    // Sums up the rows, which serves every radius. The plane is not read again.
    CBlurStrategyOCL(CMemoryPool& pool, Plane<const uint16_t> plane);

    // Fills a plane of the same size. The time hardly depends on the radius.
    void BlurLuminance(Plane<uint16_t> blur, int32_t nRadius) const;

private:
    CMemoryPool& m_pool;
    const OclPlane<uint32_t> m_sums;
};

}  // namespace pixora
