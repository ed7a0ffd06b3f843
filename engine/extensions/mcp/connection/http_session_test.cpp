/*
 * Feeds HttpSession its events in a fixed order and compares the actions it hands back, written
 * out as one line of words. Every test takes a session of its own through begin and begun, since
 * what later events yield depends on the state those leave. Covered are requests that outlive
 * their session, the limit on resuming, and the growing waits between listens.
 */
#include "engine/extensions/mcp/connection/http_session.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk::extensions::mcp {
namespace {

std::string told(const HttpSession::Actions& actions) {
    // The kind's value is the index, so these words must stand in the order of Action::Kind.
    static constexpr const char* kWords[] = {"initialize",   "initialized",  "post",   "cancelled",
                                             "resume",       "resume_after", "listen", "stop_listening",
                                             "listen_after", "end_session",  "lost",   "refused"};
    std::string all;
    for (const auto& action : actions) {
        all += all.empty() ? "" : " ";
        all += kWords[static_cast<int>(action.kind)];
        // Zeros are left out: request 2 after 30 ms reads resume_after2@30.
        if (action.id) all += std::to_string(action.id);
        if (action.after_ms) all += "@" + std::to_string(action.after_ms);
    }
    return all;
}

TEST(McpHttpSession, ARequestOutlivesItsSessionOnce) {
    HttpSession session;
    EXPECT_EQ(told(session.begin()), "initialize");
    EXPECT_EQ(told(session.post(5)), "");
    EXPECT_EQ(told(session.begun(true)), "initialized listen post5");
    EXPECT_EQ(told(session.post(6)), "post6");
    EXPECT_EQ(told(session.expired(5)), "initialize");
    EXPECT_EQ(told(session.expired(6)), "") << "the new one is on its way";
    EXPECT_EQ(told(session.begun(true)), "stop_listening initialized listen post5 post6");
    // Request 5 was already sent again once, so a second expiry refuses it.
    EXPECT_EQ(told(session.expired(5)), "refused5");
    EXPECT_EQ(told(session.close()), "end_session lost6 stop_listening");
    EXPECT_EQ(told(session.post(7)), "refused7");
}

TEST(McpHttpSession, ResumesWhatCanBeResumedTwice) {
    HttpSession session;
    session.begin();
    session.begun(false);
    session.post(1);
    EXPECT_EQ(told(session.broke(1)), "lost1") << "without an event's id nobody knows from where";
    session.post(2);
    session.position(2, 30, true);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(told(session.broke(2)), "resume_after2@30");
        EXPECT_EQ(told(session.resume_due(2)), "resume2");
    }
    EXPECT_EQ(told(session.broke(2)), "lost2");
    session.post(3);
    EXPECT_EQ(told(session.expired(3)), "refused3") << "the server never gave the session a name";
    session.post(4);
    EXPECT_EQ(told(session.cancel(4)), "cancelled4");
}

TEST(McpHttpSession, ListensLessAndLessOften) {
    HttpSession session;
    session.begin();
    session.begun(true);
    // The wait doubles from 1000 up to 30000. Nothing calls listen_alive in between, so after
    // eight breaks the ninth yields nothing.
    for (int wait : {1000, 2000, 4000, 8000, 16000, 30000, 30000, 30000}) {
        EXPECT_EQ(told(session.listen_broke({})), "listen_after@" + std::to_string(wait));
        EXPECT_EQ(told(session.listen_due()), "listen");
    }
    EXPECT_EQ(told(session.listen_broke({})), "");
}

}  // namespace
}  // namespace zelk::extensions::mcp
