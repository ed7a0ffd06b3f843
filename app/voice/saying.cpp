#include "app/voice/saying.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "app/voice/utterances.h"
#include "app/voice/voice.h"
#include "app/voice/voice_worker.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/process/program_on_path.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds, std::chrono::seconds;
using Programs = std::vector<std::vector<std::string>>;

// Whether one of them did it, or was told to stop. A sound server may hang.
bool run_one_of(const Programs& programs, milliseconds longest, const Cancel& cancel,
                std::string_view input = {}) {
    for (const auto& program : programs) {
        const auto ran =
            run({.argv = program}, {.deadline = Deadline::in(longest), .grace = {}}, cancel, input);
        if (!ran) continue;
        if (ran->end.ok()) return true;
        if (!cancel.requested()) continue;
        // Its words are spoken by a service that goes on without it.
        if (program[0] == "spd-say") (void)run({.argv = {"spd-say", "--cancel"}}, {});
        return true;
    }
    return false;
}

constexpr seconds kGrace{5};  // what a program may need beside the sound's own time

// Those of the desktop. They read what they say: everybody on the machine can see a program's arguments.
Programs speakers() { return {{"espeak-ng", "--stdin"}, {"spd-say", "--wait", "--pipe-mode"}}; }

void say_by_desktop(std::string_view text, const Cancel& cancel) {
    std::string line = " " + std::string(text);  // "!-!" at its start would be a command
    std::ranges::replace(line, '\n', ' ');
    run_one_of(speakers(), kGrace + milliseconds(200) * text.size(), cancel, line);
}

Result<SoundFile> make_speech(std::string_view text, const Cancel& cancel) {
    SoundFile file = TRY(SoundFile::make("tts", ""));
    const milliseconds longest = seconds(60) + milliseconds(100) * text.size();
    TRY(ask_voice_worker(R"("cmd":"tts","text":)" + json::quoted(text) +
                             R"(,"voice":"af_heart","speed":1.08,"out":)" + json::quoted(file.path()),
                         longest, cancel));
    return file;
}

bool play(const std::string& path, const Cancel& cancel) {
    struct stat status{};
    (void)stat(path.c_str(), &status);
    const seconds length(status.st_size / 2 / kHeardRate);  // the models' rate is higher
    return run_one_of({{"paplay", path}, {"pw-play", path}, {"aplay", "-q", path}}, length + kGrace, cancel);
}

// A sentence or a few short ones.
std::string_view take_sentence(std::string_view& text) {
    constexpr size_t kShort = 40;
    size_t end = text.size();
    for (std::string_view mark : {". ", "! ", "? ", ": ", "\n", "\u3002", "\uff01", "\uff1f"})
        if (const size_t at = text.find(mark, kShort); at != text.npos) end = std::min(end, at + mark.size());
    const std::string_view sentence = text.substr(0, end);
    text.remove_prefix(end);
    return sentence;
}

std::atomic<int> speeches = 0;
std::atomic<int64_t> last_speech = 0;  // when it ended

struct Counted {
    Counted() { ++speeches; }
    ~Counted() {
        last_speech = monotonic_ms();
        --speeches;
    }
};

}  // namespace

// The first sentence sounds while the next is being made.
void say(const std::string& text, const Cancel& stop) {
    const Counted counted;
    std::string_view left = text;
    std::atomic<bool> plays = voice_models_installed();
    Thread player;
    while (plays && !left.empty()) {
        const std::string_view rest = left;
        auto speech = make_speech(take_sentence(left), stop);
        player.join();
        if (stop.requested()) return;
        if (!plays) break;
        if (!speech) {
            trace("voice", "not spoken: {} {}", speech.error().name, speech.error().text);
            left = rest;
            break;
        }
        auto started = Thread::start("voice-mouth",
                                     [&plays, &stop, file = std::make_shared<SoundFile>(*std::move(speech))] {
                                         plays = play(file->path(), stop);
                                     });
        if (started) player = *std::move(started);
    }
    player.join();
    if (!plays) left = text;
    if (!left.empty() && !stop.requested()) say_by_desktop(left, stop);
}

bool desktop_has_voice() {
    return std::ranges::any_of(speakers(),
                               [](const auto& program) { return !program_on_path(program.front()).empty(); });
}

bool speech_is_about(int64_t moment) {
    constexpr int64_t kEcho = 200;
    return speeches > 0 || moment - last_speech < kEcho;
}

}  // namespace zelk::app
