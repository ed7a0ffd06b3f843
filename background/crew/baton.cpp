/*
 * Turns the end of a teammate's run into a RelayLeg. The answer is searched for a fenced baton
 * block, which is read as JSON, then as JSON with repaired strings, then as "key: value" lines;
 * without a usable block, the end of the answer serves as the note. The verdict is then judged
 * from how the run ended, what the block says, the role, and the tools that ran. Text from the
 * model is clipped or checked on its way into the leg, and files reported by git come before files
 * the model names.
 */
#include "background/crew/baton.h"

#include <algorithm>

#include "background/crew/words.h"
#include "base/contains.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::background {
namespace {

constexpr std::string_view kFence = "```", kOpening = "```baton";
constexpr size_t kMostBlock = 20'000, kMostOpenings = 8, kNote = 600, kProblem = 700, kResult = 40'000,
                 kMostFiles = 40, kMostTools = 200, kTail = 2401;

enum class Status { none, pass, blocked, fail };

struct Baton {
    Status status{};
    std::string note, problem, rest;  // rest: of the answer
    std::vector<std::string> files;
};

// The text from the first brace to the last one.
std::string_view braces(std::string_view text) {
    // From 'x {"a":{}} y' this takes '{"a":{}}'. What lies between two separate objects is taken
    // too, so such a text won't parse; read_baton relies on that to pass over earlier blocks.
    const size_t begin = text.find('{'), end = text.rfind('}');
    return begin == text.npos || end == text.npos || end < begin ? std::string_view()
                                                                 : text.substr(begin, end - begin + 1);
}

// Models break lines within texts.
std::string without_control_characters_in_strings(std::string_view json) {
    // JSON allows no raw characters below 0x20 within a string, while between members they are
    // plain white space and stay. The state follows quotes and backslashes, so that an escaped
    // quote doesn't count as the end of a string.
    std::string out(json);
    bool inside = false, escaped = false;
    for (char& c : out) {
        if (inside && static_cast<unsigned char>(c) < 0x20) c = ' ';
        if (escaped)
            escaped = false;
        else if (inside && c == '\\')
            escaped = true;
        else if (c == '"')
            inside = !inside;
    }
    return out;
}

Result<json::Document> read_object(std::string_view text) {
    if (text.empty()) return fail("InvalidJson");
    auto document = json::Document::parse(std::string(text));
    // The repair comes only after a strict reading has failed, so a correct text is never altered.
    if (!document) document = json::Document::parse(without_control_characters_in_strings(text));
    if (document && !document->root().is(json::Kind::object)) return fail("InvalidJson");
    return document;
}

// A path as git tells it: relative, within the folder. Empty: no such one.
std::string clean_path(std::string_view path) {
    constexpr size_t kLongest = 160;
    std::string line = flatten_to_line(trim(path, " \t\r\n\"'`"));
    while (line.starts_with("./")) line.erase(0, 2);
    // Refused are a leading dash, which a command would take for an option, absolute and home
    // paths, and drives such as "C:". ".." is refused only as a whole part: "a/../b" fails, "a..b"
    // passes. Backslashes become slashes just for this check; the returned path keeps them.
    if (line.empty() || count_characters(line) > kLongest || std::string_view("-/\\~").contains(line[0]) ||
        (line.size() > 1 && line[1] == ':'))
        return {};
    std::string parts = line;
    std::ranges::replace(parts, '\\', '/');
    return contains(split(parts, '/'), std::string_view("..")) ? std::string() : line;
}

// An unknown word gives none, which judge takes as no verdict from a role that checks, and as a
// pass from the others.
Status status_of(std::string_view word) {
    const std::string lower = lower_ascii(trim(trim_white_space(word), "\""));
    if (is_one_of(lower, {"pass", "passed", "ok", "done"})) return Status::pass;
    if (is_one_of(lower, {"block", "blocked", "blocking"})) return Status::blocked;
    return is_one_of(lower, {"fail", "failed", "error"}) ? Status::fail : Status::none;
}

void add_files(Baton& baton, std::string_view list) {
    for (std::string_view piece : split(list, ',')) {
        std::string path = clean_path(piece);
        if (path.empty() || baton.files.size() == kMostFiles) continue;
        if (baton.files.empty() || baton.files.back() != path) baton.files.push_back(std::move(path));
    }
}

Baton from_object(const json::Document& object) {
    Baton baton{.status = status_of(object["status"].text()),
                .note = clip_line(object["note"].text(), kNote),
                .problem = clip_line(object["problem"].text(), kProblem),
                .rest = {},
                .files = {}};
    // The files may come as one text with commas or as a list of texts; both go through clean_path
    // and share the limit.
    if (object["files"].string()) add_files(baton, object["files"].text());
    for (json::Value file : object["files"].items()) {
        std::string path = clean_path(file.text());
        if (!path.empty() && baton.files.size() < kMostFiles &&
            (baton.files.empty() || baton.files.back() != path))
            baton.files.push_back(std::move(path));
    }
    return baton;
}

// "status: pass" and so on, a line each. Nothing without a status.
std::optional<Baton> from_lines(std::string_view body) {
    // Also reads JSON that is nearly right, if each member has its own line: '"status": "pass",'
    // gives the key status and the value pass. A repeated key replaces what came before. A status
    // line with an unknown word still counts as a status line, so the block is not thrown away.
    Baton baton;
    bool has_status = false;
    for (std::string_view line : split(body, '\n')) {
        const size_t colon = line.find(':');
        if (colon == line.npos) continue;
        const std::string key = lower_ascii(trim(trim_white_space(line.substr(0, colon)), "\"* -"));
        std::string_view value = trim_white_space(line.substr(colon + 1));
        while (value.ends_with(',')) value.remove_suffix(1);
        value = trim(value, "\"");
        if (key == "status") {
            baton.status = status_of(value);
            has_status = true;
        } else if (key == "note") {
            baton.note = clip_line(value, kNote);
        } else if (key == "problem") {
            baton.problem = clip_line(value, kProblem);
        } else if (key == "files") {
            baton.files.clear();
            add_files(baton, value);
        }
    }
    return has_status ? std::optional(std::move(baton)) : std::nullopt;
}

struct Block {
    size_t begin = 0, end = 0;  // of the whole, fences included
    std::string_view body;
};

// The last fence is right for JSON whose texts hold fences of their own; otherwise the first one
// after the opening closes the block. If there is none, or rfind met only the opening's own
// backticks, the body runs to the end of the answer. Further backticks directly behind the fence
// belong to it and don't leak into the rest.
Block block_at(std::string_view answer, size_t opening, bool to_last_fence) {
    const size_t body = opening + kOpening.size();
    size_t fence = to_last_fence ? answer.rfind(kFence) : answer.find(kFence, body);
    if (fence == answer.npos || fence < body) return {opening, answer.size(), answer.substr(body)};
    size_t end = fence + kFence.size();
    while (end < answer.size() && answer[end] == '`') ++end;
    return {opening, end, answer.substr(body, fence - body)};
}

std::optional<Baton> read_baton(std::string_view answer) {
    // Offsets found in the lowered copy are used on the answer itself, so lowering must keep each
    // byte in its place.
    const std::string lower = lower_ascii(answer);
    std::vector<size_t> openings;
    for (size_t at = lower.find(kOpening); at != lower.npos; at = lower.find(kOpening, at + kOpening.size()))
        openings.push_back(at);
    if (openings.empty()) return std::nullopt;
    if (openings.size() > kMostOpenings) openings.erase(openings.begin(), openings.end() - kMostOpenings);
    // This is the fallback if no opening below leads to strict JSON: the last block, up to its
    // first closing fence.
    Block block = block_at(answer, openings.back(), false);
    // Goes from the oldest kept opening to the newest. An opening that is only quoted within a
    // JSON text comes later than the real one, so the real one wins. Of two separate blocks, the
    // earlier spans both objects and fails to parse, so the later one is taken.
    for (size_t opening : openings) {
        if (answer.size() - opening > kMostBlock) continue;
        const std::string_view text = braces(answer.substr(opening));
        auto object = text.empty() ? fail("InvalidJson") : json::Document::parse(std::string(text));
        if (!object || !(*object)["status"].string()) continue;
        block = block_at(answer, opening, true);
        break;
    }
    // A block over the limit counts as none, and leg_from_run then goes on with without_block.
    if (block.body.size() > kMostBlock) return std::nullopt;
    std::optional<Baton> baton;
    if (auto object = read_object(braces(block.body)))
        baton = from_object(*object);
    else
        baton = from_lines(block.body);
    if (!baton) return std::nullopt;
    // The rest is the answer without its block: what stood before and what stood after, on lines
    // of their own.
    std::string rest(trim_white_space(answer.substr(0, block.begin)));
    rest.append("\n").append(trim_white_space(answer.substr(block.end)));
    baton->rest = trim_white_space(rest);
    if (baton->note.empty() && baton->problem.empty()) baton->note = clip_tail(flatten_to_line(baton->rest));
    return baton;
}

Baton without_block(std::string_view answer) {
    const size_t count = count_characters(answer);
    // Counts characters, not bytes, so that the cut can't split one: of 3,000 characters the first
    // 599 are left out and 2,401 stay.
    const std::string_view tail =
        count > kTail ? answer.substr(first_characters(answer, count - kTail).size()) : answer;
    return {.status = {},
            .note = clip_tail(flatten_to_line(tail)),
            .problem = {},
            .rest = std::string(trim_white_space(answer)),
            .files = {}};
}

// The order of the cases matters. How the run ended outranks what the model claims, so a pass
// counts only after a run that is done. A tester's pass also needs a shell step that succeeded.
// Blocked is a verdict only for roles that check; for the others it means that they failed. A
// stopped leg returns early and keeps an empty problem.
void judge(RelayLeg& leg, RoleKind kind, const RunEnd& run, const Baton& baton) {
    auto says = [&](LegVerdict verdict, std::string problem = {}) {
        leg.state = verdict;
        leg.problem = std::move(problem);
    };
    if (run.how == RunEnd::How::stopped) return says(LegVerdict::stopped);
    const bool ran_something = std::ranges::any_of(
        run.tools, [](const RunToolStep& tool) { return tool.name == "shell" && tool.ok; });
    if (run.how != RunEnd::How::done)
        says(LegVerdict::failed, problem_of(run, !role_of(kind).writes));
    else if (baton.status == Status::pass && kind == RoleKind::tester && !ran_something)
        says(LegVerdict::no_verdict, translate("It said the work passes, but ran no check."));
    else if (baton.status == Status::pass)
        says(LegVerdict::passed);
    else if (baton.status == Status::blocked)
        says(checks(kind) ? LegVerdict::blocked : LegVerdict::failed, baton.problem);
    else if (baton.status == Status::fail)
        says(LegVerdict::failed, baton.problem);
    else if (checks(kind))
        says(LegVerdict::no_verdict, translate("It gave no clear verdict."));
    else
        says(LegVerdict::passed);
    // A blocked or failed leg without a reason of its own shows its note instead.
    const bool needs_reason = leg.state == LegVerdict::blocked || leg.state == LegVerdict::failed;
    if (needs_reason && leg.problem.empty()) leg.problem = leg.note;
}

}  // namespace

// For a blocked run, why holds the action that was tried and is put into the sentence; otherwise
// it is the answer as it stands.
std::string problem_of(const RunEnd& run, bool read_only) {
    if (run.how != RunEnd::How::blocked) return run.why;
    return translate(read_only
                         ? "This teammate may only read, and tried: {action}. It was blocked, so nothing "
                           "changed."_t
                         : "Your permission mode wants your approval for: {action}. A relay can't stop to "
                           "ask, so do that step in a task or change the mode."_t,
                     {{"action", run.why}});
}

RelayLeg leg_from_run(EndedLeg ended) {
    const auto read = read_baton(ended.run.last);
    const Baton baton = read ? *read : without_block(ended.run.last);
    RelayLeg leg{.mate = ended.step.mate,
                 .pass = ended.step.pass,
                 .ms = ended.ms,
                 .note = baton.note,
                 .result = clip_chars(baton.rest, kResult),
                 .tokens_in = ended.run.tokens_in,
                 .tokens_out = ended.run.tokens_out};
    // Must come after the note is set, which may become the problem, and before the tools are
    // moved out of the run. It therefore sees all tool steps, also those cut off below.
    judge(leg, ended.kind, ended.run, baton);
    // What somebody changed is git's word; who only reads may name what matters.
    if (!ended.changed_files.empty() || role_of(ended.kind).writes)
        leg.files = std::move(ended.changed_files);
    else
        leg.files = baton.files;
    leg.tools = std::move(ended.run.tools);
    if (leg.tools.size() > kMostTools) leg.tools.resize(kMostTools);
    return leg;
}

}  // namespace zelk::background
