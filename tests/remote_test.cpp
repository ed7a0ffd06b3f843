#include <fmt/format.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "background/remote/failed_logins.h"
#include "background/remote/remote_lists.h"
#include "background/remote/remote_routes.h"
#include "background/remote/remote_settings.h"
#include "background/remote/tunnel.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/net/socket.h"
#include "base/process/pidfd.h"
#include "base/sync/deadline.h"
#include "tests/free_port.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk {
namespace {

using std::chrono::seconds;

// The server in a process of its own, as `zelk remote-serve` runs it, and a phone.
class RemoteTest : public testing::Test {
protected:
    void SetUp() override {
        test::use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
        server.emplace(*Child::start(zelk.command({"remote-serve", "--port", "0"})));
        char told[256] = "";  // "Running on http://127.0.0.1:40123, until ctrl+c"
        ASSERT_TRUE(wait_for_fd(server->err().get(), POLLIN, Deadline::in(seconds(60)), Cancel::never()));
        ASSERT_GT(::read(server->err().get(), told, sizeof told - 1), 0);
        const std::string_view line = told;
        port = static_cast<uint16_t>(std::atoi(told + line.rfind(':') + 1));
        ASSERT_GT(port, 0) << line;
        EXPECT_TRUE(line.starts_with("Nobody can log in yet")) << line;
    }
    http::Response ask(std::string method, std::string_view path, std::string_view body = {},
                       std::string_view credential = {}, http::Headers headers = {}) {
        if (!credential.empty()) headers.push_back({"Authorization", "Bearer " + std::string(credential)});
        http::Request request{.method = std::move(method),
                              .url = *Url::parse(fmt::format("http://127.0.0.1:{}{}", port, path)),
                              .headers = std::move(headers),
                              .body = body};
        return http::Client().send(request, Cancel::never()).value_or(http::Response());
    }

    static std::string start_of_answer(const Fd& connection) {
        std::string start(12, '\0');  // "HTTP/1.1 401"
        (void)wait_for_fd(connection.get(), POLLIN, Deadline::in(seconds(60)), Cancel::never());
        (void)::recv(connection.get(), start.data(), start.size(), 0);
        return start;
    }

    const test::Program zelk;
    const test::TempEnvironment state{"ZELK_HOME", (zelk.home / ".zelk").c_str()};
    test::ModelServer model{std::vector<test::ModelAnswer>()};
    uint16_t port{};
    std::optional<Child> server;
};

TEST_F(RemoteTest, StrangersCanDoNothingAndAPhoneWorks) {
    using namespace background;
    const std::string lost = *create_passkey();
    EXPECT_TRUE(*set_remote_password("open sesame")) << "somebody was paired";
    const std::string passkey = *create_passkey();
    struct Case {
        std::string_view method, path, body, credential;
        int status;
    };
    for (const Case& each : {Case{"GET", "/health?x", "", "", 200},
                             {"GET", "/api/status", "", "", 401},
                             {"GET", "/api/status", "", lost, 401},
                             {"POST", "/api/nothing", "", "1.2.3", 401},
                             {"GET", "/api/nothing", "", passkey, 404},
                             {"GET", "/", "", passkey, 404},
                             {"POST", "/auth/login", R"({"password":"x"})", "", 401},
                             {"POST", "/auth/login", "{", "", 400},
                             {"GET", "/api/projects", "", passkey, 200},
                             {"GET", "/api/crew", "", passkey, 200},
                             {"POST", "/api/task", R"({"prompt":"go"})", passkey, 403},
                             {"POST", "/api/notify", R"({"file":"/etc/passwd"})", passkey, 403}})
        EXPECT_EQ(ask(std::string(each.method), each.path, each.body, each.credential).status, each.status)
            << each.method << " " << each.path;

    EXPECT_TRUE(ask("GET", "/health", "").body.contains(R"("sandbox":"~/.zelk/sandbox")"));
    EXPECT_TRUE(ask("GET", "/health", "", passkey).body.contains(zelk.home / ".zelk/sandbox"));

    const auto answer = ask("POST", "/auth/login", R"({"password":"open sesame"})");
    const std::string token(json::Document::parse(answer.body)->root()["token"].text());
    ASSERT_TRUE(AppStore::open(zelk.home / ".zelk")->set_flag("remote_control", true));
    model.add({.text = "It is done."});
    const std::string work = zelk.home / "work";
    EXPECT_EQ(ask("POST", "/api/task", fmt::format(R"({{"prompt":"go","cwd":"{}"}})", work), token).status,
              400);
    zelk.home.write("work/notes.txt", "");
    EXPECT_EQ(ask("POST", "/api/task", fmt::format(R"({{"prompt":"go","cwd":"{}"}})", work), token).status,
              403);
    const std::string long_prompt = R"({"prompt":")" + std::string(200'000, 'a') + "\"}";
    EXPECT_EQ(ask("POST", "/api/task", long_prompt, token).body, R"({"ok":true,"reply":"It is done."})");
    EXPECT_TRUE(ask("GET", "/api/projects", "", token).body.contains(".zelk/sandbox"));

    model.add({.text = "I", .end = test::ModelAnswer::End::silent});
    const auto running = Child::start(zelk.command({"ask", "paint the fence"}));
    EXPECT_TRUE(test::until([&] {
        return ask("GET", "/api/projects", "", token).body.contains(R"("title":"paint the fence")");
    })) << "a task has a name before its first turn ends";

    ASSERT_TRUE(set_remote_password("another"));  // a lost phone is out
    EXPECT_EQ(ask("GET", "/api/status", "", token).status, 401);
    EXPECT_EQ(ask("GET", "/api/status", "", passkey).status, 401);
}

// A Tide does the same by its schedule, by hand and from elsewhere. What a caller adds has no rights but
// those that its own task would have.
TEST_F(RemoteTest, ATideKeepsItsRightsHoweverItIsStarted) {
    test::ModelServer tiny(test::tiny_model);
    const std::string passkey = *background::create_passkey();
    ASSERT_TRUE(background::AppStore::open(zelk.home / ".zelk")->set_flag("remote_control", true));
    const auto choose_mode = [&](std::string_view mode) {
        test::use_model(zelk.home, tiny.url("/v1"),
                        fmt::format(R"("session_titles":false,"permission_mode":"{}",)", mode));
    };
    const auto made = [&](std::string_view name) {  // and away with it
        return ::unlink((zelk.home / ("work/" + std::string(name))).c_str()) == 0;
    };
    const auto trigger = [&](std::string_view tide, std::string_view more) {
        return ask("POST", "/api/tides/trigger", fmt::format(R"({{"name":"{}","prompt":"{}"}})", tide, more),
                   passkey);
    };
    const auto statuses = [&] {
        std::string all;
        const auto list = json::Document::parse(zelk.run({"tides", "list", "--json"}).out);
        for (json::Value tide : (*list)["tides"].items()) (all += tide["lastStatus"].text()) += ' ';
        return all;
    };
    const auto plan = [&](int next_run_ms) {
        std::string tides;
        int id = 0;
        for (auto [access, prompt] : {std::pair("read", "write read a"),
                                      {"edit", "write edit a"},
                                      {"edit", "run touch command"},
                                      {"full", "run touch told-$ZELK_AGENT_PROGRAM_MODE"}})
            tides +=
                fmt::format(R"({}{{"id":"tide-{}","label":"t{}","every":"1h","prompt":"{}","next_run_ms":{},)"
                            R"("workspace":"{}","access":"{}"}})",
                            id ? "," : "", id + 1, id + 1, prompt, next_run_ms, zelk.home / "work", access),
                ++id;
        zelk.home.write(".zelk/monitors/tides.json", R"({"next_id":5,"monitors":[)" + tides + "]}");
    };
    zelk.home.write("work/notes.txt", "");
    choose_mode("auto");
    for (std::string_view way : {"schedule", "by hand", "from elsewhere"}) {
        plan(way == "schedule");
        if (way == "schedule") {
            const Child scheduler = *Child::start(zelk.command({"tides", "serve"}));
            EXPECT_TRUE(test::until([&] { return statuses() == "ok ok ok ok "; }));
        }
        for (const std::string id : {"1", "2", "3", "4"}) {
            if (way == "by hand") {
                EXPECT_EQ(zelk.run({"tides", "run", "tide-" + id}).end.value, 0);
            }
            if (way != "from elsewhere") continue;
            const std::string reply = trigger("T" + id, "").body;
            EXPECT_TRUE(reply.starts_with(R"({"ok":true,"triggered":"T)" + id +
                                          R"(","reply":"I'll do that.\n\nThe tool )"))
                << reply;
        }
        EXPECT_EQ(statuses(), "ok ok ok ok ") << way;
        EXPECT_FALSE(made("read")) << way;
        EXPECT_TRUE(made("edit")) << way;
        EXPECT_FALSE(made("command")) << way;
        EXPECT_TRUE(made("told-auto")) << way;
    }

    struct Case {
        std::string_view mode, tide, words;
        bool made;
    };
    for (const Case& each : {Case{"ask", "t4", "run touch x", false},
                             {"full-access", "t4", "run touch x", true},
                             {"full-access", "t1", "write x a", false},
                             {"auto", "t2", "write x a", true},
                             {"auto", "t2", "run touch x", false}}) {
        choose_mode(each.mode);
        EXPECT_EQ(trigger(each.tide, each.words).status, 200);
        EXPECT_EQ(made("x"), each.made) << each.mode << " " << each.tide << " " << each.words;
    }
}

TEST_F(RemoteTest, PagesOfOthersGetNoAnswerAndGuessingEnds) {
    for (auto [origin, allowed] : {std::pair("http://localhost:8080", true),
                                   {"http://localhost.example", false},
                                   {"https://example.com", false}})
        EXPECT_EQ(
            ask("OPTIONS", "/api/task", "", "", {{"Origin", origin}}).header("Access-Control-Allow-Origin"),
            allowed ? origin : "");
    for (int i = 0; i < 8; ++i) EXPECT_EQ(ask("POST", "/auth/login", R"({"passkey":"x"})").status, 401);
    EXPECT_EQ(ask("POST", "/auth/login", R"({"passkey":"x"})").status, 429);
    const std::string large(1 << 21, 'x');
    EXPECT_EQ(
        ask("POST", "/auth/login", large, "", {{"Content-Length", std::to_string(large.size())}}).status,
        429);
}

// All are let in before the first is known to be wrong.
TEST_F(RemoteTest, GuessesAtOnceAreCountedTogether) {
    ASSERT_TRUE(background::set_remote_password("open sesame"));
    std::vector<Fd> guesses;
    for (size_t i = 0; i < 12; ++i) {
        guesses.push_back(*connect_tcp("127.0.0.1", port, {}, Deadline::in(seconds(60)), Cancel::never()));
        ASSERT_TRUE(write_all(guesses.back().get(),
                              "POST /auth/login HTTP/1.1\r\nHost: a\r\n"
                              "Expect: 100-continue\r\nContent-Length: 16\r\n\r\n"));
        ASSERT_EQ(start_of_answer(guesses.back()), "HTTP/1.1 100");
        char rest[13];  // " Continue" and the end of its head
        ASSERT_EQ(::recv(guesses.back().get(), rest, sizeof rest, 0), 13);
    }
    for (const Fd& guess : guesses) ASSERT_TRUE(write_all(guess.get(), R"({"password":"x"})"));
    EXPECT_EQ(std::ranges::count(guesses, "HTTP/1.1 401", start_of_answer), 8);
}

TEST_F(RemoteTest, WhoSaysNothingKeepsNobodyOut) {
    ASSERT_EQ(ask("GET", "/health", "").status, 200);
    std::vector<Fd> silent;
    for (size_t i = 0; i < 2 * background::kRemoteConnections; ++i) {
        silent.push_back(*connect_tcp("127.0.0.1", port, {}, Deadline::in(seconds(60)), Cancel::never()));
        ASSERT_TRUE(write_all(silent.back().get(), "GET /"));
    }
    EXPECT_EQ(ask("GET", "/health", "").status, 200);
}

TEST_F(RemoteTest, ManyAtOnceAreAllAnswered) {
    std::vector<Fd> callers;
    for (size_t i = 0; i < 6 * background::kRemoteConnections; ++i) {
        callers.push_back(*connect_tcp("127.0.0.1", port, {}, Deadline::in(seconds(60)), Cancel::never()));
        ASSERT_TRUE(write_all(callers.back().get(), "GET /health HTTP/1.1\r\nHost: a\r\n\r\n"));
    }
    EXPECT_EQ(std::ranges::count(callers, "HTTP/1.1 200", start_of_answer), std::ssize(callers));
}

// Who comes through a tunnel is known by the last address that the request names. What he wrote there himself
// lets nobody guess on, and locks nobody else out.
TEST(Remote, ATunnelTellsWhoCallsAndEndsWithTheServer) {
    const test::Program zelk;
    zelk.home.write(".local/bin/ngrok",
                    "#!/bin/sh\necho $$ > tunnel.pid\necho url=https://a.ngrok.app\nexec sleep 60\n");
    ::chmod((zelk.home / ".local/bin/ngrok").c_str(), 0700);
    const uint16_t port = test::free_port();
    Command command = zelk.command({"remote-serve", "--port", std::to_string(port), "--tunnel", "ngrok"});
    command.cwd = zelk.home.path();
    Child server = *Child::start(command);
    const auto log_in = [&](const std::string& own, const std::string& real) {
        http::Request request{.method = "POST",
                              .url = *Url::parse(fmt::format("http://127.0.0.1:{}/auth/login", port)),
                              .headers = {{"X-Forwarded-For", own}, {"X-Forwarded-For", real}},
                              .body = R"({"password":"x"})"};
        return http::Client().send(request, Cancel::never()).value_or(http::Response()).status;
    };
    const Deadline soon = Deadline::in(seconds(60));
    while (log_in("", "0.0.0.1") == 0 && !soon.passed()) (void)server.wait(Deadline::in_ms(20));
    for (int i = 0; i < 8; ++i) EXPECT_EQ(log_in("10.0.0." + std::to_string(i), "1.2.3.4"), 401);
    EXPECT_EQ(log_in("10.0.0.9", "1.2.3.4"), 429);
    EXPECT_EQ(log_in("1.2.3.4", "10.0.0.9, 5.6.7.8"), 401);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(log_in("", "2001:db8:1:2::" + std::to_string(i)), 401);
    EXPECT_EQ(log_in("", "2001:db8:1:2:ffff::9"), 429) << "one network is one caller";
    EXPECT_EQ(log_in("", "2001:db8:1:3::1"), 401);

    const pid_t tunnel = std::atoi(zelk.home.read("tunnel.pid").c_str());
    ASSERT_GT(tunnel, 1);
    const Fd process(pidfd_open(tunnel, 0));
    server.signal_group(SIGKILL);
    EXPECT_TRUE(wait_for_fd(process.get(), POLLIN, Deadline::in(seconds(60)), Cancel::never()));
}

TEST(Remote, ManyCallersAreForgottenInTime) {
    background::FailedLogins logins;
    const auto then = background::FailedLogins::Clock::now(), now = then + seconds(300);
    for (int i = 0; i < 512; ++i) EXPECT_TRUE(logins.note(std::to_string(i), then));
    EXPECT_FALSE(logins.too_many("7", now));
    EXPECT_TRUE(logins.note("another", now));
}

TEST(Remote, ADamagedFileIsNotWrittenOver) {
    test::TempFolder home;
    home.write("remote.json", "{\"password_hash\": ");
    const test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
    EXPECT_FALSE(background::set_remote_password("x"));
    EXPECT_FALSE(background::create_passkey());
    EXPECT_EQ(home.read("remote.json"), "{\"password_hash\": ");
}

TEST(Remote, TidesAreFoundByTheirNames) {
    test::TempFolder home;
    home.write("Nightly.md", "  Check the build. ");
    home.write("a.json", R"({"name": "Weekly ", "prompt": "Write the report", "folder": "/gone"})");
    home.write("blank.json", R"({"id": "blank", "prompt": " "})");
    home.write("b.txt", "---\nName: Morning\nfolder: " + home.path() + "\n---\nRead the mail");
    struct Case {
        std::string_view name, prompt;
    };
    for (const Case& each : {Case{" NIGHTLY", "Check the build."},
                             {"weekly", "Write the report"},
                             {"blank", ""},
                             {"", ""},
                             {"morning", "Read the mail"},
                             {"b", "Read the mail"}}) {
        const auto found = background::find_tide_file(home.path(), each.name);
        EXPECT_EQ(found ? found->prompt : "", each.prompt) << each.name;
    }
    EXPECT_EQ(background::find_tide_file(home.path(), "b")->folder, home.path());
}

TEST(Remote, ATunnelTellsItsAddress) {
    for (auto [line, url] :
         {std::pair("|  https://Two-Words.trycloudflare.com/  |", "https://Two-Words.trycloudflare.com"),
          {"lvl=info addr=http://localhost:80 url=https://a1.ngrok-free.app", "https://a1.ngrok-free.app"},
          {"(https://box.tail1.ts.net/)", "https://box.tail1.ts.net"},
          {"https://www.cloudflare.com/terms http://a.ngrok.io https://", ""},
          {"https://evil.example?.ngrok https://a.ngrok.io@evil.example", ""}})
        EXPECT_EQ(background::find_tunnel_url(line), url);

    test::TempFolder home;
    const test::TempEnvironment own{"HOME", home.path().c_str()};
    home.write(".local/bin/ngrok",
               "#!/bin/sh\necho \"$@\" >&2\necho url=https://a.ngrok.app\nexec sleep 60\n");
    home.write(".local/bin/tailscale", "#!/bin/sh\nexit 3\n");
    for (const char* tool : {".local/bin/ngrok", ".local/bin/tailscale"})
        ::chmod((home / tool).c_str(), 0700);
    background::Tunnel tunnel;
    EXPECT_EQ(tunnel.start("ngrok", 7331).value_or(""), "https://a.ngrok.app");
    EXPECT_EQ(tunnel.start("tailscale", 7331).error().text, "Tunnel process exited early with status 3");
    EXPECT_EQ(tunnel.url(), "") << "the one before has ended";
}

}  // namespace
}  // namespace zelk
