/*
 * Feeds arbitrary bytes to the readers of sandbox output, of kept state, of runner words and of
 * the config. The first byte picks the target and the rest is its input. Beyond not crashing, most
 * targets must keep a property: the same news for different cuts, no path that leaves the
 * repository, or a second reading that agrees with the first.
 */
#include <fcntl.h>

#include <cstdlib>
#include <filesystem>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/tools/remote/back/bring_back.h"
#include "engine/tools/remote/back/journal.h"
#include "engine/tools/remote/back/pending.h"
#include "engine/tools/remote/platform/command_stream.h"
#include "engine/tools/remote/runner_words.h"
#include "engine/tools/remote/setup/config.h"
#include "engine/tools/remote/there/manifest.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tools::remote;

// What a command there prints is the same in whatever pieces it comes.
static std::string news_of(std::string_view bytes, size_t piece) {
    // Collects the news as text, one line for each, so that two runs can be compared as strings.
    std::string all;
    CommandStream stream([&](const CommandNews& news) {
        all.append(news.data).append("|").append(news.id).append(std::to_string(news.exit_code)).append("\n");
    });
    // `piece` must be at least 1, or the loop wouldn't move on. When the stream refuses more, the
    // news so far is the result and finish() is left out.
    for (size_t at = 0; at < bytes.size(); at += piece)
        if (!stream.add(bytes.substr(at, piece))) return all;
    (void)stream.finish();
    return all;
}

// What it says of files names none outside of the repository.
static void read_verdicts(std::string_view text) {
    Verdicts verdicts;
    for (const std::string_view line : split(text, '\n')) verdicts.read(line);
    for (const std::string& escaped : verdicts.deferred) {
        const auto path = unescape_path(escaped);
        // A path that can't be unescaped is checked as an empty one. The view points into `path`,
        // which lives until the end of this round.
        std::string_view place = path ? std::string_view(*path) : std::string_view();
        if (check_repository_path(place) != PathFault::none) continue;
        for (const std::string_view part : split(place, '/'))
            require(!part.empty() && part != "." && part != ".." && part != ".git");
    }
}

// A folder tree under /dev/shm, which is held in memory on Linux, so that many inputs don't wear
// on a disk. The destructor removes it with all that was written.
struct Places {
    Places() {
        char name[] = "/dev/shm/sandbox_XXXXXX";
        path = ::mkdtemp(name);
        state = *Folder::open(path + "/state", Folder::Mode::any, true);
        pending = *state.folder("pending", Folder::Mode::repair_private, true);
        root = *Folder::open(path + "/root", Folder::Mode::any, true);
    }
    ~Places() { std::filesystem::remove_all(path); }
    std::string path;
    Folder state, pending, root;
};

static void put(const Folder& folder, std::string_view name, std::string_view text) {
    // O_TRUNC matters because the same names are written for each input: without it the tail of a
    // longer earlier text would remain.
    const auto file = folder.file(std::string(name), O_WRONLY | O_CREAT | O_TRUNC);
    require(file && write_all_at(file->get(), text, 0));
}

// The files that are kept of a sandbox: the journal, a form feed, and the manifest. Whatever they say, what
// is written down of them can be read.
static void read_state(std::string_view text) {
    // Made at the first call and shared by the later ones, which overwrite the three files below.
    static const Places places;
    // Without a form feed the whole text is the journal and the manifest is empty. For ab, a form
    // feed and cd, `end` is 2, the journal is ab and the manifest cd.
    const size_t end = std::min(text.find('\f'), text.size());
    const std::string_view manifest = text.substr(std::min(end + 1, text.size()));
    put(places.state, "manifest.json", manifest);
    put(places.state, "manifest.journal", text.substr(0, end));
    put(places.pending, "0123456789abcdef", manifest);
    require(load_pending_runs(places.state).has_value());
    bool was_damaged = false, is_damaged = false;
    // Damage is told through the flag and must not be an error of the call. Folding comes before
    // loading, so the manifest read next is the one left after the journal.
    require(fold_journal(places.state, places.root, was_damaged).has_value());
    const auto now = load_manifest(places.state, is_damaged);
    require(now.has_value());
    // A damaged manifest has nothing to compare; a sound one must give the same text after saving
    // and loading.
    if (is_damaged) return;
    require(save_manifest(places.state, *now).has_value());
    const auto again = load_manifest(places.state, is_damaged);
    require(again && !is_damaged && manifest_text(*again) == manifest_text(*now));
}

static void read_words(std::string_view text) {
    Texts words;
    for (const std::string_view word : split(text, '\n')) words.emplace_back(word);
    (void)read_profile(words);
    const auto order = read_runner_words(words);
    // Words that were accepted must be accepted again once they are written in the full form. The
    // values themselves aren't compared.
    if (const auto* read = std::get_if<RunnerOrder>(&order))
        require(std::holds_alternative<RunnerOrder>(read_runner_words(runner_words(*read, true))));
}

// The first byte chooses who speaks: a sandbox, which ran what a model wrote, or what is kept of it here.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0] % 5) {
        // The first byte also sets the size of the pieces, from 1 to 52: a 10 chooses this case
        // and cuts the text into threes. The other run passes `size`, one more than the text is
        // long, so it gets all at once and is never 0.
        case 0: require(news_of(text, 1 + data[0] / 5) == news_of(text, size)); break;
        case 1: read_verdicts(text); break;
        case 2: read_state(text); break;
        case 3: read_words(text); break;
        default:
            if (const auto config = parse_sandbox_config(std::string(text), "/home/a"))
                (void)decide_place(*config, {"/home/a/b"}, "make test", std::nullopt);
    }
    return 0;
}
