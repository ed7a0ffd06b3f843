/*
 * Works out how many estimated tokens a compaction may keep, write as notes and send in a
 * question. Provider counts are first scaled to estimates, then lowered after an overflow; limits
 * that can't be known stay unset or at their maximum.
 */
#include "engine/agent/compaction/budget.h"

#include <algorithm>

namespace zelk::agent {

CompactionBudget::CompactionBudget(const WindowBudget& window, std::optional<uint64_t> request_tokens,
                                   std::optional<uint64_t> always_there, bool overflow,
                                   const Calibration& counted) {
    const uint64_t estimated = counted.size.tokens, real = counted.counted_tokens;
    const bool known = estimated > 0 && real > 0 && !counted.size.images;
    auto scaled = [&](std::optional<uint64_t> tokens) {
        // With 8000 estimated for 10000 counted, 100000 becomes 80000. The product can pass 64
        // bits, hence the wide type.
        __extension__ using Wide = unsigned __int128;
        if (!known || !tokens) return tokens;
        return std::optional(
            static_cast<uint64_t>(std::min<Wide>(Wide{*tokens} * estimated / real, UINT64_MAX)));
    };
    usable = scaled(window.usable);
    request = scaled(request_tokens);
    over_window = overflow || (request && usable && *usable < *request);
    // That much was refused, whatever is said of the window, if anything.
    if (overflow && request) usable = std::min(usable.value_or(UINT64_MAX), *request / 10 * 9);

    if (usable) question = *usable;
    if (overflow && request) question = std::min(question, *request / 4 * 3);
    if (request && !overflow && (!usable || *usable > *request))
        free_room = usable ? *usable - *request : UINT64_MAX;

    const std::optional<uint64_t> base = window.compact_at ? scaled(window.compact_at) : request;
    if (!base) return;
    auto room = [&](uint64_t target) {
        // An unknown fixed part is taken as half the target.
        const uint64_t fixed = always_there.value_or(target / 2);
        if (fixed < target) return std::max(target - fixed, target / 4);
        // A small window, of which that part alone takes more: the work needs most of the rest.
        const uint64_t rest = usable.value_or(0) - std::min(usable.value_or(0), fixed);
        return std::max(target / 4, rest / 4);
    };
    uint64_t half = *base / 2;
    if (usable) half = std::min(half, *usable / 5);
    if (overflow && request) half = std::min(half, *request / 5);
    // Base 160000 and usable 180000 give a half of 36000; with an unknown fixed part the room is
    // 18000 and kept is 7200.
    kept = room(half) * 40 / 100;
    notes = room(overflow && request ? std::min(*base, *request) / 2 : *base / 2);
}

}  // namespace zelk::agent
