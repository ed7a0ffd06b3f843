/*
 * Changes what zelk trusts: run_trust and run_untrust for a whole folder with its hooks and the
 * servers in .mcp.json, run_switch for one hook. Each saves first and reports after, so a text
 * that says something was saved is written only once no step has failed. Hooks and servers are
 * separate steps when trust is taken back, and the second can fail after the first has been done;
 * servers_failed tells that case apart. The other errors pass through edit_failed or
 * switch_failed, which turn them into codes and sentences.
 */
#include <fmt/format.h>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/hooks/context.h"
#include "engine/config/write_settings.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/hooks/trust_store.h"

namespace zelk::cli::hooks {
namespace {

using extensions::FolderBrings;
using extensions::FolderRefusal;
using extensions::HookTrustRequest;

std::string trust_path() { return state_path(extensions::kTrustFile); }

// Turns an error into a code for programs and a sentence for people. An error that isn't named
// here ends as TrustFileNotSaved, without its cause, so a new kind of error needs its own line to
// be told apart.
Result<int> edit_failed(const Context& context, const Error& error) {
    if (error == "TrustRefused")
        return context.fail("TrustFileRefused", "The trust file was refused: zelk could not read it");
    if (error == "HooksChanged")
        return context.fail("HooksChanged", "a hook file changed while zelk read it; run the command again");
    if (error == "ServersChanged")
        return context.fail("ServersChanged", ".mcp.json changed while zelk read it; run the command again");
    if (error == "TrustFileBusy") return context.fail("TrustFileBusy", "the trust file is busy; try again");
    return context.fail("TrustFileNotSaved", "could not save the trust file");
}

// Of one hook, whoever switched it reads what went wrong.
Result<int> switch_failed(const Context& context, std::string_view step, const Error& error) {
    // Only TrustFileNotSaved is told with its cause here; the others read as they do for a whole
    // folder. step is the verb of the sentence, "lock" or "save", and for a lock the error's own
    // text is shown instead of a reason made from it.
    if (error != "TrustFileNotSaved") return edit_failed(context, error);
    return context.fail(error.text, fmt::format("could not {} the trust file: {}", step,
                                                step == "lock" ? error.text : error_reason(error.text)));
}

// The break and the return after the switch serve inside_profile, and give the function an answer
// for every value.
std::string_view words_for(FolderRefusal refusal) {
    switch (refusal) {
        case FolderRefusal::filesystem_root: return "zelk doesn't trust the filesystem root as a whole.";
        case FolderRefusal::holds_home:
            return "zelk doesn't trust a folder that holds your home folder as a whole.";
        case FolderRefusal::inside_profile: break;
    }
    return "zelk doesn't trust a folder inside its profile as a whole.";
}

// For when the hooks' part is done and the servers' part failed. done must say both halves, as in
// "trusted the hooks, but could not trust", since the hooks' change stays in place.
Result<int> servers_failed(const Context& context, std::string_view done, std::string_view why) {
    return context.fail("McpTrustNotSaved", fmt::format("{} the servers in .mcp.json: {}", done, why));
}

// Tells what trust_folder was given, from the same look at the folder, not from a second one.
// "trusted" is a flat list of all ids, while "files" has the same hooks under their files with
// event, matcher and command. "mcp" says whether the folder brings servers at all.
std::string trusted_json(const Context& context, const FolderBrings& brings) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", context.kind).key("trusted").begin_array();
    for (const HookTrustRequest::File& file : brings.hooks.files)
        for (const auto& hook : file.group.hooks) out.value(hook->id);
    out.end_array().member("file", trust_path()).member("folder", context.workspace);
    out.key("files").begin_array();
    for (const HookTrustRequest::File& file : brings.hooks.files) {
        out.begin_object().member("path", file.group.file).key("hooks").begin_array();
        for (const auto& hook : file.group.hooks) {
            out.begin_object().member("id", hook->id).member("event", extensions::event_name(hook->event));
            write_or_null(out, "matcher", hook->matcher_text);
            out.member("command", extensions::command_text(hook->command)).end_object();
        }
        out.end_array().end_object();
    }
    out.end_array().member("mcp", !brings.servers.servers.empty());
    write_servers(out, brings);
    out.end_object();
    return text + "\n";
}

}  // namespace

// Writes a key, so the caller must have an object open. Without servers the member is still there,
// as an empty array.
void write_servers(json::Writer& out, const FolderBrings& brings) {
    out.key("servers").begin_array();
    for (const auto& [name, does] : brings.servers.servers)
        out.begin_object().member("name", name).member("does", does).end_object();
    out.end_array();
}

// Looks at the folder once and uses that one look for the checks, the trust and the report, so
// they all speak of the same files. Refusals come first, and nothing has been saved when one of
// them ends the run.
Result<int> run_trust(const Context& context) {
    const FolderBrings brings = extensions::look_at_folder(context.workspace);
    if (brings.refused) return context.fail("FolderRefused", std::string(words_for(*brings.refused)));
    if (brings.hooks.trust_file_refused) return edit_failed(context, Error{"TrustRefused", {}});
    // Whoever showed the folder to a person passes on the fingerprint of what was shown. If it
    // differs from this look, the person would be trusting files they haven't seen, so the run
    // ends before trust_folder. Without the variable, or with an empty one, nothing is compared.
    const std::string_view seen = environment_variable(kSeen);
    if (!seen.empty() && seen != brings.fingerprint())
        return context.fail("HooksChanged",
                            "This folder's files have changed since they were shown. Look at them again.");
    const auto trusted = extensions::trust_folder(brings);
    // This error must be caught before the general one below: edit_failed would call it a trust
    // file that couldn't be saved, though the hooks are trusted by then.
    if (!trusted && trusted.error() == "ServersNotTrusted")
        return servers_failed(context, "trusted the hooks, but could not trust", trusted.error().text);
    if (!trusted) return edit_failed(context, trusted.error());
    const std::string folder = shown_path(context.workspace), rows = extensions::rows_of(brings);
    std::string text;
    if (context.json) {
        text = trusted_json(context, brings);
    } else if (rows.empty()) {
        text = "No hooks in this folder wait for trust: " + folder + "\n";
    } else {
        text = "Trusted this folder: " + folder + "\n" + rows;
        if (!brings.servers.servers.empty())
            text += "Trusted the servers in .mcp.json, and those that come or change there later.\n";
        text += "Saved to " + shown_path(trust_path()) + ".\n";
    }
    TRY(write_out(text));
    return 0;
}

// Takes back the hooks' trust first and then the servers' approval. If the second step fails, the
// first isn't undone, and the message says so.
Result<int> run_untrust(const Context& context) {
    const auto withdrawn = extensions::untrust_hooks(context.workspace);
    if (!withdrawn) return edit_failed(context, withdrawn.error());
    const auto saved = config::write_settings(config::McpChange{
        .workspace = context.workspace, .action = config::McpChange::Action::revoke_all, .server = {}});
    if (!saved)
        return servers_failed(context, "took back the hooks' trust, but could not take back",
                              saved.error().name);
    // Either step can find nothing to take back. With hooks withdrawn but no servers approved,
    // removed is true and "mcp" false; if both are false, the answer is that the folder wasn't
    // trusted, still with status 0.
    const bool servers = saved->approval_withdrawn, removed = *withdrawn || servers;
    const std::string folder = shown_path(context.workspace), file = shown_path(trust_path());
    std::string text;
    if (context.json) {
        json::Writer(text)
            .begin_object()
            .member("kind", context.kind)
            .member("folder", context.workspace)
            .member("removed", removed)
            .member("mcp", servers)
            .member("file", trust_path())
            .end_object();
        text += "\n";
    } else if (!removed) {
        text = "This folder was not trusted: " + folder + ".\n";
    } else if (servers) {
        text =
            "Removed the trust of this folder: its hooks and the servers in .mcp.json. They wait for trust "
            "again in " +
            folder + ". Saved to " + file + ".\n";
    } else {
        text = "Removed the trust of this folder: " + folder + ". Its hooks wait for trust again. Saved to " +
               file + ".\n";
    }
    TRY(write_out(text));
    return 0;
}

// Enables or disables one hook without touching its trust. The entry pairs the id with the
// workspace, so the same id in another folder isn't affected.
Result<int> run_switch(const Context& context, const std::string& id, bool off) {
    auto edit = extensions::TrustEdit::open();
    if (!edit) return switch_failed(context, "lock", edit.error());
    const extensions::HookTrustStore::Disabled entry{context.workspace, id};
    // One that is gone can still be taken off the list.
    const bool known = contains(context.set.hooks, id,
                                [](const extensions::HookSet::Hook& hook) { return hook.definition->id; }) ||
                       (!off && contains(edit->store.disabled, entry));
    // An id that is on the disabled list but no longer in the set is known when enabling and
    // unknown when disabling. That way old entries can be removed, but none is made for a hook
    // that doesn't exist.
    if (!known) return context.unknown_hook(id);
    // Saves only if disable returns true. Otherwise the file is left alone and the answer below is
    // the same as after a save.
    if (edit->store.disable(entry, off))
        if (auto saved = edit->save(); !saved) return switch_failed(context, "save", saved.error());
    std::string text;
    if (context.json) {
        json::Writer(text)
            .begin_object()
            .member("kind", context.kind)
            .member("id", id)
            .member("disabled", off)
            .member("file", trust_path())
            .end_object();
        text += "\n";
    } else {
        text = (off ? "Disabled hook " : "Enabled hook ") + printable(id) + " for this workspace. Saved to " +
               shown_path(trust_path()) + ".\n";
    }
    TRY(write_out(text));
    return 0;
}

}  // namespace zelk::cli::hooks
