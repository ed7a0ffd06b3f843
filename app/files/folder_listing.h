#pragma once
#include <string>
#include <vector>

namespace zelk::app {

struct FolderEntry {
    std::string name;  // as the file system has it
    bool is_folder = false;
};

// What lies in the folder, folders first, without what builds and git leave there. Nothing when it can't be
// read.
std::vector<FolderEntry> list_folder(const std::string& folder);

}  // namespace zelk::app
