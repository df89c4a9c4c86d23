// The edits that a user writes as name=value.
#pragma once

#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "pixora/results.h"
#include "pixora/task_info.h"

struct Edits {
    pixora::TrTaskInfo values;           // of all tasks: each reads only its own part
    std::set<pixora::TaskID> tasks;      // to push, beside the crop
    std::set<pixora::TaskID> automatic;  // of them, those whose values the engine proposes
    std::optional<uint32_t> device;      // of OpenCL
    std::vector<std::pair<void (*)(pixora::TrTaskInfo&, double), double>> sliders;  // that the user has named
};

// What each name does, and the values that it takes.
std::string ListEdits();

// Throws std::exception with one line for the user.
Edits ReadEdits(std::span<char*> arguments);

// What the user has named goes over what the engine has proposed.
void SetNamedSliders(Edits& edits);

// Makes of the crop that the user wrote the one that the engine takes; a width of 0 stays for no crop at all.
// One without a size stays within `filled`, which the lens correction leaves of the photo. Throws when it
// reaches beyond the photo.
void PlaceCrop(pixora::CropRegion& crop, int photoWidth, int photoHeight, const pixora::CropRect& filled);
