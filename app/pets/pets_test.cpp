/*
 * Checks that looks have one written form, that stored pets are mended, that words are cut and
 * translated for a bubble, and that pets follow the threads as time passes. The first tests call
 * free functions and compare what comes back. The PetsTick ones share a config and a memory. Each
 * tick there hands over a list of threads and a time as a plain number, and what the slots hold
 * afterwards carries over to the next tick, so the order and the times of the ticks matter.
 */
#include "app/pets/pets.h"

#include <gtest/gtest.h>

#include "app/characters/character_pack.h"
#include "app/characters/looks.h"
#include "app/pets/speech.h"
#include "app/pets/tick.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using Kind = BubbleContent::Kind;

TEST(Looks, EachIsOneTextAndCanBeDrawn) {
    // The parts come back in a fixed order, whatever order they were written in, and a combination
    // that has a name of its own comes back as that name. An empty second text stands for a look
    // that is refused, such as two things for the head or a plus with nothing after it.
    for (auto [text, written] :
         {std::pair("fur-red+cap+scarf+shoes+glasses", "fur-red+scarf+shoes+glasses+cap"),
          {"fur-orange+goggles", "scout"},
          {"keeper", "keeper"},
          {"fur-red+cap+beret", ""},
          {"fur-red+", ""},
          {"Zelk", ""},
          {"", ""}}) {
        const auto look = parse_look(text);
        EXPECT_EQ(look ? look_text(*look) : "", written) << text;
    }
    for (const FurColour& fur : fur_colours())
        for (const char* state : {"-idle", "-happy", "-work"})
            EXPECT_TRUE(has_character(std::string(fur.word) + state));
    for (const WearingPlace& place : wearing_places())
        for (const Wearable& thing : place.things)
            for (const char* state : {"-idle", "-happy", "-work"})
                EXPECT_FALSE(load_character("fur-ink+" + std::string(thing.word) + state).empty())
                    << thing.word;
}

TEST(Pets, WhatIsStoredIsMended) {
    const PetsConfig first = read_pets("");
    ASSERT_EQ(first.pets.size(), 7);
    EXPECT_EQ(first.pets[1].name, "Scout");
    EXPECT_FALSE(first.on);
    EXPECT_EQ(read_pets(write_pets(first)), first);

    // Two kinds of damage: a bad look or size gets its usual value and the pet stays, while a
    // repeated id, a short id, the look "own:me" or a bare number costs the whole entry. Of the
    // eight entries, those with the ids ending in 1, 3, 4 and 5 are left.
    const PetsConfig mended = read_pets(R"({"all":true,"on":true,"pets":[
        {"id":"0000000000000001","out":true,"look":"fur-red+cap+beret","size":"Large","spot":[10,20.5]},
        {"id":"0000000000000001","name":"twice"}, {"id":"short"}, {"id":"0000000000000002","look":"own:me"}, 7,
        {"id":"0000000000000003","out":true,"name":"  a\n b "}, {"id":"0000000000000004","out":true},
        {"id":"0000000000000005","out":true}]})");
    ASSERT_EQ(mended.pets.size(), 4);
    EXPECT_EQ(mended.pets[0].look, "zelk");
    EXPECT_EQ(mended.pets[0].size, PetSize::medium);
    EXPECT_EQ(mended.pets[0].spot, (PetSpot{10, 20.5}));
    EXPECT_EQ(mended.pets[1].name, "a b");
    // The pets ending in 1, 3 and 4 already take the three places, so the one ending in 5 stays in
    // the list but is not out.
    EXPECT_FALSE(mended.pets[3].out) << "three stand on the desktop at most";
}

TEST(Pets, TheLastOneThatGoesSwitchesThemOff) {
    PetsConfig config = read_pets("");
    switch_pets(config);
    EXPECT_TRUE(config.on && config.pets[0].out);
    show_pet(config, config.pets[1].id, true);
    show_pet(config, config.pets[2].id, true);
    show_pet(config, config.pets[3].id, true);
    EXPECT_FALSE(config.pets[3].out) << "the desktop is full";
    config.pets[2].spot = {1, 2};
    // Pet 3 was refused above because three were out. The swap gets it in without a free place,
    // and it inherits the spot of pet 2.
    swap_pets(config, config.pets[2].id, config.pets[3].id);
    EXPECT_EQ(config.pets[3].spot, (PetSpot{1, 2}));
    // Index 2 is left out because the swap has already taken that pet off the desktop.
    for (size_t i : {0, 1, 3}) show_pet(config, config.pets[i].id, false);
    EXPECT_FALSE(config.on);
}

TEST(PetWords, AnAnswerFitsABubble) {
    const std::vector<TranscriptItem> items{
        UserMessage{"go", ""},
        AgentMessage{"## Result\n\n- **Fixed** the `parser`\n```\ncode\n```\nSee [docs](https://a.b)\n"
                     "[[followups: more]]",
                     ""}};
    EXPECT_EQ(reply_summary(items), "Result Fixed the parser See docs");
    // The tab parts two words like a blank, while the bell character is dropped without leaving
    // one.
    EXPECT_EQ(one_line_text("  a\n\n b\tc\a ", 80), "a b c");
    EXPECT_EQ(one_line_text("a b c", 3), "a b");
    // Six characters are kept to leave room for the sign, which gives "hello " with a blank at its
    // end; that blank goes too.
    EXPECT_EQ(shortened("hello world", 7), "hello…");
    PetRecord pet{.tone = PetTone::brief, .line = "Mine"};
    // 7 is odd, so the pet's own line is passed over, and 7 % 3 = 1 picks the second of the three
    // stroke lines. 4 is even and gives the own line.
    EXPECT_EQ(pet_line(pet, PetEvent::poke, 7), "Hm?");
    EXPECT_EQ(pet_line(pet, PetEvent::poke, 4), "Mine");
}

TEST(PetWords, TheEnginesAreInThePersonsLanguage) {
    set_interface_language("de", R"({"Reject":"Ablehnen","Cancel this turn":"Abbrechen",
        "Daily limit reached for {model}. What should zelk do?":"{model} ist zu Ende","runs in {folder}":"in {folder}",
        "Write {file}":"{file} schreiben"})");
    // Joins body, notes and the first choice into one text; a "…" at the end tells that there is
    // more than one choice.
    const auto answers = [](bool is_question, std::string name) {
        using Part = conversation::AskedPart::Kind;
        ThreadState thread{.running = true};
        thread.permissions.push_back({.title = "Daily limit reached for m-1. What should zelk do?",
                                      .kind = "execute",
                                      .asked = {{Part::subject, "Write a"}, {Part::command, "Write a"}},
                                      .notes = is_question ? "" : "runs in a/b\nAs it is",
                                      .options = {{"no", std::move(name), "reject_once"},
                                                  {"other", "Switch to another model", "allow_always"}},
                                      .is_question = is_question});
        const AskRequest asked = activity_of(thread, 0).pending.value();
        return asked.body + " | " + asked.notes + " | " + asked.choices.at(0).label +
               (asked.choices.size() > 1 ? "…" : "");
    };
    // The subject is translated, but the command stays as it is, since it is what would run. A
    // note without a translation is kept too.
    EXPECT_EQ(answers(false, "Reject"), "a schreiben\nWrite a | in a/b\nAs it is | Ablehnen");
    EXPECT_EQ(answers(true, "Cancel this turn"), "m-1 ist zu Ende |  | Abbrechen")
        << "only the chat offers models";
    // Only the name of the first option differs from the case before. With it, neither the title
    // nor the choices are translated, and the second option stays.
    EXPECT_EQ(answers(true, "Reject"), "Daily limit reached for m-1. What should zelk do? |  | Reject…")
        << "the agent chose these words";
    // The language outlasts this test, and the tests below compare English lines.
    set_interface_language("en", "");
}

// Two pets, and what happens in the threads.
class PetsTick : public testing::Test {
protected:
    // Pets 0 and 1 are out, each with a slot at the same index. Both count as touched at 1000,
    // from which the time until sleep is measured.
    void SetUp() override {
        switch_pets(config);
        show_pet(config, config.pets[1].id, true);
        for (size_t i : {0, 1}) memory.slots.push_back({.pet = config.pets[i].id, .touched_ms = 1000});
    }
    void tick(int64_t now, std::vector<ThreadActivity> threads, std::string watched = "") {
        next = tick_pets(
            memory, config,
            {.threads = std::move(threads),
             .watched = std::move(watched),
             .title = [](const std::string& id) { return "Task " + id; },
             .summary = [](const std::string&) { return std::string(R"(400 {"message": "No credit"})"); },
             .now_ms = now});
    }
    // `since` is how long the thread has run, so a smaller number means that it began later.
    static ThreadActivity runs(std::string id, uint64_t since = 5) {
        return {.id = std::move(id), .status = "Thinking", .elapsed_ms = since, .busy = true};
    }
    static ThreadActivity asks(std::string id) {
        ThreadActivity thread = runs(std::move(id));
        thread.pending = AskRequest{.body = "rm x", .request_id = "1"};
        return thread;
    }
    // The slot must have a bubble when this is called.
    Kind says(size_t slot) { return memory.slots[slot].bubble->kind; }

    PetsConfig config = read_pets("");
    PetsMemory memory;
    int64_t next = 0;
};

TEST_F(PetsTick, WhoAsksIsHeardFirst) {
    tick(2000, {runs("a"), runs("b"), runs("c")});
    EXPECT_EQ(memory.slots[0].attention, "a");
    EXPECT_EQ(memory.slots[0].mood, PetMood::working);
    // Both slots are taken, so the question goes to the first slot whose thread merely runs, and
    // "a" is left without a pet.
    tick(3000, {runs("a"), runs("b"), asks("c")});
    EXPECT_EQ(memory.slots[0].attention, "c") << "it takes the place of one that only runs";
    EXPECT_EQ(memory.slots[0].bubble->text, "Can I run this?");
    EXPECT_EQ(memory.slots[1].attention, "b");
    tick(3100, {runs("a"), runs("b"), asks("c")}, "c");
    EXPECT_FALSE(memory.slots[0].bubble) << "the person sees the question in the window";
    config.steps = false;
    tick(3200, {runs("b")});
    EXPECT_FALSE(memory.slots[1].bubble);
}

TEST_F(PetsTick, AnEndIsToldWhereNobodyWatches) {
    tick(2000, {runs("a"), runs("b")});
    ThreadActivity failed{.id = "a", .ended_with_error = true};
    tick(3000, {failed, {.id = "b"}}, "b");
    EXPECT_EQ(says(0), Kind::finished);
    EXPECT_EQ(memory.slots[0].bubble->reply, "No credit");
    EXPECT_EQ(memory.slots[0].mood, PetMood::sorry);
    EXPECT_EQ(memory.slots[1].move, PetMove::hop);
    EXPECT_FALSE(memory.slots[1].bubble);
    // The report made at 3000 lasts 20 000 ms, and 20 ms of slack come on top.
    EXPECT_EQ(next, 23'020);
    tick(23'000, {failed});
    EXPECT_FALSE(memory.slots[0].bubble);
    tick(24'000, {runs("a")});
    tick(25'000, {{.id = "a", .was_stopped = true}});
    EXPECT_FALSE(memory.slots[0].bubble) << "who stopped it needs no report";
    // The stop at 25 000 was the last touch, so 300 001 ms have passed, just over the 300 000
    // after which a pet sleeps.
    tick(325'001, {failed});
    EXPECT_EQ(memory.slots[0].mood, PetMood::asleep);
    poke_pet(memory, config.pets[0], 325'002);
    // The poke stores the line; it takes another tick for the bubble and the hop to appear.
    tick(325'003, {failed});
    EXPECT_EQ(memory.slots[0].bubble->text, "I am up!");
    EXPECT_EQ(memory.slots[0].move, PetMove::hop);
}

}  // namespace
}  // namespace zelk::app
