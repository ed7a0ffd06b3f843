/*
 * Keeps the crew's conversation in an append-only log with one JSON object per line, either a
 * message or a reaction to one. Writers take a file lock and add whole lines; the reader replays
 * the log from top to bottom and puts each reaction onto its message in memory. While there is no
 * log, the older lists of the teammates are read in its place, and the first append copies them
 * into it. A conversation that is already loaded can be kept current with apply_reaction, which
 * writes nothing.
 */
#include "background/crew/conversation.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <unordered_map>

#include "background/crew/teammates.h"
#include "background/crew/words.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

// The words stand in the order of ReactionKind: reaction_word uses the kind as an index, and the
// reader turns the index back into a kind. A new kind needs its word at the same place.
constexpr std::string_view kLog = "conversation.jsonl",
                           kWords[] = {"like", "love", "laugh", "thanks", "question"};
constexpr size_t kMostLogBytes = 256 << 20, kMostText = 40'000;  // characters that are shown
constexpr int64_t kLockMs = 3000;

// Missing, null and empty all become none, so a message with an empty from_bot counts as the
// person's.
std::optional<std::string> filled(json::Value value) {
    const std::string_view text = value.text();
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

// A list that can't be read or parsed gives no messages, and an item without an id is skipped, so
// one bad list doesn't hold up the others.
std::vector<CrewMessage> read_list(const Folder& folder, const std::string& name) {
    std::vector<CrewMessage> messages;
    auto text = read_file(folder, name, kMostLogBytes);
    auto list = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    if (!list) return messages;
    for (json::Value item : list->root().items())
        if (auto message = crew_message_from_json(item)) messages.push_back(*std::move(message));
    return messages;
}

// Before there was one log, each teammate had a list of their own.
std::vector<CrewMessage> read_old_lists(const Folder& folder) {
    std::vector<CrewMessage> messages;
    std::vector<std::string> names;
    auto take = [&](std::string_view id) {
        std::string name = history_name(id);
        // Different ids may lead to the same file name; reading that file twice would double its
        // messages.
        if (contains(names, name)) return;
        std::ranges::move(read_list(folder, name), std::back_inserter(messages));
        names.push_back(std::move(name));
    };
    const std::vector<CrewTeammate> teammates = stored_teammates();
    for (const CrewTeammate& teammate : teammates) take(teammate.id);
    take("");  // of those without a name in Latin letters
    // The lists are joined one behind the other, so they need sorting by time. Being stable, the
    // sort leaves messages of the same millisecond in the order of their file.
    std::ranges::stable_sort(messages, {}, &CrewMessage::ts_ms);
    return messages;
}

// Everyone has at most one reaction to a message. The old one goes first, so at the limit of 100
// somebody who already reacted can still change theirs. Without a kind it is only taken away.
void react(CrewMessage& message, std::string_view by, std::optional<ReactionKind> kind) {
    constexpr size_t kMostReactions = 100;
    std::erase_if(message.reactions, [&](const CrewReaction& one) { return one.by == by; });
    if (kind && message.reactions.size() < kMostReactions)
        message.reactions.push_back({std::string(by), *kind});
}

// Finds messages by their id while more of them come. Mostly one of the last is meant.
class Places {
public:
    explicit Places(std::vector<CrewMessage>& messages) : messages_(messages) {}
    // Looks at the last 16 from the end, then in the map, which first takes in the messages added
    // since its last use; so each is entered just once. If an id occurs twice, the later place
    // overwrites the earlier one. Places are indexes because the vector may move while it grows,
    // and for the same reason the returned pointer holds only until the next message is added.
    CrewMessage* newest(std::string_view id) {
        constexpr size_t kLast = 16;
        const size_t count = messages_.size();
        for (size_t i = count; i-- > 0 && count - i <= kLast;)
            if (messages_[i].id == id) return &messages_[i];
        for (; placed_ < count; ++placed_) places_[messages_[placed_].id] = placed_;
        const auto found = places_.find(std::string(id));
        return found == places_.end() ? nullptr : &messages_[found->second];
    }

private:
    std::vector<CrewMessage>& messages_;
    std::unordered_map<std::string, size_t> places_;
    size_t placed_ = 0;
};

Result<void> append(std::string_view line) {
    const Folder folder = TRY(crew_folder());
    // Held from the look for the log to the end of the write. Otherwise two writers could both
    // find no log and both bring in the old lists.
    const FileLock lock = TRY(FileLock::take(folder, "conversation.lock", Deadline::in_ms(kLockMs)));
    std::string text;
    // The old messages go out in the same write as the new line, ahead of it.
    if (!TRY(folder.exists(kLog)))
        for (const CrewMessage& old : read_old_lists(folder)) text += crew_message_json(old) + "\n";
    const Fd log = TRY(folder.file(kLog, O_RDWR | O_APPEND | O_CREAT));
    // Where the log ended before this write, and the length it is cut back to if the write fails.
    const off_t end = ::lseek(log.get(), 0, SEEK_END);
    // Starts as a line break so that an empty log, where nothing is read, gets no blank line in
    // front.
    char last = '\n';
    if (end > 0 && ::pread(log.get(), &last, 1, end - 1) != 1) return fail_errno(errno);
    if (last != '\n') text.insert(0, "\n");  // a line that was cut off stays by itself
    text.append(line).append("\n");
    auto written = write_all(log.get(), text);
    // A full disk: nothing of it may stay, and without a log the old lists still count.
    if (!written && ::ftruncate(log.get(), end) == 0 && end == 0) (void)folder.remove_file(kLog);
    return written;
}

}  // namespace

// The counter keeps messages of the same millisecond apart within this process.
CrewMessage new_crew_message(std::optional<std::string> from_bot, std::string text) {
    static std::atomic<uint64_t> count = 0;
    const auto now = static_cast<uint64_t>(wall_ms());
    return {.id = fmt::format("msg-{}-{}", now, count++),
            .text = std::move(text),
            .from_bot = std::move(from_bot),
            .ts_ms = now};
}

// The result becomes one line of the log, so it must not contain a raw line break. Reactions are
// left out, since they have lines of their own.
std::string crew_message_json(const CrewMessage& message) {
    std::string text;
    json::Writer out(text);
    auto optional = [&](std::string_view key, const std::optional<std::string>& value) {
        if (value) out.member(key, *value);
    };
    out.begin_object().member("id", message.id);
    write_or_null(out, "from_bot", message.from_bot);
    write_or_null(out, "forwarded_to", message.forwarded_to);
    out.member("text", message.text).member("ts_ms", message.ts_ms);
    optional("reply_to", message.reply_to);
    optional("about", message.about);
    optional("task", message.task);
    if (message.first) out.member("first", true);
    if (!message.files.empty()) {
        out.key("files").begin_array();
        for (const std::string& file : message.files) out.value(file);
        out.end_array();
    }
    out.end_object();
    return text;
}

// Only the id is required. That is also how the reader tells lines apart: a reaction has no id,
// gives nothing here, and is then tried as a reaction.
std::optional<CrewMessage> crew_message_from_json(json::Value value) {
    const std::string_view id = trim_white_space(value["id"].text());
    if (id.empty()) return std::nullopt;
    CrewMessage message{.id = std::string(id),
                        .text = clip_chars(value["text"].text(), kMostText),
                        .from_bot = filled(value["from_bot"]),
                        .forwarded_to = filled(value["forwarded_to"]),
                        .reply_to = filled(value["reply_to"]),
                        .about = filled(value["about"]),
                        .task = filled(value["task"]),
                        .ts_ms = value["ts_ms"].unsigned_().value_or(0),
                        .first = value["first"].boolean().value_or(false)};
    for (json::Value file : value["files"].items())
        if (file.string()) message.files.emplace_back(file.text());
    return message;
}

std::string_view reaction_word(ReactionKind kind) { return kWords[static_cast<size_t>(kind)]; }

void apply_reaction(CrewConversation& conversation, std::string_view id, std::string_view by,
                    std::optional<ReactionKind> kind, uint64_t at_ms) {
    auto& messages = conversation.messages;
    // Searches from the end, so the newest message with the id is meant, as in Places. An unknown
    // id changes nothing.
    const auto message = std::find_if(messages.rbegin(), messages.rend(),
                                      [&](const CrewMessage& one) { return one.id == id; });
    if (message == messages.rend()) return;
    react(*message, by, kind);
    if (by == kPerson)
        conversation.last_user_activity_ms = std::max(conversation.last_user_activity_ms, at_ms);
}

CrewConversation read_crew_conversation() {
    CrewConversation conversation;
    const auto folder = crew_folder({}, false);
    if (!folder) return conversation;
    auto take = [&](CrewMessage message) {
        if (!message.from_bot)
            conversation.last_user_activity_ms = std::max(conversation.last_user_activity_ms, message.ts_ms);
        conversation.messages.push_back(std::move(message));
    };
    const auto log = read_file(*folder, std::string(kLog), kMostLogBytes);
    // A missing log is normal and leads to the old lists. Any other error is told in problem and
    // gives an empty conversation, without falling back to them.
    if (!log && log.error() != "FileNotFound") {
        conversation.problem =
            fmt::format("{} can't be read, so it was left alone: {}", kLog, error_notice(log.error().name));
        return conversation;
    }
    if (!log) {
        for (CrewMessage& old : read_old_lists(*folder)) take(std::move(old));
        return conversation;
    }
    const std::vector<std::string_view> lines = split(*log, '\n');
    conversation.messages.reserve(lines.size());
    Places places(conversation.messages);
    json::Document entry;
    for (std::string_view line : lines) {
        if (line.empty()) continue;
        auto read = entry.read(line);
        // A line with broken UTF-8 is repaired and tried once more. A line that still can't be
        // read is skipped alone, and the rest of the log counts.
        if (!read && !is_utf8(line)) read = entry.read(to_valid_utf8(line));
        if (!read) continue;
        if (auto message = crew_message_from_json(entry.root())) {
            take(*std::move(message));
        } else if (entry["react_to"].string() && entry["by"].string()) {
            const auto word = std::ranges::find(kWords, entry["with"].text());
            // Only messages further up in the log can be found; a reaction that stands before its
            // message is dropped.
            CrewMessage* answered = places.newest(entry["react_to"].text());
            if (!answered) continue;
            const std::string_view by = entry["by"].text();
            // A missing or unknown word gives no kind and so takes the reaction back, which is how
            // append_crew_reaction stores a withdrawal.
            react(*answered, by,
                  word == std::end(kWords) ? std::nullopt
                                           : std::optional(ReactionKind(word - std::begin(kWords))));
            if (by == kPerson)
                conversation.last_user_activity_ms =
                    std::max(conversation.last_user_activity_ms, entry["ts_ms"].unsigned_().value_or(0));
        }
    }
    return conversation;
}

Result<void> append_crew_message(const CrewMessage& message) { return append(crew_message_json(message)); }

Result<void> append_crew_reaction(std::string_view message, std::string_view by,
                                  std::optional<ReactionKind> kind, uint64_t at_ms) {
    std::string line;
    json::Writer out(line);
    out.begin_object().member("react_to", message).member("by", by);
    if (kind) out.member("with", reaction_word(*kind));
    out.member("ts_ms", at_ms).end_object();
    return append(line);
}

}  // namespace zelk::background
