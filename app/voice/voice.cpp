#include "app/voice/voice.h"

#include <poll.h>
#include <signal.h>
#include <sys/stat.h>

#include <array>
#include <atomic>
#include <charconv>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "app/desktop_control/script_worker.h"
#include "app/voice/fetch_models.h"
#include "app/voice/utterances.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "ui/state/cx.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds, std::chrono::seconds;
using Programs = std::vector<std::vector<std::string>>;

constexpr std::string_view kNotInstalled = "Open Glide to install the local voice models first.",
                           kNoRecorder =
                               "Could not open Linux microphone (parecord/pw-record/arecord missing).",
                           kNoMicrophone = "Microphone disconnected or unavailable.",
                           kNotUnderstood =
                               "Local speech recognition failed. Check the voice model installation.",
                           kUnknownLanguage = "On-device speech recognition unavailable for this language.";

// Each token ends with the one before it: the owner drops the task, somebody else wants the microphone or
// silence, the last words are still to be understood.
struct Ear {
    Listening to;
    const Cancel task{}, stop = task.child(), finish = stop.child();
};
struct Mouth {
    std::string text;
    std::function<void()> over;
    const Cancel task{}, stop = task.child();
};

struct Voice {
    // The window's thread knows who listens and speaks, and what is being fetched.
    std::shared_ptr<Ear> ear;
    std::shared_ptr<Mouth> mouth;
    float level = 0;
    VoiceSetup setup;

    // Any thread
    std::atomic<int> sounds = 0;          // that play, or will
    std::atomic<int64_t> last_sound = 0;  // when the last one ended
    std::atomic<unsigned> files = 0;
    ScriptWorker worker{{.carried = "scripts/voice_worker.py",
                         .python = {"voice-env/bin/python"},
                         .folder = "voice-env",
                         .name = "daemon.py",
                         .title = "voice daemon",
                         .silent = "it didn't answer in time",
                         .outlives_cancel = true}};
};

// Never destroyed: work may outlast the windows.
Voice& voice() {
    static Voice& voice = *new Voice;
    return voice;
}

Result<json::Document> ask_worker(std::string_view members, milliseconds time, const Cancel& cancel) {
    if (!voice_models_installed()) return fail("NotInstalled", "the models are not installed yet");
    json::Document reply = TRY(voice().worker.ask(members, time, cancel));
    if (reply["ok"].boolean() == true) return reply;
    const std::string_view why = reply["error"].text();
    return fail("VoiceFailed", std::string(why.empty() ? "the worker failed" : why));
}

// A private sound file, gone with this.
class SoundFile {
public:
    static Result<SoundFile> make(std::string_view kind, std::string_view bytes) {
        const StateFolder state = TRY(open_state_folder(StateUse::write));
        Folder cache = TRY(state.folder.folder("cache", Folder::Mode::any, true));
        std::string name = "glide-" + std::string(kind) + "-" + std::to_string(getpid()) + "-" +
                           std::to_string(++voice().files) + ".wav";
        SoundFile file(std::move(cache), std::move(name));  // removed also where only half of it was written
        TRY(replace_file(file.cache_, file.name_, bytes, {.sync = false}));
        file.path_ = TRY(file.cache_.path())
        +"/" + file.name_;
        return file;
    }
    SoundFile(SoundFile&&) = default;
    SoundFile& operator=(SoundFile&&) = delete;
    ~SoundFile() {
        if (cache_) (void)cache_.remove_file(name_);
    }
    const std::string& path() const { return path_; }

private:
    SoundFile(Folder cache, std::string name) : cache_(std::move(cache)), name_(std::move(name)) {}
    Folder cache_;
    std::string name_, path_;
};

// Those of a process that was killed while it listened or spoke.
void remove_old_sounds() {
    const auto state = open_state_folder(StateUse::read);
    const auto cache = state ? state->folder.folder("cache") : fail("NoFolder");
    const auto names = cache ? cache->names() : fail("NoFolder");
    if (!names) return;
    for (const std::string& name : *names) {
        if (!name.starts_with("glide-stt-") && !name.starts_with("glide-tts-")) continue;
        pid_t owner = 0;
        std::from_chars(name.data() + 10, name.data() + name.size(), owner);
        if (owner > 0 && kill(owner, 0) != 0 && errno == ESRCH) (void)cache->remove_file(name);
    }
}

// Understands one utterance after the other, while the microphone hears the next.
class Understanding {
public:
    explicit Understanding(std::shared_ptr<Ear> ear) : ear_(std::move(ear)) {
        if (auto thread = Thread::start("voice-ear", [this] { work(); })) thread_ = *std::move(thread);
    }
    void add(Samples said) {
        if (said.empty()) return;
        const std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(said));
        changed_.notify_one();
    }
    // When all is understood. Answers what went wrong, if anything.
    std::string_view finish() {
        {
            const std::lock_guard lock(mutex_);
            all_said_ = true;
            changed_.notify_one();
        }
        if (!thread_.running()) return kNotUnderstood;
        thread_.join();
        return failure_;
    }

private:
    void work() {
        remove_old_sounds();
        // The model loads while the first words are spoken.
        (void)ask_worker(R"("cmd":"warmup","only":"stt")", kLoadTime, ear_->stop);
        std::unique_lock lock(mutex_);
        while (wait_until(lock, changed_, {}, ear_->stop, [&] { return all_said_ || !waiting_.empty(); }) &&
               !waiting_.empty()) {
            const Samples said = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            auto words = understand(said);
            lock.lock();
            if (words) {
                if (!words->empty()) tell(*std::move(words));
                continue;
            }
            if (words.error() != "Cancelled") trace("voice", "not understood: {}", words.error().text);
            // As the package says it
            failure_ = words.error().text.contains("language code") ? kUnknownLanguage : kNotUnderstood;
            ear_->finish.request();
            return;
        }
    }
    Result<std::string> understand(const Samples& said) const {
        const SoundFile file = TRY(SoundFile::make("stt", wave_file(kHeardRate, said)));
        const std::string& language = ear_->to.language;
        const json::Document reply =
            TRY(ask_worker(R"("cmd":"stt","path":)" + json::quoted(file.path()) + R"(,"language":)" +
                               json::quoted(std::string_view(language).substr(0, language.find('-'))),
                           kAnswerTime, ear_->stop));
        return std::string(trim(reply["text"].text()));
    }
    void tell(std::string words) const {
        ui::post([ear = ear_, words = std::move(words)]() mutable {
            if (!ear->stop.requested() && ear->to.heard) ear->to.heard(std::move(words));
        });
    }

    static constexpr seconds kLoadTime{120}, kAnswerTime{30};
    const std::shared_ptr<Ear> ear_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Samples> waiting_;
    bool all_said_ = false;
    std::string_view failure_;
    Thread thread_;  // last: it uses all of the above
};

// What we say ourselves, and the echo of it that is still on its way.
bool hears_itself() {
    constexpr int64_t kEcho = 200;
    return voice().sounds > 0 || monotonic_ms() - voice().last_sound < kEcho;
}

void take_chunk(const std::shared_ptr<Ear>& ear, Utterances& utterances, std::span<const int16_t> chunk,
                Understanding& understanding) {
    Samples said = utterances.take(chunk);
    if (hears_itself())
        utterances.forget();
    else
        understanding.add(std::move(said));
    ui::post([ear, level = utterances.level()] {
        if (ear->stop.requested()) return;
        voice().level = level;
        if (ear->to.level) ear->to.level(level);
    });
}

// Until the microphone ends or nobody listens any more. False: it never gave a sound.
bool hear(Fd& sound, const std::shared_ptr<Ear>& ear, Understanding& understanding) {
    constexpr milliseconds kSilent{5000}, kOnItsWay{100};  // what was said when the end came
    Utterances utterances;
    std::array<int16_t, kHeardChunk> chunk{};
    const std::span<char> bytes(reinterpret_cast<char*>(chunk.data()), sizeof chunk);
    size_t filled = 0;
    bool heard = false;
    Deadline last;
    while (true) {
        const bool finishing = !last.never();
        const auto ready = wait_for_fd(sound.get(), POLLIN, finishing ? last : Deadline::in(kSilent),
                                       finishing ? ear->stop : ear->finish);
        if (!ready && !finishing && ready.error() == "Cancelled" && !ear->stop.requested()) {
            last = Deadline::in(kOnItsWay);
            continue;
        }
        const ssize_t got = ready ? read(sound.get(), bytes.data() + filled, bytes.size() - filled) : 0;
        if (got <= 0) break;
        heard = true;
        filled += static_cast<size_t>(got);
        if (filled < bytes.size()) continue;
        filled = 0;
        take_chunk(ear, utterances, chunk, understanding);
    }
    understanding.add(utterances.finish());
    return heard;
}

// Answers what went wrong, if anything.
std::string_view hear_and_understand(const std::shared_ptr<Ear>& ear) {
    static const Programs kRecorders{
        {"parecord", "--format=s16le", "--rate=16000", "--channels=1", "--raw", "--latency-msec=20"},
        {"pw-record", "--format=s16", "--rate=16000", "--channels=1", "--raw", "-"},
        {"arecord", "-q", "-f", "S16_LE", "-r", "16000", "-c", "1", "-t", "raw"}};
    Understanding understanding(ear);
    std::string_view why = kNoRecorder;
    for (const auto& program : kRecorders) {
        auto recorder = Child::start({.argv = program, .err = Command::Stream::null});
        if (!recorder) continue;
        why = kNoMicrophone;
        const bool heard = hear(recorder->out(), ear, understanding);
        recorder->stop({});
        if (heard || ear->finish.requested()) break;  // others may reach a microphone where this one doesn't
    }
    if (const std::string_view failure = understanding.finish(); !failure.empty()) return failure;
    return ear->finish.requested() ? std::string_view() : why;
}

// Whether one of them did it, or was told to stop. A sound server may hang.
bool run_one_of(const Programs& programs, milliseconds longest, const Cancel& cancel) {
    for (const auto& program : programs) {
        auto child =
            Child::start({.argv = program, .out = Command::Stream::null, .err = Command::Stream::null});
        if (!child) continue;
        const auto end = child->wait(Deadline::in(longest), cancel);
        if (end && end->ok()) return true;
        child->stop({});
        if (!cancel.requested()) continue;
        // Its words are spoken by a service that goes on without it.
        if (program[0] == "spd-say") (void)run({.argv = {"spd-say", "--cancel"}}, {});
        return true;
    }
    return false;
}

constexpr seconds kGrace{5};  // what a program may need beside the sound's own time

void say_by_desktop(const std::string& text, const Cancel& cancel) {
    run_one_of({{"espeak-ng", "--", text}, {"spd-say", "--wait", "--", text}},
               kGrace + milliseconds(200) * text.size(), cancel);
}

Result<SoundFile> make_speech(std::string_view text, const Cancel& cancel) {
    SoundFile file = TRY(SoundFile::make("tts", ""));
    const milliseconds longest = seconds(60) + milliseconds(100) * text.size();
    TRY(ask_worker(R"("cmd":"tts","text":)" + json::quoted(text) +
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

// The first sentence sounds while the next is being made.
void say(const Mouth& mouth) {
    std::string_view left = mouth.text;
    std::atomic<bool> plays = voice_models_installed();
    Thread player;
    while (plays && !left.empty()) {
        const std::string_view rest = left;
        auto speech = make_speech(take_sentence(left), mouth.stop);
        player.join();
        if (mouth.stop.requested()) return;
        if (!plays) break;
        if (!speech) {
            trace("voice", "not spoken: {} {}", speech.error().name, speech.error().text);
            left = rest;
            break;
        }
        auto started = Thread::start(
            "voice-mouth", [&plays, &mouth, file = std::make_shared<SoundFile>(*std::move(speech))] {
                plays = play(file->path(), mouth.stop);
            });
        if (started) player = *std::move(started);
    }
    player.join();
    if (!plays) left = mouth.text;
    if (!left.empty() && !mouth.stop.requested()) say_by_desktop(std::string(left), mouth.stop);
}

// `over` runs unless the task was dropped meanwhile.
template <typename Part>
void end_now(std::shared_ptr<Part>& part, void (*over)(const Part&)) {
    const std::shared_ptr<Part> was = std::exchange(part, nullptr);
    if (!was || was->stop.requested()) return;
    was->stop.request();
    ui::post([was, over] {
        if (!was->task.requested()) over(*was);
    });
    ui::redraw();
}

void end_listening() {
    end_now<Ear>(voice().ear, [](const Ear& ear) {
        if (ear.to.ended) ear.to.ended({});
    });
}
void end_speaking() {
    end_now<Mouth>(voice().mouth, [](const Mouth& mouth) {
        if (mouth.over) mouth.over();
    });
}

}  // namespace

bool voice_models_installed() {
    for (const char* file : {"bin/python", "kokoro-v1.0.onnx", "voices-v1.0.bin"}) {
        struct stat status{};
        if (stat(state_path(std::string("voice-env/") + file).c_str(), &status) != 0 ||
            !S_ISREG(status.st_mode))
            return false;
    }
    return true;
}

ui::Task listen(Listening listening) {
    auto ear = std::make_shared<Ear>(Ear{.to = std::move(listening)});
    end_listening();
    voice().ear = ear;
    voice().level = 0;
    ui::redraw();
    const auto finish = [ear](std::string_view why) {
        if (voice().ear == ear) voice().ear = nullptr;
        if (ear->stop.requested()) return;
        ui::redraw();
        if (ear->to.ended) ear->to.ended(std::string(why));
    };
    if (!voice_models_installed())
        ui::post([finish] { finish(kNotInstalled); });
    else
        ui::run_in_background([ear, finish](const Cancel& end) -> std::function<void()> {
            const Cancel::Callback at_end(end, [&] { ear->stop.request(); });
            const std::string_view why = hear_and_understand(ear);
            return [finish, why] { finish(why); };
        }).detach();
    return ui::Task(ear->task);
}

void finish_listening() {
    if (voice().ear) voice().ear->finish.request();
}

ui::Task speak(std::string text, std::function<void()> over) {
    auto mouth = std::make_shared<Mouth>(Mouth{.text = std::string(trim(text)), .over = std::move(over)});
    const auto finish = [mouth] {
        if (voice().mouth == mouth) voice().mouth = nullptr;
        if (mouth->stop.requested()) return;
        ui::redraw();
        if (mouth->over) mouth->over();
    };
    if (mouth->text.empty()) {
        ui::post(finish);
        return ui::Task(mouth->task);
    }
    end_speaking();
    voice().mouth = mouth;
    ui::redraw();
    std::shared_ptr<void> sound(nullptr, [](void*) {
        voice().last_sound = monotonic_ms();
        --voice().sounds;
    });
    ++voice().sounds;
    ui::run_in_background([mouth, finish, sound](const Cancel& end) mutable -> std::function<void()> {
        const Cancel::Callback at_end(end, [&] { mouth->stop.request(); });
        say(*mouth);
        sound.reset();
        return finish;
    }).detach();
    return ui::Task(mouth->task);
}

void silence() {
    end_speaking();
    end_listening();
}

VoiceState voice_state() {
    const Voice& now = voice();
    const bool listening = now.ear && !now.ear->stop.requested();
    return {.listening = listening,
            .speaking = now.mouth && !now.mouth->stop.requested(),
            .level = listening ? now.level : 0};
}

void install_voice_models() {
    if (std::exchange(voice().setup.running, true)) return;
    voice().setup = {.running = true, .status = "Creating voice environment..."};
    ui::redraw();
    ui::run_in_background([](const Cancel& stop) -> std::function<void()> {
        const auto show = [](std::string_view step, int percent) {
            ui::post([step, percent] {
                voice().setup.status = step;
                voice().setup.percent = percent;
                ui::redraw();
            });
        };
        auto done = fetch_voice_models(show, stop);
        if (done) {
            show("Warming up voice models...", -1);
            constexpr seconds kLoadTime{600};  // one of them comes over the network
            if (const auto warm = ask_worker(R"("cmd":"warmup")", kLoadTime, stop); !warm)
                trace("voice", "not warm: {}", warm.error().text);
        }
        return [done = std::move(done)] {
            voice().setup = {.status = done ? "Voice models ready" : "",
                             .error = done ? "" : done.error().text};
            ui::redraw();
        };
    }).detach();
}

VoiceSetup voice_setup() { return voice().setup; }

void stop_voice() {
    silence();
    voice().worker.stop();
}

}  // namespace zelk::app
