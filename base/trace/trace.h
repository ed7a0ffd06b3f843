#pragma once
#include <fmt/core.h>

#include <atomic>
#include <string>
#include <string_view>

namespace zelk {

namespace trace_detail {
extern std::atomic<bool> on;
bool wanted(std::string_view scope);
void write(std::string_view scope, std::string_view line);
}  // namespace trace_detail

// Whether a line of that scope would be written now: for values that are dear to gather.
inline bool trace_on(std::string_view scope) {
    return trace_detail::on.load(std::memory_order_relaxed) && trace_detail::wanted(scope);
}

// One line for whoever looks for a fault: `trace("http", "{} in {} ms", status, elapsed)`. Costs one test of
// a byte while the trace is off. Never a secret, never the arguments of a tool.
template <typename... Args>
void trace(std::string_view scope, fmt::format_string<Args...> format, Args&&... args) {
    if (trace_on(scope)) [[unlikely]]
        trace_detail::write(scope, fmt::vformat(format, fmt::make_format_args(args...)));
}

// Reads the environment's wishes; called once, early in main. ZELK_TRACE=1 writes to logs/trace.log in the
// state folder, ZELK_TRACE_LOG to a file of its own, ZELK_TRACE_STDERR=1 to standard error (too);
// ZELK_TRACE_SCOPES names the scopes that count, with commas between them.
void start_trace();
void stop_trace();

}  // namespace zelk
