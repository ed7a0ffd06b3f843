#pragma once
#include <string>

#include "engine/providers/account/usage.h"

// A usage report, as `zelk usage` prints it.
namespace zelk::cli {

std::string usage_text(const providers::UsageSnapshot& usage, providers::UsagePeriod period);
std::string usage_json(const providers::UsageSnapshot& usage, providers::UsagePeriod period);

}  // namespace zelk::cli
