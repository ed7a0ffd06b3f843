#pragma once
#include <string>
#include <string_view>

namespace zelk::tui {

struct Face;

void run_trace(Face& face, std::string_view argument);     // saves a report on the session
std::string trace_news(Face& face);                        // for the last row, while it does
void run_stats(Face& face, std::string_view argument);     // what was painted
void run_feedback(Face& face, std::string_view argument);  // opens the page for it

// From here on a crash leaves such a report, too, as far as it can still be gathered.
void report_crashes(Face& face);

}  // namespace zelk::tui
