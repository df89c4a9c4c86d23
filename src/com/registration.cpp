/*
 * Enters each class of g_Templates into the configuration store under a key made from its class
 * ID, or removes it. Both directions build the key with ClassKey, so removal finds what
 * registration wrote. A failing store call ends the run, and entries written before it stay.
 */
#include "com/registration.h"

#include <cstdio>
#include <string>

#include "com/class_factory.h"
#include "platform/config_store.h"
#include "platform/module.h"
#include "runtime/check.h"

namespace pixora {
namespace {

std::string ClassKey(const GUID& clsid) {
    const uint8_t* d = clsid.byData4;
    // Two braces, 32 hexadecimal digits and four hyphens make 38 characters, plus the terminator.
    char szID[39];
    std::snprintf(szID, sizeof(szID), "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", clsid.nData1,
                  clsid.nData2, clsid.nData3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return std::string("HKEY_CLASSES_ROOT\\CLSID\\") + szID;
}

HRESULT RegisterServer(const FactoryTemplate& factoryTemplate) {
    const std::string key = ClassKey(factoryTemplate.clsid);
    const std::string serverKey = key + "\\InprocServer32";
    CHECK_HR(platform::WriteConfigText(key, "", factoryTemplate.szName));
    CHECK_HR(platform::WriteConfigText(serverKey, "", platform::g_ModulePath));
    CHECK_HR(platform::WriteConfigText(serverKey, "ThreadingModel", "Both"));
    return S_OK;
}

}  // namespace

HRESULT RegisterServers() {
    // Checked before the first write, so that no class is entered without a module to load.
    if (platform::g_ModulePath.empty()) return E_FAIL;
    for (const FactoryTemplate& factoryTemplate : g_Templates) CHECK_HR(RegisterServer(factoryTemplate));
    return S_OK;
}

HRESULT UnregisterServers() {
    for (const FactoryTemplate& factoryTemplate : g_Templates)
        CHECK_HR(platform::DeleteConfigKey(ClassKey(factoryTemplate.clsid)));
    return S_OK;
}

}  // namespace pixora
