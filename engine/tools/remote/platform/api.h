#pragma once
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/net/http_client.h"
#include "engine/conversation/choices.h"

namespace zelk::tools::remote {

using conversation::Texts;

// Why a step of a run in the sandbox didn't work out, for the one line that tells it.
struct Refusal {
    std::string step, message;
    int status = 0;  // of the answer; 0: it never came to one
    bool gone() const { return status == 404 || status == 410; }
    bool of_login() const { return status == 401 || status == 403; }
};
template <typename T = void>
using Step = std::expected<T, Refusal>;

std::unexpected<Refusal> refuse(std::string_view step, std::string message, int status = 0);
std::unexpected<Refusal> refuse(std::string_view step, const Error& error);

// The value, or the way out with what went wrong at that step.
#define STEP(step, ...)                                               \
    __extension__({                                                   \
        auto&& step_result_ = (__VA_ARGS__);                          \
        if (!step_result_) return refuse(step, step_result_.error()); \
        *std::move(step_result_);                                     \
    })

// The maker's platform. A test may have one of its own on this machine, which never sees a person's token.
struct PlatformAddress {
    std::string url;
    bool test = false;
};
PlatformAddress platform_address();
Secret token_for(const PlatformAddress& address, const Secret& token);

struct NetworkRule {
    std::string mode = "deny-all";  // allow-all, or custom with the domains that may be reached
    Texts domains;
};

struct Session {
    std::string id;
    int64_t expires_at_ms = 0;
    uint32_t vcpus = 0;
};

struct Answer {
    int status = 0;
    std::string body;
    bool ok() const { return status >= 200 && status < 300; }
};

// Speaks with the hosted sandboxes of one project. Any thread.
class SandboxApi {
public:
    SandboxApi(PlatformAddress address, const Secret& token, std::string team, std::string project,
               Cancel stop);

    Step<Session> create(const std::string& name, std::optional<uint32_t> vcpus,
                         const std::optional<NetworkRule>& isolated = {});
    Step<Session> resume(const std::string& name);
    Step<uint32_t> resize(const std::string& name, uint32_t vcpus);  // what it has now
    Step<> remove(const std::string& name);                          // whether we are to stop or not

    struct Listed {
        std::string name, status;  // status: none, nobody knows
        int64_t created_at_ms = 0;
    };
    struct Page {
        std::vector<Listed> sandboxes;
        std::string next;  // empty: the last one
    };
    Step<Page> list(std::string_view name_prefix, std::string_view cursor);

    // Below a session: "cmd", "fs/write"… `query` is empty or ends with "&".
    Step<std::string> session_path(std::string_view step, std::string_view session, std::string_view below,
                                   std::string_view query = {}) const;
    Step<std::string> command_path(std::string_view step, std::string_view session, std::string_view command,
                                   std::string_view below, std::string_view query = {}) const;

    Step<Answer> ask(std::string_view step, std::string_view method, std::string path,
                     std::string_view body = {});
    // For what has limits of its own, or an answer that is read as it comes.
    http::Request request(std::string_view method, const std::string& path) const;
    std::expected<http::Response, http::Failure> send(std::string_view step, const http::Request& request,
                                                      const Cancel& stop,
                                                      const http::BodySink* sink = nullptr);

    // An answer that isn't a success, in its own words.
    Refusal refusal(std::string_view step, const Answer& answer) const;
    const Cancel& stop() const { return stop_; }

private:
    // Without a session it has no id.
    Step<Session> read_sandbox(std::string_view step, const Answer& answer) const;
    Step<Session> read_session(std::string_view step, const Answer& answer) const;
    Step<std::string> sandbox_path(std::string_view step, std::string_view name,
                                   std::string_view query) const;

    const PlatformAddress address_;
    const Secret token_;
    const std::string team_, project_;  // as they stand in an address
    const std::string project_id_;
    const Cancel stop_;
    http::Client client_;
};

inline constexpr size_t kMostAnswer = 256 << 10;

}  // namespace zelk::tools::remote
