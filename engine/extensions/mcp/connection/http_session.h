#pragma once
#include <cstdint>
#include <optional>
#include <vector>

namespace zelk::extensions::mcp {

// What becomes of the requests of a session over HTTP while streams break, are resumed, and the server
// forgets us. Events in, what is to be done out, in order; no clock, no wire.
class HttpSession {
public:
    struct Action {
        enum class Kind : uint8_t {
            initialize,   // begin a new session
            initialized,  // tell the server that it stands
            post,         // send that request
            cancelled,    // tell the server that nobody waits for it
            resume,       // ask for the rest of its answer
            resume_after,
            listen,  // for what the server says unasked
            stop_listening,
            listen_after,
            end_session,
            lost,     // that request gets no answer: the stream broke
            refused,  // or the server doesn't take it
        } kind{};
        uint64_t id{};
        int64_t after_ms{};
    };
    using Actions = std::vector<Action>;
    enum class State : uint8_t { none, initializing, ready, failed, closed };

    Actions begin();
    Actions begun(bool has_id);  // with a name for it, by which the server may later not know us
    Actions begin_failed();
    Actions close();

    Actions post(uint64_t id);
    void position(uint64_t id, std::optional<int64_t> retry_ms, bool has_event_id);  // an event of its answer
    void answered(uint64_t id);
    Actions broke(uint64_t id);
    Actions refused(uint64_t id);
    Actions expired(uint64_t id);
    Actions resume_due(uint64_t id);
    Actions cancel(uint64_t id);

    void listen_refused();
    Actions listen_broke(std::optional<int64_t> retry_ms);
    Actions listen_expired();
    void listen_alive() { listen_tries_ = 0; }
    Actions listen_due();

    State state() const { return state_; }

private:
    struct Request {
        uint64_t id{};
        enum class State : uint8_t { held, posted, waiting, resumed } state{};
        uint32_t era{};  // the session it was posted in; 0: one without a name
        std::optional<int64_t> retry_ms;
        bool resumable{}, sent_again{};
        unsigned resumes{};
    };
    Request* find(uint64_t id);
    Request* live(uint64_t id);
    Actions finish(uint64_t id, Action::Kind how);
    void stop_listening(Actions& actions);
    void end_all(Actions& actions, Action::Kind how);

    State state_{};
    uint32_t era_ = 0, last_era_ = 0;
    enum class Listening : uint8_t { off, open, waiting, refused } listening_{};
    unsigned listen_tries_ = 0;
    std::vector<Request> requests_;
};

}  // namespace zelk::extensions::mcp
