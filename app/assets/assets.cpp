/*
 * Looks up files linked into the program by their path and hands the fonts among them to the
 * toolkit. A lookup turns backslashes into slashes, searches the sorted table and returns a view
 * into the table's own memory, so nothing is copied or has to be freed. The font setup goes
 * through the same lookup.
 */
#include "app/assets/assets.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <utility>

#include "ui/text/text.h"

// Written by the build, sorted by path (carried_files.cmake). Offsets are counted from the table's start:
// nothing has to be fixed when the module is loaded.
extern "C" {
struct CarriedFile {
    int32_t path, path_size, content, content_size;
};
extern const CarriedFile zelk_carried_files[];
extern const int32_t zelk_carried_files_count;
}

namespace zelk::app {
namespace {

std::string_view at(int32_t offset, int32_t size) {
    return {reinterpret_cast<const char*>(zelk_carried_files) + offset, static_cast<size_t>(size)};
}

}  // namespace

std::string_view asset(std::string_view path) {
    std::string name(path);
    std::replace(name.begin(), name.end(), '\\', '/');
    std::span files(zelk_carried_files, static_cast<size_t>(zelk_carried_files_count));
    // Finds the first entry whose path isn't below the name. This needs the table in the byte
    // order of string_view: sorted without regard to case, it would miss files.
    auto file = std::partition_point(files.begin(), files.end(),
                                     [&](const CarriedFile& f) { return at(f.path, f.path_size) < name; });
    // The search also stops beside a name that isn't there, as "icons/clos" does at the next
    // higher path, so the entry has to be compared.
    if (file == files.end() || at(file->path, file->path_size) != name) return {};
    return at(file->content, file->content_size);
}

void use_carried_fonts() {
    for (const char* file : {"Inter-Light.otf", "Inter-Regular.otf", "Inter-Medium.otf", "Inter-SemiBold.otf",
                             "Inter-Bold.otf", "Inter-Italic.otf"})
        ui::add_font(asset(std::string("fonts/") + file));
    for (const char* file : {"JetBrainsMono-Regular.ttf", "JetBrainsMono-Medium.ttf"})
        ui::add_font(asset(std::string("fonts/") + file));
    // For headings, asked for by `font_named`.
    for (auto [name, file] :
         {std::pair("Syne", "Syne-ExtraBold.ttf"), std::pair("Lobster", "Lobster-Regular.otf"),
          std::pair("Instrument Serif", "InstrumentSerif-Regular.ttf")})
        ui::set_font_family(ui::font_named(name), ui::add_font(asset(std::string("fonts/") + file)));
    ui::set_font_family(ui::kSans, "Inter");
    ui::set_font_family(ui::kMono, "JetBrains Mono");
}

}  // namespace zelk::app
