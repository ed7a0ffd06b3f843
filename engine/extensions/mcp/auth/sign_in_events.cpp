/*
 * Keeps the latest sign-in outcomes in one ring for the whole process, stamps each with the wall
 * clock as it is added, and hands them out with the ring's count.
 */
#include "engine/extensions/mcp/auth/sign_in_events.h"

#include <utility>

#include "base/sync/deadline.h"
#include "base/sync/ring.h"

namespace zelk::extensions::mcp {

static Ring<SignInEvent>& noted_sign_ins() {
    // Never deleted, so no destructor ends it at exit.
    static auto& events = *new Ring<SignInEvent>(kSignInEvents);  // threads may outlive main()
    return events;
}

void note_sign_in(std::string server, std::string_view kind, std::string_view reason) {
    noted_sign_ins().add({std::move(server), kind, reason, wall_ms()});
}

SignInEvents sign_in_events() {
    auto kept = noted_sign_ins().read();
    return {std::move(kept.entries), kept.count};
}

}  // namespace zelk::extensions::mcp
