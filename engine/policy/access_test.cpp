/*
 * Tests that permissions are shared where they should be and kept apart elsewhere: two agents with
 * the same settings, a parent with its subagents, and several threads on one agent. They go
 * through the public calls and compare the snapshots that now() returns, by address where it
 * matters that nothing was rebuilt.
 */
#include "engine/policy/access.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/sync/workers.h"

namespace zelk::policy {
namespace {

std::shared_ptr<config::ActiveSettings> settings_of(config::Settings settings) {
    return std::make_shared<config::ActiveSettings>(config::LoadedSettings{.settings = std::move(settings)},
                                                    "/project");
}

TEST(Access, AgentsShareTheSettingsAndKeepTheirOwnGrants) {
    config::Settings settings;
    settings.permission_rules = {{"shell", "rm *", config::PermissionRule::Decision::deny}};
    settings.additional_directories = {{.path = "/more", .active = true}, {.path = "/gone"}};
    const auto shared = settings_of(settings);
    Access one(shared, PermissionMode::ask), other(shared, PermissionMode::auto_);
    const Grant files{"edit", "/project/*"};
    // The same grant twice in one call is new only once.
    EXPECT_EQ(one.grant({files, files}).size(), 1u);
    EXPECT_TRUE(one.grant({files}).empty());

    const auto before = one.now();
    // Compares pointers: without a change between them, both calls give the same snapshot.
    EXPECT_EQ(one.now(), before);
    // "/gone" isn't marked active and so is missing.
    EXPECT_EQ(before->folders, (Texts{"/project", "/more"}));
    ASSERT_EQ(before->rules.size(), 1u);
    EXPECT_EQ(before->rules[0].decision, PermissionRule::Decision::deny);
    // The theme has nothing to do with permissions, but the change makes the next now() start from
    // newly loaded settings.
    ASSERT_TRUE(shared->change({{"theme", "\"dark\""}}));
    EXPECT_EQ(one.now()->grants.size(), 1u) << "new settings take no grant away";
    EXPECT_TRUE(other.now()->grants.empty());
    one.forget_grants();
    one.set_mode(PermissionMode::full_access);
    EXPECT_TRUE(one.now()->grants.empty());
    EXPECT_EQ(one.now()->mode, PermissionMode::full_access);
    EXPECT_EQ(other.now()->mode, PermissionMode::auto_);
    EXPECT_EQ(before->mode, PermissionMode::ask) << "what a call was judged by stays as it was";
}

TEST(Access, OneAnswerHoldsForAnAgentAndItsSubagents) {
    auto parent = std::make_shared<Access>(settings_of({}), PermissionMode::ask);
    Access child(parent, PermissionMode::ask), other(parent, PermissionMode::ask);
    EXPECT_EQ(child.grant({{"edit", "/project/*"}}).size(), 1u);
    EXPECT_EQ(parent->now()->grants.size(), 1u);
    EXPECT_EQ(other.now()->grants, parent->now()->grants);
    // What one subagent was granted is already there for its sibling, so nothing is new.
    EXPECT_TRUE(other.grant({{"edit", "/project/*"}}).empty());
    child.forget_grants();
    EXPECT_TRUE(other.now()->grants.empty());
}

TEST(Access, NoGrantIsLostBetweenThreads) {
    const auto shared = settings_of({});
    Access access(shared, PermissionMode::ask);
    std::atomic<size_t> added = 0;
    // Worker 0 also changes the settings, so that snapshots are rebuilt from them while grants
    // come in.
    run_workers(4, [&](unsigned number) {
        for (int i = 0; i < 200; ++i) {
            if (number == 0) {
                EXPECT_TRUE(shared->change({{"max_agent_steps", std::to_string(i)}}));
            }
            // Two threads each grant the same.
            added += access.grant({{"edit", std::to_string(number / 2) + "." + std::to_string(i)}}).size();
            EXPECT_EQ(access.now()->folders.size(), 1u);
        }
    });
    // Workers 0 and 1 grant "0.i", workers 2 and 3 "1.i": 800 calls, but 2 times 200 different
    // grants. More would mean that a duplicate got in, fewer that one was lost.
    EXPECT_EQ(added, 400u);
    EXPECT_EQ(access.now()->grants.size(), 400u);
}

}  // namespace
}  // namespace zelk::policy
