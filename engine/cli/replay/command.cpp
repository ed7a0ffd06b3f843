#include "engine/cli/replay/command.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/replay/screen_text.h"
#include "engine/cli/usage_error.h"
#include "engine/terminal/tape_format.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::cli {
namespace {

using terminal::TapeHead;
using terminal::TapeKind;
using terminal::TapeReader;
using terminal::TapeRecord;
using terminal::VtScreen;

struct ReplayRequest {
    std::string tape, golden, frames_dir;
    bool frames{}, json{};
};

// An error's text is the whole message.
Result<ReplayRequest> read_request(const Invocation& invocation) {
    ReplayRequest request;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        if (item->flag == "--frames") request.frames = true;
        if (item->flag == "--json") request.json = true;
        if (item->flag == "--golden") request.golden = item->value;
        if (item->flag == "--frames-dir") request.frames_dir = item->value;
        if (!item->flag.empty()) continue;
        if (!request.tape.empty()) return fail("TooManyArgs", "too many positional arguments");
        request.tape = item->value;
    }
    if (const auto& problem = reader.problem()) {
        if (problem->kind != FlagProblem::Kind::needs_value) return fail("UnknownFlag", "unknown flag");
        return problem->name == "--golden" ? fail("MissingGoldenPath", "--golden requires a path")
                                           : fail("MissingFramesDirPath", "--frames-dir requires a path");
    }
    if (request.tape.empty())
        return fail("MissingTapePath",
                    "missing tape path\nusage: zelk " + std::string(invocation.command.usage));
    return request;
}

Result<int> report(const Error& error, bool json, int status) {
    const std::string message = "zelk replay: " + error.text;
    TRY(json ? write_out(json_error_line("replay", message, error.name))
             : write_err(printable(message, Keep::lines) + "\n"));
    return status;
}

std::unexpected<Error> failed(std::string_view what, const Error& error) {
    return fail(error.name, fmt::format("{}: {}", what, error.name));
}

// The user's own files, as any program writes them.
Result<void> write_whole(const std::string& path, std::string_view text) {
    const Fd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!file) return fail_errno(errno);
    return write_all(file.get(), text);
}

Result<void> make_folder(const std::string& path) {
    return ::mkdir(path.c_str(), 0777) == 0 || errno == EEXIST ? Result<void>() : fail_errno(errno);
}

void write_head(json::Writer& out, const TapeHead& head) {
    out.member("cols", head.columns).member("rows", head.rows);
    out.member("epoch_ms", head.epoch_ms).member("version", head.version);
}

class Replay {
public:
    Replay(const ReplayRequest& request, TapeReader tape)
        : request_(request),
          tape_(std::move(tape)),
          screen_({.columns = tape_.head().columns, .rows = tape_.head().rows, .line_feed_returns = false}),
          json_(document_) {}

    static Result<void> check_size(int columns, int rows, const std::string& what) {
        if (VtScreen::is_size(columns, rows)) return {};
        const bool none = columns == 0 || rows == 0;
        return fail(
            none ? "InvalidGridSize" : "TerminalTooLarge",
            fmt::format("bad tape: {} {} columns by {} rows, and zelk replays {}.", what, columns, rows,
                        none
                            ? "at least 1 row and 1 column"
                            : "at most 262144 cells, rows times columns, and at most 65534 rows or columns"));
    }

    Result<void> run() {
        json_.begin_object();
        write_head(json_, tape_.head());
        json_.key("frames").begin_array();
        if (!request_.frames_dir.empty()) TRY(prepare_folder());
        while (const auto record = tape_.next()) TRY(play(*record));
        json_.end_array();
        write_totals(json_);
        json_.end_object();
        if (request_.json) TRY(write_out(document_ + "\n"));
        if (tape_.incomplete()) TRY(write_err("zelk replay: ignored incomplete final tape frame\n"));
        if (!request_.frames_dir.empty()) TRY(write_manifest());
        if (!request_.golden.empty()) {
            auto written = write_whole(request_.golden, screen_text(screen_));
            return written ? written : failed("cannot write " + request_.golden, written.error());
        }
        return request_.frames || request_.json ? Result<void>() : write_out(screen_text(screen_));
    }

private:
    Result<void> play(const TapeRecord& record) {
        ++frames_;
        if (record.kind == TapeKind::output) {
            screen_.feed(record.payload);
            bytes_ += record.payload.size();
        } else if (const auto size = TapeReader::size_in(record)) {
            TRY(check_size(size->first, size->second,
                           fmt::format("frame {} resizes its terminal to", frames_)));
            screen_.resize(size->first, size->second);
            ++resizes_;
        } else if (record.kind == TapeKind::marker && !record.payload.empty()) {
            markers_.push_back(record.payload);
        }
        const std::string_view kind = terminal::tape_kind_word(record.kind);
        if (request_.json)
            json_.begin_object()
                .member("delta_ms", record.delta_ms)
                .member("kind", kind)
                .member("len", record.payload.size())
                .end_object();
        if (request_.frames && record.kind != TapeKind::marker)
            TRY(write_out(fmt::format("\n--- frame {} ({}, +{}ms) ---\n{}", frames_, kind, record.delta_ms,
                                      screen_text(screen_))));
        elapsed_ms_ += record.delta_ms;
        return request_.frames_dir.empty() ? Result<void>() : write_frame(record, kind);
    }

    Result<void> prepare_folder() {
        auto made = make_folder(request_.frames_dir);
        if (made) made = make_folder(join_path(request_.frames_dir, "frames"));
        return made ? made : failed("cannot prepare frames dir " + request_.frames_dir, made.error());
    }

    Result<void> write_frame(const TapeRecord& record, std::string_view kind) {
        const std::string picture = screen_text(screen_);
        std::string text;
        json::Writer out(text);
        const VtScreen::Cursor cursor = screen_.cursor();
        out.begin_object().member("index", frames_).member("delta_ms", record.delta_ms);
        out.member("elapsed_ms", elapsed_ms_)
            .member("kind", kind)
            .member("payload_len", record.payload.size());
        out.key("size")
            .begin_object()
            .member("cols", screen_.columns())
            .member("rows", screen_.rows())
            .end_object();
        out.key("cursor").begin_object().member("row", cursor.row + 1).member("col", cursor.column + 1);
        out.member("visible", cursor.visible).end_object().key("footer_candidates").begin_array();
        for (const FooterCandidate& footer : find_footers(picture))
            out.begin_object()
                .member("top_divider", footer.top_divider)
                .member("input", footer.input)
                .member("bottom_divider", footer.bottom_divider)
                .end_object();
        out.end_array().key("visible_markers").begin_array();
        for (std::string_view marker : markers_)
            if (picture.contains(marker)) out.value(marker);
        out.end_array().end_object();

        const std::string name = fmt::format("{}/frames/{:04}", request_.frames_dir, frames_);
        auto written = write_whole(name + ".json", text + "\n");
        if (written) written = write_whole(name + ".grid.txt", picture);
        return written ? written
                       : failed("cannot write frame artifacts to " + request_.frames_dir, written.error());
    }

    Result<void> write_manifest() {
        std::string text;
        json::Writer out(text);
        out.begin_object();
        write_head(out, tape_.head());
        write_totals(out);
        out.member("frames_dir", "frames").end_object();
        auto written = write_whole(join_path(request_.frames_dir, "manifest.json"), text + "\n");
        return written ? written
                       : failed("cannot write frames manifest to " + request_.frames_dir, written.error());
    }

    void write_totals(json::Writer& out) const {
        out.member("frame_count", frames_).member("resize_count", resizes_).member("stdout_bytes", bytes_);
    }

    const ReplayRequest& request_;
    TapeReader tape_;
    VtScreen screen_;
    std::string document_;
    json::Writer json_;
    uint64_t frames_ = 0, resizes_ = 0, bytes_ = 0;
    int64_t elapsed_ms_ = 0;
    std::vector<std::string_view> markers_;
};

Result<void> replay(const ReplayRequest& request) {
    constexpr size_t kMostBytes = 64 << 20;
    const Fd file(::open(request.tape.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return failed("cannot open " + request.tape, error_from_errno(errno));
    const auto bytes = read_all(file.get(), kMostBytes);
    if (!bytes) return failed("read failed", bytes.error());
    auto tape = TapeReader::open(*bytes);
    if (!tape) return failed("bad tape", tape.error());
    TRY(Replay::check_size(tape->head().columns, tape->head().rows, "its terminal is"));
    return Replay(request, *std::move(tape)).run();
}

}  // namespace

Result<int> run_replay(const Invocation& invocation) {
    const auto request = read_request(invocation);
    if (!request) {
        const bool json = std::ranges::find(invocation.words, "--json") != invocation.words.end();
        return report(request.error(), json, 2);
    }
    const auto played = replay(*request);
    if (played) return 0;
    if (played.error().text.empty()) return std::unexpected(played.error());
    return report(played.error(), request->json, 1);
}

}  // namespace zelk::cli
