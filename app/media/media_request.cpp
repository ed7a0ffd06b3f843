/*
 * Carries out a request to make or find media and answers with a small JSON text, or with an error
 * whose words tell the asker what to do next. run_media_request() checks the prompt and picks the
 * way by modality. Image and speech making look up the provider's key, ask the service, and save
 * what comes back under a name reserved beforehand; an image search only passes on addresses. The
 * calls wait for their answer, within time limits, and web requests and the speech program are
 * handed the caller's Cancel.
 */
#include "app/media/media_request.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <vector>

#include "app/config/model_guess.h"
#include "app/media/web_pictures.h"
#include "app/voice/voice.h"
#include "background/engine/engine_files.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/net/loopback_url.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "base/text/base64.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/provider_keys.h"
#include "engine/config/service.h"

namespace zelk::app {
namespace {

// Gives the refusals here one error name, so that only the text differs.
Result<std::string> refuse(std::string text) { return fail("MediaRefused", std::move(text)); }

// Where each service begins; the callers add their own paths to it.
struct Services {
    std::string openai, xai, openrouter, commons;
};
Services services() {
    if (const std::string test(test_switch(TestSwitch::media_services)); !test.empty()) {
        // A test address that isn't on this machine gives empty origins, not the real ones, so a
        // mistaken test doesn't reach the services.
        if (!check_loopback_url(test)) return {};
        return {test + "/openai", test + "/xai", test + "/openrouter", test + "/commons"};
    }
    return {std::string(config::kOpenAiOrigin), std::string(config::kXaiApiOrigin),
            std::string(config::kOpenRouterOrigin), std::string(config::kCommonsOrigin)};
}

// Without the line end that a file or a shell left behind it: no request could carry that.
std::string api_key_for(std::string_view provider) {
    // A saved key comes before the environment. The saved mark for a signed-in account is no key
    // and is passed over. Several names may share one variable, as "xai" and "grok" do; an empty
    // answer means there is no key.
    const json::Document keys = background::read_provider_keys();
    const std::string_view saved = trim(keys[provider].text());
    if (!saved.empty() && saved != config::kSignedIn) return std::string(saved);
    constexpr std::pair<std::string_view, const char*> kVariables[] = {{"xai", "XAI_API_KEY"},
                                                                       {"grok", "XAI_API_KEY"},
                                                                       {"openai", "OPENAI_API_KEY"},
                                                                       {"gemini", "GEMINI_API_KEY"},
                                                                       {"google", "GEMINI_API_KEY"},
                                                                       {"anthropic", "ANTHROPIC_API_KEY"},
                                                                       {"openrouter", "OPENROUTER_API_KEY"}};
    for (const auto& [name, variable] : kVariables)
        if (name == provider && !trim(environment_variable(variable)).empty())
            return std::string(trim(environment_variable(variable)));
    return {};
}

// Blanks alone count as nothing, but a text that is used is returned with its blanks.
std::string text_or(std::string_view text, std::string_view otherwise) {
    return std::string(trim(text).empty() ? otherwise : text);
}

// Inside the task's folder, or our own where it has none. No link leads elsewhere.
struct Place {
    // Files are named and written through this open folder; `path` is there to report where they
    // are, and for programs that need a path.
    Folder folder;
    std::string path;
};
Result<Place> media_output_dir(const std::string& task) {
    // Blank means that there is no task folder: then it is "media" in our state folder, else
    // ".zelk-media" in the task's.
    const bool own = trim(task).empty();
    const Folder above = TRY(Folder::open(own ? state_folder() : task, Folder::Mode::any, own));
    Folder folder = TRY(above.folder(own ? "media" : ".zelk-media", Folder::Mode::any, true));
    // Read from the opened folder, and before that is moved into the result.
    std::string path = TRY(folder.path());
    return Place{std::move(folder), std::move(path)};
}

// An empty file to write to. Two that are asked for with the same words at the same moment have one each.
Result<std::string> take_name(const Place& place, std::string_view prompt, std::string_view ending) {
    const std::string first = artifact_file_name(prompt, ending);
    std::string name = first;
    for (int n = 2;; ++n) {
        // O_EXCL makes the check and the creation one step: of two callers with the same name,
        // just one succeeds and the other goes on to the next number.
        const Fd made(
            ::openat(place.folder.fd(), name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
        if (made) return name;
        // Just a taken name is worth another try; a full disk or a missing permission would fail
        // for each number.
        if (errno != EEXIST) return fail_errno(errno);
        // Built from the first name each time: "cat-5.png" is followed by "cat-5-2.png" and
        // "cat-5-3.png", not by "cat-5-2-3.png".
        name = fmt::format("{}-{}.{}", first.substr(0, first.rfind('.')), n, ending);
    }
}

// Reserves a name, then puts the bytes in its place, and returns the full path. If writing fails,
// the reserved empty file is removed, so no empty picture or sound is left behind.
Result<std::string> save_made(const MediaRequest& request, std::string_view prompt, std::string_view ending,
                              std::string_view bytes) {
    const Place place = TRY(media_output_dir(request.folder));
    const std::string name = TRY(take_name(place, prompt, ending));
    if (auto saved = replace_file(place.folder, name, bytes, {.mode = 0644, .sync = false}); !saved) {
        ::unlinkat(place.folder.fd(), name.c_str(), 0);
        return std::unexpected(saved.error());
    }
    return place.path + "/" + name;
}

// With a body it is a POST of JSON that carries the key; without one the key isn't sent. An error
// here means that no answer came. An answer with a bad status is still an answer, and the caller
// must look at it.
std::expected<http::Response, http::Failure> ask_service(const std::string& address, const std::string& key,
                                                         std::string_view body, int64_t most_ms,
                                                         const Cancel& stop) {
    auto url = Url::parse(address);
    if (!url) return std::unexpected(http::Failure{.error = url.error()});
    http::Request request;
    request.url = std::move(*url);
    request.limits.total = Deadline::in_ms(most_ms);
    if (!body.empty()) {
        request.method = "POST";
        request.body = body;
        request.headers = {{"Content-Type", "application/json"}, {"Authorization", "Bearer " + key}};
    }
    return http::Client::shared().send(request, stop);
}

struct Made {
    std::string provider, model;
};
// Cuts at the first slash only, as a model's name may have slashes too: "openrouter/google/x"
// gives "openrouter" and "google/x". Without a slash the provider is `otherwise`.
Made split_model(std::string_view reference, std::string_view otherwise) {
    const size_t slash = reference.find('/');
    if (slash == reference.npos) return {std::string(otherwise), std::string(reference)};
    return {std::string(reference.substr(0, slash)), std::string(reference.substr(slash + 1))};
}

std::string image_body(const Made& made, std::string_view prompt, std::string_view size) {
    std::string body;
    json::Writer out(body);
    out.begin_object().member("model", made.model);
    // This provider draws through its chat, so the prompt goes out as a message and the answer is
    // asked for as image and text.
    if (made.provider == "openrouter") {
        out.key("messages").begin_array().begin_object().member("role", "user").member("content", prompt);
        out.end_object().end_array().key("modalities").begin_array().value("image").value("text").end_array();
        out.end_object();
        return body;
    }
    out.member("prompt", prompt);
    // The size is sent to this provider alone; for others a wished size has no effect.
    if (made.provider == "openai") out.member("size", size);
    out.member("n", 1);
    // The gpt-image models send base64 anyway and reject this field. Others would answer with an
    // address unless asked for the bytes.
    if (made.provider != "openai" || !made.model.starts_with("gpt-image"))
        out.member("response_format", "b64_json");
    out.end_object();
    return body;
}

// The chat's own model where nobody named one and it can draw, else the one of the settings.
std::string image_model(const MediaRequest& request) {
    const std::string_view named = request.input["model"].text();
    if (!trim(named).empty()) return std::string(named);
    // A chat model without a slash gets an empty provider, which isn't on the list, so the
    // settings decide.
    const Made chat = split_model(request.chat_model, "");
    if (is_one_of(chat.provider, {"xai", "grok", "openai", "openrouter"}) &&
        guess_model(chat.model).makes_images)
        return request.chat_model;
    return text_or(request.store.text("image_model"), "openai/gpt-image-1");
}

// Works out the model, its key and its address, sends the prompt, and takes the image from
// whichever form the answer has. Refusals on the way drop the half-written result, so the caller
// gets a finished JSON text or an error.
Result<std::string> generate_image(const MediaRequest& request, std::string_view prompt, const Cancel& stop) {
    const std::string reference = image_model(request);
    const Made made = split_model(reference, "openai");
    const std::string key = api_key_for(made.provider);
    // Checked before the provider is known to be one of ours, so an unknown provider without a key
    // gets this refusal and one with a key gets the next.
    if (key.empty())
        return refuse(
            fmt::format("No connected image generator for {}. Use image_search for existing images "
                        "if appropriate.",
                        reference));
    const Services at = services();
    // Empty for a provider that none of the branches knows; the refusal below depends on that.
    const std::string address = made.provider == "openai" ? at.openai + "/v1/images/generations"
                                : is_one_of(made.provider, {"xai", "grok"})
                                    ? at.xai + "/v1/images/generations"
                                : made.provider == "openrouter" ? at.openrouter + "/api/v1/chat/completions"
                                                                : "";
    if (address.empty())
        return refuse(
            fmt::format("Image generation provider '{}' is not supported natively yet. Configure an "
                        "OpenAI, xAI, or OpenRouter image model in Settings -> Models & Media.",
                        made.provider));
    const auto answer = ask_service(
        address, key, image_body(made, prompt, request.input["size"].string().value_or("1024x1024")), 90'000,
        stop);
    if (!answer)
        return refuse(fmt::format("Image provider error ({}/{}): {}", made.provider, made.model,
                                  error_reason(answer.error().error.name)));
    // The status isn't looked at: a refused request explains itself in its body, which is read for
    // an error below. A body that is no JSON is quoted by its first 240 characters, made valid
    // UTF-8 before it is cut.
    const auto parsed = json::Document::parse(answer->body);
    if (!parsed)
        return refuse("Invalid image API response: " +
                      std::string(first_characters(to_valid_utf8(answer->body), 240)));
    const json::Value told = parsed->root();
    const json::Value error = told["error"];  // some say why in a text of its own
    // `error` may be a text itself or an object with a "message"; both end here.
    if (auto message = error.string() ? error.string() : error["message"].string())
        return refuse(fmt::format("Image provider error ({}/{}): {}", made.provider, made.model, *message));

    std::string result;
    json::Writer out(result);
    out.begin_object().member("status", "ok").member("provider", made.provider).member("model", made.model);
    constexpr std::string_view kData = "base64,";
    // The image services put bare base64 here. The chat puts it inside a data address instead,
    // which the next lines look for.
    std::optional<std::string_view> payload = told["data"][0]["b64_json"].string();
    const std::string_view inside = told["choices"][0]["message"]["images"][0]["image_url"]["url"].text();
    // Takes what follows the mark: "data:image/png;base64,XYZ" leaves "XYZ". Bare base64 wins
    // where both are there.
    if (const size_t begins = inside.find(kData); !payload && begins != inside.npos)
        payload = inside.substr(begins + kData.size());
    if (!payload) {
        const auto url = told["data"][0]["url"].string();
        if (!url)
            return refuse(
                fmt::format("Provider '{}/{}' returned no image payload.", made.provider, made.model));
        // No bytes, just an address: nothing is downloaded or saved, and the result has "url" in
        // place of "path". The address is noted as a found picture, as those of a search are.
        note_found_pictures({std::string(*url)});
        out.member("url", *url).end_object();
        return result;
    }
    // Decoded before a name is reserved, so bad data creates no file.
    const auto bytes = from_base64(trim(*payload));
    if (!bytes) return refuse("Failed to decode image bytes: it is no base64");
    auto path = save_made(request, prompt, "png", *bytes);
    if (!path) return refuse("Failed to write image: " + error_reason(path.error().name));
    out.member("path", to_valid_utf8(*path)).member("bytes", bytes->size()).end_object();
    return result;
}

// Sends the words to the service and saves the sound it returns. `model` comes without the
// provider in front.
Result<std::string> speak_by_openai(const MediaRequest& request, std::string_view prompt,
                                    const std::string& model, const Cancel& stop) {
    const std::string key = api_key_for("openai");
    if (key.empty())
        return refuse("OpenAI audio generation requires an OpenAI API key in Settings -> Providers.");
    std::string body;
    json::Writer(body)
        .begin_object()
        .member("model", model)
        .member("input", prompt)
        .member("voice", request.input["voice"].string().value_or("alloy"))
        .end_object();
    const auto answer = ask_service(services().openai + "/v1/audio/speech", key, body, 60'000, stop);
    if (!answer) return refuse("Audio synthesis request failed: " + error_reason(answer.error().error.name));
    // The body is saved as sound without a further check, so an error text must be stopped here.
    if (answer->status != 200) return refuse("OpenAI TTS request returned an error status.");
    auto path = save_made(request, prompt, "mp3", answer->body);
    if (!path) return refuse("Audio synthesis request failed: " + error_reason(path.error().name));
    std::string result;
    json::Writer(result)
        .begin_object()
        .member("status", "ok")
        .member("provider", "openai")
        .member("model", model)
        .member("path", to_valid_utf8(*path))
        .end_object();
    return result;
}

// Tries up to three ways: the web service if the model names it, then the local voice, then the
// espeak-ng program. A model of another provider gets no refusal of its own but goes to the local
// ways.
Result<std::string> synthesize_speech(const MediaRequest& request, std::string_view prompt,
                                      const Cancel& stop) {
    constexpr std::string_view kOpenAi = "openai/";
    constexpr const char* kNoEngine =
        "No audio/TTS engine configured. Set an OpenAI audio model in Settings -> Models & Media or install "
        "local Glide neural voice.";
    // The request's own model comes first, then the one of the settings, then the local voice.
    const std::string model =
        text_or(request.input["model"].text(), text_or(request.store.text("audio_model"), "local/kokoro"));
    if (model.starts_with(kOpenAi))
        return speak_by_openai(request, prompt, model.substr(kOpenAi.size()), stop);
    // The voice is just set going on the interface's side, so the answer reports it as played
    // before it has ended, and there is no file to name. If the voice isn't installed or the post
    // fails, the program below gets its turn.
    if (voice_models_installed() && ui::post([text = std::string(prompt)] { speak(text).detach(); }))
        return R"({"status":"ok","provider":"local-kokoro","played":true})";
    const auto place = media_output_dir(request.folder);
    if (!place) return refuse("espeak-ng failed: " + error_reason(place.error().name));
    // Reserves an empty file, which the program then fills by its path.
    const auto name = take_name(*place, prompt, "wav");
    if (!name) return refuse("espeak-ng failed: " + error_reason(name.error().name));
    const std::string path = place->path + "/" + *name;
    Command command{.argv = {"espeak-ng", "-w", path, "--stdin"}};  // others can read a program's words
    const auto spoken = run(std::move(command), {.deadline = Deadline::in_ms(120'000)}, stop, prompt);
    // Also removes the reserved empty file when the program never started.
    if (!spoken || !spoken->end.ok()) ::unlink(path.c_str());  // half of it
    // A missing program isn't reported as such: it falls through to the advice on setting up an
    // engine, as a program that ended badly does.
    if (!spoken && spoken.error() != "FileNotFound")
        return refuse("espeak-ng failed: " + error_reason(spoken.error().name));
    if (!spoken || !spoken->end.ok()) return refuse(kNoEngine);
    std::string result;
    json::Writer(result)
        .begin_object()
        .member("status", "ok")
        .member("provider", "espeak-ng")
        .member("path", to_valid_utf8(path))
        .end_object();
    return result;
}

// Nobody makes films for us yet: it says what would be needed.
Result<std::string> request_video(const MediaRequest& request) {
    // Each way out of here is a refusal; the checks only choose the one that names the next thing
    // to set up.
    const std::string model = text_or(request.input["model"].text(), request.store.text("video_model"));
    if (trim(model).empty())
        return refuse(
            "No video generation model is configured. Configure a video provider & model (e.g. "
            "Gemini Veo or OpenAI Sora) in Settings -> Models & Media.");
    // A name without a slash tells no provider, so the key is looked up under "unknown" and the
    // refusal shows that word.
    const std::string provider = model.contains('/') ? model.substr(0, model.find('/')) : "unknown";
    if (api_key_for(provider).empty())
        return refuse(
            fmt::format("Video generation model '{}' requires an API key for '{}'. Add it in "
                        "Settings -> Providers.",
                        model, provider));
    return refuse(
        fmt::format("Direct async video job polling for '{}' is not enabled on this endpoint yet; "
                    "configure an MCP video connector in Extensions -> MCP Servers.",
                    model));
}

// Asks for at most six files, with previews 600 pixels wide, and passes on their titles, addresses
// and the page that tells of source and licence. Nothing is downloaded or saved here.
Result<std::string> search_commons_images(std::string_view prompt, const Cancel& stop) {
    constexpr size_t kCharacters = 250, kMostBytes = 262'144;
    // The prompt is cut to 250 characters before it is encoded; cutting afterwards could split a
    // %-code in two.
    auto url =
        Url::parse(services().commons +
                   "/w/api.php?action=query&format=json&generator=search&gsrnamespace=6&gsrlimit=6&prop="
                   "imageinfo&iiprop=url%7Cmime&iiurlwidth=600&gsrsearch=" +
                   percent_encode(first_characters(prompt, kCharacters)));
    if (!url) return refuse("Could not reach Wikimedia Commons.");
    http::Request request;
    request.url = std::move(*url);
    // Wikimedia wants programs to say who they are.
    request.headers = {{"User-Agent", "Zelk/" ZELK_VERSION " (" + std::string(config::kHomePage) + ")"}};
    request.limits.total = Deadline::in_ms(12'000);
    // An answer of six entries is small, so 256 KiB leave ample room and still bound what is held
    // in memory.
    request.limits.body_bytes = kMostBytes;
    const auto answer = http::Client::shared().send(request, stop);
    if (!answer || answer->status != 200) return refuse("Could not reach Wikimedia Commons.");
    const auto parsed = json::Document::parse(answer->body);
    if (!parsed) return refuse(parsed.error().text);
    std::string result;
    std::vector<std::string> found;
    json::Writer out(result);
    out.begin_object().key("images").begin_array();
    // Copies a value as the JSON it came as, and writes null where it is missing, so each image
    // has the same keys.
    const auto as_found = [&](std::string_view name, json::Value value) {
        out.key(name);
        value ? out.raw(json::compact(value)) : out.null();
    };
    // The pages are an object with the page ids as keys, not an array.
    for (const json::Member& page : parsed->root()["query"]["pages"].members()) {
        const json::Value image = page.value["imageinfo"][0];
        const auto preview = image["thumburl"].string();
        // The file namespace holds sounds and documents too. They are left out, as is anything
        // without a preview to show.
        if (!preview || !image["mime"].text().starts_with("image/")) continue;
        out.begin_object();
        as_found("title", page.value["title"]);
        out.member("preview", *preview);
        as_found("source_and_license", image["descriptionurl"]);
        as_found("original", image["url"]);
        out.end_object();
        // Both addresses are noted, since an answer may show either the preview or the original.
        for (std::string_view address : {*preview, image["url"].text()}) found.emplace_back(address);
    }
    out.end_array().end_object();
    note_found_pictures(found);
    return result;
}

}  // namespace

// Makes a name of small letters, digits and dashes, whatever the prompt holds: "Grüner Baum!"
// gives "gr-ner-baum", then the time in seconds and the ending. Two calls within one second can
// give the same name, which take_name() settles.
std::string artifact_file_name(std::string_view prompt, std::string_view ending) {
    constexpr size_t kLongestSlug = 40;
    std::string slug;
    for (char c : lower_ascii(prompt)) {
        // So a letter of several bytes makes one dash, not one for each byte.
        if ((c & 0xc0) == 0x80) continue;  // the rest of a letter
        const bool stays = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        slug += stays ? c : '-';
    }
    // The slug is plain ASCII by now, so the cut at 40 can't split a letter. It may leave a dash
    // at the end, hence the second trim. A prompt without Latin letters or digits leaves nothing
    // and becomes "artifact".
    const std::string_view kept = trim(trim(slug, "-").substr(0, kLongestSlug), "-");
    return fmt::format("{}-{}.{}", kept.empty() ? "artifact" : kept, wall_ms() / 1000, ending);
}

// The modality is "image" where none is given. The prompt is a view into the request's input, so
// the request must live until the call returns.
Result<std::string> run_media_request(const MediaRequest& request, const Cancel& stop) {
    const std::string_view modality = request.input["modality"].string().value_or("image"),
                           prompt = trim(request.input["prompt"].text());
    // Comes before the choice of the way, so none of the functions above has to deal with an empty
    // prompt.
    if (prompt.empty()) return refuse("Provide a non-empty prompt for media_generate.");
    if (modality == "image") return generate_image(request, prompt, stop);
    if (modality == "audio") return synthesize_speech(request, prompt, stop);
    if (modality == "video") return request_video(request);
    if (modality == "image_search") return search_commons_images(prompt, stop);
    return refuse(fmt::format(
        "Unsupported media modality '{}'. Supported: image_search, image, audio, video.", modality));
}

}  // namespace zelk::app
