#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/providers/auth/sign_in.h"

namespace zelk::cli {

// A sign-in from a plain terminal: says where to go, opens the browser, takes what is pasted, asks for the
// team. The errors of SignIn; GrokAuthorizationCodeTooLong, GoogleCallbackUrlTooLong; InvalidTeamSelection;
// TerminalHungUp, OutputReaderGone; Cancelled. Nothing is saved then.
Result<providers::SignedIn> sign_in_here(providers::Account account, providers::SignInWishes wishes,
                                         const Cancel& cancel);

// Says why a sign-in failed, in the name of the command, and answers its exit status.
Result<int> report_sign_in_failure(std::string_view command, providers::Account account, const Error& error);

// The error of what has told its reason itself.
inline constexpr std::string_view kAlreadyTold = "AlreadyTold";

// Whether an error says only that nobody is there any more: it is the command's own then, without a word.
bool is_farewell(const Error& error);

}  // namespace zelk::cli
