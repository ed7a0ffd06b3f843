#pragma once
#include <cstdint>
#include <string>

#include "engine/providers/provider.h"

namespace zelk::providers {

// Who tells what was used.
enum class UsageService { gateway, platform, chatgpt, grok };

struct UsageAnswer {
    int status{};
    std::string body;
};
// One document, with the headers by which the service knows whose it is; `path` follows its address. After a
// refusal it is asked for once more where another process has renewed the token. BadResponse for what no
// service says, Unavailable, Cancelled.
Result<UsageAnswer> request_usage(UsageService service, std::string_view path,
                                  const ResolvedCredential& credential, const config::Settings& settings,
                                  const Cancel& cancel);

bool is_bad_answer(const Error& error);  // of an exchange: there was one, but none that can be read

int64_t usage_clock_ms();  // the wall clock, or that of ZELK_TEST_USAGE_CLOCK_FILE

}  // namespace zelk::providers
