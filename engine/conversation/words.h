#pragma once
#include "base/text/enum_words.h"
#include "engine/conversation/choices.h"
#include "engine/conversation/turn.h"

// The words of these values wherever they are stored, set or shown to a program.
namespace zelk {

inline constexpr auto kProviderWords = enum_words<ProviderKind>({{ProviderKind::gateway, "gateway"},
                                                                 {ProviderKind::codex, "codex"},
                                                                 {ProviderKind::grok, "grok"},
                                                                 {ProviderKind::google, "google"},
                                                                 {ProviderKind::connection, ""}});  // its id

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

}  // namespace zelk
