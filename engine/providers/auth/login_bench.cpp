/*
 * Measures two paths of a login with Google Benchmark: fetching a saved credential, as before each
 * request, and answering the browser's return at the end of a sign-in. Both run against temporary
 * homes.
 */
#include <benchmark/benchmark.h>

#include "base/sync/deadline.h"
#include "engine/providers/auth/login_renewal.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/sign_in.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::providers {
namespace {

// Before each request: 50 microseconds, and no lock.
void use_a_saved_login(benchmark::State& state) {
    test::TempFolder folder;
    test::TempEnvironment home("ZELK_HOME", (folder / "home").c_str());
    Login login;
    login.account_id = "account";
    login.access_token = Secret(std::string(2000, 'a'));
    login.refresh_token = Secret(std::string(200, 'r'));
    // An hour ahead, so that the loop measures reading and not a renewal.
    login.expires_at_ms = wall_ms() + 3'600'000;
    // The store stays in scope through the loop, so the reads run while its lock is held.
    auto store = LoginStore::lock(Account::codex, LoginStore::Open::create);
    if (!store || !(*store)->write(login)) return state.SkipWithError("not saved");
    for (auto _ : state) {
        auto found = account_credential(Account::codex, Renewal::when_due, nullptr, Cancel::never());
        if (!found || !*found) state.SkipWithError("no login");
    }
}
BENCHMARK(use_a_saved_login);

// From the browser's call to its page: 10 milliseconds, with the issuer's answers on this machine.
void answer_the_browser(benchmark::State& state) {
    test::SignedInHome home;
    for (auto _ : state) {
        // Starting the sign-in and the issuer's page stay out of the time; only the call back is
        // counted.
        state.PauseTiming();
        auto sign_in = SignIn::start(Account::codex);
        if (!sign_in) return state.SkipWithError("not started");
        const std::string back = test::browse(sign_in->state().address, "alex", false).address;
        state.ResumeTiming();
        if (!test::browse(back).page.contains("Authorization complete")) state.SkipWithError("no page");
    }
}
// Wall time, because the calling thread's CPU time would leave out its waiting for the answer.
BENCHMARK(answer_the_browser)->Unit(benchmark::kMillisecond)->Iterations(50)->UseRealTime();

}  // namespace
}  // namespace zelk::providers
