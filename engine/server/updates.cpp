/*
 * Writes the JSON of the updates that a client gets about a session. The builders go through
 * update(), which opens the object, names its kind, lets a lambda add the members and closes it.
 * Nothing is kept between calls: what belongs together is tied by the ids that the caller passes,
 * so a card begun by tool_call() goes on in tool_call_update() or file_change() with the same id.
 * For a file change, sides() first makes the old and the new text out of the whole contents or the
 * saved diff lines, with the file's line numbers beside them.
 */
#include "engine/server/updates.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/base64.h"
#include "base/text/redaction/key_values.h"
#include "engine/conversation/tool_facts.h"

namespace zelk::server {
namespace {

using json::Writer;

constexpr int64_t kLastMoment = 253402300799999;  // of the year 9999

// An update with its kind, to which `add` puts the rest.
template <typename Add>
std::string update(std::string_view kind, size_t room, Add add) {
    std::string out;
    // A guess that spares reallocations; escapes in the text can make the result longer, and then
    // the string grows.
    out.reserve(room + 128);
    Writer writer(out);
    writer.begin_object().member("sessionUpdate", kind);
    // Has to close whatever it opens, since the end_object() below is meant for the outermost
    // object.
    add(writer);
    writer.end_object();
    return out;
}

void add_text(Writer& out, std::string_view text) {
    out.begin_object().member("type", "text").member("text", text).end_object();
}

std::string chunk(std::string_view kind, std::string_view message_id, std::string_view text) {
    return update(kind, text.size(), [&](Writer& out) {
        if (!message_id.empty()) out.member("messageId", message_id);
        add_text(out.key("content"), text);
    });
}

void add_text_content(Writer& out, std::string_view text) {
    out.begin_object().member("type", "content").key("content");
    add_text(out, text);
    out.end_object();
}

std::string_view word(CallStatus status) {
    switch (status) {
        case CallStatus::in_progress: return "in_progress";
        case CallStatus::completed: return "completed";
        case CallStatus::failed:
        case CallStatus::refused:
        case CallStatus::stopped: return "failed";
    }
    return {};
}

// One side of a change: whole where it is kept, else the lines that were saved of it.
struct Side {
    std::string text;
    size_t lines = 0;
    std::vector<std::pair<size_t, uint32_t>> stretches;  // the line of the text, the line of the file

    void add(const DiffLine& line, std::optional<uint32_t> number) {
        // A new stretch begins where the number doesn't follow on. With {0, 12} as the last
        // stretch and seven lines so far, 12 + 7 - 0 = 19 would go on with it, while 40 adds {7,
        // 40}. A line without a number begins no stretch but still counts in `lines`.
        if (number &&
            (stretches.empty() || *number != stretches.back().second + lines - stretches.back().first))
            stretches.emplace_back(lines, *number);
        (text += line.text) += '\n';
        ++lines;
    }
};
struct Sides {
    Side before, after;
};
Sides sides(const CommittedFilePresentation& file) {
    Sides sides;
    if (file.after_content) {
        // Where no former content is kept, the old side is empty text.
        sides.before.text = file.previous_content.value_or("");
        sides.after.text = *file.after_content;
        sides.before.stretches = sides.after.stretches = {{0, 1}};
        return sides;
    }
    // `lines` are the few that a card shows.
    for (const DiffLine& line : file.review_lines ? *file.review_lines : file.lines) {
        using Kind = DiffLine::Kind;
        // These aren't lines of the file. What they leave out shows as a jump in the numbers,
        // which begins a stretch.
        if (line.kind == Kind::notice || line.kind == Kind::elision) continue;
        // A line that is neither added nor deleted goes to both sides, each time with that side's
        // number.
        if (line.kind != Kind::addition) sides.before.add(line, line.old_line);
        if (line.kind != Kind::deletion) sides.after.add(line, line.new_line);
    }
    return sides;
}

// "[[0,12],[7,40]]": the text's first lines are those from 12 on, those behind its seventh begin at 40.
void add_stretches(Writer& out, std::string_view name, const Side& side) {
    out.key(name).begin_array();
    for (const auto& [line, number] : side.stretches) out.begin_array().value(line).value(number).end_array();
    out.end_array();
}

}  // namespace

std::string new_message_id() { return random_hex(16); }

std::string user_chunk(std::string_view message_id, std::string_view text) {
    return chunk("user_message_chunk", message_id, text);
}
std::string agent_chunk(std::string_view message_id, std::string_view text) {
    return chunk("agent_message_chunk", message_id, text);
}
std::string thought_chunk(std::string_view text) { return chunk("agent_thought_chunk", {}, text); }

std::string image_chunk(std::string_view message_id, std::string_view media_type, std::string_view bytes) {
    // Base64 makes 4 characters of 3 bytes. The division rounds down, so 10 bytes reserve 12 for
    // the 16 they take; it is only a reservation.
    return update("user_message_chunk", bytes.size() / 3 * 4, [&](Writer& out) {
        out.member("messageId", message_id)
            .key("content")
            .begin_object()
            .member("type", "image")
            .member("data", base64(bytes))
            .member("mimeType", media_type)
            .end_object();
    });
}

std::string steering_chunk(std::string_view message_id, std::string_view text,
                           std::string_view request_json) {
    return update("user_message_chunk", text.size(), [&](Writer& out) {
        out.member("messageId", message_id);
        add_text(out.key("content"), text);
        out.key("_meta").begin_object().key("zelk").begin_object().key("steering").begin_object();
        // Goes out as it is, so it must be valid JSON: an id that is a string brings its quotes
        // along.
        out.key("requestId").raw(request_json);
        out.end_object().end_object().end_object();
    });
}

std::string notice(std::string_view text, bool warning) {
    return update("notice", text.size(), [&](Writer& out) {
        out.member("severity", warning ? "warning" : "info").member("title", text);
    });
}

std::string session_info(std::string_view title, int64_t updated_at_ms) {
    return update("session_info_update", title.size(), [&](Writer& out) {
        // RFC 3339 has years of four digits, so the time is held between 1970 and the end of 9999.
        out.member("title", title)
            .member("updatedAt", rfc3339(std::clamp<int64_t>(updated_at_ms, 0, kLastMoment)));
    });
}

std::string usage(uint64_t used, uint64_t size) {
    return update("usage_update", 0, [&](Writer& out) { out.member("used", used).member("size", size); });
}

std::string mode_changed(std::string_view mode) {
    return update("current_mode_update", 0, [&](Writer& out) { out.member("currentModeId", mode); });
}

std::string config_options_changed(std::string_view options) {
    return update("config_option_update", options.size(),
                  [&](Writer& out) { out.key("configOptions").raw(options); });
}

std::string_view tool_kind(std::string_view name) {
    const ToolFacts* tool = facts_of(name);
    return tool ? tool->protocol_kind : "other";
}

std::string tool_call(const CallCard& card) {
    return update("tool_call", card.title.size() + card.arguments_json.size(), [&](Writer& out) {
        out.member("toolCallId", card.id)
            .member("name", shown_tool_name(card.name))
            .member("title", card.title)
            .member("kind", tool_kind(card.name))
            .member("status", "pending");
        // Left out, not written as null, where there is nothing to display.
        if (std::string input = displayed_arguments(card.arguments_json); !input.empty())
            out.key("rawInput").raw(input);
        out.key("_meta").begin_object().key("zelk").begin_object().key("toolCall").begin_object();
        out.member("internal", card.internal);
        if (!card.server.empty()) {
            out.key("mcp").begin_object().member("server", card.server);
            out.member("tool", card.servers_tool).end_object();
        }
        out.end_object().end_object().end_object();
    });
}

std::string tool_call_update(std::string_view id, std::optional<CallStatus> status,
                             std::optional<std::string_view> text, std::string_view command_result,
                             std::optional<bool> agent_works) {
    return update("tool_call_update", text ? text->size() : 0, [&](Writer& out) {
        out.member("toolCallId", id);
        if (status) out.member("status", word(*status));
        // None leaves the content out; a text of length zero still writes a content block.
        if (text) {
            out.key("content").begin_array();
            add_text_content(out, *text);
            out.end_array();
        }
        if (!command_result.empty()) out.key("command_result").raw(command_result);
        // word() gives "failed" for both, so these flags tell them apart. Without a status both
        // are false, as an empty optional equals no value.
        const bool refused = status == CallStatus::refused, stopped = status == CallStatus::stopped;
        // Ends the lambda only; update() still closes the object.
        if (!agent_works && !refused && !stopped) return;
        out.key("_meta").begin_object().key("zelk").begin_object();
        // Tests whether there is a value, so false is sent too.
        if (agent_works) out.member("agentWorks", *agent_works);
        if (refused) out.member("refused", true);
        if (stopped) out.member("stopped", true);
        out.end_object().end_object();
    });
}

std::string file_change(std::string_view id, const CommittedFilePresentation& file,
                        std::string_view workspace, std::string_view text) {
    const std::string path = file.path.starts_with('/') ? file.path : join_path(workspace, file.path);
    const Sides both = sides(file);
    return update("tool_call_update", both.before.text.size() + both.after.text.size(), [&](Writer& out) {
        out.member("toolCallId", id).member("status", "completed").key("content").begin_array();
        if (!text.empty()) add_text_content(out, text);
        out.begin_object().member("type", "diff").member("path", path);
        // null says that there was no file, where an empty text would mean an empty file.
        if (file.added)
            out.key("oldText").null();
        else
            out.member("oldText", both.before.text);
        out.member("newText", both.after.text);
        out.key("_meta").begin_object().key("zelk").begin_object();
        add_stretches(out, "oldLines", both.before);
        add_stretches(out, "newLines", both.after);
        // Closes zelk, _meta and the diff, then the content array.
        out.end_object().end_object().end_object().end_array();
        out.key("locations").begin_array().begin_object().member("path", path);
        // Points to the first added line among those of the card. A change that only deletes has
        // none, so its location is the path alone.
        auto changed = std::ranges::find(file.lines, DiffLine::Kind::addition, &DiffLine::kind);
        if (changed != file.lines.end() && changed->new_line) out.member("line", *changed->new_line);
        out.end_object().end_array();
    });
}

}  // namespace zelk::server
