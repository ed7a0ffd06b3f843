/*
 * Reads the words after `zelk mcp` or `/mcp` into a request, a usage answer or a note that a
 * command is gone, and writes the usage texts. read_words makes a Reader for one call, which finds
 * the verb, cuts the words at "--", takes the flags out and then checks what is left by the rules
 * of that verb. Each step leaves its findings in members that the next one needs, so their order
 * is fixed. The in_session flag picks the prefix in messages and decides whether --json and `call`
 * are allowed.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/flags.h"
#include "base/text/nearest_name.h"
#include "base/text/plain_name.h"
#include "engine/cli/mcp/command.h"
#include "engine/config/language/language.h"

namespace zelk::cli::mcp {
namespace {

using Verb = Words::Verb;
using extensions::mcp::NameValue;

constexpr std::string_view kSlackUrl = "https://mcp.slack.com/mcp";

// Used to recognize a verb and also to suggest the nearest one for a mistyped word, so a verb
// added here is suggested too.
constexpr auto kVerbs = enum_words<Verb>({{Verb::list, "list"},
                                          {Verb::show, "show"},
                                          {Verb::add, "add"},
                                          {Verb::remove, "remove"},
                                          {Verb::login, "login"},
                                          {Verb::logout, "logout"},
                                          {Verb::approve, "approve"},
                                          {Verb::reject, "reject"},
                                          {Verb::call, "call"}});

// --connect stays known so that read_flags can answer it with its replacement. It must stay last,
// because flags_of takes the last entry alone for a session.
constexpr FlagSpec kListFlags[] = {{"--json"}, {.form = "--connect", .hidden = true}};
constexpr FlagSpec kShowFlags[] = {{"--json"}};
constexpr FlagSpec kAddFlags[] = {{"--global"},
                                  {.form = "--profile", .use_instead = "use --global"},
                                  {"--project"},
                                  {"--env <KEY=VALUE>"},
                                  {"--header <KEY=VALUE>"},
                                  {"--no-login"}};
constexpr FlagSpec kRemoveFlags[] = {
    {"--global"}, {.form = "--profile", .use_instead = "use --global"}, {"--project"}};
constexpr FlagSpec kLoginFlags[] = {{"--no-browser"}};
constexpr FlagSpec kApproveFlags[] = {{"--all"}};

// In a session --json is not offered, so `list` keeps just --connect and `show` has no flags.
// Verbs without a case, such as logout, reject and call, take none.
std::span<const FlagSpec> flags_of(Verb verb, bool in_session) {
    switch (verb) {
        case Verb::list: return in_session ? std::span(kListFlags).last(1) : std::span(kListFlags);
        case Verb::show: return in_session ? std::span<const FlagSpec>() : std::span(kShowFlags);
        case Verb::add: return kAddFlags;
        case Verb::remove: return kRemoveFlags;
        case Verb::login: return kLoginFlags;
        case Verb::approve: return kApproveFlags;
        default: return {};
    }
}

bool is_server_name(std::string_view name) { return is_plain_name(name, name.npos); }

// Good for one read(), which moves result_ out. It keeps a reference to the words, so they must
// outlive it.
class Reader {
public:
    Reader(const std::vector<std::string>& words, bool in_session)
        : words_(words), in_session_(in_session), prefix_(in_session ? "/mcp" : "zelk mcp") {}

    std::variant<Words, Usage, Gone> read() {
        // The test for no words comes first because the lines after it read words_[0]. A request
        // for help yields a Usage without a complaint, which sets it apart from a mistake.
        if (words_.empty() || is_one_of(words_[0], {"-h", "--help", "help"})) return Usage{};
        auto verb = kVerbs.find(words_[0]);
        if (!verb) return unknown_word();
        result_.verb = *verb;
        // Only the first "--" cuts. `add fs -- npx -y tool --env` leaves own_ as {fs} and command_
        // as {npx, -y, tool, --env}, so flags of the server's command are never read as flags of
        // add.
        const auto first = words_.begin() + 1, dashes = std::find(first, words_.end(), "--");
        own_.assign(first, dashes);
        // Set even when nothing follows "--", so that take_new_server can tell an empty command
        // from one that wasn't given.
        if (dashes != words_.end()) command_ = std::vector<std::string>(dashes + 1, words_.end());
        // Searches only the words before "--", so `add fs -- tool --help` still hands --help to
        // the tool. Coming before read_flags, it also lets help win over a wrong flag on the same
        // line.
        if (std::ranges::any_of(own_,
                                [](const std::string& word) { return is_one_of(word, {"-h", "--help"}); }))
            return Usage{{}, verb};
        if (auto stopped = read_flags()) return *std::move(stopped);
        // Checked here for all the other verbs at once, so take_operands can ignore command_
        // except in the case of add.
        if (command_ && *verb != Verb::add)
            return wrong("{} {} takes no command after --.", prefix_, words_[0]);
        std::string complaint = take_operands();
        if (!complaint.empty()) return Usage{std::move(complaint), verb};
        return std::move(result_);
    }

private:
    // Attaches the verb, so that the usage shown with the complaint can be that of the verb. Call
    // it only once result_.verb is set.
    template <typename... Args>
    Usage wrong(fmt::format_string<Args...> text, Args&&... args) const {
        return {fmt::format(text, std::forward<Args>(args)...), result_.verb};
    }

    // The retired words are tested before nearest_name, so they get their replacement rather than
    // a spelling guess. They are missing from kVerbs and so are never suggested.
    std::variant<Words, Usage, Gone> unknown_word() const {
        const std::string& word = words_[0];
        if (word == "auth") return Gone{fmt::format("{} auth is now {} login NAME.", prefix_, prefix_)};
        if (word == "trust")
            return Gone{fmt::format("{} trust is now {} approve NAME and {} reject NAME.", prefix_, prefix_,
                                    prefix_)};
        if (word == "path")
            return Gone{fmt::format("{} path is gone: {} list shows each server's file.", prefix_, prefix_)};
        if (word == "reload")
            return Gone{fmt::format(
                "{} reload is gone: zelk loads MCP config changes at your next prompt or /mcp command.",
                prefix_)};
        if (is_one_of(word, {"resource", "prompt"}))
            return Gone{fmt::format("{} {} is gone: zelk doesn't support MCP resources and prompts yet.",
                                    prefix_, word)};
        const std::string article = in_session_ ? "a /mcp" : "a zelk mcp";
        const std::string_view meant = nearest_name(word, kVerbs.words());
        if (meant.empty()) return Usage{fmt::format("'{}' isn't {} command.", printable(word), article), {}};
        return Usage{fmt::format("'{}' isn't {} command; did you mean {}?", printable(word), article, meant),
                     {}};
    }

    // Sorts own_ into operands_ and the fields of result_. No value means that reading goes on; a
    // value is the final answer of read().
    std::optional<std::variant<Words, Usage, Gone>> read_flags() {
        FlagReader reader(flags_of(result_.verb, in_session_), own_);
        while (auto item = reader.next()) {
            const std::string_view flag = item->flag;
            // An item without a flag is an operand. It passes through the tests below unchanged,
            // since none of them matches an empty flag, and ends at the `continue`.
            if (flag.empty()) operands_.emplace_back(item->value);
            if (flag == "--connect")
                return Gone{fmt::format("{} list --connect is now {} show NAME.", prefix_, prefix_)};
            result_.json |= flag == "--json";
            result_.project |= flag == "--project";
            global_ |= flag == "--global";
            // Records that a scope was named at all, which `project` alone can't tell: it is false
            // both for --global and for no flag. global_ serves only to catch both flags together.
            result_.scope_given |= is_one_of(flag, {"--global", "--project"});
            result_.all |= flag == "--all";
            if (flag == "--no-login") result_.sign_in = false;
            if (flag == "--no-browser") result_.open_browser = false;
            if (!is_one_of(flag, {"--env", "--header"})) continue;
            const bool is_env = flag == "--env";
            const size_t equals = item->value.find('=');
            // Looks at the list of the other kind, so mixing is caught in either order: with
            // `--env A=1 --header B=2` the second flag finds environment filled and stops.
            if (!(is_env ? result_.server.headers : result_.server.environment).empty())
                return wrong("--env is for stdio servers and --header for HTTP ones.");
            // The first '=' divides, so the value may hold more of them: `URL=a?b=c` gives the key
            // URL and the value a?b=c. `KEY=` passes with an empty value, while `=x` and `KEY` are
            // refused.
            if (equals == 0 || equals == std::string_view::npos) return wrong("{} needs KEY=VALUE.", flag);
            (is_env ? result_.server.environment : result_.server.headers)
                .push_back({std::string(item->value.substr(0, equals)),
                            std::string(item->value.substr(equals + 1))});
        }
        // The loop ends without saying why, so a flag that couldn't be read must be asked about
        // here before the operands are trusted.
        if (reader.problem()) return wrong("{} {}: {}", prefix_, words_[0], problem_text(*reader.problem()));
        return std::nullopt;
    }

    // Returns the complaint, or an empty string when the operands fit. read_flags must have run,
    // since it fills operands_ and the scope fields checked here.
    std::string take_operands() {
        const std::string start = std::string(prefix_) + " " + words_[0];
        if (result_.verb == Verb::list) return operands_.empty() ? "" : start + " takes no server name.";
        if (result_.verb == Verb::add) return take_new_server(start);
        if (result_.verb == Verb::call) return take_call();
        // Must precede the count below, as `approve --all` rightly has no operand. Only approve
        // accepts --all, so other verbs never get in here.
        if (result_.all) return operands_.empty() ? "" : start + " takes a NAME or --all, not both.";
        if (operands_.size() != 1) return start + " needs one server NAME.";
        // Of the verbs that come this far, only remove takes scope flags; add makes the same test
        // itself.
        if (result_.project && global_) return "Use --project or --global, not both.";
        result_.name = operands_[0];
        return {};
    }

    // Fills result_.server with either a command or a URL, never both. A command given after "--"
    // decides which, and the checks on --env and --header follow from that.
    std::string take_new_server(const std::string& start) {
        if (operands_.empty()) return start + " needs a NAME.";
        const std::string& name = operands_[0];
        if (!is_server_name(name))
            return fmt::format("'{}' can't be a server name: use letters, digits, '-' and '_'.",
                               printable(name));
        if (result_.project && global_) return "Use --project or --global, not both.";
        result_.name = result_.server.name = name;
        if (command_) {
            if (operands_.size() > 1) return start + " takes a URL or a command after --, not both.";
            if (command_->empty()) return start + " needs a command after --.";
            // read_flags can only tell that the two kinds weren't mixed; whether the kind suits
            // the server is known only here, and for a URL further down.
            if (!result_.server.headers.empty())
                return "--header is for HTTP servers; use --env for a command.";
            result_.server.command = *command_;
            // Signing in is for HTTP servers, so a command server turns it off even without
            // --no-login.
            result_.sign_in = false;
            return {};
        }
        // Only a lone `slack` gets the built-in address; `add slack URL` already has two operands
        // and keeps its own. Adding to operands_ may move its strings, so `name` must not be used
        // after this line.
        if (operands_.size() == 1 && name == "slack") operands_.emplace_back(kSlackUrl);
        if (operands_.size() != 2) return start + " needs a URL, or -- and a command.";
        const std::string& url = operands_[1];
        // Also catches a command written without "--": `add fs npx` complains that 'npx' isn't a
        // URL and says where a command goes. The schemes are matched in lower case only.
        if (!url.starts_with("https://") && !url.starts_with("http://"))
            return fmt::format("'{}' isn't a URL. A stdio server's command goes after --.", printable(url));
        if (!result_.server.environment.empty()) return "--env is for stdio servers; use --header for HTTP.";
        result_.server.url = url;
        return {};
    }

    // The first operand chooses between a helper (list, help, search) and a plain call. The helper
    // words win, so a tool with one of those exact names can't be called this way.
    std::string take_call() {
        if (in_session_)
            return "/mcp call runs only in a command that zelk's shell tool runs: zelk mcp call TOOL [JSON].";
        if (operands_.empty()) return "zelk mcp call needs a TOOL, or list, search, or help.";
        const std::string& first = operands_[0];
        if (is_one_of(first, {"list", "help"})) {
            // A shell can pass an empty word, as in `call list ""`, so the count alone isn't
            // enough.
            if (operands_.size() != 2 || operands_[1].empty())
                return fmt::format("zelk mcp call {} needs one {}.", first,
                                   first == "list" ? "server NAME" : "TOOL");
            result_.call = first == "list" ? Words::Call::list : Words::Call::help;
            result_.name = operands_[1];
        } else if (first == "search") {
            result_.call = Words::Call::search;
            // Joining makes `search open issues` and `search "open issues"` the same query. After
            // `search` alone, or with only spaces, the result is empty and is refused below.
            result_.name = trim(join({operands_.begin() + 1, operands_.end()}, " "), " ");
            if (result_.name.empty()) return "zelk mcp call search needs a QUERY.";
        } else {
            if (operands_.size() > 2) return "zelk mcp call needs a TOOL and at most one JSON argument.";
            result_.name = first;
            // Kept as text and not parsed here, so malformed JSON is not noticed at this stage.
            if (operands_.size() == 2) result_.arguments = operands_[1];
        }
        return {};
    }

    const std::vector<std::string>& words_;
    const bool in_session_;
    const std::string_view prefix_;
    // own_ holds the words between the verb and "--"; operands_ holds those of them that are not
    // flags or flag values.
    std::vector<std::string> own_, operands_;
    std::optional<std::vector<std::string>> command_;
    bool global_ = false;
    Words result_;
};

// This is a format string, as is kAddUsage: {0} becomes the prefix, and a literal brace in the
// text would have to be doubled.
constexpr std::string_view kCallUsage = R"(usage: {0} call TOOL [JSON | -]
       {0} call list SERVER
       {0} call search QUERY...
       {0} call help TOOL
  Runs the MCP tool TOOL, such as mcp_linear_list_issues, with the JSON
  object of arguments, or with the object on stdin for -. Prints just
  the tool's data, so a command can save it to a file or filter it.
  The data comes whole, up to 16 MiB; past that none of it comes.
  When stdout is not a terminal, one line on stderr gives the data's
  size and shape, with the values of short fields that repeat.
  list prints every tool of SERVER and search the tools that best
  match QUERY, one per line: the name, a tab, and the description.
  help prints the arguments TOOL takes and what it does.
  Works only in a command that zelk's shell tool runs, until that command
  ends, also after its shell call returns. Asks permission as a
  direct call of TOOL would at that moment; in an editor that asks
  only during a prompt, a call that needs an answer waits up to 2
  minutes for the next one. list, search, and help need no permission
  and show only the tools that agent may use.
  Exits 0 on success, 1 when the call fails, 2 for a usage mistake,
  3 outside a command zelk's shell tool runs, after that command or its
  agent ends, after 2 minutes with no prompt to ask in, or against
  another zelk version, 4 when too many calls are running, 5 when
  permission is not granted, 6 when the tool returns an error, and 7
  when the tool ran and returned more than 16 MiB.
)";

constexpr std::string_view kAddUsage =
    R"(usage: {0} add [--global | --project] [--no-login] [--header K=V]... NAME URL
       {0} add [--global | --project] [--env K=V]... NAME -- COMMAND [ARGS...]
       {0} add [--global | --project] [--no-login] slack
  --global    write mcp.json in the zelk profile (~/.zelk, or $ZELK_HOME), the default
  --project   write ./.mcp.json
  --no-login  don't sign in to an HTTP server that needs a login
)";

}  // namespace

std::variant<Words, Usage, Gone> read_words(const std::vector<std::string>& words, bool in_session) {
    return Reader(words, in_session).read();
}

// With a verb it gives the flags and form of that one, otherwise the table of commands. A verb
// without a case in the switch would fall through to the table.
std::string usage_text(std::optional<Verb> verb, bool in_session) {
    const std::string_view prefix = in_session ? "/mcp" : "zelk mcp", json = in_session ? "" : " [--json]";
    if (verb) {
        switch (*verb) {
            case Verb::list: return fmt::format("usage: {} list{}\n", prefix, json);
            case Verb::show: return fmt::format("usage: {} show NAME{}\n", prefix, json);
            case Verb::add: return fmt::format(kAddUsage, prefix);
            case Verb::remove: return fmt::format("usage: {} remove [--global | --project] NAME\n", prefix);
            case Verb::login:
                return fmt::format(
                    "usage: {} login [--no-browser] NAME\n  --no-browser  print the address instead of "
                    "opening it\n",
                    prefix);
            case Verb::logout: return fmt::format("usage: {} logout NAME\n", prefix);
            case Verb::approve: return fmt::format("usage: {} approve NAME | --all\n", prefix);
            case Verb::reject: return fmt::format("usage: {} reject NAME\n", prefix);
            case Verb::call: return fmt::format(kCallUsage, prefix);
        }
    }
    // list and show must stay the first two rows, because the loop below adds " [--json]" by
    // position.
    static constexpr std::pair<std::string_view, std::string_view> kRows[] = {
        {"list", "configured servers; starts none"},
        {"show NAME", "connect to NAME: status, version, tools"},
        {"add NAME URL", "add an HTTP server"},
        {"add NAME -- CMD [ARGS...]", "add a stdio server"},
        {"add slack", "add Slack's server"},
        {"remove NAME", "remove a server and its login"},
        {"login NAME", "sign in to an HTTP server"},
        {"logout NAME", "sign out and delete the login"},
        {"approve NAME | --all", "approve project servers from .mcp.json"},
        {"reject NAME", "reject a project server"},
        {"call TOOL [JSON | -]", "run an MCP tool from a command zelk runs"},
        {"call list | search | help", "find MCP tools and their arguments"},
    };
    std::string text = fmt::format("{} {} COMMAND\n\n", config::translated("usage:"), prefix);
    // The suffix is joined to the command before padding, so `show NAME [--json]` still fits the
    // 28 columns and the descriptions line up.
    for (size_t i = 0; i < std::size(kRows); ++i)
        text += fmt::format("  {:<28}{}\n", std::string(kRows[i].first) + std::string(i < 2 ? json : ""),
                            kRows[i].second);
    return text + fmt::format("\nRun '{} COMMAND -h' for a command's flags.\n", prefix);
}

}  // namespace zelk::cli::mcp
