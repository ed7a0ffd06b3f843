/*
 * Runs whole sign-ins against a test server, with a thread in the role of the person at the
 * browser. `signed_in` starts one and follows the address it shows; `token_of` turns a printed
 * token or its error into one text to compare. The tests then look at what is left behind:
 * settings, keys, token files and the number of requests. They also cover refusals, a stray page
 * that calls back, several callers renewing one token, and sealed answers.
 */
#include "background/sign_ins/sign_in.h"

#include <gtest/gtest.h>

#include <thread>

#include "background/engine/engine_files.h"
#include "background/providers/providers.h"
#include "background/sign_ins/sealed_answer.h"
#include "background/sign_ins/tokens.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/net/oauth.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::background {
namespace {

using namespace test;

// The person goes where the step leads.
Result<void> signed_in(std::string_view provider, std::string_view person = "alex") {
    // The browser needs its own thread: `show` runs on the thread of `sign_in`, which can't wait
    // for the answer until `show` returns. The step is copied into the thread, and the jthread is
    // joined when this function ends.
    std::jthread browser;
    auto show = [&](const SignInStep& step) {
        browser = std::jthread([=] { browse(step.address, person); });
    };
    return sign_in(provider, show, Cancel::never());
}

// An error comes back as its text, so one comparison covers both a token and a refusal. Output
// that isn't JSON gives "".
std::string token_of(Result<Secret> printed) {
    if (!printed) return printed.error().text;
    auto document = json::Document::parse(std::string(printed->reveal()));
    return document ? std::string((*document)["token"].text()) : "";
}

TEST(SignIns, ConnectEachProviderAndUseIt) {
    SignedInHome home;
    for (std::string_view id : {"openrouter", "kimi-code", "copilot"}) {
        auto done = signed_in(id);
        ASSERT_TRUE(done) << id << ": " << done.error().text;
        const json::Document settings = read_engine_settings();
        EXPECT_EQ(settings["provider"].text(), id);
        EXPECT_FALSE(settings["models"][id].text().empty());
        EXPECT_FALSE(read_provider_keys()[id].text().empty());
        EXPECT_TRUE(has_provider());
    }
    EXPECT_TRUE(home.people.accepts(token_of(kimi_token(Cancel::never()))));
    EXPECT_TRUE(home.people.accepts(token_of(copilot_token(Cancel::never()))));

    // Removing the provider must also take its token file away, or the account would still give
    // tokens.
    ASSERT_TRUE(remove_provider("kimi-code"));
    EXPECT_EQ(token_of(kimi_token(Cancel::never())), "Not signed in to Kimi Code");
}

TEST(SignIns, SayWhyNothingCameOfIt) {
    SignedInHome home;
    struct Case {
        std::string_view provider, person, endpoint, fault, said;
    };
    // An empty endpoint means that the server behaves. All cases share one home, so `has_provider`
    // would also show what an earlier failure left behind. "groq" has no sign-in at all.
    for (const Case& c :
         {Case{"openrouter", "nobody", "", "", "Sign-in was cancelled"},
          Case{"openrouter", "alex", "openrouter.token", "hotel", "OpenRouter did not return a key"},
          Case{"kimi-code", "nobody", "", "", "Sign-in was cancelled"},
          Case{"kimi-code", "alex", "kimi.device", "hotel", "Kimi did not start the sign-in"},
          Case{"kimi-code", "alex", "kimi.device", "endless", "Could not reach Kimi"},
          Case{"kimi-code", "alex", "kimi.token", "expired_token", "The code expired. Try again."},
          Case{"copilot", "alex", "github.token", "hotel", "GitHub sent an unexpected reply"},
          Case{"groq", "alex", "", "", "Could not sign in"}}) {
        if (!c.endpoint.empty()) home.people.misbehave(c.endpoint, c.fault);
        auto done = signed_in(c.provider, c.person);
        EXPECT_EQ(done ? "" : done.error().text, c.said) << c.provider << " " << c.fault;
        EXPECT_FALSE(has_provider());
    }
}

TEST(SignIns, WaitOnWhenAnotherPageCalls) {
    SignedInHome home;
    std::jthread browser;
    auto show = [&](const SignInStep& step) {
        browser = std::jthread([=] {
            // "localhost%3A" has 12 characters, so the port starts right after it and runs to the
            // next "%2F": "localhost%3A4321%2F" gives "4321".
            const size_t from = step.address.find("localhost%3A") + 12;
            const std::string port = step.address.substr(from, step.address.find("%2F", from) - from);
            // A call with a state that isn't ours gets 404 and must not end the wait: the real
            // page still succeeds after it.
            const Visit other = browse("http://127.0.0.1:" + port + "/callback?code=mine&state=guessed");
            EXPECT_EQ(other.status, 404);
            EXPECT_EQ(browse(step.address).status, 200);
        });
    };
    EXPECT_TRUE(sign_in("openrouter", show, Cancel::never()));
}

TEST(SignIns, OneOfManyProcessesRenewsAToken) {
    SignedInHome home;
    home.people.set_token_life(std::chrono::seconds(200));  // due at once
    ASSERT_TRUE(signed_in("kimi-code"));
    const std::string first = read_file(state_path("kimi-oauth.json"), 4096).value_or("");
    home.people.misbehave("kimi.token", "busy");
    EXPECT_TRUE(home.people.accepts(token_of(kimi_token(Cancel::never())))) << "the old one still lasts";

    home.people.set_token_life(std::chrono::seconds(3600));
    // Six callers find the token due, and one request is expected: the others must take what the
    // first has saved. The block around the threads joins them before the requests are counted
    // again.
    const int before = home.people.count("kimi", Endpoint::token);
    {
        std::vector<std::jthread> engines;
        for (int i = 0; i < 6; ++i)
            engines.emplace_back(
                [&] { EXPECT_TRUE(home.people.accepts(token_of(kimi_token(Cancel::never())))); });
    }
    EXPECT_EQ(home.people.count("kimi", Endpoint::token), before + 1);

    // The account is lost only when its issuer says so.
    ASSERT_TRUE(replace_user_file(state_path("kimi-oauth.json"), first));
    // The file again holds the first token, which was already traded for a new one. With the clock
    // an hour on (3'600'000 ms), its 200 seconds are over, so it can't be used as it is. A bad
    // reply leaves the account in place; the refusal in the next call ends it.
    home.people.set_token_life(std::chrono::seconds(0));
    TestClock later(wall_ms() + 3'600'000);
    home.people.misbehave("kimi.token", "hotel");
    EXPECT_EQ(token_of(kimi_token(Cancel::never())), "Could not reach Kimi");
    EXPECT_EQ(token_of(kimi_token(Cancel::never())),
              "Kimi Code connection expired. Connect again in Settings.");
}

TEST(SignIns, TakeAKeyThatTheBrowserCannotRead) {
    SignedInHome home;
    // An older connection under the same id, with another address and its own key: the sign-in has
    // to replace both.
    ASSERT_TRUE(
        save_connection("mimo",
                        R"({"protocol":"openai-chat-completions","base_url":"https://old.example/v1",)"
                        R"("auth":{"type":"none"}})",
                        "mimo-1"));
    auto done = signed_in("mimo");
    ASSERT_TRUE(done) << done.error().text;
    EXPECT_TRUE(read_provider_keys()["mimo"].text().starts_with("sk-"));
    const json::Document settings = read_engine_settings();
    EXPECT_EQ(settings["providers"]["mimo"]["base_url"].text(), "https://models.mimo.example/v1");
    EXPECT_EQ(settings["providers"]["mimo"]["auth"]["type"].text(), "command");
    done = signed_in("mimo", "nobody");
    EXPECT_TRUE(!done && done.error().text.starts_with("MiMo did not send a key"));
}

TEST(SignIns, ReadOnlyWhatWasSealedForThem) {
    const SealedAnswer ours, other;
    const std::string sealed = SealedAnswer::seal(R"({"sk":"key"})", ours.public_key());
    // A public key of X25519 takes 44 bytes in DER, 12 of header and 32 of key; base64url without
    // padding makes 59 characters of them.
    EXPECT_EQ(ours.public_key().size(), 59);
    EXPECT_EQ(ours.open(sealed).reveal(), R"({"sk":"key"})");
    EXPECT_TRUE(other.open(sealed).empty());
    // One byte less cuts into the tag at the end, so nothing may open.
    EXPECT_TRUE(ours.open(sealed.substr(0, sealed.size() - 1)).empty());
}

}  // namespace
}  // namespace zelk::background
