/*
 * Lists the declarations of one file as an indented, numbered outline. Preparing checks the
 * arguments and finds the path; the run then reads the file, picks a language by its ending,
 * collects the matching lines and formats them. The symbols are views into the text that was read,
 * so the answer has to be built while that text is alive.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/line_diff.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/declarations.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kFileOutline = "file_outline";
// The deepest indent counts printed spaces, after the halving in outline_answer: whatever lies 24
// columns or more beyond the base is printed at the same depth.
constexpr size_t kMostSymbols = 400, kOutlineLineBytes = 160, kDeepestIndent = 12;

struct OutlineSymbol {
    size_t line, indent;
    std::string_view text;
};

// A tab adds four wherever it stands, without tab stops: a space and a tab make 5.
size_t indent_of(std::string_view line) {
    size_t width = 0;
    for (char c : line) {
        if (c != ' ' && c != '\t') break;
        width += c == '\t' ? 4 : 1;
    }
    return width;
}

// Up to one more than are shown.
std::vector<OutlineSymbol> outline(SourceLanguage language, const std::vector<std::string_view>& lines) {
    std::vector<OutlineSymbol> symbols;
    bool fenced = false;
    size_t next = 0;  // the first line behind this one that isn't blank
    // With "<=" the loop goes on until 401 symbols are held. The extra one is how outline_answer
    // learns that there was more.
    for (size_t i = 0; i < lines.size() && symbols.size() <= kMostSymbols; ++i) {
        const std::string_view trimmed = trim_blanks(lines[i]);
        if (trimmed.empty()) continue;
        if (language == SourceLanguage::markdown) {
            const bool fence = trimmed.starts_with("```") || trimmed.starts_with("~~~");
            // Flips at each fence line, so that a "# install" inside a code block isn't taken for
            // a heading. The closing fence sets this back to false, which is why the next line
            // tests fence as well.
            fenced ^= fence;
            if (fence || fenced) continue;
        }
        // Blank lines are passed over, so a "{" still counts as following "int main(void)" when
        // there is a gap between them.
        for (next = std::max(next, i + 1); next < lines.size() && trim_blanks(lines[next]).empty();) ++next;
        const std::string_view below = next < lines.size() ? trim_blanks(lines[next]) : std::string_view();
        if (!is_declaration(language, {lines[i], trimmed, below})) continue;
        // "struct foo {" is shown as "struct foo". For a line of nothing but braces and blanks,
        // npos + 1 wraps to 0 and the text is empty; the trimmed line is then used instead.
        const std::string_view text = trimmed.substr(0, trimmed.find_last_not_of("{ \t") + 1);
        symbols.emplace_back(i + 1, indent_of(lines[i]), text.empty() ? trimmed : text);
    }
    return symbols;
}

std::string outline_answer(std::string_view shown, SourceLanguage language, std::string_view text) {
    const std::vector<std::string_view> lines = split_lines(text);
    std::vector<OutlineSymbol> symbols = outline(language, lines);
    const bool cut = symbols.size() > kMostSymbols;
    // Drops the extra symbol, so that the header reads "400+ symbols" and 400 are listed.
    if (cut) symbols.pop_back();
    std::string answer;
    auto out = std::back_inserter(answer);
    fmt::format_to(out, "[outline] {} ({}, {} lines, {}{} symbols)\n", escape_markup(shown),
                   language_name(language), lines.size(), symbols.size(), cut ? "+" : "");
    // Has to return before the minimum is taken, which is undefined for an empty range.
    if (symbols.empty())
        return answer + "No functions, types, or headings found. Use read_file to read it.\n";
    // The smallest indent becomes the left margin, so the subtraction below can't wrap. Indents of
    // 4 and 8 are printed with 0 and 2 spaces.
    const size_t base = std::ranges::min(symbols, {}, &OutlineSymbol::indent).indent;
    for (const OutlineSymbol& symbol : symbols)
        fmt::format_to(out, "{:>6}: {:{}}{}\n", symbol.line, "",
                       std::min((symbol.indent - base) / 2, kDeepestIndent),
                       capped_line(symbol.text, kOutlineLineBytes));
    if (cut)
        fmt::format_to(out, "... cut at {} symbols; read_file with start_line shows the rest of the file.\n",
                       kMostSymbols);
    return answer;
}

Result<Prepared> prepare_outline(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kFileOutline, call.arguments_json);
    std::string path = arguments.text("path");
    if (trim(path).empty()) arguments.refuse_field("path", "must name a file");
    if (arguments.refusal()) return *arguments.refusal();
    ToolPath file = find_tool_path(context.workspace_root, kFileOutline, std::move(path));
    policy::Action action = look_action(call, context.workspace_root, {file}, Shows::contents);
    // The lambda owns its ToolPath and takes the workspace root from the context of the run, so it
    // keeps no reference to the call or context seen here. A path that couldn't be resolved is
    // reported only when it runs.
    return make_run(
        std::move(action), [file = std::move(file)](const ToolContext& now) -> Result<ToolOutput> {
            if (!file.real) return file.real.error();
            auto text = read_text_file(now.workspace_root, kFileOutline, *file.real);
            if (!text) return std::move(text).error();
            return answer(outline_answer(shown_path(now.workspace_root, *file.real),
                                         language_for_path(*file.real), without_byte_order_mark(*text)));
        });
}

}  // namespace

// The property in the schema and the key that prepare_outline reads have to stay the same word.
Tool file_outline_tool() {
    return {.definition = {.name = std::string(kFileOutline),
                           .description = "List the functions, types, and headings of one workspace file "
                                          "with their line numbers, to find what to read in a large file. "
                                          "Heuristic, by file extension.",
                           .parameters = R"({"type":"object","properties":{"path":{"type":"string",)"
                                         R"("description":"A file in the workspace."}},)"
                                         R"("additionalProperties":false,"required":["path"]})"},
            .verb_now = "Outlining",
            .verb_done = "Outlined",
            .subject = "path",
            .noun = "file",
            .group = Tool::Group::read_only,
            .prepare = prepare_outline};
}

}  // namespace zelk::tools
