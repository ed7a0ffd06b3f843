/*
 * Finds Korv through the environment, judges its executable and runs it for a single answer.
 * find_pane() yields the Pane that ask() runs. ask() doesn't call is_trusted() itself, so a caller
 * that wants the check makes it first. Refusals are traced under the caller's scope, and the
 * caller just gets nothing or false.
 */
#include "engine/terminal/korv/korv.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/process/child.h"
#include "base/text/ascii.h"
#include "base/trace/trace.h"

namespace zelk::terminal::korv {
namespace {

constexpr int64_t kAnswerMs = 5000;

// "b1" passes, "" and "-b1" don't: among the words of a command a leading dash would read as an
// option.
bool is_block(std::string_view text) {
    return !text.empty() && text.size() <= 128 && text[0] != '-' && std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || std::string_view("-.:_").contains(c);
    });
}

}  // namespace

std::optional<Pane> find_pane(const Lookup& environment, const char* log) {
    auto value = [&](const char* name) {
        const char* text = environment(name);
        return std::string_view(text ? text : "");
    };
    const std::string_view block = value("KORV_BLOCK"), folder = value("KORV_BIN_DIR");
    // The first check that fails gives the word for the trace, so the later ones may be wrong as
    // well.
    const char* wrong = !is_block(block)                               ? "block"
                        : !value("KORV_SERVER").starts_with("unix://") ? "server"
                        : !folder.starts_with('/')                     ? "bin dir"
                                                                       : nullptr;
    if (wrong) {
        trace(log, "{}", wrong);
        return std::nullopt;
    }
    return Pane{normal_path(folder, "korv"), std::string(block)};
}

bool is_trusted(const std::string& program, const std::string& workspace, const char* log) {
    struct stat status{};
    const char* wrong = nullptr;
    // lstat doesn't follow a link, so a link to a proper program is refused as not a regular file.
    // Of the mode, 0755 passes and 0775 fails for the group's write bit.
    if (::lstat(program.c_str(), &status) != 0)
        wrong = "korv missing";
    else if (!S_ISREG(status.st_mode))
        wrong = "korv is not a regular file";
    else if ((status.st_mode & 0111) == 0)
        wrong = "korv is not executable";
    else if (status.st_mode & 0022)
        wrong = "korv is writable by group or others";
    else if (status.st_uid != getuid() && status.st_uid != 0)
        wrong = "korv has another owner";
    // Folders above the program may be links, so both paths are resolved before they are compared.
    // A path that can't be resolved counts as a refusal.
    if (!wrong) {
        const auto real = real_path(program), root = real_path(workspace);
        if (!real)
            wrong = "korv real path";
        else if (!root)
            wrong = "workspace root";
        else if (is_inside(*real, *root))
            wrong = "korv inside workspace root";
    }
    if (wrong) trace(log, "{}", wrong);
    return !wrong;
}

std::optional<std::string> ask(const Pane& pane, std::vector<std::string> words, size_t most, const char* log,
                               const Cancel& cancel) {
    words.insert(words.begin(), pane.program);
    auto result = run(
        {.argv = std::move(words)},
        {.deadline = Deadline::in_ms(kAnswerMs), .out_bytes = most, .grace = std::chrono::milliseconds(0)},
        cancel);
    if (!result) trace(log, "spawn: {}", result.error().name);
    // Output beyond `most` bytes makes the whole answer void, so no caller has to parse one that
    // was cut off.
    if (!result || result->stop != RunResult::Stop::none || !result->end.ok() || result->out_cut)
        return std::nullopt;
    return std::move(result->out);
}

}  // namespace zelk::terminal::korv
