#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "app/browser/chromium.h"
#include "app/browser/console_lines.h"
#include "app/browser/task_pages.h"
#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "app/state/links.h"
#include "base/json/values.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "engine/config/words.h"

// The agent sees the page that stands beside its task: the same one as the person.
namespace zelk::app {
namespace {

constexpr std::chrono::milliseconds kLoads(10'000), kAnswers(3000);

// In other modes the agent would be asked about the web, or looked after.
Opener opener_of(const ClientCall& call) {
    return config::parse_permission_mode(call.permission_mode) == PermissionMode::full_access ? Opener::person
                                                                                              : Opener::agent;
}

// Why fonts or scripts are missing, and who can change that.
void note_kept_from(json::Writer& out, const std::vector<std::string>& hosts) {
    if (hosts.empty()) return;
    out.member("note",
               fmt::format("The page didn't reach {}: it may only reach this machine. {}", join(hosts, ", "),
                           runs_without_sandbox()
                               ? "That can't be changed here, as Chromium runs as root."
                               : "The user can allow it with \"Let this page reach the web\" in the "
                                 "browser tab."));
}

std::string dom_of(BrowserPage& page, const PageState& now, const Cancel& stop) {
    if (!now.problem.empty())
        return json::quoted(std::string(now.problem.english) + (now.last_words.empty() ? "" : " ") +
                            now.last_words);
    const auto summary = page.summary(Deadline::in(kAnswers), stop);
    if (!summary) return json::quoted("");
    return json::Document::parse(*summary) ? *summary : json::quoted(*summary);
}

ClientAnswer refuse_hidden() {
    return {.text = "The user has a file open there that the permission rules keep from you.",
            .failed = true};
}

ClientAnswer inspect(const ClientCall& call, const Cancel& stop) {
    auto page = TaskPages::of_window().of(call.thread_id).page;
    if (const std::string_view url = call.input["url"].text(); !trim(url).empty()) {
        if (!Browser::is_installed())
            return {.text = "There is no built-in browser: Chromium isn't installed on this machine.",
                    .failed = true};
        page = TaskPages::of_window().open(call.thread_id, url, opener_of(call));
        call.door->push([thread = call.thread_id](App& app) {
            if (app.current_thread_id == thread) app.panel_wish = {"browser", {}};
        });
    }
    if (!page)
        return {.text = "No built-in browser preview is open yet. Pass a url parameter to open one.",
                .failed = true};
    (void)page->loaded(Deadline::in(kLoads), stop);
    if (TaskPages::of_window().hides_from_agent(call.thread_id, stop)) return refuse_hidden();
    const auto first = page->now();
    const std::string dom = dom_of(*page, *first, stop);
    const auto now = page->now();
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("url", now->url.empty() ? TaskPages::of_window().of(call.thread_id).address : now->url)
        .member("loading", now->loading)
        .member("errorCount", now->errors)
        .key("console")
        .begin_array();
    for (const std::string& line : console_lines_for_inspect(now->console)) out.value(line);
    out.end_array().key("dom").raw(dom);
    note_kept_from(out, now->kept_from);
    out.end_object();
    return {.text = std::move(text)};
}

ClientAnswer screenshot(const ClientCall& call, const Cancel& stop) {
    const TaskPages::Known known = TaskPages::of_window().of(call.thread_id);
    if (!known.page) return {.text = "No built-in browser preview is open to screenshot.", .failed = true};
    (void)known.page->loaded(Deadline::in(kLoads), stop);
    if (TaskPages::of_window().hides_from_agent(call.thread_id, stop)) return refuse_hidden();
    const auto path = save_page_picture(*known.page, Deadline::in(kAnswers), stop);
    if (!path) return {.text = "Could not capture browser screenshot.", .failed = true};
    const auto now = known.page->now();
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("path", *path)
        .member("url", now->url.empty() ? known.address : now->url)
        .member("errorCount", now->errors);
    note_kept_from(out, now->kept_from);
    out.end_object();
    return {.text = std::move(text)};
}

// One size of a page: what fits and what doesn't, with its picture. False: it didn't answer.
bool look_at(BrowserPage& page, const std::string& address, std::string_view name, int width, int height,
             uint64_t wait_ms, const Cancel& stop, json::Writer& out, ClientAnswer& answer) {
    page.resize(static_cast<float>(width), static_cast<float>(height));
    page.clear_console();
    page.open(address);
    if (!page.loaded(Deadline::in(kLoads), stop)) return false;
    std::mutex mutex;
    std::condition_variable never;
    std::unique_lock lock(mutex);
    (void)wait_until(lock, never, Deadline::in_ms(static_cast<int64_t>(wait_ms)), stop, [] { return false; });
    const auto measured = page.measure(Deadline::in(kAnswers), stop),
               png = page.png(Deadline::in(kAnswers), stop);
    if (!measured || !png || !json::Document::parse(*measured)) return false;
    out.key(name).raw(*measured);
    answer.images.push_back(
        {.media_type = "image/png", .base64 = std::make_shared<const std::string>(base64(*png))});
    return true;
}

ClientAnswer audit(const ClientCall& call, const Cancel& stop) {
    const std::string_view url = trim(call.input["url"].text());
    const std::string address =
        url.empty() ? TaskPages::of_window().of(call.thread_id).address : full_address(url);
    if (address.empty())
        return {.text = "Provide a url to audit (or open a page in the built-in preview first).",
                .failed = true};
    if (url.empty() && TaskPages::of_window().hides_from_agent(call.thread_id, stop)) return refuse_hidden();
    const uint64_t wait_ms = std::clamp<uint64_t>(call.input["wait_ms"].unsigned_().value_or(600), 100, 5000);
    const auto page = TaskPages::of_window().open_unseen(call.thread_id, address, opener_of(call));
    ClientAnswer answer;
    json::Writer out(answer.text);
    out.begin_object().member("url", address);
    if (!look_at(*page, address, "desktop", 1440, 900, wait_ms, stop, out, answer) ||
        !look_at(*page, address, "mobile", 390, 844, wait_ms, stop, out, answer))
        return {.text = "Offscreen preview_audit is unavailable on this platform or the page failed to load.",
                .failed = true};
    const auto now = page->now();
    out.member("errorCount", now->errors).key("console").begin_array();
    for (const std::string& line : console_lines_for_inspect(now->console)) out.value(line);
    out.end_array();
    note_kept_from(out, now->kept_from);
    out.end_object();
    TaskPages::of_window().note_unseen(call.thread_id, now->kept_from);
    return answer;
}

}  // namespace

ClientTool inspect_tool() {
    return {
        .definition = {.name = "browser_inspect",
                       .description =
                           "Inspect the app's built-in Browser preview. Returns the current URL, page title, "
                           "headings, visible text summary, and captured browser console logs and "
                           "JavaScript errors.",
                       .parameters =
                           R"({"type":"object","properties":{"url":{"type":"string","description":"Optional )"
                           R"(URL to load in the built-in browser before inspecting."}}})"},
        .effects = {{.kind = CallEffect::Kind::open, .subject = "url"}},
        .run = inspect};
}

ClientTool screenshot_tool() {
    return {
        .definition = {.name = "browser_screenshot",
                       .description =
                           "Capture a PNG screenshot of the app's built-in Browser preview and return the "
                           "saved file path along with the current URL and console error count.",
                       .parameters = R"({"type":"object","properties":{}})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .run = screenshot};
}

ClientTool audit_tool() {
    return {
        .definition =
            {.name = "preview_audit",
             .description = "Render a URL offscreen at desktop (1440x900) and mobile (390x844) viewports "
                            "without disturbing the user's sidebar preview. Returns inline PNG screenshots "
                            "plus DOM audit metrics (horizontal overflow, scroll height, broken images, "
                            "loaded fonts, headings, and JS console errors) for visual self-review.",
             .parameters =
                 R"({"type":"object","properties":{"url":{"type":"string","description":"URL to audit )"
                 R"((defaults to the current built-in preview URL if omitted)."},"wait_ms":{"type":"integer",)"
                 R"("description":"Optional milliseconds to wait after page load before measuring and )"
                 R"(snapshotting (default 600, max 5000)."}}})"},
        .effects = {{.kind = CallEffect::Kind::open, .subject = "url"}},
        .run = audit};
}

}  // namespace zelk::app
