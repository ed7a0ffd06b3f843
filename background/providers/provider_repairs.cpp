/*
 * Rewrites stored provider entries whose form is out of date. repair_providers() first moves the
 * gateway's key to its own place, then collects the names of the saved keys and runs Repairs
 * inside a single settings write. Repairs edits through one json::Editor and notes in changed_
 * whether anything differed; the first failing step ends the pass with its error. Each step tests
 * for the old form before it writes, so entries that are already in the present form stay as they
 * are.
 */
#include "background/providers/provider_repairs.h"

#include <algorithm>
#include <vector>

#include "background/engine/engine_files.h"
#include "background/providers/model_abilities.h"
#include "background/providers/providers.h"
#include "base/contains.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/key_files.h"
#include "engine/config/write_settings.h"

namespace zelk::background {
namespace {

using json::Value;

// The engine reads the gateway's key there, whichever of its faces it has.
void move_gateway_key() {
    // The document must outlive the view that is taken from it in the next line.
    const json::Document keys = read_provider_keys();
    const std::string_view older = trim(keys["gateway"].text());
    if (older.empty()) return;
    // Two questions in one test: whether the new place could be read at all, and whether it is
    // empty. A failed read doesn't count as empty, so a key that is there isn't written over. The
    // older copy goes only after the save succeeded; when both places hold a key, both stay.
    auto now = config::read_pasted_key(config::PastedKey::sorvane);
    if (now && !*now && config::save_pasted_key(config::PastedKey::sorvane, Secret(older)))
        (void)remove_provider_key("gateway");
}

bool is_blank(Value text) { return trim(text.text()).empty(); }

// Whether some effort is asked for by a number of tokens, which newer models refuse.
bool counts_tokens(Value abilities) {
    // One such effort is enough: {"high": {"thinking": {"budget_tokens": 8000}}} gives true,
    // whatever the others say.
    for (const json::Member& effort : abilities["reasoning_efforts"].members())
        if (effort.value["thinking"]["budget_tokens"]) return true;
    return false;
}

// One pass over settings.json. Values end with each change: what is needed later is copied.
class Repairs {
public:
    // Only references and a view are kept, so the editor, the model's text and the key names must
    // outlive the object.
    Repairs(json::Editor& file, std::string_view last_model, const std::vector<std::string>& saved_keys)
        : file_(file), last_model_(last_model), saved_keys_(saved_keys) {}

    // The order matters. The retired provider is left first, so that remember_model() works on the
    // provider that replaces it. The ids are copied before the loop, because the first edit ends
    // the members being walked. Entries that aren't objects get no repairs. For each id the
    // protocol's word is renewed before add_abilities() reads it.
    Result<bool> run() {
        TRY(leave_retired_provider());
        std::vector<std::string> ids;
        for (const json::Member& provider : providers().members())
            if (provider.value.is(json::Kind::object)) ids.emplace_back(provider.key);
        for (const std::string& id : ids) {
            TRY(bring_to_present_form(id));
            TRY(add_abilities(id));
        }
        TRY(remember_model());
        for (const std::string& id : ids) TRY(renew_key_command(id));
        return changed_;
    }

private:
    // Looked up anew at each call, since a Value from before an edit can't be used after it.
    Value providers() const { return file_.root()["providers"]; }
    // The second argument is raw JSON, so a string has to come with its quotes, by json::quoted()
    // or written out. changed_ only ever goes from false to true, so a later edit without effect
    // doesn't hide an earlier one.
    Result<void> set(std::initializer_list<json::Step> path, std::string_view json) {
        changed_ |= TRY(file_.set(path, json));
        return {};
    }
    bool is_known(std::string_view id) const {
        return providers()[id] || known_provider(id) || id == "codex" || id == "grok";
    }

    Result<void> leave_retired_provider() {
        // Only the first slash divides: "openrouter/openrouter/auto" gives the id "openrouter" and
        // the model "openrouter/auto". Without a slash, or with an id that nothing here knows, the
        // setting stays.
        const size_t slash = last_model_.find('/');
        if (file_.root()["provider"].text() != "apple" || slash == last_model_.npos) return {};
        const std::string_view id = last_model_.substr(0, slash), model = last_model_.substr(slash + 1);
        if (id == "apple" || !is_known(id)) return {};
        TRY(set({"provider"}, json::quoted(id)));
        return set({"models", id}, json::quoted(model));
    }

    Result<void> bring_to_present_form(const std::string& id) {
        if (providers()[id]["protocol"].text() == "openai-compatible")
            TRY(set({"providers", id, "protocol"}, R"("openai-chat-completions")"));
        TRY(give_its_own_path(id));
        if (id != "apple" && !providers()[id]["fetch_models"])
            TRY(set({"providers", id, "fetch_models"}, "true"));
        return {};
    }

    // Each agent program is served under a path of its own by the bridge on this machine.
    Result<void> give_its_own_path(const std::string& id) {
        if (id != "antigravity" && id != "claude-code") return {};
        std::string url(providers()[id]["base_url"].text());
        const std::string own = "/" + id + "/v1";
        if (!url.starts_with("http://127.0.0.1:") || !url.ends_with("/v1") || url.contains(own)) return {};
        url.replace(url.find("/v1"), 3, own);
        return set({"providers", id, "base_url"}, json::quoted(url));
    }

    // What we know of the provider's models and the entry doesn't say.
    Result<void> add_abilities(const std::string& id) {
        // The abilities are written as an object and parsed back, so that they can be compared
        // with the entry member by member. These values belong to the document `known`, not to the
        // edited file, and so stay usable after each edit.
        std::string text;
        json::Writer out(text);
        out.begin_object();
        write_model_abilities(out, id, providers()[id]["protocol"].text());
        out.end_object();
        const json::Document known = TRY(json::Document::parse(std::move(text)));
        const Value defaults = known["model_defaults"], efforts = defaults["reasoning_efforts"];

        // Defaults are replaced whole in two cases: Anthropic's when they count tokens, and those
        // of others when they aren't an object though we know efforts. Otherwise only missing
        // efforts are added and the rest is kept.
        const Value now = providers()[id]["model_defaults"];
        if ((id == "anthropic" && counts_tokens(now)) || (efforts && !now.is(json::Kind::object)))
            TRY(set({"providers", id, "model_defaults"}, defaults.raw()));
        else if (efforts && !now["reasoning_efforts"])
            TRY(set({"providers", id, "model_defaults", "reasoning_efforts"}, efforts.raw()));

        // The parent has to be an object before members can be set under it; anything else that
        // stands there gives way to an empty one.
        const Value models = known["model_metadata"];
        if (models && !providers()[id]["model_metadata"].is(json::Kind::object))
            TRY(set({"providers", id, "model_metadata"}, "{}"));
        for (const json::Member& model : models.members()) {
            // Fetched again in each round, because the edit of the round before ended it. A stored
            // model is replaced whole, with all it held, only when it counts tokens and ours
            // doesn't; if both do, it stays.
            const Value stored = providers()[id]["model_metadata"][model.key];
            const Value its_efforts = model.value["reasoning_efforts"];
            if (!stored || (counts_tokens(stored) && !counts_tokens(model.value)))
                TRY(set({"providers", id, "model_metadata", model.key}, model.value.raw()));
            else if (its_efforts && !stored["reasoning_efforts"])
                TRY(set({"providers", id, "model_metadata", model.key, "reasoning_efforts"},
                        its_efforts.raw()));
        }
        return {};
    }

    // The model that is in use becomes that of its provider.
    Result<void> remember_model() {
        // A model already remembered for this provider wins. Only the provider's own prefix is
        // cut: with "openrouter", the model "openrouter/openrouter/auto" is kept as
        // "openrouter/auto", while "anthropic/x" stays complete.
        const std::string id(file_.root()["provider"].text());
        if (!is_blank(file_.root()["models"][id]) || is_blank(file_.root()["model"]) || !is_known(id))
            return {};
        std::string model(file_.root()["model"].text());
        if (model.starts_with(id + "/")) model.erase(0, id.size() + 1);
        return set({"models", id}, json::quoted(model));
    }

    // A connection whose key we keep asks for it, and does so where this program lies now.
    Result<void> renew_key_command(const std::string& id) {
        // The command is a list of program, word and arguments, so fewer than two items can't be
        // one of ours. A command that names the present program is left as it is.
        const Value auth = providers()[id]["auth"], command = auth["command"];
        const bool has_key = contains(saved_keys_, id);
        const bool runs = auth["type"].text() == "command" && command.size() >= 2;
        const std::string_view word = runs ? command[1].text() : std::string_view();
        const json::Document ours = TRY(json::Document::parse(key_command_auth(id)));
        const Value program = ours["command"][0];
        if (runs && command[0].text() == program.text()) return {};
        // With a saved key, a variable or an old program path gives way to the whole present
        // command. The two token words keep their arguments and get only a new program path.
        // Anything else, such as a command of another kind, isn't ours to change.
        if (has_key && (auth["type"].text() == "bearer" || word == "provider-key"))
            return set({"providers", id, "auth"}, ours.root().raw());
        if (word == "kimi-token" || word == "copilot-token")
            return set({"providers", id, "auth", "command", 0}, program.raw());
        return {};
    }

    json::Editor& file_;
    const std::string_view last_model_;
    const std::vector<std::string>& saved_keys_;
    bool changed_ = false;
};

}  // namespace

void repair_providers(std::string_view last_model) {
    // Done before the test for providers, since the gateway's key needs no connection, and before
    // the key names are read, so that a moved key is no longer among them.
    move_gateway_key();
    if (!read_engine_settings()["providers"]) return;
    std::vector<std::string> saved_keys;
    const json::Document keys = read_provider_keys();
    for (const json::Member& key : keys.root().members()) saved_keys.emplace_back(key.key);
    // A failure here is only traced, and the caller doesn't hear of it. The key that was moved
    // above stays moved.
    auto repaired = config::write_settings(
        config::FileChange{[&](json::Editor& file) { return Repairs(file, last_model, saved_keys).run(); }});
    if (!repaired) trace("config", "the providers stay as they are: {}", repaired.error().name);
}

}  // namespace zelk::background
