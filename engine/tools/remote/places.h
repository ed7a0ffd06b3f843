#pragma once
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "engine/config/settings.h"
#include "engine/tools/answer.h"
#include "engine/tools/remote/setup/config.h"
#include "engine/tools/remote/setup/platform_requests.h"

namespace zelk::tools::remote {

// What starts a command where it belongs: a line for a shell of this machine.
struct PlacedCommand {
    std::string line;
    std::chrono::milliseconds grace{};  // that it takes to end the command there
};

// Where the commands of this process run: here, or by the person's rules in the maker's hosted sandbox. The
// rules are those that held when the first command asked for them. Any thread.
class Places {
public:
    // Before the person is asked. A text: the rules can't be used, so the command doesn't run anywhere.
    struct Choice {
        PlaceDecision decision;
        std::string provider;  // who runs it there, so that a yes holds for nobody else
    };
    std::variant<Choice, DualText> choose(const config::Settings& settings, const std::string& workspace,
                                          const std::string& command, std::optional<Placement> wished);

    // For a command that was allowed to run in its action's place. The first one of a repository asks the
    // person whether its files may be copied there. A text says why it doesn't run. Cancelled,
    // TerminalHungUp.
    Result<std::variant<PlacedCommand, DualText>> prepare(const policy::CommandAction& action,
                                                          const config::Settings& settings,
                                                          std::optional<uint64_t> timeout_ms,
                                                          const ToolContext& context);

private:
    struct Rules;
    struct Ready;
    class SetUp;
    const Rules& rules();
    Result<std::variant<Ready, DualText>> set_up(const config::Settings& settings, const std::string& root,
                                                 const ToolContext& context);

    std::optional<RemoteTarget> target();

    std::once_flag loaded_;
    std::shared_ptr<const Rules> rules_;

    std::mutex mutex_;
    std::condition_variable changed_;
    bool setting_up_ = false;             // one does, for all that wait
    std::optional<RemoteTarget> target_;  // as the person has agreed
    struct Account {
        std::string token_digest;
        PlatformUser user;
    };
    std::optional<Account> account_;
    // What they said in a turn isn't asked again in it.
    enum class Said { no, nothing };
    struct Mark {
        uint64_t turn{};
        Said said{};
    };
    std::optional<Said> said_in_turn(const ToolContext& context);
    void note(const ToolContext& context, Said said);
    std::map<std::string, Mark, std::less<>> marks_;  // by session
};

}  // namespace zelk::tools::remote
