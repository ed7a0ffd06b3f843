#pragma once
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/store/staged_session.h"

namespace zelk::sessions {

// Whether it is the new session that can't be written, whatever the old one holds.
bool is_of_store(const Error& error);

// The files in the folder of an earlier session, and what has become of them.
class OldFiles {
public:
    struct Stored {
        std::string digest;
        uint64_t bytes{};
    };

    explicit OldFiles(const Folder& folder) : folder_(folder) {}

    // Stores all but these, files or whole folders, as blobs of the new session, each read once and on all
    // cores. What can't be read is left out; only a failure of the store ends it.
    Result<void> store_all(const std::set<std::string>& but, StagedSession& session);

    const Stored* find(const std::string& path) const {
        auto found = stored_.find(path);
        return found == stored_.end() ? nullptr : &found->second;
    }
    const std::map<std::string, Stored>& stored() const { return stored_; }  // by their paths in the folder

    void leave_out(std::string path, LeftOutFile::Cause cause, uint64_t bytes = 0);
    std::vector<LeftOutFile>& left_out() { return left_out_; }

    // One digest of all that lies there now, names and bytes; of what was stored it is known.
    Result<std::string> digest() const;

private:
    const Folder& folder_;
    std::map<std::string, Stored> stored_;
    std::vector<LeftOutFile> left_out_;
};

}  // namespace zelk::sessions
