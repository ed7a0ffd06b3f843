/*
 * Plays the browser's side of its remote protocol: JSON commands, each ended by a NUL byte, come
 * in, and answers and events go out in the same form. main cuts the incoming bytes into messages,
 * Stand::take answers one and then acts on it, and Stand::go plays a page load as a row of events.
 * One Stand serves all sessions, so the address and the switches for drawing and silence are
 * shared between them. There is one thread: while a load is played, no further command is read.
 */
#include <unistd.h>

#include <string>

#include "base/json/json.h"
#include "base/json/writer.h"

// A stand-in for Chromium, started like it: messages come on descriptor 3 and go to 4. What a page does, well
// or badly, its address says:
//     /stuck    never ends loading          /silent   no command is answered from there on
//     /flood    windows and lines for ever  /lies     answers that nobody asked for, and are none
//     /crash    the page ends               /dies     the browser ends
//     /loops    its script never ends: nothing else comes into its place
//     /fonts    wants some of another machine, and doesn't get them
// Clicks are told in the console.
namespace {

using zelk::json::Value, zelk::json::Writer;

constexpr std::string_view kPicture =
    "iVBORw0KGgoAAAANSUhEUgAAAAQAAAAEAQMAAACTPww9AAAAA1BMVEUiZsw9xu3uAAAAC0lEQVQI12NggAAAAAgAAS8g3TEAAAAASUVO"
    "RK5CYII=";

// The NUL goes out with the text, as it is what ends a message. write may take only a part of a
// long one, so the loop goes on from the first byte not yet sent. A write that fails or takes
// nothing ends the process at once with status 0.
void send(std::string text) {
    text += '\0';
    for (size_t at = 0; at < text.size();) {
        const ssize_t sent = ::write(4, text.data() + at, text.size() - at);
        if (sent <= 0) ::_exit(0);
        at += static_cast<size_t>(sent);
    }
}

struct Stand {
    int targets = 0, pictures = 0;
    // Once silent is set it stays so, because take then returns before it could reach another
    // navigation.
    bool silent = false, drawing = false;
    // Holds the session whose script doesn't end, or nothing. Unlike silent, it stops the answers
    // of that one session only.
    std::string address = "about:blank", looping;

    // The params object is open when fill is called and is closed afterwards, so fill writes
    // members only and closes just what it opened itself.
    template <typename Fill>
    void tell(std::string_view session, std::string_view method, Fill fill) {
        std::string text;
        Writer out(text);
        out.begin_object().member("method", method).member("sessionId", session).key("params").begin_object();
        fill(out);
        out.end_object().end_object();
        send(std::move(text));
    }
    void tell(std::string_view session, std::string_view method) {
        tell(session, method, [&](Writer& out) { out.member("frameId", frame_of(session)); });
    }
    // take names sessions "session" and a number, so what follows the first seven characters is
    // the number of the page: "session2" gives "page2". A shorter name makes substr throw.
    static std::string frame_of(std::string_view session) { return "page" + std::string(session.substr(7)); }

    void say(std::string_view session, std::string_view type, std::string_view words) {
        tell(session, "Runtime.consoleAPICalled", [&](Writer& out) {
            out.member("type", type).key("args").begin_array().begin_object();
            out.member("type", "string").member("value", words).end_object().end_array();
        });
    }
    // Sends nothing before a screencast was started. The sessionId inside params is the running
    // number of the picture, counted over all sessions, and not the session that tell writes
    // outside.
    void draw(std::string_view session, std::string_view data = kPicture) {
        if (drawing)
            tell(session, "Page.screencastFrame", [&](Writer& out) {
                out.member("data", data).member("sessionId", ++pictures).key("metadata").begin_object();
                out.member("deviceWidth", 400).member("deviceHeight", 300).end_object();
            });
    }

    void go(std::string_view session, std::string_view to) {
        address = to;
        tell(session, "Page.frameStartedLoading");
        tell(session, "Page.frameNavigated", [&](Writer& out) {
            out.key("frame").begin_object().member("id", frame_of(session)).member("url", to).end_object();
        });
        // The navigation was answered and its first two events are out, so the browser ends in the
        // middle of a load.
        if (to.ends_with("/dies")) ::_exit(3);
        if (to.ends_with("/crash")) return tell(session, "Inspector.targetCrashed", [](Writer&) {});
        if (to.ends_with("/silent")) silent = true;
        // Neither of these loads gets its Page.frameStoppedLoading, but after /stuck commands are
        // still answered.
        if (silent || to.ends_with("/stuck")) return;
        if (to.ends_with("/flood"))
            for (int i = 0; i < 100'000; ++i) {
                // Even lines are errors and odd ones logs. With a window at every hundredth line
                // that makes 100,000 lines and 1,000 windows, after which the load ends as usual.
                say(session, i % 2 ? "log" : "error", "line " + std::to_string(i));
                if (i % 100 == 0)
                    tell(session, "Page.windowOpen", [](Writer& out) {
                        out.member("url", "http://localhost/ad").member("userGesture", false);
                    });
            }
        if (to.ends_with("/lies")) {
            // In turn: JSON that breaks off, a result that is a number for an unasked id, 70 MiB
            // that are no JSON, and arrays where an object belongs.
            send("{\"id\":1,");
            send(R"({"id":99999,"result":7})");
            send(std::string(70 << 20, 'x'));
            send("[[[]]]");
            tell(session, "Page.screencastFrame",
                 [](Writer& out) { out.member("data", 5).member("sessionId", "x"); });
            draw(session, "bm8gcGljdHVyZQ==");
            say("session9", "error", "of no page");
        }
        if (to.ends_with("/fonts"))
            tell(session, "Log.entryAdded", [](Writer& out) {
                out.key("entry").begin_object().member("source", "network").member("level", "error");
                out.member("text", "Failed to load resource")
                    .member("url", "https://fonts.test/a")
                    .end_object();
            });
        draw(session);
        tell(session, "Page.frameStoppedLoading");
        // Set last, so the page looks loaded before its session stops answering.
        if (to.ends_with("/loops")) looping = session;
    }

    void take(Value message) {
        const std::string_view method = message["method"].text(), session = message["sessionId"].text();
        const Value given = message["params"];
        if (silent || (!looping.empty() && session == looping)) return;
        std::string answer;
        Writer out(answer);
        // A message without a usable id is answered with id 0, and a method that isn't handled
        // below gets an empty result.
        out.begin_object().member("id", message["id"].unsigned_().value_or(0)).key("result").begin_object();
        if (method == "Target.createBrowserContext") out.member("browserContextId", "context");
        // Targets count from 1. Attaching to "page3" cuts off "page" and gives "session3", the
        // form that frame_of relies on.
        if (method == "Target.createTarget") out.member("targetId", "page" + std::to_string(++targets));
        if (method == "Target.attachToTarget")
            out.member("sessionId", "session" + std::string(given["targetId"].text().substr(4)));
        if (method == "Page.navigate") out.member("frameId", frame_of(session)).member("loaderId", "1");
        if (method == "Page.captureScreenshot") out.member("data", kPicture);
        if (method == "Page.createIsolatedWorld") out.member("executionContextId", 7);
        if (method == "Runtime.evaluate") {
            // The script isn't run: a mention of elementFromPoint decides which answer it gets.
            // Either value is a string that holds JSON, not an object.
            const bool picks = given["expression"].text().contains("elementFromPoint");
            out.key("result").begin_object();
            out.member("value",
                       picks ? R"({"selector":"div.card.wide","text":""})" : R"({"title":"Stand-in"})");
            out.end_object();
        }
        if (method == "Page.getNavigationHistory") {
            out.member("currentIndex", 1).key("entries").begin_array();
            for (std::string_view url :
                 {std::string_view("http://localhost/first"), std::string_view(address)})
                out.begin_object().member("id", url == address ? 2 : 1).member("url", url).end_object();
            out.end_array();
        }
        out.end_object().end_object();
        // The answer leaves before the effects of the command, so even a navigation to /dies is
        // answered.
        send(std::move(answer));
        if (method == "Page.startScreencast") drawing = true, draw(session);
        if (method == "Page.stopScreencast") drawing = false;
        if (method == "Page.navigate") go(session, given["url"].text());
        if (method == "Page.navigateToHistoryEntry") go(session, "http://localhost/first");
        // go assigns its argument to address, so it gets a copy and not a view into the string
        // being overwritten.
        if (method == "Page.reload") go(session, std::string(address));
        if (method == "Input.dispatchMouseEvent" && given["type"].text() != "mouseMoved") {
            // A wheel event tells its deltaY in place of y: a press at 10, 20 reads "mousePressed
            // 10 20", a wheel turned by 120 there "mouseWheel 10 120".
            say(session, "log",
                std::string(given["type"].text()) + " " + std::string(given["x"].raw()) + " " +
                    std::string(given["deltaY"] ? given["deltaY"].raw() : given["y"].raw()));
            draw(session);
        }
    }
};

}  // namespace

// One read may bring half a message or several, so text keeps what came until its NUL arrives, and
// exchange empties it for the next. What doesn't parse is dropped unanswered. The loop ends when
// read fails or the other side has closed.
int main() {
    Stand stand;
    std::string text;
    char bytes[4096];
    for (ssize_t got; (got = ::read(3, bytes, sizeof bytes)) > 0;)
        for (char c : std::string_view(bytes, static_cast<size_t>(got))) {
            if (c != '\0') {
                text += c;
                continue;
            }
            if (auto message = zelk::json::Document::parse(std::exchange(text, {})))
                stand.take(message->root());
        }
}
