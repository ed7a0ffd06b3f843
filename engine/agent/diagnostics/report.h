#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process/crash_record.h"
#include "base/sync/cancel.h"
#include "engine/agent/subagents/words.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/policy/action.h"
#include "engine/providers/provider.h"
#include "engine/tools/workshop.h"

// A private report on a session, for who looks for a fault: lines of JSON, without secrets.
namespace zelk::agent {

struct ReportedAgent {
    std::string session_id, name, profile, title, status;  // profile: empty for the main one
    std::string_view state;                                // "working", "needs_approval"
    ModelChoice model;
    std::optional<MemberInfo> member;  // a subagent's
};
struct ReportedText {       // of the conversation, as it shows
    std::string_view kind;  // "user", "assistant", "raw"
    std::string text;
    int64_t at_ms{};  // 0: nobody knows
};
struct ReportedQuestion {  // that waits for the person
    std::string text;
    size_t options{};
};
struct ReportedImage {  // of the prompt that is written
    std::string media_type, path;
};
struct ReportedEvent {  // of the renderer
    int64_t at_ms{};
    uint64_t sequence{};
    std::string_view kind;
    std::string detail;
};
struct ReportedScreen {
    int columns{}, rows{}, top{}, bottom{}, cursor_row{},
        cursor_column{};  // bottom: where the person's begins
    bool cursor_visible{}, synchronized{};
    // Of the conversation's rows: those in the scrollback; whether they are known; for which width they are.
    uint64_t above{}, all{}, above_of_block{}, final{};
    int laid_out_for{};
    bool placed{}, searching{}, waits{}, behind{};
    std::vector<std::string> text;  // of its rows
    std::vector<ReportedEvent> events;
    uint64_t ansi_bytes{}, redraws{}, debounced_resizes{}, footer_updates{}, stream_chunks{};
};

struct ReportedTitle {                 // what a model last did for a session's title
    std::string_view status = "none";  // "running", "installed", "dropped", "failed"
    std::string_view reason{};         // "user_title_present"; empty: it went well
    std::string session, model, detail;
    int64_t started_ms{}, ended_ms{};  // by the monotonic clock
};

// What only the front end knows, as it is at one moment: plain values, quickly gathered.
struct SessionFacts {
    std::string session_id, workspace, title;
    ModelChoice model;
    bool running{}, stopping{};
    std::vector<std::string> waiting_prompts;
    std::vector<ReportedQuestion> questions;
    std::string wants_leave;  // an action that waits for the person's
    std::vector<ReportedImage> images;
    std::optional<uint64_t> rules_bytes;  // of the project's instructions; none: not known now
    bool answers{};                       // an answer comes in
    std::string activity;                 // what it does
    bool interrupted{};                   // the last turn
    ReportedTitle titling;
    std::optional<providers::ModelInfo> model_info;
    std::vector<ReportedAgent> agents;
    std::vector<ReportedText> transcript;
    size_t turns_left_out{};  // of it, which came before
    ReportedScreen screen;
    std::shared_ptr<const policy::Permissions> permissions;  // null: not known
    std::shared_ptr<const config::LoadedSettings> settings;
    tools::Workshop workshop;
};

// All that is known. After a crash nothing is started and no lock is waited for. Cancelled.
struct ReportOptions {
    const CrashCause* crash = nullptr;
    Cancel cancel = Cancel::never();
};
struct WrittenReport {
    std::string text;
    int64_t crash_ms{};  // of the crash report that it tells of; 0: none
};
Result<WrittenReport> write_report(const SessionFacts& facts, const ReportOptions& options);

// A crash report keeps below 16 MiB: the conversation goes first, the head and the error never.
std::string fit_crash_report(std::string text);

// Makes a private file of it in the folder for temporary ones, whole or not at all; its path.
Result<std::string> save_report(std::string_view text);

}  // namespace zelk::agent
