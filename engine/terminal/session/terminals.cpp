/*
 * Starts terminals and answers requests about them, whether they run in this process or have only
 * files left. run() turns errors into refusals around carry_out(), which checks the request and
 * finds the terminal: one that is live here has its claim and lease settled in one change of its
 * record, then use() acts on it; any other goes to look_back(), which mends and reads its files.
 * `live_` holds weak pointers and is guarded by `mutex_`, so a terminal lives as long as others
 * hold it. start() leaves a proof and an authority on disk, by which later claims are judged.
 */
#include "engine/terminal/session/terminals.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/path.h"
#include "base/process/identity.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/session/events.h"
#include "engine/terminal/session/keeper.h"
#include "engine/terminal/session/stored.h"

namespace zelk::terminal {
namespace {

// Milliseconds: for typing, for a change of the record, and for the end of a terminal that is
// being closed.
constexpr int64_t kToType = 20'000, kToChange = 5000, kToEnd = 2000;
// Bytes in a request, before keys are turned into what is sent. The smaller one also limits the
// text that a wait looks for.
constexpr size_t kMostText = 65'536, kMostKeys = 4096;

// A byte of a keys input is an index into this: 1 sends a tab, and 14 is refused, being one past
// the last. The order is part of what requests mean, so new keys belong at the end.
constexpr std::string_view kKeys[] = {"\r",      "\t",     "\x1b",    "\x7f",   "\x1b[3~",
                                      "\x1b[2~", "\x1b[A", "\x1b[B",  "\x1b[D", "\x1b[C",
                                      "\x1b[H",  "\x1b[F", "\x1b[5~", "\x1b[6~"};

// The right that an action needs, as a bit to test against what authorize() grants. Starting has
// none of its own and counts as reading.
uint16_t control_for(Operation action) {
    switch (action) {
        case Operation::screen: return can_screen;
        case Operation::write: return can_write;
        case Operation::wait: return can_wait;
        case Operation::inspect: return can_inspect;
        case Operation::list: return can_list;
        case Operation::resize: return can_resize;
        case Operation::signal: return can_signal;
        case Operation::close: return can_close;
        case Operation::start:
        case Operation::read: break;
    }
    return can_read;
}

// Goes by the names of errors. A name that isn't listed here, such as one from the file system,
// reaches the caller as invalid_request, so a new kind of refusal needs its entry.
ErrorCode refusal_of(const Error& error) {
    const std::string_view name = error.name;
    if (name == "Cancelled") return ErrorCode::cancelled;
    if (name == "CapacityExceeded") return ErrorCode::capacity_exceeded;
    if (is_one_of(name, {"InvalidCursor", "MissingJournalSegment", "CorruptJournalSegment"}))
        return ErrorCode::cursor_gap;
    if (is_one_of(name, {"PrincipalMismatch", "InvalidAuthorityRecord", "AuthorityRevoked",
                         "StaleAuthorityGeneration", "ActorRoleMismatch", "InvalidHolderProof",
                         "InvalidAuthorityClaim", "OwnerCatalogAuthorityNotFound", "ControlDenied",
                         "OwnerCatalogProofNotFound", "InvalidPrincipal", "InvalidAuthorityGeneration",
                         "MissingTerminalAuthority", "AuthorityNotFound"}))
        return ErrorCode::authority_denied;
    if (name == "TerminalAuthorityRetired") return ErrorCode::authority_retired;
    if (name == "LeaseConflict") return ErrorCode::lease_conflict;
    if (name.starts_with("Screen")) return ErrorCode::screen_unavailable;
    if (name == "InvalidLifecycle" || name == "ProcessIdentityUnavailable")
        return ErrorCode::invalid_lifecycle;
    if (is_one_of(name, {"TerminalSessionNotFound", "TerminalRecordNotFound"}))
        return ErrorCode::session_not_found;
    if (name == "TerminalSessionLost") return ErrorCode::session_lost;
    return ErrorCode::invalid_request;
}

// The number alone isn't enough, since the system gives it to another process later; the identity
// must match too. A claim without a process owns nothing.
bool is_owner(const TerminalRecord& record, const Claim& claim) {
    return claim.process && record.takeover_owner_pid == std::to_string(claim.process->pid) &&
           record.takeover_owner_process_token == claim.process->identity;
}

// A person whose process has gone types no more.
void expire_takeover(TerminalRecord& record) {
    if (record.attention.write_lease != LeaseHolder::human || !record.takeover_owner_pid) return;
    const pid_t pid = static_cast<pid_t>(std::strtol(record.takeover_owner_pid->c_str(), nullptr, 10));
    const auto same = same_process(pid, record.takeover_owner_process_token.value_or(""));
    // Only a certain no ends the takeover. If nobody can tell, the person keeps the terminal.
    if (same == SameProcess::yes || same == SameProcess::unknown) return;
    trace("terminal_host", "{}: who had taken it over is gone", record.session_id);
    record.attention = {};
    record.takeover_owner_pid.reset();
    record.takeover_owner_process_token.reset();
}

// Who types next. LeaseConflict.
Result<void> take_lease(TerminalRecord& record, const Claim& claim, bool has_it) {
    // `has_it` means that the caller counts on holding the lease already. An agent that says so
    // while nobody holds it gets LeaseConflict; without it, the free lease becomes the agent's.
    // Neither takes it from the other side.
    const bool human = claim.actor == Actor::human;
    const LeaseHolder own = human ? LeaseHolder::human : LeaseHolder::agent;
    LeaseHolder& holder = record.attention.write_lease;
    if (holder != own && (has_it || holder != LeaseHolder::none)) return fail("LeaseConflict");
    // Two people are told apart by their processes: the lease of one isn't renewed by another.
    if (human && holder == own && !is_owner(record, claim)) return fail("LeaseConflict");
    holder = own;
    if (!human) return {};
    if (!claim.process) return fail("InvalidAuthorityClaim");
    // The process is noted so that expire_takeover() can free the terminal when it is gone. An
    // agent's lease leaves the attention as it was.
    record.attention.attention = AttentionMode::user_takeover;
    record.takeover_owner_pid = std::to_string(claim.process->pid);
    record.takeover_owner_process_token = claim.process->identity;
    return {};
}

// Giving back what nobody holds succeeds, so it may be repeated. The other side's lease, or that
// of another person, is a conflict.
Result<void> give_back(TerminalRecord& record, const Claim& claim) {
    const bool human = claim.actor == Actor::human;
    const LeaseHolder own = human ? LeaseHolder::human : LeaseHolder::agent;
    if (record.attention.write_lease != own)
        return record.attention.write_lease == LeaseHolder::none ? Result<void>() : fail("LeaseConflict");
    if (human && !is_owner(record, claim)) return fail("LeaseConflict");
    record.attention = {};
    record.takeover_owner_pid.reset();
    record.takeover_owner_process_token.reset();
    return {};
}

// Without a termination the kind stays at its default; callers that need to tell a lost terminal
// from a running one look further themselves.
Outcome outcome_of(const TerminalRecord& record) {
    if (!record.termination) return {};
    return {record.termination->by_signal ? Outcome::Kind::signal : Outcome::Kind::exited,
            record.termination->value};
}

// What is sent for named keys and for letters with Ctrl. InvalidWritePayload.
Result<std::string> input_bytes(const Request::Input& input) {
    using Kind = Request::Input::Kind;
    const bool plain = input.kind == Kind::text || input.kind == Kind::paste;
    // The limit is on the bytes of the request. What is sent for keys can be longer, as one byte
    // may stand for a sequence of several.
    if (input.bytes.empty() || input.bytes.size() > (plain ? kMostText : kMostKeys))
        return fail("InvalidWritePayload");
    if (plain) return input.bytes;
    std::string sent;
    for (const char c : input.bytes) {
        const auto byte = static_cast<unsigned char>(c);
        if (input.kind == Kind::keys) {
            if (byte >= std::size(kKeys)) return fail("InvalidWritePayload");
            sent += kKeys[byte];
        } else {
            // Letters from a to z and the characters from ? to _ have a control byte, in the
            // lowest five bits: c is 0x63 and becomes 3, [ is 0x5b and becomes 0x1b. For ? that
            // would give 0x1f, so it is set apart and sends 0x7f.
            if ((c < 'a' || c > 'z') && (c < '?' || c > '_')) return fail("InvalidWritePayload");
            sent += c == '?' ? '\x7f' : static_cast<char>(c & 0x1f);
        }
    }
    return sent;
}

}  // namespace

// Looks at the request alone, before any terminal or file is touched. carry_out() relies on it:
// the id goes into file names, and the numbers go to the terminal as they are.
Result<void> check_request(const Request& request) {
    using Wait = LiveTerminal::Condition::Kind;
    if (request.action != Operation::list && !is_terminal_id(request.session_id))
        return fail("InvalidSessionId");
    // Segment 0 names no place, so there is nothing to read from.
    if (request.action == Operation::read && request.cursor.segment == 0) return fail("InvalidRawCursor");
    if (request.action == Operation::write) {
        // Input goes with every write but the one that gives the lease back, and that one must
        // have none.
        if (request.input.has_value() != (request.lease != Request::Lease::give_back))
            return fail("InvalidWritePayload");
        // The result is dropped; this is only for the error. A wrong key is thus refused before
        // the lease changes hands.
        if (request.input) TRY(input_bytes(*request.input));
    }
    if (request.action == Operation::wait) {
        const auto& until = request.until;
        if ((until.kind == Wait::quiet && until.quiet_ms == 0) ||
            (until.kind == Wait::text && (until.text.empty() || until.text.size() > kMostKeys)))
            return fail("InvalidReturnCondition");
        // A wait needs a limit of its own. Zero isn't taken to mean forever.
        if (request.ceiling_ms == 0) return fail("InvalidWaitCeiling");
    }
    if (request.action == Operation::resize &&
        !is_terminal_size(request.dimensions.columns, request.dimensions.rows))
        return fail("InvalidDimensions");
    return request.claim.secret.empty() ? fail("MissingTerminalAuthority") : Result<void>();
}

Result<std::shared_ptr<Terminals>> Terminals::open(const Folder& owner, Principal principal) {
    using Mode = Folder::Mode;
    // Comes first, so that a wrong principal is refused before any folder is opened.
    TRY(check_principal(principal));
    const Folder terminal = TRY(owner.folder("terminal", Mode::require_private, true));
    Folder state = TRY(terminal.folder("state", Mode::require_private, true));
    Folder proofs = TRY(terminal.folder("proofs", Mode::require_private, true));
    const std::string path = TRY(owner.path());
    return std::shared_ptr<Terminals>(
        new Terminals(std::make_shared<Disk>(std::move(state), std::string(parent_path(path))),
                      std::move(proofs), std::move(principal)));
}

Result<std::shared_ptr<LiveTerminal>> Terminals::start(Start start) {
    if (start.tmux) return fail("UnsupportedBackend");
    const Dimensions size = start.dimensions;
    auto live = TRY(LiveTerminal::open(start.id, size.columns, size.rows));
    // Copied here, as is the folder for the grant below, because Keeper::begin() gets `start`
    // taken apart by moves.
    const std::string id = start.id;
    Grant grant{.principal = principal_};
    grant.principal.cwd = start.cwd;
    auto keeper = TRY(Keeper::begin(disk_, {.id = std::move(start.id),
                                            .owner = principal_.durable_session_id,
                                            .shell = std::move(start.shell),
                                            .cwd = std::move(start.cwd),
                                            .command = std::move(start.command),
                                            .timeout_ms = start.timeout_ms,
                                            .dimensions = size}));
    // They outlive this process. What a power failure may take of them is not worth a wait for the disk.
    const Secret secret = new_holder_secret();
    // The proof is written before the authority: from it authority_of() can make a lost authority
    // anew.
    TRY(write_proof(proofs_, proof_name(id), secret, false));
    auto authority = std::make_shared<const Authority>(grant_to(*keeper->record(), std::move(grant), secret));
    TRY(write_authority(disk_->state(), *authority, false));
    // Handed over before `live_` knows the terminal, so that find() gives nobody one that has no
    // keeper yet.
    live->keep(std::move(keeper));
    std::lock_guard lock(mutex_);
    // Terminals that nobody holds any more leave their entries behind; each start sweeps them out.
    std::erase_if(live_, [](const auto& each) { return each.second.terminal.expired(); });
    live_[id] = {live, std::move(authority)};
    return live;
}

// Gives a copy, so the mutex isn't held while the terminal is used. An unknown id gives an empty
// one, whose pointer locks to null just as that of an ended terminal does.
Terminals::Running Terminals::find(std::string_view id) const {
    std::lock_guard lock(mutex_);
    auto found = live_.find(id);
    return found == live_.end() ? Running() : found->second;
}

// Makes the claim with which this process speaks for an actor. It carries the authority generation
// of the moment, so it has to be made anew when the terminal has passed to somebody else.
Result<Claim> Terminals::claim(std::string_view id, Actor actor) {
    const auto live = find(id).terminal.lock();
    const TerminalRecord record = live ? *live->record() : TRY(read_record(disk_->state(), id));
    Claim claim{.principal = principal_,
                .actor = actor,
                .generation = record.authority_generation,
                .process = ProcessClaim{getpid(), TRY(process_identity(getpid()))}};
    // The folder belongs to the terminal, not to this process: start() put the same one into the
    // grant.
    claim.principal.cwd = record.cwd;
    // An agent shows the proof of this one terminal. A person shows a secret that is found by
    // principal and actor, whichever terminal it is for.
    if (actor == Actor::agent)
        claim.secret = TRY(read_proof(proofs_, proof_name(id)));
    else
        claim.secret = TRY(own_side(disk_->state(), proofs_, principal_, actor));
    return claim;
}

// The result isn't judged here but handed to authorize() as it is, error or not. Agents have no
// side to check.
Result<void> Terminals::side_of(const Claim& claim) const {
    return claim.actor == Actor::human ? check_side(disk_->state(), claim) : Result<void>();
}

Reply Terminals::run(const Request& request, const Cancel& cancel) {
    auto answer = carry_out(request, cancel);
    if (answer) return *std::move(answer);
    trace("terminal_host", "{}: refused: {}", request.session_id, answer.error().name);
    std::optional<std::string> id;
    // The id in a refusal is left out if it isn't one, since check_request() may have refused just
    // that.
    if (is_terminal_id(request.session_id)) id = request.session_id;
    return Failure{.action = request.action, .code = refusal_of(answer.error()), .session_id = std::move(id)};
}

Result<Answer> Terminals::carry_out(const Request& request, const Cancel& cancel) {
    TRY(check_request(request));
    if (request.action == Operation::list) return list(request);
    const Running running = find(request.session_id);
    const auto live = running.terminal.lock();
    // The pointer is held from here on, so the terminal can't go away in the middle of the
    // request.
    if (!live) return look_back(request);
    // Read from the files beforehand, so the change below has only to weigh the result.
    const auto side = side_of(request.claim);
    uint16_t controls = 0;
    // Together with the lease: nobody else gets the terminal in between.
    const auto allowed = live->change(
        [&](TerminalRecord& record) -> Result<void> {
            // Comes before the lease is looked at, or a person whose process is gone would still
            // keep others from typing.
            expire_takeover(record);
            // Kept outside the change as well, for next_actions() at the end.
            controls = TRY(authorize(*running.authority, record, request.claim, side));
            if (!(controls & control_for(request.action))) return fail("ControlDenied");
            if (request.action != Operation::write) {
                // A takeover keeps other people from acting on the terminal in any way, reading
                // included. Agents are stopped by it only when they write; for the rest their
                // controls decide.
                const bool taken = record.attention.write_lease == LeaseHolder::human;
                return taken && request.claim.actor == Actor::human && !is_owner(record, request.claim)
                           ? fail("LeaseConflict")
                           : Result<void>();
            }
            if (request.lease == Request::Lease::give_back) return give_back(record, request.claim);
            return take_lease(record, request.claim, request.lease == Request::Lease::have);
        },
        Deadline::in_ms(kToChange), cancel);
    if (!allowed) return std::unexpected(allowed.error());
    Answer answer = TRY(use(request, *live, cancel));
    // Taken after the action, so the answer shows the terminal as it is now, for example with its
    // new size or closed.
    answer.session = *live->record();
    answer.next_actions = next_actions(controls, request.claim.actor, answer.session);
    return answer;
}

// Acts on a terminal that is live here. Claim, controls and lease were settled by carry_out()
// before, and nothing here asks again, so it mustn't be called without that.
Result<Answer> Terminals::use(const Request& request, LiveTerminal& live, const Cancel& cancel) {
    // In the order of the request's signals, whose numbers are used as the index below.
    constexpr int kSignals[] = {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGKILL};
    Answer answer;
    switch (request.action) {
        case Operation::read:
            answer.output = TRY(read_output(disk_->state(), *live.record(), request.cursor));
            break;
        case Operation::screen: answer.screen = live.picture(); break;
        case Operation::write: {
            // Giving the lease back was already done in the change.
            if (!request.input) break;
            const std::string bytes = TRY(input_bytes(*request.input));
            // `taken` counts bytes sent, the answer counts bytes of the request. Of 10 letters
            // with 4 taken, 4 are accepted. Of one key that sends 3 bytes with 2 taken, min(2, 0)
            // leaves none.
            const size_t taken = TRY(live.type(bytes, Deadline::in_ms(kToType), cancel)),
                         size = request.input->bytes.size();
            // A key that is half there isn't.
            answer.accepted_bytes = taken == bytes.size() ? size : std::min(taken, size - 1);
            break;
        }
        case Operation::wait: {
            // Capped before the cast, at about 24 days; a larger number from the request would not
            // survive the conversion to a signed one.
            const auto ceiling = static_cast<int64_t>(std::min<uint64_t>(request.ceiling_ms, INT32_MAX));
            auto met = live.wait(request.until, Deadline::in_ms(ceiling), cancel);
            using Kind = Outcome::Kind;
            // Running out of time and being cancelled are outcomes of a wait, not refusals. Only
            // other errors end the request.
            if (!met && met.error() != "Timeout" && met.error() != "Cancelled")
                return std::unexpected(met.error());
            // An end that is on record goes before all else: if the program exited while the wait
            // ran out, the answer tells of the exit, not of the ceiling.
            answer.outcome = outcome_of(*live.record());
            if (answer.outcome.kind == Kind::exited || answer.outcome.kind == Kind::signal) break;
            // The wait came back without its condition, and the record has no termination either:
            // the terminal is gone, and nobody knows how it ended.
            if (met && !*met) return fail("TerminalSessionLost");
            answer.outcome.kind = !met ? (met.error() == "Cancelled" ? Kind::cancelled : Kind::safety_ceiling)
                                  : request.until.kind == LiveTerminal::Condition::Kind::runs
                                      ? Kind::started
                                      : Kind::condition_met;
            break;
        }
        case Operation::resize:
            TRY(live.resize(request.dimensions.columns, request.dimensions.rows, Deadline::in_ms(kToChange),
                            cancel));
            break;
        case Operation::signal:
            if (!live.signal(kSignals[static_cast<int>(request.signal)])) return fail("InvalidLifecycle");
            break;
        case Operation::close: {
            // A running terminal is closed only if the request says that it may be killed.
            if (is_live(live.record()->lifecycle) && !request.kills) return fail("InvalidLifecycle");
            // The result doesn't matter, as the program may have ended by itself by now. The wait
            // that follows decides.
            if (request.kills) (void)live.signal(SIGKILL);
            TRY(live.wait({.kind = LiveTerminal::Condition::Kind::ended}, Deadline::in_ms(kToEnd), cancel));
            // After the end has been seen and before the close: writes still under way are let
            // through first, so that close_record() works on settled files.
            disk_->settle();
            TRY(live.change(
                [&](TerminalRecord& record) {
                    return close_record(disk_->state(), record, sha256(request.claim.secret.reveal()),
                                        wall_ms());
                },
                Deadline::in_ms(kToChange), cancel));
            break;
        }
        case Operation::start:
        case Operation::inspect:
        case Operation::list: break;
    }
    return answer;
}

// A power failure may have taken the file, or what stood in it: it is made anew of the secret's own.
Result<Authority> Terminals::authority_of(const TerminalRecord& record) const {
    auto stored = read_authority(disk_->state(), record.session_id);
    // Only a missing or unreadable authority is made anew. Other errors are passed on, as they
    // don't show that the file is lost.
    if (stored || !is_one_of(stored.error().name, {"AuthorityNotFound", "InvalidAuthorityRecord"}))
        return stored;
    const Secret secret = TRY(read_proof(proofs_, proof_name(record.session_id)));
    Grant grant{.principal = principal_};
    // The same grant that start() makes: this principal with the terminal's own folder. A claim
    // from claim() therefore fits it as before.
    grant.principal.cwd = record.cwd;
    Authority authority = grant_to(record, std::move(grant), secret);
    TRY(write_authority(disk_->state(), authority));
    trace("terminal_host", "{}: AuthorityRecordReconciled", record.session_id);
    return authority;
}

// Another process had it, or has it: its files say what there is to say.
Result<Answer> Terminals::look_back(const Request& request) {
    // Both need the running terminal itself, which isn't in this process.
    if (request.action == Operation::resize || request.action == Operation::signal)
        return fail("TerminalSessionNotFound");
    disk_->settle();  // one that ended just now
    // If another process still runs it, the record comes back untouched and live. It can then be
    // read and inspected, but the cases below refuse to write, wait or close.
    auto mended = mend(disk_->state(), request.session_id);
    if (!mended) return fail("TerminalSessionNotFound");
    TerminalRecord& record = mended->record;
    const Authority authority = TRY(authority_of(record));
    // Asked of the mended record, so a lease that a dead process held is already free.
    const uint16_t controls = TRY(authorize(authority, record, request.claim, side_of(request.claim)));
    if (!(controls & control_for(request.action))) return fail("ControlDenied");
    Answer answer;
    switch (request.action) {
        case Operation::read: answer.output = TRY(read_output(disk_->state(), record, request.cursor)); break;
        case Operation::screen: {
            answer.screen = LiveTerminal::Picture::of(TRY(recover_screen(disk_->state(), record)));
            break;
        }
        case Operation::wait:
            // Nothing more will happen here, so the only wait with an answer is the one for an end
            // that has come.
            if (request.until.kind != LiveTerminal::Condition::Kind::ended || is_live(record.lifecycle))
                return fail("TerminalSessionNotFound");
            // Ended without a termination, as mend() leaves a terminal whose process died.
            if (!record.termination) return fail("TerminalSessionLost");
            answer.outcome = outcome_of(record);
            break;
        case Operation::write:
            // Nobody can type here any more, but an ended terminal may still have its lease given
            // back.
            if (request.input || is_live(record.lifecycle)) return fail("TerminalSessionNotFound");
            TRY(give_back(record, request.claim));
            TRY(write_record(disk_->state(), record));
            break;
        case Operation::close:
            if (is_live(record.lifecycle)) return fail("TerminalSessionNotFound");
            TRY(close_record(disk_->state(), record, sha256(request.claim.secret.reveal()), wall_ms()));
            break;
        default: break;
    }
    // Has to come before the record is moved into the answer.
    answer.next_actions = next_actions(controls, request.claim.actor, record);
    answer.session = std::move(record);
    return answer;
}

// Checks the side of the claim whoever the actor is, since there is no single terminal whose
// authority could be asked.
Result<Answer> Terminals::list(const Request& request) {
    TRY(check_side(disk_->state(), request.claim));
    if (request.claim.principal.durable_session_id != principal_.durable_session_id)
        return fail("PrincipalMismatch");
    disk_->settle();
    Answer answer;
    for (const std::string& id : TRY(stored_terminals(disk_->state()))) {
        // A live terminal's own record is newer than its file. The others are mended on the way,
        // so listing can change files too; one whose record can't be read is left out without
        // failing the list.
        const auto live = find(id).terminal.lock();
        std::optional<TerminalRecord> record;
        if (live)
            record = *live->record();
        else if (auto mended = mend(disk_->state(), id))
            record = std::move(mended->record);
        if (!record || (request.only && record->lifecycle != *request.only)) continue;
        answer.sessions.push_back(*std::move(record));
    }
    return answer;
}

}  // namespace zelk::terminal
