/*
 * Passes a request for an image, speech or an image search to run_media_request and wraps the
 * outcome as an answer. The row also tells which calls need permission.
 */
#include "app/client_tools/rows.h"
#include "app/media/media_request.h"

namespace zelk::app {
namespace {

ClientAnswer make_media(const ClientCall& call, const Cancel& stop) {
    auto made = run_media_request({call.input, call.folder, call.chat_model, call.store}, stop);
    if (!made) return {.text = "Media tool error: " + made.error().text, .failed = true};
    return {.text = *std::move(made)};
}

}  // namespace

ClientTool media_tool() {
    // The order of the effects matters, because the second has no condition and would cover the
    // search too. A search counts as changing nothing. Any other call, also one without a
    // modality, comes under "generate", with modality and model bound but not the prompt.
    return {
        .definition =
            {.name = "media_generate",
             .description =
                 "Make an image or speech, or find existing images with their source and licence "
                 "(image_search). Show a result by a Markdown image with its path or preview address.",
             .parameters =
                 R"({"type":"object","properties":{"modality":{"type":"string","enum":["image",)"
                 R"("image_search","audio","video"]},"prompt":{"type":"string"},"model":{"type":"string"},)"
                 R"("size":{"type":"string"},"voice":{"type":"string"}},"required":["prompt"]})"},
        .effects = {{.when = {"modality=image_search"}, .kind = CallEffect::Kind::nothing},
                    {.kind = CallEffect::Kind::other,
                     .permission = "generate",
                     .bound = {"modality", "model"}}},
        .run = make_media};
}

}  // namespace zelk::app
