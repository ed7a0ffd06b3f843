#pragma once
#include <string>
#include <string_view>

#include "background/store/app_store.h"
#include "base/error.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

// Pictures, speech and films that a model asks for.
namespace zelk::app {

struct MediaRequest {
    json::Value input;       // modality, prompt, model, size, voice
    std::string folder;      // of the task
    std::string chat_model;  // "openrouter/google/…": makes the picture itself where it can
    const background::AppStore& store;
};
// A JSON text that says where it lies, or what was found. The error's text is a sentence.
Result<std::string> run_media_request(const MediaRequest& request, const Cancel& stop);

// Where a file goes that was made for a task, and how it is named there.
std::string artifact_file_name(std::string_view prompt, std::string_view ending);

}  // namespace zelk::app
