/*
 * Runs the version 4 white balance as an OpenCL kernel, using the same prepared data as the
 * version on the processor. Only the matrix changes its form, to 64-bit fixed point.
 */
#include <algorithm>
#include <cmath>
#include <span>

#include "effects/colour/white_balance_task.h"
#include "effects/twins.h"
#include "opencl/kernel.h"

namespace pixora {
namespace {

// The matrix in fixed point, with as many binary places as a row's sum over 16-bit samples has room for.
struct FixedMatrix {
    explicit FixedMatrix(const double (&m)[9]) {
        double largest = 1;
        for (const double factor : m) largest = std::max(largest, std::abs(factor));
        // Scaled factors stay within 2^45, so three products with 16-bit samples stay below 3 *
        // 2^61 and fit into a signed 64-bit sum. A largest factor of 1.5 gives 44 places, 2.5
        // gives 43.
        nBits = 44 - std::ilogb(largest);
        for (int i = 0; i < 9; ++i) factors[i] = std::llround(std::ldexp(m[i], nBits));
    }

    int64_t factors[9];
    int32_t nBits;
};

struct CSetWhiteBalance4OCL final : CSetWhiteBalance4 {
    HRESULT Process(const Call& call) const override {
        const CWhiteBalanceData& data = *call.data;
        const FixedMatrix matrix(data.dTransform);
        // Empty for a picture whose blue is to stay as it is.
        const std::span blue(data.p_blue_correction_table, data.CorrectsBlueOf(call.in) ? 65536 : 0);
        return OclGuarded("CColorTemperature4::TemperatureMatrixMultiplyProPhotoRGB_OCL", [&] {
            OclLaunch(*call.source.render.pOpenCL, {"white_balance.cl", "colorTemperature"}, call.in.nWidth,
                      call.in.nHeight,
                      {OclReads(call.in), OclWrites(call.out), OclTable(matrix.factors),
                       OclValue(matrix.nBits), OclTable(blue)});
        });
    }
};

}  // namespace

TaskRows WhiteBalanceTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetWhiteBalance4OCL>(TASK_WHITE_BALANCE, EFFECT_VERSION_4, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
