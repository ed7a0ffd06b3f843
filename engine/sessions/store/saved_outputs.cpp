/*
 * Keeps large tool results out of the log: output and image lists go into blobs, and the result
 * holds a handle with the blob's digest inside, a size and a short preview. save_result() fills
 * these in, and restore_output() later brings back the text, the preview, or a note that the text
 * is gone. Images travel as a JSON list in which each one has its data, the name of a blob or a
 * reference to its source; image_list_json() writes that list and read_image_list() reads it.
 */
#include "engine/sessions/store/saved_outputs.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/display.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxPreview = 4096, kMaxImages = 8;
constexpr std::string_view kGone =
    "Saved tool-result content is unavailable. The complete output could not be restored.";

// At most 512 bytes of valid UTF-8 without control characters, so no line breaks either.
bool is_reference(std::string_view text) {
    return !text.empty() && text.size() <= 512 && is_utf8(text) &&
           std::ranges::none_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
}

Result<std::string> whole_output(const ReadBlob& read_blob, const ToolResult& result) {
    // Checked before reading, so that a result known to be too large costs no read. The size is
    // compared again afterwards, because only the full output may pass as restored.
    if (result.stored_bytes > kMaxSavedOutput) return fail("ResultSizeUnsupported");
    std::string output = TRY(read_output(read_blob, result.output_handle));
    if (output.size() != result.stored_bytes) return fail("ResultSizeMismatch");
    return output;
}

}  // namespace

// Puts the preview in as it is; the caller has to escape it first, as restore_output() does.
std::string preview_element(std::string_view handle, uint64_t stored_bytes, std::string_view preview) {
    return fmt::format(
        "<tool_result_preview handle=\"{0}\" stored_bytes=\"{1}\">\n{2}\n</tool_result_preview>\n"
        "<tool_result_handle>{0}</tool_result_handle>\n"
        "Full result is stored outside session JSON. Use read_tool_result with this handle to inspect a byte "
        "range or literal query.",
        handle, stored_bytes, preview);
}

Result<std::string> save_output(const PutBlob& put_blob, std::string_view text) {
    std::string digest = TRY(put_blob(text));
    return "result-" + digest + ".txt";
}

Result<std::string_view> output_digest(std::string_view handle) {
    if (!is_plain_name(handle, 160, "-.") || handle.contains("..")) return fail("InvalidHandle");
    // Takes what stands between the last "-" and the next ".": "result-ab12.txt" gives "ab12",
    // which is then refused as no full digest. Without a "-", rfind() gives npos, and adding 1
    // wraps to 0, so a bare digest works as a handle too.
    std::string_view digest = handle.substr(handle.rfind('-') + 1);
    digest = digest.substr(0, digest.find('.'));
    if (!is_digest(digest)) return fail("ResultHandleNotFound");
    return digest;
}

Result<std::string> read_output(const ReadBlob& read_blob, std::string_view handle) {
    auto output = read_blob(TRY(output_digest(handle)));
    // The caller asked for a handle, so a missing blob is reported as a missing handle; other
    // errors pass through.
    if (!output)
        return output.error() == "NotFound" ? fail("ResultHandleNotFound") : std::unexpected(output.error());
    if (output->size() > kMaxSavedOutput) return fail("StreamTooLong");
    return output;
}

// Fills only what is still empty, so a second call stores nothing again. If it fails half way, the
// image handle may be set already.
Result<void> save_result(const PutBlob& put_blob, ToolResult& result) {
    if (!result.images.empty() && result.image_handle.empty()) {
        std::string list = TRY(image_list_json(result.images));
        if (list.size() > kMaxSavedOutput) return fail("ResultTooLarge");
        std::string handle = TRY(save_output(put_blob, list));
        result.image_handle = image_list_handle(handle);
    }
    if (result.output_handle.empty()) {
        // Handle and size are set together: restore_output() compares the size with the text to
        // see whether it is complete.
        result.output_handle = TRY(save_output(put_blob, result.output));
        result.stored_bytes = result.output.size();
    }
    if (result.preview.empty()) result.preview = utf8_prefix(result.output, kMaxPreview);
    return {};
}

std::string lost_output_text(std::string_view preview) {
    std::string text(kGone);
    if (!preview.empty()) text.append(" It began:\n").append(preview);
    return text;
}

// False only if the full output was wanted and couldn't be had; `output` then holds a note with
// the preview. For a preview the blob isn't read, so true doesn't say that it is still there.
bool restore_output(const ReadBlob& read_blob, ToolResult& result, bool previewed) {
    if (result.output_handle.empty()) return true;
    if (previewed) {
        // The preview comes from a tool: it must not be able to close the tag and go on as if it were us.
        result.output =
            preview_element(result.output_handle, result.stored_bytes, escape_markup(result.preview));
        return true;
    }
    // The full text is still in place, judged by its length alone.
    if (result.output.size() == result.stored_bytes) return true;
    auto output = whole_output(read_blob, result);
    if (!output) trace("session", "{} not restored: {}", result.output_handle, output.error().name);
    result.output = output ? *output : lost_output_text(result.preview);
    return output.has_value();
}

Result<std::string> image_list_json(const std::vector<ToolImage>& images,
                                    const std::set<std::string, std::less<>>* known) {
    std::string list;
    json::Writer writer(list);
    writer.begin_array();
    for (const ToolImage& image : images) {
        const std::string_view data = image.base64 ? std::string_view(*image.base64) : std::string_view();
        if (!image.source_ref.empty() && !is_reference(image.source_ref)) return fail("InvalidSourceRef");
        // An image must have at least one of the three: data, a blob or a source.
        if (image.source_ref.empty() && data.empty() && image.blob.empty()) return fail("InvalidImage");
        writer.begin_object().member("type", "image").member("mimeType", image.media_type);
        // The bytes are gone but their name is known. "dropped" tells read_image_list() not to
        // look for them.
        if (data.empty() && !image.blob.empty()) {
            writer.member("inline_ref", image.blob).member("dropped", true);
        } else if (known && known->contains(image.blob)) {
            // Four characters of base64 stand for three bytes, less one for each "=" at the end: 8
            // characters ending in one "=" are 8 / 4 * 3 - 1 = 5 bytes. A length that isn't a
            // multiple of 4 can't be padded base64.
            if (data.size() % 4 != 0) return fail("InvalidImage");
            const size_t padding = data.ends_with("==") ? 2 : data.ends_with('=') ? 1 : 0;
            writer.member("inline_ref", image.blob).member("inline_size", data.size() / 4 * 3 - padding);
        } else {
            writer.member("data", data);
        }
        if (!image.source_ref.empty()) writer.member("source_ref", image.source_ref);
        writer.end_object();
    }
    writer.end_array();
    return list;
}

Result<std::vector<ToolImage>> read_image_list(json::Value list, const ReadBlob& read_blob) {
    if (!list.is(json::Kind::array)) return fail("InvalidImage");
    // Checked before any blob is read. One bad image further down fails the whole list.
    if (list.size() > kMaxImages) return fail("ImageLimitExceeded");
    std::vector<ToolImage> images;
    for (json::Value item : list.items()) {
        ToolImage image{.media_type = std::string(item["mimeType"].text()),
                        .blob = std::string(item["inline_ref"].text()),
                        .source_ref = std::string(item["source_ref"].text())};
        // Data in the list itself wins over a blob's name.
        if (std::string_view data = item["data"].text(); !data.empty()) {
            image.base64 = std::make_shared<const std::string>(data);
        } else if (!image.blob.empty() && !item["dropped"]) {
            auto bytes = read_blob ? read_blob(image.blob) : fail("NotFound");
            // A blob that can't be read is no error: the image keeps its name and goes on without
            // data.
            if (bytes) image.base64 = std::make_shared<const std::string>(base64(*bytes));
        }
        const bool there = image.base64 || !image.blob.empty() || !image.source_ref.empty();
        if (image.media_type.empty() || !there) return fail("InvalidImage");
        images.push_back(std::move(image));
    }
    return images;
}

}  // namespace zelk::sessions
