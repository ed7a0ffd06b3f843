/*
 * Drives KeyGate with scripted key presses at made-up times, so no test has to sleep. Two helpers
 * play the caller: one writes down what became of each key, the other counts how many cards got an
 * answer. Both tell the gate through closed() when a card has taken a key, and both ask about
 * waiting keys at the moment that the gate names as due.
 */
#include "engine/conversation/key_gate.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <utility>
#include <vector>

namespace zelk::conversation {
namespace {

using enum KeyGate::Target;
using Use = KeyGate::Use;

struct Press {
    int64_t ms{};
    std::string_view key;
    KeyGate::Target target{};
};

// Turns the deadline back into the milliseconds that the presses are written in, so it can be
// compared with them and handed to waited().
int64_t due_ms(const KeyGate& gate) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(gate.due().at().time_since_epoch()).count();
}

// What became of each, where every card and list closes with what it takes.
std::string uses(const std::vector<Press>& presses) {
    KeyGate gate;
    std::vector<Use> became(presses.size());
    std::vector<size_t> waiting;
    auto became_of = [&](size_t i, Use use, int64_t now) {
        became[i] = use;
        if (use == Use::take && presses[i].target != composer)
            gate.closed(presses[i].target, presses[i].key, now);
    };
    auto ask = [&](int64_t now) {
        // With no key waiting the gate isn't asked; wait then means that there is nothing to
        // settle.
        const Use use = waiting.empty() ? Use::wait : gate.waited(now);
        if (use == Use::wait) return;
        for (size_t i : std::exchange(waiting, {})) became_of(i, use, now);
    };
    for (size_t i = 0; i < presses.size(); ++i) {
        const auto& [now, key, target] = presses[i];
        // The answer fell due between two presses, so the gate is asked with that earlier time and
        // not with the time of the next key.
        if (due_ms(gate) <= now) ask(due_ms(gate));
        const Use use = gate.use(key, target, now);
        // Those that waited before are settled first. Were the new key already in the list, it
        // would get their answer as well.
        ask(now);
        use == Use::wait ? waiting.push_back(i) : became_of(i, use, now);
    }
    // No further key comes, so whatever still waits gets its answer within this last second.
    ask(presses.back().ms + 1000);
    std::string words;
    for (Use use : became) words += use == Use::take ? "take " : use == Use::write ? "write " : "drop ";
    return words;
}

TEST(KeyGate, GivesEachKeyToWhatWasThereWhenItWasPressed) {
    struct Case {
        std::vector<Press> presses;
        std::string_view uses;
    };
    // Each case needs two presses at least: the failure message reads the first two keys.
    for (const Case& c : {
             Case{{{0, "2", new_card}, {150, " ", new_card}, {300, "f", composer}}, "write write take "},
             Case{{{0, "1", new_card}, {120, "1", new_card}, {240, "é", card}}, "write write write "},
             Case{{{0, "1", new_card}, {800, "a", composer}}, "drop take "},
             Case{{{0, "3", new_card}, {300, "enter", card}},
                  "drop drop "},  // it would give the first answer
             Case{{{0, "3", card}, {400, "3", card}, {450, "enter", card}}, "take take take "},
             Case{{{0, "1", card}, {300, "2", card}}, "take take "},
             Case{{{0, "1", card}, {400, "1", composer}, {600, "0", composer}}, "take write write "},
             Case{{{0, "enter", card}, {400, "enter", composer}}, "take drop "},
             Case{{{0, "up", list}, {200, "up", composer}, {400, "enter", composer}}, "take drop take "},
             Case{{{0, "enter", list}, {200, "enter", list}, {400, "enter", new_card}}, "take take drop "},
             Case{{{0, "down", list}, {600, "down", composer}, {750, "down", composer}}, "take drop take "},
             Case{{{0, "enter", list}, {660, "enter", composer}, {710, "enter", card}, {760, "enter", card}},
                  "take drop drop drop "},
             Case{{{0, "enter", list}, {100, "a", composer}, {200, "enter", composer}}, "take take take "},
         })
        EXPECT_EQ(uses(c.presses), c.uses) << c.presses[0].key << ", " << c.presses[1].key;
}

// How many cards are answered, when each next one listens so long after an answer.
int answered(const std::vector<int64_t>& presses, int64_t first_listens, int64_t next_listens) {
    KeyGate gate;
    int count = 0;
    int64_t listens = first_listens;
    bool waiting = false;
    auto use_it = [&](Use use, int64_t now) {
        EXPECT_NE(use, Use::write);
        waiting = use == Use::wait;
        // Only a key taken once the card listens is an answer. The next card then listens
        // next_listens later: taken at 2000, with 350, it is 2350.
        if (use != Use::take || now < listens) return;
        ++count;
        listens = now + next_listens;
        gate.closed(card, "1", now);
    };
    auto pause = [&](int64_t until) {
        if (const int64_t due = due_ms(gate); waiting && due <= until) use_it(gate.waited(due), due);
    };
    for (int64_t now : presses) {
        pause(now);
        use_it(gate.use("1", now < listens ? new_card : card, now), now);
    }
    pause(presses.back() + 1000);
    return count;
}

// A busy desktop marks some of a held key's characters as repeats, and others not.
TEST(KeyGate, KnowsAHeldKeyByThoseThatWereDropped) {
    KeyGate gate;
    gate.closed(card, "1", 1000);
    // The same key 500 ms after it closed a card may be a new press or a first repeat, so it
    // waits; the repeat at 1530 settles that it is held.
    EXPECT_EQ(gate.use("1", card, 1500), Use::wait);
    gate.held("1", 1530);
    EXPECT_EQ(gate.waited(1530), Use::drop);
    for (int64_t now = 1560; now < 3000; now += 30) gate.held("1", now);
    // The last held() came at 2970, so an unmarked 1 at 3000 still belongs to the same hold, while
    // another key at 3300 is taken.
    EXPECT_EQ(gate.use("1", card, 3000), Use::drop);
    EXPECT_EQ(gate.use("2", card, 3300), Use::take);
}

TEST(KeyGate, TellsAHeldKeyFromPresses) {
    for (int64_t first : {250, 500, 660})
        for (int64_t every : {30, 50})
            for (int64_t next_listens : {100, 350, 1000}) {
                std::vector<int64_t> held{1000};
                // With first 250 and every 30 the key comes at 1000, 1250, 1280 and so on, up to
                // 5000.
                for (int64_t at = 1000 + first; at < 5000; at += every) held.push_back(at);
                EXPECT_EQ(answered(held, 0, next_listens), 1) << first << " " << every << " " << next_listens;
                EXPECT_EQ(answered(held, 1200, next_listens), 0) << "it was pressed before the card listened";
                // After 400 ms without a repeat the key counts as let go, so this is a new press.
                held.push_back(held.back() + 400);
                EXPECT_EQ(answered(held, 0, next_listens), 2) << "and once more";
            }
    const std::vector<int64_t> presses{1000, 1500, 2000, 2500, 3000, 3500, 4000, 4500};
    EXPECT_EQ(answered(presses, 0, 350), 8);
    // The answers are those of 1000, 2000, 3000 and 4000: after the first, the next card listens
    // from 1700 on, too late for 1500.
    EXPECT_EQ(answered(presses, 0, 700), 4) << "every other one comes too early";
    EXPECT_EQ(answered(presses, 1200, 350), 7);
}

}  // namespace
}  // namespace zelk::conversation
