#include "engine/tui/composer/text_buffer.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zelk::tui {
namespace {

constexpr size_t kMostEdits = 100, kMostEditBytes = 1 << 20;

std::string paste_label(uint64_t number, std::string_view content) {
    size_t lines = std::ranges::count(content, '\n') + 1;
    if (lines > 1 && content.ends_with('\n')) lines--;
    return fmt::format("[Pasted text #{}, {} {}]", number, lines, lines == 1 ? "line" : "lines");
}

// The bytes that a prompt has more than its text shows.
size_t hidden_bytes(const PastedText& paste) { return paste.content->size() - (paste.end - paste.start); }

}  // namespace

const PastedText* paste_starting_at(const std::vector<PastedText>& pastes, size_t at) {
    auto found = std::ranges::lower_bound(pastes, at, {}, &PastedText::start);
    return found != pastes.end() && found->start == at ? &*found : nullptr;
}

const PastedText* paste_ending_at(const std::vector<PastedText>& pastes, size_t at) {
    auto found = std::ranges::lower_bound(pastes, at, {}, &PastedText::end);
    return found != pastes.end() && found->end == at ? &*found : nullptr;
}

TextRange TextBuffer::selection() const {
    size_t mark = mark_.value_or(cursor_);
    return {std::min(mark, cursor_), std::max(mark, cursor_)};
}

std::string TextBuffer::expanded() const { return expanded({0, text_.size()}); }

std::string TextBuffer::expanded(TextRange range) const {
    std::string out;
    out.reserve(range.size());
    size_t at = range.start;
    for (const PastedText& paste : pastes_) {
        if (paste.start < at || paste.end > range.end) continue;
        out.append(text_, at, paste.start - at);
        out += *paste.content;
        at = paste.end;
    }
    return out.append(text_, at, range.end - at);
}

void TextBuffer::move(size_t to, bool select) {
    if (!select)
        mark_.reset();
    else if (!mark_)
        mark_ = cursor_;
    cursor_ = std::min(to, text_.size());
}

bool TextBuffer::fits(TextRange range, size_t added) const {
    size_t hidden = hidden_;
    for (const PastedText& paste : pastes_) {
        if (paste.start < range.end && range.start < paste.end) hidden -= hidden_bytes(paste);
    }
    return text_.size() + hidden - range.size() + added <= kLimit;
}

bool TextBuffer::insert(std::string_view text) {
    TextRange range = selection();
    return replace(range, text, range.start + text.size());
}

bool TextBuffer::insert_paste(std::string content) {
    TextRange range = selection();
    if (!fits(range, content.size())) return false;
    std::string label = paste_label(next_paste_, content);
    replace(range, label, range.start + label.size());
    auto place = std::ranges::lower_bound(pastes_, range.start, {}, &PastedText::start);
    hidden_ += content.size() - label.size();
    pastes_.insert(place, {range.start, range.start + label.size(), next_paste_++,
                           std::make_shared<const std::string>(std::move(content))});
    return true;
}

// Changes the text and keeps the pastes in step. Returns whether some were lost.
bool TextBuffer::splice(TextRange range, std::string_view text, size_t cursor_after) {
    auto touched = [&](const PastedText& paste) {
        return paste.start < range.end && range.start < paste.end;
    };
    size_t count = pastes_.size();
    std::erase_if(pastes_, [&](const PastedText& paste) {
        if (!touched(paste)) return false;
        hidden_ -= hidden_bytes(paste);
        return true;
    });
    for (PastedText& paste : pastes_) {
        if (paste.start < range.end) continue;
        paste.start += text.size() - range.size();
        paste.end += text.size() - range.size();
    }
    text_.replace(range.start, range.size(), text);
    cursor_ = std::min(cursor_after, text_.size());
    mark_.reset();
    revision_++;
    unchanged_.front = std::min(unchanged_.front, range.start);
    unchanged_.back = std::min(unchanged_.back, text_.size() - range.start - text.size());
    return pastes_.size() != count;
}

bool TextBuffer::replace(TextRange range, std::string_view text, size_t cursor_after) {
    if (!fits(range, text.size())) return false;
    if (range.empty() && text.empty()) return true;
    Edit edit{range.start, {}, {}, cursor_, cursor_after};
    bool recorded = range.size() + text.size() <= kMostEditBytes;
    if (recorded) {
        edit.removed = text_.substr(range.start, range.size());
        edit.inserted = text;
    }
    if (splice(range, text, cursor_after) || !recorded) {
        forget_edits();  // older ones would meet a text that they don't know
        return true;
    }
    for (const Edit& undone : redo_) edit_bytes_ -= undone.size();
    redo_.clear();
    edit_bytes_ += edit.size();
    undo_.push_back(std::move(edit));
    size_t dropped = 0;
    while (undo_.size() - dropped > kMostEdits || edit_bytes_ > kMostEditBytes) {
        edit_bytes_ -= undo_[dropped++].size();
    }
    undo_.erase(undo_.begin(), undo_.begin() + static_cast<ptrdiff_t>(dropped));
    return true;
}

void TextBuffer::erase(TextRange range) { replace(range, {}, range.start); }

void TextBuffer::set(std::string text, std::vector<PastedText> pastes) {
    text_ = std::move(text);
    pastes_ = std::move(pastes);
    hidden_ = 0;
    for (const PastedText& paste : pastes_) {
        hidden_ += hidden_bytes(paste);
        next_paste_ = std::max(next_paste_, paste.number + 1);
    }
    cursor_ = text_.size();
    mark_.reset();
    revision_++;
    unchanged_ = {};
    forget_edits();
}

bool TextBuffer::apply(std::vector<Edit>& from, std::vector<Edit>& to, bool back) {
    if (from.empty()) return false;
    Edit edit = std::move(from.back());
    from.pop_back();
    const std::string& old_text = back ? edit.inserted : edit.removed;
    const std::string& new_text = back ? edit.removed : edit.inserted;
    if (splice({edit.at, edit.at + old_text.size()}, new_text,
               back ? edit.cursor_before : edit.cursor_after)) {
        // The label of a paste went. To bring it back without its content would send the label.
        edit_bytes_ -= edit.size();
        for (const Edit& undone : to) edit_bytes_ -= undone.size();
        to.clear();
    } else {
        to.push_back(std::move(edit));
    }
    return true;
}

bool TextBuffer::undo() { return apply(undo_, redo_, true); }
bool TextBuffer::redo() { return apply(redo_, undo_, false); }

void TextBuffer::forget_edits() {
    undo_.clear();
    redo_.clear();
    edit_bytes_ = 0;
}

TextBuffer::Unchanged TextBuffer::take_unchanged() {
    return std::exchange(unchanged_, {text_.size(), text_.size()});
}

}  // namespace zelk::tui
