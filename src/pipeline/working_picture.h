#pragma once

#include "pixel/host_rows.h"
#include "pixora/result.h"
#include "platform/pages.h"

namespace pixora {

// A picture as renders read it: 16 bits in the working space. It looks at the host's pixels where they are so
// already.
struct WorkingPicture {
    HostRows rows{BufferData{}};
    platform::Pages pages;  // empty while `rows` are the host's
};

// Brings the host's picture into the working space; its own pixels stay as they are. E_NOTIMPL for rows that
// lie apart and are not in the working space, and for a pixel format that renders do not read.
HRESULT MakeWorkingPicture(const HostRows& host, WorkingPicture& picture);

}  // namespace pixora
