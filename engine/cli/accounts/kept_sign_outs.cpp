/*
 * Runs the sweep of kept sign-outs for one account and tells the user on standard error what it
 * gave up. A table by account holds the kind of sign-out, the name for that text and the notice
 * for the start.
 */
#include "engine/cli/accounts/kept_sign_outs.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/text/enum_words.h"
#include "engine/cli/console.h"
#include "engine/providers/auth/sign_out.h"

namespace zelk::cli {

using providers::Account;
using providers::SignOutKind;

void retry_sign_outs(Account account, const Cancel& cancel) {
    struct Row {
        SignOutKind kind;
        std::string_view label, notice;
    };
    static constexpr auto kRows = enum_table<Account, Row>(
        {{Account::brantel,
          {SignOutKind::brantel, "zelk",
           "revoking earlier zelk sign-outs at Brantel (up to 45 s each)...\n"}},
         {Account::codex,
          {SignOutKind::codex, "Codex", "revoking earlier Codex sign-outs at OpenAI (up to 15 s each)...\n"}},
         {Account::grok,
          {SignOutKind::grok, "Grok", "revoking earlier Grok sign-outs at xAI (up to 15 s each)...\n"}},
         {Account::google,
          {SignOutKind::google, "Google", "revoking earlier Google sign-outs (up to 15 s each)...\n"}}});
    const Row& row = kRows[account];
    // Handed to the sweep to call. The notice is for someone who watches, so it is left out where
    // standard error isn't a terminal; the text about dropped sign-outs is written there too.
    const auto begins = [&] {
        if (is_terminal(STDERR_FILENO)) (void)write_err(row.notice);
    };
    const providers::SignOutSweep sweep = providers::sweep_sign_outs(account, begins, cancel);
    if (sweep.to_tell == 0) return;
    const std::string text = providers::dropped_sign_outs_text(row.label, sweep.to_tell);
    const bool told = write_err(fmt::format("zelk: {}\n", text)).has_value();
    // Passes on whether the text could be written, so a failed write isn't settled as told.
    providers::settle_telling(row.kind, sweep, told);
}

}  // namespace zelk::cli
