#pragma once
#include <span>

#include "engine/conversation/turn.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::tui {

// What the whole conversation shows of the call. `later`: those of its turn after it, which may tell that it
// was tried again.
Notice model_call_notice(ModelCallRecord call, std::span<const ModelCallRecord> later = {});

}  // namespace zelk::tui
