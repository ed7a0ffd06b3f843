/*
 * Estimates how many tokens a request takes and how many the model has room for. measure_request
 * splits the body at its images: the text between them goes to a token estimate, the images to a
 * digest. calibrated_tokens then corrects that estimate with a provider's count of an earlier
 * request, provided both digests agree. window_budget works apart from these, from the model's
 * limits and the compaction percentage.
 */
#include "engine/agent/context/window.h"

#include <algorithm>

#include "base/json/json.h"
#include "engine/conversation/usage.h"

namespace zelk::agent {
namespace {

// In tokens. Caps compact_at however large the window is: with 200'000 usable tokens at 50
// percent, compaction starts at 72'000 and not at 100'000.
constexpr uint64_t kLatestCompaction = 72'000;

std::unexpected<Error> unclear() { return fail("InvalidRequestMeasurement"); }

// Walks the images of a body in their order and counts the text between them.
class Measurement {
public:
    // The body is held as a view, and add_image subtracts pointers from it. The JSON values given
    // to add_items must therefore point into this same buffer, not into another copy of the text.
    explicit Measurement(std::string_view body) : body_(body) {}

    Result<void> add_items(std::string_view form, json::Value items) {
        for (json::Value item : items.items()) {
            std::string_view type = item["type"].text();
            if (item["role"].text() == "user" || (form == "input" && type == "user_input"))
                TRY(add_parts(form, item["content"]));
            if (form == "input" && type == "function_call_output") TRY(add_parts(form, item["output"]));
        }
        return {};
    }

    // Call it once, after the last item: it adds the text behind the last image but doesn't move
    // counted_. Without images that is the whole body, and the digest stays unset.
    RequestSize finish() {
        estimate_.add(body_.substr(counted_));
        RequestSize size{.bytes = body_.size(), .tokens = estimate_.tokens()};
        if (any_) size.images = digest_.finish();
        return size;
    }

private:
    Result<void> add_parts(std::string_view form, json::Value parts) {
        for (json::Value part : parts.items()) {
            std::string_view type = part["type"].text();
            // image_url comes as an object with a url or as the string itself; both end up as one
            // value.
            json::Value url =
                part["image_url"].is(json::Kind::object) ? part["image_url"]["url"] : part["image_url"];
            if ((form == "input" && type == "input_image") || (form == "messages" && type == "image_url"))
                TRY(add_image(part, url));
            else if (form == "input" && type == "image")
                TRY(add_image(part, part["data"]));
            else if (form == "messages" && type == "image")
                TRY(add_image(part, part["source"]["data"]));
            else if (form == "prompt" && type == "file" && part["mediaType"].text().starts_with("image/"))
                TRY(add_image(part,
                              part["data"]["type"].text() == "data" ? part["data"]["data"] : json::Value()));
        }
        return {};
    }

    // Images must arrive in the order of the body: at - counted_ is unsigned and would wrap for
    // one that lies before the previous.
    Result<void> add_image(json::Value part, json::Value value) {
        auto data = value.string();
        if (!data) return unclear();
        std::string_view raw = value.raw();
        if (raw.size() != data->size() + 2) return unclear();  // with escapes it isn't the image's text
        // raw still has its quotes, so the data starts one byte further. Both quotes count as
        // text; the data between them is skipped by moving counted_ to its end.
        size_t at = static_cast<size_t>(raw.data() + 1 - body_.data());
        estimate_.add(body_.substr(counted_, at - counted_));
        counted_ = at + data->size();
        std::string_view media_type = part["mediaType"].text();
        if (media_type.empty()) media_type = part["mime_type"].text();
        // Type, media type and detail go into the digest too, so the same data at another detail
        // counts as another image.
        for (std::string_view field : {part["type"].text(), media_type, part["detail"].text(), *data}) {
            uint64_t size = field.size();
            char length[8];
            // The length goes ahead of its field, lowest byte first, so that "ab" and "c" don't
            // hash like "a" and "bc". A field of 300 bytes starts with 44, 1 and six zeros.
            for (char& byte : length) {
                byte = static_cast<char>(size);
                size >>= 8;
            }
            digest_.add({length, sizeof length});
            digest_.add(field);
        }
        any_ = true;
        return {};
    }

    std::string_view body_;
    size_t counted_{};  // up to there the text is in the estimate
    conversation::TokenEstimate estimate_;
    Sha256 digest_;
    bool any_{};
};

}  // namespace

Result<RequestSize> measure_request(std::string_view body, bool has_images) {
    if (!has_images) return Measurement(body).finish();
    auto document = json::Document::parse(std::string(body));
    if (!document) return unclear();
    // Measures the document's own text, not the caller's body, because the values point into the
    // document.
    Measurement measurement(document->text());
    int forms = 0;
    for (std::string_view form : {"prompt", "input", "messages"}) {
        json::Value items = (*document)[form];
        if (!items) continue;
        // A body with two of these lists, even empty ones, fails: their order in the text needn't
        // be the order of this loop.
        if (++forms > 1) return unclear();
        TRY(measurement.add_items(form, items));
    }
    return measurement.finish();
}

// bytes must not be zero, since calibrated_tokens divides by them. Two requests without images
// agree as well, both digests being unset.
bool applies_to(const Calibration& earlier, const RequestSize& size) {
    return earlier.size.bytes && earlier.counted_tokens && earlier.size.images == size.images;
}

uint64_t calibrated_tokens(const RequestSize& size, const Calibration& earlier) {
    if (!applies_to(earlier, size)) return size.tokens;
    const uint64_t counted = earlier.counted_tokens;
    // The bytes of image data say little about tokens, so the difference of the text estimates is
    // used instead of a ratio. Counted 1500 at an estimate of 1000, an estimate of 900 now gives
    // 1400. The result stays at or above the plain text estimate.
    if (size.images) {  // they cost what they cost then; only the text has changed
        const uint64_t before = earlier.size.tokens;
        const uint64_t now = size.tokens >= before
                                 ? conversation::saturating_sum(counted, size.tokens - before)
                                 : counted - std::min(counted, before - size.tokens);
        return std::max(now, size.tokens);
    }
    // Two 64-bit factors can overflow 64 bits, hence the wide type. The division rounds up: 1 byte
    // now, after 700 tokens for 2000 bytes, gives 2699 / 2000 = 1.
    __extension__ using Wide = unsigned __int128;
    const Wide scaled = (Wide{size.bytes} * counted + earlier.size.bytes - 1) / earlier.size.bytes;
    return scaled > UINT64_MAX ? UINT64_MAX : std::max<uint64_t>(1, static_cast<uint64_t>(scaled));
}

std::optional<uint32_t> longest_answer(const providers::ModelInfo& model) {
    const auto &answer = model.max_output_tokens, &window = model.context_window;
    // A limit as large as the window would leave no room for the request, so an eighth of the
    // window is taken, at most 65'536. A window of 32'768 gives 4096.
    if (!answer || !window || *answer < *window) return answer;
    return std::min<uint32_t>(*window / 8, 65'536);
}

WindowBudget window_budget(const providers::ModelInfo& model, int compact_percent) {
    if (!model.context_window) return {};
    // Can't wrap: longest_answer is below the window or an eighth of it. An unknown answer limit
    // reserves nothing.
    const uint64_t usable = *model.context_window - longest_answer(model).value_or(0);
    const auto percent = static_cast<uint64_t>(std::clamp(compact_percent, 10, 80));
    return {.usable = usable, .compact_at = std::min(usable * percent / 100, kLatestCompaction)};
}

}  // namespace zelk::agent
