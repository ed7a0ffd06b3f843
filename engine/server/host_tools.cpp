/*
 * Lets a client bring its own tools. read_host_tools checks what it declares, and as_tools makes
 * engine tools of those that the client runs itself. Preparing a call describes it as a policy
 * action, worked out from the declared effects if there are some, and the run then passes the same
 * call to the context's host_tool. run_at_client sends a call to the client and reads the answer;
 * through the shared Access it also records which files changed and which may be read.
 */
#include "engine/server/host_tools.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>

#include "base/crypto/hash.h"
#include "base/files/image_type.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/policy/target.h"
#include "engine/server/errors.h"
#include "engine/tools/answer.h"
#include "engine/tools/argument_types.h"

namespace zelk::server {
namespace {

// The text limit holds for a description and for a schema, each by itself. The rich limit,
// 8,388,608 bytes, holds for a whole result with images.
constexpr size_t kMostNameBytes = 64, kMostTextBytes = 65536, kMostRichBytes = 8 << 20;
constexpr size_t kMostResultImages = 8;

bool is_tool_name(std::string_view name) { return is_plain_name(name, kMostNameBytes); }

// Absent, or of that kind.
bool may_be(json::Value value, json::Kind kind) { return !value || value.is(kind); }

Result<HostTool> read_host_tool(json::Value tool) {
    HostTool host;
    auto name = tool["name"].string();
    if (!name) return fail("InvalidHostTool");
    if (!is_tool_name(*name)) return fail("InvalidHostToolName");
    host.definition.name = *name;
    host.by_provider = tool["providerExecuted"].boolean().value_or(false);
    // Such a tool needs nothing but its name, so its description, schema and effects are not even
    // looked at.
    if (host.by_provider) {
        if (*name != "web_search") return fail("UnsupportedProviderTool");
        return host;
    }
    json::Value description = tool["description"], schema = tool["inputSchema"];
    if (!description.is(json::Kind::string) || !schema.is(json::Kind::object) ||
        !may_be(tool["idempotent"], json::Kind::boolean) || !may_be(tool["writes"], json::Kind::boolean))
        return fail("InvalidHostTool");
    host.definition.description = description.text();
    if (host.definition.description.size() > kMostTextBytes) return fail("HostToolDescriptionTooLarge");
    // Measured after compacting, so the whitespace of the client's own formatting doesn't count
    // against the limit.
    host.definition.parameters = json::compact(schema);
    if (host.definition.parameters.size() > kMostTextBytes) return fail("HostToolSchemaTooLarge");
    const bool idempotent = tool["idempotent"].boolean().value_or(false);
    auto writes = tool["writes"].boolean();
    // A given "writes" decides alone: false makes the tool read-only whatever "idempotent" says.
    // Without it "idempotent" decides, and with neither the tool counts as writing.
    host.read_only = writes ? !*writes : idempotent;
    if (tool["effects"]) host.effects = TRY(conversation::read_call_effects(tool["effects"]));
    return host;
}

// A path as the client takes it: from the task's folder on, which it is where none is named.
Result<std::string> place_of(const std::string& folder, std::string_view path) {
    if (trim(path).empty()) return folder;
    // The path may be missing because a call can name a file that it is about to create.
    return resolve_path(folder, trim(path), {.reach = Reach::by_name, .may_be_missing = true});
}

// Described as an edit of one file. The path is used for the action first and only then moved into
// the change.
Result<policy::Action> describe_write(const ToolCall& call, const std::string& workspace, std::string path) {
    using Relation = policy::ScopeEntry::Relation;
    policy::Action action = policy::describe_path(call, path, false);
    action.kind = "edit";
    policy::FileMutation change{.path = std::move(path), .workspace_root = workspace};
    change.content = sha256(call.arguments_json);  // a decision about this one is about no other
    // Each entry is given as a length into change.path: for "/w/a.txt", 8 for the file itself and
    // the shorter length of its folder. They are taken from change.path because path has been
    // moved from.
    change.entries = {{change.path.size(), Relation::target_entry, {}},
                      {parent_path(change.path).size(), Relation::existing_parent, {}}};
    action.detail = std::move(change);
    return action;
}

// People's short forms count, as the client takes them: ":3000", "localhost:3000", "/page.html",
// "example.org".
Result<policy::Action> describe_opening(const ToolCall& call, const std::string& workspace,
                                        std::string_view address) {
    constexpr std::string_view kFile = "file://";
    if (address.empty()) return policy::describe_plain(call, true);  // what is open already
    // Browsers leave them out, and would read another file than the one that was asked about.
    if (std::ranges::any_of(address, [](unsigned char c) { return c < ' ' || c == 0x7f || c == '\\'; }))
        return fail("InvalidToolArguments");
    if (address.starts_with('/') || address.starts_with(kFile)) {
        take_start(address, kFile);
        // The query and fragment are cut off before decoding, so an encoded question mark stays in
        // the name: "/w/a%3Fb.html?x=1" gives "/w/a?b.html".
        std::string path = TRY(percent_decode(address.substr(0, address.find_first_of("?#"))));
        path.erase(0, path.find('/'));
        return policy::describe_read(call, TRY(place_of(workspace, path)));
    }
    std::string whole(address);
    if (whole.starts_with(':')) whole.insert(0, "localhost");
    if (web_scheme(whole).empty()) whole.insert(0, "http://");
    const auto url = Url::parse(whole);
    // Pages served on this machine count as plain reading. Everything else, also what doesn't
    // parse, goes to describe_fetch, and its error is passed on.
    if (url && (is_loopback_host(url->host) || url->host == "0.0.0.0"))
        return policy::describe_plain(call, true);
    policy::Action action = TRY(policy::describe_fetch(call, whole));
    // Whatever the host tool is called, the action goes by this one name.
    action.tool = "web_fetch";
    return action;
}

// What the shell or a file tool would say of the same.
Result<policy::Action> describe_deed(const ToolCall& call, const std::string& workspace,
                                     const conversation::CallDeed& deed) {
    using Kind = CallEffect::Kind;
    // Resolved in two steps: the folder from the workspace, then the subject from that folder. In
    // "/w", the folder "sub" and the subject "a.txt" give "/w/sub/a.txt". A folder that can't be
    // resolved fails the call for every kind of deed.
    const std::string folder = TRY(place_of(workspace, deed.folder));
    switch (deed.kind) {
        case Kind::nothing: return policy::describe_plain(call, true);
        case Kind::command:
            return policy::describe_command(
                call, {.command = deed.subject, .cwd = folder, .env = policy::CommandAction::Env::unset});
        case Kind::read:
        case Kind::write: {
            std::string path = TRY(place_of(folder, deed.subject));
            return deed.kind == Kind::read ? policy::describe_read(call, std::move(path))
                                           : describe_write(call, workspace, std::move(path));
        }
        // Trimmed first, so a subject of nothing but spaces counts as empty, which means what is
        // open already.
        case Kind::open: return describe_opening(call, workspace, trim(deed.subject));
        case Kind::other: break;
    }
    // For a deed that fits no other kind, the action counts as writing and carries the permission
    // and the bound that the deed came with.
    policy::Action action = policy::describe_plain(call, false);
    if (!deed.permission.empty()) action.targets = {deed.permission};
    action.bound = deed.bound;
    return action;
}

Result<policy::Action> describe_call(const HostTool& host, const ToolCall& call,
                                     const std::string& workspace) {
    // Without declared effects all that is known is whether the tool only reads. A writing call is
    // bound to its full arguments, so a call with others has another bound.
    if (!host.effects) {
        policy::Action action = policy::describe_plain(call, host.read_only);
        if (!host.read_only) action.bound = call.arguments_json;
        return action;
    }
    // Of two members with one name the client might take the other one.
    auto arguments = json::Document::parse(call.arguments_json, {.refuse_duplicates = true});
    if (!arguments) return fail("InvalidToolArguments", arguments.error().text);
    std::optional<policy::Action> all;
    // The first deed becomes the action and the rest hang on it in more: reading a file and then
    // writing one gives a read action with a single edit in its list. One deed that can't be
    // described fails the whole call.
    for (const conversation::CallDeed& deed : conversation::deeds_of(*host.effects, arguments->root())) {
        policy::Action action = TRY(describe_deed(call, workspace, deed));
        if (all)
            all->more.push_back(std::move(action));
        else
            all = std::move(action);
    }
    return *std::move(all);
}

tools::Tool as_tool(const HostTool& host) {
    tools::Tool tool;
    tool.definition = host.definition;
    tool.verb_now = "Running";
    tool.verb_done = "Ran";
    tool.noun = host.definition.name;
    tool.group = tools::Tool::Group::host;
    // The tool is captured by value, so the prepared function doesn't depend on the list that it
    // was made from.
    tool.prepare = [host](const ToolCall& written,
                          const tools::ToolContext& context) -> Result<tools::Prepared> {
        // Typed once, and this copy serves both the description and the run, so what is decided
        // about is what gets sent.
        const ToolCall call = tools::with_typed_arguments(written, host.definition.parameters);
        auto action = describe_call(host, call, context.workspace_root);
        // Goes back as a text that names the call and the error, not as an error of its own.
        if (!action)
            return fmt::format("{}: the call can't be made with these arguments ({})", call.name,
                               action.error().name);
        action->host_tool = true;
        // One writing deed among several is enough to make the whole call a writing one. Worked
        // out here because the action is moved away on the next line.
        const bool reads = action->read_only && std::ranges::all_of(action->more, &policy::Action::read_only);
        return tools::make_run(*std::move(action), [call, reads](const tools::ToolContext& now) {
            auto output = now.host_tool(call);
            // Set only on a result that came back; an error passes through untouched.
            if (output) output->side_effects = !reads;
            return output;
        });
    };
    return tool;
}

ToolResult result_of(const ToolCall& call, std::string output, bool failed) {
    ToolResult result;
    result.call_id = call.id;
    result.tool_name = call.name;
    result.output = std::move(output);
    result.failed = failed;
    return result;
}

// A text with images beside it. Those that no model can take are left out, and the text says so.
ToolResult rich_result(const ToolCall& call, std::string_view content, uint64_t most_bytes, bool failed) {
    // Checked before parsing, so an oversized content is never parsed.
    if (content.size() > kMostRichBytes)
        return result_of(call, "Host image result exceeded its bounded frame limit", true);
    auto document = json::Document::parse(std::string(content));
    if (!document || !document->root().is(json::Kind::object))
        return result_of(call, "Host tool returned invalid image content", true);
    json::Value text = (*document)["text"], images = (*document)["images"];
    if (!text) return result_of(call, "Host image result requires text", true);
    if (!images) return result_of(call, "Host image result requires images", true);
    if (!text.is(json::Kind::string) || !images.is(json::Kind::array))
        return result_of(call, "Host tool returned invalid image content", true);
    // The caller's limit is for the text alone; the images fall under the rich limit above.
    if (text.text().size() > most_bytes)
        return result_of(call, "Host tool result exceeded the configured limit", true);

    ToolResult result = result_of(call, std::string(text.text()), failed);
    for (json::Value item : images.items()) {
        std::string_view data = item["data"].text();
        auto bytes = from_base64(data);
        // The bytes are decoded only to be checked: what they are has to agree with the type that
        // the client named. Once eight images are in, the others are skipped too.
        if (item["type"].text() != "image" || !bytes || bytes->empty() ||
            result.images.size() == kMostResultImages || image_type(*bytes) != item["mimeType"].text())
            continue;
        ToolImage image;
        image.media_type = item["mimeType"].text();
        // Keeps the base64 as it was sent, so nothing is encoded again.
        image.base64 = std::make_shared<const std::string>(data);
        result.images.push_back(std::move(image));
    }
    // Ten good images give eight in the result and this line in front of the text.
    if (result.images.size() < images.size())
        result.output = "[Unsupported tool images were omitted.]\n" + result.output;
    return result;
}

ToolResult read_answer(const ToolCall& call, const rpc::Frame& answer, uint64_t most_bytes) {
    // Has to come before the general check, which would turn an answer that was too large into a
    // mere "Host tool failed".
    if (answer.error["message"].text() == errors::frame_too_large.message)
        return result_of(call, "Host tool result exceeded the configured limit", true);
    if (answer.error) return result_of(call, "Host tool failed", true);
    if (!answer.result) return result_of(call, "Host tool returned no result", true);
    json::Value content = answer.result["content"];
    if (!content.is(json::Kind::string)) return result_of(call, "Host tool returned an invalid result", true);
    // A failure that the tool reports itself keeps its content, unlike the failures above, which
    // get a fixed sentence.
    const bool failed = answer.result["isError"].boolean().value_or(false);
    if (answer.result["contentType"].text() == "rich")
        return rich_result(call, content.text(), most_bytes, failed);
    if (content.text().size() > most_bytes)
        return result_of(call, "Host tool result exceeded the configured limit", true);
    return result_of(call, std::string(content.text()), failed);
}

}  // namespace

Result<std::vector<HostTool>> read_host_tools(json::Value declared) {
    std::vector<HostTool> tools;
    // Declaring nothing is fine and gives an empty list; anything present must be an array.
    if (!declared) return tools;
    if (!declared.is(json::Kind::array)) return fail("InvalidHostTool");
    // A first pass over the whole list, so a malformed entry at the end is reported before a bad
    // name at the start. It also leaves read_host_tool with a "providerExecuted" that is either a
    // boolean or absent.
    for (json::Value tool : declared.items())
        if (!tool.is(json::Kind::object) || !may_be(tool["providerExecuted"], json::Kind::boolean))
            return fail("InvalidHostTool");
    std::unordered_set<std::string> names;
    for (json::Value declaration : declared.items()) {
        HostTool tool = TRY(read_host_tool(declaration));
        // Tools run by the provider share the same set of names. One duplicate refuses the whole
        // list.
        if (!names.insert(tool.definition.name).second) return fail("DuplicateHostToolName");
        tools.push_back(std::move(tool));
    }
    return tools;
}

std::vector<tools::Tool> as_tools(const std::vector<HostTool>& host) {
    std::vector<tools::Tool> tools;
    // Those that the provider runs are left out, since there is no call for the client to make.
    for (const HostTool& tool : host)
        if (!tool.by_provider) tools.push_back(as_tool(tool));
    return tools;
}

static Texts changed_files(json::Value result) {
    Texts files;
    // Relative names are taken from the root, and those that don't resolve are dropped. A missing
    // file is still listed, because removing one is a change as well.
    for (json::Value named : result["changed"].items())
        if (auto path = resolve_path("/", named.text(), {.reach = Reach::by_name, .may_be_missing = true}))
            files.push_back(*std::move(path));
    return files;
}

Result<ToolResult> run_at_client(Client& client, std::string_view session_id, const ToolCall& call,
                                 std::string_view persons_words, uint64_t most_bytes,
                                 const std::shared_ptr<policy::Access>& access, const Cancel& cancel) {
    std::string params;
    // Taken before the call, so the client hears of the changes that were unseen at that moment
    // and not of its own.
    const auto before = access->now();
    json::Writer out(params);
    out.begin_object()
        .member("sessionId", session_id)
        .member("name", call.name)
        .member("toolCallId", call.id)
        .key("input")
        .raw(call.arguments_json)
        .key("_meta")
        .begin_object()
        .key("zelk")
        .begin_object()
        .member("persons_words", persons_words)
        .key("unseen")
        .begin_array();
    // JSON text can't carry a path that isn't UTF-8, so such a path is not sent.
    for (const policy::UnseenChange& one : before->unseen)
        if (policy::is_unknown(one) && is_utf8(one.path)) out.value(one.path);
    out.end_array().end_object().end_object().end_object();
    // Who stops the call stops its agents. What they had changed by then is there all the same.
    auto answer = client.ask("libzelk/tool_call", params, cancel, [access](const rpc::Frame& late) {
        for (std::string& path : changed_files(late.result)) access->note_changed(std::move(path));
    });
    if (answer) {
        // Reading is granted path by path, for those that resolve. This and the noting of changes
        // happen even if the tool reports a failure, as it may have done part of its work.
        for (json::Value named : answer->result["readable"].items())
            if (auto path = resolve_path("/", named.text()))
                access->grant({{.tool = "read", .value = *std::move(path)}});
        ToolResult result = read_answer(call, *answer, most_bytes);
        for (std::string& path : changed_files(answer->result)) {
            // Noted from a copy, since the path is moved on the next line. One that isn't UTF-8 is
            // noted all the same but not listed in the result.
            access->note_changed(path);
            if (is_utf8(path)) result.changed_files.push_back(std::move(path));
        }
        return result;
    }
    // Only cancelling leaves as an error. Other failures to reach the client become failed
    // results, so the call still gets an answer.
    if (answer.error() == "Cancelled") return std::unexpected(answer.error());
    if (answer.error() == "TooManyRequests") return result_of(call, "Host tool request limit reached", true);
    return result_of(call, "Host tool request failed", true);
}

}  // namespace zelk::server
