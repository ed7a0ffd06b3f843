#include "base/test_switches.h"

#include "base/process/environment.h"
#include "base/text/enum_words.h"

namespace zelk {
namespace {

constexpr auto kNames =
    enum_words<TestSwitch>({{TestSwitch::gateway_chat_url, "ZELK_TEST_GATEWAY_CHAT_URL"},
                            {TestSwitch::gateway_models_url, "ZELK_TEST_GATEWAY_MODELS_URL"},
                            {TestSwitch::retry_budget_ms, "ZELK_TEST_RECOVERY_RETRY_BUDGET_MS"},
                            {TestSwitch::end_at_durable_change, "ZELK_TEST_FAIL_ON_DURABLE_MUTATION"},
                            {TestSwitch::show_lock_wait, "ZELK_TEST_AUTH_LOCK_CONTENTION"},
                            {TestSwitch::grep_release, "ZELK_TEST_GREP_RELEASE"}});

}  // namespace

std::string_view test_switch(TestSwitch which) {
#ifndef ZELK_CHECKED
    if (which >= TestSwitch::end_at_durable_change) return {};
#endif
    return environment_variable(kNames[which].data());
}

}  // namespace zelk
