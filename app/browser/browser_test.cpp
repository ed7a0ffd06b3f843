/*
 * Checks the browser beneath the window in three layers: plain functions that read console events
 * and server addresses, then Browser and its pages against a program that plays it, then against
 * an installed Chromium for what only a real engine can show. Pages work in their own time, so a
 * test waits with loaded() up to a deadline or asks now() again and again through comes(). A
 * loaded page needn't have its picture or its console lines yet, which is why many tests wait for
 * both. The fixture's open() gives a page its size before its address, and each test has a Browser
 * of its own.
 */
#include "app/browser/browser.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "app/browser/chromium.h"
#include "app/browser/console_lines.h"
#include "app/browser/local_servers.h"
#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/net/http_server.h"
#include "base/text/cut.h"
#include "tests/built_program.h"
#include "tests/temp_folder.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

TEST(BrowserConsole, TellsWhatAPageWroteAndWhere) {
    struct Case {
        std::string_view method, event, line;
    };
    // Line numbers in the events count from zero, so 4 is shown as app.js:5, and the query ?v=1 is
    // dropped. An address that ends in a slash has no file name and the line then tells no place.
    // Of an exception's description only the first row stays, without the stack. A missing favicon
    // is no news: it gives no line at all.
    for (const Case& c : {
             Case{"Runtime.consoleAPICalled",
                  R"({"type":"warning","args":[{"type":"string","value":"a"},{"type":"number","value":1},
                  {"type":"undefined"},{"type":"object","preview":{"properties":[{"name":"b","value":"2"}]}}],
                  "stackTrace":{"callFrames":[{"url":"http://localhost/js/app.js?v=1","lineNumber":4}]}})",
                  "[warn] a 1 undefined {b: 2} (app.js:5)"},
             Case{"Runtime.exceptionThrown",
                  R"({"exceptionDetails":{"text":"Uncaught","lineNumber":0,"url":"http://localhost/",
                  "exception":{"description":"TypeError: no\n    at x"}}})",
                  "[error] Uncaught TypeError: no"},
             Case{"Log.entryAdded",
                  R"({"entry":{"level":"error","text":"404","url":"http://localhost/a.png"}})",
                  "[error] 404 (a.png)"},
             Case{"Log.entryAdded",
                  R"({"entry":{"level":"error","text":"404","url":"http://a/favicon.ico"}})", ""},
         })
        EXPECT_EQ(
            read_console_line(c.method, json::Document::parse(std::string(c.event))->root()).value_or(""),
            c.line);
}

TEST(BrowserConsole, IsShortForPeopleAndForAgents) {
    std::vector<std::string> lines{"A", "B", "B", "B", "A", std::string(1201, 'x')};
    // Only neighbours are folded: the three Bs become one with a count, while the two As stay
    // apart. A line of 1201 characters is cut to 1200 and gets an ellipsis.
    EXPECT_EQ(collapse_console_lines(lines),
              (std::vector<std::string>{"A", "B  ×3", "A", std::string(1200, 'x') + "…"}));
    // For an agent a repeated line is kept once, at its latest place, even when others stood
    // between: A, B, A becomes B, A.
    EXPECT_EQ(console_lines_for_inspect({"A", "B", "A"}), (std::vector<std::string>{"B", "A"}));
    std::vector<std::string> thousands;
    // Five lines of 1000 characters don't fit into 4096. The newest are served first, so four stay
    // whole and 96 characters remain for the oldest.
    for (char c : std::string_view("abcde")) thousands.emplace_back(1000, c);
    const auto told = console_lines_for_inspect(thousands);
    ASSERT_EQ(told.size(), 5U);
    EXPECT_EQ(told[0], std::string(96, 'a'));  // what was left of the room
    std::vector<std::string> errors{"[log] no", "[error] 0"};
    // Each error from 0 to 8 is there at least twice, which makes nine different ones. The last
    // eight are told, so 0 falls out, and the log line doesn't count.
    for (int i = 0; i < 9; ++i) errors.insert(errors.end(), 2, "[error] " + std::to_string(i));
    EXPECT_EQ(last_errors(errors),
              "[error] 1\n[error] 2\n[error] 3\n[error] 4\n[error] 5\n[error] 6\n[error] 7\n"
              "[error] 8");
}

TEST(LocalServers, AreFoundInWhatATaskSays) {
    struct Case {
        std::string_view text, address;
    };
    for (const Case& c : {Case{"  Local: http://localhost:5173/ ready", "http://localhost:5173/"},
                          Case{"http://127.0.0.1:1 and http://localhost:2", "http://localhost:2"},
                          Case{"It runs at http://0.0.0.0:8080.", "http://localhost:8080"},
                          Case{"(see `http://[::1]:9000/a`)", "http://[::1]:9000/a"},
                          Case{"http://localhost: http://127.0.0.1:3\\n", "http://127.0.0.1:3"},
                          Case{"http://example.org:80", ""}})
        EXPECT_EQ(find_server_address(c.text), c.address);

    ThreadState thread{.id = "t"};
    auto call = [](std::string status, std::string output, std::string input = {}) {
        return ToolCallItem{
            .status = std::move(status), .output_text = std::move(output), .raw_input = std::move(input)};
    };
    LocalServers servers;
    thread.items = {call("completed", "localhost:3000, 0.0.0.0:8000 [::1]:8000 localhost:1 127.0.0.1:123456"),
                    call("in_progress", "starting")};
    servers.look(&thread);
    EXPECT_EQ(servers.offered(),
              (std::vector<std::string>{"http://localhost:3000", "http://localhost:8000"}));
    // Output grows in place while a tool runs, so look() has to read an item again that it has
    // already seen.
    std::get<ToolCallItem>(thread.items[1]).output_text += " at http://localhost:8000/docs";  // it goes on
    // A command's input is searched as well as its output, which is empty here.
    thread.items.emplace_back(call("completed", "", R"({"command":"curl localhost:4000"})"));
    servers.look(&thread);
    // The newest item comes first. Port 8000 was named again by the second item, so it moves ahead
    // of 3000 and isn't listed twice.
    EXPECT_EQ(servers.offered(), (std::vector<std::string>{"http://localhost:4000", "http://localhost:8000",
                                                           "http://localhost:3000"}));
    // Keeps the path, unlike the offered list. The later curl names port 4000 only in its input,
    // and that doesn't displace the address from the output.
    EXPECT_EQ(servers.latest(), "http://localhost:8000/docs");
    std::string all;  // a list of ports is none of servers
    for (int port = 10; port < 99'999; ++port) all += "localhost:" + std::to_string(port) + " ";
    thread.items.emplace_back(call("completed", all));
    servers.look(&thread);
    // However many addresses a text names, here almost 100,000, the list ends at 64.
    EXPECT_EQ(servers.offered().size(), 64U);
}

class Pages : public testing::Test {
protected:
    // Two minutes are a limit for slow machines, not a delay: whoever waits goes on as soon as the
    // thing has happened.
    static Deadline soon() { return Deadline::in_ms(120'000); }
    // For what has no call to wait on. Asks every 2 ms, and gives false at the deadline so that
    // the test fails instead of hanging.
    static bool comes(const std::function<bool()>& condition) {
        for (const Deadline end = soon(); !end.passed(); ::usleep(2000))
            if (condition()) return true;
        return false;
    }
    std::shared_ptr<BrowserPage> open(std::string address, Reach reach = Reach::this_machine) {
        auto page = browser->open(reach);
        page->resize(400, 300);
        page->open(std::move(address));
        return page;
    }

    // Qt takes the first thread that reads a picture for the main one, and would free it twice.
    const std::unique_ptr<ui::Application> application = *ui::Application::start({.headless = true});
    // Members are destroyed in reverse order, so the browser goes first, while its folder, the
    // variable that points there and the application still exist. Keep browser last.
    test::TempFolder home;
    test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
    std::unique_ptr<Browser> browser;
};

// A program that plays the browser, well and badly.
class PlayedBrowser : public Pages {
protected:
    // A new program for each test, so one that was crashed or silenced doesn't trouble the next.
    void SetUp() override { browser = std::make_unique<Browser>(test::built_program("browser_server")); }
};

TEST_F(PlayedBrowser, APageThatMisbehavesHarmsNobodyElse) {
    const auto good = open("http://localhost/good");
    ASSERT_TRUE(good->loaded(soon(), Cancel::never()));

    const auto stuck = open("http://localhost/stuck");
    // The short deadline is meant to pass. The page must stay usable after the timeout, and the
    // same object then loads another address.
    EXPECT_EQ(stuck->loaded(Deadline::in_ms(50), Cancel::never()).error().name, "Timeout");
    stuck->open("http://localhost/else");
    EXPECT_TRUE(stuck->loaded(soon(), Cancel::never()));

    const auto flood = open("http://localhost/flood");
    ASSERT_TRUE(flood->loaded(soon(), Cancel::never()));
    // The errors are counted in full, but only the last 80 lines are kept, so a page can't fill
    // the memory through its console.
    EXPECT_EQ(flood->now()->errors, 50'000U);
    EXPECT_EQ(flood->now()->console.size(), 80U);
    EXPECT_EQ(flood->now()->console.back(), "[log] line 99999");

    const auto liar = open("http://localhost/lies");
    EXPECT_TRUE(liar->loaded(soon(), Cancel::never()));
    EXPECT_TRUE(comes([&] { return bool(liar->now()->picture); }));

    const auto crashed = open("http://localhost/crash");
    EXPECT_FALSE(crashed->loaded(soon(), Cancel::never()));
    // A crash ends the waiting with a failure and leaves a reason in problem. Opening another
    // address brings the same page object back.
    EXPECT_FALSE(crashed->now()->problem.empty());
    crashed->open("http://localhost/else");
    EXPECT_TRUE(crashed->loaded(soon(), Cancel::never()));

    const auto loops = open("http://localhost/loops");
    ASSERT_TRUE(loops->loaded(soon(), Cancel::never()));
    loops->open("http://localhost/else");
    EXPECT_TRUE(loops->loaded(soon(), Cancel::never()));

    // The first page comes last on purpose: after all that the others did, it still answers, and
    // has neither their lines nor their errors.
    good->click(20, 30);
    EXPECT_TRUE(comes([&] { return good->now()->console.size() == 2; }));
    EXPECT_EQ(good->now()->console[0], "[log] mousePressed 20 30");
    EXPECT_EQ(good->now()->errors, 0U);
}

TEST_F(PlayedBrowser, StartsAgainAfterItHasEnded) {
    // Both pages live in one program, so when the second ends it, the first loses its page too.
    const auto first = open("http://localhost/first"), second = open("http://localhost/dies");
    EXPECT_FALSE(second->loaded(soon(), Cancel::never()));
    ASSERT_TRUE(comes([&] { return !first->now()->problem.empty(); }));
    // Must fail at once and not wait for a program that is gone.
    EXPECT_FALSE(first->png(soon(), Cancel::never()));
    // Asking for a page is what starts the program again, and the page returns to the address that
    // it had.
    first->reload();
    EXPECT_TRUE(first->loaded(soon(), Cancel::never()));
    EXPECT_EQ(first->now()->url, "http://localhost/first");
    EXPECT_FALSE(second->now()->problem.empty());  // nobody wants that one again
}

TEST_F(PlayedBrowser, NobodyWaitsForOneThatIsSilent) {
    const auto page = open("http://localhost/silent");
    EXPECT_EQ(page->loaded(Deadline::in_ms(100), Cancel::never()).error().name, "Timeout");
    EXPECT_EQ(page->summary(Deadline::in_ms(20), Cancel::never()).error().name, "Timeout");
    const Cancel stop;
    // Requested before the call, so png() must notice it at once: with two minutes left, only the
    // cancelling can end it.
    stop.request();
    EXPECT_EQ(page->png(soon(), stop).error().name, "Cancelled");
    // Pages outlive the stopped browser as objects and tell that something is wrong, so whoever
    // still holds one can ask it.
    browser->stop();
    EXPECT_FALSE(page->now()->problem.empty());
}

TEST_F(PlayedBrowser, OneThatCantStartSaysWhy) {
    // Writes a plain line, one with a log prefix and an empty one, then ends. The last words are
    // the last line that isn't empty, without the prefix in brackets.
    const std::string program = home.write(
        "chromium",
        "#!/bin/sh\necho first >&2\necho '[7:7:0102/04:ERROR:x.cc:130] No usable sandbox!' >&2\necho >&2\n");
    // The kernel runs a script only if its file is executable.
    ASSERT_EQ(::chmod(program.c_str(), 0755), 0);
    browser = std::make_unique<Browser>(program);
    const auto page = open("http://localhost/good");
    EXPECT_FALSE(page->loaded(soon(), Cancel::never()));
    EXPECT_EQ(page->now()->last_words, "No usable sandbox!");
}

// The installed browser itself.
class RealBrowser : public Pages {
protected:
    void SetUp() override {
        // Skipping in SetUp keeps the test's body from running, which would otherwise use a
        // browser that is still null.
        if (find_chromium().empty()) GTEST_SKIP() << "needs Chromium";
        browser = std::make_unique<Browser>(find_chromium());
    }
    std::string file(const std::string& name, const std::string& html) {
        return "file://" + home.write(name, html);
    }
};

TEST_F(RealBrowser, ShowsAPageThatCanBeClickedScrolledAndAsked) {
    // With Reach::nothing, to show that a local file, its scripts and its link to another file
    // work without any network.
    const auto page = open(file("a.html", R"html(<title>Shop</title><h1>Cups</h1>
<button id="buy" style="position:absolute;left:10px;top:100px;width:80px;height:30px"
  onclick="alert('sold');throw new Error('no stock')">Buy</button>
<a href="b.html" target="_blank" style="position:absolute;left:10px;top:160px">About</a>
<div style="height:3000px"></div>)html"),
                           Reach::nothing);
    file("b.html", "<title>About</title><script>onclick = () => console.log(scrollY)</script>");
    ASSERT_TRUE(page->loaded(soon(), Cancel::never()));
    // The width is that given to resize(), so this waits for a picture of the right size and not
    // just for any.
    ASSERT_TRUE(comes([&] { return page->now()->picture.width() == 400; }));
    const auto summary = json::Document::parse(*page->summary(soon(), Cancel::never()));
    EXPECT_EQ((*summary)["title"].text(), "Shop");
    EXPECT_EQ((*summary)["headings"][0].text(), "Cups");

    // The button covers 10 to 90 across and 100 to 130 down, so this point lies inside it.
    page->click(20, 110);
    EXPECT_TRUE(comes([&] { return page->now()->errors == 1; }));
    // The alert is dismissed without anyone's help, else the script would stop there and never
    // throw. It counts as a warning, so errors stays at 1.
    EXPECT_EQ(page->now()->console,
              (std::vector<std::string>{"[warn] alert was dismissed: sold",
                                        "[error] Uncaught Error: no stock (a.html:3)"}));
    // While inspecting, a click picks what is under it and doesn't press it. One pick switches the
    // mode off again.
    page->inspect(true);
    page->click(20, 110);
    std::string picked;
    // The words are kept from within the condition, since taking them again afterwards might give
    // nothing.
    EXPECT_TRUE(comes([&] { return !(picked = page->take_picked()).empty(); }));
    EXPECT_EQ(picked, R"({"selector":"button#buy","text":"Buy"})");
    EXPECT_FALSE(page->now()->inspecting);

    const auto png = page->png(soon(), Cancel::never());
    ASSERT_TRUE(png);
    EXPECT_EQ(ui::Image::decode(*png)->width(), 400);

    page->click(20, 165);  // where a new window would open, which nobody sees
    // The link asks for a new window, but the page itself goes there and gets a step in its
    // history, which back() then uses.
    EXPECT_TRUE(comes([&] { return page->now()->url.ends_with("/b.html") && page->now()->can_back; }));
    page->back();
    EXPECT_TRUE(comes([&] { return page->now()->url.ends_with("/a.html") && page->now()->can_forward; }));
}

TEST_F(RealBrowser, ASelectBoxOpensInsideThePicture) {
    const auto page = open(file("a.html", R"html(<body style="margin:0"><select onchange="console.log(value)"
  style="height:30px"><option style="height:40px">one<option style="height:40px">two</select>)html"));
    ASSERT_TRUE(page->loaded(soon(), Cancel::never()));
    ASSERT_TRUE(comes([&] { return bool(page->now()->picture); }));
    page->click(10, 15);
    // The first click opens the list, which starts below the 30 pixels of the box. Options are 40
    // high, so the second lies between about 70 and 110, and 95 hits it.
    page->click(20, 95);
    EXPECT_TRUE(comes([&] { return page->now()->console.size() == 1; }));
    EXPECT_EQ(page->now()->console.at(0), "[log] two (a.html:2)");
}

// Whatever asks for it: a person is to know what a page lacks.
TEST_F(RealBrowser, AHeldBackPageTellsWhatItDidntReach) {
    const auto page = open(file("a.html", R"html(<link rel="stylesheet" href="https://fonts.test/a.css">
<img src="http://127.0.0.1:1/a.png"><iframe src="https://frame.test/"></iframe>
<script>new WebSocket('wss://live.test/'); fetch('http://data.test/x?y').catch(() => 0)</script>)html"));
    // Five hosts are asked for, by a stylesheet, an image, a frame, a socket and a fetch. The
    // image is on this machine, which the page may reach, so four are named.
    EXPECT_TRUE(comes([&] { return page->now()->kept_from.size() == 4; }));
    std::vector<std::string> hosts = page->now()->kept_from;
    // The requests run side by side, so the order in which they are refused isn't fixed.
    std::ranges::sort(hosts);
    EXPECT_EQ(hosts, (std::vector<std::string>{"data.test", "fonts.test", "frame.test", "live.test"}));
}

// An error of what is no script would tell its words: "abc123 is not defined".
TEST_F(RealBrowser, AFilesPageGetsOnlyWhatMayBeRead) {
    home.write("keys.env", "KEY=abc123");
    home.write("part.js", "console.log('a part')");
    home.write("secret/more.js", "console.log('more')");
    // The check below compares how paths begin, and a temporary folder may itself lie behind a
    // link, so its real path is needed.
    const std::string root = *real_path(home.path());
    const auto page = browser->open(Reach::this_machine, [root](const std::string& path, const auto& answer) {
        // The answer may come later and from another thread. The thread is detached and copies
        // path, root and answer, as the references may be gone by the time it runs.
        std::thread([=] { answer(!path.starts_with(root + "/secret")); }).detach();
    });
    page->open(file("a.html",
                    "<script src='keys.env'></script><script src='secret/more.js'></script>"
                    "<iframe src='secret/'></iframe><img src='secret/a.png'>"
                    "<script src='part.js'></script>"));
    ASSERT_TRUE(page->loaded(soon(), Cancel::never()));
    EXPECT_TRUE(comes([&] { return contains(page->now()->console, "[log] a part (part.js:1)"); }));
    auto refused = [&] {
        return std::ranges::count_if(page->now()->console, [](const std::string& line) {
            return line.starts_with("[warn] A page may not show this file by itself");
        });
    };
    // Four are refused: keys.env although the check allows it, because it is no script, and the
    // script, the folder and the image under secret because the check says no. part.js alone gets
    // through.
    const bool all_refused = comes([&] { return refused() == 4; });
    // Joined only after the waiting, so the search for leaked words covers the lines that came
    // meanwhile.
    const std::string all = join(page->now()->console, "\n");
    EXPECT_TRUE(all_refused) << all;
    EXPECT_FALSE(all.contains("abc123") || all.contains("[log] more")) << all;
}

// Else an agent would see in its picture what it may not read.
TEST_F(RealBrowser, APageShowsNoFilesByItself) {
    home.write("secret.txt", "12345");
    // The name ends in .html but the link leads to a text file, and what it leads to decides.
    ASSERT_EQ(::symlink("secret.txt", (home / "linked.html").c_str()), 0);
    file("part.html", "<script>console.log('a part')</script>");
    const auto page = open(file("a.html",
                                "<iframe src='part.html'></iframe><iframe src='secret.txt'></iframe>"
                                "<iframe src='linked.html'></iframe>"
                                "<script>onload = () => setTimeout(() => location = 'secret.txt')</script>"));
    auto refused = [&](std::string_view name) {
        return std::ranges::count(page->now()->console,
                                  fmt::format("[warn] A page may not show this file by itself ({})", name));
    };
    // Once for the frame and once for the script that sends the whole page there.
    EXPECT_TRUE(comes([&] { return refused("secret.txt") == 2; }));
    EXPECT_TRUE(comes([&] { return refused("linked.html") == 1; }));
    EXPECT_TRUE(comes([&] { return contains(page->now()->console, "[log] a part (part.html:1)"); }));
    // The address changes even though the file was refused, which makes the reload below worth a
    // test.
    EXPECT_TRUE(comes([&] { return page->now()->url.ends_with("/secret.txt") && !page->now()->loading; }));
    // A reload asks for the address that the page chose by itself, and must not pass for a
    // person's wish.
    page->reload();
    EXPECT_TRUE(comes([&] { return refused("secret.txt") > 2; }))
        << testing::PrintToString(page->now()->console);
    home.write("100% secret.txt", "12345");
    // An address given to open() counts as the person's, so the same kind of file is shown. The
    // name has a percent sign and a space, which must not be taken for an escape.
    page->open("file://" + (home / "100% secret.txt"));  // the person
    ASSERT_TRUE(page->loaded(soon(), Cancel::never()));
    EXPECT_TRUE(page->summary(soon(), Cancel::never())->contains("12345"));
}

// Person and agent share a page, but not how far it reaches.
TEST_F(RealBrowser, WhoIsSignedInStaysSoWhereAnotherPageGoesOn) {
    const auto server = *http::Server::start([](const http::ServerRequest& request, http::Responder& answer) {
        // Browsers ask for this unbidden. The answer below would set the cookie b=1, and the next
        // request would then carry more than id=7.
        if (request.target == "/favicon.ico") return void(answer.reply(404, {}, ""));  // may come in between
        const bool signs_in = request.target == "/in";
        // The sign-in leaves a word in the page's storage and an HttpOnly cookie, which scripts
        // can't read. Other addresses print the stored word and right behind it the Cookie header
        // that came with the request.
        answer.reply(200,
                     {{"Content-Type", "text/html"}, {"Set-Cookie", signs_in ? "id=7; HttpOnly" : "b=1"}},
                     signs_in ? "<script>localStorage.word = 'k'</script>"
                              : fmt::format("<script>document.write(localStorage.word)</script>{}",
                                            request.header("Cookie")));
    });
    const std::string site = fmt::format("http://127.0.0.1:{}/", server->port());
    auto page = open(site + "in");
    ASSERT_TRUE(page->loaded(soon(), Cancel::never()));
    // The old page is handed over, so the new one takes up its cookies and storage, and page is
    // empty afterwards.
    const auto next = browser->open(Reach::this_machine, {}, std::move(page));
    next->open(site);
    ASSERT_TRUE(next->loaded(soon(), Cancel::never()));
    const std::string shown = *next->summary(soon(), Cancel::never());
    // The k comes from the storage and id=7 from the cookie, so both must have survived. The
    // quotes show that nothing else was printed.
    EXPECT_TRUE(shown.contains("\"kid=7\"")) << shown;
}

// By whatever way a page could carry something off.
TEST_F(RealBrowser, NothingLeavesAPageThatMayReachNothing) {
    const auto listener = *http::Listener::open();
    const std::string at = fmt::format("http://127.0.0.1:{}/", listener.port());
    // TCP and UDP ports are counted apart, so packets can be received under the listener's own
    // number.
    const Fd packets(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(listener.port()), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(::bind(packets.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
    const auto page = browser->open(Reach::nothing);
    page->resize(400, 300);
    // Tries an image, a frame, a peer connection over UDP, a fetch and a beacon. The page leaves
    // for the listener's address last, once the peer connection has finished gathering its
    // candidates, which a null candidate tells.
    page->show(fmt::format(R"html(<img src="{0}"><iframe src="{0}"></iframe><script>
const peer = new RTCPeerConnection({{iceServers: [{{urls: 'stun:127.0.0.1:{1}'}}]}});
peer.createDataChannel('x');
peer.onicecandidate = event => {{ if (!event.candidate) location = '{0}'; }};
peer.createOffer().then(offer => peer.setLocalDescription(offer));
fetch('{0}').catch(() => 0);
navigator.sendBeacon('{0}', 'x');
</script>)html",
                           at, listener.port()));
    // This address marks the end of the attempts: looking at the sockets earlier could find them
    // quiet only because nothing had been tried yet.
    EXPECT_TRUE(comes([&] { return page->now()->url == at; }));
    pollfd callers[]{{listener.fd(), POLLIN, 0}, {packets.get(), POLLIN, 0}};
    // Without waiting: a connection shows here even before it is accepted, and a packet before it
    // is read. Zero means that neither came.
    EXPECT_EQ(::poll(callers, 2, 0), 0);
}

}  // namespace
}  // namespace zelk::app
