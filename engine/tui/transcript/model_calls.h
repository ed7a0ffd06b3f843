#pragma once
#include <span>
#include <string>
#include <vector>

#include "engine/conversation/turn.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::tui {

// Who answered, how long that took and what it cost: "gpt-5.6 via acme · 3.2 s · in 12,040 · out 310".
std::string model_call_text(const ModelCallRecord& call);

// What the whole conversation shows of the call. `later`: those of its turn after it, which may tell that it
// was tried again.
Notice model_call_notice(ModelCallRecord call, std::span<const ModelCallRecord> later = {});

}  // namespace zelk::tui
