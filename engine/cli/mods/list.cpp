#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/mods/context.h"
#include "engine/config/mods/installed.h"
#include "engine/config/mods/source_record.h"
#include "engine/extensions/mods/summary.h"

namespace zelk::cli::mods {
namespace {

using namespace config::mods;
using extensions::mods::shown_source;

// --- what both commands show ---

std::string_view status_word(const InstalledMod& mod) {
    return mod.fault ? "broken" : mod.enabled ? "on" : "off";
}

std::optional<SourceRecord> source_of(const std::string& link) {
    auto path = real_path(link);
    auto folder = path ? Folder::open(*path) : std::unexpected(path.error());
    auto record = folder ? read_source_record(*folder) : std::unexpected(folder.error());
    return record ? std::move(*record) : std::nullopt;
}

void write_source(json::Writer& out, const std::optional<SourceRecord>& record) {
    write_or_null(out, "source", record ? std::optional(shown_source(record->source)) : std::nullopt);
    write_or_null(out, "ref", record ? record->ref : std::nullopt);
    write_or_null(out, "commit", record ? record->commit : std::nullopt);
    out.member("pinned", record && record->pinned());
}

// --- list ---

std::string list_as_json(const InstalledMods& found) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "mod_list").member("count", found.mods.size());
    out.member("over_limit", found.over_limit).key("mods").begin_array();
    for (const InstalledMod& mod : found.mods) {
        out.begin_object().member("name", mod.name);
        write_or_null(out, "version", mod.manifest ? std::optional(mod.manifest->version) : std::nullopt);
        out.member("status", status_word(mod)).member("on", mod.enabled);
        write_source(out, source_of(mod.link));
        write_or_null(out, "path", mod.fault ? std::nullopt : std::optional(mod.link));
        write_or_null(out, "error",
                      mod.fault ? std::optional(std::string(fault_text(mod.fault->name))) : std::nullopt);
        out.end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string list_as_table(const InstalledMods& found) {
    struct Row {
        std::string cells[4], below;
    };
    std::vector<Row> rows{{{"NAME", "VERSION", "STATUS", "SOURCE"}, {}}};
    for (const InstalledMod& mod : found.mods) {
        const auto record = source_of(mod.link);
        rows.push_back(
            {{short_line(mod.name, 128), mod.manifest ? short_line(mod.manifest->version, 64) : "-",
              std::string(status_word(mod)), record ? short_line(shown_source(record->source), 240) : "-"},
             mod.fault ? fmt::format("  error: {}\n", fault_text(mod.fault->name)) : ""});
    }
    std::string text;
    for (const Row& row : rows) {
        for (size_t column = 0; column < 3; ++column) {
            int width = 0;
            for (const Row& other : rows) width = std::max(width, display_width(other.cells[column]));
            const int blanks = width + 2 - display_width(row.cells[column]);
            text += row.cells[column] + std::string(static_cast<size_t>(blanks), ' ');
        }
        text += row.cells[3] + "\n" + row.below;
    }
    return text;
}

// --- show ---

struct Shown {
    std::string name;
    std::string_view status;
    bool on{};
    std::optional<SourceRecord> source;
    extensions::mods::ModParts parts;  // without a mod: it's broken
    std::string error;
};

std::string show_as_json(const Shown& shown) {
    const auto& [mod, connections, servers, contents, problem] = shown.parts;
    std::string text;
    json::Writer out(text);
    auto texts = [&](std::string_view key, const std::vector<std::string>& all) {
        out.key(key).begin_array();
        for (const std::string& item : all) out.value(item);
        out.end_array();
    };
    auto some = [](const std::string& item) { return item.empty() ? std::nullopt : std::optional(item); };
    out.begin_object().member("kind", "mod_show").member("name", shown.name);
    write_or_null(out, "version", mod ? std::optional(mod->manifest.version) : std::nullopt);
    out.member("status", shown.status).member("on", shown.on);
    out.member("description", mod ? mod->manifest.description : std::string());
    write_source(out, shown.source);
    write_or_null(out, "path", mod ? std::optional(mod->folder) : std::nullopt);
    write_or_null(out, "error", some(shown.error));
    out.key("providers").begin_array();
    for (const auto& connection : extensions::mods::summaries(connections)) {
        out.begin_object().member("name", connection.name).member("protocol", connection.protocol);
        out.member("base_url", connection.base_url);
        if (connection.command.empty())
            out.key("command").null();
        else
            texts("command", connection.command);
        out.key("sends").begin_array();
        for (const auto& header : connection.headers)
            out.begin_object().member("env", header.variable).member("header", header.name).end_object();
        out.end_array().end_object();
    }
    out.end_array();
    texts("skills", contents.skills.listed);
    out.member("skills_more_count", contents.skills.more).key("profiles").begin_array();
    for (const auto& profile : contents.profiles.listed)
        out.begin_object()
            .member("name", profile.name)
            .member("permission_mode_ignored", profile.sets_permission_mode)
            .end_object();
    out.end_array().member("profiles_more_count", contents.profiles.more);
    texts("themes", contents.themes.listed);
    out.member("themes_more_count", contents.themes.more).key("mcp").begin_array();
    for (const auto& server : extensions::mods::summaries(servers)) {
        const std::vector<std::string>& command = server.command;
        out.begin_object().member("name", server.name).member("transport", server.transport);
        write_or_null(out, "command", command.empty() ? std::nullopt : std::optional(command[0]));
        texts("args", {command.begin() + !command.empty(), command.end()});
        write_or_null(out, "url", some(server.url));
        texts("variables", server.variables);
        out.key("headers").begin_array();
        for (const auto& header : server.headers) {
            out.begin_object().member("name", header.name);
            write_or_null(out, "env", some(header.variable));
            out.end_object();
        }
        out.end_array().end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string show_as_text(const Shown& shown) {
    std::string text = fmt::format("{}\n  status       {}\n", short_line(shown.name, 128), shown.status);
    auto row = [&](std::string_view label, std::string_view value, size_t bytes) {
        const std::string cell = short_line(value, bytes);
        if (!cell.empty()) text += fmt::format("  {:<13}{}\n", label, cell);
    };
    const auto& mod = shown.parts.mod;
    if (mod) row("version", mod->manifest.version, 128);
    if (mod) row("description", mod->manifest.description, 512);
    if (shown.source) {
        row("source", shown_source(shown.source->source), 1024);
        row("ref", shown.source->ref.value_or(""), 256);
        row("commit", shown.source->commit.value_or(""), 64);
    }
    if (mod) row("path", mod->folder, 1024);
    row("error", shown.error, 256);
    return mod ? text + describe_parts(shown.parts) : text;
}

Result<int> fail_to_show(const Context& context, bool json, std::string_view code, std::string_view why,
                         std::string_view verb = {}) {
    if (!json) return context.refuse(verb, {code, std::string(why)});
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("kind", "mod_show")
        .member("error", why)
        .member("code", code)
        .end_object();
    TRY(write_out(text + "\n"));
    return 1;
}

}  // namespace

Result<int> run_list(const Context& context, bool json) {
    const InstalledMods found = TRY(list_installed(context.mods));
    std::string text =
        json ? list_as_json(found)
        : found.mods.empty()
            ? fmt::format("No mods installed. Add one with: {} add <folder|url>\n", context.prefix())
            : list_as_table(found);
    if (found.over_limit && !json)
        text += fmt::format("More than {} mods are installed; extra mods were skipped.\n", kMostMods);
    TRY(write_out(text));
    return 0;
}

Result<int> run_show(const Context& context, const std::string& name, bool json) {
    if (!is_mod_name(name))
        return fail_to_show(context, json, "ModNotFound",
                            "Mod name must use lowercase letters, digits, and hyphens only.");
    auto mod = hold_mod(context.mods, name, context.cancel, Which::any);
    if (!mod && mod.error() == "Cancelled") return std::unexpected(mod.error());
    if (!mod && mod.error() == "Removed")
        return fail_to_show(
            context, json, "ModNotFound",
            fmt::format("No mod named {}. Run {} list to see installed mods.", name, context.prefix()));
    if (!mod && mod.error() == "Busy")
        return fail_to_show(context, json, "ModBusy",
                            fmt::format("another zelk is changing mod '{}'; try again.", name), "show");
    auto folder = open_mods(context.mods);
    const bool on = folder && folder->exists(name).value_or(false);
    Shown shown{.name = name,
                .status = mod ? on ? "on" : "off" : "broken",
                .on = on,
                .source = {},
                .parts = {},
                .error = {}};
    shown.source = source_of(context.mods + "/" + (on ? name : off_link(name)));
    if (mod) {
        shown.parts = extensions::mods::parts_of(*std::move(mod));
        shown.error = shown.parts.problem;
    } else {
        shown.error = fault_text(mod.error().name);
    }
    TRY(write_out(json ? show_as_json(shown) : show_as_text(shown)));
    return shown.parts.mod ? 0 : 1;
}

}  // namespace zelk::cli::mods
