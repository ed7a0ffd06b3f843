#include "engine/tui/diagnostics/session_facts.h"

#include <algorithm>
#include <ranges>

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

std::string text_of(const agent::Questions::Waiting& question) {
    if (const auto* approval = std::get_if<policy::ApprovalRequest>(question.asked.get()))
        return agent::asked_action(*approval);
    if (const auto* questions = std::get_if<std::vector<tools::UserQuestion>>(question.asked.get()))
        return questions->empty() ? "" : questions->front().question;
    return "an MCP server asks";
}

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
                               .title = tab.title(),
                               .status = tab.status().trouble ? tab.status().trouble->message : std::string(),
                               .state = state_of(tab),
                               .model = tab.model(),
                               .member = {}};
    if (tab.child())
        for (agent::Team::Member& member : tab.child()->team->members())
            if (member.id == tab.session_id()) agent.member = std::move(member);
    return agent;
}

void add_turn(const Turn& turn, std::vector<agent::ReportedText>& texts) {
    auto add = [&](std::string_view kind, std::string text) {
        if (!text.empty()) texts.push_back({kind, std::move(text)});
    };
    add("user", turn.user.text);
    for (const ToolStep& step : turn.execution.tool_steps) {
        add("assistant", step.assistant.text);
        for (size_t i = 0; i < step.assistant.tool_calls.size(); ++i) {
            const ToolCall& call = step.assistant.tool_calls[i];
            std::string text = call.name + " " + call.arguments_json;
            if (i < step.tool_results.size()) text += "\n" + step.tool_results[i].output;
            add("raw", std::move(text));
        }
    }
    add("assistant", turn.assistant.text);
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
    facts.input_tokens = tab.status().input_tokens;
    facts.output_tokens = tab.status().output_tokens;
    facts.turns = tab.turns();
    facts.running = tab.running();
    facts.stopping = tab.stopping();
    facts.interrupted = tab.last_outcome() == Outcome::interrupted;
    facts.titling = last_titling(face, face.agents.shown_id());
    facts.model_info = tab.models().info(tab.model().model);
    facts.waiting_prompts = tab.waiting_prompts();
    for (const AgentTab::Question& question : tab.questions()) facts.questions.push_back(text_of(question));
    for (const Agents::Entry& entry : face.agents.all()) facts.agents.push_back(reported(*entry.tab));
    facts.settings = face.settings->now();
    if (tab.is_open()) {
        facts.permissions = tab.access()->now();
        facts.workshop = tab.workshop();
    }
    gathered.texts = face.agents.shown().transcript().texts();

    ScreenReport screen = face.screen.report();
    facts.screen = {.columns = screen.size.columns,
                    .rows = screen.size.rows,
                    .top = screen.top,
                    .cursor_row = screen.cursor.row,
                    .cursor_column = screen.cursor.column,
                    .cursor_visible = screen.cursor_shown,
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

agent::SessionFacts take_texts(GatheredFacts gathered) {
    constexpr size_t kMostBytes = 8 << 20;  // of a conversation, whose newest part tells most
    std::vector<agent::ReportedText>& texts = gathered.facts.transcript;  // from its end on, at first
    size_t size = 0;
    auto add = [&](agent::ReportedText text) {
        size += text.text.size();
        texts.push_back(std::move(text));
    };
    for (Transcript::Text& text : std::views::reverse(gathered.texts.shown)) {
        if (text.result) text.text.append("\n").append(text.result->output);
        if (!text.text.empty()) add({text.kind, std::move(text.text)});
    }
    for (const auto& entry : std::views::reverse(gathered.texts.earlier)) {
        const auto* turn = std::get_if<Turn>(entry.get());
        if (!turn) continue;
        if (size >= kMostBytes) {
            ++gathered.facts.turns_left_out;
            continue;
        }
        std::vector<agent::ReportedText> of_turn;
        add_turn(*turn, of_turn);
        for (agent::ReportedText& text : std::views::reverse(of_turn)) add(std::move(text));
    }
    std::ranges::reverse(texts);
    return std::move(gathered.facts);
}

}  // namespace zelk::tui
