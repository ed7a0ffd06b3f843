/*
 * Runs exit codes and output texts through read_hook_output and HookVerdict, and compares the
 * finished result with one line of text. The helper `told` writes that line and `specific` wraps
 * members in the JSON that names an event. The first test takes one hook at a time through a table
 * of events. The other two cover a hook matched by another tool's name, and several hooks whose
 * answers are merged in order.
 */
#include "engine/extensions/hooks/answer.h"

#include <gtest/gtest.h>

#include "engine/extensions/hooks/combine.h"

namespace zelk::extensions {
namespace {

using Decision = HookRunResult::Decision;
using enum HookEvent;

// One line: the decision, then each part that is there.
std::string told(const HookRunResult& said) {
    // Indexed by the decision's number, so the words must stand in the order of the enum.
    constexpr std::string_view kWords[] = {"none", "allow", "ask", "deny"};
    std::string text(kWords[static_cast<size_t>(said.decision)]);
    auto add = [&](std::string_view name, const std::string& value) {
        // An empty value leaves no trace, so an absent part and an empty one look alike here: a
        // deny without a reason is told as just "deny".
        if (!value.empty()) text += " " + std::string(name) + "=" + value;
    };
    add("reason", said.reason);
    add("input", said.replacement_input.value_or(""));
    add("output", said.replacement_output.value_or(""));
    add("context", said.added_context.value_or(""));
    add("go_on", said.continue_text.value_or(""));
    add("stop", said.stop_reason.value_or(""));
    if (said.retry) text += " retry";
    // Notices come last, in the order they were given, so a case also fails when one too many
    // turns up.
    for (const HookNotice& notice : said.notices) text += " [" + notice.text + "]";
    return text;
}

std::string specific(std::string_view event, std::string_view members) {
    // The comma after the event name is already written, so `members` must hold at least one
    // member, without its outer braces.
    return R"({"hookSpecificOutput":{"hookEventName":")" + std::string(event) + "\"," + std::string(members) +
           "}}";
}

TEST(HookAnswer, MeansWhatItsEventTakes) {
    struct Case {
        HookEvent event;
        int exit_code;
        std::string out, err, told;
        // Stands last with a default, so that a case names it when a failure of its hook is to
        // block.
        bool blocks = false;
    };
    const std::string block = R"({"decision":"block","reason":"r"})", stopped = R"({"continue":false})";
    for (const Case& c : std::vector<Case>{
             {pre_tool_use, 0, "", "noise", "none"},
             {pre_tool_use, 0, "words", "", "none"},
             {session_start, 0, " words\n", "", "none context=words"},
             {pre_tool_use, 0, block, "", "deny reason=r"},
             {post_tool_use, 0, block, "", "none context=r"},
             {post_tool_batch, 0, block, "", "none stop=r"},
             {stop, 0, block, "", "none go_on=r"},
             {permission_request, 0, block, "", "none"},
             {pre_tool_use, 2, block, "no\n", "deny reason=no"},
             {pre_tool_use, 2, "", "", "deny reason=blocked by a hook"},
             {stop, 2, "", "sh: x: No such file or directory", "none [x failed: exited with code 2]"},
             {pre_tool_use, 0, stopped, "", "none stop=A hook stopped the turn."},
             {stop, 0, stopped, "", "none"},
             {session_start, 0, stopped, "",
              "none [x returned a stop request, which SessionStart does not accept]"},
             {pre_tool_use, 1, block, "", "deny reason=r"},
             {pre_tool_use, 2, "", "caf\xe9", "deny reason=caf\xef\xbf\xbd"},  // else the turn can't be saved
             {pre_tool_use, 1, block, "",
              "deny reason=x failed and is set to block on failure: exited with "
              "code 1 [x failed: exited with code 1]",
              true},
             {post_tool_use, 1, "", "", "none [x failed: exited with code 1]", true},
             {pre_tool_use, 0,
              specific("PreToolUse", R"("permissionDecision":"ask","updatedInput":{"a": 1})"), "",
              "ask input={\"a\":1}"},
             {pre_tool_use, 0, specific("PreToolUse", R"("permissionDecision":"deny","updatedInput":{})"), "",
              "deny"},
             {pre_tool_use, 0, specific("PreToolUse", R"("updatedInput":[])"), "",
              "none [x failed: returned output zelk could not read: updatedInput must be an object]"},
             {pre_tool_use, 0, specific("PostToolUse", R"("updatedInput":{})"), "",
              "none [x failed: returned output zelk could not read: hookEventName is \"PostToolUse\", not "
              "\"PreToolUse\"]"},
             {permission_request, 0,
              specific("PermissionRequest", R"("decision":{"behavior":"deny","message":"m"})"), "",
              "deny reason=m"},
             {post_tool_use, 0, specific("PostToolUse", R"("updatedToolOutput":{"b":[1, 2]})"), "",
              "none output={\"b\":[1,2]}"},
             {permission_denied, 0, specific("PermissionDenied", R"("retry":true)"), "", "none retry"}}) {
        // A new verdict for each case, as finish() moves the result out and notices would
        // otherwise pile up.
        HookVerdict verdict(c.event);
        HookDefinition hook;
        hook.id = "x";
        // The flag is needed twice. The reader uses it to judge the exit, and the verdict to turn
        // a failure into a deny: exit code 1 with a block answer denies with "r" when it is off,
        // and with the failure as the reason when it is on.
        hook.block_on_failure = c.blocks;
        verdict.add(hook, read_hook_output(c.event, c.exit_code, c.out, c.err, c.blocks));
        EXPECT_EQ(told(verdict.finish()), c.told)
            << event_name(c.event) << " " << c.exit_code << " " << c.out;
    }
}

// A matcher may mean an older tool that is called so now: then its hook can hold this one back, and no more.
TEST(HookAnswer, HoldsBackByAnothersName) {
    // Both answers also carry an updated input. The allow shows that it is dropped, as "none"
    // comes without "input={}"; after a deny, finish() would remove it anyway.
    for (auto [decision, told_so] : {std::pair("allow", "none"), std::pair("deny", "deny")}) {
        HookVerdict verdict(pre_tool_use);
        HookDefinition hook;
        hook.id = "x";
        const std::string said = specific(
            "PreToolUse", R"("updatedInput":{},"permissionDecision":")" + std::string(decision) + "\"");
        verdict.add(hook, read_hook_output(pre_tool_use, 0, said, "", false),
                    HookVerdict::Known::by_anothers_name);
        EXPECT_EQ(told(verdict.finish()), told_so);
    }
}

TEST(HookAnswer, SeveralMakeOne) {
    HookVerdict verdict(pre_tool_use);
    // All answers go into the same verdict, so the order of the calls below is part of what is
    // tested.
    auto add = [&](std::string id, std::string_view members) {
        HookDefinition hook;
        hook.id = std::move(id);
        verdict.add(hook, read_hook_output(pre_tool_use, 0, specific("PreToolUse", members), "", false));
    };
    add("a", R"("permissionDecision":"allow","updatedInput":{"a":1},"additionalContext":"one")");
    add("b", R"("permissionDecision":"deny","permissionDecisionReason":"first","additionalContext":"two")");
    add("c", R"("permissionDecision":"deny","permissionDecisionReason":"second")");
    // The deny of "b" outranks the allow of "a", and that of "c" comes too late to replace its
    // equal. The input {"a":1} from "a" is gone because the whole was denied, while both contexts
    // stay, with a blank line between them.
    const HookRunResult said = verdict.finish();
    EXPECT_EQ(said.decided_by, "b");
    EXPECT_EQ(told(said), "deny reason=first context=one\n\ntwo");
}

}  // namespace
}  // namespace zelk::extensions
