#include <fmt/format.h>
#include <unistd.h>

#include "base/crypto/hash.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/shell_quote.h"
#include "engine/cli/console.h"
#include "engine/cli/mods/context.h"
#include "engine/extensions/mods/digest.h"
#include "engine/extensions/mods/summary.h"

namespace zelk::cli::mods {
namespace {

using namespace extensions::mods;
using config::mods::SourceRecord;

// --- what a session's person has seen ---

// The same files from the same place. The folder goes with the old fetches: then it's shown once more.
std::string shown_folder(const Context& context) {
    return join_path(context.mods, ".fetch/shown-" + context.session);
}
std::string shown_name(const Candidate& candidate) {
    const SourceRecord& source = candidate.fetched.source;
    return sha256_hex(fmt::format("{} {} {}", candidate.digest ? hex(*candidate.digest) : "", source.source,
                                  source.ref.value_or("")));
}

bool was_shown(const Context& context, const Candidate& candidate) {
    auto folder = Folder::open(shown_folder(context));
    return candidate.digest && folder && folder->exists(shown_name(candidate)).value_or(false);
}

Result<void> note_shown(const Context& context, const Candidate& candidate) {
    const Folder folder = TRY(Folder::open(shown_folder(context), Folder::Mode::repair_private, true));
    TRY(folder.folder(shown_name(candidate), Folder::Mode::any, true));
    return {};
}

// --- may it? ---

struct Question {
    std::string review;                    // what comes in
    std::string_view verb;                 // "Install"
    const std::string& name;               // of the mod
    std::string again;                     // how to say yes within a session
    std::string cancelled, nobody_to_ask;  // told instead of an answer
    bool shows_anyway = true;              // the review, where nobody can be asked
};
enum class Answer { yes, no, later };

Result<Answer> ask_in_session(const Context& context, const Candidate& candidate, const Question& question,
                              bool yes) {
    const bool is_known = was_shown(context, candidate);
    TRY(write_out(question.review));
    if (yes && is_known) return Answer::yes;
    TRY(note_shown(context, candidate));
    TRY(write_out("\n" + question.again + "\n"));
    return Answer::later;
}

Result<Answer> ask(const Context& context, const Candidate& candidate, const Question& question, bool yes) {
    if (context.in_session()) return ask_in_session(context, candidate, question, yes);
    if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
    const bool can_ask = is_terminal(STDIN_FILENO);
    if (yes || can_ask || question.shows_anyway) TRY(write_err(question.review));
    if (yes) return Answer::yes;
    if (can_ask) {
        TRY(write_err(fmt::format("\n{} {}? [y/N] ", question.verb, question.name)));
        const auto line = read_line(context.cancel);
        if (!line && (line.error() == "TerminalHungUp" || line.error() == "Cancelled"))
            return std::unexpected(line.error());
        if (line && is_one_of(trim(*line), {"y", "Y"})) return Answer::yes;
    }
    TRY(write_err(can_ask ? question.cancelled : question.nobody_to_ask));
    return Answer::no;
}

// --- update ---

enum class Outcome { unchanged, updated, needs_yes, failed };

class Update {
public:
    Update(const Context& context, std::string name, bool yes, bool one_of_all)
        : context_(context), name_(std::move(name)), yes_(yes), one_of_all_(one_of_all) {}

    Result<Outcome> run() {
        auto done = update();
        if (done || done.error().text.empty()) return done;
        TRY(context_.refuse("update", done.error()));
        return Outcome::failed;
    }

private:
    static std::unexpected<Error> refuse(std::string text) { return fail("NotUpdated", std::move(text)); }

    Result<void> tell(std::string alone, std::string among_others) const {
        return write_out((one_of_all_ ? name_ + ": " + among_others : std::move(alone)) + "\n");
    }

    Result<Outcome> update() {
        auto held = config::mods::hold_mod(context_.mods, name_, context_.cancel, config::mods::Which::any);
        if (!held && held.error() == "Cancelled") return std::unexpected(held.error());
        if (!held && held.error() == "Removed")
            return refuse(fmt::format("mod '{}' is not installed.", name_));
        if (!held && held.error() == "Busy")
            return refuse(fmt::format("another zelk is changing mod '{}'; try again.", name_));
        if (!held) return refuse(fmt::format("mod '{}' is broken.", printable(name_)));
        const Folder files = TRY(Folder::open((*held)->folder));
        const auto record = config::mods::read_source_record(files);
        if (!record) return refuse(fmt::format("mod '{}' has an unreadable source record.", name_));
        if (!*record) return refuse(fmt::format("mod '{}' has no saved source record.", name_));
        const SourceRecord& known = **record;
        if (known.pinned()) {
            const std::string ref = printable(*known.ref);
            TRY(tell(fmt::format("{} is pinned at {}.", name_, ref),
                     fmt::format("pinned at {}, skipped", ref)));
            return Outcome::unchanged;
        }
        const auto source = read_mod_source(known.source);
        if (!source) return refuse(fmt::format("mod '{}' has an unreadable source record.", name_));
        auto fetched = fetch_mod(context_.mods, *source, context_.cancel);
        if (!fetched && fetched.error() == "NotAFolder")
            return refuse(
                fmt::format("source folder for '{}' is missing: {}.", name_, printable(known.source)));
        if (!fetched) return std::unexpected(std::move(fetched).error());
        if (known.commit && fetched->source.commit == known.commit) {
            TRY(tell(name_ + " is already up to date.", "already up to date"));
            return Outcome::unchanged;
        }
        const Candidate candidate = TRY(check_mod(context_.mods, *std::move(fetched), context_.cancel));
        if (candidate.parts.mod->name != name_) return refuse("mod.json names a different mod.");
        const auto digest = TRY(digest_of(files));
        const auto reasons =
            reasons_to_ask(parts_of(*std::move(held)), candidate.parts, digest && digest == candidate.digest);
        if (!reasons.empty()) {
            const Answer answer = TRY(ask(context_, candidate, question(candidate, reasons), yes_));
            if (answer != Answer::yes) return answer == Answer::later ? Outcome::needs_yes : Outcome::failed;
        }
        if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        const std::string added = describe_new(config::mods::scan_contents(files), candidate.parts.contents);
        TRY(replace(context_.mods, candidate));
        TRY(tell_updated(known.commit, candidate.fetched.source.commit));
        TRY(write_out(added));
        return Outcome::updated;
    }

    Question question(const Candidate& candidate, const std::vector<std::string_view>& reasons) const {
        Question question{
            .review = describe(candidate.parts, candidate.fetched.source) + "\n",
            .verb = "Update",
            .name = name_,
            .again = fmt::format("Run /mods update {} --yes to update.", name_),
            .cancelled = one_of_all_ ? name_ + ": cancelled\n" : "Cancelled.\n",
            .nobody_to_ask = "\nCannot confirm update without a terminal. Re-run with --yes to update.\n",
            .shows_anyway = !one_of_all_};
        for (std::string_view reason : reasons) question.review += std::string(reason) + "\n";
        if (one_of_all_)
            question.nobody_to_ask = fmt::format(
                "{0}: update adds or changes what the mod runs or sends; run zelk mod update {0} --yes\n",
                name_);
        return question;
    }

    Result<void> tell_updated(const std::optional<std::string>& before,
                              const std::optional<std::string>& after) const {
        if (!after)
            return tell(fmt::format("Updated {} from folder. {}", name_, context_.applies()),
                        "updated from folder");
        const std::string change =
            fmt::format("{} -> {}", before ? before->substr(0, 7) : "unknown", after->substr(0, 7));
        return tell(fmt::format("Updated {}: {}. {}", name_, change, context_.applies()),
                    "updated " + change);
    }

    const Context& context_;
    const std::string name_;
    const bool yes_, one_of_all_;
};

}  // namespace

Result<int> run_add(const Context& context, const std::string& typed, bool yes) {
    auto add = [&]() -> Result<int> {
        ModSource source = TRY(read_mod_source(typed));
        // No shell has read a session's words.
        if (!source.git && context.in_session()) source.place = TRY(expand_home(source.place));
        Fetched fetched = TRY(fetch_mod(context.mods, source, context.cancel));
        const Candidate candidate = TRY(check_mod(context.mods, std::move(fetched), context.cancel));
        const config::mods::Manifest& manifest = candidate.parts.mod->manifest;
        const Question question{
            .review = describe(candidate.parts, candidate.fetched.source),
            .verb = "Install",
            .name = manifest.name,
            .again = fmt::format("Run /mods add {} --yes to install.", printable(shell_join({typed}))),
            .cancelled = "Cancelled.\n",
            .nobody_to_ask =
                "\nCannot confirm installation without a terminal. Re-run with --yes to install.\n"};
        const Answer answer = TRY(ask(context, candidate, question, yes));
        if (answer != Answer::yes) return answer == Answer::later ? 0 : 1;
        if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        TRY(install(context.mods, candidate));
        TRY(write_out(
            fmt::format("Installed {} ({}). {}\n", manifest.name, manifest.version, context.applies())));
        return 0;
    };
    auto status = add();
    return status ? status : context.refuse("add", status.error());
}

Result<int> run_update(const Context& context, const std::string& name, bool yes) {
    if (!name.empty()) {
        if (!config::mods::is_mod_name(name))
            return context.refuse("update",
                                  {"BadModName", fmt::format("invalid mod name '{}'.", printable(name))});
        const Outcome outcome = TRY(Update(context, name, yes, false).run());
        return outcome == Outcome::failed ? 1 : 0;
    }
    const config::mods::InstalledMods all = TRY(config::mods::list_installed(context.mods));
    if (all.mods.empty()) {
        TRY(write_out("No mods installed.\n"));
        return 0;
    }
    bool changed = false, failed = false;
    for (const config::mods::InstalledMod& mod : all.mods) {
        if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        if (context.cancel.requested()) return 1;
        const Outcome outcome = TRY(Update(context, mod.name, yes, true).run());
        changed |= outcome == Outcome::updated;
        failed |= outcome == Outcome::failed;
    }
    if (changed) TRY(write_out(std::string(context.applies()) + "\n"));
    return failed ? 1 : 0;
}

}  // namespace zelk::cli::mods
