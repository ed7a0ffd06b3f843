#pragma once
#include <cstdint>
#include <vector>

namespace zelk::extensions::mcp {

// Decides for each request to a server that wants a token whether it goes out now, waits for a newer token,
// goes once more, or fails. One refresh serves all that wait. Events in, what is to be done out; no clock, no
// wire.
class TokenGate {
public:
    struct Action {
        enum class Kind : uint8_t {
            send,     // with the token as it is now, if there is one
            refresh,  // ask for a newer token
            fail,     // a person has to sign in
            fail_for_now,
        } kind{};
        uint64_t request{};
    };
    using Actions = std::vector<Action>;

    Actions send(uint64_t request, bool token_is_old);
    void done(uint64_t request);         // it was let in, or needs no answer any more
    Actions rejected(uint64_t request);  // 401, or 403 with a challenge
    enum class Refresh : uint8_t { ok, refused, failed };
    Actions refreshed(Refresh how);
    Actions signed_in(bool can_refresh);
    Actions signed_out();

private:
    struct Request {
        uint64_t id{};
        uint32_t generation{};  // of the token that it was sent with
        bool parked{}, again{};
    };
    Actions release();
    Actions fail_parked(Action::Kind how);

    std::vector<Request> requests_;
    uint32_t generation_ = 0;
    bool has_token_ = false, can_refresh_ = false, refreshing_ = false;
};

}  // namespace zelk::extensions::mcp
