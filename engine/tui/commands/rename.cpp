/*
 * Gives sessions their titles, from what a person typed or from what a model suggests. One Titles
 * object, got from the face, serves the command, the report and the feature that looks for
 * untitled sessions. Model work runs as jobs that hold an agent's id and look its tab up again
 * when they end, because the tab may be gone by then. A typed title and one that a person asked a
 * model for both end in rename, while a title that came by itself goes through take, which gives
 * way to a person's.
 */
#include "engine/tui/commands/rename.h"

#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/session_title.h"
#include "engine/config/active_settings.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/log/record.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

std::string quoted(std::string_view title) { return "\"" + printable(title) + "\""; }

// The work of models on titles: at most one wanted by the person and one of its own for each agent.
class Titles {
public:
    explicit Titles(Face& face) : face_(face) {}

    // Looks without creating an entry, because name_new_ones takes a missing entry to mean that
    // the agent was not handled yet.
    agent::ReportedTitle last(AgentId id) const {
        const auto work = work_.find(id);
        return work == work_.end() ? agent::ReportedTitle() : work->second->last;
    }
    // Tells only of work that a person asked for; a title being sought by itself does not count.
    bool naming(AgentId id) const {
        const auto work = work_.find(id);
        return work != work_.end() && work->second->asked.running();
    }
    // Drops both kinds of work and the report. The caller has to set a title next, or
    // name_new_ones would see an untitled agent without an entry and begin again.
    void stop(AgentId id) { work_.erase(id); }

    // Meant to be called again and again. The first pass over an untitled session may start a
    // model; later passes fall back to a title made from the opening prompt if none has come.
    // Entries of agents that are gone are erased first.
    void name_new_ones() {
        std::erase_if(work_, [&](const auto& work) { return !face_.agents.find(work.first); });
        for (const Agents::Entry& entry : face_.agents.all()) {
            AgentTab& tab = *entry.tab;
            if (tab.child() || !tab.store() || !tab.title().empty() ||
                agent::names_nothing(tab.first_prompt()))
                continue;
            // Must be read before work_of, which creates the entry and would make each agent look
            // known.
            const bool is_new = !work_.contains(entry.id);
            Work& work = work_of(entry.id);
            if (!is_new) {
                // The fallback waits until both the title job and the agent's turn have ended, so
                // it does not get ahead of a model that is still at work.
                if (!work.by_itself.running() && !tab.running()) tab.set_title(first_title(tab));
                continue;
            }
            // The entry exists by now, so with model titles turned off the next passes still reach
            // the fallback above. The variable counts as soon as it is set, even to an empty
            // value.
            if (!face_.settings->now()->settings.session_titles || std::getenv("ZELK_LOCAL_TITLES")) continue;
            // Filled in before the start, because a start that fails calls take at once, and its
            // "failed" must not be overwritten by "running".
            work.last = {.status = "running",
                         .session = tab.session_id(),
                         .model = tab.model().model,
                         .detail = {},
                         .started_ms = monotonic_ms()};
            start(work.by_itself, tab, tab.first_prompt(), false,
                  [this, id = entry.id](Result<std::string> title) { take(id, std::move(title)); });
        }
    }

    // From the latest messages.
    void find(AgentTab& tab, AgentId id, std::string excerpt) {
        // When the start fails, take_asked has already said why, so the notice below is left out.
        const bool started =
            start(work_of(id).asked, tab, std::move(excerpt), true,
                  [this, id](Result<std::string> title) { take_asked(id, std::move(title)); });
        if (started) say(tab, Tone::info, "session", "naming the session from its recent messages…");
    }

    // Tells that a title stays as it was, and why. If the tab is not the one on screen, this goes
    // to the trace only.
    void keep(AgentTab& tab, std::string_view why, std::string_view detail = {}) const {
        std::string text = tab.title().empty() ? "kept the current title" : "kept " + quoted(tab.title());
        text.append(": ").append(why);
        if (!detail.empty()) text.append(" (").append(detail).append(")");
        if (&tab != &face_.agents.shown()) return trace("title", "{}", text);
        say(tab, Tone::warning, "session", text);
    }

    // One function for what a person typed and what a model found.
    void rename(AgentTab& tab, std::string_view typed, bool by_model) const {
        // A bad title gets usage help if a person typed it; if a model made it, the old title is
        // kept with a reason.
        const auto title = agent::checked_title(typed);
        if (!title && by_model) return keep(tab, "the title model gave no usable title");
        if (!title) {
            const Error& fault = title.error();
            return say(tab, Tone::error, "session",
                       fault == "EmptyTitle"       ? "usage: /rename [title]"
                       : fault == "TitleTooLong"   ? "title is too long (at most 240 bytes)"
                       : fault == "MultilineTitle" ? "title must be one line"
                                                   : "title must be printable text");
        }
        if (!tab.store()) {
            if (by_model) return keep(tab, "the session changed before the title arrived");
            return say(tab, Tone::error, "session", "no active session to rename");
        }
        // Compared before set_title, after which the two would always be equal.
        const bool same = tab.title() == *title;
        // The tab gets the title before the store does. If saving fails the new title stays for
        // this process, which is what the warning says.
        tab.set_title(*title);
        const auto saved = tab.store()->set(sessions::SessionSettingKey::title,
                                            json::quoted(*title, json::Writer::Style::store));
        if (!saved)
            return say(tab, Tone::warning, "session",
                       "renamed for this process but not saved (" + std::string(saved.error().name) + ")");
        say(tab, Tone::info, "session", (same ? "already named " : "renamed to ") + quoted(*title));
    }

private:
    // That the store gave it with the first turn: no model had a better one.
    static std::string first_title(const AgentTab& tab) {
        const UserContent first{.text = agent::opening_prompt(*tab.session_now(), tab.first_prompt())};
        return sessions::title_from(first).title;
    }

    // Two sets of jobs, so that a person's request is not held up by the title that is sought
    // unasked. The report is about the unasked one only.
    struct Work {
        explicit Work(Loop& loop) : by_itself(loop), asked(loop) {}
        Jobs by_itself, asked;
        agent::ReportedTitle last;
    };
    // A new id first gets a null pointer from the map, which is filled here before anyone can see
    // it.
    Work& work_of(AgentId id) {
        auto& work = work_[id];
        if (!work) work = std::make_unique<Work>(face_.loop);
        return *work;
    }

    // False means that done was already called with the error, so callers must be ready for it to
    // run before this returns.
    bool start(Jobs& jobs, const AgentTab& tab, std::string text, bool latest,
               std::function<void(Result<std::string>)> done) {
        agent::TitleRequest request{.model = tab.model(), .text = std::move(text), .latest = latest};
        // The work takes along its own provider, settings snapshot and request, and reads nothing
        // from the tab while it runs. It copies done instead of moving it, since a failed start
        // needs it below.
        auto work = [provider = tab.provider(), settings = face_.settings->now(),
                     request = std::move(request), done](const Cancel& cancel) -> Jobs::Done {
            auto title = agent::suggest_title(*provider, settings->settings, request, cancel);
            return [done, title = std::move(title)] { done(title); };
        };
        auto started = jobs.start("title", std::move(work));
        if (!started) done(std::unexpected(started.error()));
        return started.has_value();
    }

    // Once the tab is found, each way out leaves a status and an end time in the report.
    void take(AgentId id, Result<std::string> title) {
        AgentTab* tab = face_.agents.find(id);
        if (!tab) return;
        auto note = [&](std::string_view status, std::string_view reason, std::string_view detail = {}) {
            agent::ReportedTitle& last = work_of(id).last;
            last.status = status;
            last.reason = reason;
            last.detail = detail;
            last.ended_ms = monotonic_ms();
            if (!reason.empty()) trace("title", "{}: {} {}", status, reason, detail);
        };
        if (!title) return note("failed", agent::title_failure(title.error()), title.error().name);
        if (!tab->store()) return note("dropped", "no_active_session");
        const std::string first = agent::opening_prompt(*tab->session_now(), tab->first_prompt());
        // Three outcomes: an error, false when a person's title is already there, or true when the
        // suggestion was stored. The tab's title changes only after the last, so a refused
        // suggestion never shows.
        const auto stored = agent::store_suggested_title(*tab->store(), first, *title);
        if (!stored) return note("failed", "install_failed", stored.error().name);
        if (!*stored) return note("dropped", "user_title_present");
        tab->set_title(std::move(*title));
        note("installed", {});
    }

    // The answer to a person's request may replace an existing title, unlike the one in take, so
    // it goes through rename.
    void take_asked(AgentId id, Result<std::string> title) {
        AgentTab* tab = face_.agents.find(id);
        if (!tab) return;
        if (!title) {
            const Error& error = title.error();
            return keep(*tab, agent::why_no_title(error), error == "NoTitle" ? "" : error.name);
        }
        rename(*tab, *title, true);
    }

    Face& face_;
    std::map<AgentId, std::unique_ptr<Work>> work_;
};

class NewTitles : public Feature {
public:
    explicit NewTitles(Face& face) : titles_(face.kept<Titles>()) {}
    void follow() override { titles_.name_new_ones(); }

private:
    Titles& titles_;
};

}  // namespace

void run_rename(Face& face, std::string_view title) {
    Titles& titles = face.kept<Titles>();
    AgentTab& tab = face.agents.shown();
    const AgentId id = face.agents.shown_id();
    if (!title.empty()) {
        // Work is stopped only for a title that rename will accept. A mistyped one would otherwise
        // end a running search and leave nothing in its place.
        if (agent::checked_title(title) && tab.store()) titles.stop(id);  // the person's wins
        return titles.rename(tab, title, false);
    }
    if (titles.naming(id)) return say(tab, Tone::info, "session", "already naming the session");
    if (!tab.store()) return say(tab, Tone::error, "session", "no active session to rename");
    // The excerpt can still be empty while the first turn runs; the first prompt then stands in
    // for it.
    std::string excerpt = tab.excerpt();
    if (excerpt.empty() && !tab.first_prompt().empty())
        excerpt = "User: " + tab.first_prompt();  // its turn runs, or has ended this moment
    if (excerpt.empty()) return say(tab, Tone::info, "session", "nothing to name yet: send a message first");
    titles.find(tab, id, std::move(excerpt));
}

agent::ReportedTitle last_titling(Face& face, AgentId agent) { return face.kept<Titles>().last(agent); }

std::unique_ptr<Feature> name_sessions(Face& face) { return std::make_unique<NewTitles>(face); }

}  // namespace zelk::tui
