/*
 * Turns what callers want of a page into DevTools commands, and builds its state from the events
 * and answers that come back. `begin` notes the wish; without a session, `attach` makes a context,
 * a target and a session, one step per answer, and `begin_session` ends in `go`, which navigates.
 * Events arrive in `take`; `change` drops the published copy and wakes waiters and windows, and
 * `now` copies the state afresh when asked. The browser's mutex guards all this: the public
 * methods take it, directly or through `wait_for`, and replies run with it held.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "app/browser/browser_inside.h"
#include "app/browser/console_lines.h"
#include "app/browser/film_page.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/json/values.h"
#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/state/cx.h"
#include "ui/state/repaint.h"
#include "ui/state/task.h"

namespace zelk::app {
namespace {

using Wish = BrowserPage::Inside::Wish;

// At the 201st line the console is cut to its newest 160, so the next 40 come without moving the
// rest. Readers get the last 80 of them.
constexpr size_t kMostLines = 200, kKeptLines = 160, kToldLines = 80, kMostAskedFor = 32, kMostHosts = 20;
constexpr Phrase kCrashed = "This page has crashed."_t, kRefused = "The browser couldn't open a page."_t;

// Nobody listens there.
constexpr std::string_view kDeadEnd = "127.0.0.1:1",
                           kThisMachine = ";localhost;*.localhost;127.0.0.0/8;[::1]";

// An error is caught and returned as JSON, so the caller gets an object either way. Headings are
// cut to 12 before the empty ones are dropped, so fewer may come even where the page has more.
constexpr std::string_view kSummary = R"js((() => { try {
    const text = e => (e.innerText || '').replace(/\s+/g, ' ').trim();
    return JSON.stringify({title: document.title || '', url: location.href,
        headings: [...document.querySelectorAll('h1,h2,h3')].slice(0, 12).map(text).filter(t => t),
        text: document.body ? text(document.body).slice(0, 2600) : ''});
} catch (error) { return JSON.stringify({error: String(error)}); } })())js";

// `some` drops duplicates and keeps the first 20. An element may stand out by one pixel before it
// is listed: where the root is 600 wide, a right edge at 601 passes and one at 601.5 doesn't. A
// picture that is still loading isn't counted as broken, as it isn't complete.
constexpr std::string_view kMeasure = R"js((() => {
    const root = document.documentElement, some = list => [...new Set(list)].slice(0, 20);
    const name = e => e.tagName.toLowerCase() + (e.id ? '#' + e.id : '');
    return JSON.stringify({width: innerWidth, height: innerHeight, title: document.title,
        horizontalOverflow: Math.max(0, root.scrollWidth - root.clientWidth), scrollHeight: root.scrollHeight,
        tooWide: some([...document.querySelectorAll('body *')]
            .filter(e => e.getBoundingClientRect().right > root.clientWidth + 1).map(name)),
        brokenImages: some([...document.images].filter(i => i.complete && !i.naturalWidth).map(i => i.src)),
        fonts: some([...document.fonts].filter(f => f.status === 'loaded').map(f => f.family)),
        headings: [...document.querySelectorAll('h1,h2,h3')].slice(0, 12).map(e => e.innerText.trim())});
})())js";

// The list of a select box is a window of its own, which no picture has. So a box that is clicked gets one
// that is part of the page, as long as it is open.
constexpr std::string_view kPickers = R"js((() => {
    const rule = '[data-zelk-picker]', sheet = new CSSStyleSheet();
    sheet.replaceSync(`select${rule}, select${rule}::picker(select) { appearance: base-select !important }`);
    addEventListener('mousedown', event => {
        const box = event.target instanceof Element && event.target.closest('select');
        if (!box || box.multiple || box.size > 1) return;
        if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
        box.dataset.zelkPicker = '';
    }, true);
    addEventListener('click', () => setTimeout(() => {
        for (const box of document.querySelectorAll(rule)) if (!box.matches(':open')) delete box.dataset.zelkPicker;
    }, 50), true);
})())js";

// `click` appends the coordinates as a call. `elementFromPoint` stops at the host of a shadow
// tree, so the loop goes inward until it finds nothing deeper. The selector is the tag with its
// id, or else with two classes at most, as in button.primary.large. For an SVG element `className`
// is no string, hence the test.
constexpr std::string_view kPick = R"js(((x, y) => {
    let found = document.elementFromPoint(x, y);
    while (found && found.shadowRoot && found.shadowRoot.elementFromPoint(x, y) !== found &&
           found.shadowRoot.elementFromPoint(x, y)) found = found.shadowRoot.elementFromPoint(x, y);
    if (!found) return '';
    const names = typeof found.className === 'string' ? found.className.trim().split(/\s+/).filter(n => n) : [];
    return JSON.stringify({
        selector: found.tagName.toLowerCase() +
            (found.id ? '#' + found.id : names.slice(0, 2).map(name => '.' + name).join('')),
        text: (found.innerText || found.getAttribute('aria-label') || found.value || '').trim().slice(0, 120)});
}))js";

// What a site keeps, and how another page of the site gets it.
constexpr std::string_view kStored = R"js((() => { try {
    return JSON.stringify([location.origin, Object.entries(localStorage), Object.entries(sessionStorage)]);
} catch { return ''; } })())js";
// Called with what `kStored` returned: the origin, then the local and the session entries, which
// `shift` takes in that same order. It runs in each new document while it is registered, so the
// origin is compared first, or one site's values would land in another's storage.
constexpr std::string_view kStore = R"js((([origin, ...all]) => { try {
    if (location.origin !== origin) return;
    for (const storage of [localStorage, sessionStorage])
        for (const [name, text] of all.shift()) storage.setItem(name, text);
} catch {} }))js";

// Many changes before the window comes to it are one.
void once(std::atomic<bool>& due, void (*f)()) {
    // Whoever finds the flag set may leave, as the function already posted will do the work for
    // both. The flag has to outlive that function, so callers pass a static one.
    if (due.exchange(true)) return;
    // Also where the window goes before its turn comes.
    const std::shared_ptr<void> over(&due,
                                     [](void* flag) { *static_cast<std::atomic<bool>*>(flag) = false; });
    // The flag is cleared before `f` runs, so that a change made meanwhile is posted anew rather
    // than lost.
    ui::post([over, &due, f] {
        due = false;
        f();
    });
}

// A page could show any file in a frame, or go there, and an agent that may not read it would have its
// picture. Run as a script, a list of keys tells them in its error. What is called a page or a script may be
// a link to something else.
bool is_of_its_kind(const std::string& path, std::string_view kind) {
    // A path that can't be resolved is judged by its own name alone.
    const std::string real = real_path(path).value_or(path);
    auto are_called = [&](std::initializer_list<std::string_view> endings) {
        // Both names have to fit: a link called a.html that leads to a file called passwd is
        // refused as a document.
        return std::ranges::all_of(std::array{lower_ascii(path), lower_ascii(real)}, [&](auto& name) {
            return std::ranges::any_of(endings, [&](auto ending) { return name.ends_with(ending); });
        });
    };
    // A folder passes as a document, whatever it is called.
    if (kind == "Document") return is_folder(real) || are_called({".html", ".htm", ".xhtml", ".svg", ".pdf"});
    // Kinds other than documents and scripts, such as pictures and styles, pass here whatever
    // their name.
    return kind != "Script" || are_called({".js", ".mjs", ".cjs"});
}

bool can_show(std::string_view address) {
    // The longest of these beginnings has 14 characters, so 16 are enough, and a long data address
    // isn't copied whole. Capitals don't matter for them, but about:blank has to be written just
    // so.
    const std::string start = lower_ascii(address.substr(0, 16));
    for (std::string_view known : {"http://", "https://", "file://", "data:text/html"})
        if (start.starts_with(known)) return true;
    return address == "about:blank";
}

std::string text_of(json::Value value) { return std::string(value.text()); }

}  // namespace

void repaint_soon() {
    // A flag of its own, apart from the one in `change`: a redraw that is due must not swallow a
    // repaint.
    static std::atomic<bool> due;
    once(due, ui::repaint);
}

void BrowserPage::Inside::change() {
    static std::atomic<bool> due;
    // While a published copy exists, `now` hands it out, so a change to `state` that isn't
    // followed by this stays unseen. The flag above is shared by all pages, and many that change
    // at once cost one redraw.
    published.reset();
    browser->changed.notify_all();
    once(due, ui::redraw);
}

void BrowserPage::Inside::log(std::string line) {
    // Counted apart from the lines, so errors whose lines were cut away still count until the
    // console is cleared.
    state.errors += is_error_line(line) ? 1 : 0;
    state.console.push_back(std::move(line));
    if (state.console.size() > kMostLines)
        state.console.erase(state.console.begin(), state.console.end() - kKeptLines);
    change();
}

void BrowserPage::Inside::fail_with(Phrase problem, const std::string& last_words) {
    // Reloaded, it goes on where it was.
    if (!session.empty() && wish.kind == Wish::address && can_show(state.url)) wish.text = state.url;
    // Comes after the test above, which needs to know whether there was a session. From here on
    // `ask` sends nothing until there is a new one.
    session.clear();
    attaching = scrolls = false;
    // The question that was out went with its session. Left false, `expect_answer` would return
    // early and not ask the next one.
    answers = true;
    back = forward = 0;
    picture.clear();
    state.picture = {};
    state.loading = state.can_back = state.can_forward = state.inspecting = false;
    // A page that was never given anything to show has no problem to tell. The wish itself is
    // kept, so that `reload` can begin it again.
    if (wish.kind != Wish::nothing) state.problem = problem, state.last_words = last_words;
    change();
}

// Each page has surroundings of its own: neither cookies nor the way out are another's.
void BrowserPage::Inside::attach() {
    // While `moving` is set, the thread of `go_on_from` still fetches what the earlier page had,
    // and sees to the attaching when it is done.
    if (attaching || closed || moving) return;
    // It stays set once the session is there, so `begin` starts no second attach while
    // `give_up_place` changes the target. `fail_with` takes it back.
    attaching = true;
    browser->ask(
        {}, "Target.createBrowserContext",
        [this](json::Writer& to) {
            // The context goes with the connection, even where the destructor's request doesn't
            // get through.
            to.member("disposeOnDetach", true);
            if (reach == Reach::everywhere) return;
            // All traffic is sent to a proxy where nobody listens, but for what the bypass list
            // excepts. Chromium excepts loopback by itself, and "<-loopback>" takes that away. So
            // with `nothing` even localhost ends at the proxy, while with `this_machine` the names
            // in `kThisMachine` are excepted again.
            to.member("proxyServer", kDeadEnd);
            to.member("proxyBypassList",
                      "<-loopback>" + std::string(reach == Reach::this_machine ? kThisMachine : ""));
        },
        [self = shared_from_this()](json::Value made) {
            if (!self->is_answered(made)) return;
            self->context = text_of(made["browserContextId"]);
            // Asked before the target is made, so no page opens in this context ahead of it.
            self->browser->ask({}, "Browser.setDownloadBehavior", [&](json::Writer& to) {
                to.member("behavior", "deny").member("browserContextId", self->context);
            });
            self->attach_with_cookies();
        });
}

void BrowserPage::Inside::attach_with_cookies() {
    // The target is made when the cookies are answered for, so its first request can carry them. A
    // refusal is passed over, and the page then opens without them.
    if (cookies.empty()) return attach_target();
    browser->ask(
        {}, "Storage.setCookies",
        [this](json::Writer& to) { to.member("browserContextId", context).key("cookies").raw(cookies); },
        [self = shared_from_this()](json::Value) { self->attach_target(); });
    // Only after `ask`, whose parameters read them while it runs. Emptied, they aren't set again
    // over newer ones by a later attach.
    cookies.clear();
}

bool BrowserPage::Inside::is_answered(json::Value answer) {
    // A refusal makes the page fail, while one that was closed meanwhile is left alone. In both
    // cases the set-up ends at this step.
    if (!answer && !closed) fail_with(kRefused);
    return answer && !closed;
}

void BrowserPage::Inside::attach_target() {
    // The target starts blank, and what is wished for is opened only once the session is ready.
    // With `flatten`, the session's messages come over the same connection, told apart by its
    // name.
    auto self = shared_from_this();
    browser->ask(
        {}, "Target.createTarget",
        [this](json::Writer& to) { to.member("url", "about:blank").member("browserContextId", context); },
        [self](json::Value opened) {
            if (!self->is_answered(opened)) return;
            // Serves as the frame's name too, until `frameNavigated` tells the current one.
            self->frame = self->target = text_of(opened["targetId"]);
            self->browser->ask(
                {}, "Target.attachToTarget",
                [&](json::Writer& to) { to.member("targetId", self->target).member("flatten", true); },
                [self](json::Value attached) {
                    if (self->is_answered(attached)) self->begin_session(text_of(attached["sessionId"]));
                });
        });
}

// A page whose script never ends holds on to its place, and nothing else can be shown there.
void BrowserPage::Inside::expect_answer() {
    // Asks for a trivial script, which can be answered only when the page's own scripts let go.
    // While one question is out no second is sent, so `probed` keeps the time of the first.
    if (session.empty() || !answers) return;
    answers = false;
    probed = Deadline::Clock::now();
    ask(
        "Runtime.evaluate", [](json::Writer& to) { to.member("expression", "1"); },
        [self = shared_from_this(), asked = session](json::Value) {
            // A late answer from a session that was replaced says nothing about the present one.
            if (self->session == asked) self->answers = true;
        });
    browser->tell();
}

void BrowserPage::Inside::give_up_place() {
    answers = true;
    // Goes to the browser and not to the page, which doesn't answer. The context stays, and its
    // cookies with it; the new target shows the wish again by way of `begin_session` and `go`.
    browser->ask({}, "Target.closeTarget", [this](json::Writer& to) { to.member("targetId", target); });
    // Emptied at once, so that nothing more is sent to the old target and late answers about its
    // files are ignored.
    session.clear();
    scrolls = false;
    attach_target();
}

void BrowserPage::Inside::begin_session(Session its_name) {
    // The session is named outright in these calls, because `Inside::ask` drops everything as long
    // as `session` is empty.
    for (std::string_view part : {"Page.enable", "Log.enable"}) browser->ask(its_name, part);
    browser->ask(its_name, "Page.addScriptToEvaluateOnNewDocument",
                 [](json::Writer& to) { to.member("source", kPickers).member("worldName", "zelk"); });
    browser->ask(its_name, "Fetch.enable", [self = shared_from_this()](json::Writer& to) {
        // With `may_load`, each request for a file is paused and comes to `take_file_request`.
        // Without it only documents are, and pictures or scripts load unasked.
        to.key("patterns").begin_array().begin_object().member("urlPattern", "file://*");
        if (!self->may_load) to.member("resourceType", "Document");
        to.end_object().end_array();
    });
    if (!stored.empty())
        browser->ask(
            its_name, "Page.addScriptToEvaluateOnNewDocument",
            [this](json::Writer& to) {
                // Taken out as it is sent, so a later session doesn't write these old values over
                // newer ones.
                to.member("source", fmt::format("{}({})", kStore, std::exchange(stored, {})))
                    .member("worldName", "zelk");
            },
            [self = shared_from_this()](json::Value added) { self->storing = text_of(added["identifier"]); });
    // A page that is sent elsewhere before it has answered once may crash.
    browser->ask(its_name, "Runtime.enable", {}, [self = shared_from_this(), its_name](json::Value) {
        if (self->closed) return;
        // From here on `ask` gets through. The size and the wish for pictures may have been set
        // before and dropped, so they are told now, ahead of the navigation.
        self->session = its_name;
        self->ask("Emulation.setFocusEmulationEnabled", [](json::Writer& to) { to.member("enabled", true); });
        self->fit();
        if (self->visible) self->draw();
        self->go();
        self->change();
    });
}

void BrowserPage::Inside::fit() {
    // Width and height count in the page's own pixels. A factor of 0 overrides nothing, so the
    // browser's own scale holds.
    ask("Emulation.setDeviceMetricsOverride", [this](json::Writer& to) {
        to.member("width", int(width)).member("height", int(height));
        to.member("deviceScaleFactor", 0).member("mobile", false);
    });
}

void BrowserPage::Inside::draw() {
    // The pictures come as `screencastFrame` events, and the browser holds back further ones until
    // those it sent are acknowledged.
    ask("Page.startScreencast", [](json::Writer& to) { to.member("format", "jpeg").member("quality", 86); });
}

void BrowserPage::Inside::begin(Wish::Kind kind, std::string text) {
    if (closed) return;
    wish = {kind, std::move(text)};
    // Answers to earlier navigations carry the old number, and `go` ignores them.
    ++visits;
    started = arrived = false;
    state.kept_from.clear();
    // Without a program nothing will load, so the problem stays as it is and the page doesn't
    // claim to be loading.
    if (!browser->program.empty()) state.problem = {}, state.loading = true;
    // The question goes out ahead of the navigation, so it is put to the page that holds the place
    // now. Without a session, an attach begins if there is a child, or else the thread is woken.
    // An attach already under way finds the new wish when it comes to `go`.
    if (!session.empty())
        expect_answer(), go();
    else if (browser->child && !attaching)
        attach();
    else if (browser->wake)
        browser->tell();
    change();
}

void BrowserPage::Inside::go() {
    if (wish.kind == Wish::nothing) return;
    auto self = shared_from_this();
    // Text is shown in two steps: a blank page first, and the text put into it once that has
    // arrived.
    std::string address = wish.kind == Wish::html ? "about:blank" : wish.text;
    if (wish.kind == Wish::film) {
        // A page that is text may not play what lies on this machine.
        const std::string file = fmt::format("{}/film-{}.html", browser->profile, frame);
        // The frame's name in the file's name keeps the films of two pages apart. If it can't be
        // written, the page fails before anything is navigated.
        if (!replace_user_file(file, film_page(wish.text))) return fail_with(kRefused);
        address = "file://" + file;
    }
    state.inspecting = false;
    ask(
        "Page.navigate", [&](json::Writer& to) { to.member("url", address); },
        [self, visit = visits](json::Value arrived) {
            // Something else was asked for since, and its own answer will settle `loading`.
            if (self->visits != visit) return;
            self->arrived = true;
            if (self->wish.kind == Wish::html && arrived["frameId"]) {
                self->ask(
                    "Page.setDocumentContent",
                    [&](json::Writer& to) {
                        to.member("frameId", arrived["frameId"].text()).member("html", self->wish.text);
                    },
                    [self](json::Value) {
                        // Loading ends here for text, as `take` passes over `frameStoppedLoading`
                        // for such a page.
                        self->state.loading = false;
                        self->change();
                    });
            } else if (!arrived["loaderId"] || arrived["isDownload"].boolean().value_or(false)) {
                // Without a `loaderId` there is no new document, as for a jump to another part of
                // the same page or a refusal, and a download brings none either. So loading ends
                // here and doesn't wait for one.
                self->state.loading = false;  // it stays where it was
                self->change();
            }
        });
}

void BrowserPage::Inside::take(std::string_view method, json::Value event) {
    // Tells the page's own frame from those embedded in it, whose loading and moves within a
    // document don't count as the page's.
    auto is_outermost = [&] { return event["frameId"].text() == frame; };
    if (method == "Page.screencastFrame") {
        // Just the newest picture is kept. One that is replaced still has to be acknowledged, or
        // the browser would go on waiting for it.
        if (!picture.empty()) acknowledge(picture_id);  // nobody will see that one
        // It stays encoded for now, so `state` has nothing new and `change` isn't called.
        picture = text_of(event["data"]);
        picture_id = event["sessionId"].integer().value_or(0);
        picture_width = static_cast<float>(event["metadata"]["deviceWidth"].number().value_or(0));
        picture_height = static_cast<float>(event["metadata"]["deviceHeight"].number().value_or(0));
    } else if (method == "Fetch.requestPaused") {
        take_file_request(event);
    } else if (method == "Page.frameStartedNavigating") {
        // Not limited to the outermost frame: what an embedded one wants counts as well.
        note_kept_from(event["url"].text());
    } else if (method == "Page.frameStartedLoading" && is_outermost()) {
        // After `begin` or `reload` has cleared both, `started` and `arrived` tell the end of this
        // load from a late one of the page before.
        state.loading = started = true;
        change();
    } else if (method == "Page.frameStoppedLoading" && is_outermost() && wish.kind != Wish::html) {
        if (!started && !arrived) return;  // that was the page before
        take_history();
        state.loading = false;
        // The script has done its work with the first load. If it stayed, each later document of
        // that site would get the old values again.
        if (!storing.empty())
            ask("Page.removeScriptToEvaluateOnNewDocument",
                [this](json::Writer& to) { to.member("identifier", std::exchange(storing, {})); });
        if (wish.kind == Wish::film)
            ask("Runtime.evaluate", [](json::Writer& to) {
                // Chromium holds back a film with sound that no user has started, so it is played
                // as if by a gesture.
                to.member("expression", "document.querySelector('video').play()").member("userGesture", true);
            });
        change();
    } else if (method == "Page.frameNavigated" && !event["frame"]["parentId"]) {
        const json::Value now = event["frame"];
        // Taken anew each time, since `evaluate` and the test for the outermost frame go by it.
        frame = text_of(now["id"]);
        // For an error page `url` names the browser's own page, and `unreachableUrl` what was
        // wanted. The part from the # on comes separately and is appended.
        state.url = text_of(now["unreachableUrl"] ? now["unreachableUrl"] : now["url"]);
        state.url += now["urlFragment"].text();
        if (now["unreachableUrl"] && reach != Reach::everywhere)
            log(console_line("warn",
                             (reach == Reach::nothing ? "This page may reach nothing else: "
                                                      : "Only servers of this machine can be reached: ") +
                                 state.url));
        // The blank page is only a place for text or a beginning, so no address is shown for it.
        if (state.url == "about:blank") state.url.clear();
        // A wheel event that the document before didn't answer no longer holds back the next one.
        scrolls = false;
        take_history();
        change();
    } else if (method == "Page.navigatedWithinDocument" && is_outermost()) {
        state.url = text_of(event["url"]);
        take_history();
        change();
    } else if (method == "Page.javascriptDialogOpening") {
        // An open dialog stops the page until it is answered. A question before leaving is
        // accepted, or the page could refuse to be left; alerts, confirmations and prompts are
        // dismissed, and a line in the console says so.
        const std::string_view kind = event["type"].text();
        ask("Page.handleJavaScriptDialog",
            [&](json::Writer& to) { to.member("accept", kind == "beforeunload"); });
        if (kind != "beforeunload")
            log(console_line("warn", fmt::format("{} was dismissed: {}", kind, event["message"].text())));
    } else if (method == "Page.windowOpen" && event["userGesture"].boolean().value_or(false)) {
        // There is no second window, so a link that a click opens in one is followed in this page
        // instead. A page of text or a film stays as it is.
        if (can_show(event["url"].text()) && wish.kind == Wish::address)
            begin(Wish::address, text_of(event["url"]));
    } else if (method == "Page.downloadWillBegin") {
        log(console_line("warn",
                         fmt::format("A download was refused: {}", event["suggestedFilename"].text())));
    } else if (method == "Inspector.targetCrashed") {
        // `fail_with` gives up the session, but a crashed target can still be navigated. So the
        // session is put back, and a later `begin` uses it instead of attaching anew.
        const Session alive = session;
        fail_with(kCrashed);
        session = alive;  // it can go elsewhere
        attaching = true;
    } else if (auto line = read_console_line(method, event)) {
        if (const json::Value entry = event["entry"]; entry["source"].text() == "network") {
            const std::string_view text = entry["text"].text();
            // The address stands between quotes in the text: with the first quote at 24, the cut
            // begins at 25 and ends before the next one. Without a closing quote it runs to the
            // end.
            const size_t socket = text.find("'ws");  // of these only the text tells the address
            note_kept_from(socket == text.npos
                               ? entry["url"].text()
                               : text.substr(socket + 1, text.find('\'', socket + 1) - socket - 1));
        }
        log(std::move(*line));
    }
}

// The answer about a file may take a while, and comes from another thread.
void BrowserPage::Inside::take_file_request(json::Value event) {
    // Address, file and request id are copied, because the answer may come long after this event
    // is gone.
    const std::string address = text_of(event["request"]["url"]), file = file_of(address);
    const std::string_view kind = event["resourceType"].text();
    auto settle = [self = shared_from_this(), asked = session, id = text_of(event["requestId"]),
                   address](bool allowed) {
        // The request belonged to a session that was replaced, so there is nothing left to answer.
        // Whoever calls this holds the mutex.
        if (self->session != asked) return;
        self->ask(allowed ? "Fetch.continueRequest" : "Fetch.failRequest", [&](json::Writer& to) {
            to.member("requestId", id);
            if (!allowed) to.member("errorReason", "AccessDenied");
        });
        if (!allowed) self->log(console_line("warn", "A page may not show this file by itself", address));
    };
    // A document that `open` named needs no further leave, but only in the page's own frame. The
    // same file in an embedded frame goes through the checks below.
    const bool is_named = kind == "Document" && event["frameId"].text() == frame && contains(asked_for, file);
    if (is_named) return settle(true);
    // Comes before `may_load` is looked at, so a file of the wrong kind is refused even where
    // nobody would be asked.
    if (file.empty() || !is_of_its_kind(file, kind)) return settle(false);
    if (!may_load) return settle(true);
    // Put off until the mutex is free: `may_load` is the caller's code and may answer at once, and
    // its answer takes the mutex itself.
    browser->questions.emplace_back([this, self = shared_from_this(), file, settle] {
        // The resolved path is asked about, so a link is judged by the place it leads to.
        may_load(real_path(file).value_or(file), [self, settle](bool allowed) {
            std::lock_guard lock(self->browser->mutex);
            settle(allowed);
        });
    });
}

void BrowserPage::Inside::note_kept_from(std::string_view address) {
    // Once 20 hosts are noted, further ones are dropped and the first stay.
    if (reach == Reach::everywhere || state.kept_from.size() == kMostHosts) return;
    // A socket's address is turned into the web address of the same kind, ws into http and wss
    // into https, and then goes through the same checks.
    for (const auto& [socket, page] : {std::pair("ws://", "http://"), std::pair("wss://", "https://")})
        if (address.starts_with(socket))
            return note_kept_from(page + std::string(address.substr(std::string_view(socket).size())));
    if (web_scheme(address).empty()) return;
    const auto url = Url::parse(address);
    // A host of this machine isn't listed, whatever the reach, and each other host is listed once.
    if (!url || is_loopback_host(url->host) || contains(state.kept_from, url->host)) return;
    state.kept_from.push_back(url->host);
    change();
}

void BrowserPage::Inside::acknowledge(int64_t number) {
    // Despite its name, the `sessionId` here is the number that came with the picture, not the
    // page's session.
    ask("Page.screencastFrameAck", [number](json::Writer& to) { to.member("sessionId", number); });
}

void BrowserPage::Inside::take_history() {
    ask("Page.getNavigationHistory", {}, [self = shared_from_this()](json::Value history) {
        if (!history) return;  // the page is just being replaced; it is asked again once it is there
        const auto at = history["currentIndex"].unsigned_().value_or(0);
        auto entry = [&](uint64_t index) {
            const json::Value there = history["entries"][index];
            // What it began with is no place to go back to.
            return there["url"].text() == "about:blank" ? 0 : there["id"].integer().value_or(0);
        };
        // With a blank page, A and B in the history and A showing, `back` is 0 because only the
        // blank page lies before it, and `forward` is B's id. Where there is no later entry,
        // `forward` is 0.
        self->back = at > 0 ? entry(at - 1) : 0;
        self->forward = entry(at + 1);
        self->state.can_back = self->back != 0;
        self->state.can_forward = self->forward != 0;
        self->change();
    });
}

void BrowserPage::Inside::go_to_entry(int64_t entry) {
    // `back` and `forward` pass on what they have, and 0 stands for no such entry.
    if (entry == 0) return;
    ask("Page.navigateToHistoryEntry", [entry](json::Writer& to) { to.member("entryId", entry); });
}

void BrowserPage::Inside::scroll_on() {
    // One wheel event is out at a time. What is added meanwhile gathers in the two sums and goes
    // out as one event when the answer calls this again, so a slow page doesn't get a long queue.
    if (scrolls || (scroll_right == 0 && scroll_down == 0)) return;
    scrolls = true;
    // The sum is set to 0 and what is over the limit is dropped: of 5000 down, 2000 are sent and
    // the rest is forgotten.
    auto limited = [](double& way) { return std::clamp(std::exchange(way, 0), -2000., 2000.); };
    const double right = limited(scroll_right), down = limited(scroll_down);
    ask(
        "Input.dispatchMouseEvent",
        [&](json::Writer& to) {
            to.member("type", "mouseWheel").member("x", scroll_x).member("y", scroll_y);
            to.member("deltaX", right).member("deltaY", down);
        },
        [self = shared_from_this()](json::Value) {
            self->scrolls = false;
            self->scroll_on();
        });
}

void BrowserPage::Inside::evaluate(std::string script, std::function<void(std::string)> done) {
    // Takes two questions: the first makes a separate world in the current frame, the second runs
    // the script there and has its value sent along. Without a session `done` isn't called at all,
    // which is why `wait_for` waits for one first.
    auto self = shared_from_this();
    ask(
        "Page.createIsolatedWorld",
        [this](json::Writer& to) { to.member("frameId", frame).member("worldName", "zelk"); },
        [self, script = std::move(script), done = std::move(done)](json::Value world) {
            self->ask(
                "Runtime.evaluate",
                [&](json::Writer& to) {
                    to.member("expression", script).member("returnByValue", true);
                    to.member("contextId", world["executionContextId"].integer().value_or(0));
                },
                [done](json::Value answer) { done(text_of(answer["result"]["value"])); });
        });
}

Result<std::string> BrowserPage::Inside::wait_for(
    const std::function<void(std::function<void(std::string)>)>& begin_asking, Deadline deadline,
    const Cancel& cancel) {
    // Shared with the reply, which may still come after the deadline has ended this call and its
    // locals are gone.
    auto answer = std::make_shared<std::optional<std::string>>();
    std::unique_lock lock(browser->mutex);
    auto ended = [&] { return closed || !state.problem.empty(); };
    // First until the page can be spoken with, then, below, until it has answered. A page that
    // closes or fails ends either wait. The mutex is free while it waits, so the thread can bring
    // the replies in.
    TRY(wait_until(lock, browser->changed, deadline, cancel, [&] { return ended() || !session.empty(); }));
    if (ended()) return fail("EndOfStream", state.problem);
    begin_asking([answer, self = shared_from_this()](std::string given) {
        *answer = std::move(given);
        self->browser->changed.notify_all();
    });
    TRY(wait_until(lock, browser->changed, deadline, cancel, [&] { return ended() || *answer; }));
    // An answer that is there counts, even if the page has ended in the same moment.
    if (*answer) return std::move(**answer);
    return fail("EndOfStream", state.problem);
}

BrowserPage::~BrowserPage() {
    // The mover is told to stop and joined before the mutex is taken, as it needs the mutex itself
    // to finish.
    leaves_.request();
    mover_.join();
    std::lock_guard lock(inside_->browser->mutex);
    // Replies still under way keep `Inside` alive and look at this before they go on with the
    // set-up. Disposing of the context then closes the page and drops its cookies.
    inside_->closed = true;
    if (!inside_->context.empty())
        inside_->browser->ask({}, "Target.disposeBrowserContext",
                              [this](json::Writer& to) { to.member("browserContextId", inside_->context); });
    std::erase(inside_->browser->pages, inside_);
    inside_->browser->changed.notify_all();
}

std::shared_ptr<const PageState> BrowserPage::now() const {
    std::lock_guard lock(inside_->browser->mutex);
    // Made at the first call after a change and shared by all callers until the next one. Nobody
    // alters it, so they read it without the mutex.
    if (!inside_->published) {
        auto copy = std::make_shared<PageState>(inside_->state);
        // Only the copy is cut to 80 lines; the state keeps the longer list.
        if (copy->console.size() > kToldLines)
            copy->console.erase(copy->console.begin(), copy->console.end() - kToldLines);
        inside_->published = std::move(copy);
    }
    return inside_->published;
}

void BrowserPage::open(std::string address) {
    std::lock_guard lock(inside_->browser->mutex);
    if (!can_show(address)) return;
    auto& asked = inside_->asked_for;
    if (std::string file = file_of(address); !file.empty() && !contains(asked, file)) {
        // The 33rd file pushes out the first. Going back to that one is then treated like any
        // other file of this machine.
        if (asked.size() == kMostAskedFor) asked.erase(asked.begin());
        asked.push_back(std::move(file));
    }
    inside_->begin(Wish::address, std::move(address));
}

void BrowserPage::show(std::string html) {
    std::lock_guard lock(inside_->browser->mutex);
    inside_->begin(Wish::html, std::move(html));
}

void BrowserPage::film(std::string address) {
    std::lock_guard lock(inside_->browser->mutex);
    inside_->begin(Wish::film, std::move(address));
}

// With the mutex held, which the thread waits for.
void BrowserPage::go_on_from(std::shared_ptr<BrowserPage> before) {
    // The rest runs on a thread of its own, as the earlier page may take up to this long to
    // answer. If it doesn't, the new page starts with nothing brought along.
    static constexpr std::chrono::milliseconds kPatience(5000);
    auto move = [inside = inside_, other = std::move(before), stop = leaves_]() mutable {
        // Cookies are asked of the browser, then storage of the page itself, and both are joined
        // into one list: the cookies first, then what `kStored` gave, or null where that is empty.
        auto ask_for_all = [from = other->inside_](const auto& done) {
            from->browser->ask(
                {}, "Storage.getCookies",
                [&](json::Writer& to) { to.member("browserContextId", from->context); },
                [from, done](json::Value answer) {
                    const json::Value cookies = answer["cookies"];
                    from->evaluate(
                        std::string(kStored),
                        [done, all = cookies ? json::compact(cookies) : "[]"](const std::string& stored) {
                            done(fmt::format("[{},{}]", all, stored.empty() ? "null" : stored));
                        });
                });
        };
        const auto had = other->inside_->wait_for(ask_for_all, Deadline::in(kPatience), stop);
        // Let go before the mutex is taken below, since this may be the last holder, and the
        // destructor of a page locks as well.
        other.reset();
        // A failure becomes an empty list, so neither test below finds anything.
        const auto document = json::Document::parse(had.value_or("[]"));
        const json::Value all = document ? document->root() : json::Value();
        std::lock_guard lock(inside->browser->mutex);
        if (all[0].size() > 0) inside->cookies = json::compact(all[0]);
        if (all[1].is(json::Kind::array)) inside->stored = json::compact(all[1]);
        // Has to come before `attach`, which returns at once while this is set.
        inside->moving = false;
        if (inside->browser->child)
            inside->attach();
        else if (inside->browser->wake)
            inside->browser->tell();
    };
    auto thread = Thread::start("browser-move", std::move(move));
    // The mutex is held, so the thread can't clear this before it is set. If no thread could be
    // started, it is false and the page attaches like any other.
    inside_->moving = thread.has_value();
    if (thread) mover_ = std::move(*thread);
}

void BrowserPage::reload() {
    std::lock_guard lock(inside_->browser->mutex);
    Inside& page = *inside_;
    // Only an address in a working session can simply be reloaded. Text and films are put in again
    // by `begin`, since a reload of the blank page would lose the text, and a page with a problem
    // needs the whole way anew.
    if (page.wish.kind != Wish::address || !page.state.problem.empty() || page.session.empty())
        return page.begin(page.wish.kind, page.wish.text);
    page.expect_answer();
    // What `begin` does for a new wish is repeated here for the same one, so that a late stop of
    // the old load isn't taken for the end of this one.
    page.started = page.arrived = false;
    page.state.loading = true;
    page.state.kept_from.clear();
    page.ask("Page.reload");
    page.change();
}

void BrowserPage::back() {
    std::lock_guard lock(inside_->browser->mutex);
    inside_->go_to_entry(inside_->back);
}

void BrowserPage::forward() {
    std::lock_guard lock(inside_->browser->mutex);
    inside_->go_to_entry(inside_->forward);
}

void BrowserPage::clear_console() {
    std::lock_guard lock(inside_->browser->mutex);
    inside_->state.console.clear();
    inside_->state.errors = 0;
    // The browser collects these messages too, and its own list is emptied along with ours.
    inside_->ask("Runtime.discardConsoleEntries");
    inside_->change();
}

void BrowserPage::inspect(bool wanted) {
    std::lock_guard lock(inside_->browser->mutex);
    // Nothing is sent for this; `click` looks at it and then picks an element instead of clicking.
    inside_->state.inspecting = wanted;
    inside_->change();
}

std::string BrowserPage::take_picked() {
    std::lock_guard lock(inside_->browser->mutex);
    return std::exchange(inside_->picked, {});
}

void BrowserPage::resize(float width, float height) {
    // Rounded before the comparison below, so a width that moves from 300.2 to 300.4 stays 300 and
    // asks nothing of the browser.
    width = std::clamp(std::round(width), 240.f, 2200.f);
    height = std::clamp(std::round(height), 200.f, 1600.f);
    std::lock_guard lock(inside_->browser->mutex);
    Inside& page = *inside_;
    if (page.visible && page.width == width && page.height == height) return;
    page.width = width, page.height = height;
    page.fit();
    // Pictures are asked for only when the page was hidden until now, and after `fit`, so that
    // they come in the new size.
    if (!std::exchange(page.visible, true)) page.draw();
}

void BrowserPage::hide() {
    std::lock_guard lock(inside_->browser->mutex);
    // Hiding twice asks once. The size is kept for when it shows again.
    if (std::exchange(inside_->visible, false)) inside_->ask("Page.stopScreencast");
}

void BrowserPage::click(float x, float y) {
    // A clamp would let NaN through, so it is kept out before.
    if (!std::isfinite(x) || !std::isfinite(y)) return;
    std::lock_guard lock(inside_->browser->mutex);
    Inside& page = *inside_;
    // The last point inside is one less than the size: at a width of 300, 300.4 is rounded to 300
    // and then becomes 299.
    x = std::clamp(std::nearbyint(x), 0.f, page.width - 1);
    y = std::clamp(std::nearbyint(y), 0.f, page.height - 1);
    // The page itself doesn't get this click. Inspecting ends only when an element was found, so a
    // miss can be tried again.
    if (page.state.inspecting)
        return page.evaluate(fmt::format("({})({}, {})", kPick, x, y), [self = inside_](std::string found) {
            if (found.empty()) return;  // nothing is there
            self->picked = std::move(found);
            self->state.inspecting = false;
            self->change();
        });
    // The pointer moves there first, as a real one would, so the page sees it arrive before the
    // button goes down.
    for (std::string_view kind : {"mouseMoved", "mousePressed", "mouseReleased"})
        page.ask("Input.dispatchMouseEvent", [&](json::Writer& to) {
            to.member("type", kind).member("x", x).member("y", y);
            if (kind != "mouseMoved") to.member("button", "left").member("clickCount", 1);
        });
}

void BrowserPage::scroll(float x, float y, float right, float down) {
    // One value that isn't finite makes the sum so too, and a single test does for all four.
    if (!std::isfinite(x + y + right + down)) return;
    std::lock_guard lock(inside_->browser->mutex);
    Inside& page = *inside_;
    page.scroll_x = std::clamp(x, 0.f, page.width - 1);
    page.scroll_y = std::clamp(y, 0.f, page.height - 1);
    // The distances add up while an event is out, but of the positions only the latest counts.
    page.scroll_right += right;
    page.scroll_down += down;
    page.scroll_on();
}

Result<void> BrowserPage::loaded(Deadline deadline, const Cancel& cancel) {
    // Returns at once if nothing is loading, so a page that was never given anything counts as
    // loaded.
    std::unique_lock lock(inside_->browser->mutex);
    const Inside& page = *inside_;
    TRY(wait_until(lock, page.browser->changed, deadline, cancel,
                   [&] { return page.closed || !page.state.loading || !page.state.problem.empty(); }));
    if (page.closed || !page.state.problem.empty()) return fail("EndOfStream", page.state.problem);
    return {};
}

Result<std::string> BrowserPage::png(Deadline deadline, const Cancel& cancel) {
    const std::string encoded = TRY(inside_->wait_for(
        [this](const auto& done) {
            inside_->ask(
                "Page.captureScreenshot", [](json::Writer& to) { to.member("format", "png"); },
                [done](json::Value answer) { done(text_of(answer["data"])); });
        },
        deadline, cancel));
    // A refused picture arrives as an empty text and ends here as an error.
    auto bytes = from_base64(encoded);
    if (!bytes || bytes->empty()) return fail("NotAnImage");
    return std::move(*bytes);
}

Result<std::string> BrowserPage::summary(Deadline deadline, const Cancel& cancel) {
    // Where the script can't be run, `evaluate` gives an empty text, and that is returned as a
    // result and not as an error.
    return inside_->wait_for([this](const auto& done) { inside_->evaluate(std::string(kSummary), done); },
                             deadline, cancel);
}

Result<std::string> BrowserPage::measure(Deadline deadline, const Cancel& cancel) {
    // Measures the page in the size last given to `resize`, or in the one it began with.
    return inside_->wait_for([this](const auto& done) { inside_->evaluate(std::string(kMeasure), done); },
                             deadline, cancel);
}

}  // namespace zelk::app
