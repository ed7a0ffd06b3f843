/*
 * Writes what a session lets its user choose, and what is chosen now, as JSON text. The helpers
 * share one Writer and rely on strict nesting: begin_select leaves an array open, the choices go
 * into it, and end_select closes both the array and the selection. The model list is the involved
 * part, since the session's own provider is merged from several sources and takes its usual place
 * among the others. Nothing is kept between calls: route, settings and access are read anew, so a
 * later call shows later choices.
 */
#include "engine/server/options.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "engine/agent/turn/effort.h"
#include "engine/config/words.h"

namespace zelk::server {
namespace {

using json::Writer;

// A permission mode as clients see it. The id they get comes from config::permission_mode_word,
// while `word` goes out only in the `_meta` data of config_options.
struct Mode {
    PermissionMode mode;
    std::string_view name, description, word;  // word: in the option's own data
};
constexpr Mode kModes[] = {
    {PermissionMode::auto_, "Auto", "Check actions with an automatic safety review instead of asking",
     "auto"},
    {PermissionMode::ask, "Ask", "Request permission before making any changes", "ask"},
    {PermissionMode::full_access, "Full access", "Run every action without zelk permission checks", "yolo"}};

// The order here is the order shown, for providers and for groups of models alike. Connections
// have no entry, because they go by their own id; a kind other than connection needs one, since
// provider_name uses what it finds without testing for the end.
constexpr std::pair<ProviderKind, std::string_view> kProviders[] = {
    {ProviderKind::gateway, "Brantel Sorvane"},
    {ProviderKind::google, "Google"},
    {ProviderKind::codex, "Codex subscription"},
    {ProviderKind::grok, "Grok subscription"}};

// For a connection the view may point into `provider`, so the argument has to outlive the result.
std::string_view provider_name(const ProviderRef& provider) {
    if (provider.kind == ProviderKind::connection) return provider.connection;
    return std::ranges::find(kProviders, provider.kind, &std::pair<ProviderKind, std::string_view>::first)
        ->second;
}

void add_choice(Writer& out, std::string_view value, std::string_view name) {
    out.begin_object().member("value", value).member("name", name).end_object();
}

// Opens a selection, with its choices to come.
void begin_select(Writer& out, std::string_view id, std::string_view name, std::string_view description,
                  std::string_view category, std::string_view current) {
    // Object and array both stay open on return, so each call needs its end_select before anything
    // else is written. An empty description leaves the member out instead of sending an empty
    // string.
    out.begin_object().member("id", id).member("name", name);
    if (!description.empty()) out.member("description", description);
    out.member("category", category).member("type", "select").member("currentValue", current);
    out.key("options").begin_array();
}
void end_select(Writer& out) { out.end_array().end_object(); }

// Only the label changes: the value that goes with it stays "auto".
std::string_view shown_effort(const Effort& effort) {
    return effort == "auto" ? std::string_view("default") : effort;
}

void add_model(Writer& out, const std::string& provider, const std::string& model,
               const std::vector<Effort>& efforts) {
    // The value joins provider and model with a slash, and a model's name may hold slashes itself:
    // provider "p" and model "openai/x" give "p/openai/x". Without efforts there is no `_meta` at
    // all.
    out.begin_object().member("value", provider + "/" + model).member("name", model);
    if (!efforts.empty()) {
        out.key("_meta").begin_object().key("zelk").begin_object().key("efforts").begin_array();
        for (const Effort& effort : efforts) add_choice(out, effort, shown_effort(effort));
        out.end_array().end_object().end_object();
    }
    out.end_object();
}

// Declared models carry levels where listed ones carry names; this brings both to the form
// add_model takes.
std::vector<Effort> names(const std::vector<config::EffortLevel>& levels) {
    std::vector<Effort> efforts;
    for (const config::EffortLevel& level : levels) efforts.push_back(level.name);
    return efforts;
}

// The models of the session's own provider: declared ones, then those it lists, then the one in use.
void add_own_group(Writer& out, const ActiveSession& session) {
    const ModelChoice choice = session.agent()->route.model;
    const std::string provider = config::provider_word(choice.provider);
    out.begin_object().member("group", provider).member("name", provider_name(choice.provider));
    out.key("options").begin_array();
    // These are views of the names, so what they point to, `now` and `choice` included, has to
    // live until the group is finished.
    std::vector<std::string_view> listed;
    auto add = [&](const std::string& model, const std::vector<Effort>& efforts) {
        // The first mention of a model wins, with its efforts. Declared a and b, listed b and c,
        // and c in use give a, b, c, where b keeps the declared efforts.
        if (model.empty() || std::ranges::find(listed, model) != listed.end()) return;
        listed.push_back(model);
        add_model(out, provider, model, efforts);
    };
    const auto now = session.agent()->settings->now();
    if (const auto* connection = config::find_connection(now->settings.connections, provider))
        for (const config::ModelMetadata& model : connection->models) add(model.model, names(model.efforts));
    for (const providers::ModelInfo& model : session.models) add(model.id, model.efforts);
    // This comes last so that the selection's current value has a matching choice even if no
    // source names the model. If one did, the test for duplicates drops it here.
    add(choice.model, session.model_info(choice.model).efforts);
    out.end_array().end_object();
}

// Only bearer connections can lack a key. A variable that holds nothing but blanks counts as
// missing, because its value is trimmed first.
bool lacks_key(const config::Connection& connection) {
    return connection.auth == config::Connection::Auth::bearer &&
           trim(environment_variable(connection.token_variable.c_str())).empty();
}

void add_models(Writer& out, const ActiveSession& session) {
    const ModelChoice choice = session.agent()->route.model;
    const std::string own = config::provider_word(choice.provider);
    begin_select(out, "model", "Model", {}, "model", own + "/" + choice.model);
    const auto now = session.agent()->settings->now();
    const auto& connections = now->settings.connections;
    // Neither loop below would come upon such a connection: the first knows the fixed kinds, the
    // second what the settings declare now. Its group is therefore written ahead of them, or the
    // model in use would not be among the choices.
    if (choice.provider.kind == ProviderKind::connection && !config::find_connection(connections, own))
        add_own_group(out, session);  // it is declared no more
    for (auto& [kind, name] : kProviders) {
        if (kind == choice.provider.kind) add_own_group(out, session);
        const auto other = session.others.by_provider.find(kind);
        // The own provider has just been written in full. Another one gets a group only if the
        // session knows at least one model of it, so no empty groups are sent.
        if (kind == choice.provider.kind || other == session.others.by_provider.end() ||
            other->second.models.empty())
            continue;
        const std::string word = config::provider_word({.kind = kind});
        out.begin_object().member("group", word).member("name", name).key("options").begin_array();
        // For other providers only names are known here, hence the empty list of efforts.
        for (const std::string& model : other->second.models) add_model(out, word, model, {});
        out.end_array().end_object();
    }
    for (const config::Connection& connection : connections) {
        // The own connection is shown whatever it declares and whether or not its key is set. The
        // tests for models and key in the next line are for the other connections.
        if (connection.id == own) add_own_group(out, session);
        if (connection.id == own || connection.models.empty() || lacks_key(connection)) continue;
        out.begin_object().member("group", connection.id).member("name", connection.id);
        out.key("options").begin_array();
        for (const config::ModelMetadata& model : connection.models)
            add_model(out, connection.id, model.model, names(model.efforts));
        out.end_array().end_object();
    }
    end_select(out);
}

void add_switch(Writer& out, std::string_view id, std::string_view name, std::string_view description,
                bool on) {
    // A switch is a selection of two strings, not a JSON boolean; the current value has to be
    // spelled like one of the choices below.
    begin_select(out, id, name, description, "model_config", on ? "true" : "false");
    add_choice(out, "false", "off");
    add_choice(out, "true", "on");
    end_select(out);
}

}  // namespace

// All three conditions must hold, and a model that says nothing about ultrafast counts as one
// without it. The prefix is matched exactly, slash included.
bool offers_ultrafast(const ModelChoice& choice, const providers::ModelInfo& model) {
    return choice.provider.kind == ProviderKind::gateway && choice.model.starts_with("openai/") &&
           model.ultrafast.value_or(false);
}

std::string modes(PermissionMode current) {
    std::string text;
    Writer out(text);
    // The ids are made by the same function as the mode values in config_options, so both forms
    // name a mode alike.
    out.begin_object().member("currentModeId", config::permission_mode_word(current));
    out.key("availableModes").begin_array();
    for (const Mode& mode : kModes)
        out.begin_object()
            .member("id", config::permission_mode_word(mode.mode))
            .member("name", mode.name)
            .member("description", mode.description)
            .end_object();
    out.end_array().end_object();
    return text;
}

std::string config_options(const ActiveSession& session) {
    const ModelChoice choice = session.agent()->route.model;
    std::string text;
    Writer out(text);
    out.begin_array();
    begin_select(out, "provider", "Provider", {}, "model_config", config::provider_word(choice.provider));
    for (auto& [kind, name] : kProviders) add_choice(out, config::provider_word({.kind = kind}), name);
    const auto now = session.agent()->settings->now();
    // A connection has no separate display name, so its id serves as both value and label.
    for (const config::Connection& connection : now->settings.connections)
        add_choice(out, connection.id, connection.id);
    end_select(out);
    add_models(out, session);

    begin_select(out, "mode", "Session Mode", "Controls how the agent requests permission", "mode",
                 config::permission_mode_word(session.agent()->access->now()->mode));
    for (const Mode& mode : kModes) {
        out.begin_object()
            .member("value", config::permission_mode_word(mode.mode))
            .member("name", mode.name)
            .member("description", mode.description);
        out.key("_meta").begin_object().key("zelk").begin_object().member("permissionMode", mode.word);
        // Three objects end here: `zelk`, `_meta` and the choice itself.
        out.end_object().end_object().end_object();
    }
    end_select(out);

    const providers::ModelInfo model = session.model_info(choice.model);
    // A model without efforts gets no effort selection, not an empty one.
    if (!model.efforts.empty()) {
        // What was wanted of another model may be more than this one has: requests go out with the closest.
        begin_select(out, "effort", "Reasoning Effort",
                     "Controls how much the model thinks before responding", "thought_level",
                     agent::closest_effort(model.efforts, choice.effort).value_or("auto"));
        // "auto" can be chosen whether the model lists it or not, and the loop skips it to avoid a
        // second entry: low, auto, high become auto, low, high.
        add_choice(out, "auto", "default");
        for (const Effort& effort : model.efforts)
            if (effort != "auto") add_choice(out, effort, effort);
        end_select(out);
    }
    // An unset flag counts as no, and the switch is then left out, even if the session's choice
    // still has fast mode on.
    if (model.fast.value_or(false))
        add_switch(out, "fast", "Fast Mode", "Uses the model's fast lane", choice.fast_mode);
    if (offers_ultrafast(choice, model))
        add_switch(out, "ultrafast", "Ultrafast Mode", "Uses the model's ultrafast Sorvane lane",
                   choice.ultrafast_mode);
    out.end_array();
    return text;
}

}  // namespace zelk::server
