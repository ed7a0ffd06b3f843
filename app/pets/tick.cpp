/*
 * Decides, from the news about the threads and the time, what each pet attends to, how it feels
 * and what its bubble shows. A tick first reports threads that have just ended, then shares the
 * active ones out among the slots, then renews mood and bubble of each slot. It returns the time
 * at which it wants to be called again. The memory carries everything from one tick to the next;
 * pokes and brief lines are stored there too and show up with the following tick.
 */
#include "app/pets/tick.h"

#include <algorithm>

#include "app/pets/speech.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

constexpr int64_t kReportMs = 20'000, kSeenReportMs = 4'000, kCaptionMs = 2'600, kNoticeMs = 10'400,
                  kSleepsAfterMs = 300'000, kLongestWaitMs = 60'000, kSlackMs = 20;

// The pointer leads into `news.threads` and is good as long as the news is. An empty id, as a free
// slot has, finds nothing.
const ThreadActivity* find(const PetsNews& news, const std::string& thread) {
    const auto found = std::ranges::find(news.threads, thread, &ThreadActivity::id);
    return thread.empty() || found == news.threads.end() ? nullptr : &*found;
}
bool is_active(const ThreadActivity& thread) { return thread.busy || thread.pending.has_value(); }

std::string name_of(const PetsNews& news, const std::string& thread) {
    constexpr size_t kLongest = 200;  // more than a line of the bubble shows
    std::string title = one_line_text(news.title(thread), kLongest);
    return title.empty() ? translate("Task") : title;
}

// Errors of servers come as JSON, whose "message" is for people.
std::string error_words(const std::string& text) {
    size_t at = text.find("\"message\"");
    if (at == text.npos) return text;
    // 9 is the length of "message" with its quotes. If what follows is not a text in quotes, the
    // error is shown as it came.
    at = text.find_first_not_of(" :", at + 9);
    if (at == text.npos || text[at] != '"') return text;
    // Without a closing quote, everything up to the end is taken.
    std::string words = text.substr(at + 1, text.find('"', at + 1) - at - 1);
    // The text ends at the first quote, even an escaped one, which leaves a backslash behind: Bad
    // \"x\" becomes Bad.
    words.erase(words.find_last_not_of("\\ ") + 1);
    return words.empty() ? text : words;
}

void report(PetsMemory& memory, const PetsConfig& config, const PetsNews& news, const ThreadActivity& ended) {
    auto slot = std::ranges::find(memory.slots, ended.id, &PetSlot::attention);
    // A thread that no pet attended to is reported by the first one. This needs at least one slot,
    // which tick_pets sees to.
    if (slot == memory.slots.end()) slot = memory.slots.begin();
    const bool ok = !ended.ended_with_error;
    // Set before the early returns, so the time until sleep runs from the end of the work however
    // it ended.
    slot->touched_ms = news.now_ms;
    if (ended.was_stopped) return;
    // Whoever watches the thread sees the end there, so a movement is enough, unless its id is in
    // `begun_here`.
    if (ended.id == news.watched && !memory.begun_here.contains(ended.id)) {
        slot->move = ok ? PetMove::hop : PetMove::squash;
        return;
    }
    const PetRecord* pet = config.find(slot->pet);
    if (!pet) return;
    const std::string reply = news.summary(ended.id);
    slot->reply_to = ended.id;
    slot->finished = {
        BubbleContent{.kind = BubbleContent::Kind::finished,
                      .text = pet_line(*pet, ok ? PetEvent::done : PetEvent::failed, ++memory.counter),
                      .thread = ended.id,
                      .subject = name_of(news, ended.id),
                      .reply = ok ? reply : error_words(reply),
                      .ok = ok},
        news.now_ms + kReportMs};
}

// Who waits for an answer comes first, then who began last.
void share_out(PetsMemory& memory, const PetsNews& news) {
    // A slot keeps its thread while that is active, so pets don't trade threads from tick to tick.
    // One that is idle or gone from the news frees the slot.
    for (PetSlot& slot : memory.slots)
        if (const ThreadActivity* thread = find(news, slot.attention); !thread || !is_active(*thread))
            slot.attention.clear();
    std::vector<const ThreadActivity*> waiting;
    for (const ThreadActivity& thread : news.threads)
        if (is_active(thread) &&
            std::ranges::find(memory.slots, thread.id, &PetSlot::attention) == memory.slots.end())
            waiting.push_back(&thread);
    // Questions go first, then the shortest running time. Equal ones keep the order of the news.
    std::ranges::stable_sort(waiting, [](const ThreadActivity* a, const ThreadActivity* b) {
        return a->pending.has_value() != b->pending.has_value() ? a->pending.has_value()
                                                                : a->elapsed_ms < b->elapsed_ms;
    });
    for (const ThreadActivity* thread : waiting) {
        auto slot = std::ranges::find(memory.slots, std::string(), &PetSlot::attention);
        // No slot is free: a question may take one whose thread runs without asking, while a
        // thread that merely runs goes without. The thread pushed out was not in `waiting`, so it
        // can get a slot at the next tick at the earliest.
        if (slot == memory.slots.end() && thread->pending)
            slot = std::ranges::find_if(memory.slots, [&](const PetSlot& other) {
                const ThreadActivity* its = find(news, other.attention);
                return its && its->busy && !its->pending;
            });
        if (slot != memory.slots.end()) slot->attention = thread->id;
    }
}

// The first match wins: work and questions hide how the last turn ended, and an open panel keeps
// the pet from falling asleep.
PetMood mood_of(const PetSlot& slot, const ThreadActivity* thread, int64_t now_ms) {
    if (slot.getting_ready) return PetMood::working;
    if (thread && thread->pending) return PetMood::waiting;
    if (thread && thread->busy) return PetMood::working;
    if (slot.finished) return slot.finished->content.ok ? PetMood::proud : PetMood::sorry;
    return !slot.panel && now_ms - slot.touched_ms >= kSleepsAfterMs ? PetMood::asleep : PetMood::idle;
}

std::optional<BubbleContent> bubble_of(const PetSlot& slot, const PetRecord& pet, const PetsConfig& config,
                                       const PetsNews& news, const ThreadActivity* thread) {
    using Kind = BubbleContent::Kind;
    if (slot.panel) return slot.panel;
    // The question of a watched thread is left to the window. The code then goes on to what is
    // left to show, and the status below is barred for it as well.
    if (thread && thread->pending && thread->id != news.watched)
        return BubbleContent{
            .kind = Kind::ask,
            .text =
                pet_line(pet, thread->pending->is_question ? PetEvent::question : PetEvent::permission, 0),
            .thread = thread->id,
            .subject = name_of(news, thread->id),
            .request = *thread->pending};
    // A report hides a brief line, whose time runs on meanwhile.
    if (slot.finished) return slot.finished->content;
    if (slot.said) return slot.said->content;
    if (slot.getting_ready) return BubbleContent{.kind = Kind::line, .text = translate("Getting ready")};
    if (thread && thread->busy && !thread->pending && config.steps)
        return BubbleContent{.kind = Kind::line, .text = thread->status};
    return {};
}

void renew(PetSlot& slot, const PetsConfig& config, const PetsNews& news) {
    const ThreadActivity* thread = find(news, slot.attention);
    // An attended thread counts as a touch at each tick, so sleep is measured from the last of
    // them. It also ends the getting ready.
    if (thread) {
        slot.touched_ms = news.now_ms;
        slot.getting_ready = false;
    }
    // A report that ended at 3000 lasts until 23 000. If its thread is watched, it goes after 3000
    // + 4000, thus from 7001 on.
    if (slot.finished && (news.now_ms >= slot.finished->until_ms ||
                          (slot.finished->content.thread == news.watched &&
                           news.now_ms > slot.finished->until_ms - kReportMs + kSeenReportMs)))
        slot.finished.reset();
    if (slot.said && news.now_ms >= slot.said->until_ms) slot.said.reset();
    // Worked out after the expired report is gone, or the pet would stay proud or sorry for
    // another tick.
    const PetMood mood = mood_of(slot, thread, news.now_ms);
    // Compares with the mood of the last tick, so it has to come before that is overwritten. The
    // pet hops when it begins to wait and when it wakes.
    if (mood != slot.mood && (mood == PetMood::waiting || slot.mood == PetMood::asleep))
        slot.move = PetMove::hop;
    slot.mood = mood;
    const PetRecord* pet = config.find(slot.pet);
    slot.bubble = pet ? bubble_of(slot, *pet, config, news, thread) : std::nullopt;
}

}  // namespace

// The pointer leads into `slots` and is lost when the vector moves its elements.
PetSlot* PetsMemory::find(std::string_view pet) {
    const auto slot = std::ranges::find(slots, pet, &PetSlot::pet);
    return slot == slots.end() ? nullptr : &*slot;
}

int64_t tick_pets(PetsMemory& memory, const PetsConfig& config, const PetsNews& news) {
    if (memory.slots.empty()) return INT64_MAX;
    // An end is a thread that was busy at the last tick and is in the news but no longer busy.
    // This must run before share_out, which clears the attention by which the right pet is found.
    for (const ThreadActivity& thread : news.threads)
        if (const auto before = memory.busy.find(thread.id);
            before != memory.busy.end() && before->second && !thread.busy)
            report(memory, config, news, thread);
    // Starting afresh forgets threads that have left the news; they end without a report.
    memory.busy.clear();
    for (const ThreadActivity& thread : news.threads) memory.busy[thread.id] = thread.busy;
    share_out(memory, news);

    int64_t next = news.now_ms + kLongestWaitMs;
    // Moments already past are ignored. Otherwise a sleeping pet, whose time to fall asleep is
    // behind it, would ask for the next tick at once.
    const auto consider = [&](int64_t at) {
        if (at > news.now_ms) next = std::min(next, at);
    };
    for (PetSlot& slot : memory.slots) {
        renew(slot, config, news);
        if (slot.finished) {
            consider(slot.finished->until_ms);
            if (slot.finished->content.thread == news.watched)
                consider(slot.finished->until_ms - kReportMs + kSeenReportMs + 1);
        }
        if (slot.said) consider(slot.said->until_ms);
        consider(slot.touched_ms + kSleepsAfterMs);
    }
    // The slack puts the next tick a little behind the moment it is meant for, so that what
    // expires then is found expired.
    return next + kSlackMs;
}

void say_briefly(PetSlot& slot, BubbleContent content, int64_t now_ms) {
    // Read before `content` is moved away below. A new line replaces one that is still showing.
    const bool long_one = content.kind == BubbleContent::Kind::notice;
    slot.said = {std::move(content), now_ms + (long_one ? kNoticeMs : kCaptionMs)};
}

void poke_pet(PetsMemory& memory, const PetRecord& pet, int64_t now_ms) {
    PetSlot* slot = memory.find(pet.id);
    if (!slot) return;
    ++memory.counter;
    // Has to be worked out before the touch is renewed, or the pet would never seem to have slept.
    const bool slept = now_ms - slot->touched_ms >= kSleepsAfterMs;
    slot->touched_ms = now_ms;
    // A pet with a panel, a report or a thread says nothing to a poke, but the poke still counts
    // as a touch and moves the counter on.
    if (slot->panel || slot->finished || !slot->attention.empty()) return;
    say_briefly(*slot,
                {.kind = BubbleContent::Kind::caption,
                 .text = pet_line(pet, slept ? PetEvent::wake : PetEvent::poke, memory.counter)},
                now_ms);
}

}  // namespace zelk::app
