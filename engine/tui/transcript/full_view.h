#pragma once
#include <map>
#include <vector>

#include "engine/tui/input/key.h"
#include "engine/tui/transcript/transcript.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// The whole conversation with nothing folded, as ctrl+o shows it. It begins at the end; only what is looked
// at is laid out, however long the conversation is.
class FullView : public Layer {
public:
    explicit FullView(const Transcript& transcript) : transcript_(transcript) { to_end(); }

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;  // with a line on what the keys do

    std::vector<Line> rows(int height);  // the part of the conversation that shows
    void move(int rows);                 // below 0: up
    void to_start() { part_ = row_ = 0; }
    void to_end() { part_ = transcript_.parts(), row_ = 0; }

private:
    const std::vector<Line>& part(size_t index);
    bool up();
    bool down();

    const Transcript& transcript_;
    uint64_t generation_ = 0;
    struct Part {
        std::vector<Line> rows;
        uint64_t revision{};
    };
    std::map<size_t, Part> laid_out_;
    size_t part_ = 0, row_ = 0;  // the first row that shows
    int page_ = 20;
};

}  // namespace zelk::tui
