/*
 * Checks stored records of a model's reasoning before they go back to a provider, and cuts them
 * down to what was kept of the answer. The read functions parse a record and accept just the shape
 * of their format. The keep functions decide what goes back: the record as stored, a shorter one,
 * or nullopt if nothing of it may. Thinking, thoughts and reasoning fields stay or go as a whole,
 * while output items and content parts are chosen one by one through keep_elements().
 */
#include "engine/providers/wire/replay_state.h"

#include <algorithm>
#include <set>

#include "base/trace/trace.h"

namespace zelk::providers::wire {

namespace {

// The size is checked before the copy and the parse, so an oversized record costs neither; exactly
// 4194304 bytes still pass. The caller names that error, as the read and keep functions report it
// differently.
Result<json::Document> read(std::string_view replay, std::string_view too_large) {
    if (replay.size() > kMaxReplay) return fail(too_large);
    auto document = json::Document::parse(std::string(replay), {.max_depth = 64});
    if (!document && document.error() == "TooDeep") return fail("JsonTooDeep");
    if (!document) return fail("InvalidProviderState");
    return document;
}

// The number of members is checked along with their types, so a block with an extra member is
// refused and not passed on. A signature may be empty but must be there.
bool is_thinking_block(json::Value block) {
    std::string_view type = block["type"].text();
    if (type == "redacted_thinking") return block.size() == 2 && block["data"].string();
    return type == "thinking" && block.size() == 3 && block["thinking"].string() &&
           block["signature"].string();
}

bool is_thought(json::Value thought) {
    if (thought["type"].text() != "thought" || !thought["signature"].string()) return false;
    json::Value summary = thought["summary"];
    // A thought without a summary has two members, type and signature; with one it has three. An
    // empty summary list passes.
    if (!summary) return thought.size() == 2;
    if (thought.size() != 3 || !summary.is(json::Kind::array)) return false;
    for (json::Value part : summary.items())
        if (part.size() != 2 || part["type"].text() != "text" || !part["text"].string()) return false;
    return true;
}

bool is_text_or_null(json::Value value) { return value.is(json::Kind::string) || value.is(json::Kind::null); }

bool are_details(json::Value value) {
    if (value.is(json::Kind::null)) return true;
    if (!value.is(json::Kind::array)) return false;
    for (json::Value item : value.items())
        if (!item.is(json::Kind::object)) return false;
    return true;
}

// Takes up to 256 ids of 1 to 256 bytes each, without repeats. The set holds views into the
// document, which outlives this call.
bool are_call_ids(json::Value value) {
    if (!value.is(json::Kind::array) || value.size() > 256) return false;
    std::set<std::string_view> ids;
    for (json::Value id : value.items())
        if (id.text().empty() || id.text().size() > 256 || !ids.insert(id.text()).second) return false;
    return true;
}

}  // namespace

namespace {

Result<json::Document> read_list(std::string_view replay, bool (*is_element)(json::Value)) {
    json::Document document = TRY(read(replay, "ReplayTooLarge"));
    json::Value list = document.root();
    // An empty list is refused too: an answer without reasoning has no record at all.
    if (!list.is(json::Kind::array) || list.size() == 0) return fail("InvalidProviderState");
    for (json::Value element : list.items())
        if (!is_element(element)) return fail("InvalidProviderState");
    return document;
}

}  // namespace

Result<json::Document> read_thinking(std::string_view replay) { return read_list(replay, is_thinking_block); }
Result<json::Document> read_thoughts(std::string_view replay) { return read_list(replay, is_thought); }

Result<json::Document> read_reasoning_fields(std::string_view replay) {
    json::Document document = TRY(read(replay, "ReplayTooLarge"));
    if (!document.root().is(json::Kind::object)) return fail("InvalidProviderState");
    for (json::Member member : document.root().members()) {
        // One unknown member makes the whole record invalid. A null is accepted for the three
        // reasoning fields but not for `_tool_call_ids`.
        bool known = member.key == "reasoning" || member.key == "reasoning_content"
                         ? is_text_or_null(member.value)
                     : member.key == "reasoning_details" ? are_details(member.value)
                     : member.key == "_tool_call_ids"    ? are_call_ids(member.value)
                                                         : false;
        if (!known) return fail("InvalidProviderState");
    }
    return document;
}

bool belongs_to(json::Value reasoning_fields, std::span<const ToolCall> calls) {
    json::Value ids = reasoning_fields["_tool_call_ids"];
    // Equal sizes keep the iterator below within the calls. Order counts as well: ids a, b don't
    // match calls b, a.
    if (ids.size() != calls.size()) return false;
    auto call = calls.begin();
    for (json::Value id : ids.items())
        if (id.text() != (call++)->id) return false;
    return true;
}

Replay keep_thinking(const ProviderReplay& stored, const Kept& kept) {
    if (stored.provider.kind == ProviderKind::gateway) return fail("InvalidProviderState");
    // Without the reasoning nothing goes back, so the record isn't even read.
    if (!kept.reasoning) return std::nullopt;
    // Read just for the check: the document is dropped and the stored text goes back unchanged.
    TRY(read_thinking(stored.parts_json));
    return stored;
}

Replay keep_thoughts(const ProviderReplay& stored, const Kept& kept) {
    if (stored.provider.kind == ProviderKind::gateway) return fail("InvalidProviderState");
    if (!kept.reasoning) return std::nullopt;
    TRY(read_thoughts(stored.parts_json));
    return stored;
}

Replay keep_reasoning_fields(const ProviderReplay& stored, const Kept& kept) {
    if (!kept.reasoning) {
        trace("replay", "reasoning_removed");
        return std::nullopt;
    }
    json::Document fields = TRY(read_reasoning_fields(stored.parts_json));
    // The reasoning led to exactly these calls. If it was recorded with two and one has since been
    // removed, the whole record goes.
    if (belongs_to(fields.root(), kept.calls)) return stored;
    trace("replay", "associated_calls_removed");
    return std::nullopt;
}

namespace {

// The record with those elements of its list that `keeps` wants. `keeps` fails for an
// element that it doesn't know.
template <typename Keeps>
Replay keep_elements(const ProviderReplay& stored, const Keeps& keeps) {
    json::Document document = TRY(read(stored.parts_json, "ProviderStateTooLarge"));
    if (!document.root().is(json::Kind::array)) return fail("InvalidProviderState");
    ProviderReplay left{stored.provider, stored.model, "["};
    size_t count = 0;
    for (json::Value element : document.root().items()) {
        bool keep = TRY(keeps(element));
        if (!keep) continue;
        if (count++) left.parts_json += ',';
        // The element's own text is copied, not written anew. From [A,B,C] without B this makes
        // [A,C].
        left.parts_json += element.raw();
    }
    // Comes before the test for 0, so a list that was empty to begin with is returned as stored,
    // and nullopt means that elements were removed until none was left.
    if (count == document.root().size()) return stored;
    if (count == 0) return std::nullopt;
    left.parts_json += ']';
    return left;
}

}  // namespace

Replay keep_output_items(const ProviderReplay& stored, const Kept& kept) {
    if (stored.provider.kind == ProviderKind::gateway) return fail("InvalidProviderState");
    if (kept.text && kept.reasoning) return stored;
    // Past this line exactly one of text and reasoning was kept, so the elements must be looked at
    // one by one.
    if (!kept.text && !kept.reasoning) return std::nullopt;
    return keep_elements(stored, [&](json::Value item) -> Result<bool> {
        if (item["type"].text() == "reasoning") return kept.reasoning;
        if (item["type"].text() == "message") return kept.text;
        return fail("InvalidProviderState");
    });
}

Replay keep_content_parts(const ProviderReplay& stored, const Kept& kept) {
    if (stored.provider.kind != ProviderKind::gateway) return fail("InvalidProviderState");
    return keep_elements(stored, [&](json::Value part) -> Result<bool> {
        std::string_view type = part["type"].text();
        // Custom parts stay whatever was kept. Text and reasoning follow their flags, and a tool
        // call stays if its id is still among the kept calls.
        if (type == "custom") return true;
        if (type == "text") return kept.text;
        if (type == "reasoning") return kept.reasoning;
        auto id = part["toolCallId"].string();
        if (type != "tool-call" || !id) return fail("InvalidProviderState");
        return std::any_of(kept.calls.begin(), kept.calls.end(),
                           [&](const ToolCall& call) { return call.id == *id; });
    });
}

// A record that can't be read gives false and no error. It must hold a single part: a text part
// marked as a compaction with a signature, or a custom part of the compaction kind with an item
// id.
bool is_compaction(std::string_view replay) {
    auto document = read(replay, "ProviderStateTooLarge");
    if (!document || !document->root().is(json::Kind::array) || document->root().size() != 1) return false;
    json::Value part = document->root()[size_t{0}], options = part["providerOptions"];
    if (part["type"].text() == "text")
        return options["anthropic"]["type"].text() == "compaction" &&
               !options["anthropic"]["signature"].text().empty();
    return part["type"].text() == "custom" && part["kind"].text() == "openai.compaction" &&
           !options["openai"]["itemId"].text().empty();
}

}  // namespace zelk::providers::wire
