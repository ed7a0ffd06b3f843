/*
 * Turns the words after `zelk tides` into a TidesRequest and prints what the background code
 * answers. The verbs serve and run go another way: they work in this process under an interrupt
 * guard until they end or are stopped. Failures go through refuse to standard error with status 1,
 * words that don't fit give 2, and a run stopped by a person gives 130.
 */
#include "engine/cli/tides_command.h"

#include <fmt/format.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "background/tides/run.h"
#include "background/tides/scheduler.h"
#include "background/tides/tides.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/folder_argument.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/moment_text.h"

namespace zelk::cli {
namespace {

using background::Tide, background::TidesRequest;

struct Words {
    TidesRequest request;
    bool json{};
};

// Ties a flag to the request field it fills, so a new flag that takes a value needs only a line in
// kFlags.
struct Flag {
    std::string_view name;
    std::string TidesRequest::* value;
};
constexpr int64_t kLeaveMs = 3000;  // engines end in good order
// --every and --daily fill the same field, so the later one on the command line wins.
constexpr Flag kFlags[] = {{"--name", &TidesRequest::name},       {"--folder", &TidesRequest::folder},
                           {"--model", &TidesRequest::model},     {"--access", &TidesRequest::access},
                           {"--every", &TidesRequest::schedule},  {"--daily", &TidesRequest::schedule},
                           {"--session", &TidesRequest::session}, {"--status", &TidesRequest::status}};

// Nothing: the words don't fit.
std::optional<Words> read_words(const std::vector<std::string>& words) {
    // The first word is read without a check, so the caller must not pass an empty list. A verb
    // that isn't known here is passed on unchanged as the operation.
    Words read;
    TidesRequest& request = read.request;
    request.op = words[0] == "add" ? "create" : words[0] == "rm" ? "remove" : words[0];
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& word = words[i];
        const auto flag = std::ranges::find(kFlags, word, &Flag::name);
        if (flag != std::end(kFlags)) {
            // A flag takes the next word whatever it looks like: `--name --json` sets the name to
            // "--json". As the last word, a flag has nothing to take and the whole line is
            // refused.
            if (++i == words.size()) return std::nullopt;
            request.*flag->value = words[i];
        } else if (word == "--json") {
            read.json = true;
        } else if (word.starts_with("--")) {
            // Refused here so that a mistyped flag doesn't end up in the prompt.
            return std::nullopt;
        } else if (request.op == "create") {
            // Loose words are joined, so `add water the plants` works without quotes.
            request.prompt += (request.prompt.empty() ? "" : " ") + word;
        } else if (request.id.empty()) {
            // Outside `add`, the first loose word is the id. Only `access` takes a second one, and
            // only if --access hasn't filled the field before.
            request.id = word;
        } else if (request.op == "access" && request.access.empty()) {
            request.access = word;
        } else {
            return std::nullopt;
        }
    }
    return read;
}

std::string listing(const std::vector<Tide>& tides) {
    if (tides.empty()) return "No Tides yet. Add one with `zelk tides add`.\n";
    std::string text;
    for (const Tide& tide : tides)
        text +=
            fmt::format("{}  {}  {}{}\n  {}\n", printable(tide.id), printable(tide.every),
                        printable(tide.label), tide.paused ? "  (paused)" : "", printable(tide.workspace));
    return text;
}

// Gives status 1 once the notice is written; if writing fails, that error is returned instead.
Result<int> refuse(const Error& error) {
    TRY(write_err(fmt::format("zelk tides: {}\n", error_notice(error))));
    return 1;
}

// What the answer to `add` leaves open for a person.
std::string next_steps(const json::Document& answer) {
    const json::Value tide = answer["tide"];
    return fmt::format(
        "It works in {}, first at {}. For that a window has to be open, or the service to run: the window's "
        "\"Run Tides when Zelk is closed\", or zelk tides serve.\n",
        printable(tide["workspace"].text()), moment_text(tide["nextRunMs"].integer().value_or(0)));
}

// The guard is installed before the work starts, because serve_tides is stopped through its
// cancel.
Result<int> serve(bool with_window) {
    const auto interrupts = TRY(InterruptGuard::install(kLeaveMs));
    const auto store = background::AppStore::open(state_folder());
    background::serve_tides(*store, with_window, interrupts->cancel());
    return 0;
}

Result<int> run_now(const std::string& id) {
    const auto interrupts = TRY(InterruptGuard::install(kLeaveMs));
    // Begun before the store is opened, so a Tide that can't start is refused early. What it
    // returns is moved into run_tide and can't be used afterwards.
    auto begun = background::start_tide(id, wall_ms());
    if (!begun) return refuse(begun.error());
    const auto store = background::AppStore::open(state_folder());
    const auto ended = background::run_tide(*std::move(begun), *store, interrupts->cancel());
    Result<int> status = ended ? Result<int>(0) : refuse(ended.error());
    // A run that a person stopped is still reported by refuse, but its 1 is replaced by 128 + 2 =
    // 130, the usual status for SIGINT. A failed write stays as it is.
    if (status && !ended && ended.error() == background::kByPerson) status = 128 + SIGINT;
    // The guard has the last word on the status.
    return interrupts->status_of(status);
}

}  // namespace

Result<int> run_tides(const Invocation& invocation) {
    const std::vector<std::string>& words = invocation.words;
    if (!words.empty() && words[0] == "serve")
        return serve(std::ranges::find(words, "--with-app") != words.end());
    if (words.size() > 1 && words[0] == "run") return run_now(words[1]);
    // `run` gets here only without an id, and that is a usage error like having no words at all.
    const auto read = words.empty() || words[0] == "run" ? std::nullopt : read_words(words);
    if (!read) {
        TRY(write_err(fmt::format("usage: zelk {}\n", invocation.command.usage)));
        return 2;
    }
    if (home_folder().empty()) return refuse({"NoHome", "no home folder"});
    // Only the plain list is laid out for people. With --json it takes the general way below, like
    // the other operations.
    if (read->request.op == "list" && !read->json) {
        const auto tides = background::list_tides();
        if (!tides) return refuse(tides.error());
        TRY(write_out(listing(*tides)));
        return 0;
    }
    TidesRequest request = read->request;
    // The folder is settled in this process, before the request is handed on. A failure here ends
    // the command before anything is changed.
    request.folder = TRY(folder_argument(request.folder));
    const auto answer = background::run_tides_operation(request, wall_ms());
    if (!answer) return refuse(answer.error());
    TRY(write_out(*answer + "\n"));
    // The hint goes to standard error, and only when that is a terminal, so standard output holds
    // nothing but the answer. If the answer can't be parsed the hint is dropped, as the Tide has
    // been created by then.
    if (request.op == "create" && !read->json && is_terminal(STDERR_FILENO))
        if (const auto created = json::Document::parse(*answer)) TRY(write_err(next_steps(*created)));
    return 0;
}

}  // namespace zelk::cli
