/*
 * Turns a capture's result into one JSON object and its enums into the words used there. to_json
 * writes the members in a fixed order and leaves the files that were left out to write_left_out,
 * which counts them all by reason but lists only a bounded sample.
 */
#include "engine/workspace/capture/result.h"

#include <array>

#include "base/crypto/hash.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"

namespace zelk::workspace {
namespace {

using std::string_view;

constexpr size_t kMostSamples = 32, kMostSampleBytes = 32'768;
// This table and those below are indexed by the enum's value, so their order must be that of the
// enums in result.h. A value added in the middle of only one of them shifts every word after it.
constexpr string_view kStatuses[]{"complete", "partial", "failed", "unavailable"};
constexpr string_view kReasons[]{
    "sensitive", "too_large",    "file_limit",   "submodule",      "untracked_timeout", "timeout",
    "not_git",   "git_refused",  "index_sparse", "capture_locked", "foreign_git_dir",   "cancelled",
    "budget",    "private_root", "inconsistent", "io_error",       "invalid_request"};
constexpr string_view kWhy[]{"sensitive", "too_large", "file_limit", "missing", "submodule"};
constexpr string_view kHeads[]{"unknown", "unborn", "commit"};
constexpr string_view kIndexes[]{"", "copied", "rebuilt", "persisted"};

void write_left_out(json::Writer& out, const std::vector<LeftOutFile>& files) {
    std::array<size_t, std::size(kWhy)> counts{};
    // Counts every file, also those that the sample has no room for. A reason without files is
    // written as 0.
    for (const LeftOutFile& file : files) ++counts[static_cast<size_t>(file.why)];
    out.key("excluded").begin_object().member("total", files.size()).key("by_reason").begin_object();
    for (size_t i = 0; i < counts.size(); ++i) out.member(kWhy[i], counts[i]);
    out.end_object().key("sample").begin_array();
    size_t samples = 0, bytes = 0;
    bool cut = false;
    for (const LeftOutFile& file : files) {
        const bool readable = is_utf8(file.path);
        // Hex takes two digits a byte: a path of 100 bytes that isn't UTF-8 counts as 200.
        const size_t size = readable ? file.path.size() : 2 * file.path.size();
        // Goes on rather than stops, as a shorter path may still fit. With 32,700 bytes used, a
        // path of 100 is passed over and a later one of 60 is taken; the sample counts as cut all
        // the same.
        if (samples == kMostSamples || bytes + size > kMostSampleBytes) {
            cut = true;
            continue;
        }
        ++samples;
        bytes += size;
        out.begin_object();
        write_or_null(out, "path", readable ? file.path : "");
        write_or_null(out, "path_hex", readable ? "" : hex(file.path));
        out.member("reason", kWhy[static_cast<size_t>(file.why)]).end_object();
    }
    out.end_array().member("sample_truncated", cut).end_object();
}

}  // namespace

string_view word(CaptureStatus status) { return kStatuses[static_cast<size_t>(status)]; }
string_view word(CaptureReason reason) { return kReasons[static_cast<size_t>(reason)]; }

std::string to_json(const CaptureResult& result) {
    // Only a commit makes the result comparable. Without one, sha256 is merely false by default
    // and must not be written as "sha1".
    const bool known = !result.commit.empty();
    std::string text;
    json::Writer out(text);
    out.begin_object().member("v", 1).member("phase", result.end ? "end" : "start");
    out.member("status", word(result.status));
    write_or_null(out, "reason", result.reason ? word(*result.reason) : "");
    write_or_null(out, "work_tree", result.work_tree);
    write_or_null(out, "ref", result.ref);
    out.member("head_state", kHeads[static_cast<size_t>(result.head_state)]);
    write_or_null(out, "head", result.head);
    write_or_null(out, "tree", result.tree);
    write_or_null(out, "commit", result.commit);
    write_or_null(out, "object_format", !known ? "" : result.sha256 ? "sha256" : "sha1");
    write_or_null(out, "listing", known ? "indexer" : "");
    write_or_null(out, "index", kIndexes[static_cast<size_t>(result.index)]);
    out.member("comparable", known);
    write_or_null(out, "trigger_tool", result.trigger_tool);
    write_left_out(out, result.left_out);
    out.end_object();
    return text;
}

}  // namespace zelk::workspace
