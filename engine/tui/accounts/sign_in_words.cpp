/*
 * Turns the error of a failed sign-in into the notice that the person reads. sign_in_failure
 * compares the error's name in a fixed order: cases with a text or tone of their own come first,
 * then expiry goes to expired(), and what is left goes to failed(), which ends in a general
 * sentence. No state is kept; the result depends only on the account, the error's name and whether
 * a turn is waiting.
 */
#include "engine/tui/accounts/sign_in_words.h"

#include <algorithm>
#include <string>

#include "base/text/enum_words.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::tui {
namespace {

using providers::Account;
using Tone = Notice::Tone;

// How it is named in "… sign-in expired", and in front of what is wrong with its file.
struct Names {
    // `sign_in` goes into sentences about the sign-in itself; `file` is put in front of storage
    // errors, as in "Codex subscription: ".
    std::string_view sign_in, file;
};
constexpr auto kNames = enum_table<Account, Names>({{Account::brantel, {"Brantel", "zelk login"}},
                                                    {Account::codex, {"Codex", "Codex subscription"}},
                                                    {Account::grok, {"Grok", "Grok subscription"}},
                                                    {Account::google, {"Google", "Google AI Ultra plan"}}});

constexpr std::string_view kNoSecret =
    "This build has no Google client secret, so it cannot sign in with Google. Use Gemini API key.";

// Compares whole names, case and all, so a new error name has to be added to a list before it gets
// that list's text.
bool is_any(const Error& error, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, error.name) != names.end();
}

// For Account::codex with a turn waiting this gives "Codex sign-in expired. Your current login is
// unchanged, and zelk keeps trying it every few minutes. Press Enter to retry with your current
// login, or run /login to sign in again." With no turn waiting there is nothing to retry, so only
// /login is offered.
std::string expired(Account account, bool turn_waits) {
    const std::string name(kNames[account].sign_in);
    std::string text = account == Account::brantel  ? "The Brantel sign-in code expired."
                       : account == Account::google ? "Google sign-in timed out."
                                                    : name + " sign-in expired.";
    if (!turn_waits) return text + " The current credential is unchanged; run /login to try again.";
    text += " Your current login is unchanged";
    // The text so far has no full stop, so that this clause can be left out for Google; the last
    // line adds the stop in both cases.
    if (account != Account::google) text += ", and zelk keeps trying it every few minutes";
    return text + ". Press Enter to retry with your current login, or run /login to sign in again.";
}

// What sign_in_failure has not dealt with already. An unknown name ends in "… sign-in failed.", so
// the raw error name is never shown to the person.
std::string failed(Account account, const Error& error) {
    const std::string name(kNames[account].sign_in);
    constexpr std::string_view kUnchanged = " The current credential is unchanged.";
    if (is_any(error, {"AccessDenied", "ChatGptAuthorizationFailed", "GrokAuthorizationFailed",
                       "GoogleAuthorizationFailed"}))
        return name + " sign-in was denied." + std::string(kUnchanged);
    // Only for Brantel does the text speak of zelk login; for the others the missing id belongs to
    // the build, and trying again would not help.
    if (error == "ClientIdMissing")
        return account == Account::brantel
                   ? "zelk login is not configured yet." + std::string(kUnchanged)
                   : "This build of zelk has no client id for " + name + ", so it cannot sign in there.";
    if (error == "NoSpaceLeft")
        return "The disk is full, so no sign-in could be saved." + std::string(kUnchanged);
    if (error == "TeamRequestFailed")
        return "Your Brantel teams could not be loaded." + std::string(kUnchanged);
    if (error == "GoogleOAuthStateMismatch")
        return "Google sign-in could not be verified." + std::string(kUnchanged);
    if (error == "GoogleScopeMissing")
        return "Google did not grant permission to run Gemini models on your Google AI Ultra plan.";
    return name + " sign-in failed." + std::string(kUnchanged);
}

}  // namespace

// The order counts: the tests that choose a tone or a storage text must come before failed(),
// which would give these names its general sentence as an error.
Notice sign_in_failure(Account account, const Error& error, bool turn_waits) {
    auto notice = [](Tone tone, std::string text) {
        return Notice{.tone = tone, .title = "auth", .text = std::move(text), .extra = {}};
    };
    const std::string file = std::string(kNames[account].file) + ": ";
    if (error == "GoogleClientNotConfigured") return notice(Tone::error, std::string(kNoSecret));
    // The person's own refusal at Google is told as information; the names that failed() lists as
    // denied are told as errors.
    if (error == "GoogleAccessDenied") return notice(Tone::info, "Sign-in was canceled.");
    // Four ways for the Google session to be unusable share one text. The account is tested too,
    // so the same names with another account fall through to failed().
    if (account == Account::google && is_any(error, {"GoogleSessionDamaged", "GoogleSessionTooLarge",
                                                     "InvalidGoogleSession", "GoogleSessionTooManyAccounts"}))
        return notice(Tone::error, providers::credential_error_text("GoogleSessionDamaged"));
    if (is_any(error, {"CredentialPersistenceFailed", "CredentialRefreshPersistenceUncertain"}))
        return notice(Tone::error,
                      file + providers::credential_error_text("CredentialRefreshPersistenceUncertain"));
    if (error == "CredentialStorageUnavailable")
        return notice(Tone::error, file + providers::credential_error_text(error.name));
    if (is_any(error, {"ExpiredToken", "LoginTimedOut"}))
        return notice(Tone::warning, expired(account, turn_waits));
    return notice(Tone::error, failed(account, error));
}

}  // namespace zelk::tui
