#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"
#include "base/process/child.h"

namespace zelk::app {

// The installed program that draws pages; empty: there is none.
std::string find_chromium();
bool has_pdf_viewer(std::string_view program);

// Rights over this machine's files that a page could win: as root Chromium has no sandbox.
bool runs_without_sandbox();

// A Chromium that is driven over two pipes: JSON messages, each ended by a zero byte. It ends when they
// close.
class Chromium {
public:
    // `profile`: an empty private folder, which is its alone. `scale`: pixels of the screen for one of a
    // page. `closed_off`: it asks nobody for names.
    static Result<std::unique_ptr<Chromium>> start(const std::string& program, const std::string& profile,
                                                   float scale, bool closed_off);
    ~Chromium();  // ends it at once

    // From any thread, without a wait: what it doesn't read now follows by `write`. False: it hasn't read for
    // so long that it never will.
    bool send(std::string_view message);

    // For the one thread that polls.
    int readable_fd() const { return from_.get(); }
    int writable_fd() const { return to_.get(); }
    bool has_more_to_write() const;
    void write();
    int words_fd() const { return words_from_.get(); }
    void read_words();  // what it tells people: all of it must be read, or it stands still
    // Hands out all messages that have come. False: it has ended.
    bool read(const std::function<void(json::Document)>& take);

    std::string last_words();  // the last line of them, once it has ended

    pid_t pid() const { return child_.pid(); }

private:
    Chromium(Child child, Fd to, Fd from)
        : child_(std::move(child)),
          to_(std::move(to)),
          from_(std::move(from)),
          words_from_(std::move(child_.err())) {}
    size_t put(std::string_view bytes) const;

    Child child_;
    const Fd to_, from_;
    Fd words_from_;
    std::string words_;
    mutable std::mutex mutex_;
    std::string unsent_;
    std::string message_;    // what has come of it
    bool skipping_ = false;  // the rest of one that is too long
};

}  // namespace zelk::app
