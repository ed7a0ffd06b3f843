/*
 * Cuts an answer that arrives in pieces of any size into blocks that can be laid out on their own.
 * add() gathers whole lines and passes them to line(), which offers each to the open code block,
 * table or footnote first and then looks for what it may begin; plain text is what remains.
 * begin() and end_block() frame the open block and move it to done_, which take() empties, while
 * rest() does this on a copy. items_ outlives the blocks, so an indent still counts from the right
 * list item after a blank line.
 */
#include "engine/tui/render/markdown_reader.h"

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "engine/tui/render/markdown_lines.h"

namespace zelk::tui {
namespace {

using Kind = MarkdownBlock::Kind;
constexpr size_t kMostTableBytes = 32768;
constexpr size_t kLongText = 2048;  // what streams in is laid out anew with each piece: long lists in parts

constexpr size_t kCodeIndent = 4;

// Whatever begins further left than an item's text ends the item. Returns from where the line's indent
// counts.
size_t end_items(std::vector<OpenItem>& items, std::string_view line) {
    const size_t indent = indent_of(line);
    while (!items.empty() && items.back().column > indent) items.pop_back();
    return items.empty() ? 0 : items.back().column;
}

}  // namespace

size_t place_line(std::vector<OpenItem>& items, std::string_view line, bool first) {
    // A paragraph's further line may stand left of its item without ending it, so it is placed on
    // a copy and `items` stays as it was. That call passes true, so it goes no deeper.
    if (!first && continues_quote(line)) {
        std::vector<OpenItem> around = items;
        return place_line(around, line, true);
    }
    // Can't wrap below zero: end_items() returns a column no greater than the line's indent.
    const size_t deeper = indent_of(line) - end_items(items, line);
    const size_t text = items.empty() ? 0 : items.back().shown;
    const auto item = list_item(line);
    if (!item) return text + (items.empty() || deeper >= kCodeIndent ? deeper : 0);
    // The width that item_or_text() gives the marker: "• " takes 2 columns, while "1." is padded
    // to 4 and takes 5 with its blank.
    const size_t marker = item->number.empty() ? 2 : std::max<size_t>(item->number.size(), 4) + 1;
    const size_t blanks = is_blank(item->text) ? 0 : indent_of(item->text);
    items.push_back({item->column, text + deeper + marker + blanks});
    return text + deeper;
}

void MarkdownReader::add(std::string_view text) {
    for (size_t end; (end = text.find('\n')) != std::string_view::npos; text.remove_prefix(end + 1)) {
        partial_ += text.substr(0, end);
        if (partial_.ends_with('\r')) partial_.pop_back();
        line(partial_, true);
        partial_.clear();
    }
    partial_ += text;
}

std::vector<MarkdownBlock> MarkdownReader::take() { return std::exchange(done_, {}); }

std::vector<MarkdownBlock> MarkdownReader::rest() const {
    if (!in_block_ && partial_.empty()) return {};
    // The copy still shares the map behind numbers_ with blocks already given out, so it needs a
    // map of its own before end_block() adds labels.
    MarkdownReader copy(*this);
    // What is still open may name no footnote in the end.
    if (numbers_) copy.numbers_ = std::make_shared<FootnoteNumbers>(*numbers_);
    copy.done_.clear();
    if (!partial_.empty()) copy.line(partial_, false);
    copy.end_block();
    return copy.take();
}

void MarkdownReader::finish() {
    if (!partial_.empty()) line(std::exchange(partial_, {}), true);
    // In this order: closing the last block numbers its footnotes, and end_answer() lists only
    // notes that have a number.
    end_block();
    end_answer();
}

void MarkdownReader::begin(Kind kind) {
    end_block();
    // Text that follows text without a blank line gets no gap, so a long list that text_line()
    // cuts in two shows no seam.
    const bool apart = kind != Kind::text || (!done_.empty() && done_.back().kind != Kind::text);
    block_ = {
        .kind = kind, .gap = gap_ || apart, .text = {}, .language = {}, .items = items_, .footnotes = {}};
    in_block_ = true;
    gap_ = false;
}

void MarkdownReader::end_block() {
    if (!std::exchange(in_block_, false)) return;
    std::string& text = block_.text;
    if (block_.kind == Kind::code) {
        // Only indented code loses the blank lines at its end; between fences they are content.
        // When there is nothing else, npos + 1 is 0 and the text becomes empty.
        if (!fence_) text.resize(text.find_last_not_of(" \t\n") + 1);
    } else {
        number_footnotes(text);
        block_.footnotes = numbers_;
    }
    if (text.ends_with('\n')) text.pop_back();
    gap_ = gap_ || block_.kind != Kind::text;
    done_.push_back(std::move(block_));
}

void MarkdownReader::number_footnotes(std::string_view text) {
    for (size_t at = 0, end = 0; (at = text.find("[^", at)) != std::string_view::npos; ++at) {
        if (end < at) end = text.find_first_of("]\n", at);  // of many that are open it is the same
        if (end == std::string_view::npos) return;
        if (text[end] != ']' || end == at + 2 || text.substr(end + 1, 1) == ":") continue;
        if (!numbers_) numbers_ = std::make_shared<FootnoteNumbers>();
        // The first mention decides: size() is read before the label goes in, so the first label
        // gets 1, and one that is known keeps its number.
        numbers_->try_emplace(std::string(text.substr(at + 2, end - at - 2)),
                              static_cast<int>(numbers_->size()) + 1);
    }
}

void MarkdownReader::end_answer() {
    if (!numbers_) return;
    std::vector<std::string> texts(numbers_->size());
    for (const auto& [label, text] : footnotes_)
        if (auto number = numbers_->find(label); number != numbers_->end())
            texts[static_cast<size_t>(number->second) - 1] = text;
    MarkdownBlock block{
        .kind = Kind::footnotes, .gap = true, .text = {}, .language = {}, .items = {}, .footnotes = numbers_};
    for (size_t i = 0; i < texts.size(); ++i)
        if (!texts[i].empty()) block.text += std::to_string(i + 1) + " " + texts[i] + "\n";
    if (block.text.empty()) return;
    block.text.pop_back();
    done_.push_back(std::move(block));
}

bool MarkdownReader::code_line(std::string_view line) {
    if (!in_block_ || block_.kind != Kind::code) return false;
    if (fence_) {
        if (ends_fence(line, fence_, fence_length_)) {
            end_block();
            return true;
        }
    } else if (!is_blank(line) && indent_of(line) < code_indent_) {
        end_block();
        // Unlike a closing fence, the line that ends indented code isn't used up: false lets
        // line() read it as something else.
        return false;
    }
    block_.text.append(without_indent(line, code_indent_)).append("\n");
    return true;
}

bool MarkdownReader::footnote_line(std::string_view line) {
    if (in_footnote_) {
        if (line.starts_with('\t') || line.starts_with("  ")) {
            // Of a note's further lines a blank comes first: its number begins another one.
            if (!footnote_.empty())
                footnotes_[footnote_].append("\n ").append(line.substr(line[0] == '\t' ? 1 : 2));
            return true;
        }
        in_footnote_ = false;
    }
    auto start = footnote_start(line);
    if (!start) return false;
    end_block();
    items_.clear();
    in_footnote_ = true;
    footnote_ = start->label;
    if (!footnotes_.try_emplace(footnote_, start->text).second) footnote_.clear();
    return true;
}

// Of the open text; empty when there is none.
std::string_view MarkdownReader::last_line() const {
    if (!in_block_ || block_.kind != Kind::text) return {};
    const std::string_view last = std::string_view(block_.text).substr(last_line_);
    return last.substr(0, last.size() - 1);
}

// Lines that only mean something below the one before them.
bool MarkdownReader::belongs_to_text(std::string_view line, bool complete) const {
    return is_paragraph(last_line()) && ((complete && underline_level(line)) || definition(line));
}

void MarkdownReader::text_line(std::string_view line) {
    if (!in_block_ || (block_.text.size() > kLongText && list_item(line))) begin(Kind::text);
    place_line(items_, line, block_.text.empty());
    last_line_ = block_.text.size();
    block_.text.append(line).append("\n");
}

void MarkdownReader::line(std::string_view line, bool complete) {
    if (code_line(line)) return;
    if (in_block_ && block_.kind == Kind::table) {
        if (has_pipe(line) && block_.text.size() + line.size() < kMostTableBytes) {
            block_.text.append(line).append("\n");
            return;
        }
        end_block();
    }
    if (footnote_line(line)) return;
    if (is_blank(line)) {
        end_block();
        gap_ = true;
        return;
    }
    if (is_table_delimiter(line) && has_pipe(last_line())) {
        // Copied, as last_line() points into the text that is cut and moved away next.
        const std::string head(last_line());
        block_.text.resize(last_line_);
        // If the head was the block's only line, nothing is left of it, and begin() must not hand
        // on an empty block.
        in_block_ = !block_.text.empty();
        begin(Kind::table);
        block_.text.append(head).append("\n").append(line).append("\n");
        return;
    }
    if (!belongs_to_text(line, complete)) {
        const auto item = list_item(line);
        const bool after_blank = !in_block_ && (gap_ || done_.empty());
        // A line that goes on in an open block must not end items, so end_items() isn't called;
        // the 0 goes unused, as after_blank is false then. Otherwise, below "- a" and a blank
        // line, code needs 2 + 4 = 6 blanks.
        const size_t code = in_block_ && continues_quote(line) ? 0 : end_items(items_, line) + kCodeIndent;
        if (after_blank && indent_of(line) >= code && (!item || skip_blanks(line)[0] == '+')) {
            begin(Kind::code);
            fence_ = 0;
            code_indent_ = code;
            code_line(line);
            return;
        }
        if (auto opening = fence(item ? item->text : line)) {
            // The marker becomes a text line of its own, which also puts the item into items_; the
            // code then counts its indent from the item's column.
            if (item) text_line(line.substr(0, line.size() - item->text.size()));
            begin(Kind::code);
            fence_ = opening->character;
            fence_length_ = opening->length;
            code_indent_ = item ? item->column : opening->indent;
            block_.language = opening->language;
            return;
        }
        if (is_rule(line) && (complete || !has_pipe(last_line()))) {  // else it may become a table's
            begin(Kind::rule);
            end_block();
            return;
        }
    }
    text_line(line);
}

}  // namespace zelk::tui
