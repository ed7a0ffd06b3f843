/*
 * Decides which images travel with a model request and puts a text note in place of those that
 * don't. settle_images loads what the messages only refer to, finds out whether the model sees,
 * and then either checks and trims the images, withholds them, or offers the vision tool. The
 * functions after it serve a request that was too large or was refused, and one that was answered.
 * They share the session's ImageMemory, where images are known by keys: which ones a model has
 * answered to and which a provider refused. RequestImages does the editing and works directly on
 * the draft's messages.
 */
#include "engine/agent/context/request_images.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/image_type.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/request_size.h"
#include "engine/agent/context/vision.h"
#include "engine/conversation/image.h"
#include "engine/providers/model_rules.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/vision.h"

namespace zelk::agent {
namespace {

constexpr size_t kMostImages = 100;
// Measured in base64, so the image itself may have 3932160 bytes, three quarters of this.
constexpr uint64_t kMostEncoded = 5 << 20;  // of an image
// An estimate: fit adds it for each image it takes out, as the note makes the request longer
// again.
constexpr uint64_t kNoteBytes = 320;        // what a note in place of an image is counted with
constexpr size_t kManyImages = 20;          // from then on they must be smaller
constexpr size_t kBlockImages = 24;         // that go together, or a quarter of what a request may have

// Why one of theirs wasn't sent, for the person.
constexpr std::string_view kOddSize = "Images of that size can't be sent.",
                           kTooMuch = "The request would be too large.";

// The two lists belong together by position, so a type needs its ending at the same place. They
// also say which types may be sent: check_each takes out an image whose type has no ending here.
constexpr std::string_view kMediaTypes[] = {"image/png", "image/jpeg", "image/gif", "image/webp"};
constexpr std::string_view kEndings[] = {".png", ".jpg", ".gif", ".webp"};

std::string_view file_ending(std::string_view media_type) {
    auto found = std::ranges::find(kMediaTypes, media_type);
    return found == std::end(kMediaTypes) ? std::string_view() : kEndings[found - std::begin(kMediaTypes)];
}

// Base64 turns each started group of 3 bytes into 4 characters: 4 bytes give (4 + 2) / 3 * 4 = 8.
uint64_t encoded_size(uint64_t bytes) { return (bytes + 2) / 3 * 4; }
uint64_t encoded_size(const ImageAttachment& image) {
    return image.bytes ? encoded_size(image.bytes->size()) : 0;
}
// A tool's image is held as base64 already, so its length is the encoded size.
uint64_t encoded_size(const ToolImage& image) { return image.base64 ? image.base64->size() : 0; }

bool has_file(const ImageAttachment& image) {
    return !image.snapshot_path.empty() ||
           !(image.path.empty() || image.path.starts_with(conversation::kInlineImage));
}
// Where tools and other agents find it; empty: nowhere. One without a file lies in the session alone.
std::string saved_path(const ImageAttachment& image, const AgentSession& session) {
    // The snapshot goes before the path when there are both.
    if (has_file(image)) return image.snapshot_path.empty() ? image.path : image.snapshot_path;
    const sessions::OpenSession* files = session.files();
    return files ? files->blob_path(image.snapshot_sha256).value_or("") : std::string();
}

std::optional<ImageSize> size_of(const ImageAttachment& image) {
    return image.bytes ? image_size(*image.bytes) : std::nullopt;
}
// Decodes only what it looks at.
std::optional<ImageSize> size_of(const ToolImage& image) {
    if (!image.base64) return std::nullopt;
    return image_size([text = std::string_view(*image.base64)](uint64_t offset, size_t size) {
        // Starts at the group of 4 characters that holds the offset. For 8 bytes at offset 16 that
        // is character 20, which stands for byte 15; 16 characters are decoded and the first byte
        // is skipped. The additional group makes up for the up to 2 bytes skipped.
        uint64_t first = offset / 3 * 4;
        if (first >= text.size()) return std::string();
        auto bytes = from_base64(text.substr(first, (size + 2) / 3 * 4 + 4));
        // A part that isn't base64 or ends before the offset reads as empty, like one beyond the
        // end.
        return bytes && bytes->size() > offset % 3 ? bytes->substr(offset % 3, size) : std::string();
    });
}

std::string count_of(size_t images) { return images == 1 ? "1 image" : fmt::format("{} images", images); }

// Continues a note that the caller has opened with a bracket, and closes it.
std::string host_source_note(std::string_view reference, uint32_t most_pixels) {
    return fmt::format(
        "Host source reference: {}. Use an available host-provided tool that accepts this reference to "
        "make a new copy at most {} pixels per side and 5 MiB encoded, then return the copy as image "
        "data. If no suitable host tool or source is available, ask the user for a smaller image.]\n",
        json::quoted(reference), most_pixels);
}

// Built from what identifies the image and not from its bytes, so that the same image is
// recognized in a later request, loaded or not. The leading word keeps attachments and tool images
// apart.
uint64_t key_of(const ImageAttachment& image) {
    return stable_hash("attachment " + std::to_string(image.id) + image.path + image.snapshot_sha256);
}
uint64_t key_of(const ToolResult& result, const ToolImage& image) {
    return stable_hash("tool " + result.call_id + " " + image.blob + image.source_ref);
}

// The images of a request, and what stands for those that don't go.
class RequestImages {
public:
    // Keeps pointers into the draft's messages, so none may be added or removed while this object
    // is in use. A result with only a handle is taken in as well, because load may fill it with
    // images.
    RequestImages(const RunningTurn& turn, Draft& draft)
        : turn_(turn), draft_(draft), limit_(turn.session.settings->now()->settings.max_tool_result_bytes) {
        for (ModelMessage& message : draft.request.messages) {
            if (auto* user = std::get_if<UserMessage>(&message); user && !user->content.images.empty())
                users_.push_back(user);
            auto* result = std::get_if<ToolResult>(&message);
            if (result && (!result->images.empty() || !result->image_handle.empty()))
                results_.push_back(result);
        }
    }

    // Counts what is there now: images behind a handle are missing until load has run.
    size_t count() const {
        size_t images = 0;
        for (auto* user : users_) images += user->content.images.size();
        for (auto* result : results_) images += result->images.size();
        return images;
    }
    // Lists all users' images before those of tools, unlike each_in_order, which follows the
    // messages.
    std::vector<uint64_t> keys() const {
        std::vector<uint64_t> all;
        for (auto* user : users_)
            for (const ImageAttachment& image : user->content.images) all.push_back(key_of(image));
        for (auto* result : results_)
            for (const ToolImage& image : result->images) all.push_back(key_of(*result, image));
        return all;
    }

    // What the session has only a reference to.
    void load() {
        constexpr std::string_view kGone =
            " no longer in this session, which keeps only its newest images.]\n";
        for (UserMessage* user : users_) {
            drop(*user, {}, [&](ImageAttachment& image) -> std::string {
                // An image that has only a host reference has nothing to load here; it stays for
                // check_each, which tells the model how to get a copy.
                if (image.bytes || (!has_file(image) && !image.source_ref.empty())) return {};
                auto loaded = conversation::load_image(image);
                if (loaded) {
                    image.bytes = loaded->bytes;
                    image.media_type = loaded->media_type;
                } else if (loaded.error() != "UnsupportedImageType" && loaded.error() != "ImageTooLarge") {
                    return fmt::format("[Image #{} is{}", image.id, kGone);
                }
                return {};
            });
        }
        for (ToolResult* result : results_) {
            if (result->images.empty()) load_saved(*result);
            // An image with a host reference is kept even without its data, as the model can still
            // ask the host for it.
            size_t gone = std::erase_if(result->images, [](const ToolImage& image) {
                return !image.base64 && !image.blob.empty() && image.source_ref.empty();
            });
            if (gone == 1)
                put_before(*result, fmt::format("[1 image from this result is{}", kGone));
            else if (gone)
                put_before(*result, fmt::format("[{} images from this result are{}", gone, kGone));
        }
    }

    // An empty value means that nobody could tell whether the model sees, which may change, so the
    // notes then speak of a later try. Only a plain false blames the model.
    void withhold_from_blind(std::optional<bool> vision) {
        const bool blind = vision == false;
        std::string_view reason =
            blind ? "this model does not accept inline images and no vision fallback is available. Ask the "
                    "user to describe it or switch to a vision-capable model if you need it."
                  : "zelk could not confirm image input support for this model (the model is not listed in "
                    "the model catalog, or the catalog is unavailable). It stays in this session and "
                    "can be sent again once support is confirmed; until then, ask the user to describe "
                    "it if you need it.";
        const std::string_view told =
            !blind ? "zelk doesn't know whether this model takes images."
            // The window writes that for servers that it doesn't know, and may be wrong.
            : turn_.session.route.model.provider.kind == ProviderKind::connection
                ? "By its \"supports_vision\" in settings.json this model takes no images."
                : "This model takes no images.";
        for (UserMessage* user : users_)
            drop(*user, told, [&](const ImageAttachment& image) {
                return fmt::format("[Image #{} was not sent with this request: {}]\n", image.id, reason);
            });
        for (ToolResult* result : results_) {
            // A result whose stored images couldn't be loaded has its note from load_saved and
            // gets no second one.
            if (result->images.empty()) continue;
            result->images.clear();
            put_before(
                *result,
                blind ? "[Tool images were retained but not sent: this model does not accept inline images "
                        "and no vision fallback is available. Ask the user to attach the image directly or "
                        "switch to a vision-capable model.]\n"
                      : "[Tool images were retained but not sent: zelk could not confirm image input support "
                        "for this model (the model is not listed in the model catalog, or the catalog is "
                        "unavailable). This can recover later in the session, so a retry may succeed; "
                        "otherwise ask the user to attach the image directly.]\n");
        }
    }

    void check_each() {
        // The limit depends on all images of the request together: with 20 each side may have 8000
        // pixels, with the 21st it is 2000 for every one of them. It is settled before any is
        // taken out, so the removals here don't loosen it.
        const uint32_t most = count() > kManyImages ? 2000 : 8000;
        auto fits = [&](const auto& image, std::optional<ImageSize> size) {
            return size && size->width <= most && size->height <= most &&
                   encoded_size(image) <= kMostEncoded && !file_ending(image.media_type).empty();
        };
        for (UserMessage* user : users_)
            drop(*user, kOddSize, [&](const ImageAttachment& image) -> std::string {
                auto size = size_of(image);
                if (fits(image, size)) return {};
                std::string note = fmt::format("[Image #{} not sent: ", image.id);
                // Without bytes there is no saved original to advise on, so a host reference is
                // the only way to a copy.
                if (!size && !image.bytes && !image.source_ref.empty())
                    return note +
                           fmt::format(
                               "only a host source reference was supplied. This request permits at most {} "
                               "per side and 5 MiB encoded per image. ",
                               most) +
                           host_source_note(image.source_ref, most);
                note += size ? fmt::format(
                                   "{} is {}x{} pixels. This request permits at most {} per side and 5 MiB "
                                   "encoded per image. ",
                                   image.media_type, size->width, size->height, most)
                             : "its dimensions could not be verified. ";
                return note + advice(image);
            });
        for (ToolResult* result : results_) {
            // Gathered first and put in once: since put_before writes at the front, single notes
            // would end up in reverse order.
            std::string notes;
            std::erase_if(result->images, [&](const ToolImage& image) {
                auto size = size_of(image);
                if (fits(image, size)) return false;
                notes += "[Image not sent: ";
                if (!image.base64 && !image.source_ref.empty()) {
                    notes += fmt::format(
                                 "only a host source reference was supplied; this request permits at most {} "
                                 "per side and 5 MiB encoded per image. ",
                                 most) +
                             host_source_note(image.source_ref, most);
                    return true;
                }
                notes += size ? fmt::format(
                                    "{} is {}x{} pixels; this request permits at most {} per side and 5 MiB "
                                    "encoded per image. ",
                                    image.media_type, size->width, size->height, most)
                              : "its dimensions could not be verified. ";
                notes +=
                    "If this tool result names a local file, use an available image tool to save a "
                    "smaller copy, then read_file the copy. If no tool or path is available, ask the "
                    "user; ask before installing software.]\n";
                return true;
            });
            put_before(*result, notes);
        }
    }

    // Takes any list of keys, both the draft's and the memory's. The person isn't told from here,
    // which is why drop gets an empty reason. Returns how many were taken out.
    size_t drop_refused(const auto& refused) {
        auto is_refused = [&](uint64_t key) { return std::ranges::find(refused, key) != refused.end(); };
        size_t all = 0;
        for (UserMessage* user : users_)
            drop(*user, {}, [&](const ImageAttachment& image) -> std::string {
                if (!is_refused(key_of(image))) return {};
                ++all;
                return fmt::format("[Image #{} not sent: the provider refused a request that carried it.]\n",
                                   image.id);
            });
        for (ToolResult* result : results_) {
            size_t gone = std::erase_if(
                result->images, [&](const ToolImage& image) { return is_refused(key_of(*result, image)); });
            all += gone;
            if (gone)
                put_before(
                    *result,
                    fmt::format("[{} from this result not sent: the provider refused a request that carried "
                                "{}.]\n",
                                count_of(gone), gone == 1 ? "it" : "them"));
        }
        if (all) trace("agent", "refused_images_withheld {}", all);
        return all;
    }

    // Oldest first, while there are too many or they are too big together. Whether any went.
    bool fit(uint64_t most) {
        std::vector<uint64_t> sizes;
        uint64_t total = 0;
        // The sizes are in message order, the same in which the loop further down takes images
        // out; the count of those to go is only right as long as both agree.
        each_in_order([&](const auto& image) { total += sizes.emplace_back(encoded_size(image)); });
        size_t gone = 0;
        // Finds the smallest number that has to go. With 130 small images this stops at 30, as 100
        // may stay.
        for (; gone < sizes.size() && (sizes.size() - gone > kMostImages || total > most); ++gone)
            total = total - sizes[gone] + kNoteBytes;
        // Rounds up to the end of a block, but not into images that this model hasn't seen yet.
        // With 30 to go, a block ending at 48 and 40 seen, 40 go. What must go for the limits goes
        // in any case, even if it is new.
        if (gone) gone = std::max(gone, std::min(block_end(sizes, gone), seen()));
        if (gone) trace("agent", "request_images_withheld {} of {}", gone, sizes.size());
        const bool any = gone > 0;
        for (ModelMessage& message : draft_.request.messages) {
            if (gone == 0) break;
            if (auto* user = std::get_if<UserMessage>(&message))
                drop(*user, kTooMuch, [&](const ImageAttachment& image) -> std::string {
                    // The rest of this message's images stay once enough have gone.
                    if (gone == 0) return {};
                    --gone;
                    std::string note = fmt::format(
                        "[Image #{} not sent to keep the request under the provider's size limit.", image.id);
                    if (const std::string path = saved_path(image, turn_.session); !path.empty())
                        note += " The original is saved at " + path + "; read_file it to see it again.";
                    return note + "]\n";
                });
            auto* result = std::get_if<ToolResult>(&message);
            if (!result || result->images.empty()) continue;
            // The oldest of a result are at its front, so a result may lose only some of its
            // images.
            size_t these = std::min(gone, result->images.size());
            gone -= these;
            result->images.erase(result->images.begin(),
                                 result->images.begin() + static_cast<ptrdiff_t>(these));
            std::string note =
                count_of(these) +
                " from this result not sent to keep the request under the provider's size limit.";
            // The handle is named here because the images can be had again through it, if the
            // model needs them.
            if (!result->image_handle.empty())
                note += " Use read_tool_result with handle " + result->image_handle + " to load " +
                        (these == 1 ? "it" : "them") + " again.";
            put_before(*result, "[" + note + "]\n");
        }
        return any;
    }
    uint64_t bytes() const {
        uint64_t total = 0;
        each_in_order([&](const auto& image) { total += encoded_size(image); });
        return total;
    }

    // What is gone from the request isn't loaded again for its next try. Who sees an image beside their words
    // takes it for sent: they hear once of each that isn't.
    void close() {
        // One message for each reason, with the number of images that it holds for.
        for (const auto& [why, images] : unsent_)
            turn_.host.report(SessionText{SessionText::Kind::attention,
                                          fmt::format("{} {} sent to the model. {}", count_of(images),
                                                      images == 1 ? "wasn't" : "weren't", why),
                                          {},
                                          {}});
        // load fetches images for a result that has a handle but no images. Without this the next
        // try would bring back what was just taken out.
        for (ToolResult* result : results_)
            if (result->images.empty()) result->image_handle.clear();
    }

private:
    // Takes out the images for which there is a note. `why` is for the person; empty: they know.
    void drop(UserMessage& user, std::string_view why, const auto& note_for) {
        // The notes are collected and put before the person's text together, so they stay in the
        // order of the images.
        std::string notes;
        std::erase_if(user.content.images, [&](ImageAttachment& image) {
            std::string note = note_for(image);
            notes += note;
            if (!note.empty() && !why.empty() && is_news(image)) ++unsent_[why];
            return !note.empty();
        });
        if (!notes.empty()) user.content.text.insert(0, notes);
    }

    // It came with this prompt, and no model has had it.
    bool is_news(const ImageAttachment& image) const {
        ContextMemory& memory = context_memory(turn_.session);
        // first_time comes last, so that it is asked only about images of this prompt that haven't
        // been answered yet.
        return contains(turn_.order.prompt.images, image.id, &ImageAttachment::id) &&
               !contains(memory.images.answered, key_of(image)) &&
               memory.first_time("unsent image " + std::to_string(image.id));
    }

    // Together they stay within what a result may take, unless notes have made it longer already.
    void put_before(ToolResult& result, std::string_view note) const {
        // The note is cut to the limit first, so the subtraction can't go below zero. With a limit
        // of 1000, a note of 200 bytes and 950 bytes of output, the output is cut to at most 800.
        // Output that is over the limit already isn't cut, and the note is added whole.
        if (result.output.size() <= limit_) {
            note = utf8_prefix(note, limit_);
            result.output.resize(utf8_prefix(result.output, limit_ - note.size()).size());
        }
        result.output.insert(0, note);
    }

    // Were it one image with each request, the provider could never use what it has in its cache.
    size_t block_end(const std::vector<uint64_t>& sizes, size_t gone) const {
        // A block ends with its 24th image or as soon as it holds a quarter of a request. Small
        // images give ends at 24, 48 and so on, so 5 to go become 24 and 30 become 48. Blocks are
        // counted from the oldest image, so new ones at the end don't move the earlier borders.
        // Without a full block at or after the number, all images are covered.
        const uint64_t most = most_request_bytes(turn_.session) / 4;
        uint64_t bytes = 0;
        size_t first = 0;
        for (size_t i = 0; i < sizes.size(); ++i) {
            bytes += sizes[i];
            if (i + 1 - first < kBlockImages && bytes < most) continue;
            if (i + 1 >= gone) return i + 1;
            first = i + 1;
            bytes = 0;
        }
        return sizes.size();
    }
    // How many this model has been shown before.
    size_t seen() const {
        const ImageMemory& memory = context_memory(turn_.session).images;
        // What another model answered to says nothing about this one's cache.
        if (memory.answered_by != draft_.request.model) return 0;
        size_t count = 0, last = 0;
        auto look = [&](uint64_t key) {
            ++count;
            // Gives the place of the last image answered, not their number: if the first and third
            // were, the result is 3, since the second lies before what has been seen.
            if (std::ranges::find(memory.answered, key) != memory.answered.end()) last = count;
        };
        for (const ModelMessage& message : draft_.request.messages) {
            if (auto* user = std::get_if<UserMessage>(&message))
                for (const ImageAttachment& image : user->content.images) look(key_of(image));
            if (auto* result = std::get_if<ToolResult>(&message))
                for (const ToolImage& image : result->images) look(key_of(*result, image));
        }
        return last;
    }

    // A failure leaves the result without images but with a note, so the request can still go.
    void load_saved(ToolResult& result) {
        if (!turn_.session.files()) {
            put_before(result, "[Stored tool image is unavailable in this session.]\n");
        } else if (auto images = tools::read_saved_images(result.image_handle, *turn_.session.files())) {
            result.images = std::move(*images);
        } else {
            put_before(result, fmt::format("[Stored tool image unavailable: {}]\n", images.error().name));
        }
    }

    // Ends a note that the caller has begun, and closes its bracket. The ending is left out for a
    // type that isn't in the list above.
    std::string advice(const ImageAttachment& image) const {
        const std::string path = saved_path(image, turn_.session);
        if (path.empty()) return "No local image file is available; ask the user for a smaller copy.]\n";
        std::string_view ending = file_ending(image.media_type);
        return fmt::format(
            "The original is saved at {}. Use an available image tool to save a smaller copy to a new "
            "file{}{}, then read_file the copy. If no image tool is available, ask the user before "
            "installing one.]\n",
            path, ending.empty() ? "" : " ending in ", ending);
    }

    void each_in_order(const auto& visit) const {
        for (const ModelMessage& message : draft_.request.messages) {
            if (auto* user = std::get_if<UserMessage>(&message))
                std::ranges::for_each(user->content.images, visit);
            if (auto* result = std::get_if<ToolResult>(&message))
                std::ranges::for_each(result->images, visit);
        }
    }

    const RunningTurn& turn_;
    Draft& draft_;
    // The most bytes that a result's output may have, notes included, except where it was longer
    // before.
    size_t limit_;
    std::vector<UserMessage*> users_;
    std::vector<ToolResult*> results_;
    // The keys are views, so a reason has to be text that outlives this object, such as a constant
    // or a literal.
    std::map<std::string_view, size_t> unsent_;  // how many, by the reason
};

// What is known without the network may not do.
Result<void> learn_vision(const RunningTurn& turn, TurnModel& model) {
    if (model.info.vision) return {};
    // Waits two seconds at most. Only a cancelled turn becomes an error; when the list can't be
    // had, the value may stay empty, and the images are then treated as unconfirmed.
    auto models = model.provider->load_models(model.credential, turn.cancel, Deadline::in_ms(2000));
    if (!models && turn.cancel.requested()) return std::unexpected(std::move(models).error());
    if (!models) {  // pictures don't wait for a slow list: these makers' models all see
        if (providers::is_anthropic_or_openai_model(turn.draft.request.model)) model.info.vision = true;
        return {};
    }
    auto found = std::ranges::find(*models, turn.draft.request.model, &providers::ModelInfo::id);
    if (found != models->end()) model.info.vision = found->vision;
    return {};
}

ImageMemory& memory_of(const RunningTurn& turn) { return context_memory(turn.session).images; }

bool is_vision_offered(const Draft& draft) {
    return contains(draft.request.tools, tools::kVision, &ToolDefinition::name);
}

// Only with the images that it is for: a model that sees has no use for it.
void offer_vision(const RunningTurn& turn, Draft& draft, ImageRoute route) {
    auto& offered = draft.request.tools;
    const auto there = std::ranges::find(offered, tools::kVision, &ToolDefinition::name);
    // Runs for each request, so a tool offered earlier is taken back when the route has changed.
    if (route != ImageRoute::described) {
        if (there != offered.end()) offered.erase(there);
        draft.vision = VisionTool::unavailable;
        return;
    }
    if (there == offered.end())
        offered.push_back(tools::find_tool(turn.session.setup.tools, tools::kVision)->definition);
    draft.vision = draft.unseen_images ? VisionTool::required : VisionTool::optional;
}

std::string_view route_word(ImageRoute route) {
    return route == ImageRoute::native      ? "native"
           : route == ImageRoute::described ? "fallback"
                                            : "unavailable";
}

}  // namespace

// The order matters: images behind handles count only after load, and the route needs what
// learn_vision finds out. close comes after all that takes images out, because it reports them and
// clears the handles of emptied results.
Result<void> settle_images(const RunningTurn& turn, TurnModel& model, Draft& draft) {
    RequestImages images(turn, draft);
    images.load();
    const size_t count = images.count();
    // The flag stays with the draft, so further tries of the same request don't wait for the model
    // list again.
    if (count > 0 && !std::exchange(draft.vision_asked, true)) TRY(learn_vision(turn, model));
    ImageRoute route = image_route(turn, model);
    // Who may well see isn't offered eyes before there is something to look at.
    if (route == ImageRoute::described && !model.info.vision && count == 0 && !is_vision_offered(draft))
        route = ImageRoute::none;
    if (count > 0)
        trace("agent", "vision_policy model={} route={} images={}", draft.request.model, route_word(route),
              count);
    if (count > 0 && route == ImageRoute::native) {
        // Images that are odd or were refused go first, so that fit doesn't give up older good
        // ones to make room for them.
        images.check_each();
        images.drop_refused(memory_of(turn).refused);
        images.fit(std::max(kMostRequestBytes, most_request_bytes(turn.session)));
    }
    if (count > 0 && route == ImageRoute::none) images.withhold_from_blind(model.info.vision);
    if (route == ImageRoute::described) list_images(turn, draft);
    images.close();
    if (route == ImageRoute::native) drop_descriptions(turn, draft);
    offer_vision(turn, draft, route);
    return {};
}

// Takes out at least the excess if the images are that large: with 8 MiB carried and 3 MiB too
// much, they must fit into 5. An excess above what they carry asks for all to go. Whole blocks may
// take more than needed. False means that nothing changed, so trying again on account of images
// would be pointless.
bool withhold_oldest_images(const RunningTurn& turn, Draft& draft, uint64_t excess) {
    RequestImages images(turn, draft);
    const uint64_t carried = images.bytes();
    if (carried == 0 || !images.fit(carried - std::min(carried, excess))) return false;
    images.close();
    return true;
}

static std::vector<uint64_t> new_images(const RunningTurn& turn, Draft& draft) {
    const ImageMemory& memory = memory_of(turn);
    std::vector<uint64_t> fresh = RequestImages(turn, draft).keys();
    // To a different model all images are new, whatever was answered before.
    if (memory.answered_by == draft.request.model)
        std::erase_if(fresh, [&](uint64_t key) { return contains(memory.answered, key); });
    return fresh;
}

bool has_new_images(const RunningTurn& turn, Draft& draft) {
    // Once the draft has refused images this is false, so the images are held responsible for a
    // refusal once and not again for the same draft.
    return draft.refused_images.empty() && !new_images(turn, draft).empty();
}

void withhold_new_images(const RunningTurn& turn, Draft& draft) {
    // The keys have to be taken before the images are removed, as they are read from the messages.
    // They stay in the draft until remember_answered_images moves them to the memory.
    draft.refused_images = new_images(turn, draft);
    const size_t count = RequestImages(turn, draft).drop_refused(draft.refused_images);
    turn.host.report(SessionText{
        SessionText::Kind::notice,
        count == 1
            ? "The provider refused a request with 1 new image, so zelk sent it again without the image."
            : fmt::format("The provider refused a request with {} new images, so zelk sent it again without "
                          "them.",
                          count),
        {},
        {}});
}

void remember_answered_images(const RunningTurn& turn, Draft& draft) {
    constexpr size_t kMostRefused = 64;
    std::vector<uint64_t> carried = RequestImages(turn, draft).keys();
    // A request without images leaves the memory as it is, so what was answered earlier still
    // counts.
    if (carried.empty() && draft.refused_images.empty()) return;
    ImageMemory& memory = memory_of(turn);
    // From here on settle_images withholds these in later requests too. Each key is kept once, and
    // beyond 64 the oldest is forgotten.
    for (uint64_t key : draft.refused_images)
        if (std::ranges::find(memory.refused, key) == memory.refused.end()) memory.refused.push_back(key);
    while (memory.refused.size() > kMostRefused) memory.refused.pop_front();
    draft.refused_images.clear();
    if (carried.size() > kMostImages) carried.resize(kMostImages);
    // Replaces the former list instead of adding to it: only the images of the latest answered
    // request count, together with the model that answered.
    memory.answered = std::move(carried);
    memory.answered_by = draft.request.model;
}

std::string saved_image_lines(const std::vector<ImageAttachment>& images, const AgentSession& session) {
    std::string lines;
    // An image that lies nowhere gets no line, so the result may be empty.
    for (const ImageAttachment& image : images)
        if (const std::string path = saved_path(image, session); !path.empty())
            lines += fmt::format("[Image #{} ({}) is saved at {}.]\n", image.id, image.media_type,
                                 json::quoted(path));
    return lines;
}

}  // namespace zelk::agent
