#pragma once

#include <cstddef>

namespace pixora::platform {

// While it lives, memory that a driver has handed out counts among the pages in use.
class ForeignPages {
public:
    explicit ForeignPages(size_t bytes);
    ~ForeignPages();
    ForeignPages(const ForeignPages&) = delete;

private:
    const size_t m_nBytes;
};

}  // namespace pixora::platform
