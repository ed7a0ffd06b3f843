/*
 * Lists sessions: saved ones a page at a time, or the live ones, as JSON or as a table. The flags
 * are read into one set of options, the workspace is settled from them, and then one of the two
 * lists is fetched and printed. A page that has more behind it yields a cursor made from its last
 * entry, and a later run hands that back to continue. The two renderings work only on the page
 * they are given, so they can be called without a store.
 */
#include "engine/cli/sessions/saved_list.h"

#include <fmt/format.h>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/sessions/convert.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/sessions/live_list.h"
#include "engine/cli/usage_error.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

constexpr std::string_view kUntitled = "Untitled session";

// The limit of 100 is both the default and the highest that read_options accepts.
struct Options {
    bool all = false, json = false, live = false;
    uint64_t limit = 100;
    std::optional<sessions::SessionListCursor> cursor;
    std::string_view paging_flag;  // the first that was given
};

// Nothing: the words make no sense.
std::optional<Options> read_options(const Invocation& invocation) {
    // A leading "ls" is dropped, so `zelk sessions ls --all` means the same as `zelk sessions
    // --all`.
    std::span<const std::string> words = invocation.words;
    if (!words.empty() && words[0] == "ls") words = words.subspan(1);
    Options options;
    FlagReader reader(invocation.command.flags, words);
    while (auto item = reader.next()) {
        if (item->flag == "--all") options.all = true;
        if (item->flag == "--json") options.json = true;
        if (item->flag == "--live") options.live = true;
        // An item without a flag is a plain word, and this command takes none.
        if (item->flag.empty()) return {};
        if (item->flag != "--limit" && item->flag != "--cursor") continue;
        // Kept for the message that refuses paging together with --live. With a repeated flag the
        // last value counts, but the name stays that of the first.
        if (options.paging_flag.empty()) options.paging_flag = item->flag;
        if (item->flag == "--limit") {
            auto limit = config::parse_count(item->value);
            // Values out of range are refused and not clamped: 0 and 101 both end in a usage
            // error.
            if (!limit || *limit < 1 || *limit > 100) return {};
            options.limit = *limit;
        } else {
            auto cursor = sessions::decode_list_cursor(item->value);
            if (!cursor) return {};
            options.cursor = std::move(*cursor);
        }
    }
    // The loop can also end because of a word the reader couldn't take, so the problem is asked
    // for after it.
    return reader.problem() ? std::nullopt : std::optional(std::move(options));
}

// Needs both time and id of the last entry, since two sessions can share a time. An entry "a"
// updated at 1700000000005 gives "v1:1700000000005:a". The check for an empty page also keeps
// back() from being called on nothing.
std::optional<std::string> next_cursor(const sessions::SessionListPage& page) {
    if (!page.has_more || page.entries.empty()) return {};
    const sessions::CatalogEntry& last = page.entries.back();
    return sessions::encode_list_cursor({last.updated_at_ms, last.id});
}

// The result may point into the entry, so it must not outlive it.
std::string_view title_of(const sessions::CatalogEntry& entry) {
    return entry.title.empty() ? kUntitled : std::string_view(entry.title);
}

Result<SavedList> read_list(const Options& options, const std::optional<std::string>& workspace) {
    // The home is checked before of_home() is dereferenced below; the other order would lose the
    // clear error.
    if (state_folder().empty()) return fail("HomeNotSet");
    auto store = sessions::SessionStore::of_home();
    return SavedList{TRY(sessions::list_sessions_page(*store, workspace, options.cursor, options.limit)),
                     options.all};
}

// Without a workspace the sessions of all workspaces are asked for. There is no paging here, which
// is why run_sessions refuses those flags first.
Result<int> list_live(const Options& options, const std::optional<std::string>& workspace) {
    auto live = state_folder().empty()
                    ? fail("HomeNotSet")
                    : sessions::live_sessions(*sessions::SessionStore::of_home(), workspace);
    if (!live) return report_session_error("sessions", session_command_error(live.error()), options.json);
    TRY(write_out(options.json ? live_list_json(*live)
                               : live_list_text(*live, options.all, listing_terminal())));
    return 0;
}

}  // namespace

std::string saved_list_json(const SavedList& list) {
    const sessions::SessionListPage& page = list.page;
    std::string out;
    json::Writer writer(out);
    writer.begin_object().member("kind", "sessions").member("count", page.entries.size());
    // An empty page with nothing skipped leaves these members out and is just
    // {"kind":"sessions","count":0,"sessions":[]}. If something was skipped they appear even
    // without entries, so that a reader can tell the two apart.
    if (!page.entries.empty() || page.skipped_invalid) {
        writer.member("skipped_invalid", page.skipped_invalid).member("has_more", page.has_more);
        // On the last page there is no cursor; the empty string put in its place is written as
        // null.
        write_or_null(writer, "next_cursor", next_cursor(page).value_or(""));
    }
    writer.key("sessions").begin_array();
    for (const sessions::CatalogEntry& entry : page.entries) {
        writer.begin_object().member("id", entry.id).member("title", title_of(entry));
        write_or_null(writer, "preview", entry.preview);
        write_or_null(writer, "workspace_root", entry.workspace_root);
        write_or_null(writer, "origin_workspace_root", entry.origin_workspace_root);
        writer.member("created_at_ms", entry.created_at_ms).member("updated_at_ms", entry.updated_at_ms);
        writer.member("history_len", entry.history_len);
        writer.member("conversation_language", entry.conversation_language).end_object();
    }
    writer.end_array().end_object();
    return out + "\n";
}

std::string saved_list_text(const SavedList& list, const ListingTerminal& terminal) {
    const sessions::SessionListPage& page = list.page;
    std::string_view where = list.all ? "in all workspaces" : "in this workspace";
    std::string skipped;
    // Built first because both the empty and the filled list end with it.
    if (page.skipped_invalid)
        skipped = styled(terminal, TextStyle::yellow,
                         fmt::format("Skipped {}; run `zelk doctor sessions` for recovery guidance",
                                     counted(page.skipped_invalid, "unreadable saved session"))) +
                  "\n";
    if (page.entries.empty())
        return fmt::format("No {}saved sessions {}.\n{}", page.skipped_invalid ? "readable " : "", where,
                           skipped);

    // With more pages behind it the heading begins with "Newest"; a complete list says ", newest
    // first" behind the count instead.
    std::string out = styled(terminal, TextStyle::bold,
                             fmt::format("{}{} {}", page.has_more ? "Newest " : "",
                                         counted(page.entries.size(), "saved session"), where));
    if (!page.has_more) out += styled(terminal, TextStyle::dim, ", newest first");
    out += "\n\n";

    // The title comes first because table() shortens only the first column. The workspace column
    // and its cell depend on the same flag and must stay together, as table() looks up a cell for
    // each column in every row.
    std::vector<TableColumn> columns = {{"TITLE"}, {"TURNS", true}, {"UPDATED"}, {"SESSION ID"}};
    if (list.all) columns.push_back({"WORKSPACE"});
    std::vector<TableRow> rows;
    for (const sessions::CatalogEntry& entry : page.entries) {
        std::vector<TableCell>& cells = rows.emplace_back().cells;
        cells = {{printable(title_of(entry))},
                 {std::to_string(entry.history_len)},
                 {time_ago(entry.updated_at_ms, terminal.now_ms), TextStyle::dim},
                 {printable(entry.id)}};
        // A session without a workspace of its own is shown with the one it came from.
        const std::string& workspace =
            entry.workspace_root.empty() ? entry.origin_workspace_root : entry.workspace_root;
        if (list.all) cells.push_back({display_path(workspace, terminal.home), TextStyle::dim});
    }
    out += table(terminal, columns, rows) + "\n";
    // The hint repeats --all because the next run reads its flags afresh, and without it would
    // list only the current workspace.
    if (auto cursor = next_cursor(page))
        out += hint_line(terminal, "More",
                         fmt::format("zelk sessions {}--cursor {}", list.all ? "--all " : "", *cursor));
    out += hint_line(terminal, "Read a session", "zelk session <session id> --tail 5");
    out += hint_line(terminal, "Running now", "zelk sessions --live");
    return out + skipped;
}

Result<int> run_sessions(const Invocation& invocation) {
    // Has to come before read_options, which would refuse "convert" as a plain word.
    if (!invocation.words.empty() && invocation.words[0] == "convert")
        return run_sessions_convert(invocation);
    auto options = read_options(invocation);
    if (!options) return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    // Refused with a message that names the flag, in place of the general usage error, and with
    // exit status 2. With --json the error goes to standard output, where the caller reads the
    // answer.
    if (options->live && !options->paging_flag.empty()) {
        std::string message =
            "--live lists every live session, so it takes no " + std::string(options->paging_flag);
        if (options->json)
            TRY(write_out(json_error_line("sessions", message, "InvalidLocalSurfaceArgs")));
        else
            TRY(write_err("zelk sessions: " + message + "\n" + usage_line(invocation.command)));
        return 2;
    }
    // Left unset it stands for all workspaces. With --all the current folder isn't even asked for,
    // so a failure to find it can't stop that list.
    std::optional<std::string> workspace;
    if (!options->all) workspace = TRY(current_folder());
    if (options->live) return list_live(*options, workspace);
    auto list = read_list(*options, workspace);
    if (!list) return report_session_error("sessions", session_command_error(list.error()), options->json);
    TRY(write_out(options->json ? saved_list_json(*list) : saved_list_text(*list, listing_terminal())));
    return 0;
}

}  // namespace zelk::cli
