#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "engine/conversation/message.h"
#include "engine/tui/input/key.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;

// The text that a person writes: many lines, images and long pastes behind labels, undo,
// kill and yank, history.
class Composer {
public:
    explicit Composer(std::string workspace = {});
    ~Composer();
    Composer(Composer&&) noexcept;
    Composer& operator=(Composer&&) noexcept;

    // Whether the key meant something here. Those that never do (enter without shift or alt, escape, tab,
    // ctrl+c) and those that had nothing to do (ctrl+d on an empty text, down at its end) go on to others.
    bool key(const Key& key);

    bool empty() const;
    bool recalling() const;            // shows a prompt of the history, as it was
    std::string text() const;          // as sent: pastes expanded
    const std::string& shown() const;  // as written: with their labels
    size_t cursor() const;             // in shown()
    void set_text(std::string text);
    bool insert(std::string_view text);                             // as if typed
    void replace(size_t start, size_t end, std::string_view with);  // of shown(): a completion
    bool attach(conversation::ImageAttachment image);               // false: it takes no more
    void number_images_from(uint64_t number);                       // lower ones were sent

    // The prompt; leaves the composer empty and remembers it in the history. An image that the text names may
    // be too large: then all stays as it is.
    Result<conversation::UserContent> take();
    // For a command: remembers the line, and leaves only the images, or all before its last `behind` bytes.
    void take_command(const std::string& line, size_t behind = 0);
    std::string words() const;  // the text without its images
    std::vector<std::pair<std::string, std::shared_ptr<const std::string>>> pastes()
        const;  // by their labels
    std::vector<conversation::ImageAttachment> images() const;
    void drop_images();
    // A prompt that wasn't sent in the end, behind what is written already.
    void put_back(const conversation::UserContent& prompt);

    // What the last key, or the last prompt, wants said to the person; mostly without a text.
    struct Remark {
        std::string_view about;
        std::string text;
        bool failed{};
    };
    Remark take_remark();
    // What the last key put on the clipboard; mostly empty.
    std::string take_copied();

    struct View {
        std::vector<Line> rows;
        Cursor cursor;
    };
    // One row at least. The suggestion stands behind the text, where there is room for it.
    View view(int columns, int max_rows, const Theme& theme, std::string_view suggestion = {}) const;

    // Remembers prompts from now on, with those of earlier sessions in the workspace. Without it there is no
    // history. Nothing is read before the first key that needs it.
    void use_history(bool on = true);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
