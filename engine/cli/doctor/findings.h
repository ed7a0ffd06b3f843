#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::cli {

// What a check of `zelk doctor` saw, in a line, and what to do about it.
struct DoctorFinding {
    std::string_view check;  // "session", "git"
    enum class Status { ok, warn, fail } status{};
    std::string detail;
    std::string fix = {};  // as it can be pasted or done; empty: nothing
};
using DoctorFindings = std::vector<DoctorFinding>;

// One file for each area.
DoctorFindings check_mcp_area();
DoctorFindings check_sessions_area();

}  // namespace zelk::cli
