/*
 * Reads the JSON arguments of a shell call into a Request, or else returns a text that says what
 * is wrong. read_request first takes out the place to run in, if the caller may choose one, and
 * then tries read_strictly, which puts other tools' shapes into ours, drops fields that say
 * nothing, and checks types and limits. When that gives no request, Repair starts again from the
 * arguments without those rewrites, collects the problems and builds a corrected call. It offers
 * that call only if nothing that was sent got lost on the way. Both ways share the same helpers
 * for fields, types and limits, so a new field or rule belongs there.
 */
#include "engine/tools/shell/arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>
#include <vector>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/tools/shell/invocation.h"

namespace zelk::tools::shell {
namespace {

using json::Editor;
using json::Kind;
using json::Value;
using Action = Request::Action;

// The messages in limit_message spell out these numbers, so they must change together.
constexpr size_t kMaxCommand = 65'536, kMaxChars = 65'536;
// In milliseconds, so five minutes. A longer wait is shortened to this and not refused.
constexpr uint32_t kLongestWait = 300'000;
// The first two bound only what Repair will work on: a longer call that reads well is still
// accepted. The depth bounds JSON that was sent within a string.
constexpr size_t kMaxRepaired = 16'384, kMaxMembers = 32, kMaxDepth = 64;
constexpr std::string_view kWhite = " \t\n\v\f\r";
constexpr auto kActions =
    enum_words<Action>({{Action::run, "run"}, {Action::interact, "interact"}, {Action::stop, "stop"}});
// The order here is the order of the fields in a suggested retry. `action` is missing on purpose:
// it is handled by itself wherever this list is used.
constexpr std::string_view kFields[] = {"command",    "cwd",           "profile",    "shell",
                                        "tty",        "yield_time_ms", "timeout_ms", "reload",
                                        "session_id", "chars",         "force"};

// For run this lists what is not accepted, so it is true for unknown names as well. field_problems
// therefore looks in kFields first, and a new field is accepted for run unless it is named here.
bool accepts(Action action, std::string_view field) {
    switch (action) {
        case Action::run: return field != "session_id" && field != "chars" && field != "force";
        case Action::interact: return field == "session_id" || field == "chars" || field == "yield_time_ms";
        case Action::stop: return field == "session_id" || field == "force";
    }
    return false;
}

std::string_view needed_field(Action action) { return action == Action::run ? "command" : "session_id"; }

// Models fill in what they don't mean to send: null, also as a word.
bool is_null(Value value) {
    return value.is(Kind::null) ||
           (value.is(Kind::string) && lower_ascii(trim(value.text(), kWhite)) == "null");
}
// Only false and "" are empty. The number 0 is not, so a timeout of 0 is reported and not dropped.
bool is_empty(Value value) {
    return value.boolean() == false || (value.is(Kind::string) && value.text().empty());
}
// Blanks alone count as set; has_text is the stricter test.
bool is_set(Value value) { return value && !is_null(value) && !is_empty(value); }
bool has_text(Value value) { return !trim(value.text(), kWhite).empty(); }

std::optional<Request::Profile> profile_of(Value value) {
    // A number is compared as it was written: 1 means clean, but 1.0 is no profile.
    std::string_view name = value.is(Kind::number) ? value.raw() : value.text();
    if (name == "clean" || name == "1") return Request::Profile::clean;
    if (name == "user" || name == "0") return Request::Profile::user;
    return std::nullopt;
}

std::optional<Request::Shell> shell_of(Value value) {
    // Members other than these three are ignored here; callers that care must look for them.
    if (value["kind"].text() != "executable" || !value["path"].string()) return std::nullopt;
    Value clean = value["clean_start"];
    if (clean && !clean.is(Kind::boolean) && !clean.is(Kind::null)) return std::nullopt;
    return Request::Shell{std::string(value["path"].text()), clean.boolean().value_or(false)};
}

// A whole number, however it is written: 2000, 2e3, "2000", "2_000".
std::optional<uint64_t> whole_number(Value value, uint64_t most) {
    std::string text(value.is(Kind::number) ? value.raw() : value.text());
    if (text.starts_with('+')) text.erase(0, 1);
    // An underscore may only stand inside: "2_000" becomes 2000, while "_5" and "5_" are refused.
    if (text.empty() || text.front() == '_' || text.back() == '_') return std::nullopt;
    std::erase(text, '_');
    // Tried as an integer first, because a double can't hold every whole number above 2^53. "2e3"
    // fails here and is read below as 2000.0, which is whole and becomes 2000; 2.5 is refused. The
    // bound of 2^64 keeps the cast defined.
    auto number = read_number<uint64_t>(text);
    if (!number)
        if (const auto real = read_number<double>(text);
            real && *real == std::floor(*real) && *real >= 0 && *real < 0x1p64)
            number = static_cast<uint64_t>(*real);
    return number && *number <= most ? number : std::nullopt;
}

// One shape that another tool has, put into ours. Whether there was one.
bool rewrite_alias(Editor& arguments) {
    Value root = arguments.root();
    Value command = root["command"], action = root["action"];
    auto put = [&](std::string_view field, std::string_view text) {
        std::string json = json::quoted(text);
        return arguments.set({field}, json).value_or(false);
    };
    // A cwd that is set wins; another tool's name for it then stays in place and is later reported
    // as not accepted.
    if (!is_set(root["cwd"])) {
        for (std::string_view name : {"workdir", "working_directory", "working_dir", "workingDirectory",
                                      "cwd_path", "directory", "dir"}) {
            Value folder = root[name];
            if (!folder) continue;
            // A folder that is blank or no text is left as it is, so that it gets refused and the
            // command doesn't run somewhere else.
            if (is_set(folder) && !has_text(folder)) break;
            std::string path(folder.text());
            // An alias that is null or empty is only removed. That counts as a rewrite too, so the
            // next pass can find another alias.
            const bool wanted = is_set(folder);
            arguments.remove({name});
            if (wanted) put("cwd", path);
            return true;
        }
    }
    if (command.is(Kind::array) && command.size() > 0) {
        std::vector<std::string> words;
        for (Value word : command.items())
            if (word.is(Kind::string)) words.emplace_back(word.text());
        // Smaller when an item was no string; such a list is left alone and fails in decode.
        if (words.size() == command.size()) {
            static constexpr std::string_view kScriptFlags[] = {"-c",   "-lc",      "-ic",     "-lic",
                                                                "-ilc", "-Command", "-command"};
            // ["bash","-lc","ls | wc"] becomes "ls | wc": the script is already a line for a
            // shell. It must be exactly three words, since more would be arguments to the script.
            if (words.size() == 3 && is_shell_program(words[0]) && contains(kScriptFlags, words[1])) {
                if (!trim(words[2], kWhite).empty()) return put("command", words[2]);
            } else if (std::ranges::all_of(words, [](const std::string& word) {
                           // Words are joined only if no character in them means anything to a
                           // shell. ["echo","a b"] stays a list, because joined it would run with
                           // two arguments in place of one.
                           return !word.empty() && word.find_first_not_of(
                                                       "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnop"
                                                       "qrstuvwxyz-_./=:,+@%") == word.npos;
                       })) {
                return put("command", join(words, " "));
            }
        }
    }
    // From here on a missing action is taken to be run. A field that belongs to a session speaks
    // against that, so then nothing is guessed.
    const bool known = action.is(Kind::string) && kActions.find(action.text());
    if (known || is_set(root["session_id"]) || is_set(root["chars"]) || is_set(root["force"])) return false;
    std::string_view word = trim(action.text(), kWhite);
    const bool is_word = word.find_first_not_of(
                             "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_") == word.npos;
    // With a command at hand, an action such as "exec" can only be a wrong word for run.
    if (command.is(Kind::string) && has_text(command) && (!is_set(action) || is_word))
        return put("action", "run");
    // The command was sent as the action. "ls -la" holds a blank and so can't be a mistaken action
    // name; "ls" alone could be one and is left to be refused.
    if (!is_set(command) && !word.empty() && word.size() <= kMaxCommand && !is_word) {
        std::string line(action.text());
        return put("command", line) && put("action", "run");
    }
    return false;
}

// An unknown field that is null stays here; note_fields removes it later.
void drop_nulls(Editor& arguments) {
    for (std::string_view field : kFields)
        if (Value value = arguments.root()[field]; value && is_null(value)) arguments.remove({field});
}

// Takes out fields that the action doesn't accept, if they are false or "". For interact, "tty":
// false goes, but "tty": true stays and is reported.
void drop_what_means_nothing(Editor& arguments, Action action) {
    for (std::string_view field : kFields)
        if (!accepts(action, field) && is_empty(arguments.root()[field])) arguments.remove({field});
    // `shell` chooses a terminal's shell. One that names the shell that runs the command anyway says nothing.
    Value root = arguments.root(), shell = root["shell"];
    // Stops for a real terminal, where the choice of shell matters, and for a tty or profile of
    // the wrong type, so that decode still sees the shell beside it.
    if (action != Action::run || !shell.is(Kind::object) || root["tty"].boolean().value_or(false) ||
        (root["tty"] && !root["tty"].boolean()) || (root["profile"] && !root["profile"].string()))
        return;
    // A member that isn't understood might matter, so the field is kept and the call judged with
    // it.
    for (json::Member member : shell.members())
        if (member.key != "kind" && member.key != "path" && member.key != "clean_start") return;
    auto choice = shell_of(shell);
    // A clean start may be dropped only if the profile asks for the same; otherwise the command
    // would run with settings that the caller wanted to avoid.
    if (!choice || choice->path != login_shell() ||
        (choice->clean_start && root["profile"].text() != "clean"))
        return;
    trace("shell", "run without tty ignored shell field: it names the login shell path={}",
          json::quoted(choice->path));
    arguments.remove({"shell"});
}

struct FieldProblems {
    std::vector<std::string> unknown;  // sorted
    bool lacks_needed{}, has_both{};
};
// Looks only at which fields are present. Their types are left to decode and their sizes to
// limit_message.
FieldProblems field_problems(Value root, Action action) {
    FieldProblems found;
    for (json::Member member : root.members()) {
        bool known = member.key == "action" || (contains(kFields, member.key) && accepts(action, member.key));
        if (!known) found.unknown.emplace_back(member.key);
    }
    // The order of the messages then doesn't depend on the order in which the fields were sent.
    std::ranges::sort(found.unknown);
    found.lacks_needed = !root[needed_field(action)];
    found.has_both = root["profile"] && root["shell"];
    return found;
}

// The request, when every field has its type.
std::optional<Request> decode(Value root) {
    // Gives no reason when it fails; Repair finds the words for that.
    auto action = kActions.find(root["action"].text());
    if (!action) return std::nullopt;
    Request request{.action = *action};
    for (std::string_view field : {"command", "cwd", "session_id", "chars"})
        if (root[field] && !root[field].string()) return std::nullopt;
    for (std::string_view field : {"tty", "reload", "force"})
        if (root[field] && !root[field].is(Kind::boolean)) return std::nullopt;
    request.command = root["command"].text();
    request.session_id = root["session_id"].text();
    // cwd and chars stay unset when they are absent, so an empty text can be told from none.
    if (root["cwd"]) request.cwd = root["cwd"].text();
    if (root["chars"]) request.chars = root["chars"].text();
    request.tty = root["tty"].boolean().value_or(false);
    request.reload = root["reload"].boolean().value_or(false);
    request.force = root["force"].boolean().value_or(false);
    if (root["profile"] && !(request.profile = profile_of(root["profile"]))) return std::nullopt;
    if (root["shell"] && !(request.shell = shell_of(root["shell"]))) return std::nullopt;
    if (root["timeout_ms"] && !(request.timeout_ms = whole_number(root["timeout_ms"], UINT64_MAX)))
        return std::nullopt;
    // The default wait is 30 seconds for run and 5 for interact.
    request.yield_time_ms = *action == Action::run ? 30'000 : *action == Action::interact ? 5000 : 0;
    if (root["yield_time_ms"]) {
        // The bound makes the cast below exact. A wait of 600000 is then cut to 300000, while one
        // beyond 32 bits is refused.
        auto yield = whole_number(root["yield_time_ms"], UINT32_MAX);
        if (!yield) return std::nullopt;
        request.yield_time_ms = static_cast<uint32_t>(*yield);
        if (*action != Action::stop) request.yield_time_ms = std::min(request.yield_time_ms, kLongestWait);
    }
    return request;
}

// An empty answer means that the request is within its limits. Only the first problem found is
// returned.
std::string_view limit_message(const Request& request) {
    if (request.action == Action::interact)
        return request.chars && request.chars->size() > kMaxChars ? "chars exceed 65536 bytes." : "";
    if (request.action == Action::stop) return "";
    if (request.command.empty() || request.command.size() > kMaxCommand)
        return "command must contain 1-65536 bytes.";
    // A timeout that was not given compares unequal to 0 and passes.
    if (request.timeout_ms == 0u) return "timeout_ms must be at least 1; choose the intended deadline.";
    if (request.profile && request.shell) return "Choose either profile or shell.";
    if (request.shell && !request.tty)
        return "shell applies only with tty=true; remove shell for an ordinary command, or set tty=true for "
               "an interactive terminal.";
    return "";
}

// An object that was sent as text.
std::optional<std::string> object_in_text(Value value) {
    // The depth is checked on the text before it is parsed.
    if (!value.string() || json::deeper_than(value.text(), kMaxDepth)) return std::nullopt;
    auto inner = json::Document::parse(std::string(value.text()));
    if (!inner || !inner->root().is(Kind::object)) return std::nullopt;
    return std::string(value.text());
}

std::optional<Request> read_strictly(const std::string& text) {
    auto arguments = Editor::open(text);
    if (!arguments || !arguments->root().is(Kind::object)) return std::nullopt;
    // Must come before the action is looked up, since a rewrite may be what supplies it.
    for (int i = 0; i < 4 && rewrite_alias(*arguments); ++i) {}
    auto action = kActions.find(arguments->root()["action"].text());
    if (!action) return std::nullopt;
    // Nulls go first: a field that is null would otherwise count as present, and could pass for
    // the one that the action needs.
    drop_nulls(*arguments);
    drop_what_means_nothing(*arguments, *action);
    auto problems = field_problems(arguments->root(), *action);
    if (!problems.unknown.empty() || problems.lacks_needed || problems.has_both) return std::nullopt;
    // Done before decode, which accepts only an object for shell.
    if (auto shell = object_in_text(arguments->root()["shell"])) (void)arguments->set({"shell"}, *shell);
    auto request = decode(arguments->root());
    if (!request || !limit_message(*request).empty()) return std::nullopt;
    return request;
}

// Explains one call that could not be read. Problems only add up and lossless_ only ever turns
// false, so an object serves a single call of explain.
class Repair {
public:
    std::string explain(const std::string& text, bool session_is_saved) {
        if (text.size() > kMaxRepaired)
            return refuse(
                "Arguments are too large to suggest a repair; submit the intended action with only its "
                "required fields.");
        auto opened = Editor::open(text);
        if (!opened) return refuse("Shell arguments must be a JSON object.");
        // The bound on members also bounds the number of problems that the answer can list.
        if (!opened->root().is(Kind::object) || opened->root().size() > kMaxMembers)
            return refuse("Shell arguments must be one bounded object.");
        if (opened->root()["request"] && !unwrap(*opened)) return refusal();
        Editor& arguments = *opened;
        drop_nulls(arguments);
        auto action = find_action(arguments);
        if (!action) return refusal();
        drop_what_means_nothing(arguments, *action);
        note_fields(arguments, *action);

        // Writing the retry can itself add problems and clear lossless_, so both are judged only
        // afterwards.
        std::string retry = retry_arguments(arguments.root());
        auto again = json::Document::parse(retry);
        // The suggestion is decoded as a real call would be. One that would fail again is not
        // offered.
        auto request = again ? decode(again->root()) : std::nullopt;
        if (!request) return refusal();
        if (std::string_view message = limit_message(*request); !message.empty()) {
            lossless_ = false;
            // note_fields may have noted the clash of profile and shell in the same words already.
            if (!contains(problems_, message)) problems_.emplace_back(message);
        }
        if (!session_is_saved && (again->root()["tty"] || again->root()["shell"] || again->root()["chars"]))
            lose("Interactive Shell fields require a saved session.");
        // Keeps the list from being empty when the steps above found nothing to name.
        if (problems_.empty()) problems_.emplace_back("Submit one Shell action.");
        return refusal(lossless_ ? retry : "");
    }

private:
    void lose(std::string problem) {
        problems_.push_back(std::move(problem));
        lossless_ = false;
    }

    // Makes the object inside `request` the arguments and moves the fields beside it in. False
    // when there is no usable object, which ends the repair without a retry.
    bool unwrap(Editor& arguments) {
        problems_.emplace_back("Put the action fields at the top level; shell takes no request wrapper.");
        Value wrapped = arguments.root()["request"];
        std::optional<std::string> text;
        if (wrapped.is(Kind::object)) text = wrapped.raw();
        if (wrapped.is(Kind::string)) text = object_in_text(wrapped);
        if (!text) return false;
        auto inner = Editor::open(*text);
        if (!inner || inner->root().size() > kMaxMembers) return false;
        for (json::Member member : arguments.root().members()) {
            if (member.key == "request") continue;
            // When both levels have the field, the inner value stays. The outer one is lost, so no
            // retry may be offered.
            if (inner->root()[member.key])
                lossless_ = false;
            else
                (void)inner->set({member.key}, member.value.raw());
        }
        arguments = *std::move(inner);
        return true;
    }

    // Supplies run only when there is a command and no sign of a session. An action that is
    // present but wrong is never replaced, not even with a command beside it.
    std::optional<Action> find_action(Editor& arguments) {
        Value root = arguments.root();
        if (root["action"]) {
            auto action = kActions.find(root["action"].text());
            if (!action)
                problems_.emplace_back(
                    "action must be run, interact, or stop; put the shell command in command.");
            return action;
        }
        problems_.emplace_back("action is required.");
        if (!root["command"].string() || root["session_id"] || root["chars"] || root["force"])
            return std::nullopt;
        (void)arguments.set({"action"}, "\"run\"");
        return Action::run;
    }

    void note_fields(Editor& arguments, Action action) {
        auto found = field_problems(arguments.root(), action);
        std::string_view name = kActions[action];
        for (const std::string& field : found.unknown) {
            // The name comes from the caller and may be long, so the message shows at most 64
            // bytes of it.
            problems_.push_back(fmt::format("{} is not accepted for {}.", utf8_prefix(field, 64), name));
            // Removing a null loses nothing, so the retry may still be offered.
            if (!arguments.root()[field].is(Kind::null)) lossless_ = false;
            arguments.remove({field});
        }
        // A value for the missing field can't be made up, so this rules out a retry.
        if (found.lacks_needed) lose(fmt::format("{} is required for {}.", needed_field(action), name));
        if (found.has_both) lose("Choose either profile or shell.");
    }

    // The accepted fields in their order, as they should have been sent.
    std::string retry_arguments(Value root) {
        std::string text;
        json::Writer retry(text);
        retry.begin_object().member("action", root["action"].text());
        for (std::string_view field : kFields) {
            Value value = root[field];
            if (!value) continue;
            retry.key(field);
            if (field == "yield_time_ms" || field == "timeout_ms") {
                auto number = whole_number(value, field == "timeout_ms" ? UINT64_MAX : UINT32_MAX);
                // "2000" is reported as a problem, but its meaning is clear: the retry holds 2000
                // and stays lossless. A value that can't be read is copied as it is and rules the
                // retry out.
                if (!number || value.is(Kind::string)) {
                    problems_.push_back(fmt::format("{} must be an integer.", field));
                    if (!number) lossless_ = false;
                }
                number ? retry.value(*number) : retry.raw(json::compact(value));
            } else if (field == "shell" && shell_of(value)) {
                auto shell = shell_of(value);
                retry.begin_object().member("kind", "executable").member("path", shell->path);
                // Written only if it was sent, so the retry adds no choice of its own.
                if (value["clean_start"]) retry.member("clean_start", shell->clean_start);
                retry.end_object();
            } else {
                if (std::string_view wanted = missing_type(field, value); !wanted.empty())
                    lose(fmt::format("{} must be {}.", field, wanted));
                retry.raw(json::compact(value));
            }
        }
        retry.end_object();
        return text;
    }

    // What a field should have been, or nothing if its type is right. For shell this is reached
    // only after shell_of has failed, so it needs no test here.
    static std::string_view missing_type(std::string_view field, Value value) {
        if (field == "shell") return "an object matching its schema";
        if (field == "profile") return profile_of(value) ? "" : "an advertised value";
        if (field == "tty" || field == "reload" || field == "force")
            return value.is(Kind::boolean) ? "" : "a boolean";
        return value.is(Kind::string) ? "" : "a string";
    }

    std::string refuse(std::string problem) {
        problems_.push_back(std::move(problem));
        return refusal();
    }
    std::string refusal(std::string_view retry = {}) const {
        std::string text;
        json::Writer json(text);
        json.begin_object().key("error").begin_object();
        // `executed` tells the caller that nothing has run, so that sending the call again repeats
        // no effect.
        json.member("code", "invalid_shell_request").member("executed", false).key("problems").begin_array();
        for (const std::string& problem : problems_) json.value(problem);
        json.end_array();
        if (!retry.empty())
            json.member("instruction", "Call shell once using retry_with exactly.")
                .key("retry_with")
                .raw(retry);
        json.end_object().end_object();
        return text;
    }

    std::vector<std::string> problems_;
    bool lossless_ = true;
};

// Where the command is wished to run. The other fields are read without it.
struct PlaceWish {
    // Unset when the field held neither of the two words.
    std::optional<bool> away;
    bool misspelt = false;
};
// Nothing when there is no runner field at all. Otherwise the field is removed whatever it held,
// since the other steps would report it as unknown.
std::optional<PlaceWish> take_place(Editor& arguments) {
    const Value runner = arguments.root()["runner"];
    if (!runner) return std::nullopt;
    PlaceWish wish;
    if (runner.text() == "local" || runner.text() == "remote")
        wish.away = runner.text() == "remote";
    else
        wish.misspelt = arguments.root()["action"].text() == "run" && !runner.is(Kind::null);
    arguments.remove({"runner"});
    return wish;
}

}  // namespace

// Gives the arguments with the command under `command`, for calls that sent it as a list or as the
// action. Nothing when it is there already, when the call can't be read, or when it has no
// command. The text returned has no runner.
std::optional<std::string> with_command_in_place(const std::string& arguments_json) {
    auto arguments = Editor::open(arguments_json);
    if (arguments) (void)take_place(*arguments);
    if (!arguments || has_text(arguments->root()["command"]) ||
        !read_strictly(std::string(arguments->text())))
        return std::nullopt;
    // read_strictly made these rewrites in its own copy and returned only the request, so they are
    // repeated here to get the text.
    for (int i = 0; i < 4 && rewrite_alias(*arguments); ++i) {}
    if (!has_text(arguments->root()["command"])) return std::nullopt;
    return std::string(arguments->text());
}

std::variant<Request, std::string> read_request(const std::string& arguments_json, bool session_is_saved,
                                                bool may_choose_place) {
    // Without the choice, fail stands in for the arguments and skips this part. A runner field
    // then stays in and is refused like any unknown one.
    if (auto arguments = may_choose_place ? Editor::open(arguments_json) : fail("NotAsked")) {
        if (const auto wish = take_place(*arguments)) {
            if (wish->misspelt) return "runner must be \"local\" or \"remote\"";
            // Reads the rest without runner; the answer is either a request, which gets the place,
            // or a refusal.
            auto read = read_request(std::string(arguments->text()), session_is_saved);
            if (auto* request = std::get_if<Request>(&read)) {
                request->away = wish->away;
                return read;
            }
            auto refusal = Editor::open(std::get<std::string>(read));
            // The retry was built without runner. It is put back so that a caller who follows the
            // suggestion exactly still runs in the place first chosen.
            if (refusal && wish->away && refusal->root()["error"]["retry_with"]) {
                (void)refusal->set({"error", "retry_with", "runner"},
                                   *wish->away ? "\"remote\"" : "\"local\"");
                return std::string(refusal->text());
            }
            return read;
        }
    }
    // Repair is asked only after this fails, as it never returns a request.
    if (auto request = read_strictly(arguments_json)) return *std::move(request);
    return Repair().explain(arguments_json, session_is_saved);
}

}  // namespace zelk::tools::shell
