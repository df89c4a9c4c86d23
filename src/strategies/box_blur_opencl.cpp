#include "strategies/box_blur_opencl.h"

#include <algorithm>

#include "opencl/kernel.h"

namespace pixora {
namespace {

constexpr char kFile[] = "light_mask.cl";

// Rows for one work item. Each begins by summing up a window, so they must be many more than a radius.
constexpr int32_t kShare = 1024;

}  // namespace

CBlurStrategyOCL::CBlurStrategyOCL(CMemoryPool& pool, Plane<const uint16_t> plane)
    : m_pool(pool), m_sums(pool.AllocPlane<uint32_t>(plane.width + 1, plane.height)) {
    OclLaunch(pool, {kFile, "Blur_Horizontal_Gray_sub_sum"}, plane.height, 1,
              {OclReads(plane), OclValue(plane.width), OclWrites(m_sums)});
}

void CBlurStrategyOCL::BlurLuminance(Plane<uint16_t> blur, int32_t nRadius) const {
    const int32_t radius = std::clamp(nRadius, 0, std::max(blur.width, blur.height));
    OclLaunch(m_pool, {kFile, "Blur_Vertical_Gray"}, blur.width, (blur.height + kShare - 1) / kShare,
              {OclReads(m_sums), OclWrites(blur), OclValue(blur.height), OclValue(kShare), OclValue(radius)});
}

}  // namespace pixora
