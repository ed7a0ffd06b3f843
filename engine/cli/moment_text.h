#pragma once
#include <cstdint>
#include <string>

// Moments of the wall clock in the person's own zone. "unknown" before 1970 and after 9999.
namespace zelk::cli {

std::string clock_text(int64_t at_ms);   // "09:05 CET"
std::string day_text(int64_t at_ms);     // "Jan 7, 2027"
std::string moment_text(int64_t at_ms);  // "Jan 7, 2027 09:05 CET"

}  // namespace zelk::cli
