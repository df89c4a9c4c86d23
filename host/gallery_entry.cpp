#include "gallery_entry.h"

#include <cctype>
#include <numeric>
#include <sstream>

namespace pixora::host {
namespace {

std::string FunctionName(const std::string& example) {
    std::string name;
    for (size_t i = 0; i < example.size(); ++i) {
        const bool beginsWord = i == 0 || example[i - 1] == '_';
        if (example[i] != '_') name += beginsWord ? static_cast<char>(std::toupper(example[i])) : example[i];
    }
    return name;
}

void Write(std::ostream& text, const std::vector<double>& values) {
    constexpr size_t kMostShown = 8;
    if (values.size() > kMostShown) {
        const double sum = std::accumulate(values.begin(), values.end(), 0.0);
        text << values.size() << " values, in the mean " << sum / static_cast<double>(values.size());
        return;
    }
    for (size_t i = 0; i < values.size(); ++i) text << (i ? ", " : "") << values[i];
}

}  // namespace

GalleryEntry::GalleryEntry(const Example& example, ModuleEntry module, int longerSide)
    : before(LoadSample(example.sample, longerSide)),
      beforeFile(std::string("gallery/before/") + example.sample.name + ".jpg"),
      afterFile("gallery/" + example.name + ".jpg") {
    const Reference<IPixora2> engine = CreateEngine(module);
    Photo photo(*engine, 1, before);
    Editor editor(photo, 1, before);
    const Answers answers = editor.Apply(example.tool);
    after = editor.Render();

    std::ostringstream text;
    text.precision(5);
    text << "| [`" << example.name << "`](../host/examples/" << example.file << "#:~:text=void%20"
         << FunctionName(example.name) << "%28)";
    for (const auto& [name, values] : answers) Write(text << "<br>" << name << ": ", values);
    text << " | ![before](" << beforeFile << ") | ![after](" << afterFile << ") |";
    line = text.str();
}

}  // namespace pixora::host
