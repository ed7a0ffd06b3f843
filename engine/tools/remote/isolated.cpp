/*
 * Runs one command in a sandbox made for it alone and removed afterwards. Before that it clears
 * away what earlier runs left, both sandboxes on the platform and result folders here. Then the
 * files are pushed, the command is run and relayed, and its results are saved under the state
 * folder. A failure before the command starts goes through end_before_sending, and whatever run_in
 * returns, the sandbox is removed before the status is passed on.
 */
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/file_stamp.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/runner.h"
#include "engine/tools/remote/there/push.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostListed = 200, kKeptRuns = 20;
// One hour in milliseconds.
constexpr int64_t kLeftover = 3'600'000;

// Of this person on this machine.
std::string name_prefix(const std::string& user_id) {
    // One byte more than gethostname may fill, so a name that is cut off still ends in a zero.
    char host[65]{};
    (void)::gethostname(host, 64);
    return "zelk-iso-" + sha256_hex(user_id + "\n" + host).substr(0, 8) + "-";
}

// What runs left that were killed before their end.
void remove_old_sandboxes(SandboxApi& api, const std::string& prefix) {
    size_t seen = 0;
    std::string cursor;
    do {
        const auto page = api.list(prefix, cursor);
        if (!page) return;
        for (const SandboxApi::Listed& one : page->sandboxes) {
            // Counts over all pages, so a long list can't hold up the run that is about to start.
            if (seen++ == kMostListed) return;
            // An empty status tells nothing, so such a sandbox is left alone.
            const bool over = !one.status.empty() && one.status != "running";
            int64_t age = 0;
            // The prefix is checked again here, as removal can't be undone. The time comes from
            // outside, and a difference that overflows counts as no age.
            if (over && one.name.starts_with(prefix) &&
                !__builtin_sub_overflow(wall_ms(), one.created_at_ms, &age) && age > kLeftover)
                (void)api.remove(one.name);
        }
        cursor = page->sandboxes.empty() ? std::string() : page->next;
    } while (!cursor.empty() && seen < kMostListed);
}

void prune_results(const Folder& state) {
    const auto runs = state.folder("runs");
    const auto names = runs ? runs->names() : std::unexpected(runs.error());
    if (!names) return;
    std::vector<std::pair<int64_t, std::string>> found;
    // Times are negated so that plain sorting puts the newest first. Of 23 folders, the three at
    // places 20 to 22 go.
    for (const std::string& name : *names)
        if (const auto status = runs->status(name); status && S_ISDIR(status->st_mode))
            found.emplace_back(-ns_of(status->st_mtim), name);
    std::ranges::sort(found);
    for (size_t i = kKeptRuns; i < found.size(); ++i) (void)runs->remove_tree(found[i].second);
}

int run_in(Sandbox& sandbox, const RunContext& run) {
    const RunnerOrder& order = run.order;
    if (auto made = sandbox.prepare_folder(); !made) return end_before_sending(made.error(), run.signals);
    const std::string run_id = random_hex(8);
    const auto pushed = push_files(sandbox, {run_id, order.include, order.bring_back});
    if (!pushed) return end_before_sending(pushed.error(), run.signals);
    say_not_sent(*pushed);
    if (auto extended = sandbox.extend_where_due(); !extended)
        return end_before_sending(extended.error(), run.signals);
    const Outcome outcome = run_and_relay(sandbox, order, run_id, run.signals);
    // Results are fetched just when the command came to its own end. A failure to fetch them
    // leaves the outcome as it is.
    if (outcome.kind == Outcome::Kind::exited)
        if (const auto back = save_results(sandbox, run_id, say))
            say_brought_back(order, *back, order.state + "/runs/" + run_id);
    return say_outcome(outcome, run.signals);
}

}  // namespace

int run_isolated(const RunContext& run, Folder state) {
    const RunnerOrder& order = run.order;
    // Read before anything is asked of the platform, so a bad profile costs no sandbox.
    const auto profile = read_profile(order.profile_words);
    if (const auto* unknown = std::get_if<std::string>(&profile)) {
        say(fmt::format("zelk: did not run: profile {} has an unknown argument {}",
                        order.profile.value_or(""), *unknown));
        return 125;
    }
    SandboxApi api(platform_address(), run.token, order.team_id, order.project_id, run.signals.stop());
    const std::string prefix = name_prefix(order.user_id);
    remove_old_sandboxes(api, prefix);
    // Has to come before the state folder is moved into the sandbox object.
    prune_results(state);
    Sandbox sandbox(api, prefix + random_hex(6), order.root, std::move(state), true);
    sandbox.vcpus = order.vcpus;
    if (auto made = sandbox.create_isolated(std::get<NetworkRule>(profile)); !made)
        return end_before_sending(made.error(), run.signals);
    const int status = run_in(sandbox, run);
    // Failure doesn't change the command's status. The name carries the common prefix, so a later
    // run can find it once it is over and more than an hour old.
    if (auto removed = api.remove(sandbox.record.name); !removed)
        trace("sandbox", "{} stays for now: {}", sandbox.record.name, removed.error().message);
    return status;
}

}  // namespace zelk::tools::remote
