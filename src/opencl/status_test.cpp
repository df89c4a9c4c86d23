#include "opencl/status.h"

#include <gtest/gtest.h>

namespace pixora {
namespace {

TEST(OpenCLStatus, IsLoggedByName) {
    const std::pair<int32_t, std::string> cases[] = {{-5, "-5, CL_OUT_OF_RESOURCES"},
                                                     {30, "-30, CL_INVALID_VALUE"},
                                                     {-64, "-64, CL_INVALID_PROPERTY"},
                                                     {-20, "-20, N/A"},
                                                     {-65, "-15, N/A"},
                                                     {INT32_MIN, "-15, N/A"}};
    for (const auto& [status, pair] : cases) {
        ::testing::internal::CaptureStderr();
        OclCheck(0);
        OclCheck(status);
        EXPECT_EQ(::testing::internal::GetCapturedStderr(), "[ERROR](num,expr)=(" + pair + ")\n");
    }
}

}  // namespace
}  // namespace pixora
