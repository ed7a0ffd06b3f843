#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/folder.h"

namespace zelk::sessions {

// What lists show of an earlier session.
struct OldSummary {
    std::optional<std::string> workspace, origin, title, preview;
    std::string language = "und";
    int64_t created_ms{}, updated_ms{};
    uint64_t turns{};
    uint8_t marks{};  // 1: it has a display.json, 2: something else than turns was done in it
};
struct CatalogRow {
    std::string fingerprint;            // of its folder when it was read: 32 bytes
    std::optional<OldSummary> summary;  // none: a subagent's session, which no list shows
};
using ResumeCatalog = std::map<std::string, CatalogRow>;  // by the sessions' ids

// `.resume-catalog` beside the old folders: it only saves reading them. What is wrong with it is traced, and
// it counts as empty.
ResumeCatalog read_resume_catalog(const Folder& sessions);
void write_resume_catalog(const Folder& sessions, const ResumeCatalog& catalog);

// Changes with everything that a summary is made from; empty when that can't be told.
std::string fingerprint_of_folder(const Folder& sessions, const std::string& id);

}  // namespace zelk::sessions
