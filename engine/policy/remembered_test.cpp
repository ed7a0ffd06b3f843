/*
 * Checks how decisions about actions are stored, looked up, replaced and converted. Input for
 * parse() is mainly written by hand: fields() frames the parts of a canonical text and file_of()
 * wraps such texts in the stored JSON, so a change of the stored layout shows up even while json()
 * and parse() still agree with each other. Where a real action is needed, make_in() builds one in
 * which nothing but the folder and the way of running varies.
 */
#include "engine/policy/remembered.h"

#include <gtest/gtest.h>

#include "base/json/writer.h"
#include "base/text/base64.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

// decision and kind are plain text, so a case can also write words that parse() has to refuse,
// such as maybe.
struct Saved {
    uint64_t id{}, generation{};
    std::string canonical, label = "make";
    std::string_view decision = "allow", kind = "command";
};

// bound has to lie above every generation: with the default of 100, an entry of generation 100 is
// refused.
std::string file_of(unsigned layout, const std::vector<Saved>& entries, uint64_t bound = 100) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("schema_version", layout).member("next_generation", bound);
    out.key("rules").begin_array();
    for (const Saved& e : entries) {
        out.begin_object().member("id", e.id).member("kind", e.kind).key("canonical").begin_object();
        // A canonical text holds zero bytes from its length prefixes and may hold bytes that
        // aren't UTF-8, hence base64.
        out.member("encoding", "base64").member("data", base64(e.canonical)).end_object();
        out.member("display_identity", e.label).member("decision", e.decision);
        out.member("generation", e.generation).end_object();
    }
    out.end_array().end_object();
    return text;
}

// Puts an eight-byte length, highest byte first, before each field: "/a" becomes seven zero bytes,
// a byte 2, then the two characters. Only the last length byte is filled in, so a field must stay
// below 256 bytes.
std::string fields(std::initializer_list<std::string_view> list) {
    std::string text;
    for (std::string_view field : list) text.append(7, '\0').append(1, char(field.size())).append(field);
    return text;
}

Action make_in(const std::string& folder, CommandAction::Run how = CommandAction::Run::foreground) {
    return describe_command({.id = "1", .name = "shell"}, {.command = "make", .cwd = folder, .run = how});
}

TEST(RememberedDecisions, HoldForExactlyTheSameAction) {
    const std::string canonical = canonical_action(make_in("/a"));
    EXPECT_EQ(canonical, fields({"zelk-permission-state-v2", "@zelk-terminal-env:clean:0:::make", "/a",
                                 "foreground", "linux"}));
    auto decisions = RememberedDecisions::parse(file_of(2, {{1, 1, canonical, "make", "deny"}}));
    ASSERT_TRUE(decisions);
    EXPECT_EQ(decisions->refused(make_in("/a")), true);
    EXPECT_EQ(decisions->refused(make_in("/b")), std::nullopt);
    EXPECT_EQ(decisions->refused(make_in("/a", CommandAction::Run::tty)), std::nullopt);

    Permissions permissions{.remembered = std::make_shared<RememberedDecisions>(*decisions)};
    permissions.rules = {{"bash", "make", PermissionRule::Decision::allow}};
    // The permissions also carry an allow rule for make; the remembered refusal still has to
    // decide.
    auto verdict = judge(make_in("/a"), permissions, {}, Cancel::never());
    EXPECT_EQ(verdict->decision, Verdict::Decision::refuse);
    EXPECT_EQ(canonical_action(make_in(std::string(4096, 'a'))), "");  // too long to be remembered
}

TEST(RememberedDecisions, ChangeAndAreReadAgain) {
    RememberedDecisions decisions;
    ASSERT_TRUE(decisions.remember(make_in("/a"), false, "make"));
    ASSERT_TRUE(decisions.remember(make_in("/b\xff"), false, "make"));
    // Replaces the first decision: /a keeps id 1, which forget(1) relies on below, but the change
    // uses up number 3.
    ASSERT_TRUE(decisions.remember(make_in("/a"), true, "make"));
    auto again = RememberedDecisions::parse(decisions.json());
    ASSERT_TRUE(again) << decisions.json();
    EXPECT_EQ(again->refused(make_in("/a")), true);
    EXPECT_EQ(again->refused(make_in("/b\xff")), false);
    EXPECT_TRUE(again->forget(1));
    EXPECT_FALSE(again->forget(1));
    EXPECT_EQ(again->refused(make_in("/a")), std::nullopt);
    // Numbers 1 to 3 are spent, and that survives json() and parse(), so /c gets 4 although
    // forgetting left a single entry.
    ASSERT_TRUE(again->remember(make_in("/c"), false, "make"));
    EXPECT_EQ(again->entries().back().id, 4u) << "a number is never given twice";
}

TEST(RememberedDecisions, ConvertEarlierLayouts) {
    auto old = [](std::string_view mode, std::string_view last, std::string_view fourth = "none") {
        return fields({"zelk-permission-state-v1", "make", "/a", mode, fourth, "linux", last});
    };
    // The three foreground entries differ only in their last field, which conversion drops, so
    // they become one. The refusal with id 3 is what stays, though its generation 4 is below 9 and
    // 8.
    auto decisions = RememberedDecisions::parse(file_of(1, {{5, 9, old("foreground", "x"), "b"},
                                                            {3, 4, old("foreground", "y"), "a", "deny"},
                                                            {2, 8, old("foreground", "z"), "c"},
                                                            {1, 1, old("background", "")}}));
    ASSERT_TRUE(decisions);
    ASSERT_EQ(decisions->entries().size(), 2u);
    EXPECT_EQ(decisions->entries()[1].id, 3u);
    EXPECT_TRUE(decisions->entries()[1].refused);
    // The command is carried over as it was, without the prefix that canonical_action() puts
    // before make.
    EXPECT_EQ(decisions->entries()[1].canonical,
              fields({"zelk-permission-state-v2", "make", "/a", "foreground", "linux"}));
    // An earlier entry whose fifth field isn't "none" can't be converted, and the whole text is
    // refused with it.
    EXPECT_FALSE(RememberedDecisions::parse(file_of(1, {{1, 1, old("foreground", "", "x")}})));
}

TEST(RememberedDecisions, AreRefusedWhole) {
    const Saved good{1, 1, "a"};
    // The same canonical text may occur twice if the kinds differ.
    EXPECT_TRUE(RememberedDecisions::parse(file_of(2, {good, {2, 2, "a", "x", "allow", "file_mutation"}})));
    // In order: an id used twice, one action decided twice, an id above its generation, id 0, a
    // generation at the bound, an empty and an overlong canonical text, unknown words, an unknown
    // layout, bound 0, and texts without the needed members.
    for (const std::string& text :
         {file_of(2, {good, {1, 2, "b"}}), file_of(2, {good, {2, 2, "a", "x", "deny"}}),
          file_of(2, {{3, 2, "a"}}), file_of(2, {{0, 2, "a"}}), file_of(2, {{1, 100, "a"}}),
          file_of(2, {{1, 1, ""}}), file_of(2, {{1, 1, std::string(4097, 'a')}}),
          file_of(2, {{1, 1, "a", "x", "maybe"}}), file_of(2, {{1, 1, "a", "x", "allow", "other"}}),
          file_of(3, {}), file_of(2, {}, 0), std::string("{}"), std::string()})
        EXPECT_FALSE(RememberedDecisions::parse(text)) << text;
}

}  // namespace
}  // namespace zelk::policy
