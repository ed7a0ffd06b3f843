#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/extensions/mcp/auth/credentials.h"

namespace zelk::extensions::mcp {

// One sign-in by browser to an MCP server, from the search for who signs people in to the saved token. The
// work runs on a thread of its own; whoever shows it waits on the descriptor and asks for the state. Nobody
// opens the browser but he.
class SignIn {
public:
    // CallbackPortInUse, CredentialStoreUnreadable: nothing was asked yet.
    static Result<std::unique_ptr<SignIn>> start(const Launch& launch);
    ~SignIn();  // gives up

    struct State {
        enum class Stage : uint8_t { preparing, waiting, signed_in, failed } stage{};
        std::string address;  // to open, from `waiting` on
        std::string why;      // of a failure, for the end of a sentence
        std::string unsaved;  // signed in, but the login couldn't be saved: why
    };
    State state();   // resets the descriptor
    int fd() const;  // readable since the state changed

    // The address that a browser on another machine ended at. Any other text is none.
    void paste(std::string_view address);

private:
    struct Work;
    explicit SignIn(std::unique_ptr<Work> work);
    std::unique_ptr<Work> work_;
};

}  // namespace zelk::extensions::mcp
