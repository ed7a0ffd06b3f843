/*
 * Keeps a text under edit together with the labels that stand in it for images and long pastes.
 * Inserting, erasing and replacing go through splice(), which drops the placeholders that a change
 * touches, moves the later ones and notes how much of both ends stayed as it was; undo() and
 * redo() reach it through apply(). A label's text is written first and its Placeholder added
 * after, and placeholders_ has to stay ordered by place and match the text byte for byte. hidden_
 * is kept beside it for the size limit. Losing a label costs undo history.
 */
#include "engine/tui/composer/text_buffer.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/counted.h"
#include "engine/conversation/image.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostEdits = 100, kMostEditBytes = 1 << 20;

std::string paste_label(uint64_t number, std::string_view content) {
    // A line break at the end starts no line of its own: "a\nb\n" counts 3 here and is told as 2.
    size_t lines = std::ranges::count(content, '\n') + 1;
    if (lines > 1 && content.ends_with('\n')) lines--;
    return fmt::format("[Pasted text #{}, {}]", number, counted(lines, "line"));
}

// The bytes that a prompt has more than its text shows.
size_t hidden_bytes(const Placeholder& placeholder) {
    // Wraps around where a paste is shorter than its label: 18 bytes behind "[Pasted text #1, 2
    // lines]", which has 25, give -7. Unsigned sums with the text's size still come out right.
    return placeholder.paste ? placeholder.paste->size() - (placeholder.end - placeholder.start) : 0;
}

// Ranges that merely touch at an edge don't overlap; an empty range strictly inside a label does,
// so typing there takes the label away.
bool overlap(const Placeholder& placeholder, TextRange range) {
    return placeholder.start < range.end && range.start < placeholder.end;
}

}  // namespace

const Placeholder* placeholder_starting_at(const std::vector<Placeholder>& all, size_t at) {
    auto found = std::ranges::lower_bound(all, at, {}, &Placeholder::start);
    return found != all.end() && found->start == at ? &*found : nullptr;
}

const Placeholder* placeholder_ending_at(const std::vector<Placeholder>& all, size_t at) {
    auto found = std::ranges::lower_bound(all, at, {}, &Placeholder::end);
    return found != all.end() && found->end == at ? &*found : nullptr;
}

const Placeholder* image_before_blank(const std::vector<Placeholder>& all, size_t blank) {
    const Placeholder* image = placeholder_ending_at(all, blank);
    return image && image->blank_after ? image : nullptr;
}

Passage image_passage(conversation::ImageAttachment image) {
    // The label is made before the image is moved away; in the braces, too, .number reads the id
    // ahead of the move.
    const std::string label = conversation::image_label(image.id);
    return {label,
            {{.start = 0,
              .end = label.size(),
              .number = image.id,
              .paste = nullptr,
              .image = std::make_shared<const conversation::ImageAttachment>(std::move(image))}}};
}

// Builds the text anew, as a label can change its length: from #9 to #10 all that follows moves by
// one byte. Pastes keep their labels, and the attachment keeps its own id; the new number is in
// the placeholder.
Passage number_images(Passage passage, uint64_t first) {
    Passage out;
    size_t at = 0;
    for (Placeholder& placeholder : passage.placeholders) {
        out.text.append(passage.text, at, placeholder.start - at);
        at = placeholder.end;
        if (placeholder.image) placeholder.number = first++;
        std::string label = placeholder.image
                                ? conversation::image_label(placeholder.number)
                                : passage.text.substr(placeholder.start, placeholder.end - placeholder.start);
        placeholder.start = out.text.size();
        out.text += label;
        placeholder.end = out.text.size();
        out.placeholders.push_back(std::move(placeholder));
    }
    out.text.append(passage.text, at);
    return out;
}

TextRange TextBuffer::selection() const {
    size_t mark = mark_.value_or(cursor_);
    return {std::min(mark, cursor_), std::max(mark, cursor_)};
}

Passage TextBuffer::expanded(TextRange range) const {
    Passage out;
    out.text.reserve(range.size());
    size_t at = range.start;
    for (const Placeholder& placeholder : placeholders_) {
        // A label that the range cuts through is passed over here, and the part of it inside the
        // range is copied as plain text.
        if (placeholder.start < at || placeholder.end > range.end) continue;
        out.text.append(text_, at, placeholder.start - at);
        at = placeholder.end;
        if (placeholder.paste) {
            out.text += *placeholder.paste;
            continue;
        }
        Placeholder image = placeholder;
        image.start = out.text.size();
        out.text.append(text_, placeholder.start, placeholder.end - placeholder.start);
        image.end = out.text.size();
        // The blank goes along when it lies inside the range; where the range ends at the label,
        // there is none to own.
        image.blank_after &= placeholder.end < range.end;
        out.placeholders.push_back(std::move(image));
    }
    out.text.append(text_, at, range.end - at);
    return out;
}

void TextBuffer::move(size_t to, bool select) {
    if (!select)
        mark_.reset();
    else if (!mark_)
        mark_ = cursor_;
    cursor_ = std::min(to, text_.size());
}

// Counts the text as it would be with its pastes in full, less the hidden bytes of those whose
// labels the range would take along.
bool TextBuffer::fits(TextRange range, size_t added) const {
    size_t hidden = hidden_;
    for (const Placeholder& placeholder : placeholders_) {
        if (overlap(placeholder, range)) hidden -= hidden_bytes(placeholder);
    }
    return text_.size() + hidden - range.size() + added <= kLimit;
}

bool TextBuffer::insert(std::string_view text) {
    TextRange range = selection();
    return replace(range, text, range.start + text.size());
}

// Images inside the selection count, too, so one put in place of #3 gets at least #4.
uint64_t TextBuffer::next_image() const {
    uint64_t next = first_image_;
    for (const Placeholder& placeholder : placeholders_)
        if (placeholder.image) next = std::max(next, placeholder.number + 1);
    return next;
}

void TextBuffer::add(Placeholder placeholder) {
    hidden_ += hidden_bytes(placeholder);
    placeholders_.insert(std::ranges::lower_bound(placeholders_, placeholder.start, {}, &Placeholder::start),
                         std::move(placeholder));
}

bool TextBuffer::insert(Passage passage) {
    passage = number_images(std::move(passage), next_image());
    const size_t start = selection().start;
    if (!insert(passage.text)) return false;
    for (Placeholder& placeholder : passage.placeholders) {
        placeholder.start += start;
        placeholder.end += start;
        add(std::move(placeholder));
    }
    return true;
}

bool TextBuffer::insert_paste(std::string content) {
    TextRange range = selection();
    // The full content is measured, not the label, as the limit holds for the expanded text.
    if (!fits(range, content.size())) return false;
    std::string label = paste_label(next_paste_, content);
    insert(label);
    add({.start = range.start,
         .end = range.start + label.size(),
         .number = next_paste_++,
         .paste = std::make_shared<const std::string>(std::move(content)),
         .image = nullptr});
    return true;
}

bool TextBuffer::insert_image(conversation::ImageAttachment image) {
    Passage passage = image_passage(std::move(image));
    const size_t end = selection().end;
    // Brings a blank along unless white space follows already; it stands outside the label, so the
    // placeholder's end stays before it.
    if (end == text_.size() || !is_white_space(text_[end])) {
        passage.text += ' ';
        passage.placeholders[0].blank_after = true;
    }
    return insert(std::move(passage));
}

bool TextBuffer::take_blank() {
    const Placeholder* image =
        cursor_ > 0 && selection().empty() ? image_before_blank(placeholders_, cursor_ - 1) : nullptr;
    if (image) placeholders_[static_cast<size_t>(image - placeholders_.data())].blank_after = false;
    return image;
}

// Changes the text and keeps the labels in step. Returns whether some were lost.
bool TextBuffer::splice(TextRange range, std::string_view text, size_t cursor_after) {
    size_t count = placeholders_.size();
    std::erase_if(placeholders_, [&](const Placeholder& placeholder) {
        if (!overlap(placeholder, range)) return false;
        hidden_ -= hidden_bytes(placeholder);
        return true;
    });
    for (Placeholder& placeholder : placeholders_) {
        // Something changed right behind the label, so the blank there no longer counts as the
        // image's own.
        if (placeholder.end == range.start) placeholder.blank_after = false;
        if (placeholder.start < range.end) continue;
        // The difference wraps around when the text shrinks, and the sum wraps back: 2 bytes in
        // place of 5 move a label from 20 to 17.
        placeholder.start += text.size() - range.size();
        placeholder.end += text.size() - range.size();
    }
    text_.replace(range.start, range.size(), text);
    cursor_ = std::min(cursor_after, text_.size());
    mark_.reset();
    revision_++;
    // Both can only shrink until take_unchanged(), so several edits between two calls are covered
    // together.
    unchanged_.front = std::min(unchanged_.front, range.start);
    unchanged_.back = std::min(unchanged_.back, text_.size() - range.start - text.size());
    return placeholders_.size() != count;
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
    // splice() has to come first in the condition, as it makes the change even when the edit is
    // too large to be recorded.
    if (splice(range, text, cursor_after) || !recorded) {
        forget_edits();  // older ones would meet a text that they don't know
        return true;
    }
    for (const Edit& undone : redo_) edit_bytes_ -= undone.size();
    redo_.clear();
    edit_bytes_ += edit.size();
    undo_.push_back(std::move(edit));
    size_t dropped = 0;
    // Drops the oldest until both limits hold. A recorded edit is no larger than kMostEditBytes,
    // so the newest one stays.
    while (undo_.size() - dropped > kMostEdits || edit_bytes_ > kMostEditBytes) {
        edit_bytes_ -= undo_[dropped++].size();
    }
    undo_.erase(undo_.begin(), undo_.begin() + static_cast<ptrdiff_t>(dropped));
    return true;
}

void TextBuffer::erase(TextRange range) { replace(range, {}, range.start); }

void TextBuffer::set(Passage passage) {
    text_ = std::move(passage.text);
    placeholders_ = std::move(passage.placeholders);
    hidden_ = 0;
    for (const Placeholder& placeholder : placeholders_) {
        hidden_ += hidden_bytes(placeholder);
        if (placeholder.paste) next_paste_ = std::max(next_paste_, placeholder.number + 1);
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
        // A label went. To bring it back without what it stands for would send the label.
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
    // Reading starts a new record with the whole text as unchanged, so a second reader would miss
    // the changes that the first one took.
    return std::exchange(unchanged_, {text_.size(), text_.size()});
}

}  // namespace zelk::tui
