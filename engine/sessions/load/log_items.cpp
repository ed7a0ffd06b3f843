/*
 * Picks the wanted items out of a session's log without opening the session. The log is read in
 * blocks into one buffer, and each line is judged by its first bytes; only a wanted one is parsed
 * and given to take. A line that isn't complete yet moves to the front of the buffer and is judged
 * again with the next block.
 */
#include "engine/sessions/load/log_items.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include "base/contains.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"

namespace zelk::sessions {
namespace {

constexpr size_t kAtOnce = 1 << 20;
constexpr size_t kStart = 160;  // of a line: what it is stands in there

using Kind = LogItem::Kind;

// The word that stands behind `"type":"`, say; the first one, since what follows may hold others.
std::string_view word_behind(std::string_view members, std::string_view key) {
    // From `"type":"user","data"` comes `user`. A missing key gives an empty word, which matches
    // no kind.
    const size_t at = members.find(key);
    if (at == members.npos) return {};
    members.remove_prefix(at + key.size());
    return members.substr(0, members.find('"'));
}

// Empty for each line that is none of the five kinds, among them settings other than the usage.
std::optional<Kind> kind_of(const LogLine& line) {
    if (line.kind == "session_created") return Kind::created;
    if (line.kind == "set" && word_behind(line.members, R"("key":")") == word(SessionSettingKey::usage))
        return Kind::usage;
    if (line.kind != "item") return {};
    const std::string_view type = word_behind(line.members, R"("type":")");
    if (type == "user") return Kind::user;
    if (type == "assistant") return Kind::assistant;
    if (type == "model_call") return Kind::model_call;
    return {};
}

json::Value data_of(Kind kind, const json::Document& line) {
    if (kind == Kind::created) return line.root();
    return line[kind == Kind::usage ? "value" : "data"];
}

}  // namespace

Result<void> read_log_items(int log, LogPart part, std::span<const Kind> wanted,
                            const std::function<bool(const LogItem&)>& take, const Cancel& cancel) {
    // By the start of a line, which is all that most lines are read of.
    auto wanted_item = [&](std::string_view line) -> std::optional<LogItem> {
        const auto start = read_header(line.substr(0, kStart));
        const auto kind = start ? kind_of(*start) : std::nullopt;
        if (!kind || !contains(wanted, *kind)) return {};
        return LogItem{*kind, static_cast<int64_t>(start->ts), {}};
    };
    size_t size = kAtOnce, filled = 0;
    auto buffer = std::make_unique_for_overwrite<char[]>(size);
    json::Document parsed;
    bool skips = false;                             // the rest of a long line
    for (uint64_t at = part.from; at < part.to;) {  // what is left of a cut line has no header
        if (cancel.requested()) return fail("Cancelled");
        // A full buffer would make the next read ask for 0 bytes, and the 0 it gets would pass for
        // the end of the file. So a long wanted line doubles the buffer, from 1 MiB to 2 and then
        // 4.
        if (filled == size) {
            auto larger = std::make_unique_for_overwrite<char[]>(2 * size);
            std::memcpy(larger.get(), buffer.get(), size);
            buffer = std::move(larger);
            size *= 2;
        }
        const size_t got =
            TRY(read_at(log, buffer.get() + filled, std::min<uint64_t>(size - filled, part.to - at), at));
        if (got == 0) break;
        at += got;
        std::string_view text(buffer.get(), filled + got);
        for (size_t end = 0; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
            // This line break ends the long line whose beginning was dropped earlier; the next
            // line counts again.
            if (std::exchange(skips, false)) continue;
            const std::string_view line = text.substr(0, end);
            auto item = wanted_item(line);
            if (!item || !parsed.read(line)) continue;
            item->data = data_of(item->kind, parsed);
            if (!take(*item)) return {};
        }
        // The rest has no line break yet. With 160 bytes there, its kind can be told, and an
        // unwanted line is dropped instead of gathered; a shorter rest waits for more. One that is
        // still unfinished at the end of the part is never handed out.
        skips |= text.size() > kMaxLineBytes || (text.size() >= kStart && !wanted_item(text));
        filled = skips ? 0 : text.size();
        // The rest lies in the same buffer and may overlap its new place, which memcpy doesn't
        // allow.
        std::memmove(buffer.get(), text.data(), filled);
    }
    return {};
}

}  // namespace zelk::sessions
