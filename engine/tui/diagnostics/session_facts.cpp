/*
 * Collects what a report tells about the shown session, the other agents and the screen, in two
 * steps. gather_facts() reads the live objects on the loop and takes the conversation over as it
 * stands. take_texts() works on that value alone, so it can run elsewhere, and does the long part:
 * it makes one list of texts, oldest first, and leaves out old turns once the size is reached.
 */
#include "engine/tui/diagnostics/session_facts.h"

#include <algorithm>
#include <ranges>

#include "engine/agent/context/context_memory.h"
#include "engine/agent/questions.h"
#include "engine/agent/subagents/team.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/rename.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using Outcome = agent::TurnEnd::Outcome;

// Of several approvals the first one is kept, while questions are all listed with the number of
// their options. Whatever is neither gets a fixed text and 0 options.
void add_question(const agent::Questions::Waiting& waiting, agent::SessionFacts& facts) {
    if (const auto* approval = std::get_if<policy::ApprovalRequest>(waiting.asked.get())) {
        if (facts.wants_leave.empty()) facts.wants_leave = agent::asked_action(*approval);
    } else if (const auto* questions = std::get_if<std::vector<tools::UserQuestion>>(waiting.asked.get())) {
        for (const tools::UserQuestion& question : *questions)
            facts.questions.push_back({question.question, question.options.size()});
    } else {
        facts.questions.push_back({"an MCP server asks", 0});
    }
}

// The order of the tests decides, as several can hold at once: a running tab with an approval in
// front is "needs_approval", not "working". Only the first question is looked at, and the last
// outcome counts just for a tab that neither runs nor waits for the person.
std::string_view state_of(const AgentTab& tab) {
    if (const auto asked = tab.questions(); !asked.empty())
        return std::holds_alternative<policy::ApprovalRequest>(*asked.front().asked) ? "needs_approval"
                                                                                     : "has_question";
    if (tab.needs_person()) return "needs_you";
    if (tab.running()) return tab.status().trouble ? "waiting" : "working";
    if (!tab.last_outcome()) return "idle";
    return tab.last_outcome() == Outcome::failed        ? "failed"
           : tab.last_outcome() == Outcome::interrupted ? "stopped"
                                                        : "finished";
}

agent::ReportedAgent reported(const AgentTab& tab) {
    agent::ReportedAgent agent{.session_id = tab.session_id(),
                               .name = tab.child() ? tab.child()->name : std::string(),
                               .profile = tab.is_open() ? tab.profile() : std::string(),
                               .title = tab.title(),
                               .status = tab.status().trouble ? tab.status().trouble->message : std::string(),
                               .state = state_of(tab),
                               .model = tab.model(),
                               .member = {}};
    // A child finds itself among its team's members by session id; without a match, member stays
    // as it was made.
    if (tab.child())
        for (agent::Team::Member& member : tab.child()->team->members())
            if (member.id == tab.session_id()) agent.member = std::move(member);
    return agent;
}

// Lists a turn in the order it happened: the user's text, for each step the assistant's words and
// then its calls, and last the answer. Words within a step carry the time 0, since none is at hand
// for them; empty texts are dropped.
void add_turn(const Turn& turn, std::vector<agent::ReportedText>& texts) {
    const TurnSummary times = turn.execution.turn_summary.value_or(TurnSummary());
    auto add = [&](std::string_view kind, std::string text, int64_t at_ms) {
        if (!text.empty()) texts.push_back({kind, std::move(text), at_ms});
    };
    add("user", turn.user.text, times.started_at_ms);
    for (const ToolStep& step : turn.execution.tool_steps) {
        add("assistant", step.assistant.text, 0);
        for (size_t i = 0; i < step.assistant.tool_calls.size(); ++i) {
            const ToolCall& call = step.assistant.tool_calls[i];
            std::string text = call.name + " " + call.arguments_json;
            // Results belong to calls by their position. With three calls and two results, the
            // third is listed with its name and arguments alone and the time 0.
            const ToolResult* result = i < step.tool_results.size() ? &step.tool_results[i] : nullptr;
            if (result) text += "\n" + result->output;
            add("raw", std::move(text), result ? result->created_at_ms : 0);
        }
    }
    add("assistant", turn.assistant.text, times.completed_at_ms);
}

}  // namespace

GatheredFacts gather_facts(Face& face) {
    const AgentTab& tab = face.agents.shown();
    GatheredFacts gathered;
    agent::SessionFacts& facts = gathered.facts;
    facts.session_id = tab.session_id();
    facts.workspace = face.workspace;
    facts.title = tab.title();
    facts.model = tab.model();
    facts.running = tab.running();
    facts.stopping = tab.stopping();
    facts.interrupted = tab.last_outcome() == Outcome::interrupted;
    facts.titling = last_titling(face, face.agents.shown_id());
    facts.model_info = tab.models().info(tab.model().model);
    facts.waiting_prompts = tab.queue().texts();
    for (const AgentTab::Question& question : tab.questions()) add_question(question, facts);
    for (const ImageAttachment& image : face.agents.shown().prompt().composer().images())
        facts.images.push_back({image.media_type, image.path});
    const agent::TurnPhase phase = tab.status().phase;
    // A turn that is in another phase, though running, doesn't count as answering.
    facts.answers =
        tab.running() && (phase == agent::TurnPhase::thinking || phase == agent::TurnPhase::generating);
    if (const auto call = face.agents.shown().transcript().running_call()) facts.activity = call->title;
    for (const Agents::Entry& entry : face.agents.all()) facts.agents.push_back(reported(*entry.tab));
    facts.settings = face.settings->now();
    if (tab.is_open()) {
        if (const auto session = tab.session_now(); session && !tab.running())  // else the turn reads them
            if (const auto& memory = session->dialogue.memory)
                facts.rules_bytes = memory->instructions.text.size();
        facts.permissions = tab.access()->now();
        facts.workshop = tab.workshop();
    }
    // Has to come before the screen's facts, which take stream_chunks from it. Joining the texts
    // is left to take_texts(), to keep the loop free.
    gathered.texts = face.agents.shown().transcript().texts();

    // Not const, so that its rows and events can be moved out below.
    ScreenReport screen = face.screen.report();
    facts.screen = {.columns = screen.size.columns,
                    .rows = screen.size.rows,
                    .top = screen.top,
                    .bottom = screen.bottom,
                    .cursor_row = screen.cursor.row,
                    .cursor_column = screen.cursor.column,
                    .cursor_visible = screen.cursor_shown,
                    .synchronized = screen.synchronized,
                    .above = screen.above,
                    .all = screen.all,
                    .above_of_block = screen.above_of_block,
                    .final = face.agents.shown().transcript().final_rows(),
                    .laid_out_for = screen.laid_out_for,
                    .placed = screen.placed,
                    .searching = screen.searching,
                    .waits = screen.waits,
                    .behind = screen.behind,
                    .text = std::move(screen.rows),
                    .events = {},
                    .ansi_bytes = screen.bytes,
                    .redraws = screen.redraws,
                    .debounced_resizes = screen.debounced_resizes,
                    .footer_updates = screen.bottom_changes,
                    .stream_chunks = gathered.texts.answer_pieces};
    for (ScreenEvent& event : screen.events)
        facts.screen.events.push_back({event.at_ms, event.sequence, event.kind, std::move(event.detail)});
    return gathered;
}

// Walks from the newest text to the oldest, so that the limit hits the oldest turns, and turns the
// list round at the end. The size is tested before a turn and never within one: at one byte under
// 8,388,608 the next turn still goes in whole, and the turns before it are only counted in
// turns_left_out.
agent::SessionFacts take_texts(GatheredFacts gathered) {
    constexpr size_t kMostBytes = 8 << 20;  // of a conversation, whose newest part tells most
    std::vector<agent::ReportedText>& texts = gathered.facts.transcript;  // from its end on, at first
    size_t size = 0;
    auto add = [&](agent::ReportedText text) {
        size += text.text.size();
        texts.push_back(std::move(text));
    };
    // The shown texts are the newest and are taken without a limit, but their size counts against
    // the earlier turns.
    for (Transcript::Text& text : std::views::reverse(gathered.texts.shown)) {
        if (text.result) text.text.append("\n").append(text.result->output);
        if (!text.text.empty()) add({text.kind, std::move(text.text), text.at_ms});
    }
    for (const auto& entry : std::views::reverse(gathered.texts.earlier)) {
        const auto* turn = std::get_if<Turn>(entry.get());
        // Entries that aren't turns are passed over and not counted as left out.
        if (!turn) continue;
        if (size >= kMostBytes) {
            ++gathered.facts.turns_left_out;
            continue;
        }
        std::vector<agent::ReportedText> of_turn;
        add_turn(*turn, of_turn);
        // add_turn() writes forwards, so its texts go in backwards here: user, call, answer is
        // added as answer, call, user, and the last reversal sets it right.
        for (agent::ReportedText& text : std::views::reverse(of_turn)) add(std::move(text));
    }
    std::ranges::reverse(texts);
    // Without the move the member would be copied, conversation and all.
    return std::move(gathered.facts);
}

}  // namespace zelk::tui
