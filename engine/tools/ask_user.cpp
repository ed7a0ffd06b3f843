/*
 * Puts multiple-choice questions from the model to the person, or to the parent agent when the run
 * is set to ask that. prepare reads and checks the questions before anything is shown, and gives
 * back either a refusal or a run that holds them. The run then chooses the way by its context:
 * ask_parent sends them as one message whose answer comes in a later turn, while context.ask
 * returns the answers at once, which go to the model as JSON.
 */
#include "engine/tools/ask_user.h"

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"
#include "engine/tools/subagent/request.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kName = "ask_user_question";
// The same bounds stand as plain numbers in the refusals below and in the schema and description
// of the tool; change them together.
constexpr size_t kMostQuestions = 20, kFewestOptions = 2, kMostOptions = 6;

// Does not stop at a refusal: the first one is kept in arguments, and what is read after it does
// no harm because prepare then drops the list.
std::vector<UserQuestion> read_questions(Arguments& arguments) {
    std::vector<UserQuestion> questions;
    // Checked first, so that this refusal wins over one about the questions.
    if (arguments["permission_request_id"])
        arguments.refuse(
            "(ask_user_question: permission_request_id is no longer supported; use the safety review advice "
            "to choose a different action)");
    const json::Value list = arguments["questions"];
    if (!list.is(json::Kind::array) || list.size() == 0 || list.size() > kMostQuestions)
        arguments.refuse_field("questions", "must be an array of 1 to 20 questions");
    for (json::Value each : list.items()) {
        UserQuestion question{.question = std::string(each["question"].text()), .options = {}};
        // Trimmed just for the check, so a question of spaces is refused while an accepted one
        // keeps its text as sent.
        if (trim(question.question).empty())
            arguments.refuse_field("question", "must be a non-empty string in each question");
        const json::Value options = each["options"];
        if (options.size() < kFewestOptions || options.size() > kMostOptions)
            arguments.refuse_field("options", "must be an array of 2 to 6 options in each question");
        for (json::Value option : options.items()) {
            // The description may be empty and is not checked; the label may not be blank.
            question.options.push_back(
                {std::string(option["label"].text()), std::string(option["description"].text())});
            if (trim(question.options.back().label).empty())
                arguments.refuse_field("label", "must be a non-empty string in each option");
        }
        questions.push_back(std::move(question));
    }
    return questions;
}

// A subagent's questions go to the agent that started it, which may ask the person.
Result<ToolOutput> ask_parent(const std::vector<UserQuestion>& questions, const ToolContext& context) {
    // Why the message did not go becomes an ordinary answer and not an error, so the model can
    // decide for itself or end its turn with the question.
    auto not_sent = [](std::string_view why) {
        return answer("zelk could not send your question to your parent: " + std::string(why) +
                      " Decide from your task, or end your turn with the question as your report.");
    };
    if (!context.subagent) return not_sent("this run has no way to reach it.");
    std::string text = questions.size() == 1
                           ? "I have a question for you. zelk sends it to you instead of the user.\n"
                           : "I have questions for you. zelk sends them to you instead of the user.\n";
    // Questions are numbered from 1, each option on its own line. "Which?" with the options A and
    // B, where B is described as b, gives "1. Which?", "   - A" and "   - B: b".
    for (size_t i = 0; i < questions.size(); ++i) {
        text += "\n" + std::to_string(i + 1) + ". " + questions[i].question + "\n";
        for (const UserQuestion::Option& option : questions[i].options)
            text +=
                "   - " + option.label + (option.description.empty() ? "" : ": " + option.description) + "\n";
    }
    text +=
        "\nAnswer with the subagent tool: action \"message\" to me, with the answer. If only the user can "
        "answer, ask the user with ask_user_question and tell them who asks and why, then send me their "
        "answer.";
    // Checks the whole message, with its options and the instructions around them, so many long
    // options can make it too long even if each question is short.
    if (!is_message_text(text)) return not_sent("the question is too long to send; ask a shorter one.");
    // Two kinds of failure: an error of the call itself leaves through TRY, while a result marked
    // as failed is told to the model below, with its output as the reason.
    const ToolOutput sent = TRY(context.subagent(message_to_parent(std::move(text))));
    if (sent.result.failed) return not_sent(sent.result.output);
    return answer(
        "zelk sent your question to your parent, not to the user. Its answer arrives as a message from your "
        "parent, which starts your next turn once this one ends. End this turn now with a short status, "
        "unless other work in your task does not need the answer.");
}

// The parent comes first: when asks_parent is set, context.ask is not used even if there is one.
Result<ToolOutput> run(const std::vector<UserQuestion>& questions, const ToolContext& context) {
    if (context.asks_parent) return ask_parent(questions, context);
    constexpr std::string_view kNobody =
        "(ask_user_question is only available in the interactive shell; ask the user freeform instead)";
    if (!context.ask) return answer(std::string(kNobody));
    auto answers = context.ask(questions);
    // A context may have an ask function and still find nobody there. That gets the same answer as
    // having none; other errors are passed on.
    if (!answers && answers.error() == "NobodyToAsk") return answer(std::string(kNobody));
    if (!answers) return std::unexpected(std::move(answers).error());
    // The loop below pairs answers with questions by index, so their counts must agree. An empty
    // list for one question ends here.
    if (answers->size() != questions.size())
        return answer("(the user closed the questions without an answer)");
    // Each answer stands beside its question, as in [{"question":"Which?","answer":"b"}], and the
    // writer escapes quotes inside them.
    std::string output;
    json::Writer writer(output, json::Writer::Style::store);
    writer.begin_array();
    for (size_t i = 0; i < questions.size(); ++i)
        writer.begin_object()
            .member("question", questions[i].question)
            .member("answer", (*answers)[i])
            .end_object();
    writer.end_array();
    return answer(std::move(output));
}

// Asks nothing yet. The context given here is unused; the one that counts is handed to the run
// when it starts.
Result<Prepared> prepare(const ToolCall& call, const ToolContext&) {
    Arguments arguments(kName, call.arguments_json);
    std::vector<UserQuestion> questions = read_questions(arguments);
    if (arguments.refusal()) return *arguments.refusal();
    // The questions move into the run, since the list read here ends with this function.
    return make_run(
        {.call_id = call.id,
         .tool = call.name,
         .arguments_json = call.arguments_json,
         .kind = call.name,
         .targets = {call.name},
         .read_only = true},
        [questions = std::move(questions)](const ToolContext& context) { return run(questions, context); });
}

}  // namespace

// The schema tells the model the limits, but read_questions checks them again, as arguments may
// come that do not keep to it. A label is required and a description is not, as in that check.
Tool ask_user_question_tool() {
    return {
        .definition =
            {.name = std::string(kName),
             .description =
                 "Ask the user 1-20 multiple-choice questions when a decision blocks you, such as a "
                 "preference the workspace cannot answer. The user can also type an answer, so do not add an "
                 "\"Other\" option.",
             .parameters =
                 R"({"type":"object","properties":{"questions":{"type":"array","minItems":1,"maxItems":20,)"
                 R"("items":{"type":"object","properties":{"question":{"type":"string",)"
                 R"("description":"Markdown, on one or more lines."},"options":{"type":"array","minItems":2,)"
                 R"("maxItems":6,"items":{"type":"object","properties":{"label":{"type":"string",)"
                 R"("description":"1-5 words of plain text."},"description":{"type":"string",)"
                 R"("description":"Markdown, on one or more lines."}},"required":["label"]}}},)"
                 R"("required":["question","options"]}}},"required":["questions"]})"},
        .verb_now = "Asking",
        .verb_done = "Asked",
        .prepare = prepare};
}

}  // namespace zelk::tools
