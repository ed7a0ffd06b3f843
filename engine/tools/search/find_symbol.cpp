/*
 * Searches a file or folder for one identifier as a whole word and sorts the lines that hold it
 * into definitions and other uses. The given name is first cut down to a bare identifier;
 * count_lines then totals the matches that find_symbol_lines tells, and symbol_answer asks for the
 * lines of each kind, up to a limit. A line is a definition only if it looks like a declaration
 * and also declares that very name.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/literal.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/declarations.h"
#include "engine/tools/search/line_search.h"
#include "engine/tools/search/search_root.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kFindSymbol = "find_symbol";
constexpr size_t kLongestName = 256, kSymbolLineBytes = 200;
// These limit what is listed; the totals in the header still count everything found.
constexpr uint64_t kMostDefinitions = 40, kMostReferences = 80;
// Unscoped and based on size_t, because the values serve directly as indexes into the totals.
enum SymbolLine : size_t { definition, reference };

// Config::load, config.load and load() are all looked for as "load". Empty for what is no identifier.
std::string_view identifier_in(std::string_view given) {
    std::string_view name = trim(given);
    // Only an empty pair at the end is dropped. "load(x)" keeps its parenthesis and is refused
    // below.
    if (name.ends_with("()")) name.remove_suffix(2);
    // Without a separator, npos + 1 is 0 and nothing is removed. "config." leaves an empty name,
    // which the next check has to catch before it looks at name[0].
    name.remove_prefix(name.find_last_of("#.:") + 1);
    const bool fits = !name.empty() && name.size() <= kLongestName && !is_digit(name[0]) &&
                      std::ranges::all_of(name, is_identifier_byte);
    return fits ? name : std::string_view();
}

// A match counts when neither neighbour is an identifier byte; otherwise the search goes on one
// byte further. For "load" in "reload load", the match at 2 fails because of the "e" before it,
// and the one at 7 is returned.
size_t find_whole_word(std::string_view text, const Literal& word, size_t from = 0) {
    for (size_t at; (at = word.find_in(text, from)) != text.npos; from = at + 1) {
        const size_t end = at + word.text().size();
        if ((at == 0 || !is_identifier_byte(text[at - 1])) &&
            (end == text.size() || !is_identifier_byte(text[end])))
            return at;
    }
    return text.npos;
}

// Whether a line that opens a declaration declares that very name.
bool declares(std::string_view head, const Literal& name) {
    // Words that declare a name standing right after them. "function*" needs its own entry, since
    // the word before the name is split off at blanks only.
    static constexpr std::string_view kBefore[]{
        "fn",        "func",     "function",  "def",     "class",     "struct", "enum",  "union",  "trait",
        "interface", "type",     "const",     "let",     "var",       "val",    "mod",   "module", "object",
        "record",    "protocol", "namespace", "typedef", "function*", "macro",  "actor", "define"};
    // "func (r R) Load(x int)" is cut to "Load(x int)". Otherwise the receiver's parenthesis would
    // end the part that is searched, and the method's name would never be reached.
    if (head.starts_with("func (")) {  // what follows is the receiver
        const size_t end = head.find(')');
        if (end == head.npos) return false;
        // Where nothing follows the receiver the search gives npos; the minimum keeps
        // remove_prefix within the view, as more would be undefined.
        head.remove_prefix(std::min(head.find_first_not_of(' ', end + 1), head.size()));
    }
    // The name has to begin before the first of these. In "int total = load(x)", "load" comes
    // after the "=" and is not what the line declares.
    const size_t rest = head.find_first_of("(:=");
    const size_t at = find_whole_word(head, name);
    if (at == head.npos || (rest != head.npos && at >= rest)) return false;
    const size_t end = at + name.text().size();
    // A name followed directly by one of those marks is declared without a keyword, as in "int
    // load(int x) {".
    if (rest != head.npos && trim_blanks(head.substr(end, rest - end)).empty()) return true;
    // Otherwise the word just before decides. In "pub fn load<T>(x: T)", "<T>" stands between name
    // and parenthesis, but "fn" comes before the name.
    std::string_view before = trim_blanks(head.substr(0, at));
    before.remove_prefix(before.find_last_of(" \t") + 1);
    return contains(kBefore, before);
}

void find_symbol_lines(std::string_view path, std::string_view text, const Literal& name,
                       const LineSearch::Tell& tell) {
    const SourceLanguage language = language_for_path(path);
    for (size_t at = 0; (at = find_whole_word(text, name, at)) != text.npos;) {
        // On the first line rfind gives npos, and npos + 1 is 0, the start of the text. The case
        // of 0 is kept apart because at - 1 would wrap.
        const size_t begin = at == 0 ? 0 : text.rfind('\n', at - 1) + 1;
        const size_t end = std::min(text.find('\n', at), text.size());
        const std::string_view whole = text.substr(begin, end - begin), trimmed = trim_blanks(whole);
        // Headings count as declarations for the outline, but a name in one is merely a mention,
        // so Markdown has no definitions. Both checks are needed elsewhere: "int load(Config c) {"
        // opens a declaration, though not one of Config.
        const bool defines = language != SourceLanguage::markdown &&
                             is_declaration(language, {whole, trimmed, next_text(text, end + 1)}) &&
                             declares(trimmed, name);
        tell(trimmed, defines ? definition : reference);
        // Going on from the end of the line tells each line once, however often it holds the name.
        at = end;
    }
}

std::string symbol_answer(const std::string& name, const LineSearch& search, const LineTotals& totals) {
    std::string text;
    auto out = std::back_inserter(text);
    fmt::format_to(out, "[symbol] {}: {}, {} in {} ({} searched)\n", printable(name),
                   counted(totals.lines[definition], "definition"),
                   counted(totals.lines[reference], "other line"), counted(totals.files.size(), "file"),
                   totals.searched);
    auto list = [&](std::string_view heading, SymbolLine kind, uint64_t most) {
        const uint64_t total = totals.lines[kind];
        if (total == 0) return;
        fmt::format_to(out, "{}:\n", heading);
        for (const ListedLine& line : list_lines(search, totals, kind, 0, most))
            fmt::format_to(out, " - {}:{}: {}\n", printable(line.path), line.number,
                           capped_line(line.text, kSymbolLineBytes));
        // The guard also keeps the unsigned subtraction from wrapping: 95 references with a limit
        // of 80 give "... 15 more".
        if (total > most)
            fmt::format_to(out, "... {} more; pass a narrower path to see them\n", total - most);
    };
    list("definitions", definition, kMostDefinitions);
    list("references", reference, kMostReferences);
    if (const uint64_t skipped = totals.large + totals.binary + totals.unreadable)
        fmt::format_to(out, "... skipped {}\n", counted(skipped, "large, binary or unreadable file"));
    return text + search_notes(totals);
}

Result<ToolOutput> run_find_symbol(const std::string& name, const ToolPath& path,
                                   const ToolContext& context) {
    if (!path.real) return path.real.error();
    // The search holds this by reference, and symbol_answer passes the search on to list_lines.
    // Both have to live until the answer is built.
    const Literal wanted(name);
    const LineSearch search{
        .scope = {.workspace_root = context.workspace_root,
                  .root = *path.real,
                  .readable = context.readable.below(*path.real)},
        .find = [&](std::string_view file, std::string_view text, const LineSearch::Tell& tell) {
            find_symbol_lines(file, text, wanted, tell);
        }};
    auto totals = count_lines(search, *context.cancel);
    if (!totals) return no_folder(kFindSymbol, path.given, std::move(totals).error());
    return answer(symbol_answer(name, search, *totals));
}

Result<Prepared> prepare_find_symbol(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kFindSymbol, call.arguments_json);
    const std::string given = arguments.text("name");
    std::string path = arguments.optional_text("path").value_or(".");
    // Copied, because identifier_in returns a view into the given text, while the prepared run
    // needs the name after this function has returned.
    const std::string name(identifier_in(given));
    if (name.empty())
        arguments.refuse_field("name",
                               "must be one identifier, such as parseConfig. Use grep_files or regex_search "
                               "for other text.");
    if (arguments.refusal()) return *arguments.refusal();
    ToolPath place = find_tool_path(context.workspace_root, kFindSymbol, std::move(path));
    policy::Action action = look_action(call, context.workspace_root, {place}, Shows::contents);
    return make_run(std::move(action), [name, place = std::move(place)](const ToolContext& now) {
        return run_find_symbol(name, place, now);
    });
}

}  // namespace

Tool find_symbol_tool() {
    return {.definition = {.name = std::string(kFindSymbol),
                           .description = "Find where a function, type, or constant is defined and every "
                                          "line that uses its name as a whole word. Heuristic, by file "
                                          "extension.",
                           .parameters = R"({"type":"object","properties":{"name":{"type":"string",)"
                                         R"("description":"One identifier, such as parseConfig."},)"
                                         R"("path":{"type":"string","description":)"
                                         R"("File or folder in the workspace. Defaults to the workspace."}},)"
                                         R"("additionalProperties":false,"required":["name"]})"},
            .verb_now = "Finding",
            .verb_done = "Found",
            .subject = "name",
            .noun = "workspace",
            .group = Tool::Group::read_only,
            .prepare = prepare_find_symbol};
}

}  // namespace zelk::tools
