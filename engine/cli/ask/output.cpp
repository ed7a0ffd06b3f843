/*
 * Orders the writes of a run so that answer, messages and live view don't run into each other.
 * Answer text passes through answer() to write_answer(), which writes it at once or collects it in
 * kept_ for JSON; other text goes through write_error_stream(), which clears the view first. Flags
 * remember how each stream's last line ended. The private helpers expect mutex_ to be held, and a
 * failed write that reaches note() asks for the run to stop.
 */
#include "engine/cli/ask/output.h"

#include <unistd.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/line_feeds.h"
#include "base/trace/trace.h"
#include "engine/cli/ask/live_view.h"
#include "engine/cli/console.h"

namespace zelk::cli {
namespace {

constexpr size_t kMostNotices = 100, kMostNoticeBytes = 2000;

}  // namespace

AskOutput::AskOutput(AskMode mode, Cancel lost) : mode_(mode), lost_(std::move(lost)) {}
AskOutput::~AskOutput() = default;

void AskOutput::note(Result<void> written) {
    // The first failure is kept and lost_ is asked once; later ones change nothing.
    if (written || failure_) return;
    trace("ask", "the output is lost: {}", written.error().name);
    failure_ = std::move(written).error();
    lost_.request();
}

std::optional<Error> AskOutput::failure() const {
    std::lock_guard lock(mutex_);
    return failure_;
}

void AskOutput::begin_message() {
    std::lock_guard lock(mutex_);
    // withdraw_message() cuts kept_ back to this mark.
    message_start_ = kept_.size();
    message_.clear();
}

void AskOutput::continue_message() {
    std::lock_guard lock(mutex_);
    message_start_ = kept_.size();
    message_.clear();
    // Standard output may still have the part that was withdrawn.
    if (is_json(mode_) || withdrawn_.empty()) separate_ = false;
}

// What of the text isn't on standard output yet.
std::string AskOutput::skip_repeated(std::string_view text) {
    // Text is held back while it only repeats the withdrawn message. With "Hello wor" withdrawn,
    // "Hello" gives nothing; " world" then makes "Hello world", and just "ld" is left to write. If
    // the words differ, everything held back comes out at once and separate_ stays set, so a blank
    // line goes before it.
    again_ += text;
    if (withdrawn_.starts_with(again_)) return {};
    std::string rest = std::exchange(again_, {});
    if (rest.starts_with(withdrawn_)) {
        rest.erase(0, withdrawn_.size());
        message_ = withdrawn_;
        separate_ = false;  // the line goes on
    }
    withdrawn_.clear();
    return rest;
}

// The message is over, and says less than the one before it.
void AskOutput::end_repeat() {
    // If "Hello" was withdrawn and the new message ends at "Hel", those letters were held back and
    // are written now as a paragraph. An exact repeat writes nothing.
    const std::string all = std::exchange(again_, {});
    if (const std::string before = std::exchange(withdrawn_, {}); !all.empty() && all != before)
        write_answer("\n\n" + all);
}

void AskOutput::answer(std::string_view text) {
    if (text.empty() || mode_ == AskMode::quiet) return;
    std::lock_guard lock(mutex_);
    std::string rest;
    if (!withdrawn_.empty()) {
        rest = skip_repeated(text);
        if (rest.empty()) return;
        text = rest;
    }
    if (separate_ && !answered_) separate_ = false;
    if (separate_) {
        // Line feeds already written and those that start this text both count towards the blank
        // line. After "done.\n", the text "Next" needs one more, "\nNext" none. Text of nothing
        // but line feeds leaves separate_ set for the next piece.
        size_t start = text.find_first_not_of("\r\n");
        if (start != text.npos) {
            const size_t there = line_feeds_at_end(text.substr(0, start), line_feeds_);
            if (there < 2) write_answer(std::string_view("\n\n").substr(there));
            separate_ = false;
        }
    }
    write_answer(text);
}

void AskOutput::write_answer(std::string_view text) {
    if (mode_ == AskMode::text) {
        // As with commands: a file takes it as it is, a terminal would obey it.
        if (!failure_) note(write_out(is_terminal(STDOUT_FILENO) ? printable(text, Keep::prose) : text));
        // Line feeds before the first word are left out, separators among them, so that a repeated
        // message is compared from its words on.
        message_ +=
            message_.empty() ? text.substr(std::min(text.find_first_not_of("\r\n"), text.size())) : text;
    } else {
        kept_ += text;
    }
    answered_ = true;
    line_feeds_ = line_feeds_at_end(text, line_feeds_);
    break_owed_ = mode_ == AskMode::text && line_feeds_ == 0;
}

void AskOutput::withdraw_message() {
    std::lock_guard lock(mutex_);
    if (is_json(mode_)) {
        trace("ask", "{} bytes of an answer withdrawn", kept_.size() - message_start_);
        kept_.resize(message_start_);
        answered_ = !kept_.empty();
        line_feeds_ = line_feeds_at_end(kept_, 0);
    } else if (withdrawn_.empty()) {
        // Done only if nothing is withdrawn yet. A second attempt that fails while still repeating
        // the first has written nothing, so the older text remains what standard output shows.
        withdrawn_ = std::move(message_);
        message_.clear();
    }
    again_.clear();
    separate_ = answered_;
}

void AskOutput::separate() {
    std::lock_guard lock(mutex_);
    // Held-back text has to be written before the next break is planned, as writing it sets
    // answered_.
    end_repeat();
    separate_ = answered_;
}

void AskOutput::json_line(std::string_view line) {
    std::lock_guard lock(mutex_);
    if (!failure_) note(write_out(line));
}

Result<void> AskOutput::write_error_stream(std::string_view text) {
    if (text.empty()) return {};
    if (view_) TRY(write_out(view_->clear()));
    // The two streams may share a terminal, so an answer that stopped within a line is broken off
    // first. Text that starts with a line feed does that itself.
    if (std::exchange(break_owed_, false) && text[0] != '\n') TRY(write_err("\n"));
    TRY(write_err(text));
    error_open_ = text.back() != '\n';
    return {};
}

void AskOutput::line(std::string_view text) {
    std::lock_guard lock(mutex_);
    if (error_open_) note(write_error_stream("\n"));
    note(write_error_stream(std::string(text) + "\n"));
    paint();
}

void AskOutput::command_output(std::string_view text) {
    std::lock_guard lock(mutex_);
    note(write_error_stream(text));
}

void AskOutput::end_line() {
    std::lock_guard lock(mutex_);
    if (error_open_) note(write_error_stream("\n"));
}

Result<void> AskOutput::prompt(std::string_view text) {
    std::lock_guard lock(mutex_);
    // With a view, the first prompt of a question sets asking_, which keeps paint() from drawing
    // over it, and gets a blank line above. Later prompts of the same question get none.
    const bool apart = view_ && !std::exchange(asking_, true) && !text.starts_with('\n');
    return write_error_stream((apart ? "\n" : "") + std::string(text));
}

void AskOutput::end_question() {
    std::lock_guard lock(mutex_);
    asking_ = false;
    if (view_) error_open_ = false;
    paint();
}

void AskOutput::begin_view(std::unique_ptr<LiveView> view) {
    std::lock_guard lock(mutex_);
    view_ = std::move(view);
    paint();
}

bool AskOutput::show(const agent::SessionEvent& event) {
    std::lock_guard lock(mutex_);
    if (!view_ || !view_->take(event)) return false;
    paint();
    return true;
}

void AskOutput::end_view() {
    std::lock_guard lock(mutex_);
    if (!view_) return;
    view_->end();
    paint();
    view_.reset();
}

void AskOutput::paint() {
    if (view_ && !asking_ && !failure_) note(write_out(view_->paint()));
}

void AskOutput::notice(std::string_view topic, std::string_view text, bool warning) {
    using Kind = agent::SessionText::Kind;
    // show() locks mutex_ itself, so it is called before the lock below.
    if (show(agent::SessionText{
            warning ? Kind::attention : Kind::notice, std::string(text), std::string(topic), {}}))
        return;
    if (is_json(mode_)) {
        std::lock_guard lock(mutex_);
        if (notices.size() < kMostNotices) {
            // The limits apply to the JSON result alone; standard error still gets every such
            // notice, uncut.
            notices.push_back({std::string(topic), cut_end(text, kMostNoticeBytes, ""), warning});
        } else {
            ++notices_dropped;
            trace("ask", "dropped {} notice from zelk ask --json: the 100-notice limit is full", topic);
        }
    }
    line("[notice] " + printable(text, Keep::lines_and_tabs));  // skills and files name themselves
}

void AskOutput::finish() {
    std::lock_guard lock(mutex_);
    if (error_open_) note(write_error_stream("\n"));
    // A file or pipe gets no extra line feed, so the answer's bytes stay as they were.
    if (break_owed_ && is_terminal(STDOUT_FILENO)) note(write_out("\n"));
    break_owed_ = false;
}

std::string AskOutput::take_answer() {
    std::lock_guard lock(mutex_);
    return std::move(kept_);
}

}  // namespace zelk::cli
