#pragma once
#include <memory>

#include "engine/config/active_settings.h"
#include "engine/providers/provider.h"
#include "engine/sessions/open_session.h"

namespace zelk::agent {

// Who reads for ten minutes before he answers, or lets a command run so long, still finds the provider's
// memory of the conversation: this sends the last request again, for one token of answer. Each agent has one;
// a thread for all of them sleeps until the first is due. Any thread.
class CacheWarmer {
public:
    CacheWarmer();
    ~CacheWarmer();  // what is under way ends at once
    CacheWarmer(const CacheWarmer&) = delete;
    CacheWarmer& operator=(const CacheWarmer&) = delete;

    struct Answered {
        std::shared_ptr<providers::Provider> provider;
        providers::ModelRequest request;  // its body as it went out, and what its headers need
        providers::ResolvedCredential credential;
        std::shared_ptr<const config::ActiveSettings> settings;
        std::weak_ptr<sessions::OpenSession> store;  // counts what it costs, whether or not a request follows
        int64_t asked_at_ms{};                       // by now_ms()
    };
    static int64_t now_ms();  // goes on while the machine sleeps, and nobody sets it back
    void keep(Answered answered);
    void rest();  // a real request goes out, or the conversation has become another one

    UsageRecord take_usage();  // what it cost since somebody asked

private:
    struct State;
    friend struct WarmingThread;
    std::shared_ptr<State> state_;
};

}  // namespace zelk::agent
