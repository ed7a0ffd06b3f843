/*
 * Keeps a command's output in two ways. Replay stores the bytes in frames that name their stream,
 * in memory at first and in a blob file once they outgrow it, until save() hands them to the
 * session. HeldOutput keeps only the start and the end, for a short text. Once a Replay has a
 * loss, add() ignores what follows, so the kept part has no hole after that point.
 */
#include "engine/tools/shell/held_output.h"

#include <fmt/format.h>
#include <sys/statvfs.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/home.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::tools::shell {
namespace {

constexpr std::string_view kMagic = "ZKRPLY01";
constexpr size_t kMaxInMemory = 256 << 10;
constexpr size_t kMaxFrame = 1 << 20;
constexpr uint64_t kMaxReplay = sessions::kMaxBlobBytes;  // the session must be able to read it
constexpr size_t kHead = 16 << 10, kTail = 16 << 10;
constexpr size_t kHeld = kHead + 4;  // with the rest of a character at the cut

constexpr uint64_t kSpare = 64 << 20, kLook = 16 << 20;  // free on the disk, and how often it is looked at
constexpr std::string_view kOnlyStart = "zelk kept only the first 512 MiB of the output.";
constexpr std::string_view kNearlyFull = "zelk kept only the start of the output: the disk is nearly full.";
constexpr std::string_view kNotAll = "zelk had no room for all of the output: a part of it is missing.";
constexpr std::string_view kNothing =
    "zelk could not keep the whole output: the disk is full or can't be written.";

// Counts the blocks that ordinary users may still fill. If the disk can't be asked, it doesn't
// count as full.
bool is_nearly_full() {
    struct statvfs disk{};
    return statvfs(state_folder().c_str(), &disk) == 0 && disk.f_bavail * uint64_t{disk.f_frsize} < kSpare;
}

// In UTF-8 the later bytes of a character have the form 10xxxxxx.
bool is_continuation(char c) { return (c & 0xc0) == 0x80; }

}  // namespace

// Without a session or a writer the Replay has no file: add() does nothing and save() says
// unavailable.
Replay Replay::in(sessions::OpenSession* session) {
    auto writer = session ? session->blob_writer() : fail("SessionUnsaved");
    return writer ? Replay(*std::move(writer)) : Replay();
}

// A frame is one byte for the stream, eight for the length with the lowest first, then the bytes.
// 300 bytes of standard error begin with 01 2c 01 and six zeros. 2.5 MiB in one call become three
// frames, of 1, 1 and 0.5 MiB.
void Replay::add(bool to_stderr, std::string_view bytes) {
    if (!file_ || !loss_.empty()) return;
    if (size_ == 0) append(kMagic);
    while (!bytes.empty() && loss_.empty()) {
        std::string_view frame = bytes.substr(0, kMaxFrame);
        bytes.remove_prefix(frame.size());
        std::string head(1, to_stderr ? '\1' : '\0');
        for (int i = 0; i < 8; ++i) head += static_cast<char>(uint64_t{frame.size()} >> (8 * i) & 0xff);
        const bool looks = size_ >= looked_at_ + kLook;
        // Looking at the disk for each frame would be costly, so the next look comes 16 MiB later.
        if (looks) looked_at_ = size_;
        // A frame that doesn't fit is left out whole, so the replay never ends inside one.
        if (size_ + head.size() + frame.size() > kMaxReplay)
            loss_ = kOnlyStart;
        else if (looks && is_nearly_full())
            loss_ = kNearlyFull;
        if (!loss_.empty()) {
            trace("shell", "the output is kept up to here: {} bytes", size_);
            return;
        }
        append(head);
        append(frame);
    }
}

// With nothing stored there is nothing worth saving. Otherwise the stored part stays and only the
// notice is set, unless an earlier one is there already.
void Replay::lose() {
    if (size_ == 0) file_.reset();
    if (loss_.empty()) loss_ = size_ == 0 ? kNothing : kNotAll;
}

void Replay::append(std::string_view bytes) {
    size_ += bytes.size();
    // An empty file means that all is still in memory. After the first write to the file, nothing
    // goes to memory again.
    if (file_->size() == 0 && memory_.size() + bytes.size() <= kMaxInMemory) {
        memory_ += bytes;
        return;
    }
    // What memory held goes first, to keep the order.
    auto written = file_->size() == 0 ? file_->add(memory_) : Result<void>();
    if (written) written = file_->add(bytes);
    memory_ = {};
    if (written) return;
    trace("shell", "the output isn't kept: {}", written.error().name);
    file_.reset();
    loss_ = kNothing;
}

conversation::ReplayFile Replay::save(sessions::OpenSession& session) {
    if (!file_) return {.unavailable = true};
    // A command that printed nothing still gets a valid replay, of the magic alone.
    auto digest = file_->size() == 0 ? session.put_blob(memory_.empty() ? kMagic : std::string_view(memory_))
                                     : session.put_blob(*std::move(file_));
    // The replay can be saved only once: a second call finds no file and says unavailable.
    file_.reset();
    if (!digest) {
        loss_ = kNothing;
        trace("shell", "the output isn't kept: {}", digest.error().name);
        return {.unavailable = true};
    }
    return {.handle = fmt::format("zelk-command-replay-{}-{}.bin", random_hex(6), *digest),
            .framed_bytes = std::max<uint64_t>(size_, kMagic.size())};
}

// Fills the head first, which then never changes; only what goes beyond it reaches the tail.
void HeldOutput::add(std::string_view bytes) {
    total_ += bytes.size();
    size_t first = std::min(bytes.size(), kHeld - head_.size());
    head_ += bytes.substr(0, first);
    bytes.remove_prefix(first);
    // This piece alone fills the tail, so what was there is out of date.
    if (bytes.size() >= kTail) {
        tail_ = bytes.substr(bytes.size() - kTail);
        return;
    }
    tail_ += bytes;
    // Cutting only at twice the size spares moving the tail for each small piece.
    if (tail_.size() >= 2 * kTail) tail_.erase(0, tail_.size() - kTail);
}

HeldOutput::Text HeldOutput::take() {
    if (tail_.size() > kTail) tail_.erase(0, tail_.size() - kTail);
    // Up to 32772 bytes, the head and the tail together are the whole output and are simply
    // joined. Of 100000 plain ASCII bytes, 16384 stay at each end and the note says that 67232 are
    // gone.
    Text taken{std::move(head_), total_ > kHeld + kTail};
    if (taken.truncated) {
        // Half a character at the cut would make the whole text binary.
        std::string_view start = utf8_prefix(taken.text, kHead);
        std::string_view end = tail_;
        // A character has at most three such bytes. The bound keeps binary data from being eaten
        // up.
        for (int i = 0; i < 3 && !end.empty() && is_continuation(end[0]); ++i) end.remove_prefix(1);
        taken.text.resize(start.size());
        // Counts the bytes of characters dropped at the cuts too.
        uint64_t gone = total_ - start.size() - end.size();
        if (!taken.text.ends_with('\n')) taken.text += '\n';
        taken.text += fmt::format("[... {} bytes truncated ...]\n", gone);
        taken.text += end;
    } else {
        taken.text += tail_;
    }
    *this = {};
    return taken;
}

}  // namespace zelk::tools::shell
