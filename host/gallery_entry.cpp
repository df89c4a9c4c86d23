/*
 * Makes one gallery entry by rendering a sample before and after an example's tool and comparing
 * the two pictures. The constructor does everything in one pass: it loads the sample, sets up
 * engine, photo and editor, and composes the table line from the tool's answers. The entry keeps
 * pictures and text, while the engine lives only as long as the constructor runs.
 */
#include "gallery_entry.h"

#include <cctype>
#include <numeric>
#include <sstream>
#include <utility>

namespace pixora::host {
namespace {

// Drops underscores and raises the letter after each, so "red_eye" becomes "RedEye"; the link in
// the table line searches the source for that function.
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
    // Eight values are still listed one by one; from nine on, only their count and mean appear,
    // which keeps the table cell short.
    if (values.size() > kMostShown) {
        const double sum = std::accumulate(values.begin(), values.end(), 0.0);
        text << values.size() << " values, in the mean " << sum / static_cast<double>(values.size());
        return;
    }
    for (size_t i = 0; i < values.size(); ++i) text << (i ? ", " : "") << values[i];
}

Picture Render(Editor& editor, const Part& part) {
    if (part.side == 1) return editor.Render();
    const ROI pixels{editor.X(part.corner.x), editor.Y(part.corner.y), editor.X(part.side),
                     editor.Y(part.side)};
    Picture picture{.width = pixels.width, .height = pixels.height};
    picture.Allocate();
    editor.RenderInto(picture, pixels);
    return picture;
}

// The files of the gallery have no alpha.
bool LookSame(const Picture& a, const Picture& b) {
    // Sizes come first, since the loop uses the indices of a for b as well.
    if (std::pair(a.width, a.height) != std::pair(b.width, b.height)) return false;
    for (size_t i = 0; i < a.pixels.size(); ++i) {
        if (i % 4 != 3 && a.pixels[i] != b.pixels[i]) return false;
    }
    return true;
}

}  // namespace

GalleryEntry::GalleryEntry(const Example& example, ModuleEntry module, int longerSide)
    : beforeFile(std::string("gallery/before/") + example.sample.name + ".jpg"),
      afterFile("gallery/" + example.name + ".jpg") {
    // The sample is loaded larger when only a part is shown: for a side of 0.5, 400 becomes 800,
    // and the part comes out 400 long.
    const Picture sample = LoadSample(example.sample, int(longerSide / example.sample.shown.side));
    const Reference<IPixora2> engine = CreateEngine(module);
    Photo photo(*engine, 1, sample);
    Editor editor(photo, 1, sample);
    // Has to come before Apply, which edits the same editor that renders both pictures.
    before = Render(editor, example.sample.shown);
    const Answers answers = editor.Apply(example.tool);
    after = Render(editor, example.sample.shown);
    isEdited = !LookSame(before, after);

    std::ostringstream text;
    text.precision(5);
    // The encoded %20 and %28 are a space and an opening bracket, so the browser looks for "void
    // RedEye(" in the source.
    text << "| [`" << example.name << "`](../host/examples/" << example.file << "#:~:text=void%20"
         << FunctionName(example.name) << "%28)";
    for (const auto& [name, values] : answers) Write(text << "<br>" << name << ": ", values);
    text << " | ![before](" << beforeFile << ") | " << (isEdited ? "![after](" + afterFile + ") |" : "|");
    line = text.str();
}

}  // namespace pixora::host
