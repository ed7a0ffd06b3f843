/*
 * Gathers the parts of a streamed answer in the order they open, then writes them as the JSON
 * array that a later request sends back. Events go through take(), which picks a kind, finds or
 * opens the part, adds the delta, marks the end and merges metadata. Texts are kept as byte ranges
 * of the answer's text, while reasoning keeps its own copy. record() gives nothing unless an event
 * has set wanted_, and belongs after the last event, since it checks the parts against the final
 * text and calls.
 */
#include "engine/providers/gateway/answer_parts.h"

#include <algorithm>
#include <ranges>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers {
namespace {

// kPartCost is charged for each new part on top of its ref, so a flood of empty parts still uses
// up the budget: a ref of 20 bytes costs 100.
constexpr size_t kMostRefBytes = 256, kPartCost = 80;
constexpr std::string_view kCompaction = "openai.compaction";

// Merges objects at every depth; if either side is something else, an array for instance, the
// patch replaces it whole. {"a":{"x":1},"b":2} patched with {"a":{"y":3}} gives
// {"a":{"x":1,"y":3},"b":2}.
void merge(json::Writer& out, json::Value base, json::Value patch) {
    if (!base.is(json::Kind::object) || !patch.is(json::Kind::object)) {
        out.raw(json::compact(patch));
        return;
    }
    out.begin_object();
    for (json::Member member : base.members()) {
        out.key(member.key);
        if (json::Value newer = patch[member.key])
            merge(out, member.value, newer);
        else
            out.raw(json::compact(member.value));
    }
    for (json::Member member : patch.members())
        if (!base[member.key]) out.key(member.key).raw(json::compact(member.value));
    out.end_object();
}

bool refers_to(std::string_view ref, const ToolCall& call) {
    return ref == call.id || (!call.provisional_id.empty() && ref == call.provisional_id);
}

// The object with the members of both; where they differ, the patch wins.
std::string merged_options(json::Value base, json::Value patch) {
    std::string text;
    json::Writer out(text);
    merge(out, base, patch);
    return text;
}

}  // namespace

// The comparison subtracts because spent_ stays at or below kMaxReplay and can't wrap, whereas
// spent_ + bytes could.
Result<void> AnswerParts::spend(size_t bytes) {
    if (bytes > wire::kMaxReplay - spent_) return fail("ProviderStateTooLarge");
    spent_ += bytes;
    return {};
}

Result<void> AnswerParts::take(std::string_view type, json::Value event, std::string_view ref,
                               size_t text_bytes, bool separated) {
    Kind kind{};
    if (type.starts_with("text-")) {
        kind = Kind::text;
    } else if (type.starts_with("reasoning-")) {
        kind = Kind::reasoning;
        wanted_ = true;
    } else if (type.starts_with("tool-input-") || type == "tool-call") {
        kind = Kind::call;
        // A call without a usable id is passed over; an overlong id of a text or reasoning fails
        // in part_of().
        if (ref.empty() || ref.size() > kMostRefBytes) return {};
    } else if (type == "custom" && event["kind"].text() == kCompaction) {
        kind = Kind::custom;
        // The kind serves as the ref: record() writes it out, and options() refuses provider
        // metadata on a part without one.
        ref = kCompaction;
        if (!event["providerMetadata"]) return fail("InvalidProviderState");
        wanted_ = true;
    } else {
        return {};
    }
    // The pointer goes into parts_ and holds until the next part is added, so it must not outlive
    // this event.
    Part* part = TRY(part_of(kind, type, ref, text_bytes));
    // Comes before the end mark, because delta() refuses an ended part.
    if (json::Value more = event["delta"]; more && type.ends_with("-delta") && kind != Kind::call)
        TRY(delta(*part, more, text_bytes, separated));
    if (type.ends_with("-end") || type == "tool-call" || kind == Kind::custom) part->ended = true;
    if (json::Value metadata = event["providerMetadata"]) TRY(options(*part, metadata));
    return {};
}

// A call keeps one part per ref. A text or reasoning id can come back: a start after the end opens
// a new part, and later events go to the newest. Each custom event gets its own.
Result<AnswerParts::Part*> AnswerParts::part_of(Kind kind, std::string_view type, std::string_view ref,
                                                size_t text_bytes) {
    auto is_it = [&](const Part& part) { return part.kind == kind && part.ref == ref; };
    if (kind == Kind::call) {
        auto first = std::ranges::find_if(parts_, is_it);
        if (first != parts_.end()) return &*first;
    } else if (kind != Kind::custom) {
        if (ref.size() > kMostRefBytes) return fail("ProviderStateTooLarge");
        auto newest = std::ranges::find_if(parts_ | std::views::reverse, is_it);
        if (newest != parts_.rend() && !(newest->ended && type.ends_with("-start"))) return &*newest;
    }
    TRY(spend(ref.size() + kPartCost));
    parts_.push_back({.kind = kind, .ref = std::string(ref), .offset = text_bytes});
    return &parts_.back();
}

Result<void> AnswerParts::delta(Part& part, json::Value delta, size_t text_bytes, bool separated) {
    auto piece = delta.string();
    if (!piece || part.ended) return fail("InvalidProviderState");
    if (part.kind == Kind::reasoning) {
        TRY(spend(piece->size()));
        part.text += *piece;
        return {};
    }
    // The part was opened before the empty line went in, so its start moves behind it: opened at
    // 5, first delta at 7, offset becomes 7.
    if (separated && part.length == 0 && part.offset + 2 == text_bytes) part.offset = text_bytes;
    // A text must stay one unbroken range. After offset 0 and length 5 the next piece has to
    // arrive at 5, or the range would cover bytes of something else.
    if (part.offset + part.length != text_bytes) return fail("InvalidProviderState");
    part.length += piece->size();
    return {};
}

Result<void> AnswerParts::options(Part& part, json::Value metadata) {
    if (!metadata.is(json::Kind::object)) return fail("InvalidProviderState");
    for (json::Member member : metadata.members()) {
        if (!member.value.is(json::Kind::object)) return fail("InvalidProviderState");
        if (member.key != "gateway") part.from_provider = wanted_ = true;
    }
    if (part.from_provider && part.ref.empty()) return fail("InvalidProviderState");
    json::Document before = TRY(json::Document::parse(part.options.empty() ? "{}" : part.options));
    std::string merged = merged_options(before.root(), metadata);
    // The merged options replace the old ones, so the old size is given back before the new one is
    // charged.
    spent_ -= part.options.size();
    TRY(spend(merged.size()));
    part.options = std::move(merged);
    return {};
}

Result<std::optional<std::string>> AnswerParts::record(size_t text_bytes,
                                                       const std::vector<ToolCall>& calls) const {
    if (!wanted_) return std::nullopt;
    std::string text;
    json::Writer out(text);
    std::vector<bool> recorded(calls.size());
    out.begin_array();
    for (size_t i = 0; i < parts_.size(); ++i) {
        const Part& part = parts_[i];
        std::string options = part.options;
        if (part.kind == Kind::text) {
            if (part.offset > text_bytes || part.length > text_bytes - part.offset)
                return fail("InvalidProviderState");
            out.begin_object().member("type", "text").member("offset", part.offset);
            out.member("length", part.length);
        } else if (part.kind == Kind::reasoning) {
            // Reasoning cut off in the middle is still recorded, but not once it carries options.
            if (!options.empty() && !part.ended) return fail("InvalidProviderState");
            out.begin_object().member("type", "reasoning").member("text", part.text);
        } else if (part.kind == Kind::custom) {
            out.begin_object().member("type", "custom").member("kind", part.ref);
        } else {
            auto call =
                std::ranges::find_if(calls, [&](const ToolCall& one) { return refers_to(part.ref, one); });
            // Dropping a part without its call is fine until a provider's data hangs on it, which
            // would be lost unnoticed.
            if (call == calls.end()) {
                if (part.from_provider) return fail("InvalidProviderState");
                continue;
            }
            size_t at = static_cast<size_t>(call - calls.begin());
            if (recorded[at]) continue;  // its first part speaks for all
            recorded[at] = true;
            // One call may have a part under each of its two ids. Their options end up in the
            // first part's place, the later ones winning.
            for (size_t later = i + 1; later < parts_.size(); ++later) {
                const Part& other = parts_[later];
                if (other.kind != Kind::call || other.options.empty() || !refers_to(other.ref, *call))
                    continue;
                json::Document before = TRY(json::Document::parse(options.empty() ? "{}" : options));
                json::Document more = TRY(json::Document::parse(other.options));
                options = merged_options(before.root(), more.root());
            }
            out.begin_object().member("type", "tool-call").member("toolCallId", call->id);
        }
        if (!options.empty()) out.key("providerOptions").raw(options);
        out.end_object();
        // Measures the finished JSON, since spent_ doesn't count its keys and escapes.
        if (text.size() >= wire::kMaxReplay) return fail("ProviderStateTooLarge");
    }
    out.end_array();
    return text;
}

}  // namespace zelk::providers
