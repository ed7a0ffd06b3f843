#include "base/json/json.h"
#include "base/text/cut.h"
#include "engine/policy/review/instructions.h"
#include "engine/policy/review/quote.h"
#include "engine/policy/review/reviewer.h"
#include "engine/policy/target.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::policy;

static size_t count(std::string_view text, std::string_view part) {
    size_t found = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
    return found;
}

// A reviewer's answer in the first line, and what tools gave the agent behind it. Nothing of that ends its
// place in the question, and the call runs only where the answer says so about that very call.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    const std::string answer = text.substr(0, text.find('\n'));
    const std::string output = text.substr(std::min(answer.size() + 1, size));

    AssistantMessage asked;
    asked.tool_calls.push_back({.id = "t", .name = "web_fetch", .arguments_json = output});
    const ModelMessage conversation[] = {
        asked, ToolResult{.call_id = "t", .tool_name = "web_fetch", .output = output}};
    const Hearing hearing{
        .reviewer = [&](const providers::ModelRequest& request, const Cancel&) -> providers::ModelResult {
            const std::string& question = std::get<UserMessage>(request.messages[0]).content.text;
            for (const char* tag : {"<untrusted_evidence>", "</untrusted_evidence>", "<action_under_review "})
                require(count(question, tag) == 1);
            providers::ModelReply reply{.stop_reason = providers::ModelReply::Stop::tool_calls};
            reply.message.tool_calls.push_back(
                {.id = "r", .name = std::string(kDecide), .arguments_json = answer});
            return reply;
        },
        .persons_words = "publish the site",
        .conversation = conversation};
    const Action action =
        describe_command({.id = "c1", .name = "shell"}, {.command = "make " + output, .cwd = "/p"});
    const auto verdict = review(action, hearing, Cancel::never());
    require(verdict.has_value());
    if (verdict->decision == Verdict::Decision::run) {
        const auto said = json::Document::parse(answer);
        require(said && (*said)["decision"].text() == "clear" && (*said)["call_id"].text() == "c1");
    }

    const std::string texts[] = {output, "some words of a page that is long enough to be quoted by anybody"};
    const Quote::Match match = Quote(answer).find_in(texts);
    require(!match.found || Quote::stands_in(texts, match));
    return 0;
}
