/*
 * Decides whether a key is meant for what is now on the screen or is left over from an earlier
 * press, a held key or text being typed. use() answers at once or with `wait`; the caller then
 * asks waited() when due() has come, unless another key settles it first. closed() and held()
 * record the key whose repeats are to be watched. All of them share that key and its times, so the
 * calls must come in the order of the keys.
 */
#include "engine/conversation/key_gate.h"

#include <chrono>

namespace zelk::conversation {
namespace {

constexpr int64_t kAgainMs = 700;        // a held key's second character comes sooner,
constexpr int64_t kFirstRepeatMs = 250;  // but not as soon as that,
constexpr int64_t kRepeatMs = 100;       // and each further one within this

// 0 is left out: answers count from 1.
bool is_digit(std::string_view key) { return key.size() == 1 && key[0] > '0' && key[0] <= '9'; }

bool is_character(std::string_view key) {
    // A first byte from 0x80 on begins a character beyond ASCII in UTF-8; names such as "enter"
    // are neither.
    return key.size() == 1 || (!key.empty() && static_cast<unsigned char>(key[0]) >= 0x80);
}

}  // namespace

KeyGate::Use KeyGate::use(std::string_view key, Target target, int64_t now_ms) {
    const int64_t rested = now_ms - last_ms_;
    if (key == key_ && by_list_) {
        // Each dropped repeat renews last_ms_, so a key still held after 700 ms goes on being
        // dropped while its repeats come within 100 ms.
        if (target != Target::list && (now_ms < closed_ms_ + kAgainMs || rested <= kRepeatMs)) {
            last_ms_ = now_ms;
            return Use::drop;
        }
    } else if (key == key_ && (waits_ || rested < kAgainMs)) {
        return again(target, now_ms);
    }
    key_.clear();
    if (waits_) {
        waits_ = false;
        const bool text = is_character(key) && target != Target::list;
        // The fate of the earlier key, which waited() then returns; what use() returns is for the
        // new one. Two characters in a row are text, so both are written.
        decided_ = text ? Use::write : for_target_ ? Use::take : Use::drop;
        if (text) return Use::write;
        // "3, enter" meant the third answer, and would now give the first.
        if (!for_target_ && key == "enter") return Use::drop;
    }
    if (target != Target::new_card || !is_digit(key)) return Use::take;
    closed(target, key, now_ms);
    // A digit on a card that has just appeared may begin a text. If nothing follows within 700 ms
    // it is dropped.
    return keep(false, now_ms + kAgainMs);
}

// The key that answered a card, or came before one listened, with no other in between.
KeyGate::Use KeyGate::again(Target target, int64_t now_ms) {
    const int64_t rested = now_ms - last_ms_;
    last_ms_ = now_ms;
    // `rested` was taken before last_ms_ moved, so this is the gap between the last two repeats.
    if (repeated_ && rested <= kRepeatMs) {  // held down
        waits_ = false;
        return decided_ = Use::drop;
    }
    repeated_ = true;
    const bool digit = is_digit(key_);
    if (digit && target == Target::list) return Use::take;
    // May be a second press or the start of a held key. A repeat at 500 ms waits until 600:
    // another at 530 shows that the key is held and drops it, while silence lets it be taken.
    if (rested >= kFirstRepeatMs && (target == Target::card || target == Target::list))
        return keep(true, now_ms + kRepeatMs);
    return digit ? keep(false, now_ms + kAgainMs) : Use::drop;
}

KeyGate::Use KeyGate::keep(bool for_target, int64_t until_ms) {
    waits_ = true;
    for_target_ = for_target;
    until_ms_ = until_ms;
    return Use::wait;
}

KeyGate::Use KeyGate::waited(int64_t now_ms) {
    if (waits_ && now_ms < until_ms_) return Use::wait;
    // Time is up with no other key. When nothing was waiting, the last decision stands.
    if (waits_) decided_ = for_target_ ? Use::take : Use::drop;
    waits_ = false;
    return decided_;
}

Deadline KeyGate::due() const {
    if (!waits_) return {};
    // The time is taken as one of Deadline::Clock, so the now_ms that callers pass must count from
    // the same epoch.
    return Deadline(Deadline::Clock::time_point(std::chrono::milliseconds(until_ms_)));
}

void KeyGate::closed(Target target, std::string_view by, int64_t now_ms) {
    by_list_ = target == Target::list;
    const bool counts = by == "enter" || (by_list_ ? by == "up" || by == "down" : is_digit(by));
    // Other keys leave key_ empty, so their repeats aren't held back.
    key_ = counts ? by : "";
    repeated_ = false;
    closed_ms_ = last_ms_ = now_ms;
}

void KeyGate::held(std::string_view key, int64_t now_ms) {
    key_ = key;
    by_list_ = waits_ = false;
    // Counts as repeated already, so the next press within 100 ms is dropped at once.
    repeated_ = true;
    decided_ = Use::drop;
    last_ms_ = now_ms;
}

}  // namespace zelk::conversation
