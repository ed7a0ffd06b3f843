/*
 * Holds the command line of zelk as constant data: names, aliases, usage lines, flags,
 * subcommands, notes, and the function that runs each command. The rows of kCommands refer to the
 * smaller tables, which therefore stand above it and live as long as the program. commands hands
 * out the whole table, find_command takes a typed word to its row, and suggest_command looks for a
 * name close to a mistyped one. Both lookups read names and aliases through any_word, and both
 * leave out mod while mods are turned off.
 */
#include "engine/cli/command_table.h"

#include <algorithm>
#include <array>

#include "base/text/nearest_name.h"
#include "engine/cli/accounts/login.h"
#include "engine/cli/accounts/logout.h"
#include "engine/cli/accounts/teams.h"
#include "engine/cli/accounts/usage.h"
#include "engine/cli/acp/command.h"
#include "engine/cli/ask/command.h"
#include "engine/cli/completion.h"
#include "engine/cli/config_command.h"
#include "engine/cli/crew_command.h"
#include "engine/cli/doctor/command.h"
#include "engine/cli/draft_command.h"
#include "engine/cli/help.h"
#include "engine/cli/hooks/command.h"
#include "engine/cli/import_command.h"
#include "engine/cli/mcp/command.h"
#include "engine/cli/memory_command.h"
#include "engine/cli/mods/command.h"
#include "engine/cli/provider_commands.h"
#include "engine/cli/remote_command.h"
#include "engine/cli/replay/command.h"
#include "engine/cli/sessions/inspect.h"
#include "engine/cli/sessions/saved_list.h"
#include "engine/cli/slack/command.h"
#include "engine/cli/status_report.h"
#include "engine/cli/telegram_command.h"
#include "engine/cli/theme/command.h"
#include "engine/cli/tides_command.h"
#include "engine/cli/upgrade.h"
#include "engine/cli/workspace_command.h"
#include "engine/config/early_settings.h"

namespace zelk::cli {
namespace {

// Tables that share their first rows are put together by the compiler: nothing runs before main.
template <typename T, size_t A, size_t B>
constexpr std::array<T, A + B> joined(const T (&first)[A], const T (&second)[B]) {
    // The array is made first and filled afterwards, so T needs a default constructor and an
    // assignment that work at compile time. With the 15 rows of kRequestFlags and the one row of
    // kOnlyPrFlags, the loops fill 0 to 14 and then 15. The rows are copies, but their texts still
    // point to the same literals.
    std::array<T, A + B> all;
    for (size_t i = 0; i < A; ++i) all[i] = first[i];
    for (size_t i = 0; i < B; ++i) all[A + i] = second[i];
    return all;
}

// Fixed values of a flag are one string with a single space between them. The descriptions of
// --permission-mode and RUN_FLAGS spell out the same modes by hand, so a new mode has to be added
// there too.
constexpr std::string_view kModes = "ask auto full-access";
// These are the built-in names alone. The flag's description also allows a configured name, so
// this list must not be used to refuse other values.
constexpr std::string_view kProviders = "gateway google codex grok";

// Shared by commands and subcommands that have no flag besides --json, and copied into kForkFlags.
// A change of its text shows in the help of all of them, so wording for a single command needs a
// row of its own, as in kSlackFlags.
constexpr FlagSpec kJson[] = {{"--json", "Emit machine-readable JSON instead of text"}};

// ask, pr and issue all begin with these rows, joined to their own, which is why the texts speak
// of "this request". A flag added here reaches the three tables at once, but not their usage
// lines, which come from RUN_FLAGS and ORDER_FLAGS, and not acp, which has its own rows.
constexpr FlagSpec kRequestFlags[] = {
    {"--permission-mode <mode>", "Set the permission mode for this request: ask, auto, or full-access",
     kModes},
    {"--ask", "Ask before each action that needs permission"},
    {"--auto", "Automatically review unresolved permission requests"},
    {"--full-access", "Disable zelk permission checks"},
    {"--yolo", "Alias for --full-access"},
    {"--provider <name>",
     "Override the model provider for this request (gateway, google, codex, grok, or a configured name), and "
     "keep it for the session's later runs",
     kProviders},
    {"--model <id>", "Override the model for this request, and keep it for the session's later runs"},
    {"--effort <level>",
     "Override the reasoning effort for this request, and keep it for the session's later runs"},
    {"--fast",
     "Enable Fast mode for this request when the model supports it, and keep it for the session's later "
     "runs"},
    {"--no-fast", "Disable Fast mode for this request, and keep it for the session's later runs"},
    {"--ultrafast",
     "Request Ultrafast mode for this request when the model supports it, and keep it for the "
     "session's later runs"},
    {"--no-ultrafast", "Disable Ultrafast mode for this request, and keep it for the session's later runs"},
    {"--provider-order <a,b,...>", "Prefer these gateway providers in order for this request"},
    {"--provider-strict", "Restrict this request to only the providers in --provider-order"},
    {"--no-provider-strict", "Clear the provider restriction for this request"}};

// A form holds the flag and, after a space, its value, written in capitals or in angle brackets.
// Brackets can be nested, as in --resume <last|<id>|<folder>>, so code that takes a form apart
// can't stop at the first closing one. --resume-id names its fields because it sets use_instead
// and leaves out what may stand between. The bare -- is a row like the others, though it only ends
// the flags.
constexpr FlagSpec kOnlyAskFlags[] = {
    {"--image PATH", "Attach an image file; repeat for multiple images"},
    {"--system TEXT", "Replace the built-in system prompt for this request"},
    {"--json", "Emit machine-readable JSON instead of text"},
    {"--stream-events", "Stream JSON Lines lifecycle events on stdout as they happen"},
    {"--quiet", "Suppress assistant output"},
    {"--prompt-permissions", "Prompt for Y/N permission approval when stdin is a TTY"},
    {"--timeout <seconds>", "Time limit for each shell command the agent runs"},
    {"--config <key=value>",
     "Override a setting for this request, with the keys zelk config set takes; repeatable"},
    {"--no-save", "Do not save the session; incompatible with --resume"},
    {"--no-color",
     "Render TTY output without colors or hyperlinks; NO_COLOR or TERM=dumb also turns color off"},
    {"--resume <last|<id>|<folder>>",
     "Continue the last session, a session by id, or a session's folder, in the folder that session last "
     "worked in"},
    {.form = "--resume-id <id>",
     .description = "Continue a session by exact id",
     .use_instead = "use --resume <id>"},
    {"--", "Treat every following argument as prompt text"}};
// Has 28 rows, 15 shared and 13 of ask's own, so --image is at index 15. It is a named constant
// because the row of ask only refers to it: a temporary would be gone.
constexpr auto kAskFlags = joined(kRequestFlags, kOnlyAskFlags);

// A comma ends a note. Neighbouring literals without one become a single string, so a lost comma
// merges two notes without an error, and each piece that goes on needs its own space at the end.
// The notes also promise programs key names, the 4096-byte cut and the exit status. Nothing ties
// these words to the code that writes the output, so both have to be changed together.
constexpr std::string_view kAskNotes[] = {
    "The prompt may be passed as arguments or piped on stdin when no prompt args are given.",
    "TTY stdout uses the Minimal transcript presentation; redirected stdout emits raw assistant Markdown.",
    "Operational progress and diagnostics are written to stderr. JSON `output` keeps accumulated assistant "
    "Markdown; `final_output` contains only the completed final response, or an empty string when absent. "
    "When a failed run produced partial text with no completed final response, `partial` is `true`.",
    "The exit status is 0 only when the turn came to its end. One that a limit or a hook cut short, or that "
    "brought no answer, ends with 1, and `error` says why.",
    "JSON usage sums reported main-agent input_tokens and output_tokens, including with --no-save; "
    "unreported counts are null. cache_read_tokens and cache_write_tokens appear only when the "
    "provider reports them. Subagent usage and dollar spend are excluded.",
    "JSON subagents appears only when a subagent did work in this request. It lists each one in the order it "
    "first ran, with its name, id, and usage in the same shape, counted for this request alone. zelk session "
    "<session_id>/<name> reads one and prints the same id.",
    "Each JSON tool_calls entry has its call_id, its arguments with secrets masked and each string cut after "
    "4096 bytes, started_at and ended_at in UTC, and duration_ms. result holds the first 4096 bytes of what "
    "the model read, masked, with its full size in bytes and whether it was truncated. --stream-events "
    "tool_start lines add arguments and started_at, and tool_end lines add ended_at and duration_ms.",
    "--system replaces only the built-in base prompt for this request; tool, skill, project, and runtime "
    "context still apply.",
    "With --prompt-permissions, JSON and quiet requests may prompt on stderr only when stdin is a TTY."};

// The first 12 rows have the same flags in the same order as kRequestFlags, but speak of the
// sessions a server starts. They are written out since joined would bring the request's wording
// along. The three flags about the order of providers are left out, and the usage line of acp
// leaves out ORDER_FLAGS to match.
constexpr FlagSpec kAcpFlags[] = {
    {"--permission-mode <mode>",
     "Set the permission mode for sessions this server starts: ask, auto, or full-access", kModes},
    {"--ask", "Ask before each action that needs permission"},
    {"--auto", "Automatically review unresolved permission requests"},
    {"--full-access", "Disable zelk permission checks"},
    {"--yolo", "Alias for --full-access"},
    {"--provider <name>",
     "Override the model provider for sessions this server starts (gateway, google, codex, grok, or a "
     "configured name)",
     kProviders},
    {"--model <id>", "Override the model for sessions this server starts"},
    {"--effort <level>", "Override the reasoning effort for sessions this server starts"},
    {"--fast", "Enable Fast mode for sessions this server starts when the model supports it"},
    {"--no-fast", "Disable Fast mode for sessions this server starts"},
    {"--ultrafast", "Request Ultrafast mode for sessions this server starts when the model supports it"},
    {"--no-ultrafast", "Disable Ultrafast mode for sessions this server starts"},
    {"--log-file <path>", "Write ACP logs to a file"}};

// An array even for a single row, because joined takes two arrays. pr and issue each have their
// own --create, as its text names what gets published.
constexpr FlagSpec kOnlyPrFlags[] = {{"--create", "Publish the drafted pull request via the GitHub CLI"}};
constexpr auto kPrFlags = joined(kRequestFlags, kOnlyPrFlags);
constexpr std::string_view kPrNotes[] = {
    "Must run inside a git repository. Without --create, the drafted PR is printed only."};

constexpr FlagSpec kOnlyIssueFlags[] = {{"--create", "Publish the drafted issue via the GitHub CLI"}};
constexpr auto kIssueFlags = joined(kRequestFlags, kOnlyIssueFlags);

// Used in two places: on the rows for brantel and google, and on the login command itself, so the
// flag is also known when no account is named. The other accounts have no flags.
constexpr FlagSpec kLoginFlags[] = {
    {"--api-key", "Paste an API key instead of signing in through the browser"}};
// Subcommand rows name no function. Only the command's row has run, so run_login gets every one of
// these words, and a new row here does nothing until that function handles it. The same goes for
// the other subcommand tables.
constexpr SubcommandSpec kLogin[] = {
    {"brantel", "Brantel Sorvane (the default when zelk can't ask in a terminal)", kLoginFlags},
    {"google", "Sign in with Google (AI Ultra), or paste a Gemini API key with --api-key", kLoginFlags},
    {"codex", "ChatGPT subscription"},
    {"grok", "Grok subscription"},
    {"openrouter", "OpenRouter, in a browser on this computer"}};

// Of the accounts only google has this flag. The logout command lists it as well, so it also shows
// in the flags of the command as a whole.
constexpr FlagSpec kLogoutFlags[] = {{"--disconnect", "Also disconnect your Google Account from zelk"}};
constexpr SubcommandSpec kLogout[] = {{"brantel", "Brantel Sorvane (the default)"},
                                      {"google", "Google AI Ultra plan or Gemini API key", kLogoutFlags},
                                      {"codex", "ChatGPT subscription"},
                                      {"grok", "Grok subscription"}};
constexpr std::string_view kLogoutNotes[] = {
    "With google, zelk logout google signs out on this device only; pass --disconnect to also "
    "disconnect your Google Account from zelk.",
    "Disconnecting a Google Account and deleting local zelk data are separate."};

// Unlike the paragraphs of other notes, these are the lines of a small layout. The spaces at the
// front and between the columns belong to the text, and joining or wrapping the lines would lose
// the alignment. The modes are those of kModes, written out once more.
constexpr std::string_view kPermissionsNotes[] = {
    "Modes:",
    "  ask          Prompt before sensitive tool calls",
    "  auto         Apply rules, then review unresolved sensitive tool calls (default)",
    "  full-access  Disable zelk permission checks",
    "",
    "Change the mode from the interactive shell with `/permissions [ask|auto|full-access|reset]`,",
    "and manage persistent allow rules with `/allowlist`."};

// The row for --connect sets a late field, so it names its fields; C++ doesn't let named and
// positional fields mix within one row. It has no description, as it is marked hidden.
constexpr FlagSpec kMcpListFlags[] = {{"--json", "Emit machine-readable JSON instead of text"},
                                      {.form = "--connect", .hidden = true}};
// --profile has no description, only the advice to use --global. kMcpRemoveFlags repeats the first
// three rows, so a change to where servers are kept belongs in both tables.
constexpr FlagSpec kMcpAddFlags[] = {
    {"--global", "Use mcp.json in the zelk profile (~/.zelk, or $ZELK_HOME), the default"},
    {.form = "--profile", .use_instead = "use --global"},
    {"--project", "Use the project's .mcp.json"},
    {"--env <KEY=VALUE>", "Set an environment variable for a command server"},
    {"--header <KEY=VALUE>", "Send a header to an HTTP server"},
    {"--no-login", "Don't sign in to an HTTP server that needs a login"}};
constexpr FlagSpec kMcpRemoveFlags[] = {
    {"--global", "Use mcp.json in the zelk profile (~/.zelk, or $ZELK_HOME), the default"},
    {.form = "--profile", .use_instead = "use --global"},
    {"--project", "Use the project's .mcp.json"}};
constexpr FlagSpec kMcpLoginFlags[] = {{"--no-browser", "Print the sign-in address instead of opening it"}};
constexpr FlagSpec kMcpApproveFlags[] = {{"--all", "Approve every project server"}};
// The first word isn't unique here: "add" begins two rows and "call" begins four. Code that looks
// up a subcommand by its first word has to expect several matches. The flags of adding are on "add
// NAME URL" alone, the first of its two rows, and "add slack" has none.
constexpr SubcommandSpec kMcp[] = {
    {"list", "List configured servers; starts none", kMcpListFlags},
    {"show NAME", "Connect to a server: status, version, and tools", kJson},
    {"add NAME URL", "Add an HTTP server, or a command after --", kMcpAddFlags},
    {"add slack", "Add Slack's server"},
    {"remove NAME", "Remove a server and its login", kMcpRemoveFlags},
    {"login NAME", "Sign in to an HTTP server", kMcpLoginFlags},
    {"logout NAME", "Sign out and delete the login"},
    {"approve NAME", "Approve a project server from .mcp.json", kMcpApproveFlags},
    {"reject NAME", "Reject a project server"},
    {"call TOOL [JSON | -]", "Run an MCP tool from a command zelk's shell tool runs"},
    {"call list SERVER", "List a server's tools"},
    {"call search QUERY...", "Find the tools that match QUERY"},
    {"call help TOOL", "Show a tool's arguments"}};

// Only the forms are given, here and in kHookLogFlags, so whatever prints flags has to cope with
// one that has no description.
constexpr FlagSpec kHookTestFlags[] = {{"--match <value>"}, {"--input <json>"}, {"--json"}};
constexpr FlagSpec kHookLogFlags[] = {{"--limit <n>"}, {"--json"}};
// "trust" and "untrust" act on the whole folder, while "enable" and "disable" take the ID of a
// single hook. "test" is the row to be careful with: by its own text it runs the matching commands
// for real, even those that aren't trusted.
constexpr SubcommandSpec kHook[] = {
    {"list", "List the hooks for this workspace and whether each runs", kJson},
    {"show ID", "Show one hook: its event, matcher, command, file, and trust", kJson},
    {"trust", "Trust this folder's hooks and your own new or changed hook files, after a list of each hook",
     kJson},
    {"untrust", "Remove this folder's trust, so its hooks and the servers in .mcp.json wait for trust again",
     kJson},
    {"enable ID", "Let a disabled hook run again in this workspace", kJson},
    {"disable ID", "Stop a hook from running in this workspace", kJson},
    {"test EVENT",
     "Run the matching hooks for an event on a sample input, trusted or not, and show what they "
     "answered; the hook commands really run",
     kHookTestFlags},
    {"log", "Show the most recent hook runs: the event, how many hooks ran, and what they decided",
     kHookLogFlags}};
constexpr std::string_view kHookNotes[] = {
    "A folder's hooks run only after you trust the folder, and your own hook files only after you approve "
    "them.",
    "A change to a hook file stops its hooks until you trust them again.",
    "A folder's trust covers the scripts its hooks run: a changed script runs without asking again."};

// The order matters: kYes takes the first row by its position. The mod command shows both flags,
// whereas its subcommands get either kYes or the shared kJson.
constexpr FlagSpec kModFlags[] = {{"--yes", "Skip the install or update confirmation prompt"},
                                  {"--json", "Print JSON output for list or show"}};
// A view of the first row, --yes, without a copy. A row put before it in kModFlags would change
// the flag of "add" and "update" without any error.
constexpr auto kYes = std::span(kModFlags).first(1);
// The short forms on and off are told only in the descriptions. They are no aliases in the sense
// of CommandSpec, so any_word doesn't see them.
constexpr SubcommandSpec kMod[] = {{"list", "List installed mods", kJson},
                                   {"show NAME", "Show details for an installed mod", kJson},
                                   {"add SOURCE", "Install a mod from a folder or git URL[@ref]", kYes},
                                   {"update [NAME]", "Update one mod, or every installed mod", kYes},
                                   {"enable NAME", "Enable an installed mod (alias: on)"},
                                   {"disable NAME", "Disable an installed mod (alias: off)"},
                                   {"remove NAME", "Remove an installed mod"}};

constexpr SubcommandSpec kModels[] = {{"ls", "List available models (default)", kJson}};

// Shared by the doctor command and each of its areas. The flags apply to the whole check,
// whichever area they follow, so every row offers the same set.
constexpr FlagSpec kDoctorFlags[] = {
    {"--all", "Check every area"},
    {"--json", "Emit machine-readable JSON instead of text"},
    {"--fix", "Check sessions, and remove old terminal and side folders whose session is gone"},
    {"--deep", "Check sessions, reading every saved file of each one, with no time limit; slower"}};
// These words are areas, and unlike the subcommands of other commands several can be given at
// once, as in "zelk doctor mcp sessions". A new area needs its row here; the usage line says only
// <area...> and can stay.
constexpr SubcommandSpec kDoctor[] = {
    {"install", "This zelk and any other zelk on PATH", kDoctorFlags},
    {"config", "Settings, .zelk.json, env values, hooks", kDoctorFlags},
    {"auth", "Your credential, and the provider's model list", kDoctorFlags},
    {"mcp", "MCP config, and each approved server's tools", kDoctorFlags},
    {"sessions", "Your 64 newest saved sessions", kDoctorFlags},
    {"git", "Git, and gh for zelk pr and zelk issue", kDoctorFlags},
    {"skills", "Skill files that do not load", kDoctorFlags},
    {"themes", "Theme files that do not load", kDoctorFlags}};
constexpr std::string_view kDoctorNotes[] = {
    "Doctor checks only the areas you name, so it waits only on what you asked about:",
    "zelk doctor mcp sessions. auth and git ask a server, and mcp starts each approved server."};

constexpr FlagSpec kSessionFlags[] = {
    {"--id <id>", "Inspect a saved session by exact id"},
    {"--tail <1-1000>", "Show only the last turns, each under its own number"},
    {"--json", "Emit machine-readable JSON instead of text"}};
// kJson[0] copies the shared row at compile time, which works because kJson is constexpr and
// stands above. It saves a second --json text that could drift from the first.
constexpr FlagSpec kForkFlags[] = {{"--id <id>", "Copy a saved session by exact id"}, kJson[0]};
// An id, or an id with an agent's name, may stand where these words stand. Such values can't have
// a row, so only the usage line and the notes tell of them, and a word that finds no row here
// isn't an error by itself.
constexpr SubcommandSpec kSession[] = {
    {"last", "Inspect the current workspace session"},
    {"current", "Inspect the session of the zelk agent that runs this command"},
    {"resume [last|<id>|<folder>]", "Resume the latest workspace session or a session by id"},
    {"fork <last|id>", "Copy a saved or live session into a new session", kForkFlags},
    {"recover <id>", "Copy a recoverable corrupt session into a new session"}};
constexpr std::string_view kSessionNotes[] = {
    "<id>/<agent> reads a subagent by the name its parent gave it, and <id>/<agent>/<agent> that subagent's "
    "own; zelk sessions --live lists them.",
    "current reads the session that ZELK_SESSION_ID names, and below it the subagent that ZELK_AGENT names. "
    "zelk sets both for every command its agent runs.",
    "Reading takes no lock, so it works while another zelk has the session open. --tail shows finished "
    "turns; the one in progress is not saved yet."};

// Used by the sessions command and by its "ls", which is the default, so the flags are the same
// with and without that word. The table can't say which flags go together. The usage line does: it
// shows --limit and --cursor in the form without --live only.
constexpr FlagSpec kSessionsFlags[] = {
    {"--live", "List only the sessions a zelk process has open now, with their subagents"},
    {"--all", "List saved sessions across every workspace in this profile"},
    {"--limit <1-100>", "Set the maximum sessions returned per page"},
    {"--cursor <cursor>", "Continue from a prior sessions result"},
    {"--json", "Emit machine-readable JSON instead of text"}};
// The row of "convert" takes the plain kJson, as paging and --live belong to listing.
constexpr SubcommandSpec kSessions[] = {
    {"ls", "List saved sessions (default)", kSessionsFlags},
    {.form = "convert", .description = "Convert every session saved in the previous format", .flags = kJson}};
constexpr std::string_view kSessionsNotes[] = {
    "--live shows each session's state (working, idle, or unknown) and the model saved with it, with its "
    "subagents in a tree below it; zelk session <id>/<agent> reads one."};

// Not all of these rows are flags: "last", "<id>" and "<folder>" are values that --resume takes,
// listed so that the help explains them. Code that walks the flags of all commands therefore meets
// forms that don't begin with a dash.
constexpr FlagSpec kResumeFlags[] = {
    {"-r", "Short for --resume; with no value, choose a session from a picker"},
    {"last", "Resume the most recent session"},
    {"<id>", "Resume a session by id"},
    {"<folder>", "Resume a session by its folder"}};

// The periods stand twice, with bars in the form for people and with spaces in the third field as
// the list of fixed values. Both have to be changed together, and the default is told in the
// description alone. --channel of upgrade is built the same way.
constexpr FlagSpec kUsageFlags[] = {
    {"--period <today|7d|month>", "Select the period, in UTC days (default: month)", "today 7d month"},
    {"--json", "Emit machine-readable JSON instead of text"}};
constexpr std::string_view kUsageNotes[] = {
    "With Sorvane, reads its usage reports: with zelk login, your spend on the team and your budget; with an "
    "API key, that key's spend.",
    "With Codex, reads your ChatGPT plan's limits and activity; with Grok, your plan's allowance and "
    "credits.",
    "Finished days are cached under ~/.zelk and fetched at most once a day."};

constexpr FlagSpec kUpgradeFlags[] = {
    {"--channel <stable|dev>", "Select and remember the release channel", "stable dev"},
    {"--json", "Emit machine-readable JSON instead of text"}};

constexpr FlagSpec kReplayFlags[] = {{"--frames", "Render each captured frame"},
                                     {"--golden <path>", "Write the final rendered grid to a file"},
                                     {"--frames-dir <path>", "Write rendered frames to a directory"},
                                     {"--json", "Emit machine-readable JSON instead of text"}};
// That replay isn't listed follows from hidden on its row in kCommands, so the note would be wrong
// without it. find_command still finds the command, and suggest_command still offers it.
constexpr std::string_view kReplayNotes[] = {
    "Developer tool for reproducing terminal rendering bugs from ZELK_RECORD and ZELK_DEBUG_RECORD tapes. It "
    "is not listed in `zelk help`."};

// These rows have no flags of their own. --json is on the workspace command as a whole, which is
// where its usage line puts it too, after the subcommand.
constexpr SubcommandSpec kWorkspace[] = {{"list", "List the primary and additional directories (default)"},
                                         {"add PATH", "Persist an existing additional directory"},
                                         {"remove PATH", "Remove an additional directory"},
                                         {"clear", "Remove all additional directories"}};
constexpr std::string_view kWorkspaceNotes[] = {
    "Additional directories are stored for the current primary workspace."};

// The order matters, since kConfigReadFlags takes the first four rows. --project comes last and
// hidden: the command has it in its table, but only "schema" shows it, through kConfigSchemaFlags.
constexpr FlagSpec kConfigFlags[] = {
    {"--global", "Only the profile's own settings"},
    {"--workspace", "Only this workspace's override in the profile (list and get)"},
    {"--show-origin", "Start each line with where the value is set"},
    {"--json", "Emit machine-readable JSON instead of text"},
    {.form = "--project", .hidden = true}};
// Takes --global, --workspace, --show-origin and --json, and leaves --project out. A new flag for
// reading has to go before --project, and the 4 has to grow with it; placed at the end, it would
// be missed by "list" and "get".
constexpr auto kConfigReadFlags = std::span(kConfigFlags).first(4);
constexpr FlagSpec kConfigSchemaFlags[] = {{"--project", "Print the schema of .zelk.json"}};
// The last field says which setting keys may follow. "get" takes any key, while "set" and "unset"
// take plain preferences, because permission, model, provider and account settings keep their own
// commands. The empty braces fill the place of the flags, so that the key can be given by
// position.
constexpr SubcommandSpec kConfig[] = {
    {"list", "List the values set in each settings file (default)", kConfigReadFlags},
    {"get <key>", "Print the value zelk uses for a setting", kConfigReadFlags, SubcommandSpec::Key::any},
    {"set <key> <value>", "Save a preference in ~/.zelk/settings.json", {}, SubcommandSpec::Key::preference},
    {"unset <key>", "Remove a preference from ~/.zelk/settings.json", {}, SubcommandSpec::Key::preference},
    {"schema", "Print the JSON Schema for ~/.zelk/settings.json", kConfigSchemaFlags}};
constexpr std::string_view kConfigNotes[] = {
    "Values come from .zelk.json, ~/.zelk/settings.json, and this workspace's override in it. When a key "
    "repeats, the last line is the one zelk uses.",
    "Keys are dotted, such as status_line.context. A flag or a ZELK_* variable can override a value for one "
    "run; zelk status shows what a run uses.",
    "set and unset change plain preferences for every workspace, such as fast_mode, effort, theme, and "
    "status_line.context. Switches take true or false. Permission, model, provider, and account "
    "settings keep their own commands.",
    "schema prints a JSON Schema that editors use to complete and check ~/.zelk/settings.json; --project "
    "prints the one for .zelk.json."};

// "check" takes a name or a path, so it can read a file that isn't installed as a theme, while
// "set" takes a name only. "schema" has no --json, as what it prints is JSON already.
constexpr SubcommandSpec kTheme[] = {
    {"list", "List the themes /theme offers, with why one does not load (default)", kJson},
    {"show", "Show the theme in use, where it comes from, and its light or dark mode", kJson},
    {"check <name|path>", "Check a theme's files: every value zelk can't use, and every key it ignores",
     kJson},
    {"set <name>", "Save a theme in ~/.zelk/settings.json, as zelk config set theme does", kJson},
    {"schema", "Print the JSON Schema for a theme file, with every slot"}};
// These notes describe behavior that scripts can build on: "set" changes nothing when it refuses a
// theme, and "check" exits with 1 only when a theme does not load, not for keys that are merely
// ignored. They need to follow any change to run_theme.
constexpr std::string_view kThemeNotes[] = {
    "Themes come from zelk, from files in ~/.zelk/themes, and from enabled mods. Choose one with /theme or "
    "zelk theme set <name>.",
    "set checks the theme first, as zelk config set theme does: it refuses a name no theme has or a theme "
    "that does not load, and changes nothing then. It saves the theme for every workspace and warns about "
    "keys zelk ignores.",
    "show names the theme value, where it is set (ZELK_THEME, ~/.zelk/settings.json, or the default), the "
    "theme whose colors show, and the light or dark mode with how zelk knows it.",
    "check reads a theme by name, with its -dark or -light sibling, or a file by path, and names each "
    "problem by its key. It exits 1 when the theme does not load; keys zelk ignores are warnings.",
    "schema prints a JSON Schema for a theme file, with a line for each slot, for editors to complete and "
    "check it."};

// The load lines are meant to be copied as they are. The escaped quotes for bash belong to the
// command: without them the shell would split the script into words and lose its line breaks
// before eval sees it. The line for zsh has to come after compinit, which sets up the completion
// system there.
constexpr SubcommandSpec kCompletion[] = {
    {"bash", "Load it with: eval \"$(zelk completion bash)\""},
    {"zsh", "Load it after compinit with: source <(zelk completion zsh)"},
    {"fish", "Load it with: zelk completion fish | source"}};
// "Fixed flag values" are the lists in the third field of a flag's row, such as kModes. A flag
// whose choices stand only in its form or description has no such list to complete from.
constexpr std::string_view kCompletionNotes[] = {
    "Add the load line to ~/.bashrc, ~/.zshrc, or ~/.config/fish/config.fish to keep it in new shells.",
    "Tab completes commands, flags, setting keys after zelk config get, set, and unset, and fixed flag "
    "values."};

// The command's own --json says that credentials are left out, whereas the three subcommands use
// the general text of kJson.
constexpr FlagSpec kSlackFlags[] = {{"--json", "Emit installation metadata without credentials"}};
constexpr SubcommandSpec kSlack[] = {
    {"install", "Authorize the bot through Brantel's web service and save its credentials", kJson},
    {"status", "Show the local installation", kJson},
    {"refresh", "Renew the bot's tokens without the browser", kJson}};
constexpr std::string_view kSlackNotes[] = {
    "install opens Slack authorization through Brantel's web service and saves the bot credentials on this "
    "computer.",
    "status shows local installation metadata; refresh renews tokens without browser authorization.",
    "This is a workspace bot installer. Employee MCP login remains zelk mcp login NAME.",
    "Credentials are saved in ~/.zelk/slack/installation.json with owner-only permissions.",
    "Refresh runs only when requested; no background service is installed."};

// --every and --daily are two ways to set the schedule. The table lists them side by side, and
// only the usage line, with its parentheses and bar, shows that one of them is to be chosen. The
// levels of --access are repeated in the row of "access" and in the usage line, where a new one
// would have to be added as well.
constexpr FlagSpec kTideFlags[] = {
    {"--every <interval>", "Again after this time: 30m, 2h, 1d"},
    {"--daily <time>", "Each day at this time: 08:00"},
    {"--access <level>", "What it may do without you (default: read)", "read edit full"},
    {"--folder <path>", "Where it works (default: your home folder)"},
    {"--model <id>", "With this model"},
    {"--name <name>", "What it is called"}};
// Not the full list of words for tides: the usage line also has "due", "start", "finish", "run"
// and "serve". What reads this table, such as a list of subcommands, won't show those. Only "add"
// takes the flags above.
constexpr SubcommandSpec kTides[] = {{"list", "List them", kJson},
                                     {"add <what to do>", "Add one", kTideFlags},
                                     {"access <id> <level>", "Change what it may do: read, edit, or full"},
                                     {"stop <id>", "Stop its run"},
                                     {"pause <id>", "Let it rest"},
                                     {"resume <id>", "Let it go on"},
                                     {"rm <id>", "Remove it"}};

// The flags of "create", such as --role and --avatar, stand only in the usage line of the command.
// Its row here has just --json, so a new flag for it goes into that text.
constexpr SubcommandSpec kCrew[] = {
    {"list", "List them", kJson},
    {"create <name>", "Add one", kJson},
    {"send <id-or-name> <message>",
     "Keep a message to one, and print the prompt for an agent that answers it", kJson},
    {"history <id-or-name>", "Show what one said and did", kJson},
    {"pin <id-or-name>", "Keep one at the top, or no longer", kJson},
    {"rm <id-or-name>", "Remove one", kJson}};

// --global names what happens without a flag, so leaving both out keeps the note for all tasks.
constexpr FlagSpec kMemoryAddFlags[] = {{"--project", "Only for tasks in this folder"},
                                        {"--global", "For all tasks, the default"}};
constexpr SubcommandSpec kMemory[] = {{"list", "List what is kept, by you and by the agents (default)"},
                                      {"search <query>", "Find the notes that match"},
                                      {"add <note>", "Keep a note", kMemoryAddFlags},
                                      {"rm <id>", "Delete a note"}};

// The same ten words in the same order as in the usage line of import, so a new source has to be
// added in both. "scan" is the default and only counts, which means that a bare "zelk import"
// brings nothing over.
constexpr SubcommandSpec kImport[] = {{"scan", "Count what each agent has left here (default)"},
                                      {"all", "Bring everything"},
                                      {"claude", "Claude Code"},
                                      {"codex", "Codex CLI"},
                                      {"opencode", "OpenCode"},
                                      {"antigravity", "Antigravity"},
                                      {"gemini", "Gemini CLI"},
                                      {"cursor", "Cursor"},
                                      {"aider", "Aider"},
                                      {"continue", "Continue"}};

constexpr FlagSpec kTelegramFlags[] = {{"--file <path>", "Send this file along"}};

// The default address is the loopback one, which other computers can't reach; --host or --tunnel
// opens the server further. Port 0 is a real value that asks for any free port, so it must not be
// taken to mean that no port was given. The tools for --tunnel are a fixed list in the third
// field.
constexpr FlagSpec kRemoteFlags[] = {
    {"--host <address>", "The address to listen at (default: 127.0.0.1, this computer alone)"},
    {"--port <0-65535>", "The port (default: that of the window's settings, or 7331; 0: any free one)"},
    {"--tunnel <tool>", "Make it reachable from elsewhere", "cloudflared tailscale ngrok"}};
constexpr std::string_view kRemoteNotes[] = {
    "It runs until ctrl+c. The window's settings have its password, and can run the same server."};

// A macro, because the usage lines are put together from neighbouring literals, which a
// string_view constant can't take part in. It ends without a space, so whatever follows has to
// bring its own. It is written by hand and doesn't follow kRequestFlags or kAcpFlags: a new flag
// there needs a place here. --yolo is left to the tables, being another name for --full-access.
#define RUN_FLAGS                                                                               \
    "[--permission-mode <mode>|--ask|--auto|--full-access] [--provider <name>] [--model <id>] " \
    "[--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast]"
// Apart from RUN_FLAGS because ask, pr and issue take these flags and acp doesn't. The space at
// the front belongs to it: "ask " RUN_FLAGS ORDER_FLAGS gives "... [--ultrafast|--no-ultrafast]
// [--provider-order ...", which would otherwise run together.
#define ORDER_FLAGS " [--provider-order <a,b,...>] [--provider-strict|--no-provider-strict]"

// In the order in which names are matched and suggested.
constexpr CommandSpec kCommands[] = {
    {.name = "help", .aliases = "--help -h", .usage = "help", .summary = "Show this help", .run = run_help},
    {.name = "--version",
     .aliases = "-v",
     .usage = "--version",
     .summary = "Print the zelk version and exit",
     .run = run_version,
     .hidden = true},
    {.name = "ask",
     .usage = "ask " RUN_FLAGS ORDER_FLAGS
              " [--image PATH] [--system TEXT] [--json] [--stream-events] [--quiet] [--prompt-permissions] "
              "[--timeout <seconds>] [--config <key=value>] [--no-save] [--no-color] "
              "[--resume <last|<id>|<folder>>] [--] <prompt>",
     .summary = "Run one noninteractive request",
     .run = run_ask,
     .flags = kAskFlags,
     .notes = kAskNotes},
    {.name = "acp",
     .usage = "acp " RUN_FLAGS " [--log-file <path>]",
     .summary = "Start an ACP server over stdio",
     .run = run_acp,
     .flags = kAcpFlags},
    {.name = "pr",
     .usage = "pr " RUN_FLAGS ORDER_FLAGS " [--create] [--] [context]",
     .summary = "Draft or publish a pull request",
     .run = run_pr,
     .flags = kPrFlags,
     .notes = kPrNotes},
    {.name = "issue",
     .usage = "issue " RUN_FLAGS ORDER_FLAGS " [--create] [--] [context]",
     .summary = "Draft or publish a GitHub issue",
     .run = run_issue,
     .flags = kIssueFlags},
    {.name = "login",
     .usage = "login [brantel|google|codex|grok] [--api-key]",
     .summary = "Sign in to Brantel or a selected provider",
     .run = run_login,
     .flags = kLoginFlags,
     .subcommands = kLogin},
    {.name = "logout",
     .usage = "logout [brantel|google|codex|grok] [--disconnect]",
     .summary = "Sign out of Brantel or a selected provider session",
     .run = run_logout,
     .flags = kLogoutFlags,
     .subcommands = kLogout,
     .notes = kLogoutNotes},
    {.name = "status",
     .usage = "status [--json]",
     .summary = "Show configuration and runtime information",
     .run = run_status,
     .flags = kJson},
    {.name = "permissions",
     .usage = "permissions [--json]",
     .summary = "Show the permission mode and rules",
     .run = run_permissions,
     .flags = kJson,
     .notes = kPermissionsNotes},
    {.name = "mcp",
     .usage = "mcp <command> ...",
     .summary = "Manage MCP servers without opening the interactive shell",
     .run = run_mcp,
     .subcommands = kMcp},
    {.name = "hook",
     .aliases = "hooks",
     .usage = "hook <command> ...",
     .summary = "List, show, trust, enable, and disable hooks without opening the interactive shell",
     .run = run_hook,
     .subcommands = kHook,
     .notes = kHookNotes},
    {.name = "mod",
     .aliases = "mods",
     .usage = "mod <list|show|add|update|enable|disable|remove> ...",
     .summary = "Install and manage zelk mods",
     .run = run_mod,
     .flags = kModFlags,
     .subcommands = kMod},
    {.name = "models",
     .usage = "models [ls] [--json]",
     .summary = "List available models",
     .run = run_models,
     .flags = kJson,
     .subcommands = kModels},
    {.name = "provider",
     .usage = "provider <name>",
     .summary = "Choose the model provider used by zelk",
     .run = run_provider},
    {.name = "doctor",
     .usage = "doctor <area...|--all> [--json] [--fix] [--deep]",
     .summary = "Check that zelk can work here, with a fix for each problem",
     .run = run_doctor,
     .flags = kDoctorFlags,
     .subcommands = kDoctor,
     .notes = kDoctorNotes},
    {.name = "teams",
     .usage = "teams",
     .summary = "Choose the Brantel team used by Sorvane",
     .run = run_teams},
    {.name = "session",
     .usage = "session <last|current|id|id/agent>|--id <id> [--tail <1-1000>] [--json] | session resume "
              "[last|<id>|<folder>] | session fork <last|id>|--id <id> [--json] | session recover <id>|--id "
              "<id> [--json]",
     .summary = "Inspect, resume, fork, or recover saved sessions",
     .run = run_session,
     .flags = kSessionFlags,
     .subcommands = kSession,
     .notes = kSessionNotes},
    {.name = "sessions",
     .usage = "sessions [ls] [--all] [--limit <1-100>] [--cursor <cursor>] [--json] | sessions [ls] --live "
              "[--all] [--json] | sessions convert [--json]",
     .summary = "List saved sessions for the current workspace",
     .run = run_sessions,
     .flags = kSessionsFlags,
     .subcommands = kSessions,
     .notes = kSessionsNotes},
    // The help of the flags that resume a session; the bare word is no command.
    {.name = "resume",
     .aliases = "--resume --continue -c -r",
     .usage = "session resume [last|<id>|<folder>] | -r, --resume [last|<id>|<folder>] | --continue | -c",
     .summary = "Continue a saved interactive session",
     .flags = kResumeFlags,
     .title = "--resume",
     .hidden = true},
    {.name = "credits",
     .aliases = "balance",
     .usage = "credits [--json]",
     .summary = "Show the Sorvane credit balance",
     .run = run_credits,
     .flags = kJson},
    {.name = "usage",
     .usage = "usage [--period <today|7d|month>] [--json]",
     .summary = "Show your provider's usage and spend",
     .run = run_usage,
     .flags = kUsageFlags,
     .notes = kUsageNotes},
    {.name = "upgrade",
     .aliases = "update",
     .usage = "upgrade [--channel <stable|dev>] [--json]",
     .summary = "Upgrade zelk on the selected release channel",
     .run = run_upgrade,
     .flags = kUpgradeFlags},
    // These tell their words and flags together.
    {.name = "crew",
     .usage =
         "crew list [--json]\n       zelk crew create <name> [--role R] [--personality P] [--model M] "
         "[--workspace DIR] [--avatar N] [--pinned] [--json]\n       zelk crew rm <id-or-name> [--json]\n"
         "       zelk crew pin <id-or-name> [--json]\n       zelk crew history <id-or-name> [--json]\n"
         "       zelk crew send <id-or-name> <message> [--json]",
     .summary = "Keep the crew's teammates",
     .run = run_crew,
     .subcommands = kCrew},
    {.name = "tides",
     .usage =
         "tides list [--json]\n       zelk tides add <what to do> [--name N] [--folder DIR] [--model M] "
         "[--access read|edit|full] (--every 30m | --daily 08:00)\n       zelk tides rm|stop|pause|resume "
         "<id>\n       zelk tides access <id> read|edit|full\n       zelk tides due | start <id> | "
         "finish <id> [--session S] [--status ok|failed]\n       zelk tides run <id> | serve",
     .summary = "Run prompts on a schedule",
     .run = run_tides,
     .subcommands = kTides},
    {.name = "replay",
     .usage = "replay <tape> [--frames] [--json] [--golden <path>] [--frames-dir <path>]",
     .summary = "Replay a recorded terminal session",
     .run = run_replay,
     .flags = kReplayFlags,
     .notes = kReplayNotes,
     .hidden = true},
    {.name = "workspace",
     .usage = "workspace [list|add PATH|remove PATH|clear] [--json]",
     .summary = "Manage additional workspace directories",
     .run = run_workspace,
     .flags = kJson,
     .subcommands = kWorkspace,
     .notes = kWorkspaceNotes},
    {.name = "completion",
     .usage = "completion bash|zsh|fish",
     .summary = "Print a shell completion script",
     .run = run_completion,
     .subcommands = kCompletion,
     .notes = kCompletionNotes},
    {.name = "config",
     .usage =
         "config [list|get <key>|set <key> <value>|unset <key>|schema [--project]] [--global|--workspace] "
         "[--show-origin] [--json]",
     .summary = "Show and change zelk settings",
     .run = run_config,
     .flags = kConfigFlags,
     .subcommands = kConfig,
     .notes = kConfigNotes},
    {.name = "theme",
     .usage = "theme [list|show|check <name|path>|set <name>|schema] [--json]",
     .summary = "List zelk's color themes, show the one in use, and choose one",
     .run = run_theme,
     .flags = kJson,
     .subcommands = kTheme,
     .notes = kThemeNotes},
    {.name = "slack",
     .usage = "slack <install|status|refresh> [--json]",
     .summary = "Install and manage the workspace Slack bot locally",
     .run = run_slack,
     .flags = kSlackFlags,
     .subcommands = kSlack,
     .notes = kSlackNotes},
    // What the window does, too.
    {.name = "memory",
     .usage = "memory <list|search <query>|add [--project|--global] <note>|rm <id>>",
     .summary = "Keep notes for all later tasks",
     .run = run_memory,
     .subcommands = kMemory},
    {.name = "import",
     .usage = "import <scan|all|claude|codex|opencode|antigravity|gemini|cursor|aider|continue>",
     .summary = "Bring conversations with other agents here",
     .run = run_import,
     .subcommands = kImport},
    {.name = "telegram-send",
     .usage = "telegram-send [--file <path>] [text]",
     .summary = "Send a message to your phone through your Telegram bot",
     .run = run_telegram_send,
     .flags = kTelegramFlags},
    {.name = "telegram",
     .usage = "telegram",
     .summary = "Run your Telegram bot",
     .run = run_telegram,
     .hidden = true},
    {.name = "remote-serve",
     .usage = "remote-serve [--host <address>] [--port <n>] [--tunnel <tool>]",
     .summary = "Let your own programs drive this computer over HTTP",
     .run = run_remote_serve,
     .flags = kRemoteFlags,
     .notes = kRemoteNotes}};

// Calls `use` with the name and each alias until it answers true.
template <typename Use>
bool any_word(const CommandSpec& command, Use use) {
    // The name comes before the aliases, and the walk stops at the first true. A callback that
    // wants to see all the words has to answer false each time, as the one in suggest_command
    // does.
    if (use(command.name)) return true;
    for (std::string_view rest = command.aliases; !rest.empty();) {
        // With no space left, find gives npos, and min turns it into the length of the rest, which
        // makes the last alias end where the string ends. For "--help -h" the first end is 6, and
        // for the remaining "-h" it is 2.
        size_t end = std::min(rest.find(' '), rest.size());
        if (use(rest.substr(0, end))) return true;
        // Drops the alias and the space behind it, but never more than there is, since removing
        // too much from a view is undefined. "--help -h" loses 7 bytes and "-h" only 2, which ends
        // the loop. The aliases must be divided by exactly one space: a second one would give an
        // empty word, and suggest_command reads the first character of each word without a check.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

}  // namespace

// Every row, including the hidden ones, and mod even while mods are turned off; callers that show
// or complete commands have to filter for themselves. The row of resume sets no run, so that field
// has to be checked before it is called. The span stays valid for the whole program, as the table
// is static.
std::span<const CommandSpec> commands() { return kCommands; }

// Gives the row whose name or alias is exactly this word, with upper and lower case told apart, or
// null. The pointer goes into kCommands and is never to be freed. "resume" finds its row too,
// although it has no run, so a found command isn't yet one that can be started.
const CommandSpec* find_command(std::string_view word) {
    size_t end = word.find_last_not_of(" \t");
    // Cuts spaces and tabs at the end only: "ask " has its last other character at 2 and becomes
    // the first 3 bytes, "ask". A word that is empty or all blanks gives npos and becomes empty,
    // which no name or alias equals. Blanks at the front stay and keep the word from matching.
    word = word.substr(0, end == std::string_view::npos ? 0 : end + 1);
    for (const CommandSpec& command : kCommands) {
        // The first match settles it. While mods are off, "mod" and "mods" end the search with
        // null, just like a word that doesn't exist, so the caller needs no case for them.
        if (any_word(command, [&](std::string_view name) { return name == word; }))
            return command.name != "mod" || config::mods_enabled() ? &command : nullptr;
    }
    return nullptr;
}

// Returns a name to offer for a word that find_command didn't know. It doesn't test this itself,
// so it is to be asked only after that lookup failed.
std::string_view suggest_command(std::string_view word) {
    // These two are answered directly, since the list below leaves out whatever begins with a dash
    // and could never offer them.
    if (word == "version") return "--version";
    if (word == "continue") return "--continue";
    std::vector<std::string_view> names;
    for (const CommandSpec& command : kCommands) {
        // resume is skipped with all its aliases, because the bare word is no command and offering
        // it would lead nowhere. mod is skipped under the same condition as in find_command, so
        // that a suggestion can be found when it is typed. The other hidden commands stay in: a
        // mistyped "replay" can still be put right.
        if (command.name == "resume" || (command.name == "mod" && !config::mods_enabled())) continue;
        any_word(command, [&](std::string_view name) {
            // Keeps words such as "hooks" and "balance", and drops flags such as "-h", which are
            // too short to be told from a typing error. The views point to literals, so they stay
            // valid after the vector is gone.
            if (name[0] != '-') names.push_back(name);
            // False makes any_word go on through all the aliases; its own answer isn't used here.
            return false;
        });
    }
    // Words of up to four bytes get the stricter limit of 1, longer ones 2: "aks" passes 1 and
    // "sesion" passes 2. With a wider limit for short words, nearly any three letters would come
    // close to a name like "ask" or "acp".
    return nearest_name(word, names, word.size() < 5 ? 1 : 2);
}

}  // namespace zelk::cli
