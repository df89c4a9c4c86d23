// What the gallery shows of one example, for the program that writes it and the test that holds it true.
#pragma once

#include <string>

#include "example.h"

namespace pixora::host {

inline constexpr int kGallerySide = 400;

struct GalleryEntry {
    GalleryEntry(const Example& example, ModuleEntry module, int longerSide = kGallerySide);

    Picture before;
    Picture after;
    bool isEdited;  // to the eye; else the page shows only one picture

    // From the folder of the page.
    std::string beforeFile;
    std::string afterFile;

    // One line for each example, so that pages merge.
    std::string line;
};

}  // namespace pixora::host
