#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/fd.h"
#include "base/files/folder.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

// For a program that looks at the screen frame by frame, and may stop it at one: where ZELK_UI_OBSERVE_DIR
// names a folder, each frame is a line of frames.jsonl there. A file "arm" says at which one painting waits
// until there is a file "release".
class FrameLog {
public:
    struct Band {
        int top{}, bottom{};  // from 1 on; 0: there is none
    };
    struct Row {
        std::string_view owner;  // "transcript"
        std::string text;
        std::optional<uint64_t> entry{};  // of the conversation
        std::string_view entry_class{};
        bool separates{};  // the blank row between that one and the one before
    };
    struct Frame {
        int columns{};
        bool alternate{}, streams{}, ends_answer{};
        Band transcript{}, activity{}, footer{};
        std::string label{};  // of what goes on; empty: nothing
        std::optional<Rows::RunningCall> call{};
        ShownRequest request{};  // of a full screen
        std::vector<Row> rows{};
    };

    bool on();  // looks once
    void add(const Frame& frame);

private:
    struct Arm;
    Result<void> stop_at(const Frame& frame);
    Result<std::optional<Arm>> read_arm() const;
    Result<void> wait_for_release() const;

    enum class State { undecided, off, on } state_{};
    std::string path_;
    Folder folder_;
    Fd file_;
    uint64_t sequence_{};
    bool stopped_{};
};

}  // namespace zelk::tui
