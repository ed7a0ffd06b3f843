/*
 * Works out what a call of a client's tool does from the effects declared with that tool.
 * read_call_effects checks the declaration and write_call_effects gives it back in the same form.
 * For each call, deeds_of matches the effects against the arguments and against each step, and
 * deed_of fills in the call's own values. Whatever can't be matched or read clearly ends as
 * `other`, never as a more definite action.
 */
#include "engine/conversation/call_effect.h"

#include <algorithm>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"

namespace zelk::conversation {
namespace {

using Kind = CallEffect::Kind;

constexpr auto kKinds = enum_words<Kind>({{Kind::nothing, "nothing"},
                                          {Kind::command, "command"},
                                          {Kind::read, "read"},
                                          {Kind::write, "write"},
                                          {Kind::open, "open"},
                                          {Kind::other, "other"}});
constexpr size_t kMostEffects = 128;

// The conditions are alternatives: with "action=start" and "action=run", either value fits. Values
// are compared whole, and only strings count.
bool fits(const CallEffect& effect, json::Value call) {
    return effect.when.empty() || std::ranges::any_of(effect.when, [&](std::string_view condition) {
               // Only the first "=" divides, so "a=b=c" asks for the value "b=c". A condition with
               // neither "=" nor "!" never fits.
               const size_t equals = std::min(condition.find('='), condition.size());
               if (condition.starts_with('!')) return !call[condition.substr(1)].string();
               auto value = call[condition.substr(0, equals)].string();
               return value && equals < condition.size() && *value == condition.substr(equals + 1);
           });
}

CallDeed deed_of(const std::vector<CallEffect>& effects, json::Value call) {
    // The order of the declaration decides: an effect without conditions hides all those after it.
    auto found = std::ranges::find_if(effects, [&](auto& effect) { return fits(effect, call); });
    const CallEffect effect = found == effects.end() ? CallEffect{.kind = Kind::other} : *found;
    // An effect that names no member gets an empty value, without a search for a member called "".
    auto member = [&](const std::string& name) { return name.empty() ? json::Value() : call[name]; };
    json::Value subject = member(effect.subject), folder = member(effect.folder);
    CallDeed deed{.kind = effect.kind,
                  .subject = std::string(subject.text()),
                  .folder = std::string(folder.text()),
                  .permission = effect.permission};
    // One line for each name, with its value as JSON, so text keeps its quotes and line feeds stay
    // escaped. Bound to cwd and env, a call with only cwd "/a" gives cwd="/a" and then env= with
    // nothing after it, so adding env later changes the deed.
    for (const std::string& name : effect.bound)
        ((deed.bound += name) += "=") += (call[name] ? json::compact(call[name]) : "") + "\n";

    auto is_text = [](json::Value value) {
        return !value || value.is(json::Kind::null) || value.is(json::Kind::string);
    };
    const bool acts = effect.kind != Kind::nothing && effect.kind != Kind::other;
    // A missing or null member is clear enough, but a number or an object is not. A command must
    // also have more than blanks.
    const bool is_clear = is_text(subject) && is_text(folder) &&
                          (effect.kind != Kind::command || !trim(subject.text()).empty());
    // Binds the whole call, so a deed from different arguments doesn't compare equal. This also
    // clears the declared permission, which is why the next line has to come after it.
    if (acts && !is_clear) deed = {.kind = Kind::other, .bound = json::compact(call)};  // as it stands, then
    if (deed.kind == Kind::other && deed.permission.empty()) deed.permission = call["action"].text();
    return deed;
}

Texts read_texts(json::Value list) {
    Texts texts;
    for (json::Value text : list.items()) texts.emplace_back(text.text());
    return texts;
}

}  // namespace

std::vector<CallDeed> deeds_of(const std::vector<CallEffect>& effects, json::Value arguments) {
    // The call itself comes first, then its steps in order, so the list is never empty and two
    // steps give three deeds. A step is matched by its own members alone and takes nothing from
    // the call around it.
    std::vector<CallDeed> deeds{deed_of(effects, arguments)};
    for (json::Value step : arguments["actions"].items()) deeds.push_back(deed_of(effects, step));
    return deeds;
}

Result<std::vector<CallEffect>> read_call_effects(json::Value declared) {
    // A missing list is refused like any other value that is no array; an empty array is accepted
    // and makes each call `other`.
    if (!declared.is(json::Kind::array) || declared.size() > kMostEffects) return fail("InvalidHostTool");
    std::vector<CallEffect> effects;
    for (json::Value item : declared.items()) {
        auto kind = kKinds.find(item["kind"].text());
        auto has = [&](std::string_view member, json::Kind type) {
            return !item[member] || item[member].is(type);
        };
        auto has_texts = [&](std::string_view member) {
            // A missing list passes as empty, but an empty text within one fails the whole
            // declaration.
            return has(member, json::Kind::array) &&
                   std::ranges::all_of(read_texts(item[member]), [](auto& text) { return !text.empty(); });
        };
        // An effect that was half understood would allow too much.
        if (!kind || !has("subject", json::Kind::string) || !has("folder", json::Kind::string) ||
            !has("permission", json::Kind::string) || !has_texts("when") || !has_texts("bound"))
            return fail("InvalidHostTool");
        effects.push_back({.when = read_texts(item["when"]),
                           .kind = *kind,
                           .subject = std::string(item["subject"].text()),
                           .folder = std::string(item["folder"].text()),
                           .permission = std::string(item["permission"].text()),
                           .bound = read_texts(item["bound"])});
    }
    return effects;
}

void write_call_effects(json::Writer& out, const std::vector<CallEffect>& effects) {
    auto texts = [&](std::string_view name, const Texts& list) {
        if (list.empty()) return;
        out.key(name).begin_array();
        for (const std::string& text : list) out.value(text);
        out.end_array();
    };
    // Empty members are left out, which read_call_effects takes as the same; `kind` is always
    // written because reading requires it.
    auto text = [&](std::string_view name, const std::string& value) {
        if (!value.empty()) out.member(name, value);
    };
    out.begin_array();
    for (const CallEffect& effect : effects) {
        out.begin_object();
        texts("when", effect.when);
        out.member("kind", kKinds[effect.kind]);
        text("subject", effect.subject);
        text("folder", effect.folder);
        text("permission", effect.permission);
        texts("bound", effect.bound);
        out.end_object();
    }
    out.end_array();
}

}  // namespace zelk::conversation
