/*
 * Holds a rendered rectangle of the picture in pages of its own, with rows packed without gaps.
 * Create has to succeed before the pixels are written through Output or taken out by CopyTo.
 */
#include "pipeline/rendered_picture.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/each_row.h"
#include "tasks/output_task.h"

namespace pixora {

HRESULT RenderedPicture::Create(const MVRECT& rect, PixelFormat format, ColorSpace space) {
    m_rect = rect;
    m_output.nWidth = rect.Width();
    m_output.nHeight = rect.Height();
    m_output.nStride = m_output.nWidth * PixelLayoutOf(format).BytesPerPixel();
    m_output.ePixelFormat = format;
    m_output.eColorSpace = space;
    const size_t bytes = static_cast<size_t>(m_output.nStride) * m_output.nHeight;
    // Pages of the right size are used again. Others are given back first, so the old and new
    // memory never exist together.
    if (m_pages.Size() != bytes) m_pages = {};
    if (!m_pages) m_pages = platform::Pages::Scratch(bytes);
    m_output.pBuffer = m_pages.Data<uint8_t>();
    CHECK_ALLOC(m_output.pBuffer);
    return S_OK;
}

COutputBufferSetting RenderedPicture::Output(const MVRECT& rect) const {
    COutputBufferSetting part = m_output;
    // The part starts inside the same pages and keeps the full stride: with m_rect starting at
    // column 35, a rectangle at 40 begins five pixels into the row.
    part.pBuffer = OutputRows(m_output).Sub(RelativeTo(rect, m_rect)).Row(0);
    part.nWidth = rect.Width();
    part.nHeight = rect.Height();
    return part;
}

HRESULT RenderedPicture::CopyTo(const HostRows& output) const {
    const HostRows rows = OutputRows(m_output);
    // The stride equals the bytes of a row here, so nothing is written beyond the width when the
    // output has a longer stride.
    return ForEachRow(rows.Rect(), [&](int32_t y) { std::copy_n(rows.Row(y), rows.nStride, output.Row(y)); });
}

}  // namespace pixora
