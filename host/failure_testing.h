#pragma once

#include "example_testing.h"

namespace pixora::host {

// The answer of a render of the full buffer that is expected to write nothing.
inline HRESULT FailedRender(Desk& desk) {
    const HostPicture output = desk.Output(kFull);
    desk[kFull].Start();
    const HRESULT hr = desk.Run(kFull, output);
    EXPECT_TRUE(Same(output, desk.Output(kFull)));
    return hr;
}

}  // namespace pixora::host
