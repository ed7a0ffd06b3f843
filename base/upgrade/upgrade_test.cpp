/*
 * Tests installing, signatures, the refusal to go back and the look that processes share, with
 * small shell scripts as the programs. The fixture puts version 0.0.1 into a temporary folder; a
 * test publishes releases on the fixture's server, installs through install(), install_release or
 * keep_current, and mostly asks the program itself, by says(), which version lies there. The key
 * starts out empty, which is enough for this machine's own server, until one test sets it. The
 * Release tests at the end need neither server nor files.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/files/folder.h"
#include "base/net/http_server.h"
#include "base/process/child.h"
#include "base/text/base64.h"
#include "base/upgrade/keep_current.h"
#include "tests/release_server.h"
#include "tests/temp_folder.h"

namespace zelk::upgrade {
namespace {

// Whatever its arguments, it prints its version and exits with 0, which is enough to pass as a
// program that runs.
std::string script(const std::string& version) { return "#!/bin/sh\necho zelk " + version + "\n"; }

// Each test gets its own server and folders, so nothing recorded by one is seen by another.
class Upgrade : public testing::Test {
protected:
    // Runs once all members below exist. The script needs the right to execute, or says() couldn't
    // start it.
    Upgrade() {
        place_.write("zelk", script("0.0.1"));
        (void)run({.argv = {"chmod", "755", program_}}, {});
    }
    std::string says() { return run({.argv = {program_, "--version"}}, {})->out; }
    // Fetching and installing fail through the same Result, so that a test can compare just the
    // error's name.
    Result<void> install() {
        const auto newest = newest_release(source_, false, Cancel::never());
        if (!newest) return std::unexpected(newest.error());
        return install_release(source_, *newest, program_, {}, Cancel::never());
    }

    // The order matters: program_ is made from place_, and source_ from server_ and state_, so
    // these must be declared first.
    test::ReleaseServer server_;
    const test::TempFolder place_, state_;
    const std::string program_ = place_ / "zelk";
    Source source_{.address = server_.address(), .key = {}, .folder = state_ / "upgrades"};
};

TEST_F(Upgrade, ReplacesOnlyByWhatIsWholeAndRuns) {
    // Nothing is published yet, so the look itself fails.
    EXPECT_EQ(install().error(), "FetchFailed");
    server_.publish("0.0.2", script("0.0.2"));
    const std::string archive = "/v0.0.2/zelk-linux-x86_64.tar.gz";
    // The good archive and its sum are kept, to be paired with broken partners below.
    const std::string whole = server_.files[archive], sum = server_.files[archive + ".sha256"];
    struct Case {
        std::string archive, sum, error;
    };
    // An empty sum, an archive one byte longer than its sum covers, and an archive cut to 40 bytes
    // whose sum fits. The last gets past the checksum, so it shows that unpacking is checked on
    // its own.
    for (const Case& c : {Case{whole, "", "ChecksumMismatch"}, Case{whole + " ", sum, "ChecksumMismatch"},
                          Case{whole.substr(0, 40), sha256_hex(whole.substr(0, 40)), "ExtractionFailed"}}) {
        server_.files[archive] = c.archive;
        server_.files[archive + ".sha256"] = c.sum;
        EXPECT_EQ(install().error(), c.error);
    }
    // Archive and sum are fine here, but the program exits with 1, so only the trial run can
    // refuse it.
    server_.publish("0.0.3", "#!/bin/sh\nexit 1\n");
    EXPECT_EQ(install().error(), "DoesNotRun");
    // After all these failures the first program is still in its place.
    EXPECT_EQ(says(), "zelk 0.0.1\n");
    server_.publish("0.0.4", script("0.0.4"));
    // Looks like a leftover of an interrupted installation. It is dated two hours back, so that it
    // counts as abandoned and not as another process's work; the count of names below shows that
    // it was removed.
    place_.write("zelk.tmp.0123456789abcdef", "of one that was killed");
    std::filesystem::last_write_time(place_ / "zelk.tmp.0123456789abcdef",
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
    ASSERT_TRUE(install());
    EXPECT_EQ(says(), "zelk 0.0.4\n");
    EXPECT_EQ(place_.read("zelk-window.so"), "the window of 0.0.4");
    // The two are the program and the window's module.
    EXPECT_EQ(Folder::open(place_.path())->names()->size(), 2u) << "nothing else came along, or stayed";
    EXPECT_EQ(Folder::open(source_.folder)->names()->size(), 2u) << "a lock, and which one was the newest";
    // This file beside the program marks a build folder, where nothing may be replaced.
    place_.write("CMakeCache.txt", "");
    EXPECT_EQ(install().error(), "CantBeReplaced");
}

// Once a key is set, a release from this machine's own server needs a signature, too.
TEST_F(Upgrade, TakesOnlyWhatTheKeyVouchesFor) {
    server_.publish("0.0.2", script("0.0.2"));
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key(::EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"),
                                                             ::EVP_PKEY_free);
    // An Ed25519 public key has 32 bytes and a signature 64. OpenSSL writes into these strings, so
    // they must have their full size beforehand.
    std::string open_key(32, '\0'), signature(64, '\0');
    size_t size = open_key.size();
    auto raw = [](std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); };
    ASSERT_TRUE(::EVP_PKEY_get_raw_public_key(key.get(), raw(open_key), &size));
    source_.key = base64(open_key);
    EXPECT_EQ(install().error(), "SignatureInvalid");
    const std::string archive = "/v0.0.2/zelk-linux-x86_64.tar.gz";
    // Signs what signed_text makes of the version and the digest of the archive now on the server,
    // so it must be called after publish. The version is a parameter so that a wrong one can be
    // signed.
    auto sign = [&](const std::string& version) {
        std::string text = signed_text({.version = version}, sha256_hex(server_.files[archive]));
        const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(::EVP_MD_CTX_new(),
                                                                         ::EVP_MD_CTX_free);
        // Must hold the buffer's size on entry, and is overwritten with the signature's length. No
        // digest is named below, because Ed25519 hashes by itself and signs the text in one call.
        size_t length = signature.size();
        ::EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get());
        ::EVP_DigestSign(context.get(), raw(signature), &length, raw(text), text.size());
        server_.files[archive + ".sig"] = signature;
    };
    // Key and archive are the right ones, but the text says 0.0.1 while the server offers 0.0.2.
    sign("0.0.1");
    EXPECT_EQ(install().error(), "SignatureInvalid") << "an older release poses as a newer one";
    sign("0.0.2");
    EXPECT_TRUE(install());
}

// Covers three ways back: a lower dev number, an older release overtaken during its download, and
// a look by a session that is older than both.
TEST_F(Upgrade, NeverGoesBack) {
    // Calls install_release directly, without newest_release, so that the test picks the build
    // number. The path leads to the stable folder, whose archive serves for all of them.
    const auto install_dev = [&](uint32_t number) {
        server_.publish("0.0.2", script("0.0.2"));
        return install_release(
            source_,
            {.build = {.version = "0.0.2", .commit = "aaaaaaa", .number = number, .dev = true},
             .path = "v0.0.2"},
            program_, {}, Cancel::never());
    };
    EXPECT_TRUE(install_dev(7));
    EXPECT_EQ(install_dev(6).error(), "ReleaseTooOld");
    // is_newer would let an unknown number pass as newer; here it is refused once a numbered build
    // was installed.
    EXPECT_EQ(install_dev(0).error(), "ReleaseTooOld") << "one that keeps its number to itself";
    // The two refusals left no trace: 8 is above 7 and goes in.
    EXPECT_TRUE(install_dev(8));

    // The one published last is what the server names as newest, so the fetch below gives 5.0.0
    // although 9.0.9 is there.
    server_.publish("9.0.9", script("9.0.9"));
    server_.publish("5.0.0", script("5.0.0"));
    const auto old = newest_release(source_, false, Cancel::never());
    Result<void> newer = fail("NotYet");
    // Called as the download of 5.0.0 progresses, and installs 9.0.9 in the middle of it. After a
    // success it does nothing, and the inner call gets no progress function, so it can't call
    // itself.
    const auto meanwhile = [&](uint64_t, uint64_t) {
        if (newer) return;
        newer = install_release(source_, {.build = {.version = "9.0.9"}, .path = "v9.0.9"}, program_, {},
                                Cancel::never());
    };
    // 5.0.0 is refused although 9.0.9 came in only after its installation had begun, so a check at
    // the start alone wouldn't pass.
    EXPECT_EQ(install_release(source_, *old, program_, meanwhile, Cancel::never()).error(), "ReleaseTooOld");
    EXPECT_TRUE(newer);
    // The server still names 5.0.0, which is newer than 0.0.20 but older than the 9.0.9 already
    // installed.
    EXPECT_EQ(keep_current(source_, {.version = "0.0.20"}, false, program_, Cancel::never()).kind,
              Standing::Kind::current)
        << "for a session that is older still, there is nothing new";
    EXPECT_EQ(says(), "zelk 9.0.9\n");
}

// Repeated calls play the several processes, since they share nothing but the source's folder.
TEST_F(Upgrade, IsOneProcesssWork) {
    const Build running{.version = "0.0.1"};
    auto look = [&] { return keep_current(source_, running, false, program_, Cancel::never()); };
    server_.publish("0.0.2", "#!/bin/sh\nexit 1\n");
    EXPECT_EQ(look().kind, Standing::Kind::failed);
    // The second look must answer from the record, so the server's count of requests may not move.
    const int asked = server_.asked;
    EXPECT_EQ(look().kind, Standing::Kind::failed);
    EXPECT_EQ(server_.asked, asked) << "it isn't due yet";
    // Without its record a look is due at once, which spares the test the wait after the failure.
    std::filesystem::remove(state_ / "upgrades/standing.json");
    server_.publish("0.0.3", script("0.0.3"));
    const Standing standing = look();
    EXPECT_EQ(standing.kind, Standing::Kind::installed);
    EXPECT_EQ(standing.build.version, "0.0.3");
    // The record says 0.0.3 is installed, but for a session that runs 0.0.3 that is nothing new.
    EXPECT_EQ(keep_current(source_, {.version = "0.0.3"}, false, program_, Cancel::never()).kind,
              Standing::Kind::current);
}

// The second address begins like the first, but its host is example.com.
TEST(Release, OnlyThisMachineNeedsNoKey) {
    for (const auto& [address, own] : std::map<std::string, bool>{{"http://127.0.0.1:80", true},
                                                                  {"http://127.0.0.1:80@example.com", false},
                                                                  {"https://example.com", false}})
        EXPECT_EQ((Source{.address = address, .key = {}, .folder = {}}.is_own()), own) << address;
}

// Covers versions, commits and build numbers, and the step from one channel to the other both
// ways.
TEST(Release, IsNewerByItsChannelsMeasure) {
    const Build stable{.version = "0.0.20"},
        dev{.version = "0.0.20", .commit = "08b7dd1b", .number = 4, .dev = true};
    struct Case {
        Build build, than;
        bool newer{};
    };
    // "0.1" reads as 0.1.0 and beats 0.0.20, and 9 is below 20 as a number though not as text. The
    // dev build isn't newer than a stable one whose commit begins with the same 8 digits. Another
    // commit without a number is newer than number 4, while one with number 3 isn't.
    for (const Case& c :
         {Case{{.version = "0.1"}, stable, true}, Case{{.version = "v0.0.20"}, stable, false},
          Case{{.version = "0.0.9"}, stable, false}, Case{dev, stable, true}, Case{stable, dev, true},
          Case{dev, {.version = "0.0.20", .commit = "08b7dd1bff"}, false},
          Case{{.commit = "08b7dd1bff", .dev = true}, dev, false},
          Case{{.commit = "aaaaaaaa", .dev = true}, dev, true},
          Case{{.commit = "aaaaaaaa", .number = 3, .dev = true}, dev, false}})
        EXPECT_EQ(is_newer(c.build, c.than), c.newer) << c.build.version << c.build.commit;
    // ".." does split into three parts, but they are empty, so counting the parts isn't enough.
    for (const auto& [text, is] : std::map<std::string, bool>{
             {"0.0.21", true}, {"0.21", false}, {"0.0.21-a", false}, {"1.2.3.4", false}, {"..", false}})
        EXPECT_EQ(is_release_version(text), is) << text;
}

}  // namespace
}  // namespace zelk::upgrade
