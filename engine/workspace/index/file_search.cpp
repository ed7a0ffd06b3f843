/*
 * Finds files and folders by a few typed letters. FileList lays the paths of the index end to end
 * in one string, with a mask of letters for each. find() passes over paths by that mask and lets
 * workers offer the rest, each to a Ranking of its own, which scores a path with its Aligner and
 * keeps the best 32. The rankings are then merged, and the places of the letters are worked out
 * for the winners alone. find_in_folder() ranks the names of one folder that it reads from the
 * disk.
 */
#include "engine/workspace/index/file_search.h"

#include <algorithm>
#include <atomic>
#include <compare>
#include <utility>

#include "base/files/folder.h"
#include "base/files/resolve_path.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"

namespace zelk::workspace {
namespace {

using std::string_view;

constexpr size_t kMostFound = 32, kLongestTyped = 128, kMostFiles = 100'000;

char small(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

// How many of the typed letters the text has in their order.
size_t letters_in(string_view text, string_view typed) {
    // Takes the first fitting place for each letter, which is enough to tell whether they are
    // there. `typed` must be in lower case already, as the text alone is folded here.
    size_t count = 0;
    for (size_t i = 0; i < text.size() && count < typed.size(); ++i) count += small(text[i]) == typed[count];
    return count;
}

// A letter is worth more where it begins a word: that is how people shorten names.
int bonus_at(string_view text, size_t at) {
    enum class Sort { small, large, digit, sign };
    auto sort_of = [](char c) {
        if (c >= 'A' && c <= 'Z') return Sort::large;
        if (c >= '0' && c <= '9') return Sort::digit;
        return (c >= 'a' && c <= 'z') || (c & 0x80) ? Sort::small : Sort::sign;
    };
    // In "src/fooBar_2.h" the f gets 9, the B 7, and the 2 and the h 8.
    if (at == 0 || text[at - 1] == '/') return 9;
    const Sort before = sort_of(text[at - 1]), now = sort_of(text[at]);
    if (before == Sort::sign || now == Sort::sign) return 8;
    return (before == Sort::small && now == Sort::large) || (before != Sort::digit && now == Sort::digit) ? 7
                                                                                                          : 0;
}

// Finds those places of the typed letters in a text that are worth most together: beside each other, at the
// starts of words, with few gaps.
class Aligner {
public:
    // What they are worth; -1 when the letters aren't there in their order.
    int align(string_view text, string_view typed, std::vector<uint32_t>* places = nullptr) {
        if (letters_in(text, typed) < typed.size()) return -1;
        const size_t width = text.size();
        // One row for each typed letter, one column for each byte of the text. A cell holds the
        // best sum for the letters up to its row when the last of them stands in its column.
        cells_.assign(width * typed.size(), Cell{});
        for (size_t letter = 0; letter < typed.size(); ++letter) {
            Cell* row = &cells_[letter * width];
            const Cell* above = letter ? row - width : nullptr;  // of the letter before
            Cell gap;                                            // its best place further back
            // Letter n has n letters before it, so it can't stand before place n.
            for (size_t at = letter; at < width; ++at) {
                if (small(text[at]) == typed[letter]) row[at] = worth(above, gap, at, bonus_at(text, at));
                // `gap` is brought up to date after the cell is filled: there it covers the places
                // up to at - 2, while worth() looks at at - 1 itself. The first byte left out
                // costs 3 and each further one 1, so three bytes between two letters cost 5.
                gap.sum -= 1;
                if (above && at > 0 && above[at - 1].sum - 3 >= gap.sum)
                    gap = {above[at - 1].sum - 3, 0, static_cast<uint32_t>(at - 1)};
            }
        }
        auto last = std::ranges::max_element(cells_.end() - static_cast<ptrdiff_t>(width), cells_.end(), {},
                                             &Cell::sum);
        if (places) {
            places->resize(typed.size());
            size_t cell = static_cast<size_t>(last - cells_.begin());
            for (size_t letter = typed.size(); letter-- > 0;) {
                (*places)[letter] = static_cast<uint32_t>(cell - letter * width);
                if (letter) cell = (letter - 1) * width + cells_[cell].before;
            }
        }
        return last->sum;
    }

private:
    struct Cell {
        int sum = -1'000'000;  // of the letters up to this one, which is here
        int run_bonus = 0;     // of the first letter of those that stand together
        uint32_t before = 0;   // the place of the letter before
    };

    static Cell worth(const Cell* above, const Cell& gap, size_t at, int bonus) {
        constexpr int kLetter = 16, kBeside = 4;
        // The first letter's bonus counts twice: at the start of a name it is worth 16 + 2 * 9 =
        // 34.
        if (!above) return {kLetter + 2 * bonus, bonus, 0};
        Cell apart{gap.sum + kLetter + bonus, bonus, gap.before};
        if (at == 0) return apart;
        const Cell& before = above[at - 1];
        // A run keeps the bonus of its start, so "com" at the start of a name is worth 34 + 25 +
        // 25 = 84, though o and m begin no word.
        const int run = std::max({bonus, before.run_bonus, kBeside});
        Cell beside{before.sum + kLetter + run, std::max(bonus, before.run_bonus),
                    static_cast<uint32_t>(at - 1)};
        return beside.sum >= apart.sum ? beside : apart;
    }

    std::vector<Cell> cells_;
};

string_view without_slash(string_view path) { return path.substr(0, path.size() - path.ends_with('/')); }
size_t name_start(string_view path) { return without_slash(path).rfind('/') + 1; }  // 0 without a slash

// Keeps the best of the paths that it is offered.
class Ranking {
public:
    explicit Ranking(string_view typed) : typed_(lower_ascii(typed)) {}

    void offer(string_view path) {
        const string_view whole = without_slash(path), name = whole.substr(name_start(path));
        // Negative, so that the shorter of two paths that are otherwise equal ranks higher.
        Rank rank{.size = -static_cast<int>(path.size())};
        if (whole.size() >= typed_.size()) {
            const size_t rest = whole.size() - typed_.size();
            // The typed text may hold folders but must begin at a slash: "list.cpp" and
            // "menu/list.cpp" are exact for "src/menu/list.cpp", "st.cpp" isn't.
            rank.exact =
                (rest == 0 || whole[rest - 1] == '/') && equal_ignoring_case(whole.substr(rest), typed_);
        }
        rank.all_but_ending =
            name.size() > typed_.size() && name[typed_.size()] == '.' && starts_ignoring_case(name, typed_);
        // A name that begins with the n typed letters in one run gets 25n + 9, and the whole path
        // isn't tried. "ct" in "command_table.cpp" gets 34 - 9 + 24 = 49; with the 4 added that is
        // 53, less than 56, so the whole path is tried too.
        rank.worth = aligner_.align(name, typed_);
        // Where the name alone fits badly, the folders above may fit well.
        if (rank.worth + 4 < 25 * static_cast<int>(typed_.size()) + 6)
            rank.worth = std::max(rank.worth, aligner_.align(whole, typed_));
        if (rank.worth >= 0) insert(rank, path);
    }

    void take_in(Ranking other) {
        for (const Ranked& ranked : other.best_) insert(ranked.rank, ranked.path);
    }

    std::vector<FoundFile> take() {
        std::vector<FoundFile> found;
        for (Ranked& ranked : best_) {
            FoundFile& file = found.emplace_back(std::move(ranked.path), std::vector<uint32_t>());
            const string_view whole = without_slash(file.path);
            size_t start = name_start(file.path);
            // The places weren't kept while ranking, so they are worked out again here. A name
            // worth less than the rank says that the whole path had won.
            if (aligner_.align(whole.substr(start), typed_, &file.matching) < ranked.rank.worth) {
                start = 0;
                aligner_.align(whole, typed_, &file.matching);
            }
            for (uint32_t& place : file.matching) place += static_cast<uint32_t>(start);
        }
        return found;
    }

private:
    // Compared member by member in this order, so an exact name beats one with a higher worth.
    struct Rank {
        bool exact{}, all_but_ending{};  // the name, or the end of the path
        int worth{}, size{};
        auto operator<=>(const Rank&) const = default;
    };
    struct Ranked {
        Rank rank;
        std::string path;
    };

    void insert(const Rank& rank, string_view path) {
        // The path breaks ties, so the order doesn't hang on which worker met a path first.
        auto place = std::ranges::find_if(best_, [&](const Ranked& other) {
            return rank > other.rank || (rank == other.rank && path < other.path);
        });
        if (place == best_.end() && best_.size() == kMostFound) return;
        best_.insert(place, {rank, std::string(path)});
        if (best_.size() > kMostFound) best_.pop_back();
    }

    std::string typed_;
    Aligner aligner_;
    std::vector<Ranked> best_;
};

}  // namespace

std::shared_ptr<const FileList> FileList::stored(const std::vector<std::string>& folders) {
    const auto roots = load_index(folders);
    if (roots.empty()) return nullptr;
    auto list = std::make_shared<FileList>();
    for (const IndexedRoot& root : roots) list->add(root, &root == &roots.front());
    return list;
}

Result<std::shared_ptr<const FileList>> FileList::read(const std::vector<std::string>& folders,
                                                       const Cancel& cancel) {
    const auto known = load_index(folders);
    std::vector<IndexedRoot> roots;
    bool scanned = false;
    for (size_t i = 0; i < folders.size(); ++i) {
        if (cancel.requested()) return fail("Cancelled");
        // This takes `known` to be empty or to have its roots in the order of `folders`.
        if (!known.empty() && known[i].is_current()) {
            roots.push_back(known[i]);
            continue;
        }
        auto root = IndexedRoot::scan(folders[i], cancel);
        if (!root && root.error() != "RootUnavailable") return std::unexpected(root.error());
        if (!root) trace("indexer", "{} can't be read", folders[i]);
        if (root) roots.push_back(*std::move(root));
        scanned = true;
    }
    if (roots.empty()) return fail("RootUnavailable");
    // A list with a folder missing isn't stored. When storing fails, the caller gets his list all
    // the same.
    if (scanned && roots.size() == folders.size())
        if (auto stored = store_index(roots); !stored)
            trace("indexer", "the index isn't stored: {}", stored.error().name);
    auto list = std::make_shared<FileList>();
    // By path, not by place: the first folder may have been unreadable, and then another root
    // stands in front, which must keep its whole path.
    for (const IndexedRoot& root : roots) list->add(root, root.path() == folders[0]);
    return list;
}

void FileList::add(const IndexedRoot& root, bool first) {
    std::string path;
    if (!first) path = std::string(root.path()) + '/';
    const size_t start = path.size();
    for (IndexedRoot::Reader read(root); read.next();) {
        // The count runs on over the roots, as files_ belongs to the list; folders don't count.
        if (!read.entry().folder && ++files_ > kMostFiles) return;
        path.resize(start);
        path += read.entry().path;
        if (read.entry().folder) path += '/';
        add(path);
    }
}

void FileList::add(string_view path) {
    // Bit 0 stands for a, bit 25 for z; find() compares this with the typed letters before it
    // reads the path.
    uint32_t letters = 0;
    bool plain = true;
    for (char c : path) {
        const char letter = small(c);
        if (letter >= 'a' && letter <= 'z') letters |= 1u << (letter - 'a');
        plain &= c >= ' ' && c <= '~';
    }
    if (!plain && printable(path) != path) return;  // nobody could see what he chooses
    if (paths_.size() + path.size() > UINT32_MAX) return;
    paths_ += path;
    // One end for each path, behind the 0 that starts_ begins with, so path(i) lies between
    // starts_[i] and starts_[i + 1]. letters_ must grow in step.
    starts_.push_back(static_cast<uint32_t>(paths_.size()));
    letters_.push_back(letters);
}

std::vector<FoundFile> FileList::find(string_view typed, const Cancel& cancel) const {
    if (typed.size() > kLongestTyped) return {};
    std::vector<FoundFile> top;
    if (typed.empty()) {
        // Folders first, then files. Paths of the other roots hold slashes, so they don't count as
        // lying at the top.
        for (bool folders : {true, false})
            for (size_t i = 0; i < letters_.size() && top.size() < kMostFound; ++i)
                if (name_start(path(i)) == 0 && path(i).ends_with('/') == folders)
                    top.push_back({std::string(path(i)), {}});
        return top;
    }
    const std::string letters = lower_ascii(typed);
    uint32_t needed = 0;
    // Digits and signs have no bit, so letters_in() must still check what passes the mask.
    for (char c : letters)
        if (c >= 'a' && c <= 'z') needed |= 1u << (c - 'a');
    constexpr size_t kShare = 4096;
    const size_t shares = (letters_.size() + kShare - 1) / kShare;
    const auto workers = static_cast<unsigned>(std::clamp<size_t>(shares, 1, processor_count()));
    std::vector<Ranking> rankings(workers, Ranking(typed));
    std::atomic<size_t> next = 0;
    run_workers(workers, [&](unsigned number) {
        for (size_t share = next++; share < shares && !cancel.requested(); share = next++)
            for (size_t i = share * kShare; i < std::min(letters_.size(), (share + 1) * kShare); ++i)
                if ((letters_[i] & needed) == needed && letters_in(path(i), letters) == letters.size())
                    rankings[number].offer(path(i));
    });
    for (size_t i = 1; i < rankings.size(); ++i) rankings[0].take_in(std::move(rankings[i]));
    return rankings[0].take();
}

Result<std::vector<FoundFile>> find_in_folder(const std::string& root, string_view typed,
                                              const Cancel& cancel) {
    std::string folder(typed.substr(0, typed.rfind('/') + 1)), name(typed.substr(folder.size()));
    // A ".." without a slash means the folder itself: the folder becomes "../" and the name empty,
    // so its content is listed.
    if (name == "~" || name == "." || name == "..") folder += std::exchange(name, "") + '/';
    auto path = TRY(resolve_path(root, folder, {.reach = Reach::by_name}));
    auto opened = TRY(Folder::open(path));
    auto names = TRY(opened.names());
    std::ranges::sort(names);
    Ranking ranking(name);
    std::vector<FoundFile> all;
    for (std::string& entry : names) {
        if (cancel.requested()) return fail("Cancelled");
        if (entry.starts_with('.') && !name.starts_with('.')) continue;
        // Comes before fstatat() to spare a system call for names that can't fit.
        if (letters_in(entry, lower_ascii(name)) < name.size()) continue;
        struct stat status;
        if (::fstatat(opened.fd(), entry.c_str(), &status, 0) != 0) continue;  // a link's target counts
        if (S_ISDIR(status.st_mode))
            entry += '/';
        else if (!S_ISREG(status.st_mode))
            continue;
        if (!name.empty())
            ranking.offer(entry);
        else if (all.size() < kMostFound)
            all.push_back({entry, {}});
    }
    if (!name.empty()) all = ranking.take();
    for (FoundFile& file : all) {
        file.path.insert(0, folder);
        for (uint32_t& place : file.matching) place += static_cast<uint32_t>(folder.size());
    }
    return all;
}

}  // namespace zelk::workspace
