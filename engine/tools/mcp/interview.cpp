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

constexpr int kMostTries = 8;
constexpr std::string_view kDefault = "Use default", kSkip = "Skip", kDecline = "Decline",
                           kInclude = "Include";

std::string json_text(std::string_view text) {
    std::string out;
    json::Writer(out).value(text);
    return out;
}

UserQuestion choice(std::string text, std::initializer_list<std::string_view> labels) {
    UserQuestion question{.question = std::move(text), .options = {}};
    for (std::string_view label : labels) question.options.push_back({std::string(label), {}});
    return question;
}

// Two options that are called alike show their values.
std::string label_of(const FormField& field, const FormOption& option) {
    const auto alike = std::ranges::count(field.options, option.label, &FormOption::label);
    const bool taken = alike > 1 || is_one_of(option.label, {kDefault, kSkip, kDecline});
    return printable(taken ? fmt::format("{} ({})", option.label, option.value) : option.label);
}

class Interview {
public:
    Interview(const ServerQuestion& question, const Person& person)
        : question_(question), person_(person), who_("MCP server " + printable(question.server)) {}

    Result<ServerAnswer> run() {
        if (question_.server.empty()) return finish_links();
        return question_.url.empty() ? fill_in() : visit();
    }

private:
    // Nothing when the person closed the question.
    Result<std::string> ask(UserQuestion question) {
        const Texts answers = TRY(person_.ask({std::move(question)}));
        return answers.size() == 1 ? answers.front() : std::string();
    }

    Result<ServerAnswer> finish_links() {
        const std::string said = TRY(ask(choice(
            fmt::format(
                "Complete the browser flow requested by MCP server {}. zelk will continue automatically if "
                "the server confirms every URL request.",
                printable(question_.message)),
            {"I completed it / Retry", "Cancel"})));
        return ServerAnswer{.action = said.starts_with("I completed") ? ServerAnswer::Action::accept
                                                                      : ServerAnswer::Action::cancel,
                            .content_json = {}};
    }

    Result<ServerAnswer> visit() {
        const Url url = TRY(Url::parse(question_.url));
        std::string_view warning;
        if (lower_ascii(url.host).starts_with("xn--") || lower_ascii(url.host).contains(".xn--"))
            warning = "\nWarning: This host uses Punycode and may disguise its destination.";
        const std::string said = TRY(ask(choice(
            fmt::format(
                "{} requests an external browser action. Target host: {}{}\nComplete URL: {}\nReason: "
                "{}\nOpen it? zelk will not fetch this URL or see browser contents.",
                who_, printable(url.host), warning, printable(question_.url), printable(question_.message)),
            {"Open URL", kDecline})));
        if (said != "Open URL") return not_given(said);
        person_.open(question_.url);
        return ServerAnswer{.action = ServerAnswer::Action::accept, .content_json = {}};
    }

    static ServerAnswer not_given(std::string_view said) {
        return {.action = said == kDecline ? ServerAnswer::Action::decline : ServerAnswer::Action::cancel,
                .content_json = {}};
    }

    // --- forms ---

    void add_questions(const FormField& field, std::vector<UserQuestion>& questions, bool alone) const {
        std::string text = fmt::format("{} requests {} ({})", who_, printable(field.label()),
                                       field.required ? "required" : "optional");
        if (!field.description.empty()) text += " — " + printable(field.description);
        if (!question_.message.empty()) text += "\nReason: " + printable(question_.message, Keep::lines);
        if (field.kind == FieldKind::some_of) {
            for (const FormOption& option : field.options)
                questions.push_back(choice(fmt::format("{}: include {}?", text, label_of(field, option)),
                                           {kInclude, "Exclude"}));
            return;
        }
        UserQuestion question =
            field.kind == FieldKind::boolean ? choice(text, {"True", "False"}) : choice(text, {});
        if (field.kind == FieldKind::one_of)
            for (const FormOption& option : field.options)
                question.options.push_back({label_of(field, option), printable(option.description)});
        if (!field.default_json.empty())
            question.options.push_back({std::string(kDefault), printable(field.default_json)});
        if (!field.required) question.options.push_back({std::string(kSkip), "Leave it out"});
        if (alone) question.options.push_back({std::string(kDecline), "Give no answer"});
        questions.push_back(std::move(question));
    }

    // As JSON; empty: left out.
    static Result<std::string> value_of(const FormField& field, const std::string*& answer) {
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
            return any || field.required ? chosen : std::string();
        }
        const std::string& said = *answer++;
        if (said == kSkip && !field.required) return std::string();
        if (said == kDefault && !field.default_json.empty()) return field.default_json;
        switch (field.kind) {
            case FieldKind::text: return json_text(said);
            case FieldKind::boolean: return lower_ascii(trim(said));
            case FieldKind::one_of:
                for (const FormOption& option : field.options)
                    if (said == label_of(field, option) || said == option.value)
                        return json_text(option.value);
                return fail("InvalidResponse");
            default: return std::string(trim(said));
        }
    }

    Result<ServerAnswer> fill_in() {
        const json::Document schema = TRY(json::Document::parse(question_.schema_json));
        const Form form = TRY(read_form(schema.root(), form_level(question_.version)));
        const bool alone = form.fields.size() == 1 && form.fields[0].kind == FieldKind::one_of;
        std::vector<UserQuestion> questions;
        for (const FormField& field : form.fields) add_questions(field, questions, alone);
        for (int tries = 0; tries < kMostTries; ++tries) {
            const Texts answers = questions.empty() ? Texts() : TRY(person_.ask(questions));
            if (answers.size() != questions.size()) return not_given("");
            if (alone && answers[0] == kDecline) return not_given(kDecline);
            std::string content, review;
            const Result<void> fits = read_answers(form, answers, content, review);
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
        return fail("RetryLimitExceeded");
    }

    static Result<void> read_answers(const Form& form, const Texts& answers, std::string& content,
                                     std::string& review) {
        json::Writer out(content);
        out.begin_object();
        const std::string* answer = answers.data();
        for (const FormField& field : form.fields) {
            const std::string value = TRY(value_of(field, answer));
            review += fmt::format("- {}: {}\n", printable(field.label()),
                                  value.empty() ? "(skipped)" : printable(value));
            if (value.empty()) continue;
            auto parsed = json::Document::parse(value);
            if (!parsed) return fail("InvalidResponse");
            TRY(check_value(field, parsed->root()));
            out.key(field.name).raw(value);
        }
        out.end_object();
        return {};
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
