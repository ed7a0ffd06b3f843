/*
 * Turns the content blocks of a prompt request into one text, its images and the files it names.
 * Blocks are taken in order and joined line by line, with a label in the text where an image
 * stood, so the model can tell what belongs where. read_prompt skips block types it doesn't know,
 * while read_text_blocks gives up on anything but text.
 */
#include "engine/server/prompt_input.h"

#include <algorithm>

#include "base/contains.h"
#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/tag_letters.h"
#include "base/text/utf8.h"
#include "engine/conversation/attach_image.h"
#include "engine/conversation/image.h"
#include "engine/server/initialize.h"

namespace zelk::server {
namespace {

// One image may have 3932160 bytes and all together 6291456, so two of the largest size are
// already too many.
constexpr size_t kMostImages = 8, kMostImageBytes = 3932160, kMostBytesOfAll = 6 << 20;
constexpr std::string_view kImageTypes[] = {"image/png", "image/jpeg", "image/gif", "image/webp"};

void add_line(std::string& text, std::string_view line) {
    // No line break is added while the text is empty, so empty blocks at the start leave no trace.
    if (!text.empty()) text += '\n';
    text += line;
}

// The limit of 512 counts bytes, not characters.
bool is_source_ref(std::string_view text) {
    return !text.empty() && text.size() <= 512 && is_utf8(text) &&
           std::ranges::none_of(text, [](unsigned char c) { return c < 32 || c == 127; });
}

Result<ImageAttachment> read_image(json::Value block, uint64_t id) {
    ImageAttachment image{.id = id, .path = std::string(conversation::kInlineImage) + std::to_string(id)};
    image.media_type = block["mimeType"].text();
    json::Value data = block["data"], source = block["sourceRef"];
    // The reference may be missing, but one that is present has to be well formed.
    if (image.media_type.empty() || (source && !is_source_ref(source.text())))
        return fail("InvalidPromptImage");
    image.source_ref = source.text();
    if (zelk_meta(block, "attachment")) return fail(data ? "InvalidPromptImage" : "UnsupportedPromptImage");
    // Such an image keeps no bytes, only its type and reference. The type is checked against the
    // list here because there is no data to tell it from.
    if (!data) {  // known elsewhere
        if (!source || !contains(kImageTypes, image.media_type)) return fail("InvalidPromptImage");
        return image;
    }
    auto bytes = from_base64(data.text());
    if (!bytes || bytes->empty()) return fail("InvalidPromptImage");
    auto attached = TRY(conversation::attach_image(id, std::move(image.path), std::move(*bytes)));
    // attach_image gives back a type of its own, and the one the client claimed has to agree with
    // it.
    if (attached.media_type != image.media_type) return fail("ImageSnapshotMediaTypeMismatch");
    if (attached.bytes->size() > kMostImageBytes) return fail("ImageTooLarge");
    attached.source_ref = std::move(image.source_ref);
    return attached;
}

void add_file(std::string_view uri, Texts& files) {
    constexpr std::string_view kFile = "file://";
    const auto path = uri.starts_with(kFile) ? percent_decode(uri.substr(kFile.size())) : std::string(uri);
    if (path && path->starts_with('/')) files.push_back(*path);
}

}  // namespace

Result<PromptInput> read_prompt(json::Value params, uint64_t first_image) {
    PromptInput input;
    input.continue_recovery = zelk_meta(params, "continueRecovery").boolean().value_or(false);
    std::string& text = input.content.text;
    size_t image_bytes = 0;
    for (json::Value block : params["prompt"].items()) {
        std::string_view type = block["type"].text();
        if (type == "text" && block["text"].is(json::Kind::string)) {
            add_line(text, block["text"].text());
        } else if (type == "image") {
            // Ids go on from the history: with first_image 5, the third image gets 7. One bad
            // image fails the whole prompt.
            auto image = TRY(read_image(block, first_image + input.content.images.size()));
            add_line(text, conversation::image_label(image.id));
            if (image.bytes) image_bytes += image.bytes->size();
            input.content.images.push_back(std::move(image));
        } else if (type == "resource" || type == "resource_link") {
            const json::Value resource = type == "resource" ? block["resource"] : block;
            const std::string_view uri = resource["uri"].text();
            const bool has_text = type == "resource" && resource["text"].is(json::Kind::string);
            // Without address and text there is nothing to show; with text alone the block goes by
            // "unnamed".
            if (uri.empty() && !has_text) continue;
            add_file(uri, input.files);
            // Nobody takes what stands below such a line for the person's words.
            add_line(text, "File: " + name_in_message(uri.empty() ? "unnamed" : uri));
            if (has_text) add_line(text, resource["text"].text());
        }
    }
    // Images without data count towards the eight but add no bytes.
    if (input.content.images.size() > kMostImages || image_bytes > kMostBytesOfAll)
        return fail("PromptImagesTooLarge");
    return input;
}

std::optional<std::string> read_text_blocks(json::Value prompt) {
    // An empty array gives an empty text, which is not the same as nothing: that stands for a
    // prompt with other content.
    if (!prompt.is(json::Kind::array)) return std::nullopt;
    std::string text;
    for (json::Value block : prompt.items()) {
        if (block["type"].text() != "text" || !block["text"].is(json::Kind::string)) return std::nullopt;
        add_line(text, block["text"].text());
    }
    return text;
}

}  // namespace zelk::server
