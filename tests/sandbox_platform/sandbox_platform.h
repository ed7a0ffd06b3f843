#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/remote/runner_words.h"
#include "tests/program.h"

namespace zelk::test {

// The maker's platform on loopback: an account with teams and projects, and hosted sandboxes that really
// unpack archives and run bash. In each of them the repository has the path that it has here: a folder of the
// sandbox's own takes its place.
class SandboxPlatform {
public:
    explicit SandboxPlatform(std::string repository, uint16_t port = 0);
    ~SandboxPlatform();

    std::vector<std::string> environment() const;  // makes a program use it, with a login
    std::string url() const;

    // The repository's folder in the newest sandbox.
    std::string repository() const;
    size_t sandboxes() const;
    void age_sandboxes();  // all have stopped, and are two hours older

    struct Seen {
        std::string what;  // "POST /v2/sandboxes/sessions/S/fs/write", without its query
        size_t body_bytes{};
        std::string token;
        std::chrono::steady_clock::time_point at{};
    };
    std::vector<Seen> seen() const;
    size_t count(std::string_view part) const;  // requests whose `what` holds it
    void forget_seen();
    bool rests() const;  // nothing is done any more, not even for those who are gone

    // Requests that hold the part, in their `what` or their body, are answered so, so many times.
    void refuse(std::string part, int status, int times = 1, std::string body = "{}");
    void cut(std::string part, int times = 1);  // after its first output, or what it sent was taken
    void hold(std::string part);                // until release()
    void release();
    void end_sessions(int status = 410);  // those that are there
    void lose_sandboxes();                // and all that is in them
    void shorten_sessions(int64_t ms);    // of sessions from now on
    void remove_project();

private:
    struct State;
    std::shared_ptr<State> state_;
};

// What its runner is told to run a command of that repository.
tools::remote::RunnerOrder runner_order(const SandboxPlatform& platform, const Program& zelk,
                                        const std::string& repository);
// The runner with this command, in a process of its own.
Command remote_command(const SandboxPlatform& platform, const Program& zelk, tools::remote::RunnerOrder order,
                       std::string command);

}  // namespace zelk::test
