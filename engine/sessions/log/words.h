/*
 * Ties the enum values of stored sessions to fixed words and reads them back from JSON. The tables
 * are built at compile time, and stored_value takes one of them to turn a word or a number into a
 * value. What is in neither form gives nothing, so the caller decides what an unknown value means.
 */
#pragma once
#include "base/json/json.h"
#include "base/text/enum_words.h"
#include "engine/sessions/log/record.h"

// The words of the log's and the index's values.
namespace zelk::sessions {

// The value whose word stands there, or its place among them.
template <typename Enum, size_t kSize>
std::optional<Enum> stored_value(json::Value stored, const EnumWords<Enum, kSize>& words) {
    // A string is looked up as a word and nothing else: "1" in quotes isn't taken for a place.
    if (stored.is(json::Kind::string)) return words.find(stored.text());
    // The number is cast straight to the enum, so it means the enumerator's own value and not a
    // row of the table. With the two rows of kRoleWords, 0 and 1 are accepted and 2 gives nothing.
    const auto place = stored.unsigned_();
    return place && *place < kSize ? std::optional(static_cast<Enum>(*place)) : std::nullopt;
}

// Values already stored under a word can be found only while that word stays in its table.
inline constexpr auto kRoleWords =
    enum_words<SessionRole>({{SessionRole::root, "root"}, {SessionRole::child, "child"}});
inline constexpr auto kHostWords = enum_words<SessionHost>({{SessionHost::app, "app"},
                                                            {SessionHost::ask, "ask"},
                                                            {SessionHost::acp, "acp"},
                                                            {SessionHost::sdk, "sdk"},
                                                            {SessionHost::child, "child"}});
inline constexpr auto kInterruptWords = enum_words<InterruptReason>({{InterruptReason::cancel, "cancel"},
                                                                     {InterruptReason::failed, "failed"},
                                                                     {InterruptReason::closed, "closed"},
                                                                     {InterruptReason::crash, "crash"}});
inline constexpr auto kChildOutcomeWords =
    enum_words<ChildOutcome>({{ChildOutcome::ok, "ok"},
                              {ChildOutcome::failed, "failed"},
                              {ChildOutcome::cancelled, "cancelled"},
                              {ChildOutcome::interrupted, "interrupted"},
                              {ChildOutcome::lost, "lost"}});
inline constexpr auto kSettingWords =
    enum_words<SessionSettingKey>({{SessionSettingKey::prefs, "prefs"},
                                   {SessionSettingKey::title, "title"},
                                   {SessionSettingKey::permissions, "permissions"},
                                   {SessionSettingKey::usage, "usage"},
                                   {SessionSettingKey::workspace, "workspace"},
                                   {SessionSettingKey::language, "language"},
                                   {SessionSettingKey::client_prompt, "client_prompt"},
                                   {SessionSettingKey::tool_identities, "tool_identities"},
                                   {SessionSettingKey::moved_files, "moved_files"},
                                   {SessionSettingKey::compaction_records, "compaction_records"},
                                   {SessionSettingKey::v1_source, "v1_source"}});
// SessionState keeps its settings in an array of this size, indexed by key. A key added without a
// word stops the build here.
static_assert(kSettingWords.words().size() == kSettingCount);

}  // namespace zelk::sessions
