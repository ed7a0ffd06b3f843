/*
 * Merges the usage objects of one stream into running counts. read() lays what it finds over the
 * stored counts in local copies, checks them against each other and against earlier reports, and
 * stores them last, so a failure changes nothing.
 */
#include "engine/providers/wire/chat_usage.h"

namespace zelk::providers::wire {

namespace {

using Count = std::optional<uint64_t>;

// Missing and null give an empty count, not zero, so that an earlier value stays.
Result<Count> count(json::Value usage, std::string_view name) {
    json::Value value = usage[name];
    if (!value || value.is(json::Kind::null)) return Count();
    auto number = value.integer();
    if (!number || *number < 0) return fail("InvalidChunk");
    return Count(*number);
}

// A part of `whole`; one that is larger is no part and not believed.
Count part(json::Value details, std::string_view name, Count whole) {
    auto number = details[name].integer();
    if (!number || *number < 0 || !whole || static_cast<uint64_t>(*number) > *whole) return {};
    return static_cast<uint64_t>(*number);
}

Count first(Count a, Count b) { return a ? a : b; }

// A count may grow until it is final; then it must stay equal.
bool contradicts(Count before, Count now, bool was_final) {
    return before && (now < before || (was_final && now != before));
}

}  // namespace

Result<void> ChatUsage::read(json::Value usage, bool final) {
    if (!usage.is(json::Kind::object)) return fail("InvalidChunk");
    Count prompt = TRY(count(usage, "prompt_tokens"));
    Count completion = TRY(count(usage, "completion_tokens"));
    Count total = TRY(count(usage, "total_tokens"));
    Count unnamed_reasoning;  // what the total holds beyond the two
    // With prompt 100, completion 30 and total 150, the 20 left over become reasoning and
    // completion becomes 50.
    if (prompt && completion && total && *total > *prompt + *completion) {
        unnamed_reasoning = *total - *prompt - *completion;
        completion = *total - *prompt;
    }
    UsageRecord next = counts_;
    next.input = first(prompt, counts_.input);
    next.output = first(completion, counts_.output);
    next.cache_read =
        first(part(usage["prompt_tokens_details"], "cached_tokens", next.input), counts_.cache_read);
    next.reasoning = first(part(usage["completion_tokens_details"], "reasoning_tokens", next.output),
                           first(unnamed_reasoning, counts_.reasoning));
    Count next_total = first(total, total_);
    Final next_final = final_;
    // Only counts present in this object become final.
    if (final) {
        next_final.input |= prompt.has_value();
        next_final.output |= completion.has_value();
        next_final.total |= total.has_value();
    }

    if (next_total) {
        uint64_t sum = next.input.value_or(0) + next.output.value_or(0);  // each fits 63 bits
        // A total above the sum is an error only when both parts are known for certain; otherwise
        // one may still grow. An old total that isn't final may lie below the sum.
        bool exact = (next_final.input && next_final.output) || (prompt && completion);
        bool total_counts = total || next_final.total;
        if ((total_counts && *next_total < sum) || (exact && *next_total > sum)) return fail("InvalidChunk");
    }
    if (contradicts(counts_.input, next.input, final_.input) ||
        contradicts(counts_.output, next.output, final_.output) ||
        contradicts(total_, next_total, final_.total))
        return fail("ConflictingIdentity");
    counts_ = next;
    total_ = next_total;
    final_ = next_final;
    return {};
}

}  // namespace zelk::providers::wire
