/*
 * Runs one `zelk crew` operation. read_crew_words turns the words into a CrewRequest,
 * run_crew_operation answers it with JSON text, and run_crew prints that text as it is or, for
 * list and history, as lines for a reader. Words that don't fit give the usage and status 2; an
 * operation that fails gives 1.
 */
#include "engine/cli/crew_command.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "background/crew/crew_operation.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "engine/cli/console.h"
#include "engine/cli/folder_argument.h"

namespace zelk::cli {
namespace {

using background::CrewRequest;

struct CrewWords {
    CrewRequest request;
    bool json{};
};

// Ties a flag to the field it fills, so a new text flag needs only a row in the table. --workspace
// and --folder share a field, and the later one counts.
struct CrewFlag {
    std::string_view name;
    std::string CrewRequest::* value;
};
constexpr CrewFlag kCrewFlags[] = {{"--role", &CrewRequest::role},
                                   {"--personality", &CrewRequest::personality},
                                   {"--model", &CrewRequest::model},
                                   {"--workspace", &CrewRequest::workspace},
                                   {"--folder", &CrewRequest::workspace}};

// Places a word by the operation, so request.op must be set first. `create night owl` gives the
// name `night owl`; `send m1 hello there` gives the target m1 and the message `hello there`. False
// means a word too many.
bool take_plain_word(CrewRequest& request, const std::string& word) {
    auto add = [&](std::string& text) { text += (text.empty() ? "" : " ") + word; };
    if (request.op == "create") {
        add(request.name);
    } else if (request.target.empty()) {
        request.target = word;
    } else if (request.op == "send") {
        add(request.message);
    } else {
        return false;
    }
    return true;
}

// Nothing: the words don't fit.
std::optional<CrewWords> read_crew_words(const std::vector<std::string>& words) {
    CrewWords read;
    CrewRequest& request = read.request;
    // words must not be empty, which run_crew checks before the call. The short forms become full
    // names here, so later code compares only those.
    request.op = words[0] == "add" ? "create" : words[0] == "rm" ? "remove" : words[0];
    if (!is_one_of(request.op, {"list", "create", "remove", "pin", "history", "send"})) return std::nullopt;
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& word = words[i];
        const auto flag = std::ranges::find(kCrewFlags, word, &CrewFlag::name);
        if (flag != std::end(kCrewFlags)) {
            // A flag at the end has no value. Otherwise the next word is taken whatever it looks
            // like, even with leading dashes.
            if (++i == words.size()) return std::nullopt;
            request.*flag->value = words[i];
        } else if (word == "--avatar") {
            if (++i == words.size()) return std::nullopt;
            std::string digits = words[i];
            // Underscores may group the digits: 1_0 is read as 10.
            std::erase(digits, '_');
            const auto avatar = read_number<uint32_t>(digits);
            if (!avatar) return std::nullopt;
            // Keeps the number within 0 to 3, so 10 becomes 2.
            request.avatar = *avatar % 4;
        } else if (word == "--pinned" || word == "--json") {
            (word == "--json" ? read.json : request.pinned) = true;
        } else if (word.starts_with("--") || !take_plain_word(request, word)) {
            return std::nullopt;
        }
    }
    return read;
}

std::string mates_as_text(const json::Document& answer) {
    std::string text;
    for (json::Value mate : answer["bots"].items()) {
        text += fmt::format("{}  {}  ({}){}", printable(mate["id"].text()), printable(mate["name"].text()),
                            printable(mate["role"].text()),
                            mate["pinned"].boolean().value_or(false) ? "  [pinned]" : "");
        if (std::string_view model = mate["model"].text(); !model.empty())
            text += "  model:" + printable(model);
        text += "\n";
    }
    return text.empty() ? "No Crew mates yet. Add one with `zelk crew create <name>`.\n" : text;
}

std::string history_as_text(const json::Document& answer) {
    std::string text;
    for (json::Value message : answer["messages"].items()) {
        // A message without a sender is the user's own and is shown as `you`.
        const std::string_view from = message["from_bot"].text();
        text += fmt::format("{}: {}\n", from.empty() ? "you" : printable(from),
                            printable(message["text"].text()));
    }
    return text.empty() ? "No messages yet.\n" : text;
}

}  // namespace

Result<int> run_crew(const Invocation& invocation) {
    const std::vector<std::string>& words = invocation.words;
    auto read = words.empty() ? std::nullopt : read_crew_words(words);
    if (!read) {
        TRY(write_err(fmt::format("usage: zelk {}\n", invocation.command.usage)));
        return 2;
    }
    // Resolved before the operation runs; a folder that can't be resolved ends the command with
    // that error.
    read->request.workspace = TRY(folder_argument(read->request.workspace));
    const auto answer = home_folder().empty() ? fail("NoHome", "no home folder")
                                              : background::run_crew_operation(read->request, wall_ms());
    if (!answer) {
        TRY(write_err(fmt::format("zelk crew: {}\n", answer.error().text)));
        return 1;
    }
    const std::string& op = read->request.op;
    // The other operations have no text form, so their JSON is printed even without --json.
    if (read->json || (op != "list" && op != "history")) {
        TRY(write_out(*answer + "\n"));
        return 0;
    }
    const json::Document document = TRY(json::Document::parse(*answer));
    TRY(write_out(op == "list" ? mates_as_text(document) : history_as_text(document)));
    return 0;
}

}  // namespace zelk::cli
