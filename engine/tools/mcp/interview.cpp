/*
 * Puts a question that comes from an MCP server, or from zelk about one, to the person and turns
 * what was said into a ServerAnswer. run() picks one of four conversations: a plain choice, the
 * end of a browser flow, a link to open, or a form. A form goes round in a loop: add_questions()
 * lays out its fields, read_answers() checks what came back, and the person submits or edits.
 * Answers are matched to fields by position alone, so add_questions() and value_of() must walk
 * fields and options in the same order. Errors from asking are passed on, while a closed question
 * counts as cancel.
 */
#include "engine/tools/mcp/interview.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "base/net/url.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/extensions/mcp/questions/form.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;
using extensions::ServerAnswer;
using extensions::ServerQuestion;
using FieldKind = FormField::Kind;

// The first counts rounds of a form, the second how often a failed browser start is put to the
// person.
constexpr int kMostTries = 8, kMostOpenings = 3;
constexpr size_t kMostQuestions = 1000, kMostQuestionBytes = 1 << 20;  // of a form: nobody answers more
// These are both shown and compared with the answers, so a label has to be the same in both
// places.
constexpr std::string_view kDefault = "Use default", kSkip = "Skip", kDecline = "Decline",
                           kInclude = "Include", kExclude = "Exclude", kKeep = "Keep current";

UserQuestion choice(std::string text, std::initializer_list<std::string_view> labels) {
    UserQuestion question{.question = std::move(text), .options = {}, .of_server = true};
    for (std::string_view label : labels) question.options.push_back({std::string(label), {}});
    return question;
}

// Two options that are called alike show their values.
std::string label_of(const FormField& field, const FormOption& option) {
    // The count includes the option itself, hence more than one. An option labelled "Skip" with
    // the value "s1" is shown as "Skip (s1)", so that it can't be taken for leaving the field out.
    // value_of() compares answers with this same text.
    const auto alike = std::ranges::count(field.options, option.label, &FormOption::label);
    const bool taken = alike > 1 || is_one_of(option.label, {kDefault, kSkip, kDecline});
    return printable(taken ? fmt::format("{} ({})", option.label, option.value) : option.label);
}

// Holds references to the question and the person, so it must not outlive the call that made it.
class Interview {
public:
    Interview(const ServerQuestion& question, const Person& person)
        : question_(question), person_(person), who_("MCP server " + printable(question.server)) {}

    // An empty server name marks zelk's own questions. For those the schema decides: without one
    // it is about finishing links. For a server's question the URL decides, and a schema beside it
    // is not looked at.
    Result<ServerAnswer> run() {
        if (question_.server.empty()) return question_.schema_json.empty() ? finish_links() : ask_plainly();
        return question_.url.empty() ? fill_in() : visit();
    }

private:
    // Nothing when the person closed the question.
    Result<std::string> ask(UserQuestion question) {
        const Texts answers = TRY(person_.ask({std::move(question)}));
        // Any other number of answers than one becomes an empty text, which matches no option and
        // so ends as cancel in the callers.
        return answers.size() == 1 ? answers.front() : std::string();
    }

    // Zelk's own question: its one field is what it asks.
    Result<ServerAnswer> ask_plainly() {
        const auto schema = TRY(json::Document::parse(question_.schema_json));
        std::string field;
        UserQuestion question = choice(question_.message, {});
        for (const auto [name, value] : schema["properties"].members()) {
            field = name;
            for (const json::Value option : value["enum"].items())
                question.options.push_back({std::string(option.text()), {}});
        }
        // Asks with a copy, as the options are needed again to find the chosen one.
        const std::string said = TRY(ask(question));
        // It may also be typed.
        const auto chosen = std::ranges::find_if(question.options, [&](const UserQuestion::Option& option) {
            return equal_ignoring_case(trim(said), option.label);
        });
        // The answer carries the option's own spelling, not what was typed: " yes " picks "Yes"
        // and gives "Yes". What matches no option gives no content.
        if (chosen == question.options.end()) return not_given(said);
        return ServerAnswer{
            .action = ServerAnswer::Action::accept,
            .content_json = "{" + json::quoted(field) + ":" + json::quoted(chosen->label) + "}"};
    }

    Result<ServerAnswer> finish_links() {
        const std::string said = TRY(ask(choice(
            fmt::format(
                "Complete the browser flow requested by MCP server {}. zelk will continue automatically if "
                "the server confirms every URL request. Otherwise choose I completed it / Retry, or Cancel.",
                printable(question_.message)),
            {"I completed it / Retry", "Cancel"})));
        return ServerAnswer{.action = said.starts_with("I completed") ? ServerAnswer::Action::accept
                                                                      : ServerAnswer::Action::cancel,
                            .content_json = {}};
    }

    // Nothing is opened before the person chose "Open URL", and a URL that can't be parsed ends
    // this before anything is asked.
    Result<ServerAnswer> visit() {
        const Url url = TRY(Url::parse(question_.url));
        std::string_view warning;
        // Looks at the start of each part of the host, in any case: both "XN--a.example" and
        // "shop.xn--a.example" get the warning.
        if (lower_ascii(url.host).starts_with("xn--") || lower_ascii(url.host).contains(".xn--"))
            warning = "\nWarning: This host uses Punycode and may disguise its destination.";
        else if (std::ranges::any_of(url.host, [](char c) { return static_cast<signed char>(c) < 0; }))
            warning = "\nWarning: This host contains non-ASCII characters and may be visually ambiguous.";
        const std::string said = TRY(ask(choice(
            fmt::format(
                "{} requests an external browser action. Target host: {}{}\nComplete URL: {}\nReason: "
                "{}\nOpen it? zelk will not fetch this URL or see browser contents.",
                who_, printable(url.host), warning, printable(question_.url), printable(question_.message)),
            {"Open URL", kDecline})));
        if (said != "Open URL") return not_given(said);
        const ServerAnswer yes{.action = ServerAnswer::Action::accept, .content_json = {}};
        // Each failure is put to the person, up to three times; if the fourth opening fails too,
        // it is cancelled without asking. Accepting means that the person agreed to visit, not
        // that the flow there is finished.
        for (int tries = 0; !person_.open(question_.url); ++tries) {
            if (tries == kMostOpenings) return not_given("");
            const std::string then =
                TRY(ask(choice(fmt::format("zelk could not open the browser for {}. The URL was not fetched. "
                                           "Continue manually, retry the browser, or cancel?",
                                           printable(url.host)),
                               {"Continue manually", "Retry browser", "Cancel"})));
            if (then == "Continue manually") return yes;
            if (then != "Retry browser") return not_given("");
        }
        return yes;
    }

    // Only the exact word "Decline" declines. Everything else, also the empty text of a closed
    // question, cancels.
    static ServerAnswer not_given(std::string_view said) {
        return {.action = said == kDecline ? ServerAnswer::Action::decline : ServerAnswer::Action::cancel,
                .content_json = {}};
    }

    // --- forms ---

    // What was said the last time comes first: enter keeps it.
    struct Current {
        std::string value;  // as JSON; empty: left out
        std::string shown;
        bool fits = true;  // else it is asked anew
    };
    // Null in the first round, when `current` is still empty, and for a field whose last answer
    // didn't fit. Both are then asked without "Keep current".
    static const Current* kept(const std::vector<Current>& current, size_t field) {
        return field < current.size() && current[field].fits ? &current[field] : nullptr;
    }

    void add_questions(const FormField& field, const Current* current, std::vector<UserQuestion>& questions,
                       bool alone) const {
        std::string text = fmt::format("{} requests {} ({})", who_, printable(field.label()),
                                       field.required ? "required" : "optional");
        if (!field.description.empty()) text += " — " + printable(field.description);
        const std::string reason =
            question_.message.empty() ? "" : "\nReason: " + printable(question_.message, Keep::lines);
        // A list becomes one question per option, and the likely answer comes first. With the
        // default ["a"] and the options a and b, a offers Include first and b Exclude first.
        if (field.kind == FieldKind::some_of) {
            const std::string& chosen = current ? current->value : field.default_json;
            const auto before = json::Document::parse(chosen);
            for (const FormOption& option : field.options) {
                const std::string asks = fmt::format("{}: include {} in {}?{}", who_, label_of(field, option),
                                                     printable(field.label()), reason);
                // Without an earlier answer or a default, Include comes first. An earlier answer
                // that left the list out has an empty value, which doesn't parse, so there Exclude
                // comes first for each option.
                const bool out = (current || before) && (!before || !holds(before->root(), option.value));
                questions.push_back(out ? choice(asks, {kExclude, kInclude})
                                        : choice(asks, {kInclude, kExclude}));
            }
            return;
        }
        text += reason;
        UserQuestion question =
            field.kind == FieldKind::boolean ? choice(text, {"True", "False"}) : choice(text, {});
        if (field.kind == FieldKind::one_of)
            for (const FormOption& option : field.options)
                question.options.push_back({label_of(field, option), printable(option.description)});
        if (current) question.options.insert(question.options.begin(), {std::string(kKeep), current->shown});
        if (!field.default_json.empty())
            question.options.push_back({std::string(kDefault), printable(field.default_json)});
        if (!field.required) question.options.push_back({std::string(kSkip), "Leave it out"});
        // A form with more to it offers Decline at its review; a single choice has no review, so
        // it must be offered here.
        if (alone) question.options.push_back({std::string(kDecline), "Give no answer"});
        questions.push_back(std::move(question));
    }

    static bool holds(json::Value list, std::string_view value) {
        for (json::Value item : list.items())
            if (item.text() == value) return true;
        return false;
    }

    // As JSON; empty: left out.
    static Result<std::string> value_of(const FormField& field, const Current* current,
                                        const std::string*& answer) {
        if (field.kind == FieldKind::some_of) {
            std::string chosen;
            json::Writer out(chosen);
            out.begin_array();
            bool any = false;
            for (const FormOption& option : field.options)
                if (*answer++ == kInclude) {
                    out.value(option.value);
                    any = true;
                }
            out.end_array();
            // With nothing included, an optional list is left out, but a required one becomes [],
            // and check_value() decides whether that will do.
            return any || field.required ? chosen : std::string();
        }
        const std::string& said = *answer++;
        // These words count only where they were offered. "Skip" leaves out an optional text, but
        // for a required one it is the text itself.
        if (current && said == kKeep) return current->value;
        if (said == kSkip && !field.required) return std::string();
        if (said == kDefault && !field.default_json.empty()) return field.default_json;
        // Text is quoted, so even an empty answer gives a value, "". Booleans and numbers are
        // passed on as typed but for spaces and, for booleans, case: "True" becomes true, while
        // "4x" goes through here and fails when read_answers() parses it.
        switch (field.kind) {
            case FieldKind::text: return json::quoted(said);
            case FieldKind::boolean: return lower_ascii(trim(said));
            case FieldKind::one_of:
                for (const FormOption& option : field.options)
                    if (said == label_of(field, option) || said == option.value)
                        return json::quoted(option.value);
                return fail("InvalidResponse");
            default: return std::string(trim(said));
        }
    }

    Result<ServerAnswer> fill_in() {
        const json::Document schema = TRY(json::Document::parse(question_.schema_json));
        const Form form = TRY(read_form(schema.root(), form_level(question_.version)));
        // Picking an option is all there is to such a form, so a fitting answer is sent without a
        // review.
        const bool alone = form.fields.size() == 1 && form.fields[0].kind == FieldKind::one_of;
        std::vector<Current> current;
        for (int tries = 0; tries < kMostTries; ++tries) {
            std::vector<UserQuestion> questions;
            size_t bytes = 0;
            for (size_t i = 0; i < form.fields.size(); ++i) {
                const size_t before = questions.size();
                add_questions(form.fields[i], kept(current, i), questions, alone);
                // The reason is repeated in every question of a list, so length counts besides
                // number: 100 options with a reason of 20,000 bytes come to over 2,000,000, more
                // than the 1,048,576 allowed.
                for (size_t at = before; at < questions.size(); ++at) bytes += questions[at].question.size();
                if (questions.size() > kMostQuestions || bytes > kMostQuestionBytes)
                    return fail("PresentationLimitExceeded");
            }
            // A form that yields no questions goes straight to the review.
            const Texts answers = questions.empty() ? Texts() : TRY(person_.ask(questions));
            if (answers.size() != questions.size()) return not_given("");
            // Only here is "Decline" an option. In a longer form it may be what somebody typed
            // into a text field.
            if (alone && answers[0] == kDecline) return not_given(kDecline);
            std::string content, review;
            const Result<void> fits = read_answers(form, answers, current, content, review);
            // Stays so only for a single choice that fits; in the other cases the person is asked.
            std::string said = "Submit";
            if (!fits)
                said = TRY(ask(choice("A response for " + who_ +
                                          " did not satisfy the requested form constraints. "
                                          "Edit the form or cancel?",
                                      {"Edit", "Cancel"})));
            else if (!alone)
                said = TRY(
                    ask(choice(fmt::format("Review the completed form requested by {}.\nReason: {}\nCurrent "
                                           "values:\n{}Choose Submit, Edit, Decline, or Cancel.",
                                           who_, printable(question_.message, Keep::lines), review),
                               {"Submit", "Edit", kDecline, "Cancel"})));
            if (said == "Submit")
                return ServerAnswer{.action = ServerAnswer::Action::accept,
                                    .content_json = std::move(content)};
            if (said != "Edit") return not_given(said);
        }
        // Each Edit uses up a round. After the eighth this is an error, not a cancel.
        return fail("RetryLimitExceeded");
    }

    // As people know it: an option's label.
    static std::string shown_value(const FormField& field, const std::string& value) {
        if (value.empty()) return "(skipped)";
        // value_of() writes a chosen option as its quoted value, so comparing with the quoted form
        // finds the label again. What matches no option is shown as JSON.
        if (field.kind == FieldKind::one_of)
            for (const FormOption& option : field.options)
                if (json::quoted(option.value) == value) return label_of(field, option);
        return printable(value);
    }

    // `current`: what was said before, then what is said now, as far as it can be read.
    static Result<void> read_answers(const Form& form, const Texts& answers, std::vector<Current>& current,
                                     std::string& content, std::string& review) {
        // `current` is built anew while the old one is still read. Its size is the index of the
        // field at hand, so each field must add exactly one entry, whether it fits or not.
        const std::vector<Current> before = std::exchange(current, {});
        Result<void> fits;
        json::Writer out(content);
        out.begin_object();
        const std::string* answer = answers.data();
        for (const FormField& field : form.fields) {
            const size_t at = current.size();
            const auto value = value_of(field, kept(before, at), answer);
            current.push_back(
                {value.value_or(std::string()), shown_value(field, value.value_or(std::string()))});
            review += fmt::format("- {}: {}\n", printable(field.label()), current.back().shown);
            // Left out, so it is neither checked nor written, and it still fits. An optional
            // number that was answered with nothing ends here too.
            if (value && value->empty() && !field.required) continue;
            auto parsed = value ? json::Document::parse(*value) : fail("InvalidResponse");
            current.back().fits = parsed && check_value(field, parsed->root());
            // Goes on after a failure, so that the other fields keep their values for the next
            // round. For a required number and an optional text, the answers " 3 " and "Skip" give
            // an object with just the number 3, and the review shows the text as "(skipped)".
            if (!current.back().fits)
                fits = fail("InvalidResponse");
            else
                out.key(field.name).raw(*value);
        }
        out.end_object();
        return fits;
    }

    const ServerQuestion& question_;
    const Person& person_;
    const std::string who_;
};

}  // namespace

Result<ServerAnswer> interview(const ServerQuestion& question, const Person& person) {
    return Interview(question, person).run();
}

}  // namespace zelk::tools
