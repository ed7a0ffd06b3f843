#pragma once
#include <cstdint>
#include <string>

#include "engine/providers/account/usage.h"

// Money, counts and times of a usage report as people read them, for every face alike.
namespace zelk::providers {

std::string grouped(uint64_t number);             // "1,234,567"
std::string cents_text(int64_t cents);            // "$1,234.05"
std::string dollars_text(double dollars);         // the same; "$0.0123" below one
std::string short_count(uint64_t count);          // "45.7K"
std::string short_tokens(uint64_t count);         // "46K", "1.2K"
std::string reset_text(int64_t ms);               // "in 3h 5m", "now"
std::string hours_and_minutes(uint64_t seconds);  // "3h 5m"
std::string share_text(double percent);           // "<0.1%"

std::string_view source_name(UsageSnapshot::Source source);  // "Sorvane", "ChatGPT", "Grok"
std::string_view period_word(UsagePeriod period);            // "today", "7d", "month"
std::string failure_text(UsageSnapshot::Failure failure, UsageSnapshot::Source source);

}  // namespace zelk::providers
