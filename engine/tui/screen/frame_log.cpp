/*
 * Keeps a record of painted frames for an outside program, and can hold the painting at a chosen
 * one. add writes each frame as a JSON line, then stop_at compares it with the conditions that
 * read_arm finds in the file "arm". On a match it writes a summary and a checkpoint, and blocks in
 * wait_for_release until "release" exists. on() decides once whether any of this happens and opens
 * what the others use, so it has to come first. An error in writing or stopping closes the file
 * and turns the log off for good.
 */
#include "engine/tui/screen/frame_log.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/files/file.h"
#include "base/files/watch.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostOfArm = 16384;

void write_band(json::Writer& out, std::string_view name, FrameLog::Band band) {
    out.key(name).begin_array().value(band.top).value(band.bottom).end_array();
}

// A running call wins over a label. read_arm accepts just these three words for activity_kind and
// stop_at compares them, so a new kind has to be added there too.
std::string_view activity_of(const FrameLog::Frame& frame) {
    return frame.call ? "tool_slot" : frame.label.empty() ? "none" : "turn_thinking";
}

void write_activity(json::Writer& out, const FrameLog::Frame& frame) {
    out.key("activity").begin_object().member("kind", activity_of(frame));
    if (const auto& call = frame.call) {
        out.member("entry_id", call->block).member("active", call->active).member("tool_kind", call->kind);
        out.member("fallback_label", call->title);
        write_or_null(out, "thinking_label", frame.label);
    } else if (!frame.label.empty()) {
        out.member("label", frame.label);
    }
    out.end_object();
}

// What a program learns of a request that has the screen to itself; else all is false.
std::array<std::pair<std::string_view, bool>, 4> flags_of(const ShownRequest& request) {
    // line_of and summary_of both walk this list, which keeps names and order alike in the two
    // files.
    return {{{"file_identity_visible", request.file_named},
             {"all_decision_controls_visible", request.all_choices},
             {"changed_or_notice_visible", request.change_seen},
             {"document_scrollable", request.scrolls}}};
}

std::string line_of(const FrameLog::Frame& frame, uint64_t sequence) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("sequence", sequence);
    out.member("kind", frame.alternate ? "alternate_screen" : "normal_frame");
    if (frame.alternate) out.member("request_id", frame.request.id);
    out.member("rows", frame.rows.size()).member("cols", frame.columns);
    if (frame.alternate) {
        for (const auto& [name, value] : flags_of(frame.request)) out.member(name, value);
    } else {
        out.key("bands").begin_object();
        write_band(out, "transcript", frame.transcript);
        write_band(out, "activity", frame.activity);
        write_band(out, "footer", frame.footer);
        out.end_object();
        write_activity(out, frame);
        out.member("stream_active", frame.streams);
        out.member("completed_assistant_presentation_tail", frame.ends_answer);
    }
    out.key("visible_rows").begin_array();
    int number = 0;
    for (const FrameLog::Row& row : frame.rows) {
        out.begin_object().member("row", ++number).member("owner", row.owner).member("text", row.text);
        out.key("provenance");
        // A separating row carries the entry of its block as well, so `separates` has to be asked
        // first.
        if (row.separates)
            out.begin_object().member("kind", "block_separator").end_object();
        else if (row.entry)
            out.begin_object()
                .member("kind", "entry")
                .member("entry_id", *row.entry)
                .member("entry_class", row.entry_class)
                .end_object();
        else
            out.null();
        out.end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string summary_of(const FrameLog::Frame& frame, uint64_t sequence) {
    std::string text = fmt::format("sequence: {}\nkind: {}\n", sequence,
                                   frame.alternate ? "alternate_screen" : "normal_frame");
    if (frame.alternate) text += fmt::format("request_id: {}\n", frame.request.id);
    text += fmt::format("rows: {}\ncols: {}\n", frame.rows.size(), frame.columns);
    if (frame.alternate)
        for (const auto& [name, value] : flags_of(frame.request))
            text += fmt::format("{}: {}\n", name, value);
    else
        text += fmt::format("stream_active: {}\ncompleted_assistant_presentation_tail: {}\n", frame.streams,
                            frame.ends_answer);
    int number = 0;
    for (const FrameLog::Row& row : frame.rows) {
        text += fmt::format("{:>3} {}", ++number, row.owner);
        if (row.separates)
            text += " block_separator";
        else if (row.entry)
            text += fmt::format(" entry:{}:{}", *row.entry, row.entry_class);
        text += (row.text.empty() ? "" : " ") + row.text + "\n";
    }
    return text;
}

}  // namespace

// The conditions for a stop. read_arm returns no arm without `floor` and `alternate`, so stop_at
// reads those two unasked. An unset `streams` or `ends_answer`, like an empty `contains`, rules
// out no frame.
struct FrameLog::Arm {
    std::string scenario, checkpoint, contains;
    std::optional<uint64_t> floor;
    std::optional<bool> alternate, streams, ends_answer;
    std::string activity;  // empty: any
};

bool FrameLog::on() {
    if (state_ != State::undecided) return state_ == State::on;
    // Stays so until folder and file are open: each early return below is then also the answer to
    // later calls.
    state_ = State::off;
    path_ = trim(environment_variable("ZELK_UI_OBSERVE_DIR"));
    if (!path_.starts_with('/')) return false;
    // Frames hold the conversation: nobody else reads them.
    auto folder = Folder::open(path_, Folder::Mode::any, true);
    auto file = folder ? folder->file("frames.jsonl", O_WRONLY | O_CREAT | O_TRUNC) : fail("FileNotFound");
    if (!file) {
        trace("screen", "frames aren't kept: {}", file.error().name);
        return false;
    }
    (void)::fchmod(file->get(), 0600);
    folder_ = std::move(*folder);
    file_ = std::move(*file);
    state_ = State::on;
    return true;
}

Result<std::optional<FrameLog::Arm>> FrameLog::read_arm() const {
    auto text = read_file(folder_, "arm", kMostOfArm);
    // Having no such file is the usual case and lets the painting go on. Other errors go up to
    // add, which ends the log.
    if (!text && text.error() == "FileNotFound") return std::nullopt;
    if (!text) return std::unexpected(text.error());
    Arm arm;
    bool valid = true;
    auto read_switch = [&](std::string_view value, std::optional<bool>& into) {
        valid &= value == "true" || value == "false";
        into = value == "true";
    };
    for (std::string_view line : split(*text, '\n')) {
        // Only the first '=' splits, so "contains=a=b" looks for "a=b". Lines without one are
        // passed over, as are unknown keys.
        const size_t equals = line.find('=');
        if (equals == line.npos) continue;
        const std::string_view key = trim(line.substr(0, equals)), value = trim(line.substr(equals + 1));
        if (key == "scenario") arm.scenario = value;
        if (key == "checkpoint") arm.checkpoint = value;
        if (key == "contains") arm.contains = value;
        if (key == "sequence_floor") arm.floor = read_number<uint64_t>(value);
        // Another value sets nothing, and without a kind the arm is rejected below.
        if (key == "kind" && is_one_of(value, {"normal", "alternate_screen"}))
            arm.alternate = value != "normal";
        if (key == "stream_active") read_switch(value, arm.streams);
        if (key == "completed_assistant_presentation_tail") read_switch(value, arm.ends_answer);
        if (key == "activity_kind") {
            valid &= is_one_of(value, {"none", "turn_thinking", "tool_slot"});
            arm.activity = value;
        }
    }
    // The rejection ends the log by way of add, so the file has to be complete when it appears
    // under its name.
    if (!valid || !arm.floor || !arm.alternate || arm.scenario.empty() || arm.checkpoint.empty())
        return fail("InvalidObserverArm");
    return arm;
}

// The program that waits for this frame looks at it for as long as it likes.
Result<void> FrameLog::wait_for_release() const {
    auto watch = TRY(FileWatch::open());
    // Watching starts before the first look: a "release" that appears between the look and the
    // poll still wakes it. The folder may change for other reasons, so each wake-up only leads to
    // another look.
    watch.add(path_);
    while (!TRY(folder_.exists("release"))) {
        pollfd look{watch.fd(), POLLIN, 0};
        if (::poll(&look, 1, -1) > 0) (void)watch.changed();
    }
    return {};
}

Result<void> FrameLog::stop_at(const Frame& frame) {
    // One stop is all there is in a run; later frames are written without reading the arm.
    if (stopped_) return {};
    const auto arm = TRY(read_arm());
    // Until the stop the arm is read anew for each frame, so it can be put there while the program
    // runs. The floor itself is excluded: with 5, frame 6 is the first that can match.
    if (!arm || *arm->alternate != frame.alternate || sequence_ <= *arm->floor) return {};
    // A full screen is matched by its kind and sequence alone.
    if (!frame.alternate) {
        // Looks at one row at a time: a text that is broken over two rows isn't found.
        const auto has = [&](const Row& row) { return row.text.contains(arm->contains); };
        if ((!arm->activity.empty() && arm->activity != activity_of(frame)) ||
            (arm->streams && *arm->streams != frame.streams) ||
            (arm->ends_answer && *arm->ends_answer != frame.ends_answer) ||
            (!arm->contains.empty() && std::ranges::none_of(frame.rows, has)))
            return {};
    }
    stopped_ = true;
    tape::mark(fmt::format("ui-observer:{}:{}:frame:{}", arm->scenario, arm->checkpoint, sequence_));
    std::string checkpoint;
    // The kind is "normal" here, as in the arm file, where the frame lines and the summary say
    // "normal_frame".
    json::Writer(checkpoint)
        .begin_object()
        .member("scenario", arm->scenario)
        .member("checkpoint", arm->checkpoint)
        .member("sequence", sequence_)
        .member("kind", frame.alternate ? "alternate_screen" : "normal")
        .end_object();
    // The summary goes first, so whoever sees the new checkpoint.json finds the summary of the
    // same frame beside it.
    TRY(replace_file(folder_, "frame-summary.txt", summary_of(frame, sequence_)));
    TRY(replace_file(folder_, "checkpoint.json", checkpoint + "\n"));
    return wait_for_release();
}

void FrameLog::add(const Frame& frame) {
    if (!on()) return;
    ++sequence_;
    // Written before any wait, so the held frame is already in frames.jsonl when the other program
    // looks. Counting comes before both, which makes the first frame number 1.
    auto done = write_all(file_.get(), line_of(frame, sequence_));
    if (done) done = stop_at(frame);
    if (done) return;
    trace("screen", "no more frames are kept: {}", done.error().name);
    file_.reset();
    state_ = State::off;
}

}  // namespace zelk::tui
