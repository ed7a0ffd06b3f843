/*
 * Turns a checklist sent as JSON into a checked plan and answers with the plan drawn as text.
 * Problems are not returned by the readers: they are recorded in the shared Arguments object, so
 * whoever calls read_plan has to ask it for a refusal before using the plan. The text is drawn
 * once, while the call is being prepared, and the run step only hands that text back. Nothing is
 * kept from one call to the next.
 */
#include "engine/tools/update_plan.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kUpdatePlan = "update_plan";
// Both length limits are in bytes. The limit of 50 is also written by hand as maxItems in the
// schema below, so the two have to change together.
constexpr size_t kMostSteps = 50, kLongestStep = 400, kLongestExplanation = 2000;

struct PlanStep {
    // The values index kMarkers, so they have to start at 0 and keep its order: in_progress is 1
    // and draws "[>]".
    enum Status { pending, in_progress, completed } status{};
    std::string text;
};
constexpr auto kStatusWords = enum_words<PlanStep::Status>({{PlanStep::pending, "pending"},
                                                            {PlanStep::in_progress, "in_progress"},
                                                            {PlanStep::completed, "completed"}});
constexpr std::string_view kMarkers[]{"[ ]", "[>]", "[x]"};

struct Plan {
    std::vector<PlanStep> steps;
    std::string explanation;
    auto count(PlanStep::Status status) const { return std::ranges::count(steps, status, &PlanStep::status); }
};

// Hands back a step even after a refusal, so the caller's loop can go on. The number counts from 1
// and serves only the message.
PlanStep read_plan_step(Arguments& arguments, json::Value value, size_t number) {
    // These lookups run before the check that the value is an object, so they rely on an absent
    // field being harmless to read.
    const json::Value text = value["step"], word = value["status"];
    const auto status = kStatusWords.find(word.text());
    std::string wrong;
    // The first fault found is the one told. Length is measured before trimming: 401 blanks count
    // as an empty step, but "x" followed by 401 blanks is 402 bytes and too long.
    if (!value.is(json::Kind::object))
        wrong = "must be an object with step and status";
    else if (!text)
        wrong = "needs a \"step\" string";
    else if (trim(text.text()).empty())
        wrong = "needs a non-empty \"step\" string";
    else if (text.text().size() > kLongestStep)
        wrong = fmt::format("must be at most {} bytes", kLongestStep);
    else if (!word)
        wrong = "needs a \"status\": pending, in_progress, or completed";
    else if (!status)
        wrong = "\"status\" must be pending, in_progress, or completed";
    if (!wrong.empty()) arguments.refuse(fmt::format("update_plan step {} {}", number, wrong));
    // The status may be missing here after a refusal. Pending fills the gap and is not shown,
    // since prepare_plan returns the refusal instead.
    return {status.value_or(PlanStep::pending), std::string(trim(text.text()))};
}

Plan read_plan(Arguments& arguments) {
    Plan plan;
    const std::string explanation = arguments.optional_text("explanation").value_or("");
    // A blank explanation passes at any length because it trims to nothing.
    if (!trim(explanation).empty() && explanation.size() > kLongestExplanation)
        arguments.refuse_field("explanation", fmt::format("must be at most {} bytes", kLongestExplanation));
    plan.explanation = trim(explanation);
    const json::Value steps = arguments["plan"];
    if (!steps)
        arguments.refuse("update_plan requires array field \"plan\"");
    else if (!steps.is(json::Kind::array))
        arguments.refuse_field("plan", "must be an array of {step, status}");
    else if (steps.size() == 0)
        arguments.refuse_field("plan", "must list at least one step");
    else if (steps.size() > kMostSteps)
        arguments.refuse_field("plan",
                               fmt::format("must list at most {} steps; group smaller ones", kMostSteps));
    // Stopping here means the loop below sees an array of 1 to 50 entries.
    if (arguments.refusal()) return plan;
    // The size before the push gives the number of the step: 0 + 1 for the first.
    for (json::Value step : steps.items())
        plan.steps.push_back(read_plan_step(arguments, step, plan.steps.size() + 1));
    // This rule concerns the whole list, so it waits for the loop to end. Having no step in
    // progress is allowed, and show_plan adds a hint for it.
    if (const auto active = plan.count(PlanStep::in_progress); active > 1)
        arguments.refuse(
            fmt::format("update_plan allows at most one step in_progress at a time; {} are", active));
    return plan;
}

// Expects a plan with at least one step; for an empty one, 0 of 0 would read as every step done.
std::string show_plan(const Plan& plan) {
    const auto done = static_cast<size_t>(plan.count(PlanStep::completed));
    std::string text = fmt::format("Plan updated: {}/{} done\n", done, plan.steps.size());
    // Control characters come out escaped, so a newline inside a step can't break the one line it
    // gets.
    if (!plan.explanation.empty()) text += printable(plan.explanation) + "\n";
    for (const PlanStep& step : plan.steps)
        text += fmt::format("{} {}\n", kMarkers[step.status], printable(step.text));
    if (done == plan.steps.size())
        text += "Every step is done.\n";
    else if (plan.count(PlanStep::in_progress) == 0)
        text += "No step is in_progress; mark the one you start next.\n";
    return text;
}

Result<Prepared> prepare_plan(const ToolCall& call, const ToolContext&) {
    Arguments arguments(kUpdatePlan, call.arguments_json);
    const Plan plan = read_plan(arguments);
    // Has to come before show_plan, as a refused plan may be partly filled.
    if (arguments.refusal()) return *arguments.refusal();
    return make_run(policy::describe_plain(call, true),
                    [text = show_plan(plan)](const ToolContext&) { return answer(text); });
}

}  // namespace

Tool update_plan_tool() {
    return {.definition =
                {.name = std::string(kUpdatePlan),
                 .description =
                     "Keep a short checklist for a multi-step task: send every step with its status "
                     "(pending, in_progress, completed) each time, with at most one in_progress. Skip it for "
                     "simple tasks.",
                 .parameters =
                     R"({"type":"object","properties":{"plan":{"type":"array","minItems":1,"maxItems":50,)"
                     R"("items":{"type":"object","properties":{"step":{"type":"string","description":)"
                     R"("A short action, such as Add the Windows path test."},"status":{"type":"string",)"
                     R"("enum":["pending","in_progress","completed"]}},"additionalProperties":false,)"
                     R"("required":["step","status"]}},"explanation":{"type":"string","description":)"
                     R"("Optional: what changed in the plan, in one line."}},)"
                     R"("additionalProperties":false,"required":["plan"]})"},
            .verb_now = "Updating",
            .verb_done = "Updated",
            .noun = "plan",
            .group = Tool::Group::read_only,
            .prepare = prepare_plan};
}

}  // namespace zelk::tools
