/*
 * Holds a conversation as a list of blocks and serves it in two ways: as rows laid out for the
 * screen, and as parts that can be read with nothing folded. Session events go through apply() and
 * append or change blocks; a streaming answer passes through the Markdown reader, whose unfinished
 * rest is the tail. Changes lower a mark, and rows are placed again when a method such as size()
 * or row() calls settle(). Loading gives blocks to the newest turns, while earlier ones stay as
 * history from which their parts are built on demand.
 */
#include "engine/tui/transcript/transcript.h"

#include <algorithm>
#include <span>
#include <unordered_map>

#include "base/error_words.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/agent/failure_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/activity/call_groups.h"
#include "engine/tui/activity/call_rows.h"
#include "engine/tui/render/markdown_lines.h"
#include "engine/tui/render/markdown_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/transcript/model_calls.h"
#include "engine/tui/transcript/others_words.h"
#include "engine/tui/transcript/stored_output.h"
#include "engine/tui/transcript/stored_turns.h"
#include "engine/tui/transcript/text_flow.h"
#include "engine/tui/transcript/whole_rows.h"

namespace zelk::tui {
namespace {

using Stage = ToolCard::Stage;

// How much of the end is laid out at once, after a change of the width or a resume.
constexpr size_t kTailRows = 1500, kTailBytes = 131072;
constexpr int64_t kPatienceMs = 2000;  // with a command, before its output shows

// A rough weight, not a count of the bytes held: 256 stands for the fixed cost of a turn and of
// each tool result, and a summary counts as 1024. load() uses it to decide how many entries get
// blocks, and memory() adds it up.
size_t text_size(const HistoryEntry& entry) {
    auto* turn = std::get_if<Turn>(&entry);
    if (!turn) return 1024;
    size_t size = turn->user.text.size() + turn->assistant.text.size() + 256;
    for (const ToolStep& step : turn->execution.tool_steps)
        size += step.assistant.text.size() + 256 * step.tool_results.size();
    return size;
}

// The error's own text comes first, then the words for a credential error of that name, and at
// last the name itself.
std::string words_of(const Error& error) {
    if (!error.text.empty()) return error_notice(error.text);  // may be a name
    std::string text = providers::credential_error_text(error.name);
    return text.empty() ? error_notice(error.name) : text;
}

// Compares from the newest entry backwards. Two entries match when they are the same object or
// have the same prompt, so a history whose entries were made anew still fits. An empty `end` gives
// false, which sends a first load down the full path.
bool ends_with(const History& history, const History& end) {
    auto prompt = [](const HistoryEntry& entry) {
        auto* turn = std::get_if<Turn>(&entry);
        return turn ? std::string_view(turn->user.text) : std::string_view();
    };
    return !end.empty() && history.size() >= end.size() &&
           std::equal(end.rbegin(), end.rend(), history.rbegin(),
                      [&](const auto& a, const auto& b) { return a == b || prompt(*a) == prompt(*b); });
}

const Line kBlank;

}  // namespace

// Several numberings meet here. An index into `blocks` changes when old blocks leave memory;
// `dropped` plus that index is the block number callers get, and it holds until clear(). A part is
// one of the `earlier` history entries or a block behind them: with 10 earlier ones, block 2 is
// part 12. `gone` plus a part's index also stays the same, whether turns are added in front or
// given up.
struct Transcript::State {
    tools::ToolSet tools;
    std::string workspace_root;
    std::shared_ptr<sessions::OpenSession> session;

    History history;     // as it was loaded
    size_t earlier = 0;  // of its turns, those without blocks
    uint64_t begin_in_log = 0;
    std::vector<Block> blocks;
    std::vector<std::pair<std::string, std::shared_ptr<const std::string>>> pastes;  // by their labels
    // Sorted, since calls_around() searches it by halves, and mutable because that const method
    // adds to it.
    mutable std::vector<size_t> headers;  // blocks that have one because the calls before were too many
    std::vector<size_t> turns;            // the first block of each
    size_t seen = 0;                      // so many blocks, with those that left memory, were on the screen
    size_t dropped = 0, gone = 0;         // blocks that left memory, whose numbers nobody else gets; parts
    // `block` is an index into `blocks`, and `since_ms` stays 0 until pass_time() first meets the
    // call running.
    struct OpenCard {
        size_t block{};
        int64_t since_ms{};
    };
    // One card may be listed twice, under its provisional and its final id; both entries then name
    // the same block.
    std::unordered_map<std::string, OpenCard> cards;  // of the running turn, by call
    std::vector<std::string> held;                    // calls that wait for leave
    // What the model may go back to: sessions and saved outputs, with their commands or files.
    std::unordered_map<std::string, std::string> sources;
    FileNames names;
    // Of the live turns, by the block above which they stand; it may come only later.
    std::unordered_map<size_t, std::vector<Notice>> asides;
    struct ShownCall {
        size_t block{}, place{};  // among its asides
        ModelCallRecord call;
    };
    std::optional<ShownCall> last_call;  // of the turn: the next one tells whether it was tried again
    size_t asked_at = 0;                 // the first block of what the model says now
    bool answered = false;               // and whether it has said it

    // The answer that streams in: its last part may still change.
    MarkdownReader reader;
    TextFlow flow;
    // Stands behind `blocks` as if it were part of it. settle() builds it anew from what the
    // reader hasn't finished.
    std::vector<Block> tail;
    CodeRows open_code;  // where it ends in a code block
    bool answering = false, answer_began = false, tail_changed = false, flows = false;
    bool error_told = false;  // of the running turn
    uint64_t answer_pieces = 0;
    std::string answer;
    std::vector<std::string> last_answers;  // the newest first
    bool in_turn = false;                   // its calls may get company

    // The rows, from one block on:
    int columns = 80;
    Theme theme = built_in_theme(true);
    bool collapsed = false;
    uint64_t generation = 1;
    bool new_layout = true;
    uint64_t edits = 0;
    size_t first = 0, changed = 0;  // the first block with rows; the first that was changed
    // Entry i counts the rows above block `first` + i, and one more entry at the end holds the
    // total. Blocks of 3 and 2 rows with a blank between them give 0, 3, 6.
    std::vector<size_t> starts;     // for each block from `first` on, and for the tail

    // Ends a streaming answer first, so the new block stands below all of it.
    void add(Block::Content content) {
        end_answer();
        // The size before the push is the new block's index, the first one whose rows must be
        // placed.
        changed = std::min(changed, blocks.size());
        std::vector<PromptMark> marks;
        if (const auto* prompt = std::get_if<UserContent>(&content)) marks = pastes_in(prompt->text);
        blocks.push_back(
            {.content = std::move(content), .marks = std::move(marks), .at_ms = wall_ms(), .rows = {}});
    }
    // The same paste may stand there twice, and one within another: the first that fits counts.
    std::vector<PromptMark> pastes_in(std::string_view text) const {
        std::vector<PromptMark> marks;
        // Each round takes the match nearest to `from` and goes on behind it, so the marks come in
        // order and don't overlap. On a tie the paste known longest wins, as a later one has to
        // start earlier to replace it.
        for (size_t from = 0; from < text.size() && !pastes.empty();) {
            PromptMark next{.start = text.npos, .shown = {}};
            for (const auto& [label, paste] : pastes) {
                std::string_view content = *paste;
                size_t at = text.find(content, from);
                if (at == text.npos) content = trim(content), at = text.find(content, from);  // at its ends
                // An empty paste would match at once with no length and leave `from` where it is,
                // and the loop wouldn't end.
                if (at < next.start && !content.empty()) next = {at, at + content.size(), label};
            }
            if (next.start == text.npos) break;
            from = next.end;
            marks.push_back(std::move(next));
        }
        return marks;
    }
    // With the calls around it, which share its rows.
    void touch(size_t index) {
        // The new number goes to this block alone, though its neighbours may be laid out again as
        // well.
        blocks[index].revision = ++edits;
        size_t end = index + 1;
        if (blocks[index].is_activity()) {
            // A change in one call can move the border between groups, so the calls that follow
            // without a gap are laid out again too, from the head of its group on.
            index = calls_around(index).first;
            while (end < blocks.size() && blocks[end].is_activity()) ++end;
        }
        changed = std::min(changed, index);
        for (; index < end; ++index) blocks[index].laid_out = false;
    }
    // From the first to behind the last of the calls that stand under one header with that one.
    std::pair<size_t, size_t> calls_around(size_t index) const;
    void note(ToolCard& card);
    void lay_out(size_t index);
    void lay_out_tail();

    void show_answer(std::string_view text) {
        if (text.empty()) return;
        // The raw text is kept for `last_answers`, while the reader makes blocks of the same text.
        answer += text;
        reader.add(text);
        take_answer();
        tail_changed = true;
    }
    void take_answer() {
        // Even when no block is finished, the mark goes down to where the tail begins, since the
        // unfinished text there has changed.
        changed = std::min(changed, blocks.size());
        for (MarkdownBlock& block : reader.take())
            blocks.push_back({.content = std::move(block),
                              .continues = std::exchange(answer_began, true),
                              .at_ms = wall_ms(),
                              .rows = {}});
    }
    // The order matters: what waits in the flow goes to the reader, finish() closes what is open,
    // and the last blocks are fetched before the reader is replaced. With no answer running it
    // does nothing, so callers needn't ask first.
    void end_answer() {
        if (!answering) return;
        show_answer(flow.take_all());
        reader.finish();
        take_answer();
        reader = {};
        answering = answer_began = false;
        // The reader is new by now, so the next settle() removes the tail.
        tail_changed = true;
        if (std::string_view text = trim(answer); !text.empty()) {
            last_answers.emplace(last_answers.begin(), text);
            if (last_answers.size() > 3) last_answers.pop_back();
        }
        answer.clear();
    }

    void take(const agent::SessionText& text);
    void take(const agent::ToolActivity& activity);
    void take(const agent::TurnEnd& end);
    void take(const ModelCallRecord& call);
    void begin(const agent::PromptBegun& begun);

    Part part_of(std::vector<Block> blocks, const Block* above, bool apart, int64_t before_ms) const;
    int64_t time_before(size_t block) const;

    void settle();
    void place_rows();
    // Blocks and tail as one sequence: with 5 blocks, index 6 is tail[1].
    const Block& block(size_t index) const {
        return index < blocks.size() ? blocks[index] : tail[index - blocks.size()];
    }
    size_t block_count() const { return blocks.size() + tail.size(); }
    // The place in `starts` of the block that has the row; a blank row belongs to the block below it.
    size_t place_of(size_t row) const {
        // With starts 0, 3, 6 the upper bound of row 3 is at place 2, so the row belongs to place
        // 1. Where blocks without rows share a start, the last of them is found, which is the one
        // that has the row.
        return static_cast<size_t>(std::ranges::upper_bound(starts, row) - starts.begin()) - 1;
    }
};

// Clears what the last turn left for its cards, retries and errors. The index of the turn's first
// block is noted before the prompt is added, because keep_last() looks for the prompt there.
void Transcript::State::begin(const agent::PromptBegun& begun) {
    cards.clear();
    turns.push_back(blocks.size());
    last_call.reset();
    error_told = false;
    if (begun.resumes)
        return add(Notice{.title = "session", .text = "Resuming the interrupted request", .extra = {}});
    add(words_of(begun.prompt));
}

void Transcript::State::take(const agent::SessionText& text) {
    using Kind = agent::SessionText::Kind;
    using Tone = Notice::Tone;
    auto worded = [&](Tone tone) {
        return Notice{
            .tone = tone, .title = text.label, .text = text.text, .extra = text.detail, .folds = true};
    };
    auto notice = [&](Tone tone) {
        if (!text.text.empty()) add(worded(tone));
    };
    switch (text.kind) {
        case Kind::answer_started: end_answer(); break;
        case Kind::answer:
            answering = true;
            ++answer_pieces;
            // Once tick() has run, text waits in the flow for its time. Before that nothing would
            // take it out again, so it shows at once.
            flows ? flow.add(text.text) : show_answer(text.text);
            break;
        case Kind::answer_ended: end_answer(); break;
        // What was already shown of the withdrawn answer stays as finished blocks above the
        // notice.
        case Kind::answer_withdrawn:
            end_answer();
            add(Notice{.tone = Tone::warning, .title = {}, .text = "Restarted the answer", .extra = {}});
            break;
        case Kind::user_feedback: add(UserContent{.text = text.text, .work_id = {}, .images = {}}); break;
        case Kind::notice: notice(Tone::note); break;
        // Filed under the index that the next block will get, so it stands above that one.
        case Kind::aside: asides[blocks.size()].push_back(worded(Tone::note)); break;
        case Kind::attention: notice(Tone::warning); break;
        case Kind::error:
            notice(Tone::error);
            // Keeps the end of the turn from telling the failure a second time.
            error_told = true;
            break;
        case Kind::answer_continued:
        case Kind::thought: break;
    }
}

// Looks for the card by the call's id, then by the provisional one it may have been announced
// under, and makes a card if neither is known. News of progress alone doesn't make one.
void Transcript::State::take(const agent::ToolActivity& activity) {
    in_turn = true;
    const ToolCall& call = activity.call;
    auto card = cards.find(call.id);
    if (card == cards.end() && !call.provisional_id.empty()) card = cards.find(call.provisional_id);
    if (card == cards.end()) {
        if (activity.stage == Stage::progress) return;
        add(std::make_shared<ToolCard>());
        card = cards.emplace(call.id, OpenCard{blocks.size() - 1}).first;
    }
    // Copied, since the emplace below may rehash the map and leave the iterator invalid.
    const OpenCard open = card->second;
    // From here on, output and holds that name the final id find the same card.
    if (card->first != call.id) cards.emplace(call.id, open);
    ToolCard& shown = *blocks[open.block].card();
    shown.take(activity, workspace_root);
    note(shown);
    touch(open.block);
}

// Closes what the turn left open: the answer first, then cards without an end. After that come the
// notice of a cancel or failure, the turn's summary, and last of all a save that failed.
void Transcript::State::take(const agent::TurnEnd& end) {
    using Outcome = agent::TurnEnd::Outcome;
    end_answer();
    const bool cancelled = end.outcome == Outcome::interrupted;
    for (const auto& [id, open] : cards) {
        ToolCard& card = *blocks[open.block].card();
        if (card.ended()) continue;
        // Read before the stage is overwritten, because it chooses between the last two texts:
        // without a cancel or a failure, a call that was merely announced wasn't executed, and one
        // that got further didn't report.
        const bool started = card.stage != Stage::announced;
        card.stage = cancelled ? Stage::cancelled : Stage::failed;
        card.text = cancelled                        ? "Cancelled"
                    : end.outcome == Outcome::failed ? "Tool failed:"
                    : started                        ? "Tool completion was not reported:"
                                                     : "Tool was not executed:";
        card.output.finish();
        touch(open.block);
    }
    // Output that has a replay in the session gives up its copy in memory, and the flag lets
    // restore_output() fetch it later. Without a session or a handle it stays, as nothing could
    // bring it back. A card listed under two ids just gets the same values twice.
    for (const auto& [id, open] : cards) {
        ToolCard& card = *blocks[open.block].card();
        if (!session || !card.result || card.result->command_replay.handle.empty()) continue;
        card.output = {};  // it shows in the whole conversation only, which reads it from the session
        card.output_cut = true;
    }
    cards.clear();
    in_turn = false;
    if (cancelled && end.finish_reason != "steering_handoff")  // else a new prompt says it
        add(Notice{.tone = Notice::Tone::stopped,
                   .title = {},
                   .text = "Cancelled · What can zelk do differently?",
                   .extra = {}});
    if (end.outcome == Outcome::failed && !error_told)
        add(Notice{
            .tone = Notice::Tone::error, .title = {}, .text = agent::failure_notice(end), .extra = {}});
    const auto* turn = end.turn ? std::get_if<Turn>(end.turn.get()) : nullptr;
    if (turn && turn->execution.turn_summary) add(summary_of(blocks, *turn->execution.turn_summary));
    if (end.save_error)
        add(Notice{.tone = Notice::Tone::error,
                   .title = "session",
                   .text = "Couldn't save this turn: " + std::string(trim(words_of(*end.save_error), ".")) +
                           ". It may be missing when you reopen this session.",
                   .extra = {}});
}

// Walks back to the head of the run of calls, or to the nearest noted header, then cuts the run
// into groups until one holds `index`. With calls in blocks 4 to 13 and a first group of 6, index
// 11 leads past blocks 4 to 9, notes 10 as a header and returns 10 with the end of that group. The
// block at `index` must be a call.
std::pair<size_t, size_t> Transcript::State::calls_around(size_t index) const {
    auto begins = [&](size_t at) { return std::ranges::binary_search(headers, at); };
    size_t start = index;
    while (start > 0 && blocks[start - 1].is_activity() && !begins(start)) --start;
    std::vector<const ToolCard*> cards;
    for (size_t i = start; i < blocks.size() && blocks[i].is_activity(); ++i)
        cards.push_back(blocks[i].card());
    for (std::span<const ToolCard* const> rest = cards;;) {
        const size_t size = calls_under_one_header(rest);
        if (index < start + size) return {start, start + size};
        start += size;
        // Inserted where the order stays sorted. The next walk back from a later call stops here
        // and needn't cut the run from its head again.
        if (!begins(start)) headers.insert(std::ranges::upper_bound(headers, start), start);
        rest = rest.subspan(size);
    }
}

// Takes note of what other rows need to know of a call.
void Transcript::State::note(ToolCard& card) {
    if (card.file) names.add(card.file->path);
    CallSubject& subject = card.subject;
    auto known = [&](const std::string& key) {
        auto found = sources.find(key);
        return found == sources.end() ? std::string() : found->second;
    };
    // Set before the handles below are filed, so that output of this call leads to the session's
    // command as well. An unknown session leaves the text empty, and then nothing is filed.
    if (subject.kind == CallKind::terminal) subject.text = known(subject.session);
    if (subject.kind == CallKind::more_output && subject.source.empty()) subject.source = known(subject.text);
    if (!card.result || subject.text.empty()) return;
    for (const std::string* handle : {&card.result->command_replay.handle, &card.result->output_handle})
        if (!handle->empty()) sources[*handle] = subject.text;
    // The plain search spares a parse where the word isn't there. Output that has it but doesn't
    // parse as JSON files nothing.
    if (subject.kind == CallKind::command && card.result->output.contains("\"session_id\""))
        if (auto result = json::Document::parse(card.result->output))
            sources[std::string((*result)["session_id"].text())] = subject.text;
}

// Calls that follow each other have their rows in the first one's place.
void Transcript::State::lay_out(size_t index) {
    if (!blocks[index].is_activity()) return blocks[index].lay_out(columns, theme, false);
    const auto [start, end] = calls_around(index);
    std::vector<const ToolCard*> calls;
    // The other calls of the group end up without rows but marked as laid out, so place_rows()
    // gives them no height and doesn't lay the group out again for each.
    for (size_t i = start; i < end; ++i) {
        calls.push_back(blocks[i].card());
        blocks[i].rows.clear();
        blocks[i].laid_out = true;
    }
    call_rows(calls, {.columns = columns, .collapsed = collapsed, .names = &names}, theme,
              blocks[start].rows);
}

void Transcript::State::lay_out_tail() {
    for (Block& block : tail) {
        const auto& text = std::get<MarkdownBlock>(block.content);
        // Just the last block can still grow. Its code goes on from `open_code` and the rows it
        // already has; after a block laid out in the usual way that state fits nothing and is
        // reset.
        if (text.kind == MarkdownBlock::Kind::code && &block == &tail.back()) {
            growing_code_rows(text, columns, theme, open_code, block.rows);
        } else {
            block.lay_out(columns, theme, &block == &tail.back());
            open_code = {};
        }
    }
}

// Finds the rows that the screen may want: all that were there and what is new, or after a new layout those
// at the end.
void Transcript::State::settle() {
    if (std::exchange(tail_changed, false)) {
        ++edits;
        // The last block's rows go over to its successor, since growing code is laid out on top of
        // what is there.
        std::vector<Line> rows = tail.empty() ? std::vector<Line>() : std::move(tail.back().rows);
        tail.clear();
        bool continues = answer_began;
        for (MarkdownBlock& block : reader.rest())
            tail.push_back(
                {.content = std::move(block), .continues = std::exchange(continues, true), .rows = {}});
        if (!tail.empty()) tail.back().rows = std::move(rows);
        lay_out_tail();
        changed = std::min(changed, blocks.size());
    }
    if (std::exchange(new_layout, false)) {
        for (Block& block : blocks) block.laid_out = false;
        open_code = {};
        lay_out_tail();
        size_t rows = 0;
        // Goes up from the end until some 1500 rows are there, with one more counted per block for
        // a gap. With 100 blocks of 49 rows it stops after 30, so `first` is 70, and the older
        // blocks are left out of the rows.
        for (first = blocks.size(); first > 0 && rows < kTailRows; --first) {
            Block& block = blocks[first - 1];
            lay_out(first - 1);
            rows += block.rows.size() + 1;
        }
        starts.clear();
        // With `starts` empty and the mark at `first`, place_rows() counts from 0 again.
        changed = first;
    }
    // When the tail goes and nothing takes its place, `changed` equals the new count, and the size
    // of `starts` alone tells that rows must be placed.
    if (changed < block_count() || starts.size() != block_count() - first + 1) place_rows();
}

void Transcript::State::place_rows() {
    changed = std::max(changed, first);
    // Begins at the first changed block, whose own start is still right because the blocks above
    // it kept their rows, and adds up from there. A mark beyond the entries there are is pulled
    // back to the last of them.
    size_t index = std::min(changed - first, starts.empty() ? 0 : starts.size() - 1);
    starts.resize(block_count() - first + 1);
    if (index == 0) starts[0] = 0;
    for (; index < starts.size() - 1; ++index) {
        const size_t at = first + index;
        if (at < blocks.size() && !blocks[at].laid_out) lay_out(at);
        const Block& here = block(at);
        // The blank row is counted to the lower block. A block without rows, such as a call shown
        // by the first of its group, gets none, or blanks would pile up.
        const bool gap = index > 0 && !here.rows.empty() && apart(block(at - 1), here);
        starts[index + 1] = starts[index] + gap + here.rows.size();
    }
    changed = block_count();
}

Transcript::Transcript() : state_(std::make_unique<State>()) {}
Transcript::~Transcript() = default;

void Transcript::set_tools(tools::ToolSet tools, std::string workspace_root,
                           std::shared_ptr<sessions::OpenSession> session) {
    state_->tools = std::move(tools);
    state_->workspace_root = std::move(workspace_root);
    state_->session = std::move(session);
}

// Carries over what isn't the conversation: tools, session, layout, and whether ticks run. The
// higher generation tells that former rows are void, and the entries and blocks so far are added
// to `gone`, so their numbers aren't given out again.
void Transcript::clear() {
    State fresh;
    fresh.tools = std::move(state_->tools);
    fresh.workspace_root = std::move(state_->workspace_root);
    fresh.session = std::move(state_->session);
    fresh.columns = state_->columns;
    fresh.theme = state_->theme;
    fresh.collapsed = state_->collapsed;
    fresh.generation = state_->generation + 1;
    fresh.gone = state_->gone + state_->earlier + state_->blocks.size();
    fresh.flows = state_->flows;
    *state_ = std::move(fresh);
    left.reset();
}

void Transcript::was_seen() { state_->seen = state_->dropped + state_->blocks.size(); }

size_t Transcript::unseen_warnings() const {
    const std::vector<Block>& blocks = state_->blocks;
    // Turns a count that includes dropped blocks into an index: 10 seen and 4 dropped give 6. The
    // inner min keeps 3 less 4 from wrapping to a huge number.
    const size_t first = std::min(state_->seen - std::min(state_->seen, state_->dropped), blocks.size());
    return static_cast<size_t>(
        std::count_if(blocks.begin() + static_cast<ptrdiff_t>(first), blocks.end(), [](const Block& block) {
            const auto* notice = std::get_if<Notice>(&block.content);
            return notice && (notice->tone == Notice::Tone::warning || notice->tone == Notice::Tone::error);
        }));
}

uint64_t Transcript::begin_in_log() const { return state_->begin_in_log; }

void Transcript::load(const History& history, uint64_t begin) {
    State& state = *state_;
    // The same conversation with more turns in front. Blocks and rows stay as they are; the number
    // of entries without blocks grows, and `gone` falls by as much, so its sum with a part's index
    // holds.
    if (ends_with(history, state.history)) {
        const size_t more = history.size() - state.history.size();
        state.earlier += more;
        state.gone -= more;
        state.history = history;
        state.begin_in_log = begin;
        return;
    }
    clear();
    state.history = history;
    state.begin_in_log = begin;
    state.earlier = history.size();
    // Goes back from the newest entry until the weight reaches 128 KiB. The limit is checked
    // before an entry is taken, so the one that crosses it still gets blocks, and a single huge
    // turn is shown rather than nothing.
    for (size_t bytes = 0; state.earlier > 0 && bytes < kTailBytes;)
        bytes += text_size(*history[--state.earlier]);
    for (size_t i = state.earlier; i < history.size(); ++i) {
        state.turns.push_back(state.blocks.size());
        add_stored_turn(*history[i], state.tools.get(), state.workspace_root, state.blocks);
    }
    // Restored blocks count as seen, so unseen_warnings() starts with what comes after them.
    was_seen();
    // Done in order, since a later call may refer to an output or a terminal that an earlier one
    // noted.
    for (Block& block : state.blocks)
        if (ToolCard* card = block.card()) state.note(*card);
    // Searches the whole history from the newest entry back, those without blocks included, and
    // stops at three answers.
    for (size_t i = history.size(); i > 0 && state.last_answers.size() < 3; --i)
        if (auto* turn = std::get_if<Turn>(history[i - 1].get()))
            if (std::string_view text = trim(turn->assistant.text); !text.empty())
                state.last_answers.emplace_back(text);
}

// Places a model call's notice above what it led to. `asked_at` is where the answer began; once a
// call has shown text, later ones move down to the first tool card, or to the index behind the
// last block, where the next block will get them.
void Transcript::State::take(const ModelCallRecord& call) {
    size_t at = asked_at;
    // What comes behind the answer, such as a safety review, stands above the calls of tools.
    while (answered && at < blocks.size() && !blocks[at].card()) ++at;
    answered = answered || call.showed_text;
    // part() adds these asides and the rows on the screen don't have them, so a new revision is
    // enough and nothing is laid out again.
    auto changed_above = [&](size_t block) {
        if (block < blocks.size()) blocks[block].revision = ++edits;
    };
    if (call.resent_as_try && last_call) {
        // The former call's notice is worded again in its place, now that the record of the next
        // try is known.
        asides[last_call->block][last_call->place] = model_call_notice(last_call->call, {&call, 1});
        changed_above(last_call->block);
    }
    std::vector<Notice>& above = asides[at];
    // The size before the push is the place the notice will get. A call for compaction isn't
    // remembered, so it can't be taken for the one that was tried again.
    if (!call.for_compaction) last_call = {at, above.size(), call};
    above.push_back(model_call_notice(call));
    changed_above(at);
}

void Transcript::apply(const agent::SessionEvent& event) {
    State& state = *state_;
    if (auto* text = std::get_if<agent::SessionText>(&event)) return state.take(*text);
    if (auto* activity = std::get_if<agent::ToolActivity>(&event)) return state.take(*activity);
    if (auto* begun = std::get_if<agent::PromptBegun>(&event)) return state.begin(*begun);
    if (auto* mail = std::get_if<sessions::Mail>(&event)) return state.add(words_of(mail->content));
    if (auto* end = std::get_if<agent::TurnEnd>(&event)) return state.take(*end);
    // The next answer starts behind the blocks there are now, and model calls are placed at that
    // index until one of them has shown text.
    if (auto* phase = std::get_if<agent::TurnPhase>(&event); phase && *phase == agent::TurnPhase::working) {
        state.asked_at = state.blocks.size();
        state.answered = false;
    }
    if (auto* call = std::get_if<ModelCallRecord>(&event)) return state.take(*call);
    if (auto* output = std::get_if<agent::CommandOutput>(&event)) {
        auto card = state.cards.find(output->call_id);
        if (card == state.cards.end()) return;
        ToolCard& shown = *state.blocks[card->second.block].card();
        // Output is collected from the first byte on, but rows change just when the card shows it,
        // which pass_time() turns on for a call that runs long.
        shown.output.write(output->bytes, output->to_stderr);
        if (shown.shows_output) state.touch(card->second.block);
    }
    if (auto* compaction = std::get_if<agent::ContextCompaction>(&event)) {
        const bool failed = compaction->state == agent::ContextCompaction::State::failed;
        if (!compaction->text.empty())
            add_notice(Notice{.tone = failed ? Notice::Tone::warning : Notice::Tone::note,
                              .title = "context",
                              .text = compaction->text,
                              .extra = {}});
    }
}

// Takes the full list of waiting calls each time: those no longer in it are let go, the others are
// marked. Ids without a card, and cards that have ended or are already right, are passed over,
// which spares a new layout.
void Transcript::hold(std::span<const std::string> calls) {
    State& state = *state_;
    auto set = [&](const std::string& call, bool held) {
        const auto card = state.cards.find(call);
        if (card == state.cards.end()) return;
        ToolCard& shown = *state.blocks[card->second.block].card();
        if (shown.ended() || shown.held == held) return;
        shown.held = held;
        state.touch(card->second.block);
    };
    for (const std::string& call : state.held)
        if (std::ranges::find(calls, call) == calls.end()) set(call, false);
    for (const std::string& call : calls) set(call, true);
    state.held.assign(calls.begin(), calls.end());
}

// Unlike State::add() this leaves a streaming answer open, which goes on below the notice.
void Transcript::add_notice(Notice notice) {
    // Between two parts of an answer that streams, never within one.
    state_->changed = std::min(state_->changed, state_->blocks.size());
    state_->blocks.push_back({.content = std::move(notice), .at_ms = wall_ms(), .rows = {}});
}

// Returns true while text still waits. The first call also switches the flow on for good, even
// through clear().
bool Transcript::tick(int64_t now_ms) {
    State& state = *state_;
    state.flows = true;
    state.show_answer(state.flow.take(now_ms));
    pass_time(now_ms);
    return !state.flow.empty();
}

void Transcript::pass_time(int64_t now_ms) {
    State& state = *state_;
    for (auto& [id, open] : state.cards) {
        ToolCard& card = *state.blocks[open.block].card();
        if (card.stage == Stage::announced || card.ended() || card.shows_output) continue;
        // The clock starts when the running call is first met here, not when it began: met at
        // 5000, it shows its output from 7000 on. A command that ends sooner isn't opened up.
        if (!open.since_ms) open.since_ms = now_ms;
        if (now_ms - open.since_ms < kPatienceMs) continue;
        card.shows_output = true;
        state.touch(open.block);
    }
}

void Transcript::set_layout(int columns, const Theme& theme, bool collapsed) {
    State& state = *state_;
    // The same layout again costs nothing. Any difference lays the rows out anew, and the
    // generation tells that former row numbers no longer hold.
    if (state.columns == columns && state.theme == theme && state.collapsed == collapsed) return;
    state.collapsed = collapsed;
    state.columns = columns;
    state.theme = theme;
    state.new_layout = true;
    ++state.generation;
}

size_t Transcript::size() const {
    state_->settle();
    // settle() leaves at least one entry in `starts`, so back() is there even for an empty
    // transcript, where it is 0.
    return state_->starts.back();
}

const Line& Transcript::row(size_t index) const {
    State& state = *state_;
    state.settle();
    // Counting from the block's end finds the blank row without a flag: with starts 0, 3, 6 and a
    // lower block of 2 rows, row 3 is 3 from the end and so blank, and row 4 is rows[0]. The index
    // must be below size().
    const size_t place = state.place_of(index);
    const std::vector<Line>& rows = state.block(state.first + place).rows;
    const size_t from_end = state.starts[place + 1] - index;  // a blank row may stand before the block's own
    return from_end > rows.size() ? kBlank : rows[rows.size() - from_end];
}

// An estimate, with 128 bytes standing for a row. Entries without blocks are weighed by their
// history, the others by their blocks and the results their cards hold.
size_t Transcript::memory() const {
    size_t bytes = 0;
    for (size_t i = 0; i < state_->earlier; ++i) {
        bytes += text_size(*state_->history[i]);
        if (const auto* turn = std::get_if<Turn>(state_->history[i].get()))
            for (const ToolStep& step : turn->execution.tool_steps)
                for (const ToolResult& result : step.tool_results) bytes += result.output.size();
    }
    for (const Block& block : state_->blocks) {
        bytes += sizeof(Block) + 128 * block.rows.size();
        if (const ToolCard* card = block.card(); card && card->result)
            bytes += card->result->output.size() + card->result->display_output.size() +
                     (card->whole_output ? card->whole_output->size() : 0);
    }
    return bytes;
}

// Puts the label in place of each known paste and copies what lies between. The marks come in
// order and don't overlap, so one pass is enough.
std::string Transcript::in_short(std::string_view prompt) const {
    std::string text;
    size_t at = 0;
    for (const PromptMark& paste : state_->pastes_in(prompt)) {
        text.append(prompt.substr(at, paste.start - at)).append(paste.shown);
        at = paste.end;
    }
    return text.append(prompt.substr(at));
}

void Transcript::know_paste(std::string label, std::shared_ptr<const std::string> content) {
    constexpr size_t kMost = 16;  // they wait for their prompts' turns
    auto& pastes = state_->pastes;
    // The oldest goes when there are 16, and a prompt added later shows that text without a label.
    if (pastes.size() == kMost) pastes.erase(pastes.begin());
    pastes.emplace_back(std::move(label), std::move(content));
}

size_t Transcript::forgotten() const { return state_->gone; }

// Gives up what lies before the turns in `last`. While a turn, an answer or a call is open it does
// nothing, because open cards hold indices into `blocks` that would shift.
void Transcript::keep_last(const History& last, uint64_t begin) {
    State& state = *state_;
    if (state.in_turn || state.answering || !state.cards.empty()) return;
    // Pairs turns from the newest back. With 5 in `last` and 8 that have blocks, 5 are kept and
    // first_kept is 3; with just 3 that have blocks, all 3 are kept and the other 2 remain as
    // entries without blocks.
    const size_t kept = std::min(last.size(), state.turns.size()), first_kept = state.turns.size() - kept;
    for (size_t i = 0; i < kept; ++i) {
        const auto* turn = std::get_if<Turn>(last[last.size() - kept + i].get());
        const auto* prompt = std::get_if<UserContent>(&state.blocks[state.turns[first_kept + i]].content);
        // A pair that differs, or a turn that begins with a notice instead of a prompt, means the
        // two lists can't be matched, and nothing is touched.
        if (!turn || !prompt || prompt->text != turn->user.text) return;
    }
    // No block has to go, just entries in front of them: with 10 of those and 2 to keep, `gone`
    // grows by 8.
    if (const size_t earlier = last.size() - kept; first_kept == 0) {  // it was loaded, and never laid out
        if (earlier >= state.earlier) return;
        state.gone += state.earlier - earlier;
        state.earlier = earlier;
        state.history = last;
        state.begin_in_log = begin;
        return;
    }
    // Here all blocks before the first kept turn go, and the loaded history with them. `dropped`
    // grows by the same count, so the block numbers of what remains stay valid.
    const size_t count = state.turns[first_kept];
    state.gone += state.earlier + count;
    state.dropped += count;
    state.earlier = 0;
    state.history.clear();
    state.begin_in_log = begin;
    state.blocks.erase(state.blocks.begin(), state.blocks.begin() + static_cast<ptrdiff_t>(count));
    state.turns.erase(state.turns.begin(), state.turns.begin() + static_cast<ptrdiff_t>(first_kept));
    // Turns, headers and asides store indices into `blocks`, so they move down by what was erased,
    // and entries for erased blocks go.
    for (size_t& turn : state.turns) turn -= count;
    std::erase_if(state.headers, [&](size_t block) { return block < count; });
    for (size_t& header : state.headers) header -= count;
    std::unordered_map<size_t, std::vector<Notice>> asides;
    for (auto& [at, notices] : state.asides)
        if (at >= count) asides.emplace(at - count, std::move(notices));
    state.asides = std::move(asides);
    // Its index is out of date now. Without it, a later retry gets a notice of its own instead of
    // rewording the wrong one.
    state.last_call.reset();
    state.new_layout = true;
    ++state.generation;
}

uint64_t Transcript::generation() const { return state_->generation; }

size_t Transcript::block_of(size_t row) const {
    state_->settle();
    // `dropped` is added so the number outlasts keep_last(). A row behind the end gives the number
    // one past the last block.
    return state_->dropped + state_->first + std::min(state_->place_of(row), state_->starts.size() - 1);
}

size_t Transcript::block_start(size_t block) const {
    state_->settle();
    const std::vector<size_t>& starts = state_->starts;
    // Numbers of blocks that left memory become 0 here instead of wrapping, and so lead to row 0.
    // Numbers behind the end give the total of rows.
    block -= std::min(block, state_->dropped);
    return block < state_->first ? 0 : starts[std::min(block - state_->first, starts.size() - 1)];
}

// Counts the leading blocks that won't change any more. A call that may still change counts from
// the head of its group, because the rows of the whole group stand there.
size_t Transcript::final_blocks() const {
    const State& state = *state_;
    size_t count = state.blocks.size();
    auto change = [&](size_t block) {
        count = std::min(count, state.blocks[block].is_activity() ? state.calls_around(block).first : block);
    };
    // The last group may still get a call while the turn runs. Once text follows in the tail, it
    // is closed.
    if (state.in_turn && count > 0 && state.blocks.back().is_activity() && state.tail.empty())
        change(count - 1);
    for (const auto& [id, open] : state.cards)
        if (!state.blocks[open.block].card()->ended()) change(open.block);
    return count;
}

// Where the lines begin that the next one may make a table of; the text's size when there are none.
static size_t table_head(std::string_view text) {
    // In "a\n| x | y |\n|--" the last line is a rule as far as it goes, so the head is the line
    // above, at 2. Without a line break rfind gives npos, and + 1 makes that 0.
    const size_t last = text.rfind('\n') + 1;
    const bool rule = text.find_first_not_of("-:| \t", last) == text.npos;  // as far as it is there
    const size_t head = rule && last > 0 ? text.substr(0, last - 1).rfind('\n') + 1 : last;
    return has_pipe(text.substr(head)) ? head : text.size();
}

// Calls that run, or that others may still join, change their header. Text that streams in grows at its end,
// and its last row may get a word of the one before; code grows above a rule, and a table in all its columns.
size_t Transcript::final_rows() const {
    const State& state = *state_;
    const size_t blocks = final_blocks(), rows = size();
    if (blocks < state.blocks.size()) return block_start(state.dropped + blocks);
    if (!state.answering || rows == 0) return rows;
    if (state.tail.empty()) return rows - 1;
    // What is begun in a text shows as if it were closed; should that never come, its signs stand there. And
    // the line that comes may yet belong to the text above it.
    size_t final = rows, end = rows;
    for (size_t i = state.tail.size(); i-- > 0;) {
        const Block& block = state.tail[i];
        const auto& text = std::get<MarkdownBlock>(block.content);
        // The tail's starts are the last ones before the total: with 6 entries and 2 tail blocks,
        // i = 1 takes starts[4] and i = 0 takes starts[3].
        const size_t start = state.starts[state.starts.size() - 1 - (state.tail.size() - i)];
        const bool last = end == rows;
        // Two rows are held back at the very end, but none above the block's own start.
        if (last) final = std::max(start, end - std::min<size_t>(end, 2));
        // Lays the block out in another way it may yet turn out and keeps the rows that both have
        // in common. With `end` at 20 and 5 rows, of which the third is the first to differ, 20 -
        // 3 = 17 rows are final.
        const auto keep_only = [&](const MarkdownBlock& otherwise, bool open) {
            std::vector<Line> others;
            markdown_rows(otherwise, state.columns, state.theme, open, others);
            const auto change = std::ranges::mismatch(block.rows, others).in1;
            final = std::min(final, end - static_cast<size_t>(block.rows.end() - change));
        };
        if (text.kind == MarkdownBlock::Kind::text) {
            // The last block was laid out as open and is tried as closed; for those above it is
            // the other way round.
            keep_only(text, !last);
            // Should the last lines become a table, they leave this text, so what stands above
            // them is laid out alone for the comparison.
            if (const size_t head = table_head(text.text); last && head < text.text.size()) {
                MarkdownBlock above = text;
                above.text.resize(head);
                keep_only(above, false);
            }
        }
        if (text.kind == MarkdownBlock::Kind::table) final = std::min(final, start);
        end = start;
    }
    return final;
}

size_t Transcript::parts() const {
    state_->settle();
    return state_->earlier + state_->block_count();
}

// Entries without blocks don't change, hence 0. A tail block is made anew with each piece of text,
// so its number moves with `edits`.
uint64_t Transcript::revision(size_t part) const {
    const State& state = *state_;
    if (part < state.earlier) return 0;
    part -= state.earlier;
    return part < state.blocks.size() ? state.blocks[part].revision : state.edits + part;
}

int Transcript::columns() const { return state_->columns; }
const Theme& Transcript::theme() const { return state_->theme; }

Transcript::Part Transcript::part(size_t index) const {
    const State& state = *state_;
    if (index < state.earlier)
        return stored_part(*state.history[index], index > 0 || state.begin_in_log,
                           index > 0 ? state.history[index - 1].get() : nullptr);
    const Block* above = index > state.earlier ? &state.block(index - state.earlier - 1) : nullptr;
    const Block& shown = state.block(index - state.earlier);
    // Copied without its rows, because a part is laid out for the columns and theme it is asked
    // for.
    Block copy{.content = shown.content,
               .continues = shown.continues,
               .asides = shown.asides,
               .at_ms = shown.at_ms,
               .rows = {}};
    // Asides of live turns are kept apart from the blocks, as they may come before their block
    // does. Here they join those that a stored turn brought along.
    if (const auto live = state.asides.find(index - state.earlier); live != state.asides.end())
        std::ranges::copy(live->second, std::back_inserter(copy.asides));
    return state.part_of({std::move(copy)}, above, index > 0 || state.begin_in_log,
                         state.time_before(index - state.earlier));
}

Transcript::Part Transcript::stored_part(const HistoryEntry& entry, bool apart,
                                         const HistoryEntry* before) const {
    std::vector<Block> blocks;
    // The blocks are built on each call and belong to the part alone, so `blocks` and the row
    // numbers stay as they are.
    add_stored_turn(entry, state_->tools.get(), state_->workspace_root, blocks);
    const auto* turn = before ? std::get_if<Turn>(before) : nullptr;
    return state_->part_of(std::move(blocks), nullptr, apart, turn ? begin_of(*turn) : 0);
}

Transcript::Part Transcript::notice_part(Notice notice, bool apart) const {
    Block block{.content = std::move(notice), .rows = {}};
    return state_->part_of({std::move(block)}, nullptr, apart, 0);
}

// Of the nearest thing above it that has one.
int64_t Transcript::State::time_before(size_t index) const {
    // The limit keeps a long run without times cheap. From index 100 the search ends at 36; from
    // index 50 it reaches 0 and may go on to the last entry without blocks. The result is 0 when
    // no time was found.
    constexpr size_t kFarthest = 64;
    const size_t last = index > kFarthest ? index - kFarthest : 0;
    while (index > last)
        if (const int64_t at = block(--index).at_ms) return at;
    const auto* turn = last == 0 && earlier > 0 ? std::get_if<Turn>(history[earlier - 1].get()) : nullptr;
    return turn ? begin_of(*turn) : 0;
}

// With nothing folded.
Transcript::Part Transcript::State::part_of(std::vector<Block> shown, const Block* above, bool begins_apart,
                                            int64_t before_ms) const {
    // Reading is put off: the part carries a size and a function, and stored output is fetched
    // when that function is called. What the function needs is shared or copied into it, so it may
    // outlive this state.
    Part part;
    for (Block& block : shown) {
        const ToolCard* card = block.card();
        if (!card || !session || !card->result || !card->output_cut) continue;
        const ToolResult& result = *card->result;
        // The weight of what reading would bring, chosen as restore_output() chooses: the replay
        // if there is one, else the saved text.
        part.bytes +=
            result.command_replay.handle.empty() ? result.stored_bytes : result.command_replay.framed_bytes;
        block.content = std::make_shared<ToolCard>(*card);  // all of it needn't stay when the view goes
    }
    if (above && !shown.empty()) begins_apart = apart(*above, shown.front());
    part.read = [blocks = std::make_shared<std::vector<Block>>(std::move(shown)), begins_apart, before_ms,
                 store = session] {
        std::vector<Piece> pieces;
        int64_t before = before_ms;
        for (size_t i = 0; i < blocks->size(); ++i) {
            const Block& block = (*blocks)[i];
            // Comes before whole_pieces(), since the block is cut into pieces with its output in
            // place. The card's flag is cleared by it, so reading again doesn't fetch the output
            // twice.
            if (ToolCard* card = block.card(); card && store) restore_output(*card, *store);
            const bool is_apart = i == 0 ? begins_apart : apart((*blocks)[i - 1], block);
            for (size_t piece = 0; piece < whole_pieces(block); ++piece)
                pieces.push_back([blocks, i, piece, is_apart, before](int columns, const Theme& theme) {
                    std::vector<Line> rows;
                    const Block& shown_block = (*blocks)[i];
                    // Asides go above the first piece, with blanks between. A block that stands
                    // apart and has one aside gives blank, aside, blank, block; one that doesn't
                    // stand apart lacks the first blank.
                    bool gap = is_apart && piece == 0;
                    if (piece == 0)
                        for (const Notice& aside : shown_block.asides) {
                            if (std::exchange(gap, true)) rows.emplace_back();
                            whole_rows({.content = aside, .rows = {}}, 0, before, columns, theme, rows);
                        }
                    if (gap) rows.emplace_back();
                    whole_rows(shown_block, piece, before, columns, theme, rows);
                    return rows;
                });
            // Changed after the block's pieces took the old value, so a block is timed against
            // what stands above it, not against itself.
            if (block.at_ms) before = block.at_ms;
        }
        return pieces;
    };
    return part;
}

const std::vector<std::string>& Transcript::last_answers() const { return state_->last_answers; }

static constexpr auto kKinds =
    enum_table<MarkdownBlock::Kind, std::string_view>({{MarkdownBlock::Kind::text, "assistant"},
                                                       {MarkdownBlock::Kind::code, "assistant_code_block"},
                                                       {MarkdownBlock::Kind::table, "assistant_table"},
                                                       {MarkdownBlock::Kind::rule, "assistant_thematic_rule"},
                                                       {MarkdownBlock::Kind::footnotes, "assistant"}});

std::string_view Transcript::kind_of(size_t block) const {
    // Numbers below `dropped` are sorted out first, as they would wrap in the subtraction.
    if (block < state_->dropped || block - state_->dropped >= state_->block_count()) return "unknown_raw";
    const Block& its = state_->block(block - state_->dropped);
    const auto& content = its.content;
    if (std::holds_alternative<UserContent>(content)) return "user_turn";
    if (std::holds_alternative<TurnSummaryLine>(content)) return "turn_summary";
    if (const auto* notice = std::get_if<Notice>(&content)) {
        using enum Notice::Tone;
        if (notice->tone == error) return "error_notice";
        if (notice->tone == cancelled || notice->tone == stopped) return "cancel_notice";
        if (equal_ignoring_case(notice->title, "context")) return "context_notice";
        // Number 0 is the first block since the last clear(), so a notice without a title further
        // down isn't taken for the welcome, even when older blocks have left memory.
        return block == 0 && notice->title.empty() ? "welcome" : "system_notice";
    }
    const auto* part = std::get_if<MarkdownBlock>(&content);
    if (!part) return its.is_activity() ? "tool_status" : "unknown_raw";  // a question with its answer
    const std::string_view kind = kKinds[part->kind];
    return kind == "assistant" ? "assistant_turn" : kind;
}

std::optional<Rows::RunningCall> Transcript::running_call() const {
    using enum CallKind;
    static constexpr auto kWords = enum_table<CallKind, std::string_view>({{change, "edit"},
                                                                           {subagent, "subagent"},
                                                                           {command, "command"},
                                                                           {terminal, "command"},
                                                                           {mcp, "mcp"},
                                                                           {page, "open"},
                                                                           {web_search, "open"},
                                                                           {tool_opened, "open"},
                                                                           {skill_opened, "open"},
                                                                           {catalogue, "list"},
                                                                           {read, "read"},
                                                                           {more_output, "read"},
                                                                           {search, "list"},
                                                                           {other, "open"},
                                                                           {question, "ask"}});
    std::optional<RunningCall> last;
    for (const auto& [id, open] : state_->cards) {
        const ToolCard& card = *state_->blocks[open.block].card();
        const size_t block = state_->dropped + open.block;
        // The map has no order, so the highest block number decides. A card listed under two ids
        // leads to the same block and the same answer.
        if (card.ended() || (last && last->block > block)) continue;
        const bool writes = card.subject.kind == change && card.call.name.starts_with("write");
        last = {.block = block,
                .active = card.stage != Stage::announced && !card.held,
                .kind = writes ? "write" : kWords[card.subject.kind],
                .title = card.title};
    }
    return last;
}

Transcript::Texts Transcript::texts() const {
    const State& state = *state_;
    Texts texts{.earlier = {}, .shown = {}, .answer_pieces = state.answer_pieces};
    for (size_t left = state.earlier; const auto& entry : state.history) {
        if (left == 0) break;
        texts.earlier.push_back(entry);
        left -= std::holds_alternative<Turn>(*entry);
    }
    // Blocks of kinds not named here, such as a turn's summary, add nothing.
    auto add = [&](const Block& block) {
        const int64_t at = block.at_ms;
        if (const auto* prompt = std::get_if<UserContent>(&block.content))
            texts.shown.push_back({"user", prompt->text, nullptr, at});
        else if (const auto* part = std::get_if<MarkdownBlock>(&block.content))
            texts.shown.push_back({kKinds[part->kind], part->text, nullptr, at});
        else if (const auto* notice = std::get_if<Notice>(&block.content))
            texts.shown.push_back(
                {"semantic_notice", join({notice->title, notice->text, notice->extra}, " "), nullptr, at});
        else if (const ToolCard* card = block.card())
            texts.shown.push_back({"raw", card->title + " " + card->call.arguments_json, card->result, at});
    };
    for (const Block& block : state.blocks) add(block);
    // Nothing is settled here, so a streaming answer's unfinished end is as the last settle()
    // built it.
    for (const Block& block : state.tail) add(block);
    return texts;
}

}  // namespace zelk::tui
