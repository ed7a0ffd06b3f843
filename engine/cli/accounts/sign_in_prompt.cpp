/*
 * Runs a sign-in from a plain terminal and words its failures. sign_in_here starts the sign-in and
 * follows its state in a loop: it shows the address once, asks for a team when that stage comes,
 * and otherwise sleeps in poll until the sign-in, the cancel, the output or the input has
 * something to tell. Input goes to Pasting, which gathers a line over several reads and passes it
 * to the sign-in. report_sign_in_failure then turns an error into a line of text and an exit
 * status, by looking its name up in tables.
 */
#include "engine/cli/accounts/sign_in_prompt.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/process/opener.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/cli/accounts/team_prompt.h"
#include "engine/cli/console.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::cli {
namespace {

using providers::Account;
using providers::SignIn;

// The most bytes of one pasted line, counted over all its reads, so that input without a newline
// can't grow forever.
constexpr size_t kMostPasted = 4096;
// Where Google sends the browser, for people who look for it.
constexpr std::string_view kGoogleCallbackPattern = "http://127.0.0.1:.../oauth2callback?...";

struct Flow {
    std::string_view opening, pasting, too_long;  // no `pasting`: nothing can be pasted
};
// Brantel's row is empty because show_address words that flow itself. Codex has no `pasting`, so
// its input is watched but not read.
constexpr auto kFlows = enum_table<Account, Flow>(
    {{Account::brantel, {}},
     {Account::codex, {.opening = "Open this URL to sign in with Codex:\n"}},
     {Account::grok,
      {"Open this URL to sign in with Grok:\n",
       "Paste the code shown by xAI and press enter if the browser doesn't return.\n",
       "GrokAuthorizationCodeTooLong"}},
     {Account::google,
      {"Open this URL to sign in with Google:\n",
       "Paste the full callback URL and press enter if the browser cannot reach 127.0.0.1.\n",
       "GoogleCallbackUrlTooLong"}}});

// Brantel's flow shows a code to enter next to the address and returns before the browser would be
// opened; the others open it.
Result<void> show_address(Account account, const SignIn::State& state) {
    const std::string address = printable(state.address);
    if (account == Account::brantel)
        return write_out(fmt::format("Open {}\nCode: {}\n\nWaiting for authentication...\n", address,
                                     printable(state.code)));
    TRY(write_out(fmt::format("{}{}\n\nWaiting for browser authorization...\n{}", kFlows[account].opening,
                              address, kFlows[account].pasting)));
    // The opener gets the address as it came, not the printable form. The address is already on
    // the screen by now, so it can be copied if no browser appears.
    open_page(state.address);
    return {};
}

// What is typed meanwhile, as far as the sign-in has a use for it.
class Pasting {
public:
    explicit Pasting(Account account) : account_(account), open_(!kFlows[account].pasting.empty()) {}
    // A line that was begun but not submitted may hold part of an authorization code.
    ~Pasting() { wipe(line_); }

    // poll skips an entry whose descriptor is -1, so a pipe that has ended doesn't wake the loop
    // over and over. With no events asked for, poll still reports a hang-up or an error, so a lost
    // terminal is noticed even when nothing can be pasted.
    pollfd wish() const { return {listening_ ? STDIN_FILENO : -1, short(open_ ? POLLIN : 0), 0}; }

    // Takes the `revents` that poll gave for wish(). An error from here ends the whole sign-in,
    // while success lets the loop go on.
    Result<void> read(short events, SignIn& sign_in) {
        if (!events) return {};
        if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        if (!open_) {  // a pipe that has ended
            listening_ = false;
            return {};
        }
        char chunk[512];
        // Wipes the buffer on every way out of the function, early returns included.
        const struct Wiped {
            char* bytes;
            ~Wiped() { wipe(bytes, sizeof chunk); }
        } wiped{chunk};
        const ssize_t got = ::read(STDIN_FILENO, chunk, sizeof chunk);
        if (got < 0 && errno == EINTR) return {};
        // The end of the input submits a last line that came without a newline. Both flags go
        // down, so wish() takes the input out of the poll.
        if (got <= 0) {
            if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
            listening_ = open_ = false;
            return line_.empty() ? Result<void>() : submit(sign_in);
        }
        const std::string_view all(chunk, static_cast<size_t>(got));
        // Without a newline find gives npos, and substr then takes the whole chunk.
        const std::string_view typed = all.substr(0, all.find('\n'));
        // Checked before appending: 4000 gathered bytes and 100 new ones fail and leave line_ as
        // it was. Only flows with `pasting` get this far, and those have a too_long.
        if (line_.size() + typed.size() > kMostPasted) return fail(kFlows[account_].too_long);
        line_ += typed;
        // `typed` is shorter than the chunk only if a newline was found, which completes the line.
        return typed.size() < all.size() ? submit(sign_in) : Result<void>();
    }

private:
    Result<void> submit(SignIn& sign_in) {
        // The exchange empties line_ whatever comes of this line, so the next paste starts afresh.
        const Secret line = Secret::take(std::exchange(line_, {}));
        // A bare enter is no code, so the sign-in isn't troubled with it.
        if (account_ == Account::grok && trim(line.reveal()).empty()) return {};
        auto taken = sign_in.paste(line.reveal());
        // One accepted Grok code closes the input. For Google it stays open, and further lines are
        // still passed on.
        if (taken) {
            if (account_ == Account::grok) open_ = false;
            return {};
        }
        // This refusal and the next are told to the user and then count as success, so the loop
        // keeps waiting for a better paste or the browser. Errors not named here end the sign-in.
        if (taken.error() == "InvalidGoogleCallbackUrl")
            return write_out(
                fmt::format("Paste the full callback URL from your browser ({}).\n", kGoogleCallbackPattern));
        if (taken.error() == "GoogleOAuthStateMismatch")
            return write_out(
                "Ignored callback URL for a different sign-in attempt. Paste the current callback "
                "URL or finish in the browser.\n");
        if (taken.error() == "NothingToPaste") return {};
        return taken;
    }

    Account account_;
    // open_ says whether bytes are read and used, listening_ whether poll watches the input at
    // all.
    bool open_, listening_ = true;
    std::string line_;
};

struct Text {
    std::string_view error, text;
};

// Tries the missing client id first, as its text depends on the account, then the table, then the
// shared credential texts, and last a general sentence, so the result is never empty.
std::string failure_text(Account account, std::string_view error) {
    static constexpr std::string_view kDenied = "authorization denied",
                                      kExpired = "authorization expired; run zelk login again";
    static constexpr Text kTexts[] = {
        {"AccessDenied", kDenied},
        {"ChatGptAuthorizationFailed", kDenied},
        {"GrokAuthorizationFailed", kDenied},
        {"ExpiredToken", kExpired},
        {"LoginTimedOut", kExpired},
        {"NoSpaceLeft",
         "the disk is full, so no sign-in could be saved; the current credential is unchanged"},
        {"TeamRequestFailed", "Brantel teams could not be loaded; the current credential is unchanged"},
        {"InvalidTeamSelection", "no team selected; the current credential is unchanged"},
    };
    if (error == "ClientIdMissing" && account == Account::brantel)
        return "missing ZELK_OAUTH_CLIENT_ID; configure the zelk Brantel App client id first";
    if (error == "ClientIdMissing")
        return fmt::format("this build of zelk has no client id for {}, so it cannot sign in there",
                           providers::kAccountNames[account]);
    for (const Text& row : kTexts)
        if (row.error == error) return std::string(row.text);
    // Both errors share one text, which credential_error_text keeps under the second name.
    if (error == "CredentialPersistenceFailed") error = "CredentialRefreshPersistenceUncertain";
    std::string text = providers::credential_error_text(error);
    return text.empty() ? "failed to sign in" : text;
}

// Whole lines; empty where Google has no words of its own.
std::string google_failure(std::string_view error) {
    if (error == "InvalidGoogleCallbackUrl")
        return fmt::format("zelk login google: paste the full callback URL from your browser ({})",
                           kGoogleCallbackPattern);
    static constexpr Text kTexts[] = {
        {"GoogleOAuthStateMismatch", "zelk login google: sign-in state could not be verified"},
        {"GoogleClientNotConfigured",
         "zelk login google: this build has no Google client secret, so it cannot sign in with Google. Use "
         "zelk login google --api-key."},
        {"LoginTimedOut", "zelk login google: sign-in timed out; run zelk login google to try again"},
        {"GoogleScopeMissing",
         "Google did not grant permission to run Gemini models on your Google AI Ultra plan. Run zelk login "
         "google to try again."},
        {"GoogleAccessDenied", "Sign-in was canceled."},
    };
    for (const Text& row : kTexts)
        if (row.error == error) return std::string(row.text);
    return {};
}

}  // namespace

Result<providers::SignedIn> sign_in_here(Account account, providers::SignInWishes wishes,
                                         const Cancel& cancel) {
    // Checked before the start, so that no sign-in is begun for a terminal that has gone.
    if (has_hung_up(STDIN_FILENO) || has_hung_up(STDOUT_FILENO)) return fail("TerminalHungUp");
    SignIn sign_in = TRY(SignIn::start(account, std::move(wishes)));
    Pasting pasting(account);
    bool shown = false;
    for (;;) {
        const SignIn::State state = sign_in.state();
        if (state.stage == SignIn::Stage::signed_in || state.stage == SignIn::Stage::failed)
            return sign_in.take();
        // The exchange runs only in the waiting stage, so the address is written on the first pass
        // that finds it and not again at later wake-ups.
        if (state.stage == SignIn::Stage::waiting && !std::exchange(shown, true))
            TRY(show_address(account, state));
        if (state.stage == SignIn::Stage::team) {
            auto team = ask_for_team(state.teams, state.team, cancel);
            // Having no teams isn't a failure here: the sign-in is told that none was chosen and
            // goes on. Other errors, a declined menu among them, end it.
            if (!team && team.error() != "NoTeams") return std::unexpected(std::move(team).error());
            sign_in.choose_team(team ? std::optional(*team) : std::nullopt);
        }
        // Nothing wakes us but what happens.
        pollfd waits[] = {
            {sign_in.fd(), POLLIN, 0}, {cancel.fd(), POLLIN, 0}, {STDOUT_FILENO, 0, 0}, pasting.wish()};
        // An interrupted poll is no failure: the checks below still run, and the loop then reads
        // the state anew.
        if (::poll(waits, std::size(waits), -1) < 0 && errno != EINTR) return fail_errno(errno);
        // Comes before the input is read, so a cancel wins over a line pasted at the same moment.
        if (cancel.requested()) return fail("Cancelled");
        // This entry asks for no events, so anything in `revents` is an error or a hang-up.
        if (waits[2].revents && has_hung_up(STDOUT_FILENO)) return fail("TerminalHungUp");
        TRY(pasting.read(waits[3].revents, sign_in));
    }
}

Result<int> report_sign_in_failure(std::string_view command, Account account, const Error& error) {
    trace("auth", "no sign-in to {}: {} {}", providers::kAccountNames[account], error.name, error.text);
    // Handed up as an error instead of a status, since there is nobody left to read a line.
    if (is_farewell(error)) return std::unexpected(error);
    if (error == "Cancelled" || error == kAlreadyTold) return 1;
    // Google's texts are whole lines with their own beginning; the others get the command's name
    // in front.
    std::string line = account == Account::google ? google_failure(error.name) : std::string();
    if (line.empty()) line = fmt::format("{}: {}", command, failure_text(account, error.name));
    TRY(write_err(line + "\n"));
    return 1;
}

bool is_farewell(const Error& error) {
    return error == "TerminalHungUp" || error == "TerminalInputClosed" || error == "OutputReaderGone";
}

}  // namespace zelk::cli
