/*
 * Decides whether a server's question may be put to the person, and whether the person's answer
 * may go back. A question becomes a QuestionText that holds either a checked schema or a checked
 * link with its host, and a non-empty link is what later marks it as a link question. The schema
 * is kept as JSON text, so check_answer reads the form again, and it must be given the same level
 * that the question was read with. Errors travel as names, which words_for_declined turns into a
 * clause for people.
 */
#include "engine/extensions/mcp/questions/question.h"

#include <algorithm>

#include "base/json/values.h"
#include "base/net/url.h"
#include "base/text/cut.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostParamsBytes = 131'072, kMostAnswerBytes = 131'072, kMostLinkBytes = 65'536,
                 kMostLinkIdBytes = 256, kMostHostBytes = 254;

Result<std::string> safe_host(std::string_view link) {
    if (link.empty() || link.size() > kMostLinkBytes || has_malformed_authority(link))
        return fail("InvalidUrl");
    auto url = Url::parse(link);
    if (!url || !url->user_info.empty() || url->host.size() > kMostHostBytes) return fail("InvalidUrl");
    const bool local = is_one_of(url->host, {"localhost", "127.0.0.1", "::1"});
    if (!link.starts_with("https:") && !(local && !url->secure())) return fail("InsecureUrl");
    return url->host;
}

}  // namespace

Result<QuestionText> read_question(json::Value params, FormLevel level) {
    if (!params.is(json::Kind::object)) return fail("InvalidRequest");
    if (params.raw().size() > kMostParamsBytes) return fail("LimitExceeded");
    const json::Value mode = params["mode"], message = params["message"];
    // The first level knows no mode, so having one is refused there. At the client level it must
    // be given, and at the others a missing mode means a form.
    if (mode ? level == FormLevel::first || !is_one_of(mode.text(), {"form", "url"})
             : level == FormLevel::client)
        return fail("UnsupportedMode");
    const size_t most_message = level == FormLevel::client ? 8192 : 65'536;
    if (!message.string() || message.text().size() > most_message) return fail("InvalidRequest");
    QuestionText question{.message = std::string(message.text())};

    const json::Value schema = params["requestedSchema"];
    if (mode.text() != "url") {
        if (!schema) return fail("InvalidRequest");
        // Read for its errors alone; the form itself is thrown away, and what is kept is the
        // compact text.
        TRY(read_form(schema, level));
        question.schema = json::compact(schema);
        return question;
    }
    if (schema || !params["url"].string()) return fail("InvalidRequest");
    question.link = params["url"].text();
    question.host = TRY(safe_host(question.link));
    const json::Value id = params["elicitationId"];
    // The second and client levels need an id of at most 256 bytes. Elsewhere its mere presence is
    // an error, and link_id stays empty.
    const bool has_id = level == FormLevel::second || level == FormLevel::client;
    if (has_id ? !id.string() || id.text().size() > kMostLinkIdBytes : static_cast<bool>(id))
        return fail("InvalidRequest");
    question.link_id = id.text();
    return question;
}

Result<QuestionText> read_question(const std::string& params, FormLevel level) {
    // With a key given twice, two readers could each see another value, so such a text is refused
    // and not settled by picking one.
    auto document = json::Document::parse(params, {.refuse_duplicates = true});
    if (!document) return fail("InvalidRequest");
    return read_question(document->root(), level);
}

Result<void> check_answer(const QuestionText& question, FormLevel level, const std::string& answer) {
    if (answer.size() > kMostAnswerBytes) return fail("LimitExceeded");
    auto document = json::Document::parse(answer, {.refuse_duplicates = true});
    if (!document || !(*document)["action"]) return fail("InvalidResponse");
    const std::string_view action = (*document)["action"].text();
    if (!is_one_of(action, {"accept", "decline", "cancel"})) return fail("UnsupportedAction");
    // A refusal passes whatever content comes with it, since the form is no longer of interest.
    if (action != "accept") return {};
    const json::Value content = (*document)["content"];
    // Visiting a page yields no data, so an accepted link must come without content, while an
    // accepted form must have it.
    if (!question.link.empty()) return content ? fail("InvalidResponse") : Result<void>();
    if (!content) return fail("InvalidResponse");
    json::Document schema = TRY(json::Document::parse(question.schema));
    const Form form = TRY(read_form(schema.root(), level));
    return check_content(form, content);
}

std::string_view words_for_declined(std::string_view error) {
    struct Row {
        std::initializer_list<std::string_view> errors;
        std::string_view words;
    };
    // Static, so that the arrays behind the initializer lists live as long as the rows. The first
    // row that holds the name wins, and a name found in none gets the general words at the end.
    static const Row kRows[] = {
        {{"Cancelled", "TerminalHungUp"}, ""},
        {{"OutOfMemory"}, "zelk ran out of memory"},
        {{"Timeout", "McpInputTimedOut", "McpOperationTimedOut"}, "no answer came in time"},
        {{"LimitExceeded", "MetadataLimitExceeded", "PresentationLimitExceeded"},
         "the form is larger than zelk can show"},
        {{"UnsupportedSchema", "InvalidRequest", "InvalidSchema", "InvalidInputRequired"},
         "zelk can't show the form: it is invalid, has a field type zelk doesn't support, or asks for a "
         "secret"},
        {{"InvalidResponse", "InvalidInputResponses", "InvalidAnswer"}, "the answers did not fit the form"},
        {{"SecretField"}, "the form asks for a secret, which zelk never takes in a form"},
        {{"InvalidUrl", "InsecureUrl"}, "the link in it is not a safe web address"},
        {{"UnsupportedMode", "UnsupportedAction", "UnsupportedInputRequest", "McpInputRequired"},
         "it asks for input that zelk can't take here"},
        {{"BrowserOpenFailed"}, "zelk couldn't open the browser"},
        {{"QuestionFailed"}, "zelk couldn't show the question"},
        {{"RetryLimitExceeded"}, "the answers did not fit the form after several tries"},
    };
    for (const Row& row : kRows)
        if (std::ranges::find(row.errors, error) != row.errors.end()) return row.words;
    return "something went wrong";
}

}  // namespace zelk::extensions::mcp
