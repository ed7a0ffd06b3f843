#pragma once
#include <optional>
#include <string>

#include "base/files/watch.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"

namespace zelk::tui {

// The branch that a folder is on, as git has it. It is looked up beside the loop, and again when it changes.
class Branch {
public:
    Branch(Loop& loop, std::string folder);

    void want();                                       // from now on
    const std::string& name() const { return name_; }  // empty: none, or nobody knows yet

private:
    void look();

    const std::string folder_;
    std::string name_;
    std::optional<FileWatch> watch_;
    Waker changed_;
    Jobs looking_;
};

}  // namespace zelk::tui
