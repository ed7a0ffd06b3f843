/*
 * Turns the microphone's sound into text on two threads. The caller's thread reads a recorder
 * program in chunks, cuts them into utterances and queues these; a second thread sends them one by
 * one to the voice worker and hands on the words. `finish` ends the recording but lets the queue
 * be worked off, while `stop` ends both. A failure to understand travels the other way: it
 * requests `finish`, so that the recording ends too, and is reported once the second thread is
 * joined.
 */
#include "app/voice/hearing.h"

#include <poll.h>
#include <unistd.h>

#include <array>
#include <deque>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "app/voice/saying.h"
#include "app/voice/utterances.h"
#include "app/voice/voice_worker.h"
#include "base/files/wave_file.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds, std::chrono::seconds;

constexpr Phrase kNoRecorder = "Could not open Linux microphone (parecord/pw-record/arecord missing)."_t,
                 kNoMicrophone = "Microphone disconnected or unavailable."_t,
                 kNotUnderstood = "Local speech recognition failed. Check the voice model installation."_t,
                 kUnknownLanguage = "On-device speech recognition unavailable for this language."_t;

// Understands one utterance after the other, while the microphone hears the next.
class Understanding {
public:
    explicit Understanding(const Hearing& hearing) : hearing_(hearing) {
        // If the thread can't start, `thread_` stays empty; finish() then reports a failure, and
        // what was queued is not understood.
        if (auto thread = Thread::start("voice-ear", [this] { work(); })) thread_ = *std::move(thread);
    }
    void add(Samples said) {
        if (said.empty()) return;
        const std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(said));
        changed_.notify_one();
    }
    // When all is understood. Answers what went wrong, if anything.
    Phrase finish() {
        {
            const std::lock_guard lock(mutex_);
            all_said_ = true;
            changed_.notify_one();
        }
        // After the join nobody else writes `failure_`, so it is read without the lock.
        if (!thread_.running()) return kNotUnderstood;
        thread_.join();
        return failure_;
    }

private:
    void work() {
        SoundFile::remove_lost();
        // The model loads while the first words are spoken.
        (void)ask_voice_worker(R"("cmd":"warmup","only":"stt")", kLoadTime, hearing_.stop);
        std::unique_lock lock(mutex_);
        // Goes on after `all_said_` until the queue is empty, so the last words aren't lost. A
        // stop ends it with utterances still waiting.
        while (
            wait_until(lock, changed_, {}, hearing_.stop, [&] { return all_said_ || !waiting_.empty(); }) &&
            !waiting_.empty()) {
            const Samples said = std::move(waiting_.front());
            waiting_.pop_front();
            // Understanding may take up to kAnswerTime. With the lock held, add() would block the
            // recording for that long.
            lock.unlock();
            auto words = understand(said);
            if (words && !words->empty()) {
                hearing_.heard(*std::move(words));
                // Done once, after the first words: the warmup at the start asked for "stt" only,
                // so that the first utterance needn't wait for the rest.
                if (std::exchange(warms_voice_, false))
                    (void)ask_voice_worker(R"("cmd":"warmup")", kLoadTime, hearing_.stop);
            }
            lock.lock();
            if (words) continue;
            if (words.error() != "Cancelled") trace("voice", "not understood: {}", words.error().text);
            // As the package says it
            failure_ = words.error().text.contains("language code") ? kUnknownLanguage : kNotUnderstood;
            // Wakes record(), which would otherwise go on listening for words that nobody
            // understands any more.
            hearing_.finish.request();
            return;
        }
    }
    Result<std::string> understand(const Samples& said) const {
        const SoundFile file = TRY(SoundFile::make("stt", wave_file(kHeardRate, said)));
        const std::string& language = hearing_.language;
        // Only the part before the hyphen is sent: "en-US" becomes "en". Without a hyphen find()
        // gives npos, and the whole string is kept.
        const json::Document reply =
            TRY(ask_voice_worker(R"("cmd":"stt","path":)" + json::quoted(file.path()) + R"(,"language":)" +
                                     json::quoted(std::string_view(language).substr(0, language.find('-'))),
                                 kAnswerTime, hearing_.stop));
        return std::string(trim(reply["text"].text()));
    }

    static constexpr seconds kLoadTime{120}, kAnswerTime{30};
    // Only a reference, used by the thread as well: the Hearing has to outlive this object.
    const Hearing& hearing_;
    bool warms_voice_ = hearing_.answers;  // while the answer is thought of
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Samples> waiting_;
    bool all_said_ = false;
    Phrase failure_;
    Thread thread_;  // last: it uses all of the above
};

void take_chunk(const Hearing& hearing, Utterances& utterances, std::span<const int16_t> chunk,
                int64_t heard_at, Understanding& understanding) {
    // Taken in even while our own voice sounds, since this also computes the level shown below.
    // Only the samples are thrown away then.
    Samples said = utterances.take(chunk);
    if (speech_is_about(heard_at))
        utterances.forget();  // it is our own
    else
        understanding.add(std::move(said));
    hearing.level(utterances.level());
}

// Until the microphone ends or nobody listens any more. False: it never gave a sound.
bool record(Fd& sound, const Hearing& hearing, Understanding& understanding) {
    constexpr milliseconds kSilent{5000}, kLate{2000};
    constexpr int64_t kOnItsWay = 100;  // what was said when the end came
    Utterances utterances;
    SoundClock clock;
    std::array<int16_t, kHeardChunk> chunk{};
    // The chunk seen as 1280 bytes, 640 samples of two bytes. A read may bring fewer, so `filled`
    // counts up until the chunk is whole.
    const std::span<char> bytes(reinterpret_cast<char*>(chunk.data()), sizeof chunk);
    size_t filled = 0;
    bool heard = false;
    int64_t end = 0;
    Deadline last;
    // Once an end is set, the sound's own time decides and not the present: with an end at 10100,
    // a chunk that reaches 10080 is followed by another, one that reaches 10120 is the last.
    while (end == 0 || clock.until() < end) {
        const bool finishing = end != 0;
        // While finishing it waits on `stop`, because `finish` is already requested and would end
        // each wait at once.
        const auto ready = wait_for_fd(sound.get(), POLLIN, finishing ? last : Deadline::in(kSilent),
                                       finishing ? hearing.stop : hearing.finish);
        if (!ready && !finishing && ready.error() == "Cancelled" && !hearing.stop.requested()) {
            end = monotonic_ms() + kOnItsWay;
            // One deadline for all that is still to come, so a recorder that falls silent can't
            // hold up the end for longer than this.
            last = Deadline::in(kLate);
            continue;
        }
        const ssize_t got = ready ? read(sound.get(), bytes.data() + filled, bytes.size() - filled) : 0;
        // Reached on a timeout, on `stop`, and when the recorder closes its output or the read
        // fails.
        if (got <= 0) break;
        heard = true;
        filled += static_cast<size_t>(got);
        if (filled < bytes.size()) continue;
        filled = 0;
        take_chunk(hearing, utterances, chunk, clock.take_chunk(monotonic_ms()), understanding);
    }
    // The end may come in the middle of a sentence, before any pause has closed the utterance.
    understanding.add(utterances.finish());
    return heard;
}

}  // namespace

Phrase hear(const Hearing& hearing) {
    // All give the same raw sound, 16-bit samples at 16000 a second on one channel, which must
    // agree with kHeardRate.
    static const std::vector<std::vector<std::string>> kRecorders{
        {"parecord", "--format=s16le", "--rate=16000", "--channels=1", "--raw", "--latency-msec=20"},
        {"pw-record", "--format=s16", "--rate=16000", "--channels=1", "--raw", "-"},
        {"arecord", "-q", "-f", "S16_LE", "-r", "16000", "-c", "1", "-t", "raw"}};
    Understanding understanding(hearing);
    Phrase why = kNoRecorder;
    for (const auto& program : kRecorders) {
        auto recorder = Child::start({.argv = program, .err = Command::Stream::null});
        if (!recorder) continue;
        why = kNoMicrophone;
        const bool heard = record(recorder->out(), hearing, understanding);
        recorder->stop({});
        if (heard || hearing.finish.requested())
            break;  // others may reach a microphone where this one doesn't
    }
    if (const Phrase failure = understanding.finish(); !failure.empty()) return failure;
    // An end that was asked for is no error. Otherwise the recording broke off by itself, or no
    // recorder could be started.
    return hearing.finish.requested() ? Phrase() : why;
}

}  // namespace zelk::app
