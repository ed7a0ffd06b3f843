/*
 * Mends the JSON arguments of terminal calls that are close to the expected form.
 * unwrap_terminal_request takes off an outer request object, while repair_terminal_write adds a
 * missing action, drops a lease that says null and turns a bare input into a write, keeping the
 * wrapper if there is one. Both return nothing when there is nothing to mend, so the caller goes
 * on with the text it has.
 */
#include "engine/tools/terminal_arguments.h"

#include "base/contains.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::tools {
namespace {

constexpr json::ParseOptions kArgumentDepth{.max_depth = 256};

// Takes the word as well as the JSON value: " NULL " counts as no lease.
bool is_no_lease(json::Value lease) {
    return lease.is(json::Kind::null) ||
           (lease.string() && equal_ignoring_case(trim(lease.text(), " \t\r\n\v\f"), "null"));
}

// {"keys":…}, where only {"kind":"keys","keys":…} is understood.
std::optional<json::Member> bare_input(json::Value request) {
    constexpr std::string_view kKinds[] = {"text", "keys", "controls", "paste"};
    const json::Value input = request["input"];
    // An existing write is left alone, as a second one would repeat the key. The size test also
    // makes sure that begin() has a member to give.
    if (request["write"] || !input.is(json::Kind::object) || input.size() != 1) return {};
    const json::Member only = *input.members().begin();
    return contains(kKinds, only.key) ? std::optional(only) : std::nullopt;
}

// {"action":"write","lease":"null","input":{"keys":"a"}} becomes
// {"action":"write","write":{"kind":"keys","keys":"a"}}.
std::optional<std::string> repaired_request(json::Value request, const InferAction& infer_action) {
    const json::Value named = request["action"];
    const std::string_view inferred = named ? std::string_view() : infer_action(request);
    const std::string_view action = named ? named.text() : inferred;
    const json::Value lease = request["lease"];
    const bool writes = action == "write", no_lease = writes && lease && is_no_lease(lease);
    // With a real lease, input stays as it was sent; only a missing or null lease lets it be
    // rewritten.
    const auto input = writes && (!lease || no_lease) ? bare_input(request) : std::nullopt;
    if (inferred.empty() && !no_lease && !input) return {};

    std::string out;
    json::Writer json(out);
    json.begin_object();
    if (!inferred.empty()) json.member("action", inferred);
    for (json::Member member : request.members()) {
        if ((no_lease && member.key == "lease") || (input && member.key == "input")) continue;
        json.key(member.key).raw(json::compact(member.value));
    }
    if (input)
        json.key("write")
            .begin_object()
            .member("kind", input->key)
            .key(input->key)
            .raw(json::compact(input->value))
            .end_object();
    json.end_object();
    return out;
}

}  // namespace

std::optional<std::string> unwrap_terminal_request(std::string_view arguments_json,
                                                   std::span<const std::string_view> actions) {
    const auto document = json::Document::parse(std::string(arguments_json), kArgumentDepth);
    // With anything beside request, unwrapping would lose it, so such arguments stay as they are.
    if (!document || document->root().size() != 1) return {};
    const json::Value request = (*document)["request"];
    if (!contains(actions, request["action"].text())) return {};
    return json::compact(request);
}

std::optional<std::string> repair_terminal_write(std::string_view arguments_json,
                                                 const InferAction& infer_action) {
    const auto document = json::Document::parse(std::string(arguments_json), kArgumentDepth);
    if (!document || !document->root().is(json::Kind::object)) return {};
    const json::Value wrapped = (*document)["request"], request = wrapped ? wrapped : document->root();
    if (!request.is(json::Kind::object)) return {};
    auto repaired = repaired_request(request, infer_action);
    // Without a wrapper, the repaired request is already the whole answer. Otherwise it goes back
    // in its old place below, and its neighbours are copied unchanged.
    if (!repaired || !wrapped) return repaired;
    std::string out;
    json::Writer json(out);
    json.begin_object();
    for (json::Member member : document->root().members())
        json.key(member.key).raw(member.key == "request" ? *repaired : json::compact(member.value));
    json.end_object();
    return out;
}

}  // namespace zelk::tools
