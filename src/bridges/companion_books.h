#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "pixora/companions/module.h"
#include "platform/module.h"

namespace pixora {

// What a main object is asked for.
struct CompanionRole {
    const char* szName;
    const GUID& iid;
};

inline constexpr CompanionRole kDenoiseRole{"Denoise", IID_IDenoise};
inline constexpr CompanionRole kCloneRole{"Clone", IID_IClone};
inline constexpr CompanionRole kHDRRole{"HDR", IID_IHdr};
inline constexpr CompanionRole kBlurRole{"Blur", IID_IBlur};
inline constexpr CompanionRole kVelmorRole{"IVelmor", IID_IVelmor};

// Modules whose files differ by a number only, the edition.
struct CompanionFamily {
    const char* szName;
    const GUID& clsid;
    const GUID& mainIID;
    bool bMixesRoles;  // a main object serves all roles, not only the one that it was made for
};

// The loaded editions of a family, their main objects, and what these have handed out: at most one object of
// each role. Main objects are made when none is idle, and kept. Any thread may call.
class CompanionBooks {
public:
    explicit CompanionBooks(const CompanionFamily& family) : m_family(family) {}
    ~CompanionBooks() { ReleaseAll(); }

    // E_POINTER without the module, which is looked for again at the next call; E_FAIL when it makes no
    // object; otherwise the module's answer.
    HRESULT Create(const CompanionRole& role, int32_t nEdition, void*& pObject);

    // The same up to the main object; nothing is handed out.
    HRESULT CreateMain(const CompanionRole& role, int32_t nEdition);

    void TakeBack(void* pObject);

    // Releases all main objects that have nothing out.
    void ReleaseAll();

    bool HasMain(int32_t nEdition);

private:
    struct Main {
        IUnknown* pObject = nullptr;
        const CompanionRole* pMadeFor = nullptr;
        std::map<const CompanionRole*, void*> out;  // null: idle in that role
    };
    struct Library {
        platform::Module module = nullptr;
        std::vector<Main> mains;
    };

    std::string m_fnGetLibraryName(int32_t nEdition) const;
    HRESULT FindIdleMain(const CompanionRole& role, int32_t nEdition, Main*& pMain);
    HRESULT MakeMain(platform::Module module, void*& pObject) const;

    const CompanionFamily& m_family;
    std::mutex m_lock;
    std::map<std::string, Library> m_mapLibrary;  // by path
};

}  // namespace pixora
