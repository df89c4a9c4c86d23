#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <utility>

namespace pixora {

// A path that an engine may set while another one renders.
class CSharedPath {
public:
    void Set(std::string path) {
        std::lock_guard lock(m_lock);
        m_path = std::move(path);
    }
    std::string Get() const {
        std::lock_guard lock(m_lock);
        return m_path;
    }

private:
    mutable std::mutex m_lock;
    std::string m_path;
};

// Any value but 0 makes renders dump their buffers.
inline std::atomic<int32_t> s_lEnableDebugImage{0};

// The folder of the dumps; empty: that of the engine's module. Never destroyed: a render may still run while
// the process ends.
inline CSharedPath& s_wszDebugImagePath = *new CSharedPath;

}  // namespace pixora
