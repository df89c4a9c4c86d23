/*
 * Turns the driver's version and platform code into the name of a graphics generation, and sets
 * g_bBroadwellOrSkylake for two of those names. The version decides how the code is read, because
 * old drivers number the generations differently.
 */
#include "opencl/gpu_generation.h"

#include <iterator>

#include "runtime/log.h"

namespace pixora {
namespace {

// By platform code.
constexpr std::string_view kNames[] = {
    "IGFX_UNKNOWN",      "IGFX_GRANTSDALE_G", "IGFX_ALVISO_G",   "IGFX_LAKEPORT_G", "IGFX_CALISTOGA_G",
    "IGFX_BROADWATER_G", "IGFX_CRESTLINE_G",  "IGFX_BEARLAKE_G", "IGFX_CANTIGA_G",  "IGFX_CEDARVIEW_G",
    "IGFX_EAGLELAKE_G",  "IGFX_IRONLAKE_G",   "IGFX_GT",         "IGFX_IVYBRIDGE",  "IGFX_HASWELL",
    "IGFX_VALLEYVIEW",   "IGFX_BROADWELL",    "IGFX_CHERRYVIEW", "IGFX_SKYLAKE",    "IGFX_WILLOWVIEW",
    "IGFX_BROXTON",      "IGFX_CANNONLAKE"};
constexpr uint32_t kNextGeneration = 0x7FFFFFFE;

// Old drivers know fewer generations and count them without gaps.
constexpr uint32_t kLastOldDriver = 815;
// Indexed by the old code, it gives the index in kNames. Codes 9 and 17 of the new count are left
// out, so old code 9 means 10 and old code 16 means 18.
constexpr uint8_t kCodeOfOldCode[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 12, 13, 14, 15, 16, 18};

uint32_t DriverVersionNumber(uint32_t nFileVersion) {
    // High half times 100 plus low half: 8 and 15 give 815.
    return (nFileVersion >> 16) * 100 + (nFileVersion & 0xFFFF);
}

}  // namespace

std::string_view GetIntelGPUPlatform(const std::optional<platform::GraphicsDriver>& driver) {
    constexpr std::string_view kInvalid = "INVALID";
    if (!driver) return kNames[0];
    const uint32_t version = DriverVersionNumber(driver->nFileVersion), code = driver->nPlatformCode;
    if (version == 0) return kInvalid;
    if (version <= kLastOldDriver)
        return code < std::size(kCodeOfOldCode) ? kNames[kCodeOfOldCode[code]] : kInvalid;
    // Tested only for newer drivers; from an old one this code is out of range and gives
    // "INVALID".
    if (code == kNextGeneration) return "IGFX_GENNEXT";
    return code < std::size(kNames) ? kNames[code] : kInvalid;
}

void NoteGPUPlatform(std::string_view name) {
    if (name == "IGFX_BROADWELL") {
        g_bBroadwellOrSkylake = true;
        DbgLog("Intel Broadwell detected.\n");
    } else if (name == "IGFX_SKYLAKE") {
        g_bBroadwellOrSkylake = true;
        DbgLog("Intel SkyLake detected.\n");
    } else {
        DbgLog("Graphic : %.*s", static_cast<int>(name.size()), name.data());
    }
}

}  // namespace pixora
