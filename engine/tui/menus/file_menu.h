#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/tui/composer/mention.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"
#include "engine/workspace/index/file_search.h"

namespace zelk::tui {

class Composer;
class Jobs;
struct Theme;

// The files that fit while somebody writes a name behind an @ in the composer. They are looked for beside the
// loop: typing waits for nothing.
class FileMenu {
public:
    using Folders = std::function<std::vector<std::string>()>;  // the workspace, and those that were added
    FileMenu(Jobs& jobs, Folders folders) : jobs_(jobs), folders_(std::move(folders)) {}

    // After everything that may have changed the composer, its cursor too.
    void update(const Composer& composer);
    bool open() const { return query_ && !closed_ && (!quiet_ || !found_.empty()); }

    // Gets keys before the composer: up and down choose, tab and enter put the name in, escape closes.
    bool key(const Key& key, Composer& composer);
    // Enter came before the files that it may choose from: now is its time.
    bool take_early_enter() { return answered_ && std::exchange(early_enter_, false); }

    // What couldn't be read, and which keys help.
    std::string_view alert() const;

    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    void read_files();
    void search();
    void show(std::string_view typed, Result<std::vector<workspace::FoundFile>> found);
    bool accept(Composer& composer, bool by_enter);

    Jobs& jobs_;
    Folders folders_;
    std::shared_ptr<const workspace::FileList> files_;
    bool begun_{}, reading_{}, unreadable_{};
    int64_t read_at_ms_{};
    std::vector<std::string> read_folders_;

    std::optional<MentionQuery> query_;
    bool closed_{};                 // by the person, until something is typed
    std::optional<Cancel> search_;  // runs
    std::vector<workspace::FoundFile> found_;
    bool answered_{};  // found_ is for the query
    bool early_enter_{};
    bool quiet_{};   // a folder that isn't there is no matter for a row of its own
    bool locked_{};  // one that is there can't be read
    size_t selected_{};
    mutable size_t first_{};  // as last drawn
};

}  // namespace zelk::tui
