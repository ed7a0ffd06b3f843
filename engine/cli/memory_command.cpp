/*
 * Serves `zelk memory` by putting the words into the same kind of JSON request that the memory
 * tool takes, running the tool on the app database and printing its answer. run_memory leads the
 * way: request_of builds the request, ask runs it, and for_a_person lays the answer out when
 * stdout is a terminal. Words that make no request end as a usage error before the database is
 * opened.
 */
#include "engine/cli/memory_command.h"

#include <fmt/format.h>
#include <unistd.h>

#include <span>

#include "background/notes/memory_tool.h"
#include "background/store/schema.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "engine/cli/console.h"
#include "engine/cli/usage_error.h"

namespace zelk::cli {
namespace {

using Words = std::vector<std::string>;

// "+7" and "7" give the same id. A word that isn't a number gives 0, just like a missing one.
int64_t read_id(std::string_view word) {  // 0: none
    if (word.starts_with('+')) word.remove_prefix(1);
    return read_number<int64_t>(word).value_or(0);
}

// What the tool is asked; empty where the words say nothing that it knows.
std::string request_of(const Words& words) {
    const std::string_view word = words.empty() ? "list" : std::string_view(words[0]);
    // With no words there is no first one to skip, and stepping over it would pass the end of the
    // vector.
    const Words rest(words.begin() + (words.empty() ? 0 : 1), words.end());
    std::string request;
    json::Writer out(request);
    out.begin_object();
    if (is_one_of(word, {"list", "ls"})) {
        out.member("action", "list").member("scope", rest.empty() ? "all" : rest[0]);
    } else if (word == "search") {
        out.member("action", "search").member("query", join(rest, " "));
    } else if (word == "add") {
        // The flags may stand anywhere among the words and the last one wins: `add run --project
        // tests` gives the scope "project" and the content "run tests".
        std::string_view scope = "global";
        Words content;
        for (const std::string& part : rest) {
            if (part == "--global" || part == "--project")
                scope = std::string_view(part).substr(2);
            else
                content.push_back(part);
        }
        out.member("action", "add").member("scope", scope).member("content", join(content, " "));
    } else if (is_one_of(word, {"rm", "delete"})) {
        // A missing or malformed id isn't caught here: it goes to the tool as 0.
        out.member("action", "delete").member("id", read_id(rest.empty() ? "" : rest[0]));
    } else {
        return {};
    }
    out.end_object();
    return request;
}

Result<std::string> ask(std::string request) {
    background::Database database = TRY(background::open_app_database(state_folder()));
    const json::Document arguments = TRY(json::Document::parse(std::move(request)));
    std::string answer = TRY(background::run_memory_tool(database, arguments.root(),
                                                         to_valid_utf8(current_folder().value_or(""))));
    // A failed run has already returned through TRY, so only adds and deletes that the tool
    // accepted are counted; list and search change nothing.
    if (is_one_of(arguments["action"].text(), {"add", "delete"})) background::count_memory_edit(database);
    return answer;
}

// "#2  Always run the tests
//      global · note"
std::string for_a_person(const std::string& answer) {
    const auto document = json::Document::parse(answer);
    // Anything that isn't a JSON object is passed through as it came.
    if (!document || !document->root().is(json::Kind::object)) return answer;  // a sentence
    const json::Value listed = (*document)["memories"], found = (*document)["matches"];
    std::string text;
    // A list answers under "memories" and a search under "matches". Which one is there also picks
    // the message for an empty result below.
    for (json::Value memory : (listed ? listed : found).items()) {
        const std::string label = fmt::format("#{}  ", memory["id"].integer().value_or(0));
        const std::string indent(label.size(), ' ');
        std::string_view before = label;
        // Only the first line of a note carries the label. Later ones get spaces of the same
        // width, four for "#2  " and five for "#12  ", so the text stays in one column.
        for (std::string_view line : split(memory["content"].text(), '\n')) {
            text.append(before).append(line) += '\n';
            before = indent;
        }
        text += indent;
        const std::string_view place = memory["project_path"].text();
        text += place.empty() ? memory["scope"].text() : place;
        for (std::string_view about : {memory["category"].text(), memory["tags"].text()})
            if (!about.empty()) text.append(" · ").append(about);
        // A note counts as enabled unless the answer says otherwise, so " · off" needs an explicit
        // false.
        text += memory["enabled"].boolean().value_or(true) ? "\n" : " · off\n";
    }
    if (text.empty())
        return listed ? "Nothing is kept yet. Add a note with `zelk memory add`." : "No note matches.";
    // Drops the last line break, because run_memory adds one to whatever it prints.
    text.pop_back();
    return text;
}

}  // namespace

Result<int> run_memory(const Invocation& invocation) {
    std::string request = request_of(invocation.words);
    if (request.empty()) return report_usage_error(invocation, "InvalidMemoryArgs");
    const auto answer = ask(std::move(request));
    if (!answer) {
        TRY(write_err(error_notice(answer.error()) + "\n"));
        return 1;
    }
    // Scripts get it as it is; a terminal must not do what a memory says.
    TRY(write_out((is_terminal(STDOUT_FILENO) ? printable(for_a_person(*answer), Keep::lines) : *answer) +
                  "\n"));
    return 0;
}

}  // namespace zelk::cli
