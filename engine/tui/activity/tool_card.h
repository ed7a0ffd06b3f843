#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tools/wording/call_words.h"
#include "engine/tui/activity/command_text.h"

namespace zelk::tui {

struct Theme;
using tools::CallSubject;

// The file that a call is about. A click opens it.
struct CardFile {
    std::string path, link, lines;  // lines: " L10-40", of those that were read
};

// One call of a tool, from its announcement to its result.
struct ToolCard {
    using Stage = agent::ToolActivity::Stage;
    Stage stage{};
    ToolCall call;
    std::string title;  // "Reading src/main.c", "Ran make test"
    std::string text;   // in place of the verb: "Denied", "Cancelled"
    std::shared_ptr<const ToolResult> result;
    CommandText output;
    CallSubject subject;
    std::optional<CardFile> file;
    bool shows_output{};  // the command takes its time
    bool held{};          // until somebody allows it
    bool output_cut{};    // the session may have more of it
    bool output_lost{};   // what it had can't be read
    std::string figures;  // of a search of the web or a page: "2 searches | 840ms"
    policy::CommandAction::Placement placement{};
    Shared whole_output;  // of a tool that is no command, where it was read from there

    bool ended() const { return stage >= Stage::completed; }
    bool failed() const;
    bool goes_on() const;  // the command outlasts its call
    tools::ShownCall shown() const {
        return {call,     subject, ended(), result && result->process, result && result->subagent_started,
                placement};
    }
    void take(const agent::ToolActivity& activity, const std::string& workspace_root);
};

// How a call stands, in words: a verb, what it is about, and why it failed.
struct Headline {
    std::string verb, subject, reason;
};
Headline headline(const ToolCard& card);
bool is_held_command(const ToolCard& card);  // by the safety review
std::string_view sign_of(const ToolCard& card);

// One call as the full view has it: its line, below it its arguments, its time and all that it changed or
// printed. A long output comes in pieces, so that only what is looked at is laid out.
size_t tool_pieces(const ToolCard& card);
void tool_rows(const ToolCard& card, size_t piece, std::string_view time, int columns, const Theme& theme,
               std::vector<Line>& rows);

// The person's answers to the model's questions.
bool answer_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows);

void append_counts(Line& line, uint64_t additions, uint64_t deletions, const Theme& theme);

// The card of a call from a stored turn.
ToolCard stored_card(const ToolCall& call, std::shared_ptr<const ToolResult> result, std::string title,
                     const std::string& workspace_root);

}  // namespace zelk::tui
