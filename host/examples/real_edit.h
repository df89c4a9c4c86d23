// The example real_edit step by step, for those who move one of its sliders or leave a step out.
#pragma once

#include <span>
#include <string_view>

#include "example.h"

namespace pixora::host {

extern const Sample kFlawedLandscape;

struct EditStep {
    std::string_view name;
    Editor::Tool tool;
};
std::span<const EditStep> RealEditSteps();

void RealEdit(Editor& e);  // all of them

}  // namespace pixora::host
