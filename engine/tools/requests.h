#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "base/files/folder.h"

// What tools ask of the turn that runs them.
namespace zelk::tools {

struct VisionRequest {  // to have images described by a model that sees
    struct File {
        std::string path;
        FileIdentity identity;  // as it was approved
    };
    std::vector<uint64_t> image_ids;  // of the conversation; none: the files
    std::vector<File> files;
    std::string focus;  // what to look for
};

}  // namespace zelk::tools
