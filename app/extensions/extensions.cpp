/*
 * Reads and changes MCP servers and hooks by running the program's own engine with command words
 * and reading what it prints. The commands run in the background through cx.run, and their results
 * are put into ExtensionsMemory by callbacks that get the window anew. The busy name in that
 * memory lets one change, sign-in or check run at a time, and each of these must clear it when
 * done. After a change or sign-in, both lists are read again, so the pages show what the engine
 * reports and not what was asked for.
 */
#include "app/extensions/extensions.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/extensions/managed_skills.h"
#include "app/parts/outcome.h"
#include "app/state/composer.h"
#include "app/state/threads.h"
#include "background/engine/launch.h"
#include "background/telegram/bot_process.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// Blank lines at the end are passed over; text without any words gives an empty string.
std::string last_line(std::string_view text) {
    std::string_view last;
    for (std::string_view line : split(text, '\n'))
        if (!trim(line).empty()) last = trim(line);
    return std::string(last);
}

ExtensionsMemory& memory_of(MainWindow& window) { return window.memory.of<ExtensionsMemory>(); }

// A failed command and unreadable JSON both give an empty list, so the caller can't tell them from
// having no servers.
std::vector<McpServerRow> parse_servers(const Result<std::string>& answer) {
    std::vector<McpServerRow> servers;
    const auto list = answer ? json::Document::parse(*answer) : fail("NoAnswer");
    if (!list) return servers;
    for (json::Value server : (*list)["servers"].items()) {
        McpServerRow row{.name = std::string(server["name"].text()),
                         .source = std::string(server["source"].text()),
                         .transport = lower_ascii(server["transport"].text()),
                         .status = std::string(server["status"].text()),
                         .tools = server["tools"].unsigned_(),
                         .login = {}};
        // The tools may come as a number or as a list of them; for a list, its length is the
        // count.
        if (server["tools"].is(json::Kind::array)) row.tools = server["tools"].size();
        // The login is set only if the engine names one, so a missing login stays apart from a
        // text.
        if (server["login"].string()) row.login = server["login"].text();
        servers.push_back(std::move(row));
    }
    return servers;
}

// Here a failure is kept and handed on, unlike with the servers, so that it can be told apart from
// a list without hooks.
Result<HooksListing> parse_hooks(const Result<std::string>& answer) {
    if (!answer) return std::unexpected(answer.error());
    const auto list = json::Document::parse(*answer);
    if (!list) return fail("BadHookList", "Could not read the hook list"_t);
    HooksListing listing{.enabled = (*list)["enabled"].boolean().value_or(false)};
    for (json::Value hook : (*list)["hooks"].items()) {
        auto text = [&](const char* name) { return std::string(hook[name].text()); };
        listing.hooks.push_back(
            {text("id"), text("event"), text("matcher"), text("command"), text("file"), text("status")});
    }
    for (json::Value problem : (*list)["problems"].items())
        listing.problems.push_back(fmt::format("{}: {}", problem["file"].text(), problem["message"].text()));
    for (json::Value server : (*list)["servers"].items())
        listing.servers.push_back(fmt::format("{} {}", server["name"].text(), server["does"].text()));
    listing.seen = (*list)["seen"].text();
    return listing;
}

// The shared end of changes and sign-ins, whether they worked or not. It frees busy first, so that
// a following step can claim it. The old rows stay until the two reads, which run in the
// background, bring new ones.
void finish(MainWindow& window, Cx& cx) {
    memory_of(window).busy.clear();
    renew_new_task(window.app);
    read_servers(window, cx);
    read_hooks(window, cx);
    cx.notify();
}

}  // namespace

// The exchange marks the page as seen and returns what was there before, so the answer is true
// once for as long as the state kept under this key lives.
bool comes_into_sight(Cx& cx, std::string_view page) {
    struct Seen {
        bool yes = false;
    };
    return !std::exchange(cx.state<Seen>(page).yes, true);
}

// An idle server counts as connected if its login is saved or its tools are known; idle alone
// doesn't say that it can be used.
bool McpServerRow::is_connected() const {
    return status == "ready" || (status == "idle" && (login == "saved" || tools));
}

// Waits until the command ends, so it belongs in background work and not in a window's callback. A
// failure is told by the last line with words in it, from the output first and the error stream
// second: "Trying\nNo such server\n" gives "No such server". If both are blank, `otherwise` is the
// sentence.
Result<std::string> run_own_command(const background::AppStore& store, const std::vector<std::string>& words,
                                    const std::string& folder, Phrase otherwise, const Variables& set) {
    Command command = background::engine_command(store, words, set);
    command.cwd = folder;
    const auto run = zelk::run(std::move(command), {});
    if (!run) return fail(run.error().name, error_notice(run.error().name));
    if (run->end.ok()) return to_valid_utf8(run->out);
    std::string why = last_line(to_valid_utf8(run->out));
    if (why.empty()) why = last_line(to_valid_utf8(run->err));
    return fail("CommandFailed", why.empty() ? translate(otherwise) : why);
}

void read_servers(MainWindow& window, Cx& cx) {
    // The store and folder are copied here, because the work runs without access to the window.
    cx.run(
          [store = window.store, folder = current_folder(window.app)](const Cancel&) {
              return parse_servers(run_own_command(*store, {"mcp", "list", "--json"}, folder));
          },
          [](MainWindow& in, Cx& now, std::vector<McpServerRow> servers) {
              memory_of(in).servers = std::move(servers);
              now.notify();
          })
        .detach();
}

void read_hooks(MainWindow& window, Cx& cx) {
    cx.run(
          [store = window.store, folder = current_folder(window.app)](const Cancel&) {
              return parse_hooks(run_own_command(*store, {"hook", "list", "--json"}, folder));
          },
          [](MainWindow& in, Cx& now, Result<HooksListing> hooks) {
              memory_of(in).hooks = std::move(hooks);
              now.notify();
          })
        .detach();
}

// Does nothing while something else is busy, and the caller isn't told. If `then` is given, it
// takes the place of the success message and receives the busy text, so that text must be what
// `then` expects, such as a server's name.
void change_extensions(MainWindow& window, Cx& cx, std::string busy, std::vector<std::string> words,
                       Phrase success, void (*then)(MainWindow&, Cx&, const std::string&), Variables set) {
    ExtensionsMemory& memory = memory_of(window);
    if (!memory.busy.empty()) return;
    // Copied and not moved, because the callback below still needs the text after finish has
    // cleared the memory.
    memory.busy = busy;
    clear_outcome(window);
    cx.run(
          [store = window.store, folder = current_folder(window.app), words = std::move(words),
           set = std::move(set)](const Cancel&) {
              return run_own_command(*store, words, folder, "Could not complete that"_t, set);
          },
          [busy = std::move(busy), success, then](MainWindow& in, Cx& now, const Result<std::string>& done) {
              // This must come before `then`: sign_in_to_server returns at once while busy is set,
              // so a new server's sign-in would be skipped.
              finish(in, now);
              if (!done)
                  show_outcome(in, std::unexpected(done.error()));
              else if (then)
                  then(in, now, busy);
              else
                  show_outcome(in, {}, success);
              now.notify();
          })
        .detach();
    cx.notify();
}

// Also used as the `then` of change_extensions, hence the same form of parameters. Its message is
// shown before the command runs, since the person has to go on in the browser.
void sign_in_to_server(MainWindow& window, Cx& cx, const std::string& name) {
    ExtensionsMemory& memory = memory_of(window);
    if (!memory.busy.empty()) return;
    memory.busy = name;
    say_on_page(window, translate("Opening sign-in for {name} in your browser…", {{"name", name}}));
    cx.run(
          [store = window.store, folder = current_folder(window.app), name](const Cancel&) {
              return run_own_command(*store, {"mcp", "login", name}, folder, "Could not complete sign-in"_t);
          },
          [name](MainWindow& in, Cx& now, const Result<std::string>& done) {
              finish(in, now);
              if (!done) return show_outcome(in, std::unexpected(done.error()));
              // The engine's own last words are preferred; the general sentence is for when it
              // printed nothing.
              const std::string said = last_line(*done);
              say_on_page(in, said.empty() ? translate("Signed in to {name}", {{"name", name}}) : said);
          })
        .detach();
    cx.notify();
}

// Asks about one server and updates its row in place, so it clears busy itself and doesn't read
// the lists again as finish would.
void check_server(MainWindow& window, Cx& cx, const std::string& name) {
    ExtensionsMemory& memory = memory_of(window);
    if (!memory.busy.empty()) return;
    memory.busy = name;
    clear_outcome(window);
    struct Found {
        std::string status, error;
        size_t tools = 0;
    };
    cx.run(
          [store = window.store, folder = current_folder(window.app), name](const Cancel&) -> Result<Found> {
              // One that doesn't work is told in the same form, with a failure's status.
              const auto answer = run_own_command(*store, {"mcp", "show", name, "--json"}, folder);
              // When the command fails, its error text is the last line that it printed, and that
              // line is parsed as the answer. This works as long as the engine prints the JSON on
              // a single line.
              const auto server = json::Document::parse(answer ? *answer : answer.error().text);
              // If neither form can be read, the command's own failure is told before the
              // parser's.
              if (!server) return std::unexpected(answer ? server.error() : answer.error());
              return Found{std::string((*server)["status"].string().value_or("unknown")),
                           std::string((*server)["error"].text()), (*server)["tools"].size()};
          },
          [name](MainWindow& in, Cx& now, const Result<Found>& found) {
              memory_of(in).busy.clear();
              for (McpServerRow& server : memory_of(in).servers) {
                  if (server.name != name) continue;
                  // Without a readable answer the row asks for sign-in and keeps its earlier count
                  // of tools.
                  server.status = found ? found->status : "needs sign-in";
                  if (found) server.tools = found->tools;
                  break;
              }
              // There are three outcomes: the engine answered with an error, it answered with a
              // state, or nothing could be read.
              if (found && !found->error.empty())
                  say_on_page(in, name + ": " + translate_if_known(found->error), true);
              else if (found)
                  say_on_page(in, translate("{name}: {status} ({count} tools)",
                                            {{"name", name},
                                             {"status", found->status},
                                             {"count", std::to_string(found->tools)}}));
              else
                  show_outcome(in, fail(found.error().name, name + ": " + error_notice(found.error())));
              now.notify();
          })
        .detach();
    cx.notify();
}

// A server with a URL goes straight on to sign-in once it is added, under the same name that was
// used as busy. One that runs as a local command just gets the success message.
void add_server(MainWindow& window, Cx& cx, const NamedServer& server) {
    const bool remote = !server.definition.url.empty();
    change_extensions(window, cx, server.name, words_to_add(server.name, server.definition), "Server added"_t,
                      remote ? sign_in_to_server : nullptr);
}

void connect_extensions(MainWindow& window, Cx& cx) {
    // Neither is what people wait for when they open the window.
    cx.run(
          [store = window.store](const Cancel&) {
              install_managed_skills();
              const auto settings = background::read_telegram_settings();
              // A bot that fails to start is passed over silently, as are settings that can't be
              // read; the window opens regardless.
              if (settings && settings->enabled)
                  (void)background::TelegramBot::of_window().start(*store, *settings);
              return 0;
          },
          [](MainWindow&, Cx&, int) {})
        .detach();
}

}  // namespace zelk::app
