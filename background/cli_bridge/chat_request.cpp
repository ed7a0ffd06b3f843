/*
 * Turns the JSON body of a chat completion request into one run of an agent program, or into a
 * refusal with a code and a message. read_chat_request() goes step by step: it picks program and
 * model, finds the program, flattens the conversation into a prompt, settles the folder, and then
 * reads the options. The first step that fails ends it, and its failure goes back to the caller.
 * The model and the effort are checked so that neither can begin with a dash, which a command line
 * would take for an option.
 */
#include "background/cli_bridge/chat_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

using json::Kind, json::Value;
using Refused = std::unexpected<CliFailure>;

constexpr std::string_view kInvalid = "invalid_request_error";

// Gives only the unexpected half, so that functions with different results can return it as it is.
Refused refuse(std::string_view code, std::string message) {
    return std::unexpected(CliFailure{std::move(message), code});
}

constexpr std::string_view kNote =
    "[Note from Zelk]\nYou are answering inside the Zelk app, which shows your reply to the user. Work in "
    "the current folder with your own tools. Tools that the conversation below mentions and you don't have "
    "belong to Zelk.";

// The engine's words to its own model; such a program has its own.
constexpr std::string_view kEngineBlocks[] = {
    "# Identity and context",
    "Skills, MCP servers, and tools you can use through the toolbox tool",
    "Agent profiles for the subagent tool",
    "Use the web search tool",
    "Runtime context: permission mode",
    "[Execution]",
    "<zelk-turn-context>"};

bool is_system(Value message) { return is_one_of(message["role"].text(), {"system", "developer"}); }
// A message without a role counts as the user's. One with an unknown role doesn't, so it can't
// become the current one, though add_message() still labels it as the user's, earlier.
bool is_user(Value message) { return !message["role"].string() || message["role"].text() == "user"; }

struct Wanted {
    CliKind cli{};
    std::string model;
};
// The route wins over the model's name. With the family F, "F/m" picks that program and becomes
// "m"; when the route is another program, the name stays "F/m" as a whole, because the prefix
// isn't that program's own.
std::expected<Wanted, CliFailure> choose_program(const CliKind* route, std::string_view model) {
    const CliKind* named = nullptr;
    static constexpr CliKind kKinds[] = {CliKind::antigravity, CliKind::claude_code};
    for (const CliKind& kind : kKinds) {
        const std::string_view family = names_of(kind).family;
        if (!named && model.starts_with(family) && model.substr(family.size()).starts_with('/'))
            named = &kind;
    }
    if (!route && !named)
        return refuse("model_not_found", fmt::format("No CLI goes with the model {}.", model));
    Wanted wanted{route ? *route : *named, std::string(model)};
    const CliNames& names = names_of(wanted.cli);
    if (named && *named == wanted.cli) wanted.model.erase(0, names.family.size() + 1);
    bool controls = false;
    // Goes by whole characters, not bytes: "À" is C3 80 in UTF-8, and its second byte alone would
    // look like the control character 128, while the character itself is 192 and passes.
    for (size_t at = 0; at < wanted.model.size();) {
        const Utf8Step step = utf8_step(wanted.model, at);
        controls |= step.character < 32 || (step.character >= 127 && step.character < 160);
        at += step.size;
    }
    if (wanted.model.empty() || wanted.model.starts_with('-') || controls)
        return refuse("model_not_found", fmt::format("Pick a {} model first.", names.label));
    return wanted;
}

// The conversation as one text, with its images between the pieces.
class Prompt {
public:
    explicit Prompt(Value messages) : messages_(messages), text_(kNote) {}

    // Three passes: the instructions come first wherever they stood, then the last message of the
    // user is found, then the rest follows in order. For system, user, assistant, user the current
    // one is at 3. The index counts system messages in both loops, or the two would drift apart.
    // Without a user message it stays SIZE_MAX, which matches none.
    std::expected<std::vector<PromptPart>, CliFailure> write() {
        if (messages_.is(Kind::array)) {
            for (const Value message : messages_.items())
                if (is_system(message)) add_instructions(content_text(message["content"]));
            size_t at = 0, current = SIZE_MAX;
            for (const Value message : messages_.items()) {
                if (!is_system(message) && is_user(message)) current = at;
                ++at;
            }
            at = 0;
            for (const Value message : messages_.items()) {
                const bool now = at++ == current;
                if (is_system(message)) continue;
                if (auto added = add_message(message, now); !added)
                    return std::unexpected(std::move(added).error());
            }
        }
        // The text begins with kNote and so is never empty by itself; this flag tells whether the
        // conversation added text or an image. Instructions and tool calls alone don't count.
        if (!said_something_) return refuse(kInvalid, "There is no message to send.");
        close_text();
        return std::move(parts_);
    }

private:
    void add_instructions(const std::string& text) {
        const bool for_engine = std::ranges::any_of(
            kEngineBlocks, [&](std::string_view start) { return text.starts_with(start); });
        if (!text.empty() && !for_engine) text_ += "\n\n[Instructions]\n" + text;
    }

    // Moves the text gathered so far into a part of its own. Blank text makes no part, so two
    // images in a row have nothing between them. The clear() is needed because a string that was
    // moved from may hold anything.
    void close_text() {
        if (!trim(text_).empty()) parts_.push_back({std::move(text_), {}});
        text_.clear();
    }

    // Writes the message's text, then its tool calls, then its images, so an image comes after all
    // the text of its message, wherever it stood among it. Results and arguments of tools are cut
    // to their limits, while words of the user and the assistant stay whole.
    std::expected<void, CliFailure> add_message(Value message, bool current) {
        constexpr size_t kResultCharacters = 6000, kArgumentCharacters = 1500;
        const std::string_view role = message["role"].text();
        const bool is_result = is_one_of(role, {"tool", "function"});
        const std::string_view label = role == "assistant" ? "[You, earlier]"
                                       : is_result         ? "[Result of a Zelk tool, earlier]"
                                       : current           ? "[The user, now]"
                                                           : "[The user, earlier]";
        if (std::string text = content_text(message["content"]); !text.empty()) {
            if (is_result) text = truncate_chars(text, kResultCharacters);
            text_ += fmt::format("\n\n{}\n{}", label, text);
            said_something_ = true;
        }
        if (message["tool_calls"].is(Kind::array))
            for (const Value call : message["tool_calls"].items())
                text_ +=
                    fmt::format("\n\n[You used a Zelk tool, earlier]\n{} {}",
                                call["function"]["name"].string().value_or("a tool"),
                                truncate_chars(call["function"]["arguments"].text(), kArgumentCharacters));
        if (message["content"].is(Kind::array))
            for (const Value part : message["content"].items())
                if (auto added = add_image(part["image_url"]); !added) return added;
        return {};
    }

    // Takes the address from an object's url or from a plain string; a part without either is no
    // image and passes. "data:image/png;base64,iVBO" loses "data:", the mark is then found at 9,
    // which gives the type "image/png" and the data "iVBO" from 17 on. The data isn't decoded
    // here. An address of another kind is only mentioned in the text.
    std::expected<void, CliFailure> add_image(Value image) {
        constexpr std::string_view kData = "data:", kBase64 = ";base64,";
        const auto address = image["url"].string() ? image["url"].string() : image.string();
        if (!address) return {};
        said_something_ = true;
        if (!address->starts_with(kData)) {
            text_ += fmt::format("\n\n[Image at {}]", *address);
            return {};
        }
        const std::string_view data = address->substr(kData.size());
        const size_t at = data.find(kBase64);
        if (at == data.npos) return refuse(kInvalid, "One of the images couldn't be read.");
        const std::string_view type = data.substr(0, at);
        if (!is_one_of(type, {"image/png", "image/jpeg", "image/gif", "image/webp"}))
            return refuse(kInvalid, fmt::format("{} images can't be sent here. Use PNG, JPEG, GIF, or WebP.",
                                                truncate_chars(type, 80)));
        // What was written before the image has to become a part first, or it would land behind
        // it.
        close_text();
        parts_.push_back({std::string(data.substr(at + kBase64.size())), std::string(type)});
        return {};
    }

    const Value messages_;
    std::string text_;
    std::vector<PromptPart> parts_;
    bool said_something_ = false;
};

// Who names no folder works in an empty one of ours.
std::expected<std::string, CliFailure> working_folder(const std::string& told) {
    if (!told.empty()) {
        // A relative path would depend on the folder this process happens to run in, so it is
        // refused like a missing one.
        if (told.starts_with('/') && is_folder(told)) return told;
        return refuse(
            kInvalid,
            fmt::format("The project folder {} can't be opened. Check that it still exists.", told));
    }
    const std::string own = state_path("cache/cli-bridge");
    if (auto made = Folder::open(own, Folder::Mode::any, true); !made)
        return refuse(kInvalid, error_reason(made.error().name));
    return own;
}

// Gives one of the five levels or nothing, so no other word of the request gets through. " high "
// becomes "high", "minimal" becomes "low", and "HIGH" gives nothing, since case counts.
std::optional<std::string> normalize_effort(const Wanted& wanted, std::string_view asked) {
    constexpr std::string_view kLevels[] = {"low", "medium", "high", "xhigh", "max"};
    if (wanted.cli == CliKind::antigravity)
        for (std::string_view level : kLevels)
            if (wanted.model.ends_with("-" + std::string(level))) return {};  // the name fixes it
    asked = trim(asked);
    if (is_one_of(asked, {"none", "minimal"})) return "low";
    if (std::ranges::find(kLevels, asked) == std::end(kLevels)) return {};
    return std::string(asked);
}

// Claude Code's own file, as it is now.
json::Document read_claude_config() {
    // A file that is missing, too large or not JSON gives an empty document, in which no folder is
    // trusted.
    const std::string_view own = environment_variable("CLAUDE_CONFIG_DIR");
    const std::string folder = own.empty() ? home_folder() : std::string(own);
    constexpr size_t kMostBytes = 64 << 20;
    auto text = read_file((folder.empty() ? "" : folder + "/") + ".claude.json", kMostBytes);
    auto config = text ? json::Document::parse(std::move(*text)) : json::Document();
    return config ? std::move(*config) : json::Document();
}

// As that program may have written it, on any system.
std::string normalize_trust_path(std::string_view path) {
    constexpr std::string_view kLongPath = R"(\\?\)";
    while (take_start(path, kLongPath)) {}
    std::string plain = to_valid_utf8(path);
    std::ranges::replace(plain, '\\', '/');
    while (plain.ends_with('/')) plain.pop_back();
    return plain;
}

}  // namespace

// Trust counts for the folder as told, for its real path, and for the nearest folder upwards that
// holds .git. For /home/a/app/src with the repository in /home/a/app, a yes to either of these two
// is enough, but one to /home/a isn't.
bool is_folder_trusted(const std::string& folder, Value config) {
    const std::string real = real_path(folder).value_or(folder);
    std::vector<std::string> keys = {normalize_trust_path(folder), normalize_trust_path(real)};
    for (std::string at = real; !at.empty(); at.resize(at.rfind('/'))) {
        if (is_there(at + "/.git")) {
            keys.push_back(normalize_trust_path(at));
            break;
        }
        // Without a slash rfind() gives npos, and resizing to that would throw.
        if (!at.contains('/')) break;
    }
    for (const json::Member& project : config["projects"].members())
        if (project.value["hasTrustDialogAccepted"].boolean().value_or(false) &&
            std::ranges::find(keys, normalize_trust_path(project.key)) != keys.end())
            return true;
    return false;
}

std::expected<CliBridgeRequest, CliFailure> read_chat_request(AgentPrograms& programs, const CliKind* route,
                                                              std::string body, const TurnPlace& place) {
    auto parsed = json::Document::parse(std::move(body));
    if (!parsed) return refuse(kInvalid, "The request isn't valid JSON.");
    const Value asked = parsed->root();

    CliBridgeRequest request;
    // Kept as the client wrote it, for the answer; request.model below may have lost the family's
    // prefix.
    request.asked_model = asked["model"].text();
    auto wanted = choose_program(route, request.asked_model);
    if (!wanted) return std::unexpected(std::move(wanted).error());
    const CliNames& names = names_of(wanted->cli);
    request.cli = wanted->cli;
    request.model = wanted->model;
    request.program = programs.resolve_cli_path(names.program);
    if (request.program.empty())
        return refuse("cli_not_installed", fmt::format("{} isn't installed on this computer. Install it from "
                                                       "Settings, Providers, then send again.",
                                                       names.label));
    auto prompt = Prompt(asked["messages"]).write();
    if (!prompt) return std::unexpected(std::move(prompt).error());
    request.prompt = std::move(*prompt);
    auto folder = working_folder(place.folder);
    if (!folder) return std::unexpected(std::move(folder).error());
    request.folder = std::move(*folder);
    request.permission_mode = place.permission_mode;
    // Each program needs just one of these two answers. The other field keeps its false.
    if (request.cli == CliKind::antigravity) {
        auto without_server = programs.probe_agy_help(request.program);
        if (!without_server) return std::unexpected(std::move(without_server).error());
        request.no_server = *without_server;
    } else {
        const json::Document config = read_claude_config();
        request.trusted = is_folder_trusted(request.folder, config.root());
    }
    // The first field that holds a string decides. If its word is unknown, the second isn't tried
    // and the effort stays absent.
    if (auto effort = asked["reasoning_effort"].string() ? asked["reasoning_effort"].string()
                                                         : asked["reasoning"]["effort"].string())
        request.effort = normalize_effort(*wanted, *effort);
    // A missing list and an empty one mean the same.
    request.no_tools = !asked["tools"].is(Kind::array) || asked["tools"].size() == 0;
    request.stream = asked["stream"].boolean().value_or(false);
    request.include_usage = asked["stream_options"]["include_usage"].boolean().value_or(false);
    return request;
}

}  // namespace zelk::background
