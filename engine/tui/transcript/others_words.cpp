#include "engine/tui/transcript/others_words.h"

#include "base/text/cut.h"
#include "engine/agent/conversation/injected_frames.h"

namespace zelk::tui {

Block::Content words_of(const UserContent& content) {
    constexpr size_t kMost = 2000;
    if (auto words = agent::subagent_words(content.text)) {
        std::string text = words->outcome;
        if (!words->text.empty()) text += (text.empty() ? "" : ": ") + cut_end(trim(words->text), kMost);
        return Notice{.tone = Notice::Tone::info,
                      .title = std::move(words->agent),
                      .text = std::move(text),
                      .extra = {}};
    }
    if (content.by == UserContent::By::parent)
        return Notice{.tone = Notice::Tone::info,
                      .title = "main",
                      .text = cut_end(trim(content.text), kMost),
                      .extra = {}};
    return content;
}

}  // namespace zelk::tui
