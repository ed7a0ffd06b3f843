#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"

namespace zelk::config::mods {

// Where a mod was installed from. It lies beside mod.json; who makes a mod may not write one.
inline constexpr std::string_view kSourceFile = ".zelk-mod-source.json";

struct SourceRecord {
    std::string source;                      // a folder's path, or a git address
    std::optional<std::string> ref, commit;  // a ref was asked for: the mod stays with it

    bool pinned() const { return ref.has_value(); }
};

std::string source_record_text(const SourceRecord& record);
Result<SourceRecord> parse_source_record(std::string text);  // BadRecord
// Nothing: it has none. RecordTooLarge, BadRecord.
Result<std::optional<SourceRecord>> read_source_record(const Folder& mod);

}  // namespace zelk::config::mods
