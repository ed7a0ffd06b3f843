/*
 * Asks a person what to do when an allowance or credits are used up, and turns the label they pick
 * back into a LimitChoice. The trouble decides both the sentence and the options, and credits go
 * before the plan in both. The labels tie the two halves together: they are sent out as options
 * and compared with the answer that comes back.
 */
#include "engine/agent/retry/limit_question.h"

#include <algorithm>

#include "base/text/enum_words.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/conversation/limit_answers.h"

namespace zelk::agent {
namespace {

// The window shows them in the person's language.
struct Option {
    std::string_view word, label, description;
};
constexpr auto kOptions = enum_table<LimitChoice, Option>(
    {{LimitChoice::retry, {"retry", "I added credits, retry"_t.english, "Send the request again."}},
     {LimitChoice::switch_model,
      {"switch_model", conversation::kSwitchModel,
       "Open the model picker with your message back in the composer."}},
     {LimitChoice::use_api_key,
      {"use_api_key", "Use a Gemini API key"_t.english,
       "Enter a Gemini API key in /provider google api-key with your message kept in the composer."}},
     {LimitChoice::cancel, {"cancel", conversation::kCancelTurn, "Stop this request."}}});

std::string question(const LimitTrouble& trouble) {
    // Only a plain daily limit names its model; with an empty name it falls through to the general
    // sentence.
    if (!trouble.out_of_credits && !trouble.on_plan && !trouble.model.empty())
        return translate(conversation::kDailyLimit, {{"model", trouble.model}});
    const Phrase asked = trouble.out_of_credits ? "Out of credits. What should zelk do?"_t
                         : trouble.on_plan
                             ? "Monthly Google AI Ultra plan allowance used up. What should zelk do?"_t
                             : "Daily limit reached. What should zelk do?"_t;
    return std::string(asked.english);
}

}  // namespace

std::string_view limit_choice_label(LimitChoice choice) { return kOptions[choice].label; }

std::optional<LimitChoice> ask_about_limit(TurnHost& host, const LimitTrouble& trouble,
                                           const Cancel& cancel) {
    std::vector<LimitChoice> choices;
    if (trouble.out_of_credits) choices.push_back(LimitChoice::retry);
    // Out of credits offers retry, switch_model and cancel; a used-up plan offers use_api_key and
    // cancel; a daily limit offers switch_model and cancel.
    choices.push_back(!trouble.out_of_credits && trouble.on_plan ? LimitChoice::use_api_key
                                                                 : LimitChoice::switch_model);
    choices.push_back(LimitChoice::cancel);
    tools::UserQuestion asked{.question = question(trouble)};
    for (LimitChoice choice : choices)
        asked.options.push_back(
            {std::string(kOptions[choice].label), std::string(kOptions[choice].description)});
    auto answers = host.ask({std::move(asked)}, cancel);
    // Nothing is not the same as cancel: it means that no answer came, and the caller must tell
    // the two apart.
    if (!answers) return {};
    const std::string answer = answers->empty() ? std::string() : answers->front();
    // Only the choices offered this time are searched, by exact label. An empty list of answers or
    // words of the person's own that match no label count as cancel.
    const auto chosen =
        std::ranges::find(choices, answer, [](LimitChoice one) { return kOptions[one].label; });
    const LimitChoice choice = chosen == choices.end() ? LimitChoice::cancel : *chosen;
    trace("agent", "usage_limit {}", kOptions[choice].word);
    return choice;
}

}  // namespace zelk::agent
