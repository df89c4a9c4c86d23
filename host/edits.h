// The edits that a user writes as name=value.
#pragma once

#include <span>

#include "pixora/task_info.h"

// One record with the values of all tasks: each task reads only its own part of it. Throws std::exception
// with one line for the user.
pixora::TrTaskInfo ReadEdits(std::span<char*> arguments);

// Makes of the crop that the user wrote the one that the engine takes; a width of 0 stays for no crop at all.
// Throws when it reaches beyond the photo.
void PlaceCrop(pixora::CropRegion& crop, int photoWidth, int photoHeight);
