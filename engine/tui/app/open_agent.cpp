/*
 * Opens sessions in the places that agents have on the screen, ends the agents that go, and builds
 * the words for starting the program anew. open_agent gathers what it needs into an Order, and a
 * job on the tab runs prepare with it; the function that the job returns then calls opened or
 * not_opened. While a new session gets ready for a place that is taken, its tab waits there as the
 * next one, and the id still finds the old tab. So whether agents.find(id) is the opening tab
 * itself tells a first opening from a replacement, and much here turns on that comparison. The old
 * tab has to be read before take_place hands its place over.
 */
#include "engine/tui/app/open_agent.h"

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <utility>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "base/upgrade/release.h"
#include "engine/agent/in_profile.h"
#include "engine/agent/session_setup.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/config/profiles/profile.h"
#include "engine/config/release_source.h"
#include "engine/config/words.h"
#include "engine/conversation/image.h"
#include "engine/policy/remembered.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/sessions/list/hosts.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/workshop.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/bring_back.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/start_notices.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/transcript/whole_conversation.h"
#include "engine/tui/updates/relaunch.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// 1 << 20 is 1,048,576. The early look at a saved session passes it to read_last_turns; the look
// at a compacted one passes 0 instead.
constexpr uint64_t kLongLog = 1 << 20;  // takes its time to read

// An agent that is on its way: the place that it will take, and itself, which has its place's id only then.
struct Opening {
    // The tab is a plain pointer that owns nothing. It is either the one that the id finds, or the
    // next one that waits for that place.
    AgentId id{};
    AgentTab* tab{};
    AgentToOpen wanted;
};

// One summary anywhere in the history is enough. An empty history counts as not compacted.
bool is_compacted(const History& history) {
    return std::ranges::any_of(
        history, [](const auto& entry) { return std::holds_alternative<CompactedSummary>(*entry); });
}

// What the launch asked for, as the person has changed it since. What no flag named stays with the session.
config::RunOverrides overrides_now(const Face& face) {
    // It starts from a copy of the launch flags, and a tab that hasn't opened yet has nothing
    // newer to put in.
    config::RunOverrides now = face.launch.flags.overrides;
    const AgentTab& tab = face.agents.shown();
    if (!tab.is_open()) return now;
    const ModelChoice& model = tab.model();
    // Unlike the fields below, the mode is filled in even when no flag named one.
    now.permission_mode = tab.access()->now()->mode;
    // Provider and model go as a pair: after a launch that named just a model, both are taken from
    // the tab, so that the model isn't combined with another provider than the one in use.
    if (now.provider || now.model) {
        now.provider = model.provider;
        now.model = model.model;
    }
    if (now.effort) now.effort = model.effort;
    // One of the two flags is enough for both to be written, so that a switch from one to the
    // other since the launch isn't undone by the old flag.
    if (now.fast_mode || now.ultrafast_mode) {
        now.fast_mode = model.fast_mode;
        now.ultrafast_mode = model.ultrafast_mode;
    }
    return now;
}

// They end beside the loop. The tabs themselves go once what runs now has returned: it may be their own work.
// What their jobs found has no place any more.
void end_agents(Face& face, std::vector<std::unique_ptr<AgentTab>> tabs) {
    // The jobs stop before the work is taken out of the tab. A tab without work has no session to
    // end, and is merely let go.
    for (std::unique_ptr<AgentTab>& tab : tabs) {
        tab->stop_jobs();
        std::shared_ptr<AgentWork> work = tab->take_work();
        if (work) {
            // The promise tells whoever opens the same session again that it has been given back:
            // open_agent fetches the future by session id, and prepare waits for it. It is shared
            // between the job and the failed start below.
            auto over = std::make_shared<std::promise<void>>();
            face.agents.note_ending(tab->session_id(), over->get_future());
            auto end = [work, over](const Cancel&) -> Jobs::Done {
                // A failed save is traced and no more. The promise is fulfilled either way, or a
                // later opening of this session would wait for good.
                if (auto ended = work->end(); !ended)
                    trace("tui", "a session isn't saved whole: {}", ended.error().name);
                // This comes before the end hooks, so that an opening that waits for the session
                // doesn't wait for them as well.
                over->set_value();
                agent::end_hooks(*work->worker().session(), "other", {});
                return {};
            };
            // Without a job nobody else would fulfil the promise, so it is done here. The last
            // references to the work go with this round of the loop.
            if (!face.jobs.start("end", end)) over->set_value();  // its last owner ends it
        }
        // The posted function does nothing but hold the tab, which is destroyed along with it.
        // Until then, pointers to the tab that callers further up still hold stay good.
        face.loop.post([gone = std::shared_ptr<AgentTab>(std::move(tab))] {});
    }
}

// A session that shows already stays when another one can't be had.
void not_opened(Face& face, const Opening& opening, const Error& error) {
    // Three cases follow: the place's own first session failed, a new place beside the others
    // failed, or a replacement failed while the old session is still there.
    AgentTab* before = face.agents.find(opening.id);
    // With nothing to fall back on, the program exits with the error, unless the caller gave a
    // function of its own for failures.
    if (before == opening.tab && opening.wanted.replaces) {  // there never was one
        if (opening.wanted.failed) return opening.wanted.failed(error);
        face.exit = Face::Exit{.failure = error};
        return;
    }
    std::vector<std::unique_ptr<AgentTab>> gone;
    // The place was made for this session alone, so it goes again. remove can refuse, and then
    // there is nothing to end.
    if (before == opening.tab) {
        if (auto removed = face.agents.remove(opening.id)) gone = std::move(*removed);
    } else {
        // The old agent stays. What was typed for the new one goes back to its composer, commands
        // as their plain text too, and the waiting tab is taken out of the place by setting no
        // next one.
        before->stay();
        for (const auto& [prompt, is_command] : opening.tab->queue().take_held()) before->bring_back(prompt);
        gone.push_back(face.agents.set_next(opening.id, nullptr));
    }
    if (opening.wanted.failed) {
        opening.wanted.failed(error);
    } else {
        // The first text that isn't empty wins: the busy session, a missing model, the error's own
        // text, a credential problem, and last a general sentence that depends on whether it was a
        // fork.
        std::string text = error == "SessionBusy"
                               ? "This session is open in another zelk. Close it there first."
                               : config::missing_model_text(error.name);
        if (text.empty()) text = error.text;
        if (text.empty()) text = providers::credential_error_text(error.name);
        if (text.empty())
            text = opening.wanted.forked ? "Unable to fork the session." : "Unable to resume this session.";
        // It is said in the tab that shows now, which needn't be the place that failed, as that
        // one may have been removed above.
        say(face.agents.shown(), Tone::error, "session", text, error_notice(error.name));
    }
    // This comes last because the opening tab may be among those that go, and its queue was read
    // above.
    end_agents(face, std::move(gone));
}

// Prompts that the last process accepted and never came to.
struct Undelivered {
    // The first list still has the prompts' content; of the lost ones there are just the input
    // ids.
    std::vector<UserContent> prompts;
    std::vector<uint64_t> lost;
    size_t lost_images{};
};
void put_back(AgentTab& tab, const Undelivered& undelivered) {
    // Both kinds of ids are collected: of prompts that return to the composer and of those whose
    // content is lost. The queue keeps them together as undelivered.
    std::vector<uint64_t> inputs = undelivered.lost;
    for (const UserContent& input : undelivered.prompts) {
        tab.bring_back(input);
        inputs.push_back(input.input_id);
    }
    // Lost images were counted on the prompts themselves, so where there are no prompts there is
    // no image to report either.
    if (inputs.empty()) return;
    tab.queue().keep_undelivered(inputs);

    std::string text;
    // Joins sentences with one space, and puts none before the first.
    auto add = [&](std::string_view sentence) { text.append(text.empty() ? "" : " ").append(sentence); };
    auto add_lost = [&](size_t count, std::string_view what) {
        if (count) add(counted(count, what) + " could not be restored.");
    };
    if (const size_t count = undelivered.prompts.size())
        add(agent::undelivered_text(count) +
            (count == 1 ? ". It is back in the composer." : ". They are back in the composer."));
    add_lost(undelivered.lost.size(), "prompt");
    add_lost(undelivered.lost_images, "image");
    // Sending a prompt that came back isn't the same as going on with the broken turn, so the hint
    // is given just when both are there.
    if (tab.broken_off() && !undelivered.prompts.empty())
        add("To go on with the turn that broke off, clear it first.");
    say(tab, Tone::info, "session", text);
}

// Their files may be gone.
size_t drop_lost_images(std::vector<UserContent>& prompts) {
    // An image counts as lost when it can't be loaded, and is erased from its prompt. The prompt
    // itself stays, even without images. Two prompts that lose one and two images give 3.
    size_t lost = 0;
    for (UserContent& prompt : prompts)
        lost +=
            std::erase_if(prompt.images, [](const auto& image) { return !conversation::load_image(image); });
    return lost;
}

// What the job hands to the loop. It is shared because the opening may be put off until the old
// agent makes way; opened moves the parts out, so it serves for one opening.
struct Prepared {
    agent::PreparedSession session;
    LastTurns shown;  // none: the model has the whole conversation
    sessions::SessionsBeside beside;
    std::string without_profile;  // why it isn't back in its own
    size_t lost_images{};         // of prompts that were never delivered
};

// It goes on with the model and the mode that the person had chosen. `before`: whose place it takes, or
// itself.
void take_choices(const Face& face, const Opening& opening, const AgentTab& before,
                  agent::AgentSession& session) {
    // When nothing is replaced, `before` is the opening tab itself and has no choices to give, so
    // the tab that shows is the model to follow.
    const bool replaces = &before != opening.tab;
    // A profile counts in two ways. In a new place, one that names a model or an effort keeps its
    // own route. In a replacement, its mode stands just when it names one, differs from the
    // profile before, and no launch flag set a mode; otherwise the old agent's mode carries over.
    const auto& profile = session.setup.profile;
    const bool chooses = !replaces && profile && (!profile->model.empty() || profile->effort);
    const AgentTab& like = replaces ? before : face.agents.shown();
    // A saved session keeps the route that it was prepared with. At the first opening the tab to
    // follow is this one, not open yet, so the prepared route stays as well.
    if (!opening.wanted.saved && like.is_open() && !chooses) {
        session.route.model = like.model();
        session.route.provider = like.provider();
    }
    if (opening.wanted.left) session.access->set_mode(opening.wanted.left->mode);
    // In the same profile it stays as the person has changed it.
    if (replaces && (!profile || !profile->permission_mode || profile->name == before.profile() ||
                     face.launch.flags.overrides.permission_mode))
        session.access->set_mode(before.access()->now()->mode);
}

// What ended with the agent whose place another one takes.
struct LeftBehind {
    // Collected while the old agent is still in its place, and said by opened once the new
    // transcript can take notices.
    std::string prompts;              // that were never sent; empty: none
    std::optional<std::string> wish;  // for a model
    size_t subagents{};
    bool monitors{}, commands{};
};
// Looks at the old agent first, then has it leave, then moves the draft over, and swaps the tabs
// last. The counts have to be taken while its workshop and the tabs below can still be reached
// through the list.
LeftBehind take_place(Face& face, const Opening& opening, AgentTab& before) {
    std::vector<AgentTab*> below;
    for (const Agents::Entry& entry : face.agents.all())
        if (entry.id != opening.id && face.agents.below(entry.id, opening.id))
            below.push_back(entry.tab.get());
    LeftBehind left;
    // Subagents that are idle aren't counted, though they leave with the others further down.
    left.subagents = static_cast<size_t>(std::ranges::count_if(below, &AgentTab::running));
    const auto monitors = before.is_open() ? before.workshop().monitors : nullptr;
    left.monitors = monitors && !monitors->list().empty();
    // Commands that are to go on aren't looked up, so they can't be reported as stopped.
    const auto jobs = before.is_open() && !opening.wanted.keeps_commands ? before.workshop().jobs : nullptr;
    left.commands = jobs && !jobs->running().empty();
    before.queue().withdraw_undelivered();  // they go along, as a draft
    // Unsent prompts of the agent and of the subagents below it are added up into one text.
    UnsentPrompts unsent = before.leave();
    for (AgentTab* subagent : below) unsent += subagent->leave();
    left.prompts = unsent_prompts_text(unsent);
    left.wish = before.models().drop_wish("you left this chat");
    // The draft moves before the queued prompt is brought back, so the latter joins the composer
    // that already has the draft.
    opening.tab->prompt().take_draft(before.prompt());
    if (const auto prompt = before.queue().take_along()) opening.tab->bring_back(*prompt);
    // From here on the id finds the new tab. The old ones end beside the loop and are destroyed
    // later, so the reference in opened outlives this call.
    end_agents(face, face.agents.take_next(opening.id));
    return left;
}

// Puts a prepared session into its tab. Choices and leftovers come from the old agent first, then
// the tab opens, then come the notices, and what the person typed meanwhile is sent after them.
void opened(Face& face, const Opening& opening, const std::shared_ptr<Prepared>& ready) {
    AgentTab& tab = *opening.tab;
    AgentTab& before = *face.agents.find(opening.id);
    const bool fresh = !opening.wanted.saved, replaces = &before != &tab;
    agent::PreparedSession& prepared = ready->session;
    // Trouble with the credentials of a place's first session is taken out here, so that the tab
    // doesn't get it with the rest; the account welcome near the end shows it. In the other cases
    // it stays with the prepared session.
    const std::string trouble =
        !replaces && opening.wanted.replaces ? std::exchange(prepared.credential_trouble, {}) : "";
    // Taken out before anything else can touch the queue, and sent further down, when the session
    // is open and can accept prompts.
    const std::deque<PromptQueue::Held> held = tab.queue().take_held();
    // Settled before the swap and before show_agent, which can change what shows.
    const bool shows = !replaces || face.agents.shown_id() == opening.id;  // else another one does by now
    // The old agent must still be there for its model and mode to be read, so this goes before
    // take_place.
    take_choices(face, opening, before, prepared.session);
    const LeftBehind behind = replaces ? take_place(face, opening, before) : LeftBehind();
    if (replaces && shows) face.screen.start_below();
    const bool first = !replaces && opening.wanted.replaces;  // in its place, and what is open there stays
    // A first opening leaves open menus alone unless it was chosen in one, and a session behind
    // the others doesn't close what the person has open.
    if (shows && (!first || opening.wanted.chosen) && !opening.wanted.behind) face.layers.close_menus();
    if (!opening.wanted.replaces && !opening.wanted.behind) show_agent(face, opening.id);

    // These are moved out now because the whole prepared session is moved into the tab next.
    const Undelivered undelivered{.prompts = std::move(prepared.loaded.open_inputs),
                                  .lost = std::move(prepared.loaded.lost_inputs),
                                  .lost_images = ready->lost_images};
    // After this the prepared session is empty, and the tab is what has to be asked.
    tab.open(std::move(prepared), ready->shown.turns, ready->shown.begin);
    const LeftAgent* left = opening.wanted.left;  // by the program before an update
    // The view is taken up where it was just when this agent is the one that shows, so the update
    // is told once, there, and not by the others that come back.
    if (left && left->shown && face.agents.shown_id() == opening.id) {
        face.screen.go_on(tab.transcript(), *left->shown);
        const upgrade::Build now = upgrade::this_build();
        const std::string page = config::release_page(now, {});
        say(tab, Tone::info, "update",
            "zelk has been updated to " + upgrade::release_name(now) +
                (page.empty() ? "" : (now.dev ? " · changes: " : " · notes: ") + page));
    }
    if (!behind.prompts.empty()) say(tab, Tone::info, "session", behind.prompts);
    if (behind.wish) say(tab, Tone::warning, "model", *behind.wish);
    if (replaces && fresh) say(tab, Tone::info, "session", "a new one begins");
    // The jobs are the same ones that the old agent had, handed over in the Order. They are told
    // of the new session so that they go on under it.
    if (const auto& jobs = tab.workshop().jobs;
        opening.wanted.keeps_commands && jobs && !jobs->running().empty()) {
        jobs->change_session();
        say(tab, Tone::info, "session", "commands that run go on; /new ends them");
    }
    if (behind.commands) say(tab, Tone::info, "session", "commands that still ran were stopped");
    if (behind.monitors) say(tab, Tone::info, "monitor", "monitors of the earlier conversation were stopped");
    if (behind.subagents) say(tab, Tone::info, "session", stopped_subagents_text(behind.subagents));
    if (!replaces && !left && (!first || face.launch.resume))
        for (Notice& notice : start_notices(*face.settings->now(), face.workspace, first))
            tab.transcript().add_notice(std::move(notice));
    // With a title such as "Parser", the notice is headed "session resumed" and reads "Parser";
    // without one it has no heading and reads "session resumed". A fork is named as such even if
    // it has no turns yet.
    if (const auto& original = opening.wanted.forked; original || (!fresh && !left && tab.was_used())) {
        const std::string_view what = original ? "session forked" : "session resumed";
        say(tab, Tone::info, tab.title().empty() ? "" : what, tab.title().empty() ? what : tab.title());
        // An empty id still marks a fork, but gives no session to point back to.
        if (original && !original->empty())
            say(tab, Tone::info, "", "Resume the original session with:\nzelk --resume " + *original);
    }
    if (!opening.wanted.notice.empty()) say(tab, Tone::info, "session", opening.wanted.notice);
    // They go in the order in which they were typed. What shows is looked at anew for each
    // command, since one before it may have switched to another agent.
    for (const auto& [prompt, is_command] : held) {
        if (!is_command)
            tab.submit(prompt);
        else if (&face.agents.shown() == &tab)
            run_command(face, *parse_command(prompt.text));
        else  // it would run where the person is now
            say(tab, Tone::info, "command", prompt.text + " didn't run: you had left this screen");
    }
    // Brought back after the held prompts were sent, so that it is left in the composer and not
    // sent with them.
    if (opening.wanted.draft) tab.bring_back(*opening.wanted.draft);
    put_back(tab, undelivered);
    if (!ready->without_profile.empty()) say(tab, Tone::error, "instances", ready->without_profile);
    // A prompt says it, too.
    if (!trouble.empty() && !contains(held, false, &PromptQueue::Held::is_command))
        Accounts(face, opening.id).welcome(trouble);
    // What was open beside the session is filled in just when a saved one is resumed in its own
    // place.
    bring_back_others(face, ready->beside);
}

// The job gets its own copy of this, gathered on the loop, so that prepare needn't look at tabs
// that may change meanwhile.
struct Order {
    std::optional<sessions::SessionSelector> saved;
    std::shared_ptr<config::ActiveSettings> settings;
    config::RunOverrides overrides;
    std::string profile;
    bool profile_sets_mode{};
    bool resumes{}, profile_is_chosen{};  // resumes: with what was open beside it, in the profile that it had
    tools::Workshop beside;
    std::shared_future<void> given_back;                           // the same session, by who had it before
    std::shared_ptr<const policy::RememberedDecisions> decisions;  // that a new one goes on with
};

// In no other one, which may allow more, without a word.
void go_on_in_profile(Order& order, Prepared& prepared) {
    // An explicit choice wins, and so does having nothing to change. Otherwise the recorded
    // profile is loaded once to see whether it can be used: recorded "strict" and ordered "" gives
    // "strict" if it loads, and else the order stays as it is, with a text that opened shows.
    const std::string& had = prepared.beside.profile;
    if (order.profile_is_chosen || had.empty() || had == order.profile) return;
    auto found = agent::load_profile(order.settings->workspace(), had);
    if (found) {
        order.profile = had;
        return;
    }
    prepared.without_profile = fmt::format("Couldn't use profile '{}', which this session ran in: {}.", had,
                                           error_notice(found.error()));
    prepared.beside.host.clear();  // the record stays as it is, for when the profile is back
}

// Runs inside the job. A step that fails returns its error at once through TRY, and the loop then
// calls not_opened.
Result<std::shared_ptr<Prepared>> prepare(Order order, const std::function<void(const LastTurns&)>& show,
                                          const agent::Tell& tell, const Cancel& cancel) {
    auto prepared = std::make_shared<Prepared>();
    std::optional<agent::StoredSession> stored;
    // The same session may still be ending here. Opened before it is given back, it would be taken
    // for busy.
    if (order.given_back.valid()) order.given_back.wait();
    if (order.saved) {
        std::shared_ptr<sessions::OpenSession> store = TRY(agent::open_saved(*order.saved, tell));
        // The last turns are shown before the full load, so that there is something to read while
        // that goes on.
        show(read_last_turns(*store, kLongLog, cancel));
        auto loaded = TRY(store->load());
        if (order.resumes) {
            // Must come before the session is prepared, since it can change the profile in the
            // order.
            prepared->beside = sessions::take_sessions_beside(state_path("hosts"), store->id());
            go_on_in_profile(order, *prepared);
        }
        stored = {std::move(store), std::move(loaded)};
    }
    prepared->session = TRY(agent::prepare_session({.settings = std::move(order.settings),
                                                    .surface = Surface::interactive,
                                                    .overrides = std::move(order.overrides),
                                                    .stored = std::move(stored),
                                                    .profile = std::move(order.profile),
                                                    .profile_sets_mode = order.profile_sets_mode,
                                                    .beside = std::move(order.beside),
                                                    .base_prompt = {},
                                                    .system_texts = {}},
                                                   cancel));
    const agent::AgentSession& session = prepared->session.session;
    // Decisions are applied to the running access and also stored with the session. Without a
    // store there is nothing to fail; if storing fails, they hold for this process and that is
    // traced.
    if (order.decisions) {
        session.access->set_remembered(order.decisions);
        using Key = sessions::SessionSettingKey;
        if (auto kept = session.store ? session.store->set(Key::permissions, order.decisions->json())
                                      : Result<void>();
            !kept)
            trace("tui", "decisions don't outlast this process: {}", kept.error().name);
    }
    // The loaded history has the summary in place of earlier turns, so the turns to show are read
    // from the store. Without a store the transcript shows what the model has.
    if (session.store && is_compacted(session.dialogue.history))
        prepared->shown = read_last_turns(*session.store, 0, cancel);  // people still want what it lost
    // Done here because it loads the image files, which would hold up the loop.
    prepared->lost_images = drop_lost_images(prepared->session.loaded.open_inputs);
    return prepared;
}

}  // namespace

std::string stopped_subagents_text(size_t count) {
    return count == 1 ? "stopped 1 running subagent task; the subagent stays in the previous session"
                      : fmt::format(
                            "stopped {} running subagent tasks; the subagents stay in the previous "
                            "session",
                            count);
}

sessions::SessionSelector saved_session(std::string id) {
    return {
        .kind = sessions::SessionSelector::Kind::by_id, .id = std::move(id), .host = Surface::interactive};
}

// Decides first which tab will open: a new one in a new place, a new one that waits behind an open
// session, or the place's own tab if that never opened.
void open_agent(Face& face, AgentToOpen wanted) {
    Opening opening{.id = wanted.replaces, .tab = face.agents.find(wanted.replaces)};
    if (!opening.tab || opening.tab->is_open()) {
        auto tab = std::make_unique<AgentTab>(face);
        AgentTab* next = tab.get();
        if (!opening.tab) {
            opening.id = face.agents.add(std::move(tab));
        } else if (auto other = face.agents.set_next(opening.id, std::move(tab))) {
            // An earlier replacement was still on its way. Its callback is cleared, so that it
            // can't open in this place later, and the prompts typed for it move to the new one in
            // their order.
            face.agents.find(opening.id)->make_way({});  // it waited for that
            for (PromptQueue::Held& one : other->queue().take_held()) next->queue().hold(std::move(one));
            std::vector<std::unique_ptr<AgentTab>> gone;
            gone.push_back(std::move(other));
            end_agents(face, std::move(gone));
        }
        opening.tab = next;
    }
    // The tab itself is still opening something else, so that job is stopped before a new one
    // starts on it.
    if (opening.tab->opening().running()) {  // another session was on its way here
        opening.tab->opening().stop();
        if (face.launch.resume) opening.tab->transcript().load({});  // it may show already
    }
    opening.wanted = std::move(wanted);
    // Only a resumed session in its own place brings back what stood beside it. One that goes on
    // after an update doesn't, and a mode flag from the launch outranks the profile's mode.
    Order order{.saved = opening.wanted.saved,
                .settings = face.settings,
                .overrides = overrides_now(face),
                .profile = {},
                .profile_sets_mode = !face.launch.flags.overrides.permission_mode,
                .resumes = opening.wanted.saved && !opening.wanted.left && opening.wanted.replaces,
                .profile_is_chosen = opening.wanted.profile || !face.launch.flags.profile.empty(),
                .beside = {},
                .given_back = {},
                .decisions = {}};
    // Remembered decisions pass from an open agent to a new session that takes its place. A saved
    // session doesn't get them.
    if (const AgentTab* like = face.agents.find(opening.id);
        !opening.wanted.saved && like != opening.tab && like->is_open())
        order.decisions = like->access()->now()->remembered;
    // Looked up by what is replaced and not by the opening's id: a place that was just added has
    // nothing before it, and so falls through to the launch profile.
    const AgentTab* left = face.agents.find(opening.wanted.replaces);
    order.profile = opening.wanted.profile    ? *opening.wanted.profile
                    : left && left->is_open() ? left->profile()
                                              : face.launch.flags.profile;
    // The new agent shares these with the one that shows, whichever place it opens in.
    if (const AgentTab& shows = face.agents.shown(); shows.is_open())
        order.beside = {.login = shows.workshop().login,
                        .settings = shows.workshop().settings,
                        .skills = shows.workshop().skills};
    if (opening.wanted.keeps_commands && left && left->is_open()) order.beside.jobs = left->workshop().jobs;
    // Where this session is ending, prepare waits for it; a future that isn't valid is skipped
    // there.
    if (order.saved) order.given_back = face.agents.ending(order.saved->id);
    // Early turns may be loaded just into a tab that holds its place already. For a replacement
    // the old session still shows.
    const bool shows_early = face.agents.find(opening.id) == opening.tab && !opening.wanted.left;
    auto started = opening.tab->opening().start(
        "open", [&face, opening, order, shows_early](const Jobs::Running& running) -> Jobs::Done {
            auto show = [&](const LastTurns& last) {
                if (last.turns.empty() || !shows_early) return;
                running.tell([&face, tab = opening.tab, last,
                              tools = tools::built_in_tools(tools::make_workshop(order.settings))] {
                    tab->transcript().set_tools(tools, face.workspace);
                    tab->transcript().load(last.turns, last.begin);
                });
            };
            auto tell = [&](std::string_view text) {
                // The text is copied, because the view may not last until the loop gets to it.
                running.tell([tab = opening.tab, said = std::string(text)] {
                    say(*tab, Notice::Tone::info, "session", said);
                });
            };
            auto ready = prepare(order, show, tell, running);
            return [&face, opening, ready] {
                if (!ready) return not_opened(face, opening, ready.error());
                // Looked up again, since the place may have changed hands while the job ran.
                AgentTab* before = face.agents.find(opening.id);
                if (before == opening.tab || !before->running()) return opened(face, opening, *ready);
                // An agent in the middle of a turn is told to leave, and the opening goes on when
                // it makes way, not before.
                before->leave();
                before->make_way([&face, opening, ready] { opened(face, opening, *ready); });
            };
        });
    // No thread for the job ends the same way as a session that can't be opened.
    if (!started) not_opened(face, opening, started.error());
}

void show_agent(Face& face, AgentId id) {
    // Choosing what shows already changes nothing, so open menus stay; an id that is gone is
    // ignored.
    if (id == face.agents.shown_id() || !face.agents.find(id)) return;
    face.agents.show(id);
    face.layers.close_menus();
    face.screen.start_below();
}

// Nothing is said about unsent prompts here, in contrast to close_agent.
void forget_agent(Face& face, AgentId id) {
    const AgentId shown = face.agents.shown_id();
    auto gone = face.agents.remove(id);
    if (face.agents.shown_id() != shown) face.screen.start_below();
    if (gone) end_agents(face, std::move(*gone));
}

bool close_agent(Face& face, AgentId id) {
    // A subagent is closed through its team, in a job. True is returned even if that couldn't
    // start, since the failure is traced and the agent isn't the last one.
    if (const AgentTab* tab = face.agents.find(id); tab && tab->child()) {
        auto started = face.jobs.start("close", [child = *tab->child()](const Cancel&) -> Jobs::Done {
            if (auto closed = child.team->close(child.id); !closed)
                trace("tui", "{} isn't closed: {}", child.name, closed.error().name);
            return [] {};  // its place goes once the loop looks
        });
        if (!started) trace("tui", "a subagent isn't closed: {}", started.error().name);
        return true;
    }
    const AgentId shown = face.agents.shown_id();
    auto gone = face.agents.remove(id);
    if (!gone) return false;
    if (face.agents.shown_id() != shown) face.screen.start_below();
    UnsentPrompts unsent;
    // They leave before end_agents takes them over, as what they hadn't sent can't be asked for
    // afterwards.
    for (const std::unique_ptr<AgentTab>& tab : *gone) unsent += tab->leave();
    // Said after the removal, so that it lands in a tab that is still there.
    if (const std::string text = unsent_prompts_text(unsent); !text.empty())
        say(face.agents.shown(), Tone::info, "session", text);
    end_agents(face, std::move(*gone));
    return true;
}

AgentTab* ready_agent(Face& face) {
    AgentTab& tab = face.agents.shown();
    if (tab.is_open()) return &tab;
    say(tab, Tone::info, {}, "The session is still opening.");
    return nullptr;
}

void start_again_updated(Face& face, std::string_view commit) {
    // The order counts: forwarded flags, then current choices, then the command. A known commit
    // follows "--upgrade-relaunch" directly as its value; text that isn't a commit is left out.
    std::vector<std::string> words = face.launch.flags.forwarded;
    std::ranges::copy(config::run_flag_words(overrides_now(face)), std::back_inserter(words));
    words.insert(words.end(), {"resume", face.agents.all().front().tab->session_id(), "--upgrade-relaunch"});
    if (upgrade::is_commit(commit)) words.emplace_back(commit);
    face.exit = Face::Exit{.restart = std::move(words), .folder = face.workspace, .updated = true};
}

void start_again(Face& face, std::string folder, std::string session) {
    std::vector<std::string> words = face.launch.flags.forwarded;
    std::ranges::copy(config::run_flag_words(overrides_now(face)), std::back_inserter(words));
    words.insert(words.end(), {"--resume", session});
    Face::Exit exit{.restart = {}, .folder = std::move(folder)};
    // As long as the tab isn't open, the launch's first prompt hasn't been sent. It goes along if
    // the launch named this very session by id; otherwise a reason is kept for the person.
    if (AgentTab& tab = face.agents.shown(); face.launch.prompt && !tab.is_open()) {
        (void)tab.queue().take_held();  // it is among these
        const auto& wanted = face.launch.resume;
        const bool named = wanted && wanted->kind == config::ResumeTarget::Kind::session_id;
        if (named && wanted->text == session) {
            exit.prompt = *face.launch.prompt;
            // Behind "--", a prompt that begins with a dash isn't read as a flag.
            words.insert(words.end(), {"--", exit.prompt});
        } else {
            exit.unsent = named ? "the first prompt of the launch was for another session, so it was not sent"
                                : "the launch named no session, so its first prompt was not sent";
        }
    }
    exit.restart = std::move(words);
    // Moved last, because the comparison above still needs it.
    exit.session = std::move(session);
    face.exit = std::move(exit);
}

}  // namespace zelk::tui
