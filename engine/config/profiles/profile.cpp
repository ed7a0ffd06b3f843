/*
 * Turns a profile folder on disk into an AgentProfile, and tells what a finished profile means for
 * name lists and the system prompt. read_profile checks the name, fetches profile.json and, if
 * asked, prompt.md through read_inside, and then lets ProfileReader fill the profile from the
 * parsed object. A missing profile.json is an empty result; other failures become InvalidProfile.
 * The source decides whether permission_mode counts, and confined_to decides which files may be
 * reached.
 */
#include "engine/config/profiles/profile.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/connection_checks.h"
#include "engine/config/mods/contents.h"
#include "engine/config/words.h"

namespace zelk::config {
namespace {

// why_unreadable shifts these back by 10 to tell them in KiB (64 << 10 is 65536, told as 64), so a
// limit that isn't a multiple of 1024 would be told rounded down.
constexpr size_t kMostSettingBytes = 64 << 10, kMostPromptBytes = 256 << 10;

std::unexpected<Error> invalid(std::string text) { return fail("InvalidProfile", std::move(text)); }

// Links are resolved before the comparison, so a link that lies in the folder is judged by where
// it leads. The folder is resolved too, or one that is itself reached by a link would never match.
// An empty confined_to skips the comparison.
Result<std::string> read_inside(const std::string& path, size_t max_bytes, const std::string& confined_to) {
    const std::string real = TRY(real_path(path));
    if (!confined_to.empty()) {
        const std::string root = TRY(real_path(confined_to));
        if (!is_inside(real, root)) return fail("OutsideRepository");
    }
    // O_NONBLOCK keeps the open from waiting for a writer when the path is a FIFO. The kind is
    // then asked of the open descriptor, so what is checked is what gets read.
    const Fd file = TRY(open_resolved(real, O_RDONLY | O_NONBLOCK));
    struct stat status;
    if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
    if (S_ISDIR(status.st_mode)) return fail("IsDir");
    if (!S_ISREG(status.st_mode)) return fail("NotRegularFile");
    return read_all(file.get(), max_bytes);
}

// Only the wording for a link that leads out depends on the source. An error without a sentence of
// its own is told by its name in brackets.
std::string why_unreadable(const Error& error, size_t max_bytes, ProfileSource source) {
    if (is_one_of(error.name, {"PermissionDenied", "AccessDenied"})) return "zelk isn't allowed to read it";
    if (error == "IsDir") return "it is a folder, not a file";
    if (error == "StreamTooLong")
        return fmt::format("it is larger than the {} KiB a profile file may hold", max_bytes >> 10);
    if (error == "NotRegularFile") return "it isn't a regular file";
    if (error == "OutsideRepository")
        return source == ProfileSource::mod
                   ? "it links outside the mod, and a mod's profile may read only its own files"
                   : "it links outside the repository, and a repository's profile may read only its own "
                     "files";
    return fmt::format("the file couldn't be read ({})", error.name);
}

// Takes the members in the order in which they stand: the first mistake is told.
class ProfileReader {
public:
    ProfileReader(AgentProfile& out) : out_(out) {}

    // The description is looked for after the loop because members may stand in any order. So a
    // wrong effort is told before a missing description.
    Result<void> read(const json::Value& root) {
        for (auto [key, value] : root.members()) TRY(member(key, value));
        if (out_.description.empty())
            return invalid(fmt::format("profile '{}' needs a description", out_.name));
        return {};
    }

private:
    std::unexpected<Error> wrong(std::string_view what) const {
        return invalid(fmt::format("profile '{}': {}", out_.name, what));
    }
    // A value that isn't a string ends here as well: permission_mode 7 is told as "must be a
    // non-empty string".
    Result<std::string> text(std::string_view key, const json::Value& value) const {
        if (value.text().empty()) return wrong(fmt::format("{} must be a non-empty string", key));
        return std::string(value.text());
    }
    // One bad entry spoils the whole list. An empty array is good and stays an empty list, which
    // is_listed takes as "nothing", while an absent key means "everything".
    Result<Texts> names(std::string_view key, const json::Value& value) const {
        Texts all;
        bool good = value.is(json::Kind::array);
        for (json::Value item : value.items()) {
            good = good && !item.text().empty() && item.text().size() <= 256;
            all.emplace_back(item.text());
        }
        if (!good) return wrong(fmt::format("{} must be a list of names", key));
        return all;
    }

    Result<void> member(std::string_view key, const json::Value& value) {
        if (key == "description") {
            out_.description = TRY(text(key, value));
        } else if (key == "model") {
            out_.model = TRY(text(key, value));
            if (!check_model_id(out_.model))
                return wrong(
                    "model must be 1 to 1024 bytes of valid text with no control character and no space "
                    "at either end");
        } else if (key == "effort") {
            const std::string word = TRY(text(key, value));
            // An empty optional from the parser means an unknown word, so the member itself serves
            // as the check. A profile left half filled by a mistake is dropped by read_profile.
            out_.effort = parse_effort(word);
            if (!out_.effort) return wrong(fmt::format("unknown effort '{}'", printable(word)));
        } else if (key == "permission_mode") {
            // This comes before the value is looked at: in a mod or a project even a malformed
            // permission_mode is only noted as ignored, and the rest is still read.
            if (out_.source == ProfileSource::mod || out_.source == ProfileSource::project) {
                out_.ignored.push_back({std::string(key), out_.source == ProfileSource::mod
                                                              ? "mod_cannot_set_permissions"
                                                              : "project_cannot_set_permissions"});
                return {};
            }
            const std::string word = TRY(text(key, value));
            out_.permission_mode = parse_permission_mode(word);
            if (!out_.permission_mode)
                return wrong(fmt::format("unknown permission_mode '{}'", printable(word)));
        } else if (key == "tools") {
            out_.tools = TRY(names(key, value));
        } else if (key == "mcp_servers") {
            out_.mcp_servers = TRY(names(key, value));
        } else if (key == "prompt") {
            const std::string word = TRY(text(key, value));
            // Compared exactly, so "Append" is refused.
            if (!is_one_of(word, {"append", "replace"})) return wrong("prompt must be 'append' or 'replace'");
            out_.replaces_prompt = word == "replace";
        } else {
            // An unknown key doesn't spoil the profile; it is kept with a reason, and reading goes
            // on.
            out_.ignored.push_back({std::string(key), "unknown_key"});
        }
        return {};
    }

    // The caller's object, filled in place, so it must outlive the reader.
    AgentProfile& out_;
};

}  // namespace

Result<void> check_profile_name(std::string_view name) {
    if (mods::is_profile_name(name)) return {};
    return invalid(
        fmt::format("profile name '{}' must use lowercase letters, digits, '-', or '_'", printable(name)));
}

Result<std::optional<AgentProfile>> read_profile(const std::string& agents, const std::string& name,
                                                 ProfileSource source, const std::string& confined_to,
                                                 ProfileParts parts) {
    // The name becomes part of a path and goes into later messages without printable, so it has to
    // pass before either happens.
    TRY(check_profile_name(name));
    // Three outcomes: the text, nothing where the file or its folder is missing, or an error
    // already worded for people.
    auto read = [&](std::string_view file, size_t max_bytes) -> Result<std::optional<std::string>> {
        const std::string path = join_path(join_path(agents, name), file);
        auto text = read_inside(path, max_bytes, confined_to);
        if (text) return *std::move(text);
        if (text.error() == "FileNotFound" || text.error() == "NotDir") return std::nullopt;
        return invalid(fmt::format("profile '{}': cannot read {}: {}", name, printable(path),
                                   why_unreadable(text.error(), max_bytes, source)));
    };
    auto settings = TRY(read("profile.json", kMostSettingBytes));
    // profile.json alone decides whether the profile exists: a folder with just prompt.md is none.
    if (!settings) return std::nullopt;
    AgentProfile profile{.source = source, .name = name};
    // This is read before the JSON is parsed, so an unreadable prompt.md is told ahead of a
    // mistake in profile.json. With without_prompt the file isn't touched, and its faults go
    // unnoticed.
    if (parts == ProfileParts::all) {
        auto prompt = TRY(read("prompt.md", kMostPromptBytes));
        profile.prompt = std::move(prompt).value_or("");
    }
    // A repeated key makes the document invalid, so no member can silently replace an earlier one.
    const auto document = json::Document::parse(*std::move(settings), {.refuse_duplicates = true});
    if (!document) return invalid(fmt::format("profile '{}': profile.json is not valid JSON", name));
    if (!document->root().is(json::Kind::object))
        return invalid(fmt::format("profile '{}': profile.json must be a JSON object", name));
    TRY(ProfileReader(profile).read(document->root()));
    return profile;
}

bool is_listed(const std::optional<Texts>& list, std::string_view name) {
    if (!list) return true;
    bool listed = false;
    for (const std::string& entry : *list) {
        // An exclusion wins wherever it stands, so it returns at once, while a match is only
        // remembered: {"*", "!a"} and {"!a", "*"} both refuse "a". Exclusions alone allow nothing:
        // {"!b"} refuses "a" too. A lone "!" is compared as a plain name.
        if (entry.size() >= 2 && entry[0] == '!' && std::string_view(entry).substr(1) == name) return false;
        listed |= entry == "*" || entry == name;
    }
    return listed;
}

std::string prompt_in_profile(const AgentProfile& profile, std::string_view base) {
    const std::string_view own = trim(profile.prompt);
    // A prompt of nothing but white space counts as none, so the base stays even where the profile
    // asks to replace it.
    if (own.empty()) return std::string(base);
    if (profile.replaces_prompt) return std::string(own);
    return std::string(base) + "\n\n" + std::string(own);
}

std::string_view profile_source_word(ProfileSource source) {
    switch (source) {
        case ProfileSource::home: return "home";
        case ProfileSource::mod: return "mod";
        case ProfileSource::project: return "project";
        case ProfileSource::built_in: return "builtin";
    }
    // Reached only by a value outside the enum. Without a default case, compilers can warn when a
    // new source has no word.
    return {};
}

}  // namespace zelk::config
