/*
 * Finds the command-line agents on this machine, asks `agy` for its models and flags, and
 * remembers the answers. Copies of AgentPrograms share one State, so a detached thread holds a
 * copy and may outlive the object that started it. The mutex is released while folders are
 * searched or a program runs; two callers may therefore do the same search, and the later result
 * stands. Paths and models are looked up again after kFreshMs, while what the help said is kept as
 * long as the State.
 */
#include "background/cli_bridge/agent_programs.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>

#include "base/error_words.h"
#include "base/files/file_kind.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/process/program_on_path.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

constexpr int64_t kFreshMs = 60'000;
constexpr int64_t kLongestAnswerMs = 20'000;  // to a question about itself

// A fixed list, built on first use; unlike `agy`, `claude` isn't asked for its models.
const std::vector<AgentModel>& claude_models() {
    static const std::vector<AgentModel> all = {
        {"opus", "Claude Opus (latest)"},           {"sonnet", "Claude Sonnet (latest)"},
        {"haiku", "Claude Haiku (latest)"},         {"claude-fable-5-2", "Claude Fable 5.2"},
        {"claude-opus-5-6", "Claude Opus 5.6"},     {"claude-opus-5-5", "Claude Opus 5.5"},
        {"claude-sonnet-5-6", "Claude Sonnet 5.6"}, {"claude-sonnet-5-5", "Claude Sonnet 5.5"},
        {"claude-haiku-5-5", "Claude Haiku 5.5"}};
    return all;
}

// Of a node version manager, the newest first.
std::vector<std::string> version_folders(const std::string& above) {
    // Stays empty when the folder is missing or can't be read.
    std::vector<std::string> found;
    if (auto folder = Folder::open(above))
        if (auto names = folder->names()) found = std::move(*names);
    // Compares numbers, not letters: v20.1.0 comes before v9.9.0, as 20 is more than 9.
    std::ranges::stable_sort(found, [](const std::string& a, const std::string& b) {
        return version_key_of_name(a) > version_key_of_name(b);
    });
    // Only after sorting, because the key is read from the last piece of a path, which is "bin"
    // from here on.
    for (std::string& name : found) name = above + "/" + name + "/bin";
    return found;
}

// A result doesn't yet mean success: list_agy_models also looks at how the program ended, while
// probe_agy_help reads its text either way.
Result<RunResult> ask_program(const std::string& program, std::string_view word) {
    Command command{.argv = {program, std::string(word)}};
    command.environment = agent_cli_environment(program);
    return run(std::move(command), {.deadline = Deadline::in_ms(kLongestAnswerMs)});
}

// A line is "id<TAB>name", or the id alone.
AgentModel read_model_line(std::string_view line) {
    line = trim(line);
    if (line.empty() || line.starts_with("Fetching")) return {};
    // Without a tab, find() gives npos and min() turns that into the line's length, so the whole
    // line is the id and also the name.
    const size_t tab = std::min(line.find('\t'), line.size());
    const std::string_view id = trim(line.substr(0, tab));
    // An id has no spaces, so a sentence among the output isn't taken for a model. The empty id
    // tells the caller to skip the line.
    if (id.contains(' ')) return {};
    return {std::string(id), std::string(tab < line.size() ? trim(line.substr(tab)) : id)};
}

// Every failure gives an empty list, which take_models doesn't let replace a list it already has.
std::vector<AgentModel> list_agy_models(const std::string& program) {
    std::vector<AgentModel> models;
    if (program.empty()) return models;
    const auto answer = ask_program(program, "models");
    if (!answer || !answer->end.ok()) return models;
    // Kept in a local because the lines below are views into it.
    const std::string text = to_valid_utf8(answer->out);
    for (std::string_view line : split(text, '\n'))
        if (AgentModel model = read_model_line(line); !model.id.empty()) models.push_back(std::move(model));
    return models;
}

}  // namespace

// "/x/v20.11.1" gives {20, 11, 1}, and a piece that isn't a number counts as 0. Keys compare piece
// by piece, and where one is the beginning of the other, the shorter is less.
std::vector<uint32_t> version_key_of_name(std::string_view path) {
    // Without a slash, npos + 1 wraps to 0 and the whole text is the name.
    std::string_view name = path.substr(path.rfind('/') + 1);
    while (name.starts_with('v')) name.remove_prefix(1);
    std::vector<uint32_t> key;
    for (std::string_view piece : split(name, '.')) {
        if (piece.starts_with('+')) piece.remove_prefix(1);
        key.push_back(read_number<uint32_t>(piece).value_or(0));
    }
    return key;
}

// PATH comes first, then the usual folders under home in the order listed, then the node versions.
// Empty when it is in none of them.
std::string find_agent_cli(std::string_view name) {
    constexpr std::string_view kUsualFolders[] = {".local/bin",
                                                  ".claude/local",
                                                  ".bun/bin",
                                                  ".antigravity/antigravity/bin",
                                                  ".antigravity/bin",
                                                  ".npm-global/bin",
                                                  ".opencode/bin",
                                                  ".muse/bin",
                                                  ".volta/bin",
                                                  ".asdf/shims",
                                                  ".local/share/mise/shims",
                                                  ".local/share/pnpm"};
    const auto in_folder = [&](std::string_view folder) {
        return std::string(folder) + "/" + std::string(name);
    };
    if (std::string found = program_on_path(name); !found.empty()) return found;
    const std::string home = home_folder();
    if (home.empty()) return {};
    for (std::string_view folder : kUsualFolders)
        if (std::string found = in_folder(home + "/" + std::string(folder)); is_program(found)) return found;
    // Each node version has its own programs, so this takes the newest version that has this one,
    // not simply the newest.
    for (const std::string& folder : version_folders(home + "/.nvm/versions/node"))
        if (std::string found = in_folder(folder); is_program(found)) return found;
    return {};
}

// The program's own folder leads PATH, so that a script installed beside its `node` finds that one
// before any other.
std::vector<std::string> agent_cli_environment(std::string_view program) {
    const size_t slash = program.rfind('/');
    std::string path = slash == program.npos ? "" : std::string(program.substr(0, slash));
    // A colon separates entries in PATH, so a folder with one in its name would be read as two
    // others.
    if (path.contains(':')) path.clear();
    for (std::string_view more : {environment_variable("PATH"), std::string_view("/opt/homebrew/bin"),
                                  std::string_view("/usr/local/bin")}) {
        // An empty entry in PATH would mean the current folder.
        if (more.empty()) continue;
        if (!path.empty()) path += ':';
        path += more;
    }
    // It would take itself for a part of the one that started us.
    constexpr std::string_view kDropped[] = {"PATH=", "CLAUDECODE=", "CLAUDE_CODE_ENTRYPOINT="};
    // The inherited PATH is dropped below, or there would be two.
    std::vector<std::string> entries = {"PATH=" + path};
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        // The "=" belongs to each name, so a variable such as PATHEXT isn't dropped along with
        // PATH.
        if (std::ranges::none_of(kDropped, [&](std::string_view name) { return text.starts_with(name); }))
            entries.emplace_back(text);
    }
    return entries;
}

// The mutex guards all the other fields.
struct AgentPrograms::State {
    std::mutex mutex;
    struct Found {
        int64_t at_ms = 0;
        std::string path;
    };
    std::map<std::string, Found, std::less<>> paths;
    std::vector<AgentModel> agy_models;
    // Empty until a first fetch has ended, which is how models() knows that there is nothing to
    // show yet.
    std::optional<int64_t> fetched_at_ms;
    // Set by models() and cleared only by take_models; a fetch that never got there would stop all
    // later ones.
    bool refreshing = false;
    std::map<std::string, bool> goes_without_server;  // by the path of an `agy`

    void take_models(std::vector<AgentModel> models) {
        std::lock_guard lock(mutex);
        // What it could tell once still holds when it can't for a moment.
        if (!models.empty() || agy_models.empty()) agy_models = std::move(models);
        // Set after a failed fetch too, so a broken program isn't run again on every call.
        fetched_at_ms = monotonic_ms();
        refreshing = false;
    }
};

AgentPrograms::AgentPrograms() : state_(std::make_shared<State>()) {}

std::string AgentPrograms::resolve_cli_path(std::string_view name) {
    {
        std::lock_guard lock(state_->mutex);
        const auto known = state_->paths.find(name);
        // A remembered path is checked again, so a program removed within the minute is searched
        // for anew.
        if (known != state_->paths.end() && monotonic_ms() - known->second.at_ms < kFreshMs &&
            is_program(known->second.path))
            return known->second.path;
    }
    std::string path = find_agent_cli(name);
    std::lock_guard lock(state_->mutex);
    state_->paths.insert_or_assign(std::string(name), State::Found{monotonic_ms(), path});
    return path;
}

// The first call for `agy` waits for the program; later ones get the known list at once while a
// thread renews it.
std::vector<AgentModel> AgentPrograms::models(CliKind kind) {
    if (kind == CliKind::claude_code) return claude_models();
    std::vector<AgentModel> known;
    bool first = false;
    {
        std::lock_guard lock(state_->mutex);
        known = state_->agy_models;
        const bool fresh = state_->fetched_at_ms && monotonic_ms() - *state_->fetched_at_ms < kFreshMs;
        // Whoever asks during the first fetch gets an empty list instead of waiting.
        if (fresh || state_->refreshing) return known;
        state_->refreshing = true;
        first = !state_->fetched_at_ms;
    }
    auto refresh = [all = *this]() mutable {
        all.state_->take_models(list_agy_models(all.resolve_cli_path("agy")));
    };
    if (!first) {
        if (auto thread = Thread::start("zelk-agy-models", refresh)) {
            thread->detach();
            return known;
        }
    }
    // Reached on the first fetch, or when no thread could be started. The work must be done here
    // then, since `refreshing` is already set.
    refresh();
    std::lock_guard lock(state_->mutex);
    return state_->agy_models;
}

// With `only`, ids stand alone, as in "opus"; without it they carry the family and a slash in
// front. Programs that aren't found are left out.
std::string AgentPrograms::models_list(const CliKind* only) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("object", "list").key("data").begin_array();
    for (CliKind kind : {CliKind::antigravity, CliKind::claude_code}) {
        const CliNames& names = names_of(kind);
        if ((only && *only != kind) || resolve_cli_path(names.program).empty()) continue;
        for (const AgentModel& model : models(kind))
            out.begin_object()
                .member("id", only ? model.id : std::string(names.family) + "/" + model.id)
                .member("object", "model")
                .member("name", model.name)
                .member("owned_by", names.family)
                .end_object();
    }
    out.end_array().end_object();
    return text;
}

// True when the program knows --no-server. Only a successful answer is remembered, by path, so
// failures are asked again.
std::expected<bool, CliFailure> AgentPrograms::probe_agy_help(const std::string& program) {
    {
        std::lock_guard lock(state_->mutex);
        const auto known = state_->goes_without_server.find(program);
        if (known != state_->goes_without_server.end()) return known->second;
    }
    const auto answer = ask_program(program, "--help");
    if (!answer)
        return std::unexpected(
            CliFailure{fmt::format("Couldn't start Antigravity: {}", error_reason(answer.error().name)),
                       "cli_not_started"});
    // Joins both outputs, so it doesn't matter to which of them the help is printed.
    const std::string help = answer->out + answer->err;
    if (!help.contains("--input-format"))
        return std::unexpected(classify_cli_failure(CliKind::antigravity, {}, "unknown flag", {}));
    const bool without_server = help.contains("--no-server");
    std::lock_guard lock(state_->mutex);
    state_->goes_without_server[program] = without_server;
    return without_server;
}

// Fills the caches ahead of the first question. If the thread can't start, nothing is lost, as
// each is filled when asked for.
void AgentPrograms::warm_cli_caches() {
    auto thread = Thread::start("zelk-cli-warm", [all = *this]() mutable {
        (void)all.resolve_cli_path("claude");
        if (!all.resolve_cli_path("agy").empty()) (void)all.models(CliKind::antigravity);
    });
    if (thread) thread->detach();
}

}  // namespace zelk::background
