/*
 * Turns a composer's draft into the JSON parts that are sent and the text that the transcript
 * shows, and turns stored text back into what was shown. prompt_content writes chips, hint, typed
 * text and attachments in that order through Parts, with pictures made to fit by read_image.
 * shown_prompt goes the other way by recognising the same wording at the start of lines. The two
 * directions therefore have to change together, and messages already stored keep the old words.
 */
#include "app/state/prompt_content.h"

#include <fmt/format.h>

#include <QBuffer>
#include <QImageReader>
#include <algorithm>

#include "background/engine/engine_files.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/image_type.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/net/json_rpc.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/tag_letters.h"

namespace zelk::app {
namespace {

constexpr size_t kMostFileBytes = 256 << 20;
// A JPEG or WebP above this is not turned into a PNG, which would mostly be far larger.
constexpr size_t kPhotographBytes = 1 << 20;
// The longer side of the first smaller copy, in pixels.
constexpr int kSmallerSide = 2000;
// As base64 this becomes 5,242,880 characters, the 5 MiB that the error text names.
constexpr size_t kMostImageBytes = 3932160;  // that the engine takes
// All of a message: as base64 they go to it in one frame, with a text beside them.
constexpr size_t kMostBytesTogether = rpc::kMaxFrameBytes / 4 * 3 - (512 << 10);

// The chip is what people see, the text is what the model gets for it.
struct Mode {
    std::string_view chip, text;
};
// chip_of compares a whole line with these texts, so each must stay a single line. A stored
// message with a different wording no longer turns back into its chip.
constexpr Mode kModes[] = {
    {"/plan",
     "Mode: /plan — First create a clear, concise step-by-step plan (and track it with todo/attention if "
     "helpful), then execute each step cleanly and verify."},
    {"/goal",
     "Mode: /goal — Work autonomously until the stated goal is completely achieved and verified. Diagnose "
     "and fix failures directly without unnecessary stops."},
    {"/sites",
     "Mode: /sites — Design, build, live-preview in the built-in Browser Preview, verify visually with "
     "zero console errors, and prepare the site for publishing."},
    {"/forge",
     "Mode: /forge — Full SDLC execution: architecture, implementation, tests, edge cases, and verified "
     "results."},
    {"/tide",
     "Mode: /tide — Use the native `tides` tool to create, inspect, schedule, or run the requested recurring "
     "Tide automation."},
    {"/attention",
     "Mode: /attention — Use the native `attention` tool to organize tasks, Markdown pages, or structured "
     "databases in My Attention."}};

// Also one line, because shown_prompt drops it by comparing the whole line.
constexpr std::string_view kTidesHint =
    "Use the native `tides` tool (actions: list, create, run, pause, resume, delete, set_access) to manage "
    "recurring Zelk Tides.";

// Looks for parts of words, in any case: "Recreate the tides page" counts, since it holds both
// "create" and "tide".
bool is_about_tides(std::string_view text) {
    const std::string words = lower_ascii(text);
    return words.contains("tide") && (words.contains("schedule") || words.contains("create") ||
                                      words.contains("set up") || words.contains("every"));
}

// How the lines begin that shown_prompt looks for. Only the one for servers is also used to write
// them; prompt_content spells out the others itself, so its wording has to keep these beginnings.
constexpr std::string_view kApplySkill = "Apply skill `", kUseServer = "Use the tools of the MCP server `",
                           kFile = "File: ", kAttachedFile = "Attached file: ",
                           kAttachedVideo = "Attached video: ";

struct ImageBytes {
    // A view that isn't owned here, so it has to point at lasting text, such as a literal.
    std::string_view type;
    std::string bytes;
};

// An empty result means that the picture could not be written; callers check for it before they
// look at the size.
std::string encode(const QImage& image, const char* format, int quality) {
    QByteArray bytes;
    QBuffer target(&bytes);
    return image.save(&target, format, quality) ? bytes.toStdString() : std::string();
}

// As a PNG. What would be more than `most` goes as it is, or as a smaller copy: photographs.
Result<ImageBytes> read_image(const std::string& path, size_t most) {
    std::string_view name = file_name(path);
    auto bytes = read_file(path, kMostFileBytes);
    if (!bytes)
        return fail("CantRead", fmt::format("Could not read {}: {}", name, error_reason(bytes.error().name)));
    // Judged by the bytes, so a JPEG that is named .png is still treated as a photograph.
    std::string_view type = image_type(*bytes);
    const bool is_photograph = type == "image/jpeg" || type == "image/webp";
    // Three ways for a photograph: up to 1 MiB it is tried as a PNG below, above that it goes
    // unchanged if it fits, and if it doesn't fit it is scaled down.
    if (is_photograph && bytes->size() > kPhotographBytes && bytes->size() <= most)
        return ImageBytes{type, *std::move(bytes)};
    // Doesn't copy: the array only points into bytes, which must stay alive and unchanged until
    // the picture is read.
    QByteArray raw = QByteArray::fromRawData(bytes->data(), static_cast<qsizetype>(bytes->size()));
    QBuffer source(&raw);
    QImageReader reader(&source);
    reader.setDecideFormatFromContent(true);
    // Applies the turn that a camera notes in the metadata, so that the new copy is upright by its
    // pixels alone.
    reader.setAutoTransform(true);
    const QImage image = reader.read();
    if (image.isNull())
        return fail("CantDecode",
                    fmt::format("Could not decode image {}: {}", name, reader.errorString().toStdString()));
    if (!is_photograph || bytes->size() <= kPhotographBytes) {
        std::string png = encode(image, "PNG", 70);  // little compression: people wait for it
        // A PNG that failed or is too big isn't an error yet; a JPEG is tried next.
        if (!png.empty() && png.size() <= most) return ImageBytes{"image/png", std::move(png)};
    }
    // Starts at the picture's own longer side if that is below 2000, so nothing is enlarged. Then
    // each round takes three quarters: 2000, 1500, 1125, 843. The division rounds down to 0 in the
    // end, so the loop stops even if nothing fits.
    for (int side = std::min(kSmallerSide, std::max(image.width(), image.height())); side > 0;
         side = side * 3 / 4) {
        const QImage smaller = image.scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        std::string jpeg = encode(smaller, "JPEG", 85);
        if (!jpeg.empty() && jpeg.size() <= most) return ImageBytes{"image/jpeg", std::move(jpeg)};
    }
    return fail("TooLarge", fmt::format("{} is too large to send as an image (5 MiB limit).", name));
}

// The chip that these words to the model stand for; empty: none.
std::string chip_of(std::string_view line) {
    // A mode needs the whole line to match, while skills and servers need only the beginning.
    if (auto mode = std::ranges::find(kModes, line, &Mode::text); mode != std::end(kModes))
        return std::string(mode->chip);
    for (std::string_view start : {kApplySkill, kUseServer})
        if (line.starts_with(start)) {
            line.remove_prefix(start.size());
            // The name ends at the next backtick: "Apply skill `review-it` (from" gives
            // "$review-it". Skills and servers look the same as chips.
            return "$" + std::string(line.substr(0, line.find('`')));
        }
    return {};
}

// Empty if the line isn't one that prompt_content writes for a video or a file. A video is shown
// with its path, a file only with its name.
std::string attachment_of(std::string_view path, std::string_view line) {
    if (line.starts_with(kAttachedVideo)) return fmt::format("![Video]({})", path);
    return line.starts_with(kAttachedFile) ? fmt::format("📎 {}", file_name(path)) : std::string();
}

// Collects the parts as one JSON array. The constructor opens it and take closes it and gives the
// text away, so take is called once, at the end.
class Parts {
public:
    Parts() { writer_.begin_array(); }
    void text(std::string_view words) {
        writer_.begin_object().member("type", "text").member("text", words).end_object();
    }
    void image(const ImageBytes& image) {
        writer_.begin_object().member("type", "image").member("mimeType", image.type);
        writer_.member("data", base64(image.bytes)).end_object();
    }
    // Sends the path and some words about the file, not what is in it.
    void file(std::string_view path, std::string_view words) {
        writer_.begin_object().member("type", "resource").key("resource").begin_object();
        writer_.member("uri", path).member("text", words).end_object().end_object();
    }
    std::string take() {
        writer_.end_array();
        return std::move(out_);
    }

private:
    // Stands before writer_, because members are built in this order and the writer is given this
    // string.
    std::string out_;
    json::Writer writer_{out_};
};

}  // namespace

bool is_mode_chip(std::string_view word) { return contains(kModes, word, &Mode::chip); }

MediaKind media_kind(std::string_view path) {
    // Only the name counts here. A text file called a.PNG is taken for an image, and read_image
    // then fails to decode it.
    const std::string ending = lower_ascii(file_ending(path));
    for (std::string_view image : {"png", "jpg", "jpeg", "gif", "bmp", "webp"})
        if (ending == image) return MediaKind::image;
    for (std::string_view video : {"webm", "mp4", "m4v", "mov", "mkv", "avi", "ogv"})
        if (ending == video) return MediaKind::video;
    return MediaKind::other;
}

Result<QueuedPrompt> prompt_content(std::string_view text, const DraftParts& draft) {
    Parts parts;
    // The names of the servers are only asked for when there is a chip to compare them with.
    const std::vector<std::string> servers =
        draft.chips.empty() ? std::vector<std::string>() : background::mcp_server_names();
    // A server is tested before a skill, so it wins where both have the same name. A chip that is
    // neither a mode nor starts with "$" sends nothing, but is still part of the shown text.
    for (const std::string& chip : draft.chips) {
        if (auto mode = std::ranges::find(kModes, chip, &Mode::chip); mode != std::end(kModes))
            parts.text(mode->text);
        else if (chip.starts_with('$') && contains(servers, chip.substr(1)))
            parts.text(fmt::format("{}{}` for this request.", kUseServer, chip.substr(1)));
        else if (chip.starts_with('$'))
            parts.text(fmt::format(
                "Apply skill `{0}` (from ~/.zelk/skills/{0}/SKILL.md if present) to this request.",
                chip.substr(1)));
    }
    if (is_about_tides(text)) parts.text(kTidesHint);
    if (!text.empty()) parts.text(text);

    // Counted before any is read, because the pictures share the room of one message evenly: with
    // 12 of them each may take a twelfth. The count is taken as at least 1, so that a draft
    // without images doesn't divide by zero.
    const auto images = std::ranges::count(draft.attached_paths, MediaKind::image, media_kind);
    const size_t most =
        std::min(kMostImageBytes, kMostBytesTogether / static_cast<size_t>(std::max<ptrdiff_t>(images, 1)));
    std::string shown = join(draft.chips, " ");
    if (!text.empty()) shown.append(shown.empty() ? "" : " ").append(text);
    for (const std::string& path : draft.attached_paths) {
        // For the words only: the path in the part stays as it is, so that the file can be found.
        // A line break in a name comes out escaped, which keeps the words on the one line that
        // shown_prompt expects.
        const std::string name = name_in_message(file_name(path));
        if (!shown.empty()) shown += '\n';
        switch (media_kind(path)) {
            case MediaKind::image:
                // One picture that can't go ends the whole prompt with its error; nothing is sent
                // without it.
                parts.image(TRY(read_image(path, most)));
                shown += fmt::format("![Image]({})", path);
                break;
            case MediaKind::video:
                parts.file(path,
                           fmt::format("Attached video: {} at {}. Inspect it as part of the request (for "
                                       "example extract frames with ffmpeg).",
                                       name, name_in_message(path)));
                shown += fmt::format("![Video]({})", path);
                break;
            case MediaKind::other:
                parts.file(
                    path,
                    fmt::format("Attached file: {}. Please inspect this file as part of the request.", name));
                shown += fmt::format("📎 {}", name);
        }
    }
    return QueuedPrompt{std::move(shown), parts.take(), std::string(text), draft.chips, draft.attached_paths};
}

// First reads the lines at the top that stand for chips, then keeps the rest as written, except
// for attachments. A /plan line, a line for the skill review-it and "go" become "/plan $review-it
// go".
std::string shown_prompt(std::string_view stored) {
    const std::vector<std::string_view> lines = split(stored, '\n');
    std::vector<std::string> chips;
    size_t at = 0;
    for (; at < lines.size(); ++at) {
        // Nobody chose this line as a chip, so it vanishes without one.
        if (lines[at] == kTidesHint) continue;
        std::string chip = chip_of(lines[at]);
        // The first ordinary line ends the chips. The same words further down belong to what
        // somebody wrote, and stay.
        if (chip.empty()) break;
        chips.push_back(std::move(chip));
    }
    std::string shown;
    for (; at < lines.size(); ++at) {
        std::string line(lines[at]);
        // An attachment takes two lines, the path and the words about it. Without the expected
        // words in the second, both stay as plain text.
        if (line.starts_with(kFile) && at + 1 < lines.size())
            if (std::string file = attachment_of(line.substr(kFile.size()), lines[at + 1]); !file.empty())
                line = std::move(file), ++at;
        shown.append(shown.empty() ? "" : "\n").append(line);
    }
    // Added as the last item, so that the join puts one space between chips and text, and none
    // when there is no text.
    if (!shown.empty()) chips.push_back(std::move(shown));
    return join(chips, " ");
}

}  // namespace zelk::app
