#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/pets/activity.h"
#include "app/pets/pets.h"

// Which thread each pet follows, how it feels about that and what it says: worked out anew whenever something
// may have changed.
namespace zelk::app {

struct BubbleContent {
    enum class Kind : uint8_t { line, caption, notice, ask, finished, compose, menu } kind{};
    std::string text{};     // a line; the title of `ask` and `finished`
    std::string thread{};   // of these two
    std::string subject{};  // the thread's name
    std::string reply{};    // how it ended
    bool ok = true;
    AskRequest request{};
    bool operator==(const BubbleContent&) const = default;
    bool takes_keys() const { return kind == Kind::compose || kind == Kind::menu; }
};

enum class PetMood : uint8_t { idle, working, waiting, proud, sorry, asleep };
enum class PetMove : uint8_t { none, hop, squash };

// One pet on the desktop. Times are monotonic milliseconds.
struct PetSlot {
    std::string pet;        // its id
    std::string attention;  // the thread that it follows; empty: none
    std::string reply_to;   // where an answer typed here goes; empty: a new task
    struct Timed {
        BubbleContent content;
        int64_t until_ms = 0;
    };
    std::optional<Timed> finished, said;  // a report; a line for a moment
    std::optional<BubbleContent> panel;   // what the person opened
    int64_t touched_ms = 0;               // when something last happened to it
    bool getting_ready = false;           // a message is on its way to the agent

    PetMood mood{};
    PetMove move{};                         // begins now; who shows it takes it away
    std::optional<BubbleContent> bubble{};  // what it says; none: nothing
};

struct PetsMemory {
    std::vector<PetSlot> slots;        // as they came to the desktop
    std::map<std::string, bool> busy;  // threads that ran when we last looked
    std::set<std::string> begun_here;  // by a message typed to a pet
    uint64_t counter = 0;              // of what was said
    PetSlot* find(std::string_view pet);
};

// What the threads are at.
struct PetsNews {
    std::vector<ThreadActivity> threads;
    std::string watched;                                            // the person looks at it; empty: none
    std::function<std::string(const std::string& thread)> title;    // empty: none yet
    std::function<std::string(const std::string& thread)> summary;  // of its last answer
    int64_t now_ms = 0;
};

// Answers when to look again, though nothing else happens.
int64_t tick_pets(PetsMemory& memory, const PetsConfig& config, const PetsNews& news);

void say_briefly(PetSlot& slot, BubbleContent content, int64_t now_ms);
// It was stroked.
void poke_pet(PetsMemory& memory, const PetRecord& pet, int64_t now_ms);

}  // namespace zelk::app
