#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/conversation/message.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// Whole tool outputs are kept beside the conversation, which holds a preview and a handle:
// "result-<digest>.txt", and "image-result-<digest>.txt" for a list of images.
inline constexpr size_t kMaxSavedOutput = 8 << 20;

Result<std::string> save_output(const PutBlob& put_blob, std::string_view text);  // its handle
// A list of images is saved as an output is; this is its handle then.
inline std::string image_list_handle(const std::string& output_handle) { return "image-" + output_handle; }

// What the model reads in place of an output that it can fetch.
std::string preview_element(std::string_view handle, uint64_t stored_bytes, std::string_view preview);

// InvalidHandle, ResultHandleNotFound, StreamTooLong, Corrupt.
Result<std::string> read_output(const ReadBlob& read_blob, std::string_view handle);

// The blob behind a handle. InvalidHandle, ResultHandleNotFound.
Result<std::string_view> output_digest(std::string_view handle);

// Saves what the result has and the store hasn't: its images and its output; fills in the handles, the
// stored size and the preview.
Result<void> save_result(const PutBlob& put_blob, ToolResult& result);

// What the model reads in place of an output that is gone.
std::string lost_output_text(std::string_view preview);

// Puts a loaded result's output back: the whole text, the preview with its handle where the model got only
// that, or a sentence that says it is gone, with the preview. False: it is gone.
bool restore_output(const ReadBlob& read_blob, ToolResult& result, bool previewed);

// Images as stored documents list them: without their data where the reader has it, by the digests that it
// knows.
Result<std::string> image_list_json(const std::vector<ToolImage>& images,
                                    const std::set<std::string, std::less<>>* known = nullptr);

// Back from there. An image whose bytes `read_blob` hasn't got is its digest alone. ImageLimitExceeded,
// InvalidImage.
Result<std::vector<ToolImage>> read_image_list(json::Value list, const ReadBlob& read_blob);

}  // namespace zelk::sessions
