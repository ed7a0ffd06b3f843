#include "engine/agent/diagnostics/happened.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secrets.h"
#include "engine/agent/calls/recent_calls.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/agent/turn/recent_prompts.h"
#include "engine/providers/network_calls.h"
#include "engine/providers/recent_events.h"

namespace zelk::agent {
namespace {

using providers::NetworkCall;
using Stage = ToolActivity::Stage;

constexpr size_t kProblems = 3, kToolProblems = 5;

constexpr auto kEventWords = enum_words<RuntimeEventKind>(
    {{RuntimeEventKind::log, "log"},
     {RuntimeEventKind::provider_start, "provider_start"},
     {RuntimeEventKind::provider_completed, "provider_completed"},
     {RuntimeEventKind::summary_transport_failed, "summary_transport_failed"},
     {RuntimeEventKind::summary_too_long, "summary_too_long"},
     {RuntimeEventKind::summary_incomplete, "summary_incomplete"},
     {RuntimeEventKind::summary_tool_call_rejected, "summary_tool_call_rejected"},
     {RuntimeEventKind::summary_truncated, "summary_truncated"},
     {RuntimeEventKind::source_checkpointed, "source_checkpointed"},
     {RuntimeEventKind::transaction_failed, "transaction_failed"},
     {RuntimeEventKind::credential_unauthorized, "credential_unauthorized"},
     {RuntimeEventKind::committed, "committed"},
     {RuntimeEventKind::decision, "decision"},
     {RuntimeEventKind::overflow_without_compaction, "overflow_without_compaction"},
     {RuntimeEventKind::no_compactable_context, "no_compactable_context"},
     {RuntimeEventKind::retention_exhausted, "retention_exhausted"},
     {RuntimeEventKind::retention_forced_zero, "retention_forced_zero"},
     {RuntimeEventKind::installed, "installed"},
     {RuntimeEventKind::overflow_recovery_incomplete, "overflow_recovery_incomplete"},
     {RuntimeEventKind::provider_overflow_recovery, "provider_overflow_recovery"},
     {RuntimeEventKind::provider_block_failed, "provider_block_failed"}});
constexpr auto kCallKinds =
    enum_words<NetworkCall::Kind>({{NetworkCall::Kind::gateway, "gateway"},
                                   {NetworkCall::Kind::web_search, "web_search"},
                                   {NetworkCall::Kind::web_fetch_target, "web_fetch_target"}});

std::string_view outcome_of(Stage end) {
    switch (end) {
        case Stage::completed: return "succeeded";
        case Stage::denied:
        case Stage::deferred: return "rejected";
        case Stage::cancelled: return "runtime_failed";
        default: return "tool_failed";
    }
}

// Of a list that is long, what is new; the newest first.
template <typename T, typename F>
void newest_first(const std::vector<T>& all, size_t most, const F& write) {
    for (size_t i = 0; i < std::min(most, all.size()); ++i) write(all[all.size() - 1 - i]);
}

void write_call(ReportLine& line, const NetworkCall& call) {
    line.time("at", call.at_ms).plain("model", call.model).plain("kind", kCallKinds[call.kind]);
    line.some("provider", call.provider).plain("source", call.by_subagent ? "subagent" : "parent");
    line.masked("error", call.error).unless_zero("status", call.status);
    line.count("duration_ms", call.duration_ms).count("response_bytes", call.response_bytes);
    line.count("input_tokens", call.input_tokens.value_or(0))
        .count("output_tokens", call.output_tokens.value_or(0));
    line.maybe("cache_read_tokens", call.cache_read_tokens)
        .maybe("cache_write_tokens", call.cache_write_tokens);
    line.maybe("first_output_ms", call.first_output_ms).maybe("web_search_requests", call.web_searches);
    line.some("stop_reason", call.stop_reason).some("provider_stop_reason", call.provider_stop_reason);
    line.unless_zero("turn_id", call.turn).unless_zero("step_id", call.step);
    line.some("generation_id", call.generation_id)
        .some("served_by", call.served_by)
        .some("effort", call.effort);
    line.masked("gateway_error", call.provider_error).masked("request_shape", call.request_shape);
}

void write_event(ReportLine& line, const RuntimeEvent& event) {
    line.time("at", event.at_ms).count("sequence", event.sequence).plain("event", kEventWords[event.kind]);
    line.unless_zero("turn_id", event.turn).unless_zero("step_id", event.step);
    line.unless_zero("subagent_id", event.subagent).count("failed", event.failed);
    line.masked("detail", event.detail).count("truncated", event.truncated);
}

void write_excerpt(ReportLine& line, const std::string& name, const Excerpt& excerpt) {
    if (excerpt.bytes == 0) return;
    line.masked(name, excerpt.head).count(name + "_bytes", excerpt.bytes);
    if (const uint64_t kept = excerpt.head.size() + excerpt.tail.size(); kept < excerpt.bytes)
        line.count(name + "_omitted_bytes", excerpt.bytes - kept).masked(name + "_tail", excerpt.tail);
}

// The first line of a result that says something.
std::string_view first_words(std::string_view result) {
    constexpr size_t kMost = 180;
    for (std::string_view line : split(result, '\n'))
        if (line = trim(line); !line.empty() && line != ":") return line.substr(0, safe_cut(line, kMost));
    return {};
}

}  // namespace

size_t write_problems_that_happened(std::string& report) {
    size_t count = 0;
    auto begin = [&](ReportLine& line, std::string_view kind) {
        ++count;
        line.plain("kind", kind);
    };
    newest_first(providers::network_history().failed, kProblems, [&](const NetworkCall& call) {
        ReportLine line(report, "problem");
        begin(line, "network_call");
        write_call(line, call);
    });
    newest_first(tool_history().troubled, kToolProblems, [&](const TroubledCall& call) {
        ReportLine line(report, "problem");
        begin(line, "tool_call");
        line.time("at", call.at_ms).plain("name", call.tool).plain("outcome", outcome_of(call.end));
        line.count("duration_ms", call.elapsed_ms).masked("cause", call.note);
    });
    newest_first(runtime_events().failures, kProblems, [&](const RuntimeEvent& event) {
        ReportLine line(report, "problem");
        begin(line, "compaction");
        line.plain("event", kEventWords[event.kind])
            .unless_zero("turn_id", event.turn)
            .masked("detail", event.detail);
    });
    for (const auto& [name, affair] : {std::pair("model_catalog", providers::Affair::model_catalogue),
                                       std::pair("sign_in", providers::Affair::sign_in)})
        newest_first(
            providers::event_history(affair).failures, kProblems, [&](const providers::ProviderEvent& event) {
                ReportLine line(report, "problem");
                begin(line, name);
                line.time("at", event.at_ms).plain("event", event.kind).masked("detail", event.detail);
            });
    return count;
}

void write_compactions(std::string& report) {
    const RuntimeEvents events = runtime_events();
    ReportLine(report, "compaction")
        .count("retained", events.newest.size())
        .count("failed", std::ranges::count(events.newest, true, &RuntimeEvent::failed))
        .count("overwritten_before", events.newest.empty() ? 0 : events.newest[0].sequence - 1)
        .count("kept_failures", events.failures.size())
        .count("session_failures", events.all_failures);
    for (const RuntimeEvent& event : events.newest) {
        ReportLine line(report, "compaction_event");
        write_event(line, event);
    }
    for (const RuntimeEvent& event : events.failures) {
        ReportLine line(report, "failed_compaction_event");
        write_event(line, event);
    }
}

void write_prompts(std::string& report, const std::vector<ReportedAgent>& agents) {
    constexpr size_t kMostTurns = 8;
    static constexpr auto kOutcomes =
        enum_words<TurnEnd::Outcome>({{TurnEnd::Outcome::completed, "completed"},
                                      {TurnEnd::Outcome::interrupted, "interrupted"},
                                      {TurnEnd::Outcome::failed, "failed"},
                                      {TurnEnd::Outcome::paused, "paused"}});
    static constexpr auto kActivities =
        enum_words<MemberState>({{MemberState::waiting_for_approval, "awaiting_approval"},
                                 {MemberState::working, "running"},
                                 {MemberState::interrupted, "interrupted"},
                                 {MemberState::idle, "idle"}});
    const std::vector<RecentPrompt> prompts = recent_prompts();
    ReportLine(report, "subagents")
        .count("open", agents.size())
        .count("turns_retained", prompts.size())
        .count("turns_total", prompts.empty() ? 0 : prompts.back().number);

    auto write = [&](const std::string& session, const ReportedAgent* agent) {
        std::vector<const RecentPrompt*> its;
        for (auto prompt = prompts.rbegin(); prompt != prompts.rend(); ++prompt)
            if (prompt->session == session) its.push_back(&*prompt);
        {
            ReportLine line(report, "subagent");
            line.count("open", agent != nullptr);
            if (agent) line.some("name", agent->name);
            line.plain("session_id", session);
            if (agent) {
                line.plain("profile", "main").plain("state", agent->state);
                line.plain("activity", agent->member ? kActivities[agent->member->state] : "unknown");
                line.plain("last_outcome", !agent->member           ? "unknown"
                                           : agent->member->outcome ? word(*agent->member->outcome)
                                                                    : "none");
                line.some("model", agent->model.model).some("effort", agent->model.effort);
                line.capped("title", agent->title).capped("status", agent->status);
            }
            if (!its.empty()) line.masked("task", its[0]->preview).count("task_bytes", its[0]->bytes);
            line.count("turns_retained", its.size());
            if (its.size() > kMostTurns) line.count("turns_omitted", its.size() - kMostTurns);
        }
        for (size_t i = 0; i < std::min(its.size(), kMostTurns); ++i) {
            const RecentPrompt& prompt = *its[i];
            ReportLine line(report, "subagent_turn");
            line.plain("session_id", session).plain("source", agent && agent->member ? "subagent" : "parent");
            line.plain("outcome", prompt.ended_at_ms ? kOutcomes[prompt.outcome] : "running");
            line.some("model", prompt.model)
                .some("effort", prompt.effort)
                .time("started_at", prompt.started_at_ms);
            if (prompt.ended_at_ms)
                line.count("duration_ms", std::max<int64_t>(prompt.ended_at_ms - prompt.started_at_ms, 0));
        }
    };
    std::vector<std::string> told;
    for (const ReportedAgent& agent : agents) {
        told.push_back(agent.session_id);
        write(agent.session_id, &agent);
    }
    for (auto prompt = prompts.rbegin(); prompt != prompts.rend(); ++prompt) {
        if (contains(told, prompt->session)) continue;
        told.push_back(prompt->session);
        write(prompt->session, nullptr);
    }
}

void write_provider_events(std::string& report) {
    using providers::Affair, providers::ProviderEvent;
    for (const auto& [name, affair] :
         {std::pair("model_catalog", Affair::model_catalogue), std::pair("sign_in", Affair::sign_in)}) {
        const providers::EventHistory history = providers::event_history(affair);
        ReportLine(report, name)
            .count("events", history.recent.size())
            .count("session_events", history.all)
            .count("kept_failures", history.failures.size())
            .count("session_failures", history.all_failures);
        auto write = [&](const std::string& type, const ProviderEvent& event) {
            ReportLine(report, type)
                .time("at", event.at_ms)
                .count("sequence", event.sequence)
                .plain("event", event.kind)
                .count("failed", event.failed)
                .masked("detail", event.detail);
        };
        for (const ProviderEvent& event : history.recent) write(name + std::string("_event"), event);
        for (const ProviderEvent& event : history.failures)
            write(fmt::format("failed_{}_event", name), event);
    }
}

void write_network(std::string& report) {
    const providers::NetworkHistory history = providers::network_history();
    const auto errors = static_cast<uint64_t>(std::ranges::count_if(history.recent, &NetworkCall::failed));
    {
        ReportLine line(report, "network");
        line.count("retained", history.recent.size())
            .count("ok", history.recent.size() - errors)
            .count("errors", errors);
        if (!history.recent.empty()) {
            uint64_t all = 0, least = UINT64_MAX, most = 0;
            for (const NetworkCall& call : history.recent) {
                all += call.duration_ms;
                least = std::min<uint64_t>(least, call.duration_ms);
                most = std::max<uint64_t>(most, call.duration_ms);
            }
            line.count("avg_ms", all / history.recent.size()).count("min_ms", least).count("max_ms", most);
        }
        line.out.key("session").begin_object().member("calls", history.calls);
        line.out.member("ok", history.calls - history.errors).member("errors", history.errors);
        line.out.member("total_ms", history.total_ms).end_object();
        const bool complete = history.recent.size() >= history.calls;
        line.count("complete", complete);
        if (!complete && !history.recent.empty()) line.time("oldest_retained_at", history.recent[0].at_ms);
        line.count("turns_retained", history.turns.size()).count("turns_evicted", history.turns_forgotten);
        line.count("kept_failures", history.failed.size());
    }
    for (const providers::TurnCalls& turn : history.turns)
        ReportLine(report, "network_turn")
            .count("turn_id", turn.turn)
            .count("calls", turn.calls)
            .count("errors", turn.errors)
            .count("subagent_calls", turn.by_subagents)
            .count("total_ms", turn.total_ms)
            .time("first_started_at", turn.first_at_ms);
    for (const NetworkCall& call : history.recent) {
        ReportLine line(report, "network_call");
        write_call(line, call);
    }
    for (const NetworkCall& call : history.failed) {
        ReportLine line(report, "failed_network_call");
        write_call(line, call);
    }
}

void write_tool_calls(std::string& report) {
    const ToolHistory history = tool_history();
    constexpr std::string_view kOutcomes[] = {"succeeded", "rejected", "command_failed", "tool_failed",
                                              "runtime_failed"};
    auto add_outcomes = [&](json::Writer& out, auto count_of) {
        out.key("outcomes").begin_object();
        for (std::string_view outcome : kOutcomes)
            out.member(outcome, static_cast<uint64_t>(count_of(outcome)));
        out.end_object();
    };
    {
        ReportLine line(report, "tool_calls");
        line.count("retained", history.recent.size());
        add_outcomes(line.out, [&](std::string_view outcome) {
            return std::ranges::count_if(
                history.recent, [&](const RecentCall& call) { return outcome_of(call.end) == outcome; });
        });
        uint64_t elapsed = 0;
        for (const RecentCall& call : history.recent) elapsed += call.elapsed_ms;
        line.count("total_ms", elapsed).out.key("session").begin_object().member("calls", history.calls);
        add_outcomes(line.out, [&](std::string_view outcome) {
            uint64_t count = 0;
            for (size_t end = 0; end < history.by_end.size(); ++end)
                if (history.by_end[end] && outcome_of(static_cast<Stage>(end)) == outcome)
                    count += history.by_end[end];
            return count;
        });
        line.out.member("total_ms", history.elapsed_ms).end_object();
        line.count("complete", history.recent.size() >= history.calls)
            .count("failed_retained", history.troubled.size());
    }
    for (const RecentCall& call : history.recent) {
        ReportLine line(report, "tool_call");
        line.time("at", call.at_ms).plain("name", call.tool).plain("outcome", outcome_of(call.end));
        line.count("duration_ms", call.elapsed_ms).masked("args", call.arguments);
        if (call.argument_bytes) line.count("args_bytes", call.argument_bytes);
        if (call.end == Stage::completed)
            line.masked("result_preview", first_words(call.result));
        else
            line.masked("result", call.result);
        if (call.result_bytes) line.count("result_bytes", call.result_bytes);
    }
    for (const TroubledCall& call : history.troubled) {
        ReportLine line(report, "failed_tool_call");
        line.time("at", call.at_ms).plain("name", call.tool).plain("outcome", outcome_of(call.end));
        line.count("duration_ms", call.elapsed_ms).masked("cause", call.note);
        write_excerpt(line, "args", call.arguments);
        write_excerpt(line, "result", call.result);
    }
}

}  // namespace zelk::agent
