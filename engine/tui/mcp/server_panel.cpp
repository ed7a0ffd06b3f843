/*
 * Draws the terminal panel for MCP servers and turns key presses in it into commands. Three
 * screens share one layer: the list of servers, one server's details, and a yes-or-no question;
 * open_ and asked_ decide which of them shows. view() takes a snapshot of the states on each draw
 * and builds rows and list items from it, while key() acts on the items of the last draw. An
 * action leaves the panel as words handed to McpDesk::run after a yes, and an approval takes along
 * the description recorded when its question was drawn.
 */
#include "engine/tui/mcp/server_panel.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/json/json.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/extensions/mcp/catalog/catalog.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/mcp/mcp_commands.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using namespace extensions::mcp;
using Item = ListView::Item;

// Caps the panel in a tall room. A question may grow past it, since hide_rows is given the room's
// full height.
constexpr int kMostRows = 18;

enum class Verb : uint8_t { login, logout, approve, reject, remove };
// These words double as item values: details() writes them, choose() finds the verb by them again,
// and the desk gets them as the command to run.
constexpr auto kVerbs = enum_words<Verb>({{Verb::login, "login"},
                                          {Verb::logout, "logout"},
                                          {Verb::approve, "approve"},
                                          {Verb::reject, "reject"},
                                          {Verb::remove, "remove"}});
constexpr auto kLabels = enum_words<Verb>({{Verb::login, "Log in"},
                                           {Verb::logout, "Log out"},
                                           {Verb::approve, "Approve"},
                                           {Verb::reject, "Reject"},
                                           {Verb::remove, "Remove"}});

// Picks the actions that make sense in the server's present state, in the order they are listed. A
// project server that waits for approval gets approve, reject and remove; once rejected it gets
// approve and remove.
std::vector<Verb> offered(const ServerState& server) {
    const ServerEntry& entry = server.entry;
    std::vector<Verb> verbs;
    // A held server has to be decided on first, so logging in or out isn't offered until it is
    // approved.
    if (entry.held == Held::waiting_for_approval || entry.held == Held::rejected) {
        verbs.push_back(Verb::approve);
    } else {
        if (server.status.needs_sign_in) verbs.push_back(Verb::login);
        if (server.status.signed_in) verbs.push_back(Verb::logout);
    }
    if (entry.source == Source::project && entry.held != Held::rejected) verbs.push_back(Verb::reject);
    // A server that a mod brings has no remove here.
    if (entry.source != Source::mod) verbs.push_back(Verb::remove);
    return verbs;
}

// The approve question ends in a colon because add_question() puts the server's target and what it
// sends right below it.
std::string question(Verb verb, const ServerState& server) {
    const ServerEntry& entry = server.entry;
    const std::string& name = entry.name;
    switch (verb) {
        case Verb::login: return "Log in " + name + "?";
        case Verb::logout: return "Log out " + name + "?";
        case Verb::approve:
            return fmt::format("Approve {} for this project? It {}:", name,
                               entry.transport == Transport::stdio ? "runs" : "connects to");
        case Verb::reject: return fmt::format("Reject {}? zelk won't start it in this project.", name);
        case Verb::remove:
            return fmt::format("Remove {}{} from {}?", name, server.status.signed_in ? " and its login" : "",
                               config_file_label(entry.source, entry.mod));
    }
    return {};
}

// In as many words as there is room for.
std::string fitting_status(const ServerState& server, int columns) {
    // Estimates the width the name column takes, then what is left for the status. With 80 columns
    // the name counts as 20 and the status gets 80 - 20 - 13 = 47; with 40 columns the name is
    // raised to 12 and the status gets 24.
    const int name = std::clamp(columns / 4, 12, 22);
    const int room = columns >= 64 ? std::max(columns - name - 13, 22) : std::max(columns - name - 4, 1);
    std::string text = status_phrase(server);
    const ServerStatus& status = server.status;
    const bool plain = server.entry.held == Held::no && !status.needs_sign_in;
    // A status that waits for the person is returned whole even when it is too wide; the
    // shortening below is for servers that are neither held nor in need of a sign-in.
    if (display_width(text) <= room || !plain) return text;
    if (status.phase == ServerPhase::idle) return status_phrase(server, true);
    if (status.phase != ServerPhase::ready || status.list_failure.empty()) return text;
    std::vector<std::string> shorter{"list refused", "refused"};
    // "HTTP " is five bytes long, so the three after it are taken as the code. A failure with
    // "HTTP 503" tries "unavailable (HTTP 503)" at 22 columns, then "unavailable (503)" at 17,
    // then "unavailable" at 11.
    if (const size_t http = status.list_failure.find("HTTP "); http != std::string::npos) {
        const std::string code = status.list_failure.substr(http + 5, 3);
        shorter = {"unavailable (HTTP " + code + ")", "unavailable (" + code + ")", "unavailable"};
    }
    for (const std::string& one : shorter)
        if (display_width(one) <= room) return one;
    // When nothing fits, the shortest wording is still better than an empty cell.
    return shorter.back();
}

// What stands where a server's tools would.
std::string instead_of_tools(const ServerState& server) {
    const ServerStatus& status = server.status;
    if (server.entry.held == Held::waiting_for_approval) return "its tools show here once you approve it.";
    if (server.entry.held != Held::no) return status_phrase(server) + ".";
    if (status.is_locked()) return "its tools show here once you log in.";
    const bool down = status.phase == ServerPhase::retrying || status.phase == ServerPhase::failed;
    // Asked before the check for missing tools, or a server that failed without ever listing any
    // would read as still loading.
    if (down || !status.list_failure.empty())
        return "its tools couldn't load: " + describe_unavailable(status);
    if (!status.tools) return "loading tools…";
    return status.tools->tools.empty() ? "it has no tools." : "";
}

// One layer for all three screens. What belongs to a screen (filter, selection, question) is reset
// whenever the screen changes, so a new field of that kind needs its reset in enter(), go_back()
// and choose() too.
class ServerPanel : public Layer {
public:
    // The watch callback captures just the loop and posts an empty task: it wakes the loop and
    // carries no data, as view() reads the states itself. Members are set up in the order they are
    // declared, so servers_ has to stay above watch_.
    explicit ServerPanel(Face& face)
        : desk_(face.kept<McpDesk>()),
          servers_(desk_.servers()),
          watch_(servers_->watch([&loop = face.loop] { loop.post([] {}); })),
          clock_(face.loop, [] {}) {}

    // The order decides who gets a key: the program, then the list, then enter and the leaving
    // keys, and last the filter, which rests while a question is open. Whatever is left over is
    // swallowed.
    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (is_for_program(key)) return false;
        if (list_.key(key)) return true;
        if (key.kind == Kind::enter) {
            choose();
        } else if (leaves(key, typed_)) {
            go_back();
        } else if (!asked_ && edit_filter(key, typed_)) {
            list_.filter(typed_);
        }
        return true;
    }

    View view(const Room& room, const Theme& theme) override {
        // Holding the snapshot here keeps the pointer from find() valid for the whole draw.
        const ServerStates states = servers_->states();
        const ServerState* server = find(*states);
        if (!open_.empty() && !server) enter("");  // it is gone from the files
        if (server) look_into(*server);
        const bool busy = std::ranges::any_of(*states, [&](auto& one) { return goes_on(one); });
        // Redraws four times a second while something pulses. Both reasons for a pulse, a server
        // in motion and the desk looking at a changed config, have to be in this condition, or the
        // pulse would stand still.
        clock_.at(busy || desk_.looking() ? Deadline::in_ms(250) : Deadline());
        const int columns = room.columns, most = std::min(room.rows, kMostRows);
        Style strong = theme.text;
        strong.bold = true;
        Line head{{"  " + (server ? printable(server->entry.name) : std::string("MCP servers")), strong, {}}};
        if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
        View view{.rows = {rule_row(columns, theme), fit_line(std::move(head), columns), {}}};
        if (server && asked_) {
            // Recorded in the same draw that shows the question, so the approval passes on what
            // the person had before them and not a later state of the entry.
            seen_ = what_it_does(server->entry);
            constexpr int kBelow = 5;  // the answers, and what ends the panel
            add_question(*asked_, *server, columns, theme, view.rows);
            // Has to run before the list is renewed below, because answers() leaves out Yes when
            // whole_ is false. A room of 30 rows lets the question have 25; a very low one still
            // gets 4.
            whole_ = hide_rows(view.rows,
                               static_cast<size_t>(std::max(std::max(most, room.rows) - kBelow, 4)), theme);
        }
        if (server && !asked_) add_fields(*server, columns, theme, view.rows);
        // Builds the items anew on each draw, while a change of screen assigns a blank ListView
        // instead.
        list_.renew(!server ? all(*states, columns) : asked_ ? answers() : details(*server));
        // Two rows are kept for the closing rule and the hint: 18 rows with 3 above the list leave
        // 13. The list gets at least 2 even when that overruns a low room.
        const int left = std::max(most - static_cast<int>(view.rows.size()) - 2, 2);
        for (Line& row : list_.view(columns, left, theme)) view.rows.push_back(std::move(row));
        view.rows.push_back(rule_row(columns, theme));
        constexpr std::string_view kRun[] = {"↑↓ navigate     enter run     esc back",
                                             "↑↓ move  enter run  esc", "enter run  esc back", "enter esc"},
                                   kLook[] = {"↑↓ navigate     esc back", "↑↓ move  esc back", "esc"},
                                   kConfirm[] = {"enter confirm     esc cancel", "enter confirm  esc cancel",
                                                 "enter esc"};
        // Enter is hinted at only when the selected item would react to it, by the same test that
        // choose() makes.
        const Item* item = list_.selected();
        const bool runs = item && item->kind == Item::Kind::entry;
        view.rows.push_back(server && asked_ ? hint_row(kConfirm, columns, theme)
                            : server ? runs ? hint_row(kRun, columns, theme) : hint_row(kLook, columns, theme)
                            : item ? hint_row(open_hints, columns, theme)
                                     : hint_row(close_hints, columns, theme));
        return view;
    }

private:
    // The pointer leads into the given vector, so it must not be kept beyond the draw.
    const ServerState* find(const std::vector<ServerState>& states) const {
        for (const ServerState& state : states)
            if (state.entry.name == open_) return &state;
        return nullptr;
    }

    // Opens a server, or the list when the name is empty. Clearing woken_ means that a server
    // opened again is woken again.
    void enter(std::string server) {
        open_ = std::move(server);
        asked_.reset();
        typed_.clear();
        list_ = ListView();
        woken_.clear();
    }

    // Who looks at a server wants to see its tools: it starts for that, once, as soon as it may.
    void look_into(const ServerState& server) {
        // The order of the two conditions matters: a held server returns before woken_ is written,
        // so it is still woken by the first draw after its approval. A changed key counts as a new
        // launch.
        if (server.entry.held != Held::no || std::exchange(woken_, server.key) == server.key) return;
        if (const auto catalog = servers_->catalog()) catalog->servers().wake(server.entry.name);
    }

    // Steps back one screen at a time: from the question to the details, from there to the list,
    // and from the list out of the panel.
    void go_back() {
        if (asked_) {
            asked_.reset();
            list_ = ListView();
        } else if (!open_.empty()) {
            enter("");
        } else {
            closed = true;
        }
    }

    void choose() {
        const Item* item = list_.selected();
        if (!item || item->kind != Item::Kind::entry) return;
        // A copy, because item points into list_, which is replaced below while the value is still
        // needed.
        const std::string value = std::get<std::string>(item->value);
        if (open_.empty()) return enter(value);
        if (!asked_) {
            asked_ = kVerbs.find(value);
            typed_.clear();
            list_ = ListView();
            return;
        }
        // Takes the verb out before anything runs, so either answer leads back to the details. A
        // yes to approving "docs" runs the words approve and docs together with seen_; the other
        // verbs pass an empty text.
        const Verb verb = *std::exchange(asked_, std::nullopt);
        list_ = ListView();
        if (value == "yes") desk_.run({std::string(kVerbs[verb]), open_}, verb == Verb::approve ? seen_ : "");
    }

    // The phase alone isn't enough: a held server, or one that needs a sign-in, is waiting for the
    // person and must not pulse. A sign-in under way counts whatever the phase.
    bool goes_on(const ServerState& server) const {
        const ServerPhase phase = server.status.phase;
        const bool tries = phase == ServerPhase::connecting || phase == ServerPhase::retrying;
        return (tries && server.entry.held == Held::no && !server.status.needs_sign_in) ||
               desk_.signing_in() == server.entry.name;
    }
    std::string dot(const ServerState& server) const {
        return std::string(goes_on(server) ? pulse(monotonic_ms()) : "");
    }

    // --- what is listed ---

    static Item heading(std::string text) { return {.name = std::move(text), .kind = Item::Kind::heading}; }

    ListView all(const std::vector<ServerState>& states, int columns) const {
        std::vector<const ServerState*> sorted;
        for (const ServerState& state : states) sorted.push_back(&state);
        // False sorts before true, so negating the test puts those that need attention first;
        // names order each group.
        std::ranges::sort(sorted, {}, [](const ServerState* server) {
            return std::pair(!needs_attention(*server), server->entry.name);
        });
        std::vector<Item> items;
        bool wanted = false;
        for (const ServerState* server : sorted) {
            const bool wants = needs_attention(*server);
            // Since the list is sorted, one flag is enough to place the headings. If b needs
            // attention and a and c don't, the rows are the heading, b, a blank heading, a, c; if
            // none does, there are no headings.
            if (wants && !wanted) items.push_back(heading("Needs attention"));
            if (!wants && wanted) items.push_back(heading(""));
            wanted = wants;
            const Source source = server->entry.source;
            // The name is made printable for the screen, but the value keeps it raw, as find()
            // compares it with entry.name.
            items.push_back({.name = printable(server->entry.name),
                             .cells = {{.text = dot(*server) + printable(fitting_status(*server, columns))},
                                       {.text = source == Source::mod ? "mod " + printable(server->entry.mod)
                                                : source == Source::project ? "project"
                                                                            : "profile",
                                        .whole = true}},
                             .value = server->entry.name});
        }
        std::string note =
            desk_.looking() ? std::string(pulse(monotonic_ms())) + "loading the changed config…" : "";
        // One note at most: loading hides the count of config notes, and either of them hides the
        // advice on adding a server.
        if (const size_t count = note.empty() ? servers_->problems() : 0)
            note = fmt::format("{}: /mcp list shows {}", counted(count, "config note"),
                               count == 1 ? "it" : "them");
        if (items.empty() && note.empty())
            note = "add one with /mcp add NAME URL or /mcp add NAME -- COMMAND.";
        return {std::move(items),
                {.none = "no MCP servers.", .not_found = "no matching servers.", .note = std::move(note)},
                {.plain = true, .stops = true, .whole_row = true}};
    }

    ListView answers() const {
        std::vector<Item> items{{.name = "No", .value = "no"}};
        // Yes exists only when the whole question was on screen; otherwise No is the one answer
        // until the window is larger.
        if (whole_) items.push_back({.name = "Yes", .value = "yes"});
        return {std::move(items), {}, {}};
    }

    ListView details(const ServerState& server) {
        std::vector<Item> items;
        for (const Verb verb : offered(server))
            items.push_back(
                {.name = std::string(kLabels[verb]),
                 .cells = {{.text = fmt::format("/mcp {} {}", kVerbs[verb], printable(server.entry.name))}},
                 .value = std::string(kVerbs[verb])});
        std::string note = instead_of_tools(server);
        if (note.empty()) {
            items.push_back(heading("Tools"));
            // Tools are disabled items, so enter does nothing on them. Their descriptions are
            // searched along with the names when the person types.
            for (const auto& [name, about] : tools(server.status.tools))
                items.push_back({.name = name,
                                 .cells = {{.text = about, .searched = true}},
                                 .kind = Item::Kind::disabled});
        }
        return {std::move(items),
                {.none = {}, .not_found = "no matching tools.", .note = std::move(note)},
                {.plain = true}};
    }

    using Tools = std::vector<std::pair<std::string, std::string>>;
    const Tools& tools(const std::shared_ptr<const ToolList>& list) {
        // The tool texts are parsed again only when the list is another object. Comparing pointers
        // works because listed_ keeps the old list alive, so a new one can't turn up at the same
        // address.
        if (std::exchange(listed_, list) == list) return tools_;
        tools_.clear();
        for (const ListedTool& tool : list->tools) {
            const auto document = json::Document::parse(tool.text);
            // Trimmed before it is cut at the first line break, or a description that starts with
            // an empty line would show nothing. A text that doesn't parse leaves the name with no
            // description.
            const std::string_view about = trim(document ? (*document)["description"].text() : "");
            tools_.emplace_back(printable(tool.name), printable(about.substr(0, about.find('\n'))));
        }
        return tools_;
    }

    // --- one server ---

    // Nobody says yes to a part: whether it's all there.
    static bool hide_rows(std::vector<Line>& rows, size_t most, const Theme& theme) {
        if (rows.size() <= most) return true;
        // The notice takes a row itself, hence the one more: 30 rows with room for 25 keep 24 and
        // report 6 hidden. The limit must be at least 1, and view() passes no less than 4.
        const size_t hidden = rows.size() - most + 1;
        rows.resize(most - 1);
        rows.push_back(
            {{fmt::format("  ⋯ {} hidden · resize to review", counted(hidden, "line")), theme.warning, {}}});
        return false;
    }

    // What is about to run or to be asked stands apart from the question.
    static void add_question(Verb verb, const ServerState& server, int columns, const Theme& theme,
                             std::vector<Line>& rows) {
        // Wrapped lines get the same indent as the first, so a long command stays visibly one
        // block.
        auto add = [&](std::string_view text, size_t indent, const Style& style) {
            const Line start{{std::string(indent, ' '), {}, {}}};
            wrap({{whole_line(text), style, {}}},
                 {.columns = std::max(columns, 16), .first = start, .rest = start}, rows);
        };
        add(question(verb, server), 2, theme.subtitle);
        if (verb == Verb::approve) {
            add(server.entry.target, 4, theme.text);
            for (const std::string& header : server.entry.sends) add("sends " + header, 4, theme.text);
        }
        rows.emplace_back();
    }

    void add_fields(const ServerState& server, int columns, const Theme& theme,
                    std::vector<Line>& rows) const {
        const ServerEntry& entry = server.entry;
        const ServerStatus& status = server.status;
        auto add = [&](std::string_view label, std::string_view value) {
            // Skipping empty values here lets the calls below pass whatever they have without
            // testing it.
            if (value.empty()) return;
            // Two blanks and a label padded to ten make the 12 columns that are taken off the
            // value's width.
            rows.push_back({{fmt::format("  {:<10}", label), theme.dim, {}},
                            {one_line(value, std::max(columns - 12, 1)), theme.text, {}}});
        };
        add(entry.transport == Transport::stdio  ? "runs"
            : entry.transport == Transport::http ? "http"
                                                 : "sse",
            entry.target);
        add("file", config_file_label(entry.source, entry.mod));
        add("status", dot(server) + status_phrase(server));
        if (status.tools) add("left out", left_out_phrase(*status.tools));
        add("protocol", status.version);
        add("error", describe_error(status));
        if (desk_.signing_in() == entry.name) add_sign_in(columns, theme, rows);
        rows.emplace_back();
    }

    // The browser may be another machine's.
    void add_sign_in(int columns, const Theme& theme, std::vector<Line>& rows) const {
        const std::string& page = desk_.sign_in_page();
        // The desk has no page to offer yet, so there is nothing to link to.
        if (page.empty()) return rows.push_back({{"  Signing in…", theme.dim, {}}});
        // A control byte, a blank or a byte outside ASCII rules the link out, and the page is then
        // spelled out as wrapped text. The 24 columns are what the shortest link row takes.
        const bool links = page.size() < 4075 && columns >= 24 &&
                           std::ranges::all_of(page, [](char c) { return c > 0x20 && c < 0x7f; });
        if (!links) {
            rows.push_back({{"  Waiting for the browser. Didn't open? Go to:", theme.dim, {}}});
            const Line indent{{"    ", {}, {}}};
            wrap({{printable(page), theme.text, {}}},
                 {.columns = std::max(columns, 16), .first = indent, .rest = indent}, rows);
            return;
        }
        Style underlined = theme.link;
        underlined.underline = true;
        // Each limit is the exact width of its row: the link's words and the full stop take 22
        // columns, and the leads take 40, 15 and 2, which makes 62, 37 and 24.
        const std::string_view lead = columns >= 62   ? "  Waiting for the browser. Didn't open? "
                                      : columns >= 37 ? "  Didn't open? "
                                                      : "  ";
        rows.push_back({{std::string(lead), theme.dim, {}},
                        {"Open the sign-in page", underlined, page},
                        {".", theme.dim, {}}});
    }

    McpDesk& desk_;
    const std::shared_ptr<tools::FolderServers> servers_;
    ListView list_;
    std::string open_, typed_;   // the server whose details show; what narrows the list
    std::string woken_;          // its launch, once it was told to start
    std::optional<Verb> asked_;  // that waits for a yes
    std::string seen_;           // what the question showed
    bool whole_ = true;          // all of it
    // The list that tools_ was made from.
    std::shared_ptr<const ToolList> listed_;
    Tools tools_;
    std::shared_ptr<void> watch_;
    Waker clock_;  // dots pulse
};

}  // namespace

void open_server_panel(Face& face) { face.layers.open(std::make_unique<ServerPanel>(face)); }

}  // namespace zelk::tui
