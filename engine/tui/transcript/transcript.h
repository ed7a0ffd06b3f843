#pragma once
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tools/tool.h"
#include "engine/tui/render/notice_rows.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;

// One agent's conversation as rows for the screen. It takes a turn's events as they come and the stored
// history at once; rows are made for one width and theme, block by block, and kept until a block changes.
// Rows that lie far above are left out when the width changes: the terminal has them in its scrollback.
class Transcript : public Rows {
public:
    Transcript();
    ~Transcript() override;

    // How stored calls are worded; without it they go by their tool's name. The session has outputs that were
    // too long for the model.
    void set_tools(tools::ToolSet tools, std::string workspace_root,
                   std::shared_ptr<sessions::OpenSession> session = nullptr);

    // Where the end of that history shows already, only what is before it is taken in. `begin`: where it
    // begins in the session's log, which has more before that.
    void load(const History& history, uint64_t begin = 0);
    uint64_t begin_in_log() const;
    void apply(const agent::SessionEvent& event);
    // In prompts that come now, the label stands for it.
    void know_paste(std::string label, std::shared_ptr<const std::string> content);
    std::string in_short(std::string_view prompt) const;  // with the labels
    void hold(std::span<const std::string> calls);        // these wait for leave, and no others
    void add_notice(Notice notice);
    void add_notice(std::string text) {
        add_notice(Notice{.title = {}, .text = std::move(text), .extra = {}});
    }
    void clear();
    // Warnings and errors that came since it was last on the screen.
    void was_seen();
    size_t unseen_warnings() const;

    // What is held of it, in bytes, about. The turns before the last ones can leave memory: the log has them,
    // up to where those begin. Nothing happens while a turn runs, or where these aren't the last ones here.
    size_t memory() const;
    void keep_last(const History& turns, uint64_t begin);
    size_t forgotten() const;  // parts that have left, less those that came before the first one

    // Streamed text flows evenly while this is called every few milliseconds, as long as it answers true.
    // Without it, text shows as it comes.
    bool tick(int64_t now_ms);
    // The part of it that lets a command show its output once it takes its time.
    void pass_time(int64_t now_ms);

    // `collapsed`: of calls that follow each other only the header shows.
    void set_layout(int columns, const Theme& theme, bool collapsed = false);
    size_t size() const override;
    const Line& row(size_t index) const override;
    uint64_t generation() const override;
    size_t final_rows() const override;
    size_t block_of(size_t row) const override;
    size_t block_start(size_t block) const override;
    std::string_view kind_of(size_t block) const override;
    std::optional<RunningCall> running_call() const override;
    size_t final_blocks() const;  // so many from the start on that nothing can change any more

    // The whole conversation with nothing folded, for FullView. A part's rows come in pieces, each made when
    // it is looked at: an output may have a million.
    using Piece = std::function<std::vector<Line>(int columns, const Theme& theme)>;
    struct Part {
        std::function<std::vector<Piece>()> read;  // any thread
        uint64_t bytes{};                          // that it takes from the disk first
    };
    int columns() const;
    const Theme& theme() const;
    size_t parts() const;
    Part part(size_t index) const;
    // Of the log. `before`: the entry above it, where there is one.
    Part stored_part(const HistoryEntry& entry, bool apart, const HistoryEntry* before) const;
    Part notice_part(Notice notice, bool apart) const;
    uint64_t revision(size_t part) const;  // another one: its rows may have changed

    // For reports about faults: what it says, without a look at the stored turns that have no rows yet.
    struct Text {
        std::string_view kind;  // "user", "assistant_code_block"
        std::string text;
        std::shared_ptr<const ToolResult> result;  // of a call
        int64_t at_ms{};                           // 0: nobody knows
    };
    struct Texts {
        History earlier;
        std::vector<Text> shown;
        uint64_t answer_pieces{};  // that streamed in
    };
    Texts texts() const;

    const std::vector<std::string>& last_answers() const;  // at most three, the newest first: for /copy

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
