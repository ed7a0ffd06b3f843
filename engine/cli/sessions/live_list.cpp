/*
 * Writes the list of live sessions as JSON or as a table for the terminal. Both forms keep the
 * order of the sessions they are given and walk each session's agents recursively, JSON as nested
 * arrays and the table as indented rows. The table says the most common model once above the rows
 * and adds a column only if some session differs. Nothing here reads the store or the clock:
 * sessions, time and home folder all come from the caller.
 */
#include "engine/cli/sessions/live_list.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/counted.h"

namespace zelk::cli {
namespace {

using sessions::LiveAgent;
using sessions::LiveSession;
using State = LiveSession::State;

struct StateLook {
    std::string_view word;
    TextStyle style{};
};
// The words go into JSON as well as the table, so changing one changes what programs read.
StateLook look_of(State state) {
    switch (state) {
        case State::working: return {"working", TextStyle::green};
        case State::idle: return {"idle", TextStyle::dim};
        // Leaves the switch for the return below, which also answers for a value outside the enum.
        // Without a default label, compilers can warn about a state that was added but not
        // handled.
        case State::unknown: break;
    }
    return {"unknown", TextStyle::yellow};
}

// The view may point into the session, so it must not outlive it.
std::string_view title_of(const LiveSession& session) {
    return session.entry.title.empty() ? "Untitled session" : std::string_view(session.entry.title);
}

void write_agents(json::Writer& out, const std::vector<LiveAgent>& agents) {
    out.key("agents").begin_array();
    for (const LiveAgent& agent : agents) {
        out.begin_object().member("name", agent.name).member("address", agent.address).member("id", agent.id);
        out.member("state", agent.working ? "working" : "idle");
        // An agent without agents of its own gets an empty array, which ends the recursion.
        write_agents(out, agent.agents);
        out.end_object();
    }
    out.end_array();
}

// The text in before is what the ancestors add to the left of the branch. For agents a and b,
// where a has a child c, the rows start with "├─ " for a, "│  └─ " for c and "└─ " for b: the bar
// goes on only while a sibling is still to come.
void add_agent_rows(std::vector<TableRow>& rows, const std::vector<LiveAgent>& agents,
                    const std::string& before) {
    for (const LiveAgent& agent : agents) {
        // Compares addresses and not names, so agents that look the same can't both count as the
        // last.
        const bool last = &agent == &agents.back();
        const StateLook look = look_of(agent.working ? State::working : State::idle);
        rows.push_back(
            {{{agent.name, agent.working ? TextStyle::none : TextStyle::dim, before + (last ? "└─ " : "├─ ")},
              {std::string(look.word), look.style}}});
        add_agent_rows(rows, agent.agents, before + (last ? "   " : "│  "));
    }
}

// The first of those that most sessions have.
std::string common_model(const std::vector<LiveSession>& sessions) {
    std::string common;
    ptrdiff_t most = 0;
    for (const LiveSession& session : sessions) {
        const auto count = std::ranges::count(sessions, session.model, &LiveSession::model);
        // Sessions without a model don't compete, even if they are the largest group. The strict
        // comparison lets the first model win a tie: with models x, y, y, x the answer is x.
        if (!session.model.empty() && count > most) {
            most = count;
            common = session.model;
        }
    }
    return common;
}

}  // namespace

std::string live_list_json(const std::vector<LiveSession>& sessions) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "live_sessions").member("count", sessions.size());
    out.key("sessions").begin_array();
    for (const LiveSession& session : sessions) {
        out.begin_object().member("id", session.entry.id).member("title", title_of(session));
        write_or_null(out, "workspace_root", session.entry.workspace_root);
        write_or_null(out, "saved_model", session.model);
        out.member("state", look_of(session.state).word);
        write_or_null(out, "pid", session.pid);
        out.member("created_at_ms", session.entry.created_at_ms);
        out.member("updated_at_ms", session.entry.updated_at_ms);
        write_agents(out, session.agents);
        out.end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string live_list_text(const std::vector<LiveSession>& sessions, bool all,
                           const ListingTerminal& terminal) {
    if (sessions.empty()) return all ? "No live sessions.\n" : "No live sessions in this workspace.\n";
    std::string out = styled(
        terminal, TextStyle::bold,
        fmt::format("{}{}", counted(sessions.size(), "live session"), all ? " in all workspaces" : ""));
    for (State state : {State::working, State::idle, State::unknown})
        if (const auto count = std::ranges::count(sessions, state, &LiveSession::state)) {
            const StateLook look = look_of(state);
            out += "  ·  " + styled(terminal, look.style, fmt::format("{} {}", count, look.word));
        }
    out += "\n";
    const std::string model = common_model(sessions);
    // With models x, x and y this is true and only the row of y fills the column. If no session
    // has a model, it is false and the model line is left out too.
    const bool others = std::ranges::any_of(
        sessions, [&](const LiveSession& one) { return !one.model.empty() && one.model != model; });
    if (!model.empty())
        out +=
            styled(terminal, TextStyle::dim,
                   "Model " + printable(model) + (others ? ", unless the MODEL column names another" : "")) +
            "\n";

    // The cells of each row below are added in this same order and under the same two conditions;
    // a change here needs the same change there.
    std::vector<TableColumn> columns = {{"TITLE"}, {"STATUS"}, {"UPDATED"}, {"SESSION ID"}};
    if (all) columns.push_back({"WORKSPACE"});
    if (others) columns.push_back({"MODEL"});
    std::vector<TableRow> rows;
    for (const LiveSession& session : sessions) {
        const StateLook look = look_of(session.state);
        TableRow row{{{printable(title_of(session))},
                      {std::string(look.word), look.style},
                      {time_ago(session.entry.updated_at_ms, terminal.now_ms), TextStyle::dim},
                      {printable(session.entry.id)}}};
        // Falls back on the workspace where the session began when it has no current one.
        const std::string& workspace = session.entry.workspace_root.empty()
                                           ? session.entry.origin_workspace_root
                                           : session.entry.workspace_root;
        if (all) row.cells.push_back({display_path(workspace, terminal.home), TextStyle::dim});
        if (others)
            row.cells.push_back({session.model == model ? "" : printable(session.model), TextStyle::dim});
        // Sets working sessions apart from the rest; between idle and unknown there is no gap. The
        // look at the previous element is valid because rows is empty only for the first session.
        // The last row wouldn't do for this, as it may belong to an agent.
        row.blank_line_before =
            !rows.empty() && (session.state == State::working) != ((&session)[-1].state == State::working);
        rows.push_back(std::move(row));
        add_agent_rows(rows, session.agents, "");
    }
    // Agent rows have just a name and a state, so they are filled up with empty cells to the full
    // width.
    for (TableRow& row : rows) row.cells.resize(columns.size());
    out += "\n" + table(terminal, columns, rows) + "\n";
    out += hint_line(terminal, "Read a session", "zelk session <session id> --tail 5");
    out += hint_line(terminal, "Read a subagent", "zelk session <session id>/<name> --tail 5");
    // Repeats --all when it was given, so that the suggested command lists the same sessions.
    return out + hint_line(terminal, "Every field",
                           all ? "zelk sessions --live --all --json" : "zelk sessions --live --json");
}

}  // namespace zelk::cli
