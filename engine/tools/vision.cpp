/*
 * Checks a request to look at images, works out which files it would read, and passes it to the
 * vision function of the running context. Preparing and running are separate: read_look checks the
 * arguments, find_files fills both the action that policy judges and the request that is carried
 * out, and the closure made by prepare_look uses that request later. The files are looked up while
 * preparing, and the closure doesn't look them up again.
 */
#include "engine/tools/vision.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/paths.h"

namespace zelk::tools {
namespace {

// Bytes, counted after trimming for a path but before it for focus.
constexpr size_t kMostPath = 4096, kMostFocus = 4096;

// Once read_look succeeds, exactly one of image_ids and paths has entries.
struct Look {
    std::vector<uint64_t> image_ids;
    Texts paths;
    std::string focus;
};

// Failures are short names that refusal_of turns into sentences, so a new name here needs a hint
// there.
Result<Look> read_look(const std::string& arguments_json) {
    const auto document = json::Document::parse(arguments_json, {.max_depth = 64});
    if (!document) return fail("InvalidVisionJson");
    const json::Value arguments = document->root(), ids = arguments["image_ids"], paths = arguments["paths"];
    // Two fields, one of them focus, leave room for just one source. Sending focus, image_ids and
    // paths makes three and is refused; focus with some other field makes two, but then there is
    // no array.
    if (!arguments.is(json::Kind::object) || arguments.size() != 2 || !arguments["focus"].string() ||
        !(ids ? ids : paths).is(json::Kind::array))
        return fail("InvalidVisionRequest");
    Look look{.focus = std::string(arguments["focus"].text())};
    for (json::Value id : ids.items()) {
        // What can't be read as an integer becomes 0 and fails the same test as a negative number.
        // After it, the cast to unsigned can't change the value.
        const int64_t number = id.integer().value_or(0);
        if (number < 1) return fail("InvalidImageId");
        if (contains(look.image_ids, static_cast<uint64_t>(number))) return fail("DuplicateImageId");
        look.image_ids.push_back(static_cast<uint64_t>(number));
    }
    for (json::Value path : paths.items()) {
        const std::string_view text = trim(path.text());
        // A zero byte would end the C string given to lstat early, so another file than the one
        // named would be examined.
        if (text.empty() || text.size() > kMostPath || text.contains('\0')) return fail("InvalidImagePath");
        // This compares spelling only. Two spellings of one file are left to names_one_file_twice.
        if (contains(look.paths, text)) return fail("DuplicateImagePath");
        look.paths.emplace_back(text);
    }
    // An empty array passes the shape test above, so it is caught here.
    if (ids && look.image_ids.empty()) return fail("EmptyImageIds");
    if (paths && look.paths.empty()) return fail("EmptyPaths");
    if (trim(look.focus).empty()) return fail("EmptyFocus");
    if (look.focus.size() > kMostFocus) return fail("FocusTooLong");
    return look;
}

std::string refusal_of(std::string_view error) {
    constexpr std::pair<std::string_view, std::string_view> kHints[] = {
        {"InvalidVisionJson", "Send focus and exactly one of paths or image_ids, each a list."},
        {"InvalidVisionRequest", "Send focus and exactly one of paths or image_ids, each a list."},
        {"EmptyImageIds", "List at least one image."},
        {"EmptyPaths", "List at least one image."},
        {"InvalidImagePath", "Each path must be a non-empty file path."},
        {"DuplicateImageId", "List each image once."},
        {"DuplicateImagePath", "List each image once."},
        {"EmptyFocus", "Say what to look for in focus."},
        {"FocusTooLong", "Shorten focus."}};
    // InvalidImageId has no entry and gets the sentence about positive integers, as would any name
    // that isn't listed.
    const auto* hint =
        std::ranges::find(kHints, error, &std::pair<std::string_view, std::string_view>::first);
    return "vision arguments are invalid: " + std::string(error) + ". " +
           std::string(hint == std::end(kHints) ? "Image ids are positive integers." : hint->second);
}

// What is judged is what is looked at: the file behind each name, as it is now. One that isn't there is told
// of when the call runs; whether it is there is not for everyone to know.
policy::Action find_files(const ToolCall& call, const std::string& workspace, const Texts& paths,
                          VisionRequest& request) {
    policy::Action action{.call_id = call.id,
                          .tool = call.name,
                          .arguments_json = call.arguments_json,
                          .kind = "read",
                          .read_only = true};
    for (const std::string& given : paths) {
        // A path that can't be resolved doesn't stop the call. It falls back to normal_path, so
        // there is still a path to judge.
        const auto found = resolve_path(workspace, given, {.reach = Reach::by_name, .may_be_missing = true});
        VisionRequest::File file{.path = found.value_or(normal_path(workspace, given))};
        struct stat status;
        // lstat doesn't follow a link in the last part of the path. If it fails, the identity
        // keeps its default value.
        if (found && ::lstat(file.path.c_str(), &status) == 0) file.identity = identity_of(status);
        // Takes both the spelling that was given and the path that was found.
        for (std::string& target : rule_targets(workspace, given, file.path))
            action.targets.push_back(std::move(target));
        request.files.push_back(std::move(file));
    }
    return action;
}

// Compares each pair once. Identity catches what paths can't, such as two hard links to one file.
// The inode test leaves out files without an identity, or two missing files would look the same.
bool names_one_file_twice(const std::vector<VisionRequest::File>& files) {
    for (size_t i = 0; i < files.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            if (files[i].path == files[j].path ||
                (files[i].identity.inode && files[i].identity == files[j].identity))
                return true;
    return false;
}

Result<Prepared> prepare_look(const ToolCall& call, const ToolContext& context) {
    auto look = read_look(call.arguments_json);
    if (!look) return refusal_of(look.error().name);
    // Ids and focus are moved out, but the paths stay in look because the next step reads them.
    VisionRequest request{
        .image_ids = std::move(look->image_ids), .files = {}, .focus = std::move(look->focus)};
    // find_files also fills request.files, so this has to be done before request is moved into the
    // closure.
    policy::Action action = look->paths.empty()
                                ? policy::describe_plain(call, true)
                                : find_files(call, context.workspace_root, look->paths, request);
    return make_run(std::move(action),
                    [request = std::move(request)](const ToolContext& now) -> Result<ToolOutput> {
                        // Asked of the context at the time of the run, not of the one the call was
                        // prepared with.
                        if (!now.vision) return failure("Vision is unavailable in this runtime.");
                        if (names_one_file_twice(request.files))
                            return failure(
                                "Vision paths must reference different files; two paths resolve to the "
                                "same file.");
                        return now.vision(request);
                    });
}

}  // namespace

// In the schema, two properties at least and at most, with focus required, express the rule of one
// source. read_look checks it again.
Tool vision_tool() {
    return {
        .definition =
            {.name = std::string(kVision),
             .description =
                 "Look at images and return what is visible. Pass exactly one source, image_ids for "
                 "images the user attached or paths for image files the user named, plus focus.",
             .parameters =
                 R"({"type":"object","properties":{"image_ids":{"type":"array","items":{"type":"integer"},)"
                 R"("minItems":1},"paths":{"type":"array","items":{"type":"string"},"minItems":1,)"
                 R"("description":"Relative to the workspace, or ~/..."},"focus":{"type":"string",)"
                 R"("description":"What to look for."}},"additionalProperties":false,"minProperties":2,"maxProperties":2,)"
                 R"("required":["focus"]})"},
        .verb_now = "Inspecting",
        .verb_done = "Inspected",
        .noun = "images",
        .prepare = prepare_look};
}

}  // namespace zelk::tools
