/*
 * Keeps the monitors of one key in a JSON file, along with the next number to give out. Reading
 * and writing share one list of fields and lengths, so what is written fits when it is read again.
 * MonitorFileEdit holds the shared file from open to save for changes made by several processes,
 * while write_monitor_file replaces or removes it without looking at what it held. Both directions
 * raise next_id above the numbers of the monitors they keep.
 */
#include "engine/sessions/monitor_file.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

// Holds for both directions: what comes after the sixteenth usable entry is neither written nor
// read.
constexpr size_t kMost = 16;
// As much as 16 of the longest take, with each byte escaped.
constexpr size_t kMostBytes = 2 << 20;

// One description for both directions.
void each_text(auto& monitor, auto&& visit) {
    // The number is the greatest length kept. The monitor is const when it is written and
    // changeable when it is read, which is why its type is left open.
    visit("id", monitor.id, 64);
    visit("label", monitor.label, 4096);
    visit("command", monitor.command, 4096);
    visit("until", monitor.until, 1024);
    visit("every", monitor.every, 32);
    visit("prompt", monitor.prompt, 4096);
}
// Apart from the others because next_run_ms is written between the two groups.
void each_text_of_tide(auto& monitor, auto&& visit) {
    visit("workspace", monitor.workspace, 512);
    visit("model", monitor.model, 512);
    visit("access", monitor.access, 512);
    visit("last_session", monitor.last_session, 512);
    visit("last_status", monitor.last_status, 512);
}

std::string name_of(std::string_view key) { return std::string(key) + ".json"; }

// Stays at the greatest number instead of wrapping round to 0, which stands for "no number".
uint64_t next_after(uint64_t number) { return number == UINT64_MAX ? number : number + 1; }

std::string render(const MonitorFile& file) {
    const size_t count = std::min(file.monitors.size(), kMost);
    // A next_id that lags behind is put right: 3 beside a monitor "mon-7" is written as 8.
    uint64_t next = std::max<uint64_t>(file.next_id, 1);
    for (size_t i = 0; i < count; ++i)
        if (uint64_t number = monitor_number(file.monitors[i].id)) next = std::max(next, next_after(number));
    std::string text;
    json::Writer out(text);
    out.begin_object().member("next_id", next).key("monitors").begin_array();
    for (size_t i = 0; i < count; ++i) {
        const StoredMonitor& monitor = file.monitors[i];
        auto write = [&](std::string_view name, const std::string& value, size_t most) {
            const std::string_view cut = utf8_prefix(value, most);
            // Empty texts are left out to keep the file short. The label is written even when it
            // is empty.
            if (!cut.empty() || name == "label") out.member(name, cut);
        };
        out.begin_object();
        each_text(monitor, write);
        if (monitor.next_run_ms > 0) out.member("next_run_ms", monitor.next_run_ms);
        each_text_of_tide(monitor, write);
        if (monitor.paused) out.member("paused", true);
        if (monitor.last_run_ms > 0) out.member("last_run_ms", monitor.last_run_ms);
        out.end_object();
    }
    out.end_array().end_object();
    return text;
}

std::optional<StoredMonitor> read(json::Value entry) {
    StoredMonitor monitor;
    auto take = [&](std::string_view name, std::string& value, size_t most) {
        value = utf8_prefix(entry[name].text(), most);
    };
    each_text(monitor, take);
    each_text_of_tide(monitor, take);
    // Missing, negative and not a whole number all become 0, the value that render leaves out.
    monitor.next_run_ms = std::max<int64_t>(entry["next_run_ms"].integer().value_or(0), 0);
    monitor.last_run_ms = std::max<int64_t>(entry["last_run_ms"].integer().value_or(0), 0);
    monitor.paused = entry["paused"].boolean().value_or(false);
    // Something has to be there to run: a command, or a prompt together with its interval. An
    // entry with a prompt alone is passed over.
    if (monitor.command.empty() && (monitor.every.empty() || monitor.prompt.empty())) return std::nullopt;
    return monitor;
}

Result<MonitorFile> parse(std::string text) {
    MonitorFile file;
    // A blank file counts as one without monitors, so it can be opened for a change like any
    // other.
    if (trim(text).empty()) return file;
    const json::Document document = TRY(json::Document::parse(std::move(text)));
    // Without the array the whole file is refused, whereas a single unusable entry below is merely
    // skipped.
    if (!document["monitors"].is(json::Kind::array)) return fail("InvalidJson");
    file.next_id = std::max<uint64_t>(document["next_id"].unsigned_().value_or(1), 1);
    for (json::Value entry : document["monitors"].items()) {
        auto monitor = read(entry);
        if (!monitor) continue;
        if (uint64_t number = monitor_number(monitor->id))
            file.next_id = std::max(file.next_id, next_after(number));
        file.monitors.push_back(std::move(*monitor));
        if (file.monitors.size() == kMost) break;
    }
    return file;
}

}  // namespace

bool is_monitor_key(std::string_view key) { return is_plain_name(key, 64); }

Result<uint64_t> read_interval(std::string_view text) {
    text = trim(text);
    if (text.size() < 2) return fail("InvalidFormat");
    // The place of the letter in "smhd" is also the index into kUnits: "5m" gives 1, so 5 times
    // 60'000.
    const size_t unit = std::string_view("smhd").find(text.back());
    text.remove_suffix(1);
    if (unit == std::string_view::npos || text.find_first_not_of("0123456789") != std::string_view::npos)
        return fail("InvalidFormat");
    constexpr uint64_t kUnits[] = {1000, 60'000, 3'600'000, 86'400'000};
    constexpr uint64_t kShortest = 30'000, kLongest = 2'592'000'000;
    const auto count = read_number<uint64_t>(text);
    // The count is checked by itself first. At most 2'592'000'000 times 86'400'000 fits in 64
    // bits, so the products after it can't overflow. "29s" is too short and "31d" too long.
    if (!count || *count > kLongest || *count * kUnits[unit] < kShortest || *count * kUnits[unit] > kLongest)
        return fail("OutOfRange");
    return *count * kUnits[unit];
}

uint64_t monitor_number(std::string_view id) {
    // Four characters of prefix and 1 to 20 digits, as many as the greatest 64-bit number has.
    if (!id.starts_with("mon-") || id.size() < 5 || id.size() > 24) return 0;
    return read_number<uint64_t>(id.substr(4)).value_or(0);
}

Result<Folder> monitor_folder(bool create) {
    Folder state = TRY(open_state_folder(create ? StateUse::write : StateUse::read));
    if (!state) return fail("FileNotFound");
    return state.folder("monitors", create ? Folder::Mode::repair_private : Folder::Mode::any, create);
}

Result<MonitorFile> load_monitor_file(std::string_view key) {
    if (!is_monitor_key(key)) return fail("InvalidSessionId");
    auto folder = monitor_folder(false);
    auto text = folder ? read_file(*folder, name_of(key), kMostBytes) : std::unexpected(folder.error());
    // A missing folder and a missing file both end here, and both mean that nothing has been
    // stored yet.
    if (!text && text.error() == "FileNotFound") return MonitorFile{};
    if (!text) return std::unexpected(text.error());
    return parse(*std::move(text));
}

std::optional<MonitorFile> read_monitor_file(std::string_view key) {
    auto file = load_monitor_file(key);
    if (!file) trace("monitor", "{} can't be read: {}", name_of(key), file.error().name);
    // A file without monitors gives nothing, and its next_id is lost to the caller. Whoever hands
    // out numbers needs load_monitor_file or MonitorFileEdit.
    return !file || file->monitors.empty() ? std::nullopt : std::optional(*std::move(file));
}

Result<MonitorFileEdit> MonitorFileEdit::open(std::string_view key) {
    if (!is_monitor_key(key)) return fail("InvalidSessionId");
    const Folder folder = TRY(monitor_folder(true));
    SharedFile stored = TRY(SharedFile::open(folder, name_of(key), kMostBytes));
    // A file that can't be parsed ends the edit here, so save can't write over it.
    MonitorFile now = TRY(parse(stored.text()));
    return MonitorFileEdit(std::move(stored), std::move(now));
}

Result<void> MonitorFileEdit::save() { return stored_.replace(render(file)); }

Result<void> write_monitor_file(std::string_view key, const MonitorFile& file) {
    if (!is_monitor_key(key)) return fail("InvalidSessionId");
    // The numbering goes with the file: the next one starts at 1 unless the caller brings a higher
    // next_id.
    if (file.monitors.empty()) {
        auto folder = monitor_folder(false);
        auto removed = folder ? folder->remove_file(name_of(key)) : std::unexpected(folder.error());
        // Nothing to remove is as good as removed.
        return removed || removed.error() == "FileNotFound" ? Result<void>() : removed;
    }
    const Folder folder = TRY(monitor_folder(true));
    return replace_file(folder, name_of(key), render(file));
}

}  // namespace zelk::sessions
