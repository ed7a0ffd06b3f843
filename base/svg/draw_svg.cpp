/*
 * Turns SVG text into pixels in two halves that talk over pipes. `draw_svg` starts a child with
 * the two sizes as arguments and the text as its input. `run_draw_svg`, the child's half, limits
 * its own memory, loads the drawing libraries at run time, fits the picture into the room and
 * writes a line with width and height, then the bare rows. Its exit status tells the caller which
 * error to answer, so the statuses and that line must mean the same to both halves.
 */
#include "base/svg/draw_svg.h"

#include <dlfcn.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk {
namespace {

using namespace std::chrono_literals;

constexpr auto kMostTime = 5s;
constexpr size_t kMostSvgBytes = 32 << 20;
constexpr int kBroken = 3, kUnsupported = 4;  // how the child ends
// Bounds both the picture that the child draws and the bytes that the caller accepts: 3000 * 3000
// * 4 is 36,000,000.
constexpr int kLongestSide = 3000;

// As far as we use them, the types and functions of librsvg and of what it draws with.
struct LibraryError {
    // The library fills this in by its own layout, so the order and types of the fields must match
    // it; no compiler checks that here.
    uint32_t domain;
    int code;
    char* message;
};
struct Rectangle {
    double x, y, width, height;
};
struct Length {
    double value;
    int unit;
};
using Handle = void;
using Surface = void;
using Drawn = void;

// The pointers may be called only after `load` has answered true: a search that fails ends there
// and leaves the later ones null.
struct Library {
    Handle* (*read)(const unsigned char*, size_t, LibraryError**);
    int (*size_in_pixels)(Handle*, double*, double*);
    void (*sizes)(Handle*, int*, Length*, int*, Length*, int*, Rectangle*);
    int (*render)(Handle*, Drawn*, const Rectangle*, LibraryError**);
    Surface* (*new_surface)(int format, int width, int height);
    Drawn* (*draw_on)(Surface*);
    void (*flush)(Surface*);
    unsigned char* (*pixels)(Surface*);
    int (*row_bytes)(Surface*);

    bool load() {
        void* const svg = ::dlopen("librsvg-2.so.2", RTLD_NOW | RTLD_GLOBAL);
        void* const canvas = ::dlopen("libcairo.so.2", RTLD_NOW | RTLD_GLOBAL);
        // `function` comes by reference, so the type declared above decides the cast, and a wrong
        // signature there would show only in the call. A library that couldn't be opened counts as
        // a name not found.
        const auto find = [](void* library, const char* name, auto& function) {
            void* const found = library ? ::dlsym(library, name) : nullptr;
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(found);
            return found != nullptr;
        };
        return find(svg, "rsvg_handle_new_from_data", read) &&
               find(svg, "rsvg_handle_get_intrinsic_size_in_pixels", size_in_pixels) &&
               find(svg, "rsvg_handle_get_intrinsic_dimensions", sizes) &&
               find(svg, "rsvg_handle_render_document", render) &&
               find(canvas, "cairo_image_surface_create", new_surface) &&
               find(canvas, "cairo_create", draw_on) && find(canvas, "cairo_surface_flush", flush) &&
               find(canvas, "cairo_image_surface_get_data", pixels) &&
               find(canvas, "cairo_image_surface_get_stride", row_bytes);
    }
};

// The words go out first, because `_exit` ends the process without running destructors or exit
// handlers.
[[noreturn]] void end_with(int status, std::string_view words) {
    (void)write_all(STDOUT_FILENO, words);
    ::_exit(status);
}

// `error` may be null, as it is when the input couldn't be read; the words are empty then.
[[noreturn]] void end_broken(const LibraryError* error) {
    end_with(kBroken, error && error->message ? error->message : "");
}

// Its own proportions, as far as it has some.
double height_of_width(const Library& library, Handle* svg, double otherwise) {
    // A size in pixels comes first: 200 by 100 gives 0.5. Without one the view box decides, and
    // without that `otherwise`, the shape of the room. Sides of zero are turned down, so that they
    // never become a divisor.
    double width = 0, height = 0;
    if (library.size_in_pixels(svg, &width, &height) && width > 0 && height > 0) return height / width;
    int has_width = 0, has_height = 0, has_view = 0;
    Length unused{};
    Rectangle view{};
    library.sizes(svg, &has_width, &unused, &has_height, &unused, &has_view, &view);
    return has_view && view.width > 0 && view.height > 0 ? view.height / view.width : otherwise;
}

}  // namespace

void run_draw_svg(const char* most_width, const char* most_height) {
#ifndef ZELK_CHECKED  // sanitizers need more than there is
    // Two GiB of address space. Set before the input is read and the libraries are loaded, so that
    // both count towards it.
    const rlimit memory{1U << 31, 1U << 31};
    (void)::setrlimit(RLIMIT_AS, &memory);
#endif
    // What is no number becomes 0 and is then lifted to 1, which keeps the divisor `room_x` above
    // zero.
    const double room_x = std::clamp(read_number<int>(most_width).value_or(0), 1, kLongestSide);
    const double room_y = std::clamp(read_number<int>(most_height).value_or(0), 1, kLongestSide);
    const auto text = read_all(STDIN_FILENO, kMostSvgBytes);
    Library library{};
    if (!library.load()) end_with(kUnsupported, {});
    LibraryError* error = nullptr;
    // Nothing says where the text lies: so it can't bring in other files.
    Handle* const svg =
        text ? library.read(reinterpret_cast<const unsigned char*>(text->data()), text->size(), &error)
             : nullptr;
    if (!svg) end_broken(error);

    const double share = height_of_width(library, svg, room_y / room_x);
    // In a room of 300 by 200, a share of 0.5 gives min(400, 300) = 300 wide and 150 high; a share
    // of 2 gives min(100, 300) = 100 wide and 200 high. The lower bounds keep a very thin picture
    // at one pixel where rounding down would give none.
    const double wide = std::clamp(std::floor(std::min(room_y / share, room_x)), 1.0, double{kLongestSide});
    const int width = static_cast<int>(wide),
              height = static_cast<int>(std::clamp(std::floor(wide * share), 1.0, double{kLongestSide}));
    constexpr int kColoursAndOpacity = 0;
    Surface* const surface = library.new_surface(kColoursAndOpacity, width, height);
    const Rectangle whole{0, 0, static_cast<double>(width), static_cast<double>(height)};
    if (!library.render(svg, library.draw_on(surface), &whole, &error)) end_broken(error);
    // Cairo may hold drawing back until it is flushed, so the bytes are fetched only after this.
    library.flush(surface);
    const auto* const pixels = reinterpret_cast<const char*>(library.pixels(surface));
    if (!pixels) end_with(kBroken, {});
    (void)write_all(STDOUT_FILENO, std::to_string(width) + " " + std::to_string(height) + "\n");
    // Row by row, since a row in memory may be longer than its pixels: the caller gets width * 4
    // bytes for each, without padding.
    for (int y = 0; y < height; ++y)
        if (!write_all(STDOUT_FILENO, {pixels + static_cast<ptrdiff_t>(y) * library.row_bytes(surface),
                                       static_cast<size_t>(width) * 4}))
            break;
    ::_exit(0);
}

Result<SvgPicture> draw_svg(Command program, std::string_view svg, int most_width, int most_height,
                            const Cancel& cancel) {
    // Keeps only the program itself; arguments that came with it are dropped.
    program.argv.resize(1);
    for (std::string word :
         {std::string(kDrawSvgForm), std::to_string(most_width), std::to_string(most_height)})
        program.argv.push_back(std::move(word));
    program.in = program.out = Command::Stream::pipe;
    program.err = Command::Stream::null;
    RunLimits limits;
    limits.deadline = Deadline::in(kMostTime);
    // The largest picture and room for the line before it, which takes at most ten bytes: "3000
    // 3000" and the line's end.
    limits.out_bytes = static_cast<size_t>(kLongestSide) * kLongestSide * 4 + 64;
    limits.grace = 0ms;
    RunResult drawn = TRY(run(std::move(program), limits, cancel, svg));
    // Stops are asked about before the exit status: how a stopped child ended says nothing about
    // the picture.
    if (drawn.stop == RunResult::Stop::cancelled) return fail("Cancelled");
    if (drawn.stop == RunResult::Stop::timeout) return fail("SvgTooSlow");
    // The kind counts too, because `value` is the number of the signal where a signal ended the
    // child.
    if (drawn.end.kind == ChildEnd::Kind::exited && drawn.end.value == kUnsupported)
        return fail("SvgUnsupported");
    if (!drawn.end.ok()) return fail("SvgBroken", drawn.end.value == kBroken ? drawn.out : std::string());
    const size_t line = drawn.out.find('\n');
    const std::vector<std::string_view> sizes = split(std::string_view(drawn.out).substr(0, line), ' ');
    SvgPicture picture;
    // Must come before `line + 1` is used: for npos that is 0, and nothing would be cut off below.
    if (line == std::string::npos || sizes.size() != 2) return fail("SvgBroken");
    picture.width = read_number<int>(sizes[0]).value_or(0);
    picture.height = read_number<int>(sizes[1]).value_or(0);
    drawn.out.erase(0, line + 1);
    picture.pixels = std::move(drawn.out);
    return picture;
}

}  // namespace zelk
