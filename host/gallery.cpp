// Writes the pictures and the page of the gallery.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <stdexcept>

#include "gallery_entry.h"

namespace {

using namespace pixora::host;

const std::string kDocs = ProjectFile("docs/");
// Globals of one file are initialised in the order of their definitions, so this has to stay below
// kDocs.
const std::string kPage = kDocs + "gallery.md";
constexpr int kSideForACloseLook = 1024;

constexpr char kHead[] = R"(# Gallery

Each name leads to the few lines with which a photo program uses the tool. `./gallery` writes this page, and the tests hold it true.

| example and its answers | before | after |
|---|---|---|
)";

using Lines = std::map<std::string, std::string>;  // by example

// Keeps the finished lines of the page by example name, so that a run for a few examples leaves
// the others as they were. A page that is not there yet gives an empty map.
Lines ReadPage() {
    Lines lines;
    std::ifstream page(kPage);
    for (std::string line; std::getline(page, line);) {
        constexpr std::string_view kStart = "| [`";
        if (!line.starts_with(kStart)) continue;
        // The search starts behind the opening backtick: in "| [`blur`](" it finds position 8, and
        // 8 - 4 leaves the four letters of the name.
        lines[line.substr(kStart.size(), line.find('`', kStart.size()) - kStart.size())] = line;
    }
    return lines;
}

void WritePage(const Lines& lines) {
    std::ofstream page(kPage);
    page << kHead;
    // The order is that of AllExamples, not of the map, and lines of examples that no longer exist
    // drop out.
    for (const Example& example : AllExamples()) {
        if (lines.contains(example.name)) page << lines.at(example.name) << '\n';
    }
    // Without the flush, an error in text still buffered would show only in the destructor, which
    // reports nothing.
    if (!page.flush()) throw std::runtime_error(kPage + " cannot be written");
}

const Example& Find(const std::string& name) {
    const auto found = std::ranges::find(AllExamples(), name, &Example::name);
    if (found == AllExamples().end()) throw std::runtime_error("there is no example " + name);
    return *found;
}

void Report(const std::string& file, const GalleryEntry& entry) {
    std::printf("%s%s\n", file.c_str(), entry.isEdited ? "" : ": no pixel has changed");
}

void Hang(const Example& example, Lines& lines) {
    GalleryEntry entry(example, LoadModule());
    // The after picture lies one folder above the before picture, so this one call makes both
    // folders.
    std::filesystem::create_directories(std::filesystem::path(kDocs + entry.beforeFile).parent_path());
    WritePicture(kDocs + entry.beforeFile, entry.before);
    // An after picture left from an earlier run would contradict the page, so it goes; removing a
    // file that does not exist is no error.
    if (entry.isEdited)
        WritePicture(kDocs + entry.afterFile, entry.after);
    else
        std::filesystem::remove(kDocs + entry.afterFile);
    lines[example.name] = entry.line;
    Report("docs/" + entry.afterFile, entry);
}

}  // namespace

int main(int argc, char** argv) try {
    // An extension on the second argument tells a file from an example: "blur out.jpg" writes one
    // larger picture and leaves the page alone, "blur sharpen" renews two entries.
    if (argc == 3 && std::filesystem::path(argv[2]).has_extension()) {
        GalleryEntry entry(Find(argv[1]), LoadModule(), kSideForACloseLook);
        WritePicture(argv[2], entry.after);
        Report(argv[2], entry);
        return 0;
    }
    Lines lines = ReadPage();
    for (int i = 1; i < argc; ++i) Hang(Find(argv[i]), lines);
    if (argc == 1) {
        for (const Example& example : AllExamples()) Hang(example, lines);
    }
    // Written only once every picture is done, so an exception on the way leaves the old page in
    // place.
    WritePage(lines);
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "gallery: %s\n", error.what());
    return 2;
}
