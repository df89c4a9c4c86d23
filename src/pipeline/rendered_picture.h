#pragma once

#include "pixel/host_rows.h"
#include "platform/pages.h"
#include "tasks/buffer_settings.h"

namespace pixora {

// A part of the picture in a format of the host, which only the engine sees.
class RenderedPicture {
public:
    // Its pixels are anything until they are written.
    HRESULT Create(const MVRECT& rect, PixelFormat format, ColorSpace space);

    // As the output of a render of all of it, or of a rectangle of the picture that lies inside.
    const COutputBufferSetting& Output() const { return m_output; }
    COutputBufferSetting Output(const MVRECT& rect) const;

    // To the start of an output of the same format.
    HRESULT CopyTo(const HostRows& output) const;

private:
    MVRECT m_rect;
    COutputBufferSetting m_output;
    platform::Pages m_pages;
};

}  // namespace pixora
