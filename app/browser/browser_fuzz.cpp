/*
 * Plays the browser's side of the conversation from fuzz input and lets the page code react to it.
 * The sources are included whole, so their inner types can be reached, and stubs stand in for the
 * window and for the traffic with the child. What the page code sends ends in `send`, which keeps
 * its id in `asked`; each input line then becomes an event or the answer to the oldest id, and
 * goes in through `take`.
 */
#include <cstdlib>
#include <deque>

#include "app/browser/browser.cpp"
#include "app/browser/browser_page.cpp"
#include "app/browser/console_lines.cpp"
#include "app/browser/film_page.cpp"

// Without a window, and with a browser that only notes what it was asked.
namespace zelk::ui {
// The function is dropped without a run, so `once` has to clear its flag through the holder that
// dies with it.
bool post(std::function<void()>) { return false; }
void redraw() {}
void repaint() {}
Result<Image> Image::decode(std::string_view, int) { return fail("NotAnImage"); }
}  // namespace zelk::ui

namespace zelk::app {

// Ids that were sent and not answered yet, the oldest in front.
static std::deque<uint64_t> asked;

std::string find_chromium() { return {}; }
bool has_pdf_viewer(std::string_view) { return false; }
bool runs_without_sandbox() { return false; }
Chromium::~Chromium() { child_.stop(0ms); }
bool Chromium::has_more_to_write() const { return false; }
void Chromium::write() {}
bool Chromium::read(const std::function<void(json::Document)>&) { return false; }
void Chromium::read_words() {}
std::string Chromium::last_words() { return {}; }
Result<std::unique_ptr<Chromium>> Chromium::start(const std::string& program, const std::string&, float,
                                                  bool) {
    // A process runs just so that a Chromium object can exist; the stubs above neither write to it
    // nor read from it.
    Child child = TRY(Child::start({.argv = {program}, .in = Command::Stream::pipe}));
    return std::unique_ptr<Chromium>(new Chromium(std::move(child), {}, {}));
}

// No page gets a file of this machine: nobody lets it.
bool Chromium::send(std::string_view message) {
    // A message ends with one byte that isn't part of its JSON.
    message.remove_suffix(1);
    const auto document = json::Document::parse(std::string(message));
    // What can't be parsed counts as a failure too, as the page code wrote it itself.
    if (!document || (*document)["method"].text() == "Fetch.continueRequest") std::abort();
    asked.push_back(*(*document)["id"].unsigned_());
    return true;
}

}  // namespace zelk::app

using namespace zelk;
using namespace zelk::app;

// The order matters to stored inputs, since a line names an event by its place here.
constexpr std::string_view kEvents[] = {"Page.screencastFrame",
                                        "Fetch.requestPaused",
                                        "Page.frameStartedNavigating",
                                        "Page.frameStartedLoading",
                                        "Page.frameStoppedLoading",
                                        "Page.frameNavigated",
                                        "Page.navigatedWithinDocument",
                                        "Page.javascriptDialogOpening",
                                        "Page.windowOpen",
                                        "Page.downloadWillBegin",
                                        "Inspector.targetCrashed",
                                        "Runtime.consoleAPICalled",
                                        "Runtime.exceptionThrown",
                                        "Log.entryAdded",
                                        "Target.targetCreated"};

// What the browser tells of a page, a message a line: an event, by its first byte, or the answer to the
// oldest question.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Kept from one input to the next, so that not each of them starts a process.
    static const auto browser = [] {
        auto made = std::make_shared<Browser::State>("cat", false);
        made->child = *Chromium::start("cat", {}, 1, false);
        return made;
    }();
    // Both are emptied together: an id in `asked` stands for a reply that waits in `replies`.
    asked.clear();
    browser->replies.clear();
    const auto inside =
        std::make_shared<BrowserPage::Inside>(browser, zelk::app::Reach::this_machine,
                                              [](const std::string&, const auto& answer) { answer(false); });
    browser->pages = {inside};
    BrowserPage page(inside);
    page.open("http://localhost/");
    // The head leaves an object open and the last brace is added here. A line that doesn't make
    // valid JSON is skipped.
    auto tell = [&](std::string_view head, std::string_view rest) {
        if (const auto message = json::Document::parse(fmt::format("{}{}}}", head, rest)))
            browser->take(*message);
    };
    // The loop below gives one and the same result to whatever is asked until a session exists. It
    // holds the names that the set-up steps look for, so each finds its own.
    auto answer = [&](std::string_view result) {
        if (asked.empty()) return;
        const uint64_t id = asked.front();
        asked.pop_front();
        tell(fmt::format(R"({{"id":{},"result":)", id), result);
    };
    while (inside->session.empty()) answer(R"({"browserContextId":"c","targetId":"t","sessionId":"s"})");

    page.resize(300, 300);
    for (std::string_view line : split({reinterpret_cast<const char*>(data), size}, '\n')) {
        if (line.empty()) continue;
        // There are 15 events, so the remainder is taken by 16: the character 0, which is 48,
        // gives the first event, and a question mark, 63, gives 15, an answer.
        const size_t kind = static_cast<unsigned char>(line[0]) % (std::size(kEvents) + 1);
        line.remove_prefix(1);
        if (kind == std::size(kEvents))
            answer(line);
        else
            tell(fmt::format(R"({{"method":"{}","sessionId":"s","params":)", kEvents[kind]), line);
        // Clicks in whatever state the line has left the page, which gives later lines more
        // questions to answer.
        page.click(1, 1);
    }
    // The limits that `now` and `note_kept_from` keep have to hold after any input.
    const auto now = page.now();
    if (now->console.size() > 80 || now->kept_from.size() > 20) std::abort();
    (void)console_lines_for_inspect(now->console);
    (void)last_errors(now->console);
    return 0;
}
