#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// Records of compactions are blobs that have names. Their table is a blob as well, and the session's setting
// `compaction_records` leads to it. One thread at a time may put.
using NamedTexts = std::vector<std::pair<std::string, std::string>>;
Result<void> put_compaction_records(DurableSession& session, const NamedTexts& records);

// Their names and digests.
Result<NamedTexts> list_compaction_records(const ReadBlob& read_blob, std::string_view setting);

// The digest of the record's blob, or NotFound. `setting`: the session's compaction_records.
Result<std::string> find_compaction_record(const ReadBlob& read_blob, std::string_view setting,
                                           std::string_view name);

}  // namespace zelk::sessions
