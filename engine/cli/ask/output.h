#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/agent/events.h"

namespace zelk::cli {

class LiveView;

// Where what a run says goes: as text, nowhere, as one JSON object at the end, or as lines of
// JSON while it happens.
enum class AskMode { text, quiet, json, events };
inline bool is_json(AskMode mode) { return mode == AskMode::json || mode == AskMode::events; }

struct ResultNotice {
    std::string topic, text;
    bool warning{};
};

// The streams of a run. The answer goes to standard output, or is kept for the JSON result; all else goes to
// standard error, and starts a line of its own there even where the answer stopped in the middle of one. Any
// thread may call. Who can't be written to any more ends the run: `lost` is asked to stop it.
class AskOutput {
public:
    AskOutput(AskMode mode, Cancel lost);
    ~AskOutput();
    AskMode mode() const { return mode_; }

    // The answer, message by message. One that is withdrawn leaves the JSON result again. Standard output
    // can't take it back: where the next one begins with the same words, only what follows them is written.
    void begin_message();
    void continue_message();  // what follows joins the last one without a break, and is withdrawn alone
    void answer(std::string_view text);
    void withdraw_message();
    void separate();  // a tool ran, or a message ended: a blank line comes before the next text

    void json_line(std::string_view line);
    void line(std::string_view text);            // on standard error
    void command_output(std::string_view text);  // the same, as it comes; ended by end_line()
    void end_line();

    // "[notice] …", and an entry in the JSON result.
    void notice(std::string_view topic, std::string_view text, bool warning = false);

    // For questions: text that the cursor stays behind.
    Result<void> prompt(std::string_view text);
    void end_question();  // the person has ended the row

    // On a terminal the run shows in a view, which takes the events that it can show. All else is written
    // above it.
    void begin_view(std::unique_ptr<LiveView> view);
    bool show(const agent::SessionEvent& event);
    void end_view();

    // The last that a terminal gets: its own prompt is to start on a new line.
    void finish();

    std::string take_answer();
    bool has_answered() const { return answered_; }
    std::vector<ResultNotice> notices;
    uint64_t notices_dropped{};
    std::optional<Error> failure() const;  // the first write that failed

private:
    void write_answer(std::string_view text);
    std::string skip_repeated(std::string_view text);
    void end_repeat();
    Result<void> write_error_stream(std::string_view text);
    void note(Result<void> written);
    void paint();

    const AskMode mode_;
    const Cancel lost_;
    mutable std::mutex mutex_;
    std::optional<Error> failure_;
    std::string kept_;  // of the answer, for the JSON result
    size_t message_start_ = 0;
    std::string message_;    // as standard output has it
    std::string withdrawn_;  // there, and perhaps said again now
    std::string again_;      // the start of what may repeat it
    bool answered_ = false, separate_ = false;
    size_t line_feeds_ = 0;    // at the end of the answer so far, at most 2
    bool break_owed_ = false;  // standard output stands in the middle of a line
    bool error_open_ = false;  // standard error does
    std::unique_ptr<LiveView> view_;
    bool asking_ = false;  // a question stands where the view would
};

}  // namespace zelk::cli
