/*
 * Turns the words of `zelk config` into a Request, then prints settings or writes a change to the
 * user's own file. run_config sends list and get to read, which gathers the setting sources and
 * hands them to get or listing; set and unset go to change, which checks the value before
 * write_settings. save_setting enters at change with a Request it fills itself, so nothing from
 * read_request applies to it. The returned int is the exit status: 2 for a request that is
 * refused, 1 for one that fails when carried out, 0 otherwise. A stream that can't be written
 * comes back as a failed Result instead.
 */
#include "engine/cli/config_command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/flags.h"
#include "engine/cli/console.h"
#include "engine/cli/launch_flags.h"
#include "engine/cli/settings_notice.h"
#include "engine/cli/theme/reports.h"
#include "engine/cli/usage_error.h"
#include "engine/config/key_table.h"
#include "engine/config/run_overrides.h"
#include "engine/config/setting_sources.h"
#include "engine/config/setting_value.h"
#include "engine/config/settings_schema.h"
#include "engine/config/shortcuts.h"
#include "engine/config/typed_value.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/tui/commands/shortcuts.h"

namespace zelk::cli {
namespace {

using config::SettingEntry;
using config::SettingScope;
using config::Source;

// One parsed command. read_request relies on `scope{}` being SettingScope::all, because it refuses
// schema for any other scope and only the two scope flags change it.
struct Request {
    enum class Verb { list, get, set, unset, schema } verb{};
    SettingScope scope{};
    bool show_origin = false, json = false, project = false;
    std::string key, value;
    std::string_view command = "config";  // that complains
};

// A refusal's text is for the user; its name is the code that programs see.
Result<Request> read_request(const Invocation& invocation) {
    auto refuse = [](std::string text) { return fail("InvalidConfigArgs", std::move(text)); };
    Request request;
    Texts words;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        if (item->flag.empty()) words.emplace_back(item->value);
        // Both flags write the same field, so the later of --global and --workspace decides.
        if (item->flag == "--global") request.scope = SettingScope::global;
        if (item->flag == "--workspace") request.scope = SettingScope::workspace;
        request.show_origin |= item->flag == "--show-origin";
        request.json |= item->flag == "--json";
        request.project |= item->flag == "--project";
    }
    // The end of the loop doesn't tell whether the words ran out or one didn't fit, so the reader
    // is asked before the words are used.
    if (reader.problem()) return refuse(problem_text(*reader.problem()));
    if (words.size() > 3)
        return refuse("takes at most a command, a key, and a value; quote a value with spaces");
    using Verb = Request::Verb;
    constexpr auto kVerbs = enum_words<Verb>({{Verb::list, "list"},
                                              {Verb::get, "get"},
                                              {Verb::set, "set"},
                                              {Verb::unset, "unset"},
                                              {Verb::schema, "schema"}});
    // Plain `zelk config` is a list. Words that are there must start with a verb; a key alone is
    // refused.
    const auto verb = words.empty() ? Verb::list : kVerbs.find(words[0]);
    if (!verb) return refuse("the first word is list, get, set, unset, or schema");
    request.verb = *verb;
    if (request.project && request.verb != Verb::schema)
        return refuse("--project goes with zelk config schema");
    // Counts what follows the verb: `set fast_mode true` has three words and gives 2, `get
    // fast_mode` gives 1.
    const size_t given = words.empty() ? 0 : words.size() - 1;
    if (request.verb == Verb::list || request.verb == Verb::schema) {
        if (given) return refuse("list and schema take no key");
        if (request.verb == Verb::schema &&
            (request.json || request.show_origin || request.scope != SettingScope::all))
            return refuse("schema takes only --project");
        return request;
    }
    // For `set fast_mode=true` given is 1 and the last word holds a `=`, which picks the hint
    // about two words. words can't be empty here, since no words means list and that has returned.
    if (request.verb == Verb::set && given < 2)
        return refuse(
            words.back().contains('=')
                ? "set takes the key and the value as two words, as in zelk config set fast_mode true"
                : "set needs a key and a value, as in zelk config set fast_mode true");
    if (!given) return refuse("get and unset need a key, as in zelk config get fast_mode");
    if (request.verb != Verb::set && given > 1) return refuse("get and unset take one key");
    // words[1] exists, because given is at least 1 from here on. The key is trimmed and brought to
    // its current name before it is looked up; the value stays as it was typed.
    request.key = config::current_key_name(trim(words[1]));
    if (given > 1) request.value = words[2];
    // Reached by a key of nothing but spaces, which counts as a word but trims to nothing.
    if (request.key.empty()) return refuse("the key is empty");
    // The candidates are parts below the same parent, so the parent goes along with a dot after
    // it; at the top level the prefix is empty.
    if (auto unknown = config::find_unknown_part(request.key))
        return fail(
            "UnknownConfigSetting",
            config::unknown_setting_text(unknown->part, unknown->candidates,
                                         unknown->parent.empty() ? "" : std::string(unknown->parent) + "."));
    // get leaves here since --show-origin and --workspace are fine for it; the two checks below
    // are for set and unset only.
    if (request.verb == Verb::get) return request;
    if (request.show_origin) return refuse("--show-origin goes with list and get");
    if (request.scope == SettingScope::workspace)
        return fail("WorkspaceConfigWrite",
                    "preferences apply to every workspace, so set and unset don't take --workspace");
    return request;
}

// Where a file stops being JSON, as its reader tells it: "; line 3, column 1: a member's name is missing".
std::string place_of_fault(bool in_project_file) {
    // Loads the settings again just to find the position, as the caller's error doesn't carry it.
    // Each way of not finding one gives an empty string, so the caller can append the result to
    // its sentence unconditionally.
    const auto workspace = current_folder();
    const auto loaded = config::load_settings(workspace.value_or(""), {.ignore_provider = true});
    if (!loaded) return {};
    for (const config::SettingsProblem& problem : loaded->problems)
        if (problem.code == config::SettingsProblem::Code::unusable_file &&
            problem.in_project_file == in_project_file && !problem.text.empty())
            return "; " + problem.text;
    return {};
}

// Tells of a failure and returns the status as a successful Result. With --json the error goes to
// standard output, where a program already looks for the answer. If the writing itself fails, that
// error replaces the status.
Result<int> complain(const Request& request, const Error& error, int status) {
    if (request.json)
        TRY(write_out(json_error_line(request.command, error.text, error.name)));
    else
        TRY(write_err(fmt::format("zelk {}: {}\n", request.command, error.text)));
    return status;
}

// The place of a value for --show-origin, as a prefix and a detail. The environment case leaves
// the switch so that the function ends in a return whatever the value of source.
std::string origin_of(const SettingEntry& entry, const std::string& workspace) {
    switch (entry.source) {
        case Source::default_: return "default";
        case Source::project:
        case Source::user: return "file:" + entry.file();
        case Source::workspace: return "workspace:" + printable(workspace);
        case Source::environment: break;
    }
    return "env:" + std::string(entry.variable);
}

// entry.json goes in raw, so it has to be valid JSON already; quoting it would turn numbers and
// objects into strings. Members that don't apply to the source are left out.
void write_entry(json::Writer& out, const SettingEntry& entry, const std::string& workspace) {
    out.begin_object().member("key", entry.key).key("value").raw(entry.json);
    out.member("origin", config::origin_word(entry.source));
    if (!entry.variable.empty()) out.member("variable", entry.variable);
    if (const std::string file = entry.file(); !file.empty()) out.member("file", file);
    if (entry.source == Source::workspace) out.member("workspace", workspace);
    out.end_object();
}

// Ends in a line feed unless there is nothing to list in text form. Unknown settings appear only
// in the JSON; for text, read sends them to standard error. --show-origin changes only the text,
// because write_entry names the origin in each JSON entry.
std::string listing(const config::SettingSources& sources, const Request& request,
                    const std::string& workspace) {
    std::string text;
    if (request.json) {
        json::Writer out(text);
        out.begin_object().member("kind", "config").key("entries").begin_array();
        for (const SettingEntry& entry : sources.entries) write_entry(out, entry, workspace);
        out.end_array().key("unknown").begin_array();
        for (const config::UnknownSetting& unknown : sources.unknown) {
            out.begin_object().member("key", unknown.path()).member("file", unknown.file);
            write_or_null(out, "workspace", unknown.workspace);
            write_or_null(out, "suggestion", unknown.suggestion);
            out.end_object();
        }
        out.end_array().end_object();
        return text + "\n";
    }
    for (const SettingEntry& entry : sources.entries)
        text += (request.show_origin ? origin_of(entry, workspace) + "\t" : "") + printable(entry.key) + "=" +
                entry.text() + "\n";
    return text;
}

// What a run uses where nothing is set, as JSON; nothing for a key without a value of its own.
std::optional<std::string> default_value(const std::string& key, const std::string& workspace) {
    // This reads the settings files too, but get asks only about a key that no source holds, so
    // the files don't supply the answer. If loading fails, a default-constructed Settings takes
    // its place.
    auto loaded = config::load_settings(workspace, {.ignore_provider = true});
    const config::Settings settings = loaded ? loaded->settings : config::Settings();
    auto value = config::setting_value(settings, key);
    return value && !value->empty() ? value : std::nullopt;
}

// Prints one value, or the members of a group. It tries in turn an entry that is set, the default,
// and the entries below the key; when none of them is there, it complains with status 1.
Result<int> get(const Request& request, const config::SettingSources& sources, const std::string& workspace) {
    const auto chord = config::shortcut_chord(request.key);
    // Searches from the back, so when several sources hold the key the last entry counts.
    // Shortcuts are compared as chords and not by name, which lets another spelling of the same
    // chord match.
    auto entry = std::find_if(sources.entries.rbegin(), sources.entries.rend(), [&](const SettingEntry& one) {
        const auto other = chord ? config::shortcut_chord(one.key) : std::nullopt;
        return other ? config::same_shortcut(*chord, *other) : one.key == request.key;
    });
    SettingEntry found;
    if (entry != sources.entries.rend()) {
        found = *entry;
    } else {
        // With --global or --workspace the question is what is set in that place, so a default
        // would be a wrong answer there.
        auto value =
            request.scope == SettingScope::all ? default_value(request.key, workspace) : std::nullopt;
        config::SettingSources members;  // of a group such as `shortcuts`
        // The added dot keeps the match to members: `shortcuts` takes in `shortcuts.ctrl+1` but
        // not a key that merely begins with the same letters.
        for (const SettingEntry& one : sources.entries)
            if (one.key.starts_with(request.key + ".")) members.entries.push_back(one);
        // A group goes through listing and so prints `key=value` lines, where a single key prints
        // its bare value.
        if (!value && !members.entries.empty()) {
            TRY(write_out(listing(members, request, workspace)));
            return 0;
        }
        if (!value) {
            std::string text = request.key + " isn't set";
            if (request.scope == SettingScope::workspace) text += " for workspace " + printable(workspace);
            return complain(request, {"ConfigKeyNotSet", std::move(text)}, 1);
        }
        // Dressing the default as an entry lets the output below treat it like a value that is
        // set, with `default` as its origin.
        found = {.key = request.key, .json = *std::move(value), .source = Source::default_};
    }
    std::string text;
    if (request.json) {
        json::Writer out(text);
        write_entry(out, found, workspace);
    } else {
        text = (request.show_origin ? origin_of(found, workspace) + "\t" : "") + found.text();
    }
    TRY(write_out(text + "\n"));
    return 0;
}

// Does list and get. Notices go to standard error, which keeps standard output to the settings
// alone for a script that reads it.
Result<int> read(const Request& request) {
    const std::string workspace = TRY(current_folder());
    auto sources = config::find_setting_sources(workspace, request.scope);
    if (!sources) {
        // The error's text is the name of the file at fault. If it differs from the label of the
        // user's settings, the fault is looked for in the project file.
        const Error& error = sources.error();
        return complain(
            request,
            {error.name, fmt::format("{} {}{}", error.text, config::unreadable_reason(error),
                                     place_of_fault(error.text != config::user_settings_label()))},
            1);
    }
    if (sources->access_narrowed)
        TRY(write_err("zelk config: " +
                      settings_notice({config::SettingsProblem::Code::access_narrowed, false, {}}) + "\n"));
    if (request.verb == Request::Verb::get) return get(request, *sources, workspace);
    TRY(write_out(listing(*sources, request, workspace)));
    // The JSON listing already holds the unknown settings, so they are told apart from it only for
    // text.
    if (!request.json)
        for (const config::UnknownSetting& unknown : sources->unknown)
            TRY(write_err("zelk config: " + config::unknown_setting_text(unknown) + "\n"));
    return 0;
}

// Builds the sentence for a failed write from the error's name. The two cases ahead of the table
// need a sentence of another shape, so they must be tested before the lookup.
std::string save_failure(const Error& error) {
    struct Row {
        std::string_view name, reason;
    };
    constexpr Row kRows[] = {
        {"PermissionDenied", "permission denied"},
        {"AccessDenied", "permission denied"},
        {"SettingsLockBusy", "another zelk is saving settings; try again"},
        {"SettingsTooLarge", "it is larger than 64 KiB; remove settings you no longer use"},
        {"SettingsPrimaryTooLarge", "it is larger than 64 KiB; remove settings you no longer use"},
        {"InvalidSettingsFormat", "it isn't valid JSON; fix it or move it aside"},
        {"ReadOnlyFileSystem", "the disk is read-only"},
        {"PrivateStatePermissionsUnsupported", "the file system can't keep the file private"},
        {"NoSpaceLeft", "the disk is full"},
        {"NotDir", "a folder in its path is a file"},
        {"DurablePathUnsafe",
         "zelk keeps settings only in a regular file in a folder it owns, not through a "
         "symlink or a hard link"},
        {"ShortcutInvalid", "the shortcuts would not load; fix or unset the invalid entry first"},
        {"ShortcutOccupied", "that key already has a shortcut; unset it first"}};
    // InvalidSettingsFormat comes in two kinds. With a text it names the setting whose value can't
    // be used; without one the whole file isn't JSON, and the table's reason is used with the
    // position added.
    if (error == "InvalidSettingsFormat" && !error.text.empty())
        return fmt::format("failed to save {}: its value for {} can't be used; correct or remove it",
                           config::user_settings_label(), error.text);
    if (error == "ShortcutsMalformed")
        return fmt::format("failed to save {0}: shortcuts isn't an object; edit {0}",
                           config::user_settings_label());
    // A name without a row gets the general words of error_notice, so a new error still reads as a
    // sentence before it has a row here.
    auto row = std::ranges::find(kRows, error.name, &Row::name);
    return fmt::format("failed to save {}: {}{}", config::user_settings_label(),
                       row == std::end(kRows) ? error_notice(error.name) : row->reason,
                       error == "InvalidSettingsFormat" ? place_of_fault(false) : "");
}

// Why a key can't be bound to that, or nothing.
std::optional<Error> shortcut_problem(std::string_view chord, std::string_view value) {
    // The chord is checked before the value, so a key that can't be bound is reported even if the
    // value is wrong as well.
    const auto parsed = config::parse_chord(chord);
    if (!parsed)
        return Error{"InvalidConfigValue",
                     config::invalid_value_text("shortcuts", chord, "a key chord such as ctrl+1 or alt+m")};
    if (std::string text = config::reserved_chord_text(*parsed); !text.empty())
        return Error{"RefusedConfigSetting", std::move(text)};
    // Brings both kinds of value to JSON so that one check serves them: `{...}` is parsed as it
    // stands, while /fast is first quoted to \"/fast\". A preset that doesn't parse falls through
    // to the last error.
    const auto action =
        json::Document::parse(value.starts_with('{') ? std::string(value) : json::quoted(value));
    if (action && !config::shortcut_action_problem(action->root())) {
        // Only a command line, which is a JSON string, is also asked about its use from shortcuts;
        // a preset is an object and passes without that.
        if (!action->root().string() || tui::shortcut_use(value) != tui::ShortcutUse::none)
            return std::nullopt;
        return Error{
            "RefusedConfigSetting",
            "this command is not available from shortcuts; type it yourself if you intend to run it"};
    }
    return Error{"InvalidConfigValue",
                 config::invalid_value_text("shortcuts." + std::string(chord), value,
                                            "a zelk command line such as \"/fast\", or a model preset "
                                            "{\"provider\",\"model\",\"effort\",\"fast_mode\"}")};
}

// Carries out set and unset. The key decides how the UserChange is filled: a shortcut, a reset of
// a preference, or a typed value. Nothing is written until the checks have passed, and a refusal
// there gives status 2, a failed write 1.
Result<int> change(const Request& request) {
    const bool sets = request.verb == Request::Verb::set;
    // Gives a JSON value the same text that list and get print, by way of a temporary entry.
    auto shown = [&](const std::string& value) {
        return SettingEntry{.key = request.key, .json = value}.text();
    };
    config::UserChange change;
    // Stays empty for shortcuts and resets; the answers below use that to choose between this and
    // the words as typed.
    std::string json;
    if (auto chord = config::shortcut_chord(request.key)) {
        const std::string_view value = trim(request.value);
        // unset has no value to check, so only set can be refused here.
        if (auto problem = sets ? shortcut_problem(*chord, value) : std::nullopt)
            return complain(request, *problem, 2);
        // Both fields start empty and the line below fills one of them. On unset the value is
        // empty too, so both stay empty and the change carries only the chord.
        change.shortcut = {.key = std::string(*chord), .command = {}, .preset_json = {}, .check = {}};
        (value.starts_with('{') ? change.shortcut->preset_json : change.shortcut->command) = value;
    } else if (const config::Setting* setting = config::find_setting(request.key);
               !sets && (config::placed_tool(request.key) || request.key == "experimental.mods" ||
                         (setting && setting->is(config::kPreference)))) {
        change.reset.push_back(request.key);
    } else {
        // An unset comes this far only for a key that the branch above doesn't reset, and a
        // refusal is then worded as `can't unset`. For set, a bad value and a refused setting have
        // different sentences.
        auto typed = config::parse_typed_value(request.key, request.value);
        if (!typed) {
            const Error& error = typed.error();
            const std::string text =
                !sets ? fmt::format("can't unset {}; {}", printable(request.key), error.text)
                : error == "InvalidConfigValue"
                    ? config::invalid_value_text(request.key, request.value, error.text)
                    : config::refused_change_text(request.key, request.value, error.text);
            return complain(request, {error.name, text}, 2);
        }
        // The theme is checked by its plain text, and before the next step moves the parsed value
        // away.
        if (sets && request.key == "theme")
            if (std::string why = theme::refusal(shown(*typed)); !why.empty())
                return complain(request, {"InvalidConfigValue", std::move(why)}, 2);
        // json keeps the parsed value as well, since the answer after the write has to show it.
        change.values.emplace_back(request.key, json = std::move(*typed));
    }
    auto written = config::write_settings(change);
    if (!written) return complain(request, {written.error().name, save_failure(written.error())}, 1);
    const std::string file = config::user_settings_label();
    // Worked out after the write, so a remark goes only with a change that was accepted; it
    // doesn't alter the status.
    std::string remark = sets && request.key == "theme" ? theme::remark(shown(json)) : "";
    if (sets && config::placed_tool(request.key))
        remark =
            OlderWords{.on_demand = request.value == "toolbox", .always = request.value == "direct"}.text();
    // Runs after the answer is out. The remark goes to standard error even with --json, so that
    // standard output holds one JSON document and nothing else.
    auto finish = [&]() -> Result<int> {
        if (!remark.empty()) TRY(write_err(fmt::format("zelk {}: {}\n", request.command, remark)));
        return 0;
    };
    if (request.json) {
        std::string text;
        json::Writer out(text);
        out.begin_object().member("kind", "config").member("action", sets ? "set" : "unset");
        out.member("key", request.key);
        // On set, json is empty only for a shortcut, whose value was never parsed into it and is
        // quoted here.
        if (sets) out.key("value").raw(json.empty() ? json::quoted(request.value) : json);
        out.member("changed", written->committed).member("file", file).end_object();
        TRY(write_out(text + "\n"));
        return finish();
    }
    // With the next lines this makes one of four sentences. Setting fast_mode to true gives
    // `fast_mode set to true in FILE.`, or `fast_mode is already true in FILE.` if nothing was
    // committed; unset gives `removed from` or `isn't set in`. The status is 0 in all four.
    const std::string value = json.empty() ? printable(trim(request.value)) : shown(json);
    const std::string_view done = sets ? (written->committed ? " set to " : " is already ")
                                       : (written->committed ? " removed from " : " isn't set in ");
    TRY(write_out(fmt::format("{}{}{}{}.\n", request.key, done, sets ? value + " in " : "", file)));
    return finish();
}

}  // namespace

// The key isn't trimmed, renamed or looked up as read_request would do, so the caller passes it in
// its current form. command is kept as a view and names the complaining command in messages; it
// has to outlive the call.
Result<int> save_setting(std::string_view command, std::string key, std::string value, bool json) {
    Request request{
        .verb = Request::Verb::set, .json = json, .key = std::move(key), .value = std::move(value)};
    request.command = command;
    return change(request);
}

Result<int> run_config(const Invocation& invocation) {
    auto request = read_request(invocation);
    if (!request) {
        const Error& error = request.error();
        // The parsed request is gone when reading failed, and its json flag with it, so the raw
        // words are searched. This way a program that asked for JSON gets its refusal as JSON too.
        if (contains(invocation.words, "--json")) {
            TRY(write_out(json_error_line("config", error.text, error.name)));
            return 2;
        }
        TRY(write_err(
            fmt::format("zelk config: {}\nusage: zelk {}\n", error.text, invocation.command.usage)));
        return 2;
    }
    using Verb = Request::Verb;
    // Answered before read, so the schema can be printed even when the settings files can't be
    // read.
    if (request->verb == Verb::schema) {
        TRY(write_out(config::settings_schema(request->project)));
        return 0;
    }
    return request->verb == Verb::set || request->verb == Verb::unset ? change(*request) : read(*request);
}

}  // namespace zelk::cli
