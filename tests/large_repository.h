#pragma once
#include "tests/temp_folder.h"

namespace zelk::test {

// A repository of 90,000 small files, all of them committed.
class LargeRepository {
public:
    static const LargeRepository& get();  // the process's only one: it takes long to make
    const std::string& path() const { return folder_.path(); }
    void change(int files, int round) const;  // so many of them, each in a folder of its own

private:
    LargeRepository();
    TempFolder folder_;
};

}  // namespace zelk::test
