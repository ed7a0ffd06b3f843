/*
 * Runs whole prompts against a scripted model and a temporary folder to check which skill text
 * reaches the model. One session serves all three prompts, so later requests also carry the
 * earlier conversation. The skill file is rewritten between prompts to show that each turn reads
 * the disk anew.
 */
#include "engine/agent/turn/called_skills.h"

#include <gtest/gtest.h>

#include "engine/extensions/skills/skill_catalog.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

TEST(CalledSkills, StandBehindThePromptAsTheyAreOnDiskNow) {
    const test::TempFolder folder;
    const test::TempEnvironment home("HOME", folder.path().c_str());
    AgentSession session;
    test::use_local_model(session);
    session.workshop = tools::make_workshop(
        std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder / "work"));
    test::ScriptedHost host;
    // Each call gets a fresh provider with a single scripted answer, so requests.at(0) is the
    // first request of this prompt alone. The result joins the text of all its messages, history
    // included.
    auto ask = [&](std::string prompt, UserContent::By by = {}) {
        auto model = std::make_shared<test::ScriptedProvider>(std::vector{test::ModelStep{.text = "Done."}});
        session.route.provider = model;
        PromptBegun begun;
        begun.prompt = {.text = std::move(prompt), .work_id = {}, .images = {}, .by = by};
        EXPECT_EQ(run_prompt(session, begun, host, Cancel::never()).outcome, TurnEnd::Outcome::completed);
        std::string read;
        for (const ModelMessage& message : model->requests.at(0)) read += test::text_of(message) + "\n";
        return read;
    };
    folder.write("work/skills/deploy/SKILL.md", "---\nname: deploy\n---\nPush it.");
    EXPECT_TRUE(ask("/deploy to staging")
                    .starts_with("/deploy to staging\n\nExplicitly invoked skill content for this query:\n"));
    EXPECT_EQ(host.heard.back(), "1 requested skill loaded\n└ Loaded skill deploy");
    folder.write("work/skills/deploy/SKILL.md", "---\nname: deploy\n---\nPull it.");
    // "Push it." can now only come from the first turn's history, and "Pull it." only from a new
    // look at the disk.
    const std::string second = ask("please use the deploy skill");
    EXPECT_TRUE(second.contains("Push it.")) << "the conversation keeps what it had";
    EXPECT_TRUE(second.contains("Pull it."));

    // An unchanged count shows that neither a summary nor a notice was reported for the child's
    // prompt.
    const size_t heard = host.heard.size();
    ask("it said: $deploy", UserContent::By::child);
    EXPECT_EQ(host.heard.size(), heard) << "a report asks for nothing";
}

}  // namespace
}  // namespace zelk::agent
