/*
 * Carries out what a model asks about tides. run_tides_tool reads the action and lower-cases it,
 * answer_action picks the function and demands an id where one is needed, and the answer goes back
 * as one JSON object with an ok member. Changes go through run_tides_operation, while list and run
 * call functions of their own. The window's state is touched only in closures pushed through
 * call.door, which get the App when they run.
 */
#include "background/tides/tides.h"

#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "background/tides/run.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

using background::TidesRequest;

// Applies only to a name derived from the prompt; a name that was given is passed on uncut.
constexpr size_t kNameCharacters = 50;

// What is passed in writes members only: the braces around them are written here, so that
// successes and refusals have the same outer shape.
std::string answer_of(auto&& write) {
    std::string text;
    json::Writer out(text);
    out.begin_object();
    write(out);
    out.end_object();
    return text;
}

// The reason is told twice over: the text carries ok false and the words for the model, and failed
// lets the program know without parsing.
ClientAnswer refused(std::string_view why) {
    return {.text = answer_of([&](json::Writer& out) { out.member("ok", false).member("error", why); }),
            .failed = true};
}

ClientAnswer refused(const Error& error) { return refused(error_notice(error)); }

// The first of these members that is a text.
std::string first_text(json::Value input, std::initializer_list<std::string_view> names) {
    // The order of the names is their order of preference. A text of blanks still ends the search:
    // with {"folder":" ","cwd":"/src"} the result is empty, and cwd isn't looked at.
    for (std::string_view name : names)
        if (auto text = input[name].string()) return std::string(trim(*text));
    // Callers can't tell a missing member from a blank one, and treat both as not given.
    return {};
}

// As models know the levels of permissions elsewhere.
std::string_view access_level(std::string_view word) {
    // Other words pass unchanged, so the caller still has to check the result. It may view the
    // argument's own characters, which therefore have to outlive it.
    return word == "workspace" ? "edit" : word == "readonly" ? "read" : word;
}

ClientAnswer list() {
    const auto tides = background::list_tides();
    if (!tides) return refused(tides.error());
    return {.text = answer_of([&](json::Writer& out) {
                out.member("ok", true).key("tides").begin_array();
                for (const background::Tide& tide : *tides) background::write_tide(out, tide);
                out.end_array();
            })};
}

ClientAnswer create(const ClientCall& call) {
    TidesRequest tide{.op = "create",
                      .name = first_text(call.input, {"name"}),
                      .prompt = first_text(call.input, {"prompt"}),
                      .folder = first_text(call.input, {"folder", "workspace", "cwd"}),
                      .model = first_text(call.input, {"model"}),
                      .schedule = first_text(call.input, {"schedule", "every"})};
    // The text is trimmed already, so a prompt of blanks alone is refused as well.
    if (tide.prompt.empty()) return refused("Missing required field: prompt");
    if (tide.name.empty()) tide.name = first_characters(tide.prompt, kNameCharacters);
    // A folder that was given is resolved against the folder of the call, after its home part was
    // expanded; where that expansion fails, the text is used as it came. Without one the tide gets
    // the home folder, not the folder of the call.
    tide.folder = tide.folder.empty()
                      ? home_folder()
                      : normal_path(call.folder, expand_home(tide.folder).value_or(tide.folder));
    if (tide.schedule.empty()) tide.schedule = "1d";
    // The lower-cased text is a temporary that lives to the end of this statement, so the view
    // from access_level still holds inside tide_access.
    tide.access = background::tide_access(access_level(lower_ascii(first_text(call.input, {"access"}))));
    auto made = background::run_tides_operation(tide, wall_ms());
    if (!made) return refused(made.error());
    // Only a tide that was made gets this far. Ensuring the server is handed on to backstage
    // instead of being done in the closure itself. The job holds references to the store and the
    // server, so both have to outlive it.
    call.door->push([](App& app) {
        app.backstage->run(
            [&store = app.backstage->store, &server = app.backstage->tides_server](const Cancel&) {
                server.ensure(store);
                return true;
            },
            [](App&, bool) {});
    });
    // This moves the text out of made, which must not be read again. Where it can't be parsed, the
    // answer still says ok and only lacks the id, since the operation has succeeded by now.
    const auto known = json::Document::parse(*std::move(made));
    return {.text = answer_of([&](json::Writer& out) {
                out.member("ok", true).member("name", tide.name).member("folder", tide.folder);
                out.member("access", tide.access).member("schedule", tide.schedule);
                if (known) out.member("id", (*known)["tide"]["id"].text());
            })};
}

// The call's stop is handed on, so that cancelling the call can reach the run in the child.
ClientAnswer run_now(const ClientCall& call, const std::string& id, const Cancel& stop) {
    if (auto run = background::run_tide_in_child(call.store, id, stop); !run) return refused(run.error());
    return {.text = answer_of([&](json::Writer& out) { out.member("ok", true).member("id", id); })};
}

// What changes one tide, and what the model reads of it.
ClientAnswer change(TidesRequest request, auto&& tell) {
    // tell is reached only after the operation succeeded, so that an answer never says deleted or
    // paused of a change that failed.
    if (auto done = background::run_tides_operation(request, wall_ms()); !done) return refused(done.error());
    return {.text = answer_of([&](json::Writer& out) {
                out.member("ok", true).member("id", request.id);
                tell(out);
            })};
}

ClientAnswer answer_action(const ClientCall& call, const std::string& action, const Cancel& stop) {
    if (action == "list") return list();
    if (action == "create") return create(call);
    // Comes before the look at the id, so that a misspelt action is named as such even when the id
    // is missing, too.
    if (!is_one_of(action, {"run", "pause", "resume", "delete", "remove", "set_access"}))
        return refused("Unknown tides action: " + action);
    const std::string id = first_text(call.input, {"id"});
    if (id.empty()) return refused("Missing required field: id");
    if (action == "run") return run_now(call, id, stop);
    if (action == "set_access") {
        const std::string wanted = lower_ascii(first_text(call.input, {"access", "mode"}));
        // level may view the characters of wanted, and the closure below holds level by reference;
        // both are locals that live until change has returned.
        const std::string_view level = access_level(wanted);
        // Checked after the mapping, so workspace passes as edit. An absent level is refused here,
        // while create leaves it to tide_access.
        if (!is_one_of(level, {"read", "edit", "full"}))
            return refused("Invalid or missing access mode (expected read, edit, or full)");
        return change({.op = "access", .id = id, .access = std::string(level)},
                      [&](json::Writer& out) { out.member("access", level); });
    }
    if (action == "pause" || action == "resume")
        return change({.op = action, .id = id},
                      [&](json::Writer& out) { out.member("paused", action == "pause"); });
    // delete and remove both arrive here, and the operation knows them by the one name remove.
    return change({.op = "remove", .id = id}, [](json::Writer& out) { out.member("deleted", true); });
}

ClientAnswer run_tides_tool(const ClientCall& call, const Cancel& stop) {
    const std::string action = lower_ascii(first_text(call.input, {"action"}));
    ClientAnswer answer = answer_action(call, action, stop);
    // Pushed after the action was carried out, so that whoever looks because of the new count
    // finds the new state. Refused and unknown actions raise it, too.
    if (action != "list") call.door->push([](App& app) { ++app.attention_changes; });  // their page shows it
    return answer;
}

}  // namespace

ClientTool tides_tool() {
    using Kind = CallEffect::Kind;
    // bound names the inputs that a person's yes is tied to: another prompt or level needs a new
    // one, while another name doesn't. It lists the alternative spellings that the code reads,
    // mode beside access and workspace and cwd beside folder, so a further spelling for one of
    // these belongs there as well.
    return {
        .definition =
            {.name = "tides",
             .description =
                 "Manage Zelk's native scheduled Tides automations. Actions: list, create (name, prompt, "
                 "optional schedule/cwd/access/model), run (id), pause (id), resume (id), delete (id), "
                 "set_access (id, access). A schedule is an interval such as 30m, 2h or 1d, or a time "
                 "such as \"daily 08:00\" or \"weekdays 09:00\". Access is what a run may do without "
                 "anybody there: read, edit (files) or full (commands, too).",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["list","create",)"
                 R"("run","pause","resume","delete","set_access"]},"id":{"type":"string"},"name":{"type":)"
                 R"("string"},"prompt":{"type":"string"},"schedule":{"type":"string"},"cwd":{"type":)"
                 R"("string"},"access":{"type":"string","enum":["read","edit","full"]},"model":{"type":)"
                 R"("string"}},"required":["action"]})"},
        .effects = {{.when = {"action=list"}, .kind = Kind::nothing},
                    // Its prompt counts as the person's own words once nobody is there.
                    {.kind = Kind::other,
                     .bound = {"access", "mode", "id", "prompt", "folder", "workspace", "cwd"}}},
        .preference = {},
        .run = run_tides_tool};
}

}  // namespace zelk::app
