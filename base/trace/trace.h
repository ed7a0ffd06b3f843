#pragma once
#include <fmt/core.h>

#include <atomic>
#include <string>
#include <string_view>

namespace zelk {

namespace trace_detail {
extern std::atomic<bool> on;
void write(std::string_view scope, std::string_view line);
}  // namespace trace_detail

// One line for whoever looks for a fault: `trace("http", "{} in {} ms", status, elapsed)`. Costs one test of
// a byte while the trace is off. Never a secret, never the arguments of a tool.
template <typename... Args>
void trace(std::string_view scope, fmt::format_string<Args...> format, Args&&... args) {
    if (trace_detail::on.load(std::memory_order_relaxed)) [[unlikely]]
        trace_detail::write(scope, fmt::vformat(format, fmt::make_format_args(args...)));
}

// Reads the environment's wishes; called once, early in main.
void start_trace();

}  // namespace zelk
