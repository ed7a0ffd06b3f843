#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// Commands run below a process of their own, which is this program in another form. It adopts whatever the
// command leaves behind and ends all of it when it has to, also when we die:
//
//     zelk __zelk_foreground_session__ LIMIT PROGRAM ARGUMENTS…
//
// LIMIT is "none", or the wall clock's milliseconds at which the command is over, then perhaps ":GRACE" in
// milliseconds and ":graceful". On standard error it says kReady, reads the order from standard input and
// runs the program, which gets the order's script as its standard input. Then both streams are the program's.
// SIGTERM asks the command to end, SIGUSR1 and the end of standard input end it at once (a "gentle" limit
// lets the latter only ask). It ends as the command did; with kNotRun, and kFailureMark + token + ":NAME\n"
// as the first words of standard error, when the command could not run.
//
// In the other kind of order standard output is a terminal, which the program gets for its three streams; it
// finds the script as the file kScriptFile. Standard error stays the session's own.
namespace zelk::tools::shell {

inline constexpr std::string_view kSessionForm = "__zelk_foreground_session__";
inline constexpr char kReady = 30;
inline constexpr int kNotRun = 125;
inline constexpr std::string_view kFailureMark{"\0ZELK_FOREGROUND_EXEC_FAILED:", 29};
inline constexpr int kStandardGrace = 700;

// The order: a token of 32 hexadecimal digits, a 6, the script's length in eight bytes (the
// least first), the script.
inline constexpr size_t kTokenSize = 32, kOrderSize = 41;
inline constexpr char kOrderKind = 6, kTerminalOrder = 7;
inline constexpr int kScriptFile = 8;

inline std::string make_order(std::string_view token, std::string_view script, char kind) {
    std::string order(token);
    order += kind;
    for (int i = 0; i < 8; ++i) order += static_cast<char>(uint64_t{script.size()} >> (8 * i) & 0xff);
    return order.append(script);
}
inline uint64_t script_size(std::string_view order) {
    uint64_t size = 0;
    for (size_t i = kOrderSize; i-- > kTokenSize + 1;) size = size << 8 | static_cast<uint8_t>(order[i]);
    return size;
}

}  // namespace zelk::tools::shell
