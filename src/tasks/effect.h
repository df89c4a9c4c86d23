#pragma once

#include <cstdint>

namespace pixora {

// An engine: what a task does to pixels. Images and blocks share engines, so a call changes nothing in them.
class CBaseEffect {
public:
    explicit CBaseEffect(bool bInPlace = true) : m_bInPlace(bInPlace) {}
    virtual ~CBaseEffect() = default;

    // The result may be written into the buffer that is read.
    bool IsInPlace() const { return m_bInPlace; }

private:
    const bool m_bInPlace;
};

struct SourceInfo;

// Tables, curves or masks that an engine makes from a setting once, before the blocks run. All blocks read
// them.
struct CBaseEffectData {
    virtual ~CBaseEffectData() = default;

    // All buffers of a picture share the data. Where it depends on their scale, it says which ones it serves.
    virtual bool Fits(const SourceInfo&) const { return true; }
};

}  // namespace pixora
