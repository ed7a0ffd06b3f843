/*
 * Packs entries in memory and has the system's tar unpack them, then has tar pack the unpacked
 * files in three formats and reads those archives back through a listing. The second test feeds
 * the reader damaged, cut and oversized input and compares the error name at the end of the
 * listing. The first test runs in one temporary folder, and its second half needs the files that
 * its first half unpacked there.
 */
#include "base/files/tar.h"

#include <gtest/gtest.h>

#include "base/files/gzip.h"
#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

// Packed, the tar's bytes pass through gzip on their way to the same string; otherwise they go
// there directly.
std::string archive_of(const std::vector<std::pair<TarEntry, std::string>>& entries, bool packed) {
    std::string bytes;
    const BytesSink sink = [&](std::string_view more) -> Result<void> {
        bytes += more;
        return {};
    };
    GzipWriter gzip(sink);
    TarWriter tar(packed ? BytesSink([&](std::string_view more) { return gzip.add(more); }) : sink);
    for (const auto& [entry, content] : entries) EXPECT_TRUE(tar.add(entry, content));
    EXPECT_TRUE(tar.finish());
    // Finishing the tar may still send bytes through gzip, so gzip comes last.
    if (packed) {
        EXPECT_TRUE(gzip.finish());
    }
    return bytes;
}

// In pieces of that size: path, kind, target and content of each.
std::string listing(std::string_view archive, size_t piece) {
    std::string text;
    TarReader reader({.begin = [&](const TarEntry& entry) -> Result<void> {
                          text += entry.path + "|" + std::to_string(static_cast<int>(entry.kind)) + "|" +
                                  entry.target + "|";
                          return {};
                      },
                      .data = [&](std::string_view bytes) -> Result<void> {
                          text += bytes;
                          return {};
                      },
                      .end = [&]() -> Result<void> {
                          text += '\n';
                          return {};
                      }});
    // The last piece may be shorter: substr() cuts itself to what is left, but remove_prefix()
    // must not be given more than that.
    for (; !archive.empty(); archive.remove_prefix(std::min(piece, archive.size())))
        if (auto read = reader.add(archive.substr(0, piece)); !read)
            return text + std::string(read.error().name);
    return text + (reader.ended() ? "ended" : "cut off");
}

// A ustar header has 100 bytes for the name and 155 for a prefix. The 120 bytes of kLong fit no
// name field, while kDeep's 151 can be split at the slash into 90 and 60.
const std::string kLong(120, 'n'), kDeep = std::string(90, 'a') + "/" + std::string(60, 'b');

TEST(Tar, IsWhatTarsReadAndWrite) {
    const test::TempFolder folder;
    std::string large(3 << 20, 'x');
    // Every seventh byte depends on its place, 27 at index 7 for example, so blocks that are lost
    // or swapped show in the comparison.
    for (size_t i = 0; i < large.size(); i += 7) large[i] = static_cast<char>(i * 31 >> 3);
    using Kind = TarEntry::Kind;
    folder.write("a.tar.gz", archive_of({{{.path = "run", .mode = 0755}, "#!"},
                                         {{.path = "some/" + kLong}, "long"},
                                         {{.path = kDeep}, "deep"},
                                         {{.path = "large"}, large},
                                         {{.kind = Kind::link, .path = "to", .target = kLong}, ""}},
                                        true));
    auto unpacked = run({.argv = {"tar", "-xzf", "a.tar.gz"}, .cwd = folder.path()}, {});
    ASSERT_TRUE(unpacked && unpacked->end.ok()) << unpacked->err;
    EXPECT_EQ(folder.read("some/" + kLong), "long");
    EXPECT_EQ(folder.read(kDeep), "deep");
    EXPECT_EQ(folder.read("large"), large);

    for (const char* format : {"gnu", "pax", "ustar"}) {
        const std::string option = std::string("--format=") + format;
        std::vector<std::string> words{"tar", option, "-cf", "b.tar", "run", kDeep};
        // The link's target has 120 bytes and ustar's field for it only 100, so that format goes
        // without the link.
        if (format != std::string_view("ustar")) words.emplace_back("to");
        auto packed = run({.argv = words, .cwd = folder.path()}, {});
        ASSERT_TRUE(packed && packed->end.ok()) << packed->err;
        // Single bytes split every field, 700 lets headers straddle two pieces, and a mebibyte
        // takes the whole archive at once.
        for (const size_t piece : {size_t{1}, size_t{700}, size_t{1} << 20}) {
            const std::string text = listing(folder.read("b.tar"), piece);
            EXPECT_TRUE(text.starts_with("run|0||#!\n" + kDeep + "|0||deep\n")) << format << " " << text;
            EXPECT_TRUE(text.ends_with("ended"));
            if (words.back() == "to") {
                EXPECT_TRUE(text.contains("to|1|" + kLong + "|\n")) << text;
            }
        }
    }
}

TEST(Tar, RefusesWhatIsNone) {
    const std::string good = archive_of({{{.path = "a"}, "text"}}, false);
    std::string changed = good, huge = good;
    // Byte 3 belongs to the name field, which the header's checksum covers.
    changed[3] = 'x';
    EXPECT_EQ(listing(changed, 512), "TarHeaderInvalid");
    // The header takes 512 bytes, so 515 leave three of the content's four. The entry doesn't end,
    // hence no line break after "tex".
    EXPECT_EQ(listing(good.substr(0, 515), 512),
              "a|0||tex"
              "cut off");
    EXPECT_EQ(listing(std::string(512, 'z'), 512), "TarHeaderInvalid");
    // The writer accepts a path of 5000 bytes; it is the reader that has to refuse it.
    const std::string endless = archive_of({{{.path = std::string(5000, 'p')}, ""}}, false);
    EXPECT_EQ(listing(endless, 512), "TarHeaderTooLong");
}

}  // namespace
}  // namespace zelk
