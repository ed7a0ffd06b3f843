#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace zelk {

// From here on, a crash of this process leaves a record before the process ends as it would without it: after
// an exception that nobody caught, and after the signal of a fault. It stands in the folder `crashes` of the
// state folder, from where the window offers it to its user. `first` runs before all else: what is said then
// must be readable. It may do no more than a signal handler.
void record_crashes(void (*first)() = nullptr);

struct CrashCause {
    std::string_view error;  // as errors are named: "OutOfMemory"
    std::string message;
    std::string places;  // where in the program, as lines of a report
};

// A terminal session leaves diagnostics/last-crash.jsonl instead, and its person reads how to go on. After an
// exception `report` may find out more for that file: on a thread of its own, which nobody waits for longer
// than two seconds, and while any lock may be held for good. Empty: nothing.
void record_session_crashes(std::function<std::string(const CrashCause&)> report);
void set_session_to_resume(std::string_view id);  // what `zelk --resume` takes; empty: there is nothing
void end_session_crashes();                       // `report` isn't called any more

// The first lines of any such report.
std::string crash_report_head(const CrashCause& cause);

}  // namespace zelk
