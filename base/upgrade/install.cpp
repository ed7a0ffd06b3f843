/*
 * Replaces the installed program with a release from the server. install_release downloads the
 * archive into a folder of its own and hashes it on the way, prove compares checksum and
 * signature, unpack takes out the wanted files, and replace puts them in place under a lock. The
 * order matters: nothing is unpacked before it is proved, and nothing is renamed before the new
 * program has run here. The source's folder also holds the lock and a note of the newest build
 * installed, against which goes_back compares.
 */
#include "base/upgrade/install.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <memory>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/tar.h"
#include "base/process/child.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "base/upgrade/fetch.h"

namespace zelk::upgrade {
namespace {

using std::string, std::string_view;

constexpr string_view kProgram = "zelk", kModule = "zelk-window.so";
// Bounds the download, the sum of the sizes in the archive, and what copy_beside reads into
// memory.
constexpr uint64_t kMostUnpacked = uint64_t{512} << 20;
constexpr int64_t kLeftoverS = 3600;

struct Unpacked {
    bool program{}, module{};
};

// Of an archive only the program's own two files are taken out, whatever else it holds.
class Unpacker {
public:
    // The functions given to archive_ hold `this`, so an Unpacker must stay where it was made, and
    // the folder must outlive it.
    explicit Unpacker(const Folder& to)
        : to_(to),
          archive_({.begin = [this](const TarEntry& entry) { return begin_file(entry); },
                    .data = [this](string_view piece) -> Result<void> {
                        // For an entry that isn't wanted no file is open, and its bytes are
                        // dropped.
                        return out_ ? write_all(out_.get(), piece) : Result<void>();
                    },
                    .end = [this] { return finish_file(); }}) {}

    Result<void> take(string_view bytes) { return archive_.add(bytes); }
    Unpacked found() const { return found_; }
    bool ended() const { return archive_.ended(); }
    // Tells an archive that stops in the middle of an entry from one that is whole.
    bool broken_off() const { return archive_.amid_entry(); }

private:
    Result<void> begin_file(const TarEntry& entry) {
        string_view name = entry.path;
        // Archives may name the program "zelk" or "./zelk".
        if (name.starts_with("./")) name.remove_prefix(2);
        // Entries that are skipped count too. The minimum keeps the sum from wrapping round: an
        // entry that claims nearly 2^64 bytes adds 512 MiB and one byte, which is already too
        // much.
        total_ += std::min(entry.size, kMostUnpacked + 1);
        if (total_ > kMostUnpacked) return fail("ExtractionFailed");
        // The whole name has to match, so "bin/zelk" is passed over, and so are links and folders
        // with the right name.
        if (entry.kind != TarEntry::Kind::file || (name != kProgram && name != kModule)) return {};
        // O_EXCL makes a second entry of the same name fail instead of writing over the first.
        out_ = TRY(to_.file(name, O_WRONLY | O_CREAT | O_EXCL, 0755));
        (name == kProgram ? found_.program : found_.module) = true;
        return {};
    }

    Result<void> finish_file() {
        // Also runs after skipped entries, where out_ is empty. Closing the file here keeps the
        // next entry's bytes out of it.
        if (out_ && ::fsync(out_.get()) != 0) return fail_errno(errno);
        out_.reset();
        return {};
    }

    const Folder& to_;
    uint64_t total_{};
    Fd out_;
    Unpacked found_;
    TarReader archive_;
};

Result<Unpacked> unpack(const Folder& folder, string_view archive) {
    const string path = join_path(TRY(folder.path()), archive);
    const std::unique_ptr<gzFile_s, int (*)(gzFile)> file(::gzopen(path.c_str(), "rb"), ::gzclose);
    if (!file) return fail("ExtractionFailed");
    Unpacker unpacker(folder);
    std::array<char, 65536> buffer;
    // Ends at the archive's own end mark or, without one, when the data runs out.
    while (!unpacker.ended()) {  // whatever an archive holds behind its end
        const int size = ::gzread(file.get(), buffer.data(), buffer.size());
        if (size < 0) return fail("ExtractionFailed");
        if (size == 0) break;
        if (auto taken = unpacker.take({buffer.data(), static_cast<size_t>(size)}); !taken) {
            trace("upgrade", "not unpacked: {}", taken.error().name);
            // A full disk is named to the user, who can do something about it; other reasons go to
            // the trace alone.
            return fail("ExtractionFailed", taken.error() == "NoSpaceLeft" ? "NoSpaceLeft" : "");
        }
    }
    // The module may be missing from a release, the program may not.
    if (!unpacker.found().program || unpacker.broken_off()) return fail("ExtractionFailed");
    return unpacker.found();
}

// Checks an Ed25519 signature of 64 raw bytes with a base64 key of 32 bytes. A key or signature of
// another form counts as not signed.
bool is_signed(string_view key, string_view text, string_view signature) {
    const auto bytes = from_base64(key);
    if (!bytes || bytes->size() != 32 || signature.size() != 64) return false;
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> loaded(
        ::EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr,
                                      reinterpret_cast<const unsigned char*>(bytes->data()), bytes->size()),
        ::EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(::EVP_MD_CTX_new(), ::EVP_MD_CTX_free);
    auto raw = [](string_view part) { return reinterpret_cast<const unsigned char*>(part.data()); };
    // Ed25519 hashes by itself, so no digest is named. OpenSSL returns 1 for success and 0 or less
    // otherwise, hence the comparison with 1.
    return loaded && context &&
           ::EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, loaded.get()) == 1 &&
           ::EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(text), text.size()) == 1;
}

Result<void> prove(const Source& source, const Release& release, const string& archive, const string& digest,
                   const Cancel& cancel) {
    // The checksum and the signature lie beside the archive, under its address with another
    // ending.
    const auto published = fetch_small(archive + ".sha256", 4096, cancel);
    if (!published) return fail(published.error() == "Cancelled" ? "Cancelled" : "ChecksumFetchFailed");
    const string_view text = trim(*published);
    const size_t end = text.find(' ');
    // The digest may be followed by a blank and a file name, as sha256sum writes it. Without a
    // blank, as many characters are compared as `digest` has.
    if (text.substr(0, end == text.npos ? digest.size() : end) != digest) return fail("ChecksumMismatch");
    if (source.key.empty()) return source.is_own() ? Result<void>() : fail("SignatureInvalid");
    const auto signature = fetch_small(archive + ".sig", 4096, cancel);
    if (!signature && signature.error() == "Cancelled") return fail("Cancelled");
    // The signed text is made from the build as well as the digest, so both have to agree with
    // what was signed.
    if (!signature || !is_signed(source.key, signed_text(release.build, digest), *signature))
        return fail("SignatureInvalid");
    return {};
}

// Copies into the program's own folder under a temporary name, because a rename can't cross file
// systems.
Result<void> copy_beside(const Folder& from, string_view name, const Folder& to, const string& fresh) {
    const Fd in = TRY(from.file(name, O_RDONLY));
    const Fd out = TRY(to.file(fresh, O_WRONLY | O_CREAT | O_EXCL, 0755));
    // The umask may have taken bits from the mode that the file was created with.
    if (::fchmod(out.get(), 0755) != 0) return fail_errno(errno);
    for (ssize_t count = 1; count > 0;) {
        // With null offsets the files' own positions move on, so the next round continues there; 0
        // means the end.
        count = ::copy_file_range(in.get(), nullptr, out.get(), nullptr, 1 << 30, 0);
        if (count < 0 && errno != EXDEV && errno != EINVAL && errno != EOPNOTSUPP) return fail_errno(errno);
        if (count < 0) {  // between file systems that can't
            const string whole = TRY(read_all(in.get(), kMostUnpacked));
            TRY(write_all(out.get(), whole));
            break;
        }
    }
    // The data has to be on the disk before a rename gives it the final name, or a power cut could
    // leave an empty program.
    if (::fsync(out.get()) != 0) return fail_errno(errno);
    return {};
}

// It has to start here, and be what it says that it is.
Result<void> try_out(const string& program, const Build& build, const Cancel& cancel) {
    // Finds out before the old program is touched whether the new one starts on this system. It
    // has ten seconds, and a clean exit isn't enough: its output must contain the version.
    const auto done = run({.argv = {program, "--version"}}, {.deadline = Deadline::in_ms(10'000)}, cancel);
    // Told apart first, or a stop by the user would be reported as a program that doesn't run.
    if (done && done->stop == RunResult::Stop::cancelled) return fail("Cancelled");
    const bool runs = done && done->end.ok() && done->out.contains(build.version);
    return runs ? Result<void>() : fail("DoesNotRun");
}

// What a killed process left behind.
void sweep(const Folder& folder, string_view prefix) {
    const auto names = folder.names();
    if (!names) return;
    for (const string& name : *names) {
        // A name without the prefix gets an error in place of its status, so the next line passes
        // over it.
        const auto status = name.starts_with(prefix) ? folder.status(name) : std::unexpected(Error{});
        // Younger ones may belong to another upgrade that is still at work. What can't be removed
        // is left for the next time.
        if (status && status->st_mtim.tv_sec < wall_ms() / 1000 - kLeftoverS) (void)folder.remove_tree(name);
    }
}

Result<void> replace(const Folder& fresh, const Unpacked& parts, const string& program, const Build& build,
                     const Cancel& cancel) {
    const auto place = Folder::open(string(parent_path(program)));
    if (!place) return fail("ReplaceFailed");
    // Both temporary files share one random ending, which keeps them apart from those of another
    // process.
    const string name(file_name(program)), number = ".tmp." + random_hex(8);
    for (string_view one : {string_view(name), kModule}) sweep(*place, string(one) + ".tmp.");
    auto clean = [&] {
        // Tries both names, whether or not the files were made, so it fits after each step.
        for (string_view one : {string_view(name), kModule}) (void)place->remove_file(string(one) + number);
    };
    // Gets the result of a step that has already run. On failure it clears the temporary files and
    // returns ReplaceFailed, with the step's own error name as the text.
    auto step = [&](Result<void> done) -> Result<void> {
        if (done) return {};
        trace("upgrade", "not replaced: {}", done.error().name);
        clean();
        return fail("ReplaceFailed", string(done.error().name));
    };
    TRY(step(copy_beside(fresh, kProgram, *place, name + number)));
    if (parts.module) TRY(step(copy_beside(fresh, kModule, *place, string(kModule) + number)));
    // Runs the copy under its temporary name, in the very folder where it is going to stay. Its
    // errors, Cancelled and DoesNotRun, go on unchanged.
    if (auto runs = try_out(program + number, build, cancel); !runs) {
        clean();
        return runs;
    }
    // The program comes last: as long as the old one lies there, the next look finishes what a kill cut off.
    if (parts.module) TRY(step(place->rename(string(kModule) + number, kModule)));
    // A rename swaps the name in one go: whoever starts the program gets the old file or the new
    // one, not half of one.
    TRY(step(place->rename(name + number, name)));
    // Both files are in place by now, so a failure here is traced and doesn't undo the upgrade.
    if (auto safe = place->sync(); !safe) trace("upgrade", "the folder isn't synced: {}", safe.error().name);
    return {};
}

// The newest of each channel that was installed: whoever holds the server can't go back behind it.
string_view newest_file(const Build& build) { return build.dev ? "newest-dev" : "newest-stable"; }

// For dev builds numbers decide: with 120 noted, build 118 goes back, while 120 itself may be
// installed again. Without a readable note the number is 0, and nothing goes back.
bool goes_back(const Folder& folder, const Build& build) {
    const auto text = read_file(folder, newest_file(build), 64);
    const string_view newest = text ? trim(*text) : string_view();
    return build.dev ? read_number<uint32_t>(newest).value_or(0) > build.number
                     : is_newer({.version = string(newest)}, build);
}

void note_newest(const Folder& folder, const Build& build) {
    // Without a number there is nothing to compare with later, and a 0 would wipe out the note.
    if (build.dev && !build.number) return;
    const string newest = build.dev ? std::to_string(build.number) : build.version;
    if (auto written = replace_file(folder, newest_file(build), newest + "\n"); !written)
        trace("upgrade", "that it was the newest isn't kept: {}", written.error().name);
}

}  // namespace

bool can_be_replaced(const string& program) {
    const string folder(parent_path(program));
    struct stat status;
    // A CMakeCache.txt beside the program marks a build folder.
    if (::access(join_path(folder, "CMakeCache.txt").c_str(), F_OK) == 0)
        return false;  // somebody works on it
    // The rename needs write permission for the folder, not for the file. The file's mode is
    // tested all the same, so a program that was made read-only stays as it is.
    return ::stat(program.c_str(), &status) == 0 && (status.st_mode & 0222) != 0 &&
           ::access(folder.c_str(), W_OK | X_OK) == 0;
}

bool goes_back(const Source& source, const Build& build) {
    const auto folder = Folder::open(source.folder);
    // If the folder can't be opened, there is no note to compare with, and the answer is no.
    return folder && goes_back(*folder, build);
}

Result<void> install_release(const Source& source, const Release& release, const string& program,
                             const Progress& progress, const Cancel& cancel) {
    // Asked before the download, which would otherwise be for nothing.
    if (!can_be_replaced(program)) return fail("CantBeReplaced");
    const auto folder = Folder::open(source.folder, Folder::Mode::repair_private, true);
    if (!folder) return fail("DownloadFailed", string(folder.error().name));
    // Spares the download of a release that is too old; the test under the lock below is the one
    // that decides.
    if (goes_back(*folder, release.build)) return fail("ReleaseTooOld");
    sweep(*folder, "release-");
    // The random part lets several upgrades download side by side. The prefix is the one that
    // sweep looks for.
    const string own = "release-" + random_hex(8);
    // Removes the download folder on each way out, after success too. It holds references, so
    // `folder` and `own` have to be declared before it.
    struct Cleared {
        const Folder& folder;
        const string& name;
        ~Cleared() { (void)folder.remove_tree(name); }
    } const cleared{*folder, own};
    const auto fresh = folder->folder(own, Folder::Mode::repair_private, true);
    if (!fresh) return fail("DownloadFailed", string(fresh.error().name));

    const string archive = source.address + "/" + release.path + "/zelk-" + string(kPlatform) + ".tar.gz";
    constexpr string_view kArchive = "zelk.tar.gz";
    // Hashes the pieces as they are written, so the archive needn't be read a second time.
    Sha256 sum;
    uint64_t done = 0;
    {
        // The block around this file closes it before unpack opens the archive by its path.
        const auto file = fresh->file(kArchive, O_WRONLY | O_CREAT | O_EXCL);
        if (!file) return fail("DownloadFailed", string(file.error().name));
        TRY(fetch_large(
            archive,
            [&](string_view piece, uint64_t size) -> Result<void> {
                // Counts for itself, because the server's size may be 0 and serves the progress
                // display alone.
                done += piece.size();
                if (done > kMostUnpacked) return fail("DownloadFailed", "FileTooBig");
                if (auto written = write_all(file->get(), piece); !written)
                    return fail("DownloadFailed", string(written.error().name));
                sum.add(piece);
                if (progress) progress(done, size);
                return {};
            },
            cancel));
    }
    // Has to come before unpack: until then the archive is just bytes that somebody sent.
    TRY(prove(source, release, archive, hex(sum.finish()), cancel));
    const Unpacked parts = TRY(unpack(*fresh, kArchive));
    // Two that install different releases would leave the program of one with the window of the other.
    const auto turn = TRY(FileLock::take(*folder, "replace.lock", Deadline::in_ms(60'000), cancel));
    if (goes_back(*folder, release.build)) return fail("ReleaseTooOld");  // another one came in between
    TRY(replace(*fresh, parts, program, release.build, cancel));
    // Noted only after the replacement worked, or a failed upgrade would bar the releases before
    // it. The lock is still held, so no other upgrade writes in between.
    note_newest(*folder, release.build);
    return {};
}

// Turns an error's name into a sentence for the user and adds the error's own text if it has one.
// Names that aren't listed become "upgrade failed".
string upgrade_error_text(const Error& error) {
    static constexpr std::pair<string_view, string_view> kTexts[] = {
        {"UpgradeUnavailable", "this build has no release server"},
        {"FetchFailed", "failed to fetch latest version from CDN"},
        {"DownloadFailed", "failed to download release archive"},
        {"ChecksumFetchFailed", "failed to fetch checksum from CDN"},
        {"ChecksumMismatch", "downloaded archive failed integrity check"},
        {"SignatureInvalid", "downloaded archive is not signed by zelk's release key"},
        {"ReleaseTooOld", "the server offers an older version than one that was installed here"},
        {"ExtractionFailed", "failed to extract release archive"},
        {"DoesNotRun", "the new version does not run on this machine"},
        {"CantBeReplaced",
         "this copy of zelk can't be replaced: no permission, or it is a build in its source folder"},
        {"SelfExeNotFound", "could not determine path of running binary"},
        {"ReplaceFailed", "failed to replace binary (permission denied?)"},
        {"LockBusy", "another zelk is upgrading; try again in a moment"},
        {"OutOfMemory", "out of memory"},
        {"Cancelled", "upgrade cancelled"}};
    const auto* found =
        std::ranges::find(kTexts, string_view(error.name), &std::pair<string_view, string_view>::first);
    string text(found == std::end(kTexts) ? "upgrade failed" : found->second);
    if (error.text.empty()) return text;
    // Cuts "failed to replace binary (permission denied?)" down to "failed to replace binary".
    // Without a bracket find returns npos, and the minimum leaves the text whole.
    text.resize(std::min(text.find(" ("), text.size()));  // no guess where the reason is known
    return text + ": " + error_notice(error.text);
}

}  // namespace zelk::upgrade
