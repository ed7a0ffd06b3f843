/*
 * Runs two screens for signing in through a browser. SignInScreen reads the state of its SignIn
 * whenever the waker calls look, opens the page once when authorization is awaited, and can pass
 * on a pasted code or URL; success, failure and cancelling all leave through end, which reports
 * the result once. BrowserScreen instead runs the work it is given as a job, which hands over an
 * address on the way and a result at the end. Both draw the page with page_rows and the title with
 * title_row.
 */
#include "engine/tui/accounts/sign_in_screen.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/secret.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/tui/accounts/secret_text.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using providers::Account;
using Stage = providers::SignIn::Stage;

struct Words {
    std::string_view title, link;
    std::string_view offer, asked, placeholder;        // of what can be pasted; empty: nothing
    std::string_view pasted{}, to_paste{}, briefly{};  // for the last row
};
// The first two accounts set only a title and a link. Their empty offer turns off the tab key, the
// paste field and the hints about pasting.
constexpr auto kWords = enum_table<Account, Words>(
    {{Account::brantel, {.title = "Sign in with Brantel", .link = "Authorize with Brantel"}},
     {Account::codex, {.title = "Sign in with Codex", .link = "Authorize with Codex"}},
     {Account::grok,
      {"Sign in with Grok", "Authorize with Grok", "Browser didn't return? press tab to enter a code",
       "Paste the code shown by xAI", "Paste or type the code", "code", "enters code", "code"}},
     {Account::google,
      {"Sign in with Google (AI Ultra)", "Continue with Google",
       "Browser didn't return? press tab to paste the callback URL",
       "Paste the full callback URL from your browser", "Paste the full callback URL (http://127.0.0.1:...)",
       "URL", "pastes URL", "paste url"}}});

constexpr auto kStages = enum_words<Stage>({{Stage::preparing, "Preparing sign-in…"},
                                            {Stage::waiting, "Waiting for authorization…"},
                                            {Stage::team, "Choose a team…"},
                                            {Stage::signed_in, "Authorization complete"},
                                            {Stage::failed, "Sign-in failed"}});

// A link only of characters that no terminal takes for something else.
bool can_link(std::string_view address) {
    // Blanks, control characters and DEL fall outside the range. Bytes of non-ASCII characters do
    // too, whether char is signed (they are negative) or not (they are 0x80 and more).
    return !address.empty() && address.size() <= 4096 &&
           std::ranges::all_of(address, [](char c) { return c > 0x20 && c < 0x7f; });
}

// The page to open, once it is known.
std::vector<Line> page_rows(const std::string& page, std::string_view link, int columns, const Theme& theme) {
    Style underlined = theme.selected_completion;
    underlined.underline = true;
    std::vector<Line> rows;
    // The cleaned text is for showing; the link itself carries the page as it is, which is why
    // can_link tests page.
    const std::string address = printable(page);
    if (page.empty()) {
        rows.push_back({{"  Preparing sign-in…", theme.dim, {}}});
    } else if (can_link(page)) {
        rows.push_back({{"  Open   ", theme.selected_completion, {}}, {std::string(link), underlined, page}});
        // For a browser on another machine: without blanks, which would be copied too.
        for (std::string_view rest = address; !rest.empty() && columns > 0;) {
            const std::string_view part = rest.substr(0, static_cast<size_t>(columns));
            rows.push_back({{std::string(part), theme.dim, {}}});
            rest.remove_prefix(part.size());
        }
    } else {
        // An address that fails can_link is shown as plain text without a link. The prefix takes 9
        // columns, so the least width of 16 leaves 7 for the text; view cuts the rows to the real
        // width afterwards.
        const Line open{{"  Open   ", theme.selected_completion, {}}}, rest{{"         ", {}, {}}};
        wrap({{address, theme.selected_completion, {}}},
             {.columns = std::max(columns, 16), .first = open, .rest = rest}, rows);
    }
    return rows;
}

Line title_row(std::string_view title, std::string_view stage, const Theme& theme) {
    Style strong = theme.text;
    strong.bold = true;
    Line head{{"  " + std::string(title), strong, {}}};
    append(head, "  " + std::string(stage), theme.dim);
    return head;
}

}  // namespace

SignInScreen::SignInScreen(Loop& loop, Account account, providers::SignIn sign_in, Ended ended)
    : account_(account),
      sign_in_(std::move(sign_in)),
      ended_(std::move(ended)),
      waker_(loop, [this] { look(); }) {
    waker_.watch(sign_in_.fd());
    // The sign-in may already have got somewhere before the waker first fires. If it has ended,
    // the callback runs from here, before the constructor returns.
    look();
}

SignInScreen::~SignInScreen() { wipe(typed_); }

// Does nothing once the screen has closed, so a late wake can't end it twice. The exchange on
// opened_ lets the browser open by itself only the first time that the stage is waiting; after
// that it takes the enter key.
void SignInScreen::look() {
    if (closed) return;
    state_ = sign_in_.state();
    if (state_.stage == Stage::signed_in || state_.stage == Stage::failed) return end(sign_in_.take());
    if (state_.stage == Stage::waiting && !std::exchange(opened_, true)) open_browser();
}

void SignInScreen::open_browser() { open_page(state_.address); }

// The one way out for success, failure and cancelling. The callback is taken out of ended_ before
// it is called, so a second call to end finds it empty and reports nothing.
void SignInScreen::end(Result<providers::SignedIn> result) {
    closed = true;
    waker_.watch(-1);
    if (ended_) std::exchange(ended_, nullptr)(std::move(result));
}

bool SignInScreen::takes_text() const { return !kWords[account_].offer.empty(); }

bool SignInScreen::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key) && !key.is(Kind::control, 'c')) return false;
    if (key.kind == Kind::escape || key.is(Kind::control, 'c')) {
        wipe(typed_);
        // Both keys end with "Cancelled"; the text tells them apart, being kWentBack for escape
        // and empty for Ctrl-C.
        end(fail("Cancelled", key.kind == Kind::escape ? std::string(kWentBack) : std::string()));
    } else if (key.kind == Kind::tab && !kWords[account_].offer.empty()) {
        pasting_ = !pasting_;
    } else if (key.kind == Kind::enter && !(pasting_ && !typed_.empty())) {
        // Enter submits only while pasting and with something typed. In every other case it opens
        // the page again, even with the empty field showing.
        open_browser();
    } else if (key.kind == Kind::enter) {
        // typed_ is empty from here on whatever paste answers, so a refused text has to be entered
        // again from the start.
        const Secret text = Secret::take(std::exchange(typed_, {}));
        const auto taken = sign_in_.paste(text.reveal());
        refusal_.clear();
        // A text that is taken doesn't close the screen. That is left to look, once the stage
        // becomes signed_in or failed.
        if (taken) return true;
        refusal_ = taken.error() == "GoogleOAuthStateMismatch"
                       ? "That address belongs to an earlier sign-in. Paste the current one, or finish in "
                         "the browser."
                       : "That isn't what the browser shows at the end. Paste it whole.";
    } else if (pasting_ |= key.kind == Kind::paste) {  // what else could it be for
        // The condition above sets pasting_ for a paste and keeps it if it was set, so a paste
        // needs no tab first. Letters typed before that don't get here: they are swallowed without
        // effect.
        switch (edit_secret(key, typed_)) {
            case Typed::no: break;
            case Typed::yes: refusal_.clear(); break;
            case Typed::too_long: refusal_ = "The authorization code is too long."; break;
        }
    }
    return true;
}

std::vector<Line> SignInScreen::page(int columns, const Theme& theme) const {
    std::vector<Line> rows = page_rows(state_.address, kWords[account_].link, columns, theme);
    // Has to be the last row, because view finds it by its place when it cuts the address out.
    if (!state_.code.empty())
        rows.push_back({{"  Code   " + printable(state_.code), theme.selected_completion, {}}});
    return rows;
}

std::vector<Line> SignInScreen::field(int columns, const Theme& theme) const {
    const Words& words = kWords[account_];
    if (words.offer.empty()) return {};
    if (!pasting_) return {{{"  " + std::string(words.offer), theme.dim, {}}}};
    std::vector<Line> rows{{{"  " + std::string(words.asked), theme.dim, {}}},
                           secret_row(typed_, words.placeholder, columns, theme)};
    if (!refusal_.empty()) rows.push_back({{"  " + refusal_, theme.warning, {}}});
    return rows;
}

// The texts run from the longest to the shortest for hint_row. For Grok the first one reads "enter
// submits code" while pasting and "tab enters code" otherwise.
Line SignInScreen::hints(int columns, const Theme& theme) const {
    const Words& words = kWords[account_];
    std::vector<std::string> texts{"enter reopens browser · esc cancels", "enter reopens  esc cancels",
                                   "enter  esc", "enter esc"};
    if (!words.offer.empty() && pasting_)
        texts = {fmt::format("enter submits {} · tab returns to browser · esc cancels", words.pasted),
                 "enter submits  tab browser  esc cancels", "enter  tab  esc", "enter tab esc"};
    else if (!words.offer.empty())
        texts = {fmt::format("enter reopens browser · tab {} · esc cancels", words.to_paste),
                 fmt::format("enter reopens  tab {}  esc cancels", words.briefly), "enter  tab  esc",
                 "enter tab esc"};
    // These views point into texts, which therefore must not change any more and has to live until
    // hint_row returns.
    const std::vector<std::string_view> views(texts.begin(), texts.end());
    return hint_row(views, columns, theme);
}

Layer::View SignInScreen::view(const Room& room, const Theme& theme) {
    std::vector<Line> links = page(room.columns, theme), pasting = field(room.columns, theme);
    // Where room is short, the address goes: the link stands above it, and a part would be of no use.
    const int least = 4 + static_cast<int>(pasting.size());
    // Rows to keep whatever the room: the first one, and the code if there is one.
    const size_t kept = 1 + !state_.code.empty();
    // least counts two rules, the title, the hints and the paste rows. With 10 rows and 2 for
    // pasting, 4 are left for the page: a link, three address rows and a code make 5, so the
    // address rows go and 2 remain.
    if (static_cast<int>(links.size()) > std::max(room.rows - least, 1) && links.size() > kept)
        links.erase(links.begin() + 1, links.end() - static_cast<int>(kept - 1));

    View view{.secret = pasting_};
    view.rows = {rule_row(room.columns, theme),
                 title_row(kWords[account_].title, kStages[state_.stage], theme)};
    std::ranges::move(links, std::back_inserter(view.rows));
    // The 3 stands for the blank row itself, the lower rule and the hints. With 4 rows so far and
    // 1 for pasting, the blank row appears from a height of 8.
    if (static_cast<int>(view.rows.size() + pasting.size()) + 3 <= room.rows) view.rows.emplace_back();
    std::ranges::move(pasting, std::back_inserter(view.rows));
    view.rows.push_back(rule_row(room.columns, theme));
    view.rows.push_back(hints(room.columns, theme));
    for (Line& row : view.rows) row = fit_line(std::move(row), room.columns);
    return view;
}

BrowserScreen::BrowserScreen(Loop& loop, std::string_view name, Work work,
                             std::function<void(const Result<void>&)> ended, std::function<void()> left)
    : name_(name), ended_(std::move(ended)), left_(std::move(left)), jobs_(loop) {
    // The work sets no member itself: the address comes in through running.tell and the result
    // through the returned closure. Both use this, so the screen has to be there when they run.
    auto started =
        jobs_.start("browser", [this, work = std::move(work)](const Jobs::Running& running) -> Jobs::Done {
            const auto show = [&](const std::string& address) {
                // The address is captured by value, as the caller's string may be gone when the
                // closure runs. Each call replaces address_ and opens the page again.
                running.tell([this, address] {
                    address_ = address;
                    open_page(address_);
                });
            };
            // work runs inside this capture, that is while the job makes its closure. Calling the
            // closure later only closes the screen and passes on the finished result.
            return [this, result = work(show, running)] {
                closed = true;
                ended_(result);
            };
        });
    // If the job can't start, no closure will ever come, so the screen closes here and reports the
    // error itself.
    if (!started) closed = true, ended_(started);
}

bool BrowserScreen::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key) && !key.is(Kind::control, 'c')) return false;
    if (key.kind == Kind::enter) open_page(address_);
    if (key.kind != Kind::escape && !key.is(Kind::control, 'c')) return true;
    closed = true;
    // The job is stopped before left_ runs. Escape reports through left_ and Ctrl-C through
    // neither callback, so ended_ isn't called from here.
    jobs_.stop();
    if (key.kind == Kind::escape) left_();
    return true;
}

Layer::View BrowserScreen::view(const Room& room, const Theme& theme) {
    constexpr std::string_view kHints[] = {"enter reopens browser · esc cancels",
                                           "enter reopens  esc cancels", "enter  esc"};
    View view;
    // The stage stays empty until there is an address, since page_rows says "Preparing sign-in…"
    // until then.
    view.rows = {
        rule_row(room.columns, theme),
        title_row("Sign in with " + name_, address_.empty() ? "" : "Waiting for authorization…", theme)};
    // The 5 below are two rules, the title, the note and the hints. At 8 rows 3 are left, so a
    // link with three address rows shrinks to its first row.
    std::vector<Line> page = page_rows(address_, "Authorize with " + name_, room.columns, theme);
    // Where room is short, the address goes: the link stands above it.
    if (static_cast<int>(page.size()) > std::max(room.rows - 5, 1)) page.resize(1);
    std::ranges::move(page, std::back_inserter(view.rows));
    view.rows.push_back(
        {{"  Is the browser on another machine? Press esc and add an API key instead.", theme.dim, {}}});
    view.rows.push_back(rule_row(room.columns, theme));
    view.rows.push_back(hint_row(kHints, room.columns, theme));
    for (Line& row : view.rows) row = fit_line(std::move(row), room.columns);
    return view;
}

}  // namespace zelk::tui
