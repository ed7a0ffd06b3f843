/*
 * Turns a RunnerOrder into a flat list of argument words, turns such a list back into an order or
 * a one-line refusal, and reads a profile's words into a network rule. Writing and reading rely on
 * the same flag names and the same contract version, so both directions must change together.
 * Reading goes in a fixed order: the contract first, then the words are collected, then the values
 * are checked and put into the order. The first fault ends the reading and becomes the message.
 */
#include "engine/tools/remote/runner_words.h"

#include <algorithm>
#include <array>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/flags.h"
#include "base/text/hex.h"
#include "base/text/number.h"
#include "engine/tools/remote/platform/api.h"
#include "engine/tools/remote/there/manifest.h"

namespace zelk::tools::remote {
namespace {

// Compared as text with the word after --contract, so 01 doesn't match. A change to the words that
// another version would misread needs a new value here, because only a mismatch leads to the
// kUpdated message.
constexpr std::string_view kContract = "1";
// The position in this table is also the index into given_ and values_. The required flags stand
// first and kNeeded counts them, so a new required flag goes among them and raises kNeeded, while
// an optional one goes behind.
constexpr FlagSpec kFlags[] = {{"--contract <version>", "the contract version the host speaks"},
                               {"--mode <mode>", "remote or isolated"},
                               {"--root <path>", "the workspace root"},
                               {"--cwd <path>", "the working folder inside the root"},
                               {"--state <path>", "the keyed state folder"},
                               {"--team <id>", "the Brantel team id"},
                               {"--project <id>", "the Brantel project id"},
                               {"--token-sha256 <hex>", "the SHA-256 of the login token"},
                               {"--team-slug <slug>", "the team slug"},
                               {"--project-name <name>", "the project name"},
                               {"--user-id <id>", "the Brantel user id"},
                               {"--grace-ms <ms>", "the stop grace in milliseconds"},
                               {"--timeout-ms <ms>", "the command timeout in milliseconds"},
                               {"--vcpus <count>", "the sandbox size"},
                               {"--env <name>", "a variable passed to the command"},
                               {"--profile <name>", "the isolated profile; its arguments follow"},
                               {"--include <path>", "a path to send"},
                               {"--bring-back <path>", "a path to bring back"}};
constexpr size_t kNeeded = 12;  // the first ones
constexpr FlagSpec kProfileFlags[] = {
    {"--network <mode>", "deny-all, the default, or allow-all"},
    {"--allow-domain <domain>", "a domain the sandbox may reach; repeat for each"}};

constexpr std::string_view kUpdated =
    "zelk: did not run: zelk was updated while this session ran. Run the command again.";

bool is_flag(std::string_view word) { return word.starts_with("--") && word.size() > 2; }

// Reads one list of words, once: read() cuts words_ down and moves order_ out at the end. It only
// views the words, so they must outlive it.
class Reader {
public:
    explicit Reader(std::span<const std::string> words) : words_(words) {}

    std::variant<RunnerOrder, std::string> read() {
        // The contract comes before all other checks, so that words from another version are
        // answered with the advice to run again and not with a complaint about some flag. It also
        // refuses an empty list, which is why front() below has a word to look at.
        if (!has_contract()) return std::string(kUpdated);
        if (words_.front() != "run") return wrong("the first word after the subcommand is not run");
        words_ = words_.subspan(1);
        if (!take_words() || !check()) return wrong(fault_);
        return std::move(order_);
    }

private:
    static std::string wrong(std::string_view why) {
        return "zelk: did not run: the runner arguments are wrong: " + std::string(why);
    }
    bool fail(std::string why) {
        fault_ = std::move(why);
        return false;
    }

    // It stands somewhere before the command, as two words.
    bool has_contract() const {
        // The first --contract decides. The value behind a known flag is skipped, so in --env
        // --contract --contract 1 the second word counts as the name of a variable and the third
        // as the flag. The form with = is refused at once, as the writer makes two words of it.
        for (size_t i = 0; i < words_.size() && words_[i] != "--"; ++i) {
            if (words_[i].starts_with("--contract=")) return false;
            if (words_[i] == "--contract") return i + 1 < words_.size() && words_[i + 1] == kContract;
            const auto* flag = std::ranges::find(kFlags, words_[i], &FlagSpec::name);
            if (flag != std::end(kFlags)) ++i;  // its value
        }
        return false;
    }

    // Walks the words in pairs of flag and value up to --, and leaves the values as text for
    // check(). The value is taken whatever it looks like, so a -- directly behind a flag is its
    // value and doesn't end the flags.
    bool take_words() {
        size_t at = 0;
        while (at < words_.size() && words_[at] != "--") {
            const std::string& word = words_[at];
            const auto* flag =
                is_flag(word) ? std::ranges::find(kFlags, word, &FlagSpec::name) : std::end(kFlags);
            if (flag == std::end(kFlags)) return fail("an unknown flag is given");
            const std::string name(flag->name());
            if (at + 1 == words_.size())
                return fail(name +
                            (name == "--env" || name == "--profile" ? " needs a name" : " needs a value"));
            if (!take(static_cast<size_t>(flag - kFlags), name, words_[at + 1])) return false;
            at += 2;
            // Up to the next of these two words all is the profile's, whatever it looks like.
            if (name == "--profile")
                while (at < words_.size() && words_[at] != "--env" && words_[at] != "--")
                    order_.profile_words.push_back(words_[at++]);
        }
        if (at == words_.size()) return fail("the command after -- is missing");
        // Here `at` stands on --, so exactly two words must be left: -- itself and the command. A
        // command such as ls -la therefore comes as one word with its blank inside.
        if (words_.size() - at != 2) return fail("the command must follow -- as exactly one word");
        order_.command = words_.back();
        return true;
    }

    // Stores one value. --env, --include and --bring-back may repeat and add to their lists in the
    // order given; they leave given_ untouched, so has() can't be asked about them. The other
    // flags may come once, and a second one is refused even with the same value.
    bool take(size_t flag, const std::string& name, const std::string& value) {
        if (name == "--env") {
            order_.environment.push_back(value);
        } else if (name == "--include" || name == "--bring-back") {
            if (const std::string_view fault = relative_path_fault(value); !fault.empty())
                return fail(name + std::string(fault));
            (name == "--include" ? order_.include : order_.bring_back).push_back(value);
        } else {
            if (given_[flag]) return fail(name + " is given twice");
            given_[flag] = true;
            values_[flag] = value;
        }
        return true;
    }

    // The name must be one from kFlags: for an unknown one the search ends at the end of the
    // table, and the index would lie behind the array. The same holds for has(). A flag that
    // wasn't given yields an empty string.
    const std::string& value(std::string_view name) const {
        return values_[static_cast<size_t>(std::ranges::find(kFlags, name, &FlagSpec::name) - kFlags)];
    }
    bool has(std::string_view name) const {
        return given_[static_cast<size_t>(std::ranges::find(kFlags, name, &FlagSpec::name) - kFlags)];
    }

    // Runs after take_words(), since it needs the collected values and the command. It fills the
    // order while it checks, so after a failure order_ is half filled and read() returns the fault
    // in its place.
    bool check() {
        for (size_t i = 0; i < kNeeded; ++i)
            if (!given_[i]) return fail(std::string(kFlags[i].name()) + " is missing");
        const std::string& mode = value("--mode");
        if (mode != "remote" && mode != "isolated") return fail("--mode is not remote or isolated");
        order_.isolated = mode == "isolated";
        for (const auto& [name, into] :
             {std::pair{"--root", &order_.root}, {"--cwd", &order_.cwd}, {"--state", &order_.state}}) {
            *into = value(name);
            if (!into->starts_with('/')) return fail(std::string(name) + " is not an absolute path");
        }
        // The path starts with / by now, so rfind finds one. For /home/a/state/0123456789abcdef
        // the last 16 characters are tested; a path that ends with / leaves an empty name and
        // fails.
        if (!is_hex(std::string_view(order_.state).substr(order_.state.rfind('/') + 1), 16))
            return fail("the state folder name is not a 16-digit lowercase hex repo key");
        for (const auto& [name, into] : {std::pair{"--team", &order_.team_id},
                                         {"--project", &order_.project_id},
                                         {"--team-slug", &order_.team_slug},
                                         {"--project-name", &order_.project_name},
                                         {"--user-id", &order_.user_id}}) {
            *into = value(name);
            if (into->empty() || into->size() > 256) return fail(std::string(name) + " is empty or too long");
        }
        order_.token_sha256 = value("--token-sha256");
        if (!is_hex(order_.token_sha256, 64)) return fail("--token-sha256 is not 64 lowercase hex digits");
        // A grace of 0 is accepted, unlike a timeout of 0 below.
        const auto grace = read_number<uint64_t>(value("--grace-ms"));
        if (!grace) return fail("--grace-ms is not a whole number of milliseconds");
        order_.grace_ms = *grace;
        if (has("--timeout-ms")) {
            order_.timeout_ms = read_number<uint64_t>(value("--timeout-ms"));
            // A value that can't be read and a plain 0 both end up as 0 here and share one
            // message. Without the flag timeout_ms stays empty.
            if (order_.timeout_ms.value_or(0) == 0)
                return fail("--timeout-ms is not a whole number of milliseconds above 0");
        }
        if (has("--vcpus")) {
            // The narrow type sets the upper limit: 256 doesn't fit in uint8_t, so it can't be
            // read and is refused in the same way as 0.
            const auto count = read_number<uint8_t>(value("--vcpus"));
            if (count.value_or(0) == 0) return fail("--vcpus is not a whole number from 1 to 255");
            order_.vcpus = *count;
        }
        if (order_.command.empty()) return fail("the command is empty");
        if (has("--profile")) {
            order_.profile = value("--profile");
            if (order_.profile->empty()) return fail("--profile needs a name");
        }
        if (std::ranges::any_of(order_.environment,
                                [](const std::string& name) { return name.contains('='); }))
            return fail("--env needs a name without =");
        return true;
    }

    std::span<const std::string> words_;
    RunnerOrder order_;
    std::array<bool, std::size(kFlags)> given_{};
    std::array<std::string, std::size(kFlags)> values_;
    std::string fault_;
};

}  // namespace

// Each text begins with a colon so that a caller can put the flag or the config key in front of
// it. They are literals, so the returned view stays valid.
std::string_view relative_path_fault(std::string_view path) {
    if (path.empty()) return ": must not be empty";
    if (path.size() > 1024) return ": longer than 1024 bytes";
    if (path.starts_with('/')) return ": must be a relative path";
    if (path.ends_with('/')) return ": must not end with /";
    // Slashes at the start and the end were refused above with messages of their own, so an empty
    // part here comes from a doubled slash as in a//b. Parts are compared whole: .git is refused,
    // .github passes.
    for (const std::string_view part : split(path, '/')) {
        if (part.empty()) return ": must not contain empty segments";
        if (part == ".") return ": must not contain . segments";
        if (part == "..") return ": must not contain .. segments";
        if (part == ".git") return ": must not contain a .git component";
    }
    return "";
}

// The short form leaves out the contract, the account, the times, the paths to carry and the size.
// read_runner_words refuses it for the lack of a contract, so it can't be used to start this
// program's own runner.
Texts runner_words(const RunnerOrder& order, bool known) {
    Texts words{"run"};
    const auto add = [&](std::string_view flag, std::string value) {
        words.emplace_back(flag);
        words.push_back(std::move(value));
    };
    if (known) add("--contract", std::string(kContract));
    add("--mode", order.isolated ? "isolated" : "remote");
    add("--root", order.root);
    add("--cwd", order.cwd);
    add("--state", order.state);
    if (known) {
        add("--team", order.team_id);
        add("--project", order.project_id);
        add("--token-sha256", order.token_sha256);
        add("--team-slug", order.team_slug);
        add("--project-name", order.project_name);
        add("--user-id", order.user_id);
        add("--grace-ms", std::to_string(order.grace_ms));
        if (order.timeout_ms) add("--timeout-ms", std::to_string(*order.timeout_ms));
        for (const std::string& path : order.include) add("--include", path);
        for (const std::string& path : order.bring_back) add("--bring-back", path);
        if (order.vcpus) add("--vcpus", std::to_string(*order.vcpus));
    }
    // The profile comes last because the reader gives it the words that follow. An isolated order
    // without a profile is written with the name default and therefore reads back with that name
    // set. Its environment names aren't written.
    if (order.isolated) {
        add("--profile", order.profile.value_or("default"));
        words.insert(words.end(), order.profile_words.begin(), order.profile_words.end());
    } else {
        for (const std::string& name : order.environment) add("--env", name);
    }
    words.emplace_back("--");
    words.push_back(order.command);
    return words;
}

std::variant<RunnerOrder, std::string> read_runner_words(std::span<const std::string> words) {
    return Reader(words).read();
}

std::variant<NetworkRule, std::string> read_profile(std::span<const std::string> words) {
    NetworkRule rule;
    FlagReader reader(kProfileFlags, words);
    // `begun` is the reader's position before each item. No item at the end of the words means
    // success, also for an empty list, which leaves the rule at deny-all; no item earlier means
    // that the word at `begun` is wrong.
    for (size_t begun = 0;; begun = reader.position()) {
        const auto item = reader.next();
        if (!item && begun == words.size()) return rule;
        const std::string& word = words[std::min(begun, words.size() - 1)];
        // An item must be a flag and take up exactly two words. --network=allow-all takes up one,
        // so the whole word is returned as the wrong one.
        if (!item || item->flag.empty() || reader.position() - begun != 2) return word;
        if (item->flag == "--network") {
            if (item->value != "deny-all" && item->value != "allow-all") return std::string(item->value);
            // The mode can be set only while it still is deny-all. So --network deny-all may be
            // repeated or followed by allow-all, but --network after allow-all or after a domain
            // is refused.
            if (rule.mode != "deny-all") return std::string(item->value);
            rule.mode = item->value;
        } else {
            if (rule.mode == "allow-all" || item->value.empty()) return std::string(item->flag);
            // The first domain turns deny-all into custom, and further ones are added to the list.
            // Behind allow-all a domain is refused, since it would narrow nothing.
            rule.mode = "custom";
            rule.domains.emplace_back(item->value);
        }
    }
}

}  // namespace zelk::tools::remote
