#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/message.h"

namespace zelk::tui {

struct TextRange {
    size_t start{}, end{};
    bool empty() const { return start == end; }
    size_t size() const { return end - start; }
};

// What is no text, or too long for one, stands in it as a short label, which the cursor passes as one
// character: an image, or a long paste.
struct Placeholder {
    size_t start{}, end{};
    uint64_t number{};
    std::shared_ptr<const std::string> paste;
    std::shared_ptr<const conversation::ImageAttachment> image;  // when there is no paste
    bool blank_after{};  // one that came with an image, until something is typed there
};

// Text that was or will be in a composer, with the places of its labels.
struct Passage {
    std::string text;
    std::vector<Placeholder> placeholders;
};

// Text while it is written: a cursor, a selection, labels, undo. Positions are bytes,
// always between characters.
class TextBuffer {
public:
    static constexpr size_t kLimit = 8 << 20;  // with the pastes in full

    const std::string& text() const { return text_; }
    size_t cursor() const { return cursor_; }
    TextRange selection() const;  // empty, at the cursor, when nothing is selected
    const std::vector<Placeholder>& placeholders() const { return placeholders_; }  // by their place
    uint64_t revision() const { return revision_; }  // grows with each change of the text

    std::string expanded() const { return expanded({0, text_.size()}).text; }
    Passage expanded(TextRange range) const;  // with the pastes in place of their labels

    void move(size_t to, bool select = false);

    // These return false, and change nothing, where the text would grow past its limit. Images get the next
    // free numbers.
    bool insert(std::string_view text);  // in place of the selection
    bool insert(Passage passage);
    bool insert_paste(std::string content);
    bool insert_image(conversation::ImageAttachment image);
    bool replace(TextRange range, std::string_view text, size_t cursor_after);

    // Whether the cursor stands behind the blank that came with an image: who types one now means that.
    bool take_blank();

    // Takes a placeholder with it where the range touches its label; that can't be undone.
    void erase(TextRange range);
    void set(Passage passage);  // nor can this
    bool undo();
    bool redo();

    // Lower numbers belong to images that were sent.
    void number_images_from(uint64_t number) { first_image_ = number; }
    uint64_t first_image() const { return first_image_; }

    // How much of the text's start and end is as it was at the last call.
    struct Unchanged {
        size_t front{}, back{};
    };
    Unchanged take_unchanged();

private:
    struct Edit {
        size_t at{};
        std::string removed, inserted;
        size_t cursor_before{}, cursor_after{};
        size_t size() const { return removed.size() + inserted.size(); }
    };
    bool fits(TextRange range, size_t added) const;
    uint64_t next_image() const;
    void add(Placeholder placeholder);
    bool splice(TextRange range, std::string_view text, size_t cursor_after);
    bool apply(std::vector<Edit>& from, std::vector<Edit>& to, bool back);
    void forget_edits();

    std::string text_;
    size_t cursor_{};
    std::optional<size_t> mark_;
    std::vector<Placeholder> placeholders_;
    size_t hidden_{};  // bytes that the pastes have more than their labels
    uint64_t next_paste_ = 1, first_image_ = 1;
    uint64_t revision_{};
    std::vector<Edit> undo_, redo_;
    size_t edit_bytes_{};
    Unchanged unchanged_;
};

Passage image_passage(conversation::ImageAttachment image);  // just its label

// The passage with other numbers for its images, from that one on.
Passage number_images(Passage passage, uint64_t first);

// The placeholder whose label starts (ends) there; null when there is none.
const Placeholder* placeholder_starting_at(const std::vector<Placeholder>& all, size_t at);
const Placeholder* placeholder_ending_at(const std::vector<Placeholder>& all, size_t at);
// The image that has its own blank there.
const Placeholder* image_before_blank(const std::vector<Placeholder>& all, size_t blank);

}  // namespace zelk::tui
