#pragma once

#include "pixel/host_rows.h"
#include "pixora/results.h"

namespace pixora {

// Shows where a picture is too bright or too dark.
class COverUnderExposure {
public:
    // Copies a picture of four channels into one of its size, which may be the same, and paints such pixels
    // within the rectangle. Samples change their width as in WriteHostRows. E_INVALIDARG, with nothing
    // written, for a threshold or a colour beyond the source's boundary and for another size.
    HRESULT GetOvUdExpsrImage(const HostRows& source, const HostRows& destination, const MVRECT& rect,
                              const OvUdExpsrSetting& expsrSetting) const;
};

}  // namespace pixora
