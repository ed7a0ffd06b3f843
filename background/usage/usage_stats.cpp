/*
 * Adds up what all sessions used, and holds the price table and the short texts for costs and
 * counts. collect_usage_stats loads the kept sums, lets a Scan replace those whose log has
 * changed, and merges the result in one pass into totals, models, days and tasks. Subagents are
 * credited to the session at the top of their chain. Titles are looked up for the chosen tasks
 * alone, and the sums are written back at the end if they differ. Most data is passed as views, so
 * the buffers in collect_usage_stats must outlive everything made from them.
 */
#include "background/usage/usage_stats.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <numeric>
#include <span>
#include <thread>
#include <unordered_map>

#include "background/usage/session_sums.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"

namespace zelk::background {
namespace {

constexpr int64_t kWeekMs = 7 * kUsageDayMs;
// 256 MiB, which leaves about 26 KB for each of 10,000 sessions.
constexpr size_t kMostSums = 256 << 20;

// When `bytes` is filled, `sums` points into it. A copy would still point into the original, so
// these stay where they were made.
struct Found {
    PackedSums sums;    // without an id: there is no log
    std::string bytes;  // where they lie when the log was read just now
};

// Each session's sums: those that are known, where the log is still the same.
class Scan {
public:
    Scan(const Folder& sessions, std::vector<std::string> names, const std::vector<PackedSums>& known,
         int64_t week_start, const Cancel& cancel)
        : sessions_(sessions),
          names_(std::move(names)),
          found_(names_.size()),
          week_start_(week_start),
          cancel_(cancel) {
        // The map points into `known`, which must outlive the scan. Where an id comes twice, the
        // first one stays.
        known_.reserve(known.size());
        for (const PackedSums& each : known) known_.emplace(each.id, &each);
    }

    std::vector<Found> run() {
        // hardware_concurrency may answer 0, hence the lower bound.
        const size_t cores = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, 8);
        std::vector<Thread> threads;
        // Starts at 1 because the calling thread works too. Helpers come with every 64 names: 63
        // names get none, 200 names get three if there are four cores. If a thread can't be
        // started, the others take over its part.
        for (size_t i = 1; i < std::min(cores, names_.size() / 64 + 1); ++i)
            if (auto thread = Thread::start("usage", [this] { work(); }))
                threads.push_back(*std::move(thread));
        work();
        // Has to come before found_ is given away, as the helpers write into it. This relies on a
        // Thread waiting for its work when it is destroyed.
        threads.clear();
        // Moving the vector hands over its storage, so each Found keeps its address and its views
        // stay valid.
        return std::move(found_);
    }

private:
    void work() {
        // The counter gives each place to one thread, so the slots of found_ need no lock. After a
        // stop the remaining slots stay without an id.
        for (size_t i = 0; (i = next_++) < names_.size() && !cancel_.requested();) look(names_[i], found_[i]);
    }

    void look(const std::string& name, Found& found) {
        struct stat status{};
        const std::string log = name + "/log.jsonl";
        // A link in place of the log isn't followed and counts as no log, just like a missing one:
        // `found` keeps its empty id.
        if (::fstatat(sessions_.fd(), log.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 ||
            !S_ISREG(status.st_mode))
            return;
        const auto size = static_cast<uint64_t>(status.st_size);
        const auto stamp = static_cast<uint64_t>(ns_of(status.st_mtim));
        // Both size and time must match. A log rewritten at the same length with its old time set
        // back is taken for unchanged.
        if (auto known = known_.find(name);
            known != known_.end() && known->second->log_size == size && known->second->log_stamp == stamp) {
            // `bytes` stays empty, which tells collect_usage_stats that nothing was read anew.
            found.sums = *known->second;
            return;
        }
        const Fd file(::openat(sessions_.fd(), log.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
        if (!file) return;
        // The id is the folder's name, whatever the log itself says. Size and stamp are from
        // before the reading, so a log that grows meanwhile differs from them at the next scan.
        SessionSums read{.id = name, .parent = {}, .log_size = size, .log_stamp = stamp};
        read_session_log(file.get(), read, week_start_, cancel_);
        // Packed even though it was just unpacked, so that known and new sums have one form for
        // merging and writing.
        found.bytes = pack(read);
        found.sums = PackedSums::of(found.bytes);
    }

    const Folder& sessions_;
    const std::vector<std::string> names_;
    std::vector<Found> found_;
    std::unordered_map<std::string_view, const PackedSums*> known_;
    const int64_t week_start_;
    const Cancel& cancel_;
    std::atomic<size_t> next_ = 0;
};

void find_titles(sessions::SessionStore& store, std::span<TaskUsage> tasks) {
    const auto index = sessions::load_index(store);
    if (!index) return;
    json::Document title;
    for (TaskUsage& task : tasks) {
        const sessions::IndexEntry* entry = index->find(task.id);
        // The title is kept as JSON and has to be parsed first. Where it is missing or blank, the
        // task keeps the id it got in newest_tasks.
        if (entry && title.read(entry->title_json.value_or("")) && !trim(title.root().text()).empty())
            task.title = title.root().text();
    }
}

// The standard library has no hash for pairs. The factor makes the order of the two names matter.
struct Pair {
    size_t operator()(const std::pair<std::string_view, std::string_view>& names) const {
        const std::hash<std::string_view> hash;
        return hash(names.first) * 31 + hash(names.second);
    }
};
using ModelPlaces = std::unordered_map<std::pair<std::string_view, std::string_view>, size_t, Pair>;

// For each session the place of the one that a person began it for: a subagent works for that.
std::vector<size_t> tasks_of(const std::vector<PackedSums>& all) {
    std::vector<size_t> tasks(all.size());
    std::iota(tasks.begin(), tasks.end(), 0);
    // Without subagents every session is its own task, and the map needn't be built.
    if (std::ranges::all_of(all, [](const PackedSums& each) { return each.parent.empty(); })) return tasks;
    std::unordered_map<std::string_view, size_t> places;
    places.reserve(all.size());
    for (size_t i = 0; i < all.size(); ++i) places.emplace(all[i].id, i);
    // Climbs from parent to parent: with b started by a and c by b, c ends at a. A subagent whose
    // parent isn't there stays at the last place found. The limit of 32 steps ends the climb when
    // two sessions name each other as parent.
    for (size_t& task : tasks)
        for (int depth = 0; depth < 32 && !all[task].parent.empty(); ++depth) {
            const auto parent = places.find(all[task].parent);
            if (parent == places.end()) break;
            task = parent->second;
        }
    return tasks;
}

struct TaskSums {
    TokenSums sums;
    int64_t last_at_ms{};
};

std::vector<TaskUsage> newest_tasks(const std::vector<PackedSums>& all, const std::vector<TaskSums>& sums) {
    std::vector<size_t> places;
    // The calls of a subagent were added to its task, so its own place has none and drops out
    // here, as do sessions without calls.
    for (size_t i = 0; i < all.size(); ++i)
        if (sums[i].sums.calls > 0) places.push_back(i);
    const size_t most = std::min(places.size(), kMostTasks);
    const auto end = places.begin() + static_cast<ptrdiff_t>(most);
    // Orders just the first `most` places; the rest stay unsorted and are not looked at.
    std::ranges::partial_sort(places, end, std::greater(), [&](size_t i) { return sums[i].last_at_ms; });
    std::vector<TaskUsage> tasks;
    for (size_t i : std::span(places).first(most))
        tasks.push_back({std::string(all[i].id), std::string(all[i].id), sums[i].sums, sums[i].last_at_ms});
    return tasks;
}

// A failure is merely traced, since the sums can be made again from the logs. For the same reason
// the file isn't synced: the checksum shows if it is torn.
void keep_sums(const std::string& path, const std::vector<PackedSums>& all) {
    make_folders_above(path, 0700);
    const auto place = Folder::open(std::string(parent_path(path)));
    const auto written = place ? replace_file(*place, file_name(path), write_sums(all), {.sync = false})
                               : Result<void>(std::unexpected(place.error()));
    if (!written) trace("usage", "the sums are not kept: {}", written.error().name);
}

struct Prices {
    double input, output;  // dollars for a million tokens
};

// The first match wins, so the order matters. Free and local ones come first: "opus" from
// "Ollama-Cloud" costs nothing.
Prices usual_prices(std::string_view provider_name, std::string_view model_name) {
    const std::string provider = lower_ascii(provider_name), model = lower_ascii(model_name);
    auto has = [&](std::string_view part) { return model.contains(part); };
    if (is_one_of(provider, {"jan", "vllm", "apple", "local", "lmstudio", "lm-studio", "llama-cpp",
                             "apple-intelligence"}) ||
        provider.starts_with("ollama") || model.ends_with(":free") || has("apple"))
        return {0, 0};
    if (has("opus")) return {15, 75};
    if (has("sonnet")) return {3, 15};
    if (has("haiku")) return {0.8, 4};
    if (has("deepseek")) return has("r1") || has("reasoner") ? Prices{0.55, 2.19} : Prices{0.27, 1.1};
    if (has("grok")) return has("mini") || has("fast") ? Prices{0.3, 0.5} : Prices{3, 15};
    // "gemini" itself contains "mini", so that part can't tell the cheaper models here as it does
    // for others.
    if (has("gemini")) return has("flash") || has("lite") ? Prices{0.15, 0.6} : Prices{1.25, 10};
    if (has("kimi") || has("moonshot")) return {0.6, 2.5};
    // These short names must begin the model's name, as "o1" also sits inside a word like "pro1".
    if (has("gpt-") || has("codex") || model.starts_with("o1") || model.starts_with("o3") ||
        model.starts_with("o4"))
        return has("mini") || has("nano") ? Prices{0.25, 1} : Prices{2.5, 10};
    return {0.5, 1.5};
}

// 1.049 gives "1.0" and so "1K"; 999.999 rounds up to "1000K".
std::string shortened(double number, char unit) {
    std::string text = fmt::format("{:.1f}", number);
    if (text.ends_with(".0")) text.resize(text.size() - 2);
    return text + unit;
}

}  // namespace

void TokenSums::add(const TokenSums& more) {
    calls += more.calls, input += more.input, output += more.output, cost += more.cost;
}

UsageStats collect_usage_stats(sessions::SessionStore& store, const std::string& sums, int64_t now_ms,
                               const Cancel& cancel) {
    UsageStats stats;
    stats.daily_tokens.resize(kUsageDays);
    const auto folder = store.root();
    auto names = folder ? (*folder)->names() : std::unexpected(folder.error());
    if (!names) return stats;
    std::erase_if(*names, [](const std::string& name) { return name.contains('.'); });  // the index, a bin
    const int64_t week_start = std::max<int64_t>(now_ms - kWeekMs, 0), today = now_ms / kUsageDayMs;
    // `file` owns the bytes behind `known`, and `found` those of logs just read. `all` and the
    // keys of `models` only point into them, so neither may go or change before the end.
    const std::string file = read_file(sums, kMostSums).value_or("");
    const std::vector<PackedSums> known = read_sums(file);
    const std::vector<Found> found = Scan(**folder, *std::move(names), known, week_start, cancel).run();

    std::vector<PackedSums> all;
    all.reserve(found.size());
    bool changed = false;
    for (const Found& each : found) {
        if (each.sums.id.empty()) continue;
        all.push_back(each.sums);
        changed |= !each.bytes.empty();
    }
    const std::vector<size_t> tasks = tasks_of(all);
    std::vector<TaskSums> of_tasks(all.size());
    ModelPlaces models;
    for (size_t i = 0; i < all.size(); ++i) {
        TaskSums& task = of_tasks[tasks[i]];
        task.last_at_ms = std::max(task.last_at_ms, all[i].last_at_ms);
        // Adds one for a session without a parent, even if it made no calls.
        stats.session_count += all[i].parent.empty();
        all[i].visit(
            [&](std::string_view provider, std::string_view model, const TokenSums& more) {
                stats.total.add(more);
                task.sums.add(more);
                // Keeps a place and not a pointer, as stats.models may move when it grows.
                const auto [at, first] = models.try_emplace({provider, model}, stats.models.size());
                if (first) stats.models.push_back({std::string(provider), std::string(model), {}});
                stats.models[at->second].sums.add(more);
            },
            [&](uint32_t day, uint64_t tokens) {
                // Days ahead of the clock are dropped before the subtraction. With today at 400,
                // day 399 goes to place 278, day 121 to place 0, and day 120 is too old.
                if (day > today || today - day >= int64_t{kUsageDays}) return;
                uint64_t& counter = stats.daily_tokens[kUsageDays - 1 - static_cast<size_t>(today - day)];
                if (__builtin_add_overflow(counter, tokens, &counter)) counter = UINT64_MAX;
            },
            [&](int64_t at_ms, const TokenSums& more) {
                // Asked again because kept sums may stem from an earlier scan, and some of their
                // calls have since left the week.
                if (at_ms >= week_start) stats.week.add(more);
            });
    }
    std::ranges::stable_sort(stats.models, std::greater(),
                             [](const ModelUsage& model) { return model.sums.input + model.sums.output; });
    stats.tasks = newest_tasks(all, of_tasks);
    find_titles(store, stats.tasks);
    // After a stop a log may be half read, yet its sums carry the full size and stamp; once kept,
    // they would pass for complete at each later scan. The counts are compared because a log that
    // went away sets no `changed`.
    if (!cancel.requested() && (changed || all.size() != known.size())) keep_sums(sums, all);
    return stats;
}

double estimated_cost(std::string_view provider, std::string_view model, uint64_t input, uint64_t cached,
                      uint64_t output) {
    const Prices prices = usual_prices(provider, model);
    // `cached` is a part of `input`. The comparison keeps the unsigned difference from wrapping.
    // For 1,000,000 tokens in with 400,000 cached at $3 a million, this is 600,000: $1.80 plus
    // $0.12 for the cached ones.
    const auto fresh = static_cast<double>(input > cached ? input - cached : 0);
    return (static_cast<double>(output) * prices.output + static_cast<double>(cached) * prices.input * 0.1 +
            fresh * prices.input) /
           1'000'000;
}

std::string format_cost(double dollars) {
    // Written as a negation so that NaN ends here too, along with zero and negative amounts.
    if (!(dollars > 0.000001)) return "$0";
    return dollars < 0.01 ? "<$0.01" : fmt::format("${:.2f}", dollars);
}

std::string format_count(uint64_t count) {
    if (count <= 999) return std::to_string(count);
    return count > 999'999 ? shortened(static_cast<double>(count) / 1'000'000, 'M')
                           : shortened(static_cast<double>(count) / 1'000, 'K');
}

}  // namespace zelk::background
