/*
 * Pairs enum values with the fixed texts they are stored and shown as, in tables built at compile
 * time. Each table is what enum_words makes of a list of value and word pairs; being inline, it is
 * one object for all files that include it. A new enumerator needs its pair here as well, and a
 * changed word no longer fits what was stored under the old one.
 */
#pragma once
#include "base/text/enum_words.h"
#include "engine/conversation/choices.h"
#include "engine/conversation/turn.h"

// The words of these values wherever they are stored, set or shown to a program.
namespace zelk::conversation {

inline constexpr auto kProviderWords = enum_words<ProviderKind>({{ProviderKind::gateway, "gateway"},
                                                                 {ProviderKind::codex, "codex"},
                                                                 {ProviderKind::grok, "grok"},
                                                                 {ProviderKind::google, "google"},
                                                                 {ProviderKind::connection, ""}});  // its id

// A word needn't be the enumerator's name: delete_ has its underscore because delete is a keyword
// of C++, and its word goes without.
inline constexpr auto kFileActionWords =
    enum_words<TurnFileEntry::Action>({{TurnFileEntry::Action::read, "read"},
                                       {TurnFileEntry::Action::write, "write"},
                                       {TurnFileEntry::Action::edit, "edit"},
                                       {TurnFileEntry::Action::delete_, "delete"},
                                       {TurnFileEntry::Action::rename, "rename"},
                                       {TurnFileEntry::Action::copy, "copy"},
                                       {TurnFileEntry::Action::search, "search"},
                                       {TurnFileEntry::Action::list, "list"},
                                       {TurnFileEntry::Action::unknown, "unknown"}});

// Why an action on a terminal failed. The numbers follow from the order, from invalid_request = 0
// to cancelled = 17, so a value put in the middle shifts those behind it; the words in
// kTerminalFailureWords don't shift.
enum class TerminalActionFailureCode : int {
    invalid_request,
    path_outside_workspace,
    unsupported_host,
    shell_unavailable,
    pty_unavailable,
    startup_failed,
    process_identity_unavailable,
    session_lost,
    session_not_found,
    invalid_lifecycle,
    authority_denied,
    authority_retired,
    lease_conflict,
    cursor_gap,
    screen_unavailable,
    protocol_incompatible,
    capacity_exceeded,
    cancelled
};
// Here each word is spelled as its enumerator. Renaming an enumerator leaves the string as it is,
// so the text that others see stays the same until the string itself is changed.
inline constexpr auto kTerminalFailureWords = enum_words<TerminalActionFailureCode>(
    {{TerminalActionFailureCode::invalid_request, "invalid_request"},
     {TerminalActionFailureCode::path_outside_workspace, "path_outside_workspace"},
     {TerminalActionFailureCode::unsupported_host, "unsupported_host"},
     {TerminalActionFailureCode::shell_unavailable, "shell_unavailable"},
     {TerminalActionFailureCode::pty_unavailable, "pty_unavailable"},
     {TerminalActionFailureCode::startup_failed, "startup_failed"},
     {TerminalActionFailureCode::process_identity_unavailable, "process_identity_unavailable"},
     {TerminalActionFailureCode::session_lost, "session_lost"},
     {TerminalActionFailureCode::session_not_found, "session_not_found"},
     {TerminalActionFailureCode::invalid_lifecycle, "invalid_lifecycle"},
     {TerminalActionFailureCode::authority_denied, "authority_denied"},
     {TerminalActionFailureCode::authority_retired, "authority_retired"},
     {TerminalActionFailureCode::lease_conflict, "lease_conflict"},
     {TerminalActionFailureCode::cursor_gap, "cursor_gap"},
     {TerminalActionFailureCode::screen_unavailable, "screen_unavailable"},
     {TerminalActionFailureCode::protocol_incompatible, "protocol_incompatible"},
     {TerminalActionFailureCode::capacity_exceeded, "capacity_exceeded"},
     {TerminalActionFailureCode::cancelled, "cancelled"}});

}  // namespace zelk::conversation
