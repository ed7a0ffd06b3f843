#pragma once
#include <string>
#include <string_view>

namespace zelk::test {

// What the services tell of an account: credits, usage reports, a budget, plans. Empty for other addresses.
// An account that was busy; what a report says depends on its days alone.
std::string account_document(std::string_view target);

}  // namespace zelk::test
