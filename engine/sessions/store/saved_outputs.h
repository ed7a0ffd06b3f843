#pragma once
#include <string>
#include <string_view>

#include "engine/conversation/message.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// Whole tool outputs, kept beside the conversation, which holds a preview and a handle
// ("result-<digest>.txt", "image-result-<digest>.txt").
inline constexpr size_t kMaxSavedOutput = 8 << 20;

Result<std::string> save_output(DurableSession& session, std::string_view text);  // its handle
Result<std::string> read_output(const DurableSession& session, std::string_view handle);

// Saves what the result has and the store hasn't: its images and its output; fills in the handles, the
// stored size and the preview.
Result<void> save_result(DurableSession& session, ToolResult& result);

// Puts a loaded result's output back: the whole text, the preview with its handle where the model got only
// that, or a sentence that says it is gone.
void restore_output(const ReadBlob& read_blob, ToolResult& result, bool previewed);

}  // namespace zelk::sessions
