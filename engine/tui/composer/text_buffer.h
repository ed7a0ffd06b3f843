#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

struct TextRange {
    size_t start{}, end{};
    bool empty() const { return start == end; }
    size_t size() const { return end - start; }
};

// A long paste stands in the text as a short label, which the cursor passes as one character.
struct PastedText {
    size_t start{}, end{};
    uint64_t number{};
    std::shared_ptr<const std::string> content;
};

// Text while it is written: a cursor, a selection, pastes behind labels, undo. Positions are bytes, always
// between characters.
class TextBuffer {
public:
    static constexpr size_t kLimit = 8 << 20;  // with the pastes in full

    const std::string& text() const { return text_; }
    size_t cursor() const { return cursor_; }
    TextRange selection() const;  // empty, at the cursor, when nothing is selected
    const std::vector<PastedText>& pastes() const { return pastes_; }
    uint64_t revision() const { return revision_; }  // grows with each change of the text
    std::string expanded() const;                    // with the pastes in place of their labels
    std::string expanded(TextRange range) const;

    void move(size_t to, bool select = false);

    // These return false, and change nothing, where the text would grow past its limit.
    bool insert(std::string_view text);  // in place of the selection
    bool insert_paste(std::string content);
    bool replace(TextRange range, std::string_view text, size_t cursor_after);

    // Takes a paste's label with it where the range touches one; that can't be undone.
    void erase(TextRange range);
    void set(std::string text, std::vector<PastedText> pastes = {});  // nor can this
    bool undo();
    bool redo();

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
    bool splice(TextRange range, std::string_view text, size_t cursor_after);
    bool apply(std::vector<Edit>& from, std::vector<Edit>& to, bool back);
    void forget_edits();

    std::string text_;
    size_t cursor_{};
    std::optional<size_t> mark_;
    std::vector<PastedText> pastes_;  // by their place
    size_t hidden_{};                 // bytes that the pastes have more than their labels
    uint64_t next_paste_ = 1;
    uint64_t revision_{};
    std::vector<Edit> undo_, redo_;
    size_t edit_bytes_{};
    Unchanged unchanged_;
};

// The paste whose label starts (ends) there; null when there is none.
const PastedText* paste_starting_at(const std::vector<PastedText>& pastes, size_t at);
const PastedText* paste_ending_at(const std::vector<PastedText>& pastes, size_t at);

}  // namespace zelk::tui
