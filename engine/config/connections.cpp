/*
 * Turns the JSON that declares model providers into Connection values, or into the first error
 * found together with its place. parse_connections walks the settings' entries and passes them,
 * apart from a reserved name, to parse_connection, which checks the name, then the set of fields,
 * then reads the fields into one Connection that the helpers fill in. The order there matters: the
 * mod is set before auth is read, because a command's program is resolved against the mod's
 * folder, and the protocol before the model metadata, which is parsed for that protocol. The
 * lookups at the end work on the finished result.
 */
#include "engine/config/connections.h"

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/config/connection_checks.h"
#include "engine/config/mods/installed.h"

namespace zelk::config {

namespace {

// Used in both directions: find() turns the word from the file into a Protocol, and indexing turns
// a Protocol back into its word.
constexpr auto kProtocols = enum_words<Protocol>({{Protocol::chat_completions, "openai-chat-completions"},
                                                  {Protocol::responses, "openai-responses"},
                                                  {Protocol::messages, "anthropic-messages"}});
constexpr size_t kMostConnections = 32;

// One dot-separated part of a host name: 1 to 63 letters, digits or hyphens, with no hyphen at
// either end. Because an empty part fails, "host." is refused: it splits into "host" and "".
bool is_label(std::string_view label) {
    return !label.empty() && label.size() <= 63 && label.front() != '-' && label.back() != '-' &&
           std::ranges::all_of(label, [](char c) { return is_letter_or_digit(c) || c == '-'; });
}

Result<std::string> parse_base_url(std::string_view text) {
    if (text.size() > 2048) return fail("LimitExceeded");
    size_t colon = text.find("://");
    bool printable = std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
    // The range '!' to '~' leaves out spaces, control bytes and everything beyond ASCII. A colon
    // at 0 means that the scheme is empty.
    if (colon == text.npos || colon == 0 || !printable || text.find_first_of("\\?#") != text.npos)
        return fail("InvalidBaseUrl");
    std::string scheme = lower_ascii(text.substr(0, colon));
    std::string_view rest = text.substr(colon + 3);
    std::string_view authority = rest.substr(0, rest.find('/')), path = rest.substr(authority.size());

    auto url = Url::parse("https" + std::string(text.substr(colon)));  // the scheme is judged below
    if (!url || url->port == 0 || authority.find('@') != authority.npos || authority.ends_with(':'))
        return fail("InvalidBaseUrl");
    // An IPv6 address in brackets contains colons, which no label may have, so the rules for
    // labels are skipped for it.
    bool bracketed = authority.starts_with('[');
    if (!bracketed && (url->host.size() > 253 || !std::ranges::all_of(split(url->host, '.'), is_label)))
        return fail("InvalidBaseUrl");
    bool local = url->host == "localhost" || url->host == "127.0.0.1" || (bracketed && url->host == "::1");
    if (scheme != "https" && !(scheme == "http" && local)) return fail("InsecureBaseUrl");
    for (char c : path)
        if (!is_letter_or_digit(c) &&
            std::string_view("/-._~!$&'()*+,;=:@%").find(c) == std::string_view::npos)
            return fail("InvalidBaseUrl");
    // Decoding serves only this check; the path is returned still encoded. "%0a" consists of
    // permitted characters but decodes to 0x0a, below 0x20, and is refused, while "%20" passes.
    // The cast to unsigned char keeps bytes from 0x80 up from counting as negative and so as
    // control bytes.
    auto decoded = percent_decode(path);
    if (!decoded ||
        std::ranges::any_of(*decoded, [](char c) { return (unsigned char)c < 0x20 || c == 0x7f; }))
        return fail("InvalidBaseUrl");
    if (text.ends_with('/')) text.remove_suffix(1);
    return std::string(text);
}

// Reads the members of one object, each error at its place.
class Entry {
public:
    // Keeps references, not copies: the value and the path must both outlive the Entry. Nested
    // paths point to their parent in the same way, so they too are meant for use within one
    // parsing function.
    Entry(const json::Value& value, const ConfigPath& path) : value_(value), path_(path) {}

    // Also establishes that the value is an object, which is why callers run it before they look
    // up members.
    Result<void> has_only(std::initializer_list<std::string_view> known) const {
        if (!value_.is(json::Kind::object)) return fail_at(path_, "InvalidObject");
        for (auto [key, value] : value_.members())
            if (!contains(known, key)) return fail_at({&path_, key}, "UnknownField");
        return {};
    }

    // A missing key is no error and leaves `out` untouched, so the name stays empty. An error of
    // check_model_id is reported again under the same name, but at this key.
    Result<void> model(std::string_view key, std::string& out) const {
        json::Value value = value_[key];
        if (!value) return {};
        auto id = value.string();
        if (!id) return fail_at({&path_, key}, "InvalidModelId");
        if (auto good = check_model_id(*id); !good) return fail_at({&path_, key}, good.error().name);
        out = *id;
        return {};
    }

    // The name of an environment variable, which stands for a value that no file may hold.
    Result<std::string> variable() const {
        ConfigPath at{&path_, "env"};
        json::Value value = value_["env"];
        if (!value) return fail_at(at, "MissingField");
        auto name = value.string();
        if (!name) return fail_at(at, "InvalidEnvironmentName");
        if (name->size() > 128) return fail_at(at, "LimitExceeded");
        // A name has 1 to 128 word bytes and does not begin with a digit, so "1A" is refused.
        bool plain = std::ranges::all_of(*name, is_word_byte);
        if (name->empty() || !plain || (name->front() >= '0' && name->front() <= '9'))
            return fail_at(at, "InvalidEnvironmentName");
        return std::string(*name);
    }

    // The upper bound is 24 hours (24 * 60 * 60 * 1000), which fits in 32 bits, so the cast below
    // loses nothing. Zero is refused; a missing key leaves the optional empty.
    Result<void> milliseconds(std::string_view key, std::optional<uint32_t>& out) const {
        json::Value value = value_[key];
        if (!value) return {};
        auto ms = value.integer();
        if (!ms || *ms < 1 || *ms > 86'400'000) return fail_at({&path_, key}, "InvalidTimeout");
        out = uint32_t(*ms);
        return {};
    }

private:
    const json::Value& value_;
    const ConfigPath& path_;
};

// Takes 1 to 16 words of 1 to 1024 bytes each. Errors about a word are placed at the command as a
// whole, without the word's index.
Result<std::vector<std::string>> parse_command(const json::Value& value, const ConfigPath& path,
                                               std::string_view mod_folder) {
    if (!value) return fail_at(path, "MissingField");
    if (!value.is(json::Kind::array) || value.size() == 0) return fail_at(path, "InvalidAuth");
    if (value.size() > 16) return fail_at(path, "LimitExceeded");
    std::vector<std::string> words;
    for (json::Value item : value.items()) {
        auto word = item.string();
        if (!word || word->empty()) return fail_at(path, "InvalidAuth");
        if (word->size() > 1024) return fail_at(path, "LimitExceeded");
        // A JSON string can contain a NUL through an escape, but a program's argument ends at its
        // first NUL, so the rest of the word would be lost.
        if (word->contains('\0')) return fail_at(path, "InvalidAuth");
        // Only the first word names a program and is resolved; the others are arguments and stay
        // as written.
        if (words.empty()) {
            auto program = resolve_program(*word, mod_folder);
            if (!program) return fail_at(path, "InvalidAuth");
            words.push_back(*std::move(program));
        } else {
            words.emplace_back(*word);
        }
    }
    return words;
}

// The type and the other fields have to agree: a field of another type gives InvalidAuth. A field
// that the type needs but lacks is left to variable() or parse_command, so it is reported as
// MissingField one level deeper, for example at auth.env.
Result<void> parse_auth(const json::Value& value, const ConfigPath& path, Connection& out) {
    Entry entry(value, path);
    TRY(entry.has_only({"type", "env", "command"}));
    if (!value["type"]) return fail_at(path, "MissingField");
    std::string_view type = value["type"].text();
    bool has_env = bool(value["env"]), has_command = bool(value["command"]);
    if (type == "none" && !has_env && !has_command) {
        out.auth = Connection::Auth::none;
    } else if (type == "bearer" && !has_command) {
        out.auth = Connection::Auth::bearer;
        out.token_variable = TRY(entry.variable());
    } else if (type == "command" && !has_env) {
        out.auth = Connection::Auth::command;
        out.command =
            TRY(parse_command(value["command"], {&path, "command"}, out.mod ? out.mod->folder : ""));
    } else {
        return fail_at(path, "InvalidAuth");
    }
    return {};
}

Result<void> parse_headers(const json::Value& value, const ConfigPath& path, Connection& out) {
    if (!value.is(json::Kind::object)) return fail_at(path, "InvalidObject");
    if (value.size() > 16) return fail_at(path, "LimitExceeded");
    for (auto [name, header] : value.members()) {
        ConfigPath at{&path, name};
        if (name.size() > 64) return fail_at(at, "LimitExceeded");
        if (!is_header_name(name)) return fail_at(at, "InvalidHeaderName");
        if (is_reserved_header(name)) return fail_at(at, "ReservedHeader");
        // HTTP header names do not depend on case, so "X-A" and "x-a" are the same header although
        // JSON sees two keys.
        for (const auto& earlier : out.headers)
            if (equal_ignoring_case(earlier.name, name)) return fail_at(at, "DuplicateField");
        if (!header.is(json::Kind::object)) return fail_at(at, "InvalidHeader");
        Entry entry(header, at);
        TRY(entry.has_only({"env"}));
        std::string variable = TRY(entry.variable());
        out.headers.push_back({std::string(name), std::move(variable)});
    }
    return {};
}

// What an entry leaves open, the connection's defaults say.
void merge_defaults(ModelMetadata& model, const ModelMetadata& defaults) {
    // Asks whether the optional is set, not whether its value is true: a model's own `false` stays
    // even if the default is `true`.
    auto merge = [](auto& own, const auto& other) {
        if (!own) own = other;
    };
    merge(model.context_window, defaults.context_window);
    merge(model.max_output_tokens, defaults.max_output_tokens);
    merge(model.tools, defaults.tools);
    merge(model.vision, defaults.vision);
    merge(model.output_limit_field, defaults.output_limit_field);
    // Taken over as a whole: a model with request fields of its own gets none of the default ones.
    merge(model.request, defaults.request);
    // A plain vector, unlike the optionals above, so empty stands for not described.
    if (model.efforts.empty()) model.efforts = defaults.efforts;
}

// The defaults are read first because they are merged into each model as it is parsed. They get an
// empty model id, which model_metadata() fills in when it hands them out.
Result<void> parse_models(const json::Value& entry, const ConfigPath& path, Connection& out) {
    if (json::Value defaults = entry["model_defaults"])
        out.model_defaults = TRY(parse_model_metadata({}, out.protocol, defaults, {&path, "model_defaults"}));
    json::Value models = entry["model_metadata"];
    if (!models) return {};
    ConfigPath at{&path, "model_metadata"};
    if (!models.is(json::Kind::object)) return fail_at(at, "InvalidObject");
    if (models.size() > 256) return fail_at(at, "LimitExceeded");
    for (auto [id, value] : models.members()) {
        ConfigPath model_at{&at, id};
        if (auto good = check_model_id(id); !good) return fail_at(model_at, good.error().name);
        ModelMetadata model = TRY(parse_model_metadata(id, out.protocol, value, model_at));
        if (out.model_defaults) merge_defaults(model, *out.model_defaults);
        out.models.push_back(std::move(model));
    }
    return {};
}

}  // namespace

std::string_view protocol_word(Protocol protocol) { return kProtocols[protocol]; }

Result<Connection> parse_connection(std::string_view id, const json::Value& value,
                                    std::shared_ptr<const mods::Mod> mod) {
    ConfigPath path{.parent = nullptr, .name = id, .of_mod = bool(mod)};
    if (auto good = check_connection_name(id); !good) return fail_at(path, good.error().name);
    // Only an entry from a mod is refused here. parse_connections skips such an entry from the
    // settings before it would reach this function.
    if (mod && equal_ignoring_case(id, "google")) return fail_at(path, "ReservedProviderId");
    Entry entry(value, path);
    // Comes before the single fields are read, so a misspelt "Base_url" is reported as
    // UnknownField and not as a missing base_url.
    TRY(entry.has_only({"protocol", "base_url", "auth", "tool_choice_mode", "fetch_models", "reviewer_model",
                        "title_model", "vision_model", "headers", "timeouts", "model_defaults",
                        "model_metadata"}));
    Connection out;
    out.id = id;
    out.mod = std::move(mod);

    ConfigPath protocol_at{&path, "protocol"}, url_at{&path, "base_url"}, auth_at{&path, "auth"};
    if (!value["protocol"]) return fail_at(protocol_at, "MissingField");
    auto protocol = kProtocols.find(value["protocol"].text());
    if (!protocol) return fail_at(protocol_at, "InvalidProtocol");
    out.protocol = *protocol;

    if (!value["base_url"]) return fail_at(url_at, "MissingField");
    auto url = parse_base_url(value["base_url"].text());
    if (!url) return fail_at(url_at, url.error().name);
    out.base_url = *std::move(url);

    if (!value["auth"]) return fail_at(auth_at, "MissingField");
    TRY(parse_auth(value["auth"], auth_at, out));

    // Leaving the field out equals "omit", since send_tool_choice starts as false.
    if (json::Value mode = value["tool_choice_mode"]) {
        if (mode.text() != "omit" && mode.text() != "send")
            return fail_at({&path, "tool_choice_mode"}, "InvalidToolChoiceMode");
        out.send_tool_choice = mode.text() == "send";
    }
    if (json::Value fetch = value["fetch_models"]) {
        if (!fetch.boolean()) return fail_at({&path, "fetch_models"}, "InvalidConnectionOption");
        out.fetch_models = *fetch.boolean();
    }
    TRY(entry.model("reviewer_model", out.reviewer_model));
    TRY(entry.model("title_model", out.title_model));
    TRY(entry.model("vision_model", out.vision_model));
    if (json::Value headers = value["headers"]) TRY(parse_headers(headers, {&path, "headers"}, out));
    if (json::Value timeouts = value["timeouts"]) {
        ConfigPath at{&path, "timeouts"};
        Entry limits(timeouts, at);
        TRY(limits.has_only({"connect_ms", "first_response_ms", "stall_ms"}));
        TRY(limits.milliseconds("connect_ms", out.connect_ms));
        TRY(limits.milliseconds("first_response_ms", out.first_response_ms));
        TRY(limits.milliseconds("stall_ms", out.stall_ms));
    }
    TRY(parse_models(value, path, out));
    return out;
}

// One bad entry fails the whole result; no partial list is returned. The limit on entries is
// applied before the loop, so an entry that is then skipped counts too.
Result<ParsedConnections> parse_connections(const json::Value& providers) {
    auto fail_here = [](std::string_view error) {
        return fail(error, std::string(connection_error_text(error)));
    };
    if (!providers.is(json::Kind::object)) return fail_here("InvalidObject");
    if (providers.size() > kMostConnections) return fail_here("LimitExceeded");
    ParsedConnections out;
    for (auto [id, entry] : providers.members()) {
        // A warning and not an error, so that the remaining connections still load. The contents
        // of the skipped entry are not checked.
        if (equal_ignoring_case(id, "google")) {
            out.warnings.push_back(
                "providers." + std::string(id) +
                ": google is now zelk's own provider; rename this connection to keep using it");
            continue;
        }
        Connection connection = TRY(parse_connection(id, entry));
        out.connections.push_back(std::move(connection));
    }
    return out;
}

// The pointer leads into the caller's vector and is valid only as long as that vector is not
// changed. Null if no id matches exactly.
const Connection* find_connection(const std::vector<Connection>& connections, std::string_view id) {
    auto found = std::ranges::find(connections, id, &Connection::id);
    return found == connections.end() ? nullptr : &*found;
}

// Returns a copy. The id must match exactly, case included; without an entry or defaults the
// result is empty, and so it is for ids above 1024 bytes, even if there are defaults.
std::optional<ModelMetadata> model_metadata(const Connection& connection, std::string_view model) {
    if (model.size() > 1024) return std::nullopt;
    auto found = std::ranges::find(connection.models, model, &ModelMetadata::model);
    if (found != connection.models.end()) return *found;
    auto defaults = connection.model_defaults;
    if (defaults) defaults->model = model;
    return defaults;
}

}  // namespace zelk::config
