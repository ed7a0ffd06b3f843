#pragma once
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"

// What a session tells those who show it: a pane manager, by its socket, and the terminal itself.
namespace zelk::terminal::korv {

class PaneManager {  // any thread
public:
    PaneManager(std::string socket, std::string pane) : socket_(std::move(socket)), pane_(std::move(pane)) {}

    enum class Work { idle, working, blocked };
    // `why`: what it waits for. The same again isn't sent.
    void report(Work work, std::optional<std::string> why = {});

    // NameTooLong, and errors of the connection. An answer is waited for, a moment, and not read.
    Result<void> name_session(std::string_view session_id);
    Result<void> rename_pane(std::optional<std::string_view> label);
    Result<void> leave();

private:
    Result<void> send(std::string_view method, const std::string& parameters);
    std::string pane_and_source() const;

    const std::string socket_, pane_;
    std::mutex mutex_;
    uint64_t next_{};
    struct Report {
        Work work{};
        std::optional<std::string> why{};
        bool operator==(const Report&) const = default;
    };
    std::optional<Report> last_;
};

// How the terminal can bring a session back in this tab, as an escape sequence that proves who sent it.
class TabCommand {
public:
    explicit TabCommand(Secret token) : token_(std::move(token)) {}

    // What to write to the terminal now; empty: it knows already, or can't be told. Without a session: that
    // there is none.
    std::string resume(std::string_view executable, std::string_view session_id, std::string_view folder,
                       int64_t now_ms);
    std::string clear(int64_t now_ms);

private:
    std::string sealed(std::string_view what, int64_t now_ms) const;

    const Secret token_;
    std::string last_;  // the session that was told
    bool active_{};
};

}  // namespace zelk::terminal::korv
