#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/sync/deadline.h"

namespace zelk::conversation {

// Whom a key is for. Cards and lists come and go by themselves, and a held key comes again and again: none
// may do what wasn't on the screen when somebody pressed it.
//
// A key is the character that it types, else its name: "1", "enter", "up". The caller keeps those that wait.
// Who is told which keys are held down drops those, and tells held(): not each repeat is marked as one.
class KeyGate {
public:
    enum class Target : uint8_t {
        composer,  // also where a text stood beside the card, until somebody turns to that
        list,      // or a field that has the keys
        card,
        new_card  // nobody writes beside it, but it doesn't listen yet
    };
    enum class Use : uint8_t {
        take,   // by its target
        write,  // it is text for the composer
        drop,
        wait
    };
    Use use(std::string_view key, Target target, int64_t now_ms);

    // What becomes of the keys that wait; asked after each further key, and when due. To be taken is the last
    // one alone, by a card or list that is still there.
    Use waited(int64_t now_ms);
    Deadline due() const;

    // The target has taken the key; what stands there now is something else, or asks for something else.
    void closed(Target target, std::string_view by, int64_t now_ms);

    // The key came again because it is held down, and was dropped.
    void held(std::string_view key, int64_t now_ms);

private:
    Use again(Target target, int64_t now_ms);
    Use keep(bool for_target, int64_t until_ms);

    std::string key_;  // that closed something, or came too early
    bool by_list_ = false, repeated_ = false;
    int64_t closed_ms_ = 0, last_ms_ = 0;  // when it did, and when it last came
    bool waits_ = false, for_target_ = false;
    int64_t until_ms_ = 0;
    Use decided_ = Use::drop;
};

}  // namespace zelk::conversation
