#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What goes between those who run MCP servers and those who use them: plain values, also for another process.
namespace zelk::extensions::mcp {

struct ListedTool {
    std::string name, text;  // the second: all that the server says of it, as JSON
};
struct ToolList {
    std::vector<ListedTool> tools;
    std::string instructions;  // how the server wants to be used
    enum Left : uint8_t {
        no_name_or_schema,
        escaped_name,
        field_twice,
        name_twice,
        bad_header,
        too_large,
        other
    };
    std::array<uint32_t, 7> left_out{};  // tools that can't be offered, by reason
};

struct CallOutcome {
    enum class Kind : uint8_t { result, error, failure } kind = Kind::failure;
    // A result's, as JSON:
    std::string content, structured;  // the second may be absent
    bool is_error{};
    // An error's, as JSON but for the code:
    int64_t code{};
    std::string message, data;
    // A failure's:
    enum class Why : uint8_t {
        server_gone,
        connection_failed,
        cancelled,
        input_loop,
        input_unavailable,
        malformed_answer,
        needs_sign_in,
        sign_in_unreachable,
        unknown_server,
        server_full,
    } why{};
    std::string detail;  // in place of that reason's own words
    bool may_have_run{}, timed_out{}, too_large{}, restarted{};
};

struct CallProgress {
    double progress{};
    std::optional<double> total;
    std::string message;  // printable
};

// What a server wants to know from the person while it works.
struct Question {
    uint64_t number{};  // one for each in a process
    uint32_t call{};    // 0: it doesn't say for which
    enum class Kind : uint8_t {
        form,
        link,   // to open in a browser
        again,  // zelk's own: the links were opened, and the call that needs them can be made again
    } kind{};
    std::string params;   // as the server sent them, JSON; checked
    std::string link_id;  // as JSON
    std::string version;  // of the protocol that it speaks
};

enum class ServerPhase : uint8_t { idle, connecting, ready, retrying, failed };

enum class LoginProblem : uint8_t { none, login_refused, renewal_refused, more_access_needed };

// How a server is, for lists and for words about why it can't be used.
struct ServerStatus {
    ServerPhase phase{};
    std::string version;       // of the protocol
    std::string last_failure;  // a label: see failure_words.h
    std::string stray_line;    // what it wrote in place of a message
    std::string stderr_tail;
    std::optional<int> exit_code, exit_signal;
    std::string list_failure;  // why there is no list of its tools
    std::string sign_in;       // what its sign-in lacks, in words
    std::string unsaved{};     // why the login that it has now is lost with this process
    LoginProblem login_problem{};
    bool needs_sign_in{}, signed_in{}, has_been_ready{};
    std::shared_ptr<const ToolList> tools;  // null: not known

    // Nothing of it can be used before somebody signs in. One that wants more access does all else.
    bool is_locked() const { return needs_sign_in && login_problem != LoginProblem::more_access_needed; }
    bool operator==(const ServerStatus&) const = default;
};

}  // namespace zelk::extensions::mcp
