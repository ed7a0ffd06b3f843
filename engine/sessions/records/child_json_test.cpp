/*
 * Checks two kinds of stored JSON: a child's spawn record, written and read back, and a profile
 * snapshot, read from hand-written texts. The spawn test starts from one small record and makes it
 * grow, to see what is given up first. The snapshot test is a table of texts, each with whether it
 * may be read.
 */
#include "engine/sessions/records/child_json.h"

#include <gtest/gtest.h>

#include "base/json/json.h"

namespace zelk::sessions {
namespace {

ChildSpawn spawn() {
    return {.agent = "ants",
            .fingerprint = std::string(64, 'a'),
            .profile = "main",
            .purpose = "look",
            .permission_mode = PermissionMode::auto_,
            .root = {.intent = "current_request: look\n", .messages = Texts{"look"}, .complete = true},
            .started_with = ProfileSnapshot{.from = ProfileSnapshot::From::builtin}};
}

TEST(ChildSpawnRecord, KeepsWhatThePersonAskedAsFarAsThereIsRoom) {
    auto read = [](const ChildSpawn& written) { return *read_child_spawn(child_spawn_json(written)); };
    const ChildSpawn whole = read(spawn());
    EXPECT_EQ(whole.root.intent, spawn().root.intent);
    EXPECT_EQ(whole.root.messages, spawn().root.messages);
    EXPECT_TRUE(whole.root.complete);
    ASSERT_TRUE(whole.started_with);
    EXPECT_EQ(whole.started_with->from, ProfileSnapshot::From::builtin);

    // Eight messages of 600 bytes make 4800, more than the record takes: the messages go and
    // `complete` turns false, while the short intent and the mode stay.
    ChildSpawn much = spawn();
    much.root.messages = Texts(8, std::string(600, 'm'));
    EXPECT_FALSE(read(much).root.messages);
    EXPECT_FALSE(read(much).root.complete) << "nobody may take the rest for all of it";
    EXPECT_EQ(read(much).root.intent, spawn().root.intent);
    EXPECT_EQ(read(much).permission_mode, PermissionMode::auto_);

    // With an intent of 5000 bytes the permission mode doesn't come back either, but
    // `started_with` still does.
    much.root.intent = std::string(5000, 'i');
    EXPECT_FALSE(read(much).permission_mode);
    EXPECT_TRUE(read(much).started_with);
}

TEST(ChildSpawnRecord, OnlyAnUntouchedStartIsBelieved) {
    struct Case {
        std::string_view json;
        bool read;
    };
    // The element type comes from the first entry, the one that names Case; the bare braces after
    // it convert to that. Most refused texts break one rule each, so a row that flips points at
    // the check in read_profile_snapshot that changed.
    for (const auto& [json, is_read] : {
             Case{R"({"v":1,"from":"home"})", true},
             {R"({"v":1,"from":"home","permission_mode":"auto","tools":[],"mcp_servers":["docs"]})", true},
             {R"({"v":1,"from":"mod","mod":"big-1"})", true},
             {R"({"from":"home","v":1})", false},
             {R"({"v":1,"v":1,"from":"home"})", false},
             {R"({"v":2,"from":"home"})", false},
             {R"({"v":1.0,"from":"home"})", false},
             {R"({"v":1,"from":"home","mod":"big"})", false},
             {R"({"v":1,"from":"mod"})", false},
             {R"({"v":1,"from":"mod","mod":"-big"})", false},
             {R"({"v":1,"from":"project","permission_mode":"auto"})", false},
             {R"({"v":1,"from":"home","permission_mode":"full-access"})", false},
             {R"({"v":1,"from":"builtin","tools":[]})", false},
             {R"({"v":1,"from":"home","tools":[""]})", false},
             {R"({"v":1,"from":"home","more":1})", false},
             {R"([1])", false},
         })
        EXPECT_EQ(read_profile_snapshot(json::Document::parse(std::string(json))->root()).has_value(),
                  is_read)
            << json;
}

}  // namespace
}  // namespace zelk::sessions
