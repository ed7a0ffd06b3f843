#include "engine/agent/diagnostics/happened.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>

#include "base/contains.h"
#include "base/net/socket_errors.h"
#include "base/sync/deadline.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/text/redaction/secrets.h"
#include "engine/agent/calls/recent_calls.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/agent/diagnostics/surroundings.h"
#include "engine/agent/turn/output_limit.h"
#include "engine/agent/turn/recent_prompts.h"
#include "engine/extensions/mcp/auth/sign_in_events.h"
#include "engine/providers/model_catalogue.h"
#include "engine/providers/network_calls.h"
#include "engine/providers/recent_events.h"
#include "engine/tools/wording/call_subject.h"

namespace zelk::agent {
namespace {

using providers::NetworkCall;

constexpr size_t kProblems = 3, kToolProblems = 5, kCuts = 5;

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

constexpr auto kCallOutcomes = enum_words<CallOutcome>({{CallOutcome::succeeded, "succeeded"},
                                                        {CallOutcome::rejected, "rejected"},
                                                        {CallOutcome::command_failed, "command_failed"},
                                                        {CallOutcome::tool_failed, "tool_failed"},
                                                        {CallOutcome::runtime_failed, "runtime_failed"}});
void write_source(ReportLine& line, bool by_subagent, uint64_t number) {
    line.plain("source", by_subagent ? "subagent" : "parent").unless_zero("subagent_id", number);
}

void write_noted(ReportLine& line, const NotedCall& call, std::string_view note) {
    const uint64_t subagent = subagent_number(call.session);
    line.time("at", call.at_ms)
        .plain("name", shown_tool_name(call.tool))
        .plain("outcome", kCallOutcomes[call.outcome])
        .count("duration_ms", call.elapsed_ms);
    write_source(line, subagent != 0, subagent);
    line.masked("cause", note).some("call_id", call.id);
}

// Of a list that is long, what is new; the newest first.
template <typename T, typename F>
void newest_first(const std::vector<T>& all, size_t most, const F& write) {
    for (size_t i = 0; i < std::min(most, all.size()); ++i) write(all[all.size() - 1 - i]);
}

void write_call(ReportLine& line, const NetworkCall& call) {
    line.time("at", call.at_ms).plain("model", call.model).plain("kind", kCallKinds[call.kind]);
    line.some("provider", call.provider);
    write_source(line, call.by_subagent, call.by_subagent ? subagent_number(call.session) : 0);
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
    line.masked("detail", without_search_names(event.detail)).count("truncated", event.truncated);
}

void write_excerpt(ReportLine& line, const std::string& name, const Excerpt& excerpt) {
    if (excerpt.bytes == 0) return;
    line.masked(name, excerpt.head).count(name + "_bytes", excerpt.bytes);
    if (const uint64_t kept = excerpt.head.size() + excerpt.tail.size(); kept < excerpt.bytes)
        line.count(name + "_omitted_bytes", excerpt.bytes - kept).masked(name + "_tail", excerpt.tail);
}

// Those of the person's own that the command may have run in place of what it names.
void write_redefined(ReportLine& line, std::string_view command,
                     std::span<const RedefinedCommand> redefined) {
    const auto is_in = [&](const RedefinedCommand& one) {
        for (size_t at = command.find(one.name); at != command.npos; at = command.find(one.name, at + 1)) {
            const auto ends_word = [&](size_t i) {
                return i >= command.size() || !is_letter_or_digit(static_cast<unsigned char>(command[i]));
            };
            if (ends_word(at - 1) && ends_word(at + one.name.size())) return true;
        }
        return false;
    };
    if (std::ranges::none_of(redefined, is_in)) return;
    line.out.key("redefined").begin_array();
    for (const RedefinedCommand& one : redefined)
        if (is_in(one)) write_redefined_command(line.out, one);
    line.out.end_array();
}

// The first line of a result that says something.
std::string_view first_words(std::string_view result) {
    constexpr size_t kMost = 180;
    for (std::string_view line : split(result, '\n'))
        if (line = trim(line); !line.empty() && line != ":") return line.substr(0, safe_cut(line, kMost));
    return {};
}

}  // namespace

void write_usage(ReportLine& line, const std::string& session) {
    const providers::NetworkHistory network = providers::network_history();
    const auto used = std::ranges::find(network.sessions, session, &providers::SessionTokens::session);
    const bool known = used != network.sessions.end();
    const auto searches = std::ranges::count_if(tool_history().recent, [&](const RecentCall& call) {
        return call.session == session && shown_tool_name(call.tool) == "web_search";
    });
    line.count("input_tokens", known ? used->input : 0)
        .count("output_tokens", known ? used->output : 0)
        .count("web_search_requests", searches);
}

static std::optional<RecentPrompt> last_prompt(const std::string& session) {
    const std::vector<RecentPrompt> prompts = recent_prompts();
    const auto last = std::ranges::find(prompts.rbegin(), prompts.rend(), session, &RecentPrompt::session);
    return last == prompts.rend() ? std::nullopt : std::optional(*last);
}

void write_turn_calls(json::Writer& out, const std::string& session) {
    const auto last = last_prompt(session);
    uint64_t reads = 0, lists = 0, writes = 0, edits = 0, commands = 0, subagents = 0;
    for (const RecentCall& call : tool_history().recent) {
        if (call.session != session || !last || call.at_ms < last->started_at_ms) continue;
        const CallKind kind = tools::subject_of({.name = call.tool}).kind;
        reads += kind == CallKind::read;
        lists += kind == CallKind::search;
        writes += kind == CallKind::change && call.tool.starts_with("write");
        edits += kind == CallKind::change && !call.tool.starts_with("write");
        commands += kind == CallKind::command;
        subagents += kind == CallKind::subagent;
    }
    out.member("reads", reads).member("lists", lists).member("writes", writes).member("edits", edits);
    out.member("commands", commands).member("subagents", subagents);
}

// The calls of a session's last turn, if that was interrupted.
struct CutTurn {
    std::optional<TroubledCall> running;
    std::vector<std::string> completed;  // tools
};
static std::optional<CutTurn> cut_turn(const std::string& session) {
    const auto last = last_prompt(session);
    if (!last || !last->ended_at_ms || last->outcome != TurnEnd::Outcome::interrupted) return std::nullopt;
    const ToolHistory calls = tool_history();
    auto is_its = [&](const auto& call) {
        return call.session == session && call.at_ms >= last->started_at_ms;
    };
    CutTurn turn;
    for (const RecentCall& call : calls.recent)
        if (is_its(call) && call.outcome == CallOutcome::succeeded)
            turn.completed.emplace_back(shown_tool_name(call.tool));
    for (const TroubledCall& call : calls.troubled)
        if (is_its(call) && call.outcome == CallOutcome::runtime_failed) turn.running = call;
    return turn;
}

void write_interrupted_turn(std::string& report, const std::string& session) {
    constexpr size_t kMostArguments = 1200;
    const auto turn = cut_turn(session);
    if (!turn) return;
    ReportLine line(report, "interrupted_turn");
    if (turn->running) {
        line.plain("in_flight_tool", shown_tool_name(turn->running->tool));
        const Excerpt& arguments = turn->running->arguments;
        if (arguments.bytes)
            line.masked("in_flight_args",
                        std::string_view(arguments.head).substr(0, safe_cut(arguments.head, kMostArguments)))
                .count("in_flight_args_bytes", arguments.bytes);
    }
    line.out.key("completed_tools").begin_array();
    for (const std::string& tool : turn->completed) line.out.value(tool);
    line.out.end_array();
}

void write_interrupted_problem(std::string& report, const std::string& session) {
    const auto turn = cut_turn(session);
    ReportLine line(report, "problem");
    line.plain("kind", "interrupted_turn");
    if (turn && turn->running) line.plain("in_flight_tool", shown_tool_name(turn->running->tool));
    if (turn) line.count("completed_tools", turn->completed.size());
}

static void write_socket_error(ReportLine& line, const SocketError& error) {
    using Call = SocketError::Call;
    static constexpr auto kCalls = enum_words<Call>({{Call::lookup, "lookup"},
                                                     {Call::connect, "connect"},
                                                     {Call::read, "read"},
                                                     {Call::write, "write"},
                                                     {Call::receive, "receive"},
                                                     {Call::send, "send"}});
    line.time("at", error.at_ms).plain("call", kCalls[error.call]).unless_zero("errno", error.code);
    line.some("errno_name", socket_error_name(error.code));
}

static void write_output_cut(ReportLine& line, const NotedCut& noted) {
    using Recovery = OutputCut::Recovery;
    static constexpr auto kActions =
        enum_words<Recovery>({{Recovery::run_complete_calls, "ran_complete_calls"},
                              {Recovery::ask_smaller_steps, "asked_smaller_steps"},
                              {Recovery::continue_text, "continued_text"},
                              {Recovery::act_now, "asked_to_act"},
                              {Recovery::stop, "ended_turn"}});
    const OutputCut& cut = noted.cut;
    line.plain("action", kActions[cut.recovery]).plain("model", noted.model);
    line.unless_zero("subagent_id", subagent_number(noted.session));
    line.count("turn_id", noted.turn).count("step_id", noted.step);
    line.maybe("max_output_tokens", cut.limit).maybe("output_tokens", noted.output_tokens);
    line.maybe("raised_to", cut.raised_to).count("complete_tool_calls", cut.complete_calls);
    line.count("cut_tool_calls", cut.cut_call ? 1 : 0).some("cut_tool", shown_tool_name(cut.cut_name));
    line.count("in_a_row", cut.in_a_row);
}

size_t write_problems_that_happened(std::string& report) {
    using providers::Affair;
    constexpr size_t kSignIns = 32;
    size_t count = 0;
    auto begin = [&](ReportLine& line, std::string_view kind) {
        ++count;
        line.plain("kind", kind);
    };
    newest_first(providers::network_history().failed, kProblems, [&](const NetworkCall& call) {
        ReportLine line(report, "problem");
        begin(line, "network_call");
        line.out.key("call").begin_object();
        write_call(line, call);
        line.out.end_object();
    });
    newest_first(socket_errors().newest, kProblems, [&](const SocketError& error) {
        ReportLine line(report, "problem");
        begin(line, "os_error");
        write_socket_error(line, error);
    });
    newest_first(tool_history().troubled, kToolProblems, [&](const TroubledCall& call) {
        ReportLine line(report, "problem");
        begin(line, "tool_call");
        line.out.key("call").begin_object();
        write_noted(line, call, call.note);
        line.out.end_object();
    });
    newest_first(runtime_events().failures, kProblems, [&](const RuntimeEvent& event) {
        ReportLine line(report, "problem");
        begin(line, "compaction");
        line.plain("event", kEventWords[event.kind])
            .unless_zero("turn_id", event.turn)
            .masked("detail", without_search_names(event.detail));
    });
    for (const Affair affair : {Affair::model_catalogue, Affair::sign_in}) {
        const bool sign_in = affair == Affair::sign_in;
        newest_first(
            providers::event_history(affair).failures, sign_in ? kSignIns : kProblems,
            [&](const providers::ProviderEvent& event) {
                ReportLine line(report, "problem");
                begin(line, sign_in ? "sign_in" : "model_catalog");
                line.time("at", event.at_ms).plain("event", event.kind).masked("detail", event.detail);
            });
    }
    newest_first(output_cuts(), kCuts, [&](const NotedCut& cut) {
        ReportLine line(report, "problem");
        begin(line, "output_limit");
        write_output_cut(line, cut);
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

namespace {

struct Subagents {
    std::vector<RecentPrompt> prompts = recent_prompts();
    std::vector<RecentCall> calls = tool_history().recent;
};

void write_counts(std::string& report, const Subagents& all, size_t open) {
    std::set<uint64_t> unmatched;  // of calls whose turns are forgotten
    for (const RecentCall& call : all.calls)
        if (const uint64_t number = subagent_number(call.session);
            number && !contains(all.prompts, number, &RecentPrompt::subagent))
            unmatched.insert(number);
    ReportLine line(report, "subagents");
    line.count("open", open)
        .count("turns_retained", all.prompts.size())
        .count("turns_total", all.prompts.empty() ? 0 : all.prompts.back().number);
    if (unmatched.empty()) return;
    line.out.key("unmatched_subagent_ids").begin_array();
    for (const uint64_t number : unmatched) line.out.value(number);
    line.out.end_array();
}

void write_agent(ReportLine& line, const ReportedAgent& agent) {
    static constexpr auto kActivities =
        enum_table<MemberState, std::string_view>({{MemberState::waiting_for_approval, "awaiting_approval"},
                                                   {MemberState::waiting_for_answer, "running"},
                                                   {MemberState::working, "running"},
                                                   {MemberState::interrupted, "interrupted"},
                                                   {MemberState::idle, "idle"}});
    line.plain("profile", agent.profile.empty() ? "main" : std::string_view(agent.profile))
        .plain("state", agent.state);
    line.plain("activity", agent.member ? kActivities[agent.member->state] : "unknown");
    line.plain("last_outcome", !agent.member           ? "unknown"
                               : agent.member->outcome ? word(*agent.member->outcome)
                                                       : "none");
    line.some("model", agent.model.model).some("effort", agent.model.effort);
    line.capped("title", agent.title).capped("status", agent.status);
}

void write_turn(std::string& report, const RecentPrompt& prompt) {
    static constexpr auto kEnds =
        enum_words<TurnEnd::Outcome>({{TurnEnd::Outcome::completed, "completed"},
                                      {TurnEnd::Outcome::interrupted, "interrupted"},
                                      {TurnEnd::Outcome::failed, "failed"},
                                      {TurnEnd::Outcome::paused, "paused"}});
    ReportLine line(report, "subagent_turn");
    line.plain("session_id", prompt.session);
    write_source(line, prompt.subagent != 0, prompt.subagent);
    line.plain("outcome", prompt.ended_at_ms ? kEnds[prompt.outcome] : "running");
    line.some("model", prompt.model).some("effort", prompt.effort).time("started_at", prompt.started_at_ms);
    if (prompt.ended_at_ms)
        line.count("duration_ms", std::max<int64_t>(prompt.ended_at_ms - prompt.started_at_ms, 0));
}

// `agent`: null where it is closed.
void write_session(std::string& report, const Subagents& all, const std::string& session,
                   const ReportedAgent* agent) {
    constexpr size_t kMostTurns = 8;
    std::vector<const RecentPrompt*> its;  // the newest first
    for (auto prompt = all.prompts.rbegin(); prompt != all.prompts.rend(); ++prompt)
        if (prompt->session == session) its.push_back(&*prompt);
    {
        ReportLine line(report, "subagent");
        line.count("open", agent != nullptr);
        if (agent) line.some("name", agent->name);
        line.plain("session_id", session);
        if (agent) write_agent(line, *agent);
        if (!its.empty()) line.masked("task", its[0]->preview).count("task_bytes", its[0]->bytes);
        line.count("turns_retained", its.size());
        if (its.size() > kMostTurns) line.count("turns_omitted", its.size() - kMostTurns);
        size_t made = 0, troubled = 0;
        for (const RecentCall& call : all.calls) {
            if (call.session != session) continue;
            ++made;
            troubled += call.outcome != CallOutcome::succeeded;
        }
        line.out.key("tool_calls")
            .begin_object()
            .member("retained", made)
            .member("not_succeeded", troubled)
            .end_object();
    }
    for (size_t i = 0; i < std::min(its.size(), kMostTurns); ++i) write_turn(report, *its[i]);
}

}  // namespace

void write_prompts(std::string& report, const std::vector<ReportedAgent>& agents) {
    const Subagents all;
    write_counts(report, all, agents.size());
    std::set<std::string> told;
    for (const ReportedAgent& agent : agents) {
        told.insert(agent.session_id);
        write_session(report, all, agent.session_id, &agent);
    }
    for (auto prompt = all.prompts.rbegin(); prompt != all.prompts.rend(); ++prompt)
        if (told.insert(prompt->session).second) write_session(report, all, prompt->session, nullptr);
}

// Why a list of models didn't come, in the words of reports.
static std::string_view failure_class(const Error& error) {
    const std::string& text = error.text;
    if (error == "HttpStatus")
        return text.starts_with("401") || text.starts_with("403") ? "authentication"
               : text.starts_with("429")                          ? "rate_limited"
               : text.starts_with('5')                            ? "gateway_unavailable"
                                                                  : "http_status";
    auto has = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words, [&](std::string_view word) { return error.name.contains(word); });
    };
    if (has({"Cancel"})) return "cancellation";
    if (has({"Credential", "SignIn", "Unauthorized", "Session"})) return "authentication";
    if (has({"Malformed", "Empty", "Invalid"})) return "malformed_response";
    if (has({"Timeout", "Connection", "Host", "Network", "Tls", "Stream", "NameServer"})) return "transport";
    return has({"OutOfMemory", "SystemResources", "TooLarge"}) ? "resource_exhausted" : "runtime";
}

static void write_catalogue(json::Writer& out, const std::optional<providers::ModelInfo>& info) {
    const providers::CatalogueState state = providers::catalogue_state();
    out.key("cache").begin_object().member("state", state.state).member("entries", state.entries);
    if (state.asked_at_ms)
        out.member("last_attempt_age_ms", std::max<int64_t>(wall_ms() - state.asked_at_ms, 0));
    if (state.failure) {
        const std::string_view why = failure_class(*state.failure);
        out.member("failure", why);
        out.member("retryable", is_one_of(why, {"rate_limited", "gateway_unavailable", "transport"}));
        if (*state.failure == "HttpStatus")
            if (const auto status = read_number<uint32_t>(state.failure->text))
                out.member("http_status", *status);
        out.member("anonymous_fallback", false);
    }
    out.end_object();
    if (!info) return;
    out.key("selected_model").begin_object().member("model", info->id);
    out.member("image_input", !info->vision ? "unknown" : *info->vision ? "native" : "non_native");
    out.member("vision", info->vision.value_or(false)).member("file_input", false);  // nobody is sent files
    out.member("tool_use", info->tools.value_or(false));
    if (info->context_window) out.member("context_window", *info->context_window);
    out.end_object();
}

void write_mcp_sign_ins(std::string& report) {
    using namespace extensions::mcp;
    const SignInEvents events = sign_in_events();
    const uint64_t dropped = events.all - events.newest.size();
    ReportLine(report, "mcp_sign_ins")
        .count("retained", events.newest.size())
        .count("dropped", dropped)
        .count("capacity", kSignInEvents);
    uint64_t number = dropped;
    for (const SignInEvent& event : events.newest)
        ReportLine(report, "mcp_sign_in_event")
            .time("at", event.at_ms)
            .count("sequence", ++number)
            .plain("server", event.server)
            .plain("kind", event.kind)
            .plain("reason", event.reason);
}

void write_provider_events(std::string& report, const std::optional<providers::ModelInfo>& info) {
    using providers::Affair, providers::ProviderEvent;
    for (const auto& [name, affair] :
         {std::pair("model_catalog", Affair::model_catalogue), std::pair("sign_in", Affair::sign_in)}) {
        const providers::EventHistory history = providers::event_history(affair);
        {
            ReportLine line(report, name);
            if (affair == Affair::model_catalogue) write_catalogue(line.out, info);
            line.count("events", history.recent.size())
                .count("session_events", history.all)
                .count("kept_failures", history.failures.size())
                .count("session_failures", history.all_failures);
        }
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
    const SocketErrors errors_of_system = socket_errors();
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
        line.count("kept_failures", history.failed.size()).count("os_errors", errors_of_system.all);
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
    for (const SocketError& error : errors_of_system.newest) {
        ReportLine line(report, "os_error");
        write_socket_error(line, error);
    }
}

void write_tool_calls(std::string& report, std::span<const RedefinedCommand> redefined) {
    const ToolHistory history = tool_history();
    auto add_outcomes = [&](json::Writer& out, auto count_of) {
        out.key("outcomes").begin_object();
        for (size_t i = 0; i < history.outcomes.size(); ++i) {
            const auto outcome = static_cast<CallOutcome>(i);
            out.member(kCallOutcomes[outcome], static_cast<uint64_t>(count_of(outcome)));
        }
        out.end_object();
    };
    auto is_search = [](const RecentCall& call) { return shown_tool_name(call.tool) == "web_search"; };
    {
        ReportLine line(report, "tool_calls");
        line.count("retained", history.recent.size());
        add_outcomes(line.out, [&](CallOutcome outcome) {
            return std::ranges::count(history.recent, outcome, &RecentCall::outcome);
        });
        uint64_t elapsed = 0;
        for (const RecentCall& call : history.recent) elapsed += call.elapsed_ms;
        line.count("total_ms", elapsed).out.key("session").begin_object().member("calls", history.calls);
        add_outcomes(line.out,
                     [&](CallOutcome outcome) { return history.outcomes[static_cast<size_t>(outcome)]; });
        line.out.member("total_ms", history.elapsed_ms).end_object();
        const uint64_t failures = history.calls - history.outcomes[0];
        line.count("complete", history.recent.size() >= history.calls)
            .count("web_search_retained", std::ranges::count_if(history.recent, is_search))
            .count("failed_retained", history.troubled.size())
            .count("failed_complete", history.troubled.size() >= failures);
    }
    for (const RecentCall& call : history.recent) {
        // Its note stands with what is kept of its failure.
        const auto kept = std::ranges::find_if(history.troubled, [&](const TroubledCall& troubled) {
            return troubled.id == call.id && troubled.at_ms == call.at_ms;
        });
        const bool is_kept = kept != history.troubled.end();
        ReportLine line(report, "tool_call");
        write_noted(line, call, is_kept ? std::string_view(kept->note) : std::string_view());
        if (is_kept) line.count("failure_kept", true);
        line.start("args", call.arguments, call.argument_bytes);
        if (call.outcome != CallOutcome::succeeded) {
            line.start("result", call.result, call.result_bytes);
        } else if (const std::string_view said = first_words(call.result); !said.empty()) {
            line.masked("result_preview", said).count("result_bytes", call.result_bytes);
        }
    }
    for (const RecentCall& call : history.recent)
        if (is_search(call))
            ReportLine(report, "web_search_call")
                .plain("status", call.outcome == CallOutcome::succeeded ? "ok" : "err");
    for (const TroubledCall& call : history.troubled) {
        ReportLine line(report, "failed_tool_call");
        write_noted(line, call, call.note);
        line.masked("dir", call.folder);
        if (call.outcome == CallOutcome::command_failed)
            write_redefined(line, call.arguments.head, redefined);
        write_excerpt(line, "args", call.arguments);
        write_excerpt(line, "result", call.result);
    }
}

}  // namespace zelk::agent
