#pragma once
#include <cstdint>
#include <functional>
#include <span>

#include "base/error.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::sessions {

// What a stored session's log says, for who doesn't open the session. `data` is good until the next one.
struct LogItem {
    enum class Kind { created, user, assistant, model_call, usage } kind{};
    int64_t ts{};
    json::Value data;  // of `created` the whole line, of `usage` the session's total
};
inline constexpr LogItem::Kind kMessages[] = {LogItem::Kind::user, LogItem::Kind::assistant};

struct LogPart {  // bytes; a line that `from` cuts is passed over
    uint64_t from = 0, to = UINT64_MAX;
};

// Those of the kinds that are wanted, in order, until `take` answers false. What is torn or damaged is left
// out: the log may be one that can't be opened any more (SessionStore::log). Cancelled, or a failure to read.
Result<void> read_log_items(int log, LogPart part, std::span<const LogItem::Kind> wanted,
                            const std::function<bool(const LogItem&)>& take, const Cancel& cancel);

}  // namespace zelk::sessions
