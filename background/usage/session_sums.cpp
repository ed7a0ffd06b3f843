/*
 * Turns one session log into sums per model, per day and per recent call, and moves such sums to
 * and from one binary file. read_session_log feeds a Counter, which has to see the items in log
 * order, since cache reads are told ahead of the call they belong to. pack lays out one session,
 * write_sums joins many behind a mark and a checksum, and read_sums takes them apart again without
 * copying. What is written here and what SumsReader, PackedSums::of and visit read have to change
 * together.
 */
#include "background/usage/session_sums.h"

#include <algorithm>
#include <utility>

#include "base/crypto/hash.h"
#include "engine/sessions/load/log_items.h"

namespace zelk::background {
namespace {

using sessions::LogItem;

// A new element is empty: the caller has to write the key into it, or the next search adds another
// one. The reference holds until the list grows again.
template <typename List, typename Match>
auto& find_or_add(List& list, Match match) {
    auto found = std::ranges::find_if(list, match);
    return found == list.end() ? list.emplace_back() : *found;
}

class Counter {
public:
    Counter(SessionSums& sums, int64_t week_start) : sums_(sums), week_start_(week_start) {}

    void take(const LogItem& item) {
        switch (item.kind) {
            case LogItem::Kind::model_call: return take_call(item.data);
            case LogItem::Kind::usage: return take_total(item.data);
            case LogItem::Kind::created:
                sums_.parent = item.data["parent"].text();
                // What a fork brought along was used, and is counted, elsewhere.
                if (item.data["forked_from"]) not_before_ = item.ts;
                return;
            default: return;
        }
    }

private:
    // The session's total so far, written before the call that it grew by. Calls don't tell what they had
    // from the provider's cache; this does.
    void take_total(json::Value total) {
        const uint64_t cached = total["cache_read_tokens"].unsigned_().value_or(0);
        // The growth since the last total is what the next calls had from the cache: 400,000 and
        // then 600,000 adds 200,000. A total below the last one counts as a fresh start and is
        // added whole.
        cached_ += cached >= total_cached_ ? cached - total_cached_ : cached;
        total_cached_ = cached;
    }

    void take_call(json::Value call) {
        const uint64_t input = call["input_tokens"].unsigned_().value_or(0),
                       output = call["output_tokens"].unsigned_().value_or(0),
                       cached = std::min(cached_, input);
        // Taken off before the returns below: a call that isn't counted used up its share of the
        // cache too, and the next one would otherwise be priced with it.
        cached_ -= cached;
        // A missing time becomes 0. Such a call still goes into the sums of its model but into no
        // day, and a fork leaves it out.
        const int64_t at = std::max<int64_t>(call["at_ms"].integer().value_or(0), 0);
        if (call["purpose"].string().value_or("turn") != "turn" || call["outcome"].text() == "failed") return;
        if (not_before_ > 0 && at < not_before_) return;

        const std::string provider(call["provider"].string().value_or("unknown"));
        std::string_view model =
            call["served_model"].string().value_or(call["model"].string().value_or("unknown"));
        // With the provider "openrouter", "openrouter/tiny:free" becomes "tiny:free", so both
        // spellings land in one entry. The size is compared first, which keeps the index in range.
        if (model.size() > provider.size() && model.starts_with(provider) && model[provider.size()] == '/')
            model.remove_prefix(provider.size() + 1);
        // A cost in the log wins over the estimate. The estimate looks at how some names begin, so
        // the prefix must be gone by now.
        const TokenSums sums{
            1, input, output,
            call["cost_usd"].number().value_or(estimated_cost(provider, model, input, cached, output))};
        ModelUsage& of_model = find_or_add(sums_.models, [&](const ModelUsage& known) {
            return known.provider == provider && known.model == model;
        });
        of_model.provider = provider, of_model.model = model;
        of_model.sums.add(sums);
        sums_.last_at_ms = std::max(sums_.last_at_ms, at);
        if (at >= week_start_) sums_.recent.push_back({at, sums});
        if (at == 0) return;
        const auto day = static_cast<uint32_t>(std::min<int64_t>(at / kUsageDayMs, UINT32_MAX));
        auto& of_day = find_or_add(sums_.days, [&](const auto& known) { return known.first == day; });
        of_day.first = day;
        of_day.second += input + output;
    }

    SessionSums& sums_;
    const int64_t week_start_;
    int64_t not_before_ = 0;
    uint64_t cached_ = 0, total_cached_ = 0;
};

// The file: a mark, the checksum of the rest, then each session's bytes behind their number.
constexpr std::string_view kMark = "zelk usage 2\n";

// Numbers are written as they lie in memory, so the type passed in fixes their width in the file
// and the reader must ask for the same type.
class Writer {
public:
    template <typename T>
    void number(T value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void text(std::string_view value) {
        // The length has two bytes, so a longer text is cut to 65,535 bytes instead of shifting
        // everything behind it.
        value = value.substr(0, UINT16_MAX);
        number(static_cast<uint16_t>(value.size()));
        bytes.append(value);
    }
    void sums(const TokenSums& value) {
        number(value.calls), number(value.input), number(value.output), number(value.cost);
    }
    std::string bytes;
};

}  // namespace

// The bound is the size that was taken together with the stamp. A stop can leave `sums` incomplete
// without any sign of it, so the caller has to ask `cancel` before keeping them.
void read_session_log(int log, SessionSums& sums, int64_t week_start_ms, const Cancel& cancel) {
    constexpr LogItem::Kind kCounted[] = {LogItem::Kind::created, LogItem::Kind::model_call,
                                          LogItem::Kind::usage};
    Counter counter(sums, week_start_ms);
    auto take = [&](const LogItem& item) {
        counter.take(item);
        return true;
    };
    (void)sessions::read_log_items(log, {.to = sums.log_size}, kCounted, take, cancel);
}

PackedSums PackedSums::of(std::string_view bytes) {
    PackedSums packed{.bytes = bytes};
    SumsReader in(bytes);
    // The same order as in pack. The lists stay unparsed in `parts` until visit walks them, and
    // all views point into `bytes`, which must outlive them.
    packed.id = in.text(), packed.parent = in.text();
    packed.log_size = in.number<uint64_t>(), packed.log_stamp = in.number<uint64_t>();
    packed.last_at_ms = in.number<int64_t>();
    packed.parts = in.rest();
    return packed;
}

std::string pack(const SessionSums& sums) {
    Writer out;
    out.text(sums.id), out.text(sums.parent);
    out.number(sums.log_size), out.number(sums.log_stamp), out.number(sums.last_at_ms);
    out.number(static_cast<uint32_t>(sums.models.size()));
    for (const ModelUsage& model : sums.models)
        out.text(model.provider), out.text(model.model), out.sums(model.sums);
    out.number(static_cast<uint32_t>(sums.days.size()));
    for (const auto& [day, tokens] : sums.days) out.number(day), out.number(tokens);
    out.number(static_cast<uint32_t>(sums.recent.size()));
    for (const SessionSums::Recent& call : sums.recent) out.number(call.at_ms), out.sums(call.sums);
    // A plain return would copy here, since this is a member of a local and not the local itself.
    return std::move(out.bytes);
}

std::string write_sums(const std::vector<PackedSums>& all) {
    Writer sessions, file;
    for (const PackedSums& each : all) {
        sessions.number(static_cast<uint32_t>(each.bytes.size()));
        sessions.bytes += each.bytes;
    }
    file.bytes = kMark;
    // Covers the sizes between the sessions as well as their sums, which is why these are put
    // together first.
    file.number(crc32c(sessions.bytes));
    return file.bytes + sessions.bytes;
}

std::vector<PackedSums> read_sums(std::string_view file) {
    std::vector<PackedSums> all;
    if (!file.starts_with(kMark)) return all;
    SumsReader in(file.substr(kMark.size()));
    const auto sum = in.number<uint32_t>();
    // Checked before anything is taken apart: a single flipped bit drops the sums of all sessions.
    if (crc32c(in.rest()) != sum) return all;
    while (!in.is_over()) all.push_back(PackedSums::of(in.take(in.number<uint32_t>())));
    return all;
}

}  // namespace zelk::background
