/*
 * Turns the engine's session updates, which come as JSON, into the items that a thread shows.
 * apply_update chooses a handler by the kind of update; streamed text goes to append_chunk, which
 * lengthens the last item or begins another. The replay of a stored session and a live turn take
 * the same path, told apart by thread.loaded and thread.running. Items are appended or changed in
 * place, so the positions kept in tool_calls stay right. An open thought has to be finished before
 * a message, tool call or plan goes behind it, because finish_thoughts stops its search at such
 * items.
 */
#include "app/state/transcript.h"

#include <algorithm>
#include <ranges>

#include "app/state/desktop_actions.h"
#include "app/state/prompt_content.h"
#include "app/state/sent_pictures.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/conversation/image.h"

namespace zelk::app {
namespace {

// The start of a note that the engine gets together with a prompt. take_user_chunk cuts it away up
// to kReminderEnd, so that it isn't shown as the person's words.
constexpr std::string_view kFilesChanged = "<system-reminder>\nThe user changed files with Undo or Redo.";
constexpr std::string_view kReminderEnd = "\n</system-reminder>";

// The fallback is used when the key is missing or holds no string. An empty string that is there
// is kept.
std::string string_at(json::Value object, std::string_view key, std::string_view otherwise = {}) {
    return std::string(object[key].string().value_or(otherwise));
}

bool is_blank(std::string_view text) { return trim(text).empty(); }

// The result points into the JSON and must not outlive it. Blocks with neither text nor a link
// give an empty view.
std::string_view block_text(json::Value block) {
    if (auto text = block["text"].string()) return *text;
    return block["type"].text() == "resource_link" ? block["uri"].text() : std::string_view();
}

// Joins the pieces with nothing between them. Entries of other types, such as diffs, are passed
// over and read by read_diffs.
std::string content_text(json::Value content) {
    std::string text;
    for (json::Value item : content.items())
        if (item["type"].text() == "content") text += block_text(item["content"]);
    return text;
}

// Each stretch is a pair of numbers: [[3, 5]] gives one stretch of 3 and 5. A number that is
// missing becomes 0.
std::vector<LineStretch> read_stretches(json::Value array) {
    std::vector<LineStretch> stretches;
    for (json::Value stretch : array.items())
        stretches.push_back({static_cast<uint32_t>(stretch[0].unsigned_().value_or(0)),
                             static_cast<uint32_t>(stretch[1].unsigned_().value_or(0))});
    return stretches;
}

// Reads the diff entries from the same array that content_text reads the text from.
std::vector<DiffItem> read_diffs(json::Value content) {
    std::vector<DiffItem> diffs;
    for (json::Value item : content.items()) {
        if (item["type"].text() != "diff") continue;
        DiffItem diff{.path = string_at(item, "path"), .new_text = string_at(item, "newText")};
        // Set only if there was an old text, so a null or missing one leaves the field at its
        // default.
        if (auto old = item["oldText"].string()) diff.old_text = *old;
        const json::Value more = item["_meta"]["zelk"];
        diff.old_lines = read_stretches(more["oldLines"]);
        diff.new_lines = read_stretches(more["newLines"]);
        diffs.push_back(std::move(diff));
    }
    return diffs;
}

std::vector<std::string> read_locations(json::Value array) {
    std::vector<std::string> paths;
    for (json::Value location : array.items())
        if (auto path = location["path"].string()) paths.emplace_back(*path);
    return paths;
}

// Gives nothing for a missing value as well as for null, so that update_tool_call can take an
// empty result for "no change".
std::string raw_json(json::Value value) {
    return !value || value.is(json::Kind::null) ? std::string() : std::string(value.raw());
}

// A call that comes twice with one id replaces the first in its place, so the transcript doesn't
// show it twice and the position in tool_calls still holds.
void take_tool_call(ThreadState& thread, json::Value update) {
    finish_thoughts(thread);
    ToolCallItem call = read_tool_call(update);
    // With 7 items the id becomes "tool-7". As the call is then added, the next one without an id
    // gets a higher number.
    if (call.id.empty()) call.id = "tool-" + std::to_string(thread.items.size());
    auto known = thread.tool_calls.find(call.id);
    if (known == thread.tool_calls.end())
        add_item(thread, std::move(call));
    else
        thread.items[known->second] = std::move(call);
}

// Changes just the fields that the update brings; what is missing in it stays as it was. Updates
// for an unknown id are ignored.
void update_tool_call(ThreadState& thread, json::Value update) {
    auto known = thread.tool_calls.find(std::string(update["toolCallId"].text()));
    if (known == thread.tool_calls.end()) return;
    // std::get would throw on another kind of item, but tool_calls gets its positions from
    // add_item, which notes those of tool calls alone.
    auto& call = std::get<ToolCallItem>(thread.items[known->second]);
    if (auto title = update["title"].string()) call.title = *title;
    if (auto status = update["status"].string()) call.status = *status;
    if (auto stopped = update["_meta"]["zelk"]["stopped"].boolean()) call.stopped = *stopped;
    if (auto works = update["_meta"]["zelk"]["agentWorks"].boolean()) call.agent_works = *works;
    // Goes one way: an update that says false or nothing doesn't take a refusal back.
    if (update["_meta"]["zelk"]["refused"].boolean().value_or(false)) call.refused = true;
    if (std::string input = raw_json(update["rawInput"]); !input.empty()) call.raw_input = std::move(input);
    // Content takes the place of what was there: of a running command it is the end of its output so far.
    json::Value content = update["content"];
    if (std::string text = content_text(content); !text.empty()) call.output_text = std::move(text);
    if (auto diffs = read_diffs(content); !diffs.empty()) call.diffs = std::move(diffs);
    // Unlike text and diffs, an empty array counts here and clears the locations.
    if (json::Value locations = update["locations"]; locations.is(json::Kind::array))
        call.locations = read_locations(locations);
}

// A missing id on either side matches, so chunks without ids still join. "" and "m1" are the same
// message, "m1" and "m2" are not.
bool same_message(std::string_view a, std::string_view b) { return a.empty() || b.empty() || a == b; }

// The engine's text has a line "[Image #1]" where the window's prompt had a picture. In what was written in a
// terminal such words may stand amid a sentence, and stay.
void take_picture(ThreadState& thread, json::Value update) {
    const std::string_view id = update["messageId"].text();
    // An empty path means that there is no file to show, and a translated label stands for the
    // picture.
    const std::string path = sent_picture_path(thread.id, update["content"]);
    const std::string shown = path.empty() ? "📎 " + translate("Image") : "![Image](" + path + ")";
    auto* before = thread.items.empty() ? nullptr : std::get_if<UserMessage>(&thread.items.back());
    // No message of this id with text to place the picture in, so it goes the way of a text chunk.
    if (!before || !same_message(before->message_id, id) || before->text.empty())
        return append_chunk(thread, Speaker::user, shown, id);
    std::vector<std::string> lines;
    bool is_placed = false;
    for (std::string_view line : split(before->text, '\n')) {
        // The label must fill the whole line: "[Image #1]" is a place, "see [Image #1]" is not.
        // Empty lines are ruled out first, as a line without a label could match them with size 0.
        // Only the first place is filled; that line is no label any more, so the next picture
        // takes the next one.
        const bool is_place =
            !is_placed && !line.empty() && conversation::read_image_label(line).size == line.size();
        is_placed |= is_place;
        lines.emplace_back(is_place ? std::string_view(shown) : line);
    }
    // Without a place in the text the picture goes below it.
    if (!is_placed) lines.push_back(shown);
    before->text = join(lines, "\n");
}

// The engine's words for a picture that it hasn't got any more.
bool is_lost_picture(const ThreadState& thread, std::string_view text, std::string_view id) {
    const auto* before = thread.items.empty() ? nullptr : std::get_if<UserMessage>(&thread.items.back());
    // Stricter than same_message: an empty id doesn't match here, or a person's own words such as
    // "Image #2 unavailable" could be taken for a picture.
    if (!before || id.empty() || before->message_id != id) return false;
    return text.starts_with("Image #") && text.ends_with(" unavailable");
}

// Handles prompts as well as words that steer a running turn. Pictures are sent off first, then
// the engine's note is cut from the front, and only then is the text compared with what is shown.
void take_user_chunk(ThreadState& thread, json::Value update) {
    std::string_view text = block_text(update["content"]);
    if (update["content"]["type"].text() == "image" ||
        is_lost_picture(thread, text, update["messageId"].text()))
        return take_picture(thread, update);
    if (text.starts_with(kFilesChanged)) {  // a note that went before the person's words
        // If the end of the note is missing, the text is left whole.
        if (size_t end = text.find(kReminderEnd, kFilesChanged.size()); end != text.npos) {
            text.remove_prefix(end + kReminderEnd.size());
            // With nothing but line breaks left, find_first_not_of gives npos; the smaller value
            // then removes just what there is.
            text.remove_prefix(std::min(text.find_first_not_of('\n'), text.size()));
        }
    }
    // shown owns the characters that text points to from here on, so it has to live until the end.
    const std::string shown = shown_prompt(text);
    text = shown;
    json::Value steering = update["_meta"]["zelk"]["steering"];
    const bool is_prompt = !steering || steering.is(json::Kind::null);
    const UserMessage* last = last_user_message(thread);
    if (thread.running && is_prompt && last && last->text == text) return;  // it is there since it was sent
    // In a replay a new prompt means that the turn before it is over, so this is the place for its
    // late stop. Adding an item may move the others; last is read below only for steering words,
    // where this step is skipped.
    if (!thread.loaded && is_prompt) add_late_stop(thread);
    std::string_view id = update["messageId"].text();
    // What steers a turn is a message of its own, also right after the prompt, which has no id here.
    if (!is_prompt && last && last->message_id != id)
        return add_item(thread, UserMessage{std::string(text), std::string(id)});
    append_chunk(thread, Speaker::user, text, id);
}

// The new list takes the place of the old one, and commands without a name are left out.
void take_commands(ThreadState& thread, json::Value array) {
    thread.available_commands.clear();
    for (json::Value command : array.items())
        if (std::string name = string_at(command, "name"); !name.empty())
            thread.available_commands.push_back({std::move(name), string_at(command, "description")});
}

// Three cases: null ends the wait, an object sets or clears the message by its state, and a
// missing value leaves the message as it is, since the update was about something else.
void take_session_info(ThreadState& thread, json::Value update) {
    json::Value recovery = update["_meta"]["zelk"]["modelResponseRecovery"];
    if (recovery.is(json::Kind::null)) thread.recovery_message.clear();  // the wait is over
    if (!recovery.is(json::Kind::object)) return;
    std::string_view state = recovery["state"].text();
    thread.recovery_message =
        state == "waiting" || state == "retrying" ? string_at(recovery, "message") : std::string();
}

// How a turn of an earlier time ended, which the engine says in English behind what the agent had said.
std::optional<Notice> end_told_by(std::string_view text) {
    constexpr std::string_view kWhy = "Failed: ";
    // The text must match as a whole, or begin with "Failed: ", in which case the reason is kept:
    // "Failed: timeout" becomes the translated "Failed", a colon and the reason. Anything else
    // gives no notice and is shown as what the agent said.
    Notice end{.severity = "warning", .title = {}, .detail = {}};
    if (text == "Cancelled") return stopped_notice();
    if (text == "Failed")
        end.title = translate("Failed");
    else if (text.starts_with(kWhy))
        end.title = translate("Failed") + ": " + translate_if_known(text.substr(kWhy.size()));
    else if (text == "zelk stopped before this turn finished")
        end.title = translate("Zelk stopped before this turn finished.");
    else
        return {};
    return end;
}

ConfigChoice read_choice(json::Value entry, std::string_view group) {
    ConfigChoice choice{.value = string_at(entry, "value")};
    // The value stands in for a missing name, so that the choice can still be shown.
    choice.name = string_at(entry, "name", choice.value);
    choice.group = group;
    json::Value efforts = entry["_meta"]["zelk"]["efforts"];
    if (!efforts.is(json::Kind::array)) return choice;
    // Set even if the list turns out empty, which keeps "no efforts" apart from "nothing said
    // about efforts" above.
    choice.efforts.emplace();
    for (json::Value effort : efforts.items())
        if (auto value = effort["value"].string())
            choice.efforts->push_back({std::string(*value), string_at(effort, "name", *value)});
    return choice;
}

}  // namespace

// The one entry for updates from the engine. An unknown kind changes nothing.
void apply_update(ThreadState& thread, json::Value update) {
    std::string_view kind = update["sessionUpdate"].text();
    if (kind == "agent_message_chunk") {
        const std::string_view text = block_text(update["content"]);
        // Such words count as the end of a turn only during a replay. Once the thread is loaded,
        // an agent that says "Failed" has just said so.
        auto end = thread.loaded ? std::nullopt : end_told_by(text);
        if (!end) return append_chunk(thread, Speaker::agent, text, update["messageId"].text());
        finish_thoughts(thread);
        add_item(thread, *std::move(end));
    } else if (kind == "agent_thought_chunk") {
        append_chunk(thread, Speaker::thought, block_text(update["content"]));
    } else if (kind == "user_message_chunk") {
        take_user_chunk(thread, update);
    } else if (kind == "tool_call") {
        take_tool_call(thread, update);
    } else if (kind == "tool_call_update") {
        update_tool_call(thread, update);
    } else if (kind == "plan") {
        set_plan(thread, read_plan_entries(update["entries"]));
    } else if (kind == "notice") {
        add_item(thread, Notice{string_at(update, "severity", "info"), string_at(update, "title"),
                                string_at(update, "detail")});
    } else if (kind == "usage_update") {
        auto used = update["used"].unsigned_(), size = update["size"].unsigned_();
        // Taken only as a pair, as a used amount means nothing without the size it is part of.
        if (used && size) thread.usage = {*used, *size};
    } else if (kind == "session_info_update") {
        take_session_info(thread, update);
    } else if (kind == "current_mode_update") {
        // The mode is one of the config options, found by its category. Without such an option the
        // update is dropped.
        auto mode = std::ranges::find(thread.config_options, "mode", &ConfigOption::category);
        if (auto id = update["currentModeId"].string(); id && mode != thread.config_options.end())
            mode->current_value = *id;
    } else if (kind == "config_option_update") {
        // An empty list is taken for no answer and leaves the options as they are.
        if (auto options = read_config_options(update["configOptions"]); !options.empty())
            thread.config_options = std::move(options);
    } else if (kind == "available_commands_update") {
        take_commands(thread, update["availableCommands"]);
    }
}

// Chunks lengthen the last item if it is of the same speaker and message. Otherwise the open
// thoughts are finished and a new item begins. Thoughts carry no id that matters here; they join
// while the last one is unfinished.
void append_chunk(ThreadState& thread, Speaker speaker, std::string_view text, std::string_view message_id) {
    TranscriptItem* last = thread.items.empty() ? nullptr : &thread.items.back();
    if (speaker == Speaker::user) {
        if (auto* message = last ? std::get_if<UserMessage>(last) : nullptr;
            message && same_message(message->message_id, message_id)) {
            message->text += text;
            return;
        }
        finish_thoughts(thread);
        return add_item(thread, UserMessage{std::string(text), std::string(message_id)});
    }
    if (speaker == Speaker::agent) {
        if (auto* message = last ? std::get_if<AgentMessage>(last) : nullptr;
            message && same_message(message->message_id, message_id)) {
            message->text += text;
            // A message that began without an id takes the first that comes. After chunks with ""
            // and "m1", one with "m2" begins a new message and doesn't run into this one.
            if (message->message_id.empty()) message->message_id = message_id;
            return;
        }
        // Blank text doesn't begin a message, but within one it was added above, where it may be a
        // line break that counts.
        if (is_blank(text)) return;
        finish_thoughts(thread);
        return add_item(thread, AgentMessage{std::string(text), std::string(message_id)});
    }
    if (auto* thought = last ? std::get_if<Thought>(last) : nullptr; thought && !thought->finished) {
        thought->text += text;
        return;
    }
    // The start time lets finish_thoughts work out how long the thought took.
    if (!is_blank(text)) add_item(thread, Thought{.text = std::string(text), .started_ms = monotonic_ms()});
}

// Keeps one plan for each stretch after a user message: a later plan changes the item that is
// there, and one after the next user message gets an item of its own.
void set_plan(ThreadState& thread, std::vector<PlanEntry> entries) {
    // Copied, as the entries are moved into an item below.
    thread.plan = entries;
    for (TranscriptItem& item : thread.items | std::views::reverse) {
        if (std::holds_alternative<UserMessage>(item)) break;
        if (auto* plan = std::get_if<PlanItem>(&item)) {
            plan->entries = std::move(entries);
            return;
        }
    }
    finish_thoughts(thread);
    add_item(thread, PlanItem{std::move(entries)});
}

// Goes back from the end over thoughts and notices and closes each thought that is still open.
// Calling it again changes nothing, since finished ones are skipped.
void finish_thoughts(ThreadState& thread) {
    const int64_t now = monotonic_ms();
    for (TranscriptItem& item : thread.items | std::views::reverse) {
        // These finished all that was before them.
        if (!std::holds_alternative<Thought>(item) && !std::holds_alternative<Notice>(item) &&
            !std::holds_alternative<ErrorNotice>(item))
            return;
        auto* thought = std::get_if<Thought>(&item);
        if (!thought || thought->finished) continue;
        thought->finished = true;
        // Whole seconds, rounded down: 2900 ms give 2. The lower bound of 0 keeps a negative
        // difference from turning into a huge unsigned number.
        thought->elapsed_secs = static_cast<uint64_t>(std::max<int64_t>(now - thought->started_ms, 0) / 1000);
    }
}

// The size before the push is the position that the item will have. emplace doesn't overwrite, so
// the first call with an id keeps its entry.
void add_item(ThreadState& thread, TranscriptItem item) {
    if (auto* call = std::get_if<ToolCallItem>(&item))
        thread.tool_calls.emplace(call->id, thread.items.size());
    thread.items.push_back(std::move(item));
}

Notice stopped_notice() { return {.severity = "info", .title = translate("Stopped"), .detail = {}}; }

// Adds at most one stop to the turn that has just ended. Both finish_loading and the next prompt
// of a replay call it.
void add_late_stop(ThreadState& thread) {
    // Right after a user message nothing of its turn is shown yet. This also keeps the second
    // chunk of one prompt from setting a stop amid it.
    if (thread.items.empty() || std::holds_alternative<UserMessage>(thread.items.back())) return;
    auto& stopped = thread.late_stops;
    // Turns count from 0, so with 2 user messages the turns 0 and 1 are there: a stop for turn 1
    // is added now, one for turn 2 has to wait.
    if (stopped.empty() || *stopped.begin() >= count_user_messages(thread)) return;
    stopped.erase(stopped.begin());
    add_item(thread, stopped_notice());
}

// Everything but a Notice counts, an ErrorNotice too. The check for unused threads rests on this.
bool has_messages(const ThreadState& thread) {
    return std::ranges::any_of(thread.items,
                               [](auto& item) { return !std::holds_alternative<Notice>(item); });
}

// A question for permission counts as a beginning even before there is a message.
bool has_begun(const ThreadState& thread) { return has_messages(thread) || thread.pending_permission(); }

// The pointer leads into items and holds only until they change. It is null if there is no user
// message.
const UserMessage* last_user_message(const ThreadState& thread) {
    for (const TranscriptItem& item : thread.items | std::views::reverse)
        if (auto* message = std::get_if<UserMessage>(&item)) return message;
    return nullptr;
}

// Counts among the first "before" items; a larger number means all of them. With user, agent,
// user, 2 gives 1 and 3 gives 2.
size_t count_user_messages(const ThreadState& thread, size_t before) {
    auto end = thread.items.begin() + static_cast<ptrdiff_t>(std::min(before, thread.items.size()));
    return static_cast<size_t>(std::count_if(thread.items.begin(), end, [](const TranscriptItem& item) {
        return std::holds_alternative<UserMessage>(item);
    }));
}

// Picks the few words that say what a call is about. The first match wins: command, path, reported
// location, then a search text or address. A search within a path is therefore named by its path.
std::string tool_call_subject(const ToolCallItem& call) {
    auto parsed = json::Document::parse(call.raw_input);
    // Input that can't be parsed becomes an empty value. The lookups then find nothing, and the
    // locations still get their turn.
    json::Value input = parsed ? parsed->root() : json::Value();
    if (call.name == "computer_use") return desktop_call_words(input);
    json::Value command = input["command"];
    if (command.string()) return std::string(command.text());
    // ["git", "status"] becomes "git status". Words that aren't strings are left out, and nothing
    // further down is tried, even if no word is left.
    if (command.is(json::Kind::array)) {
        std::vector<std::string> words;
        for (json::Value word : command.items())
            if (word.string()) words.emplace_back(word.text());
        return join(words, " ");
    }
    for (std::string_view key : {"path", "file_path"})
        if (auto path = input[key].string()) return std::string(*path);
    if (!call.locations.empty()) return call.locations.front();
    for (std::string_view key : {"pattern", "query", "url"})
        if (auto text = input[key].string()) return std::string(*text);
    return {};
}

// Choices come either flat or in groups, and both end up in one flat list in which each choice
// knows its group.
std::vector<ConfigOption> read_config_options(json::Value array) {
    std::vector<ConfigOption> options;
    for (json::Value entry : array.items()) {
        ConfigOption option{.id = string_at(entry, "id"),
                            .name = string_at(entry, "name"),
                            .category = string_at(entry, "category"),
                            .current_value = string_at(entry, "currentValue")};
        for (json::Value choice : entry["options"].items()) {
            // An entry without options of its own is a choice; one with them is a group, whose
            // members are read instead.
            if (!choice["options"].is(json::Kind::array)) {
                option.choices.push_back(read_choice(choice, choice["group"].text()));
                continue;
            }
            // The group's shown name is preferred, with its "group" field as the fallback.
            const std::string group = string_at(choice, "name", choice["group"].text());
            for (json::Value member : choice["options"].items())
                option.choices.push_back(read_choice(member, group));
        }
        options.push_back(std::move(option));
    }
    return options;
}

// An entry without a status counts as pending.
std::vector<PlanEntry> read_plan_entries(json::Value array) {
    std::vector<PlanEntry> entries;
    for (json::Value entry : array.items())
        entries.push_back({string_at(entry, "content"), string_at(entry, "status", "pending")});
    return entries;
}

std::vector<PermissionOption> read_permission_options(json::Value array) {
    std::vector<PermissionOption> options;
    for (json::Value option : array.items())
        options.push_back(
            {string_at(option, "optionId"), string_at(option, "name"), string_at(option, "kind")});
    return options;
}

// Reads a whole call, with defaults for what is missing. The id may stay empty; take_tool_call
// then makes one up.
ToolCallItem read_tool_call(json::Value call) {
    ToolCallItem item;
    item.id = string_at(call, "toolCallId");
    item.name = string_at(call, "name");
    // Needs the name read above: a call without a title shows its name, and one without either
    // shows "Tool".
    item.title = string_at(call, "title", item.name.empty() ? "Tool" : std::string_view(item.name));
    item.kind = string_at(call, "kind", "other");
    item.status = string_at(call, "status", "pending");
    item.raw_input = raw_json(call["rawInput"]);
    item.output_text = content_text(call["content"]);
    item.diffs = read_diffs(call["content"]);
    item.locations = read_locations(call["locations"]);
    return item;
}

}  // namespace zelk::app
