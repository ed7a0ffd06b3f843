/*
 * Decides what a caller may do with a terminal, and keeps the records that decision rests on.
 * grant_to() ties a grant to a secret by a digest, write_authority() and read_authority() store
 * the result, and authorize() computes the digest again from the secret that a claim presents. A
 * person's side goes another way: own_side() makes or finds the secret of a whole session,
 * check_side() tests a claim against its catalog record, and authorize() takes that outcome as an
 * argument. The describe() templates give each record one list of fields for both reading and
 * writing, told apart by Fields::kWrites.
 */
#include "engine/terminal/session/authority.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/process/identity.h"
#include "engine/terminal/session/record_fields.h"

namespace zelk::terminal {

template <>
struct Words<Role> {
    // These words are also hashed by holder_proof() and side_proof(). Renaming one would make
    // digests that are already stored stop matching.
    static constexpr auto words = enum_words<Role>(
        {{Role::interactive, "interactive"}, {Role::headless, "headless"}, {Role::acp, "acp"}});
};
template <>
struct Words<Actor> {
    static constexpr auto words = enum_words<Actor>({{Actor::human, "human"}, {Actor::agent, "agent"}});
};

template <typename Fields>
void describe(Fields& f, In<Fields, Principal>& principal) {
    // Principal has no such fields: both are written as constants, and a record that says anything
    // else is refused on reading. holder_proof() hashes the same two words.
    std::string backend = "native", lifetime = "session";
    f("profile_user", principal.profile_user);
    f("durable_session_id", principal.durable_session_id);
    f("workspace_root", principal.workspace_root);
    f("cwd", principal.cwd);
    f("transport_role", principal.role);
    f("backend", backend);
    f("lifetime", lifetime);
    if constexpr (!Fields::kWrites)
        if (backend != "native" || lifetime != "session") f.refuse();
}

// Each operation that a grant can allow, by its bit.
static constexpr std::string_view kControls[] = {"read",    "screen", "write",  "wait",   "monitor",
                                                 "inspect", "list",   "resize", "signal", "close"};

// A type of its own, so that the mask is stored as an object with one named flag for each
// operation instead of a bare number.
struct Bits {
    uint16_t controls{};
};
template <typename Fields>
void describe(Fields& f, In<Fields, Bits>& bits) {
    // The place in kControls is the bit's number, so its order must follow Control: "write" at
    // place 2 is can_write, 4, and "resize" at place 7 is can_resize, 128.
    for (size_t i = 0; i < std::size(kControls); ++i) {
        bool on = bits.controls >> i & 1;
        f(kControls[i], on);
        // Reading only ever adds bits, so the caller has to start from an empty mask.
        if constexpr (!Fields::kWrites) bits.controls = static_cast<uint16_t>(bits.controls | on << i);
    }
}

// Has no fields. It only gives the list "repeated_probes" an element type; the list is written
// empty, and what is read into it is dropped.
struct NoProbe {
    bool operator==(const NoProbe&) const = default;
};
template <typename Fields>
void describe(Fields&, In<Fields, NoProbe>&) {}

template <typename Fields>
void describe(Fields& f, In<Fields, Grant>& grant) {
    Bits bits{grant.controls};
    // A fresh Grant allows everything by default. Without this reset a flag stored as false could
    // not take its bit away, since the reader only sets bits.
    if constexpr (!Fields::kWrites) bits = {};
    std::vector<NoProbe> probes;
    f("principal", grant.principal);
    f("actor", grant.actor);
    f("controls", bits);
    f("generation", grant.generation);
    f("repeated_probes", probes);
    if constexpr (!Fields::kWrites) grant.controls = bits.controls;
}

namespace {

// In bytes: 32 for a secret, 1 MiB for a stored record, 4096 for one text of a principal.
constexpr size_t kSecret = 32, kMostRecord = 1 << 20, kMostText = 4096;

// The default version is the one that read_stored() demands. write_authority() passes its 3 by
// hand, so the two must change together.
struct StoredAuthority {
    uint16_t schema_version = 3;
    Authority authority{};
};
template <typename Fields>
void describe(Fields& f, In<Fields, StoredAuthority>& stored) {
    auto& authority = stored.authority;
    f("schema_version", stored.schema_version);
    f("session_id", authority.session_id);
    f("grant", authority.grant);
    f("verifier", authority.verifier);
    f("revoked", authority.revoked);
}

struct SideOf {  // without the folder in which one terminal runs
    std::string profile_user{}, durable_session_id{}, workspace_root{};
    Role role{};
    bool operator==(const SideOf&) const = default;
};
template <typename Fields>
void describe(Fields& f, In<Fields, SideOf>& side) {
    f("profile_user", side.profile_user);
    f("durable_session_id", side.durable_session_id);
    f("workspace_root", side.workspace_root);
    f("transport_role", side.role);
}
// Like StoredAuthority, its default version is what read_stored() compares with, and own_side()
// writes the same 2 by hand.
struct StoredSide {
    uint16_t schema_version = 2;
    SideOf principal{};
    Actor actor{};
    Digest verifier{};
};
template <typename Fields>
void describe(Fields& f, In<Fields, StoredSide>& stored) {
    f("schema_version", stored.schema_version);
    f("principal", stored.principal);
    f("actor", stored.actor);
    f("verifier", stored.verifier);
}

// Principals that differ only in cwd give the same side, and with it the same key, lock and
// secret.
SideOf side_of(const Principal& principal) {
    return {principal.profile_user, principal.durable_session_id, principal.workspace_root, principal.role};
}

// Texts with their lengths before them: no two lists of them are the same bytes.
void append_number(std::string& out, uint64_t value) {
    // Lowest byte first, whatever the machine's own order: 258 becomes 02 01 and six zero bytes. A
    // change here would alter all digests that include a length or a generation.
    for (int i = 0; i < 8; ++i) out += static_cast<char>(value >> (8 * i) & 0xff);
}
void append_text(std::string& out, std::string_view text) {
    append_number(out, text.size());
    out += text;
}

// The digest covers the secret and the whole grant: generation, actor, principal and controls. If
// a stored grant is edited, say with one more control bit, its verifier no longer matches. The
// label and the zero byte after it keep this digest apart from those made for other uses.
Digest holder_proof(std::string_view secret, const Grant& grant) {
    std::string text("zelk-terminal-holder-proof-v1");
    text += '\0';
    text += secret;
    append_number(text, grant.generation.value);
    text.append(Words<Actor>::words[grant.actor]).append(Words<Role>::words[grant.principal.role]);
    text += "nativesession";
    for (const std::string* each : {&grant.principal.profile_user, &grant.principal.durable_session_id,
                                    &grant.principal.workspace_root, &grant.principal.cwd})
        append_text(text, *each);
    append_number(text, grant.controls);
    const Digest digest = sha256(text);
    wipe(text);
    return digest;
}

// The same scheme for a side, which has neither cwd, generation nor controls. The label tells the
// uses apart, so a file's key and its verifier are different digests of the same side.
Digest side_proof(std::string_view label, std::string_view secret, const SideOf& side, Actor actor) {
    std::string text(label);
    text += '\0';
    text += secret;
    text.append(Words<Actor>::words[actor]).append(Words<Role>::words[side.role]);
    for (const std::string* each : {&side.profile_user, &side.durable_session_id, &side.workspace_root})
        append_text(text, *each);
    const Digest digest = sha256(text);
    wipe(text);
    return digest;
}
// Gives a name of fixed length with no slashes, however long the workspace path is. No secret goes
// in, so check_side() can find the record from the claim's principal and actor alone.
std::string side_key(const SideOf& side, Actor actor) {
    return hex(side_proof("zelk-terminal-owner-catalog-key-v2", {}, side, actor));
}
constexpr std::string_view kSideProof = "zelk-terminal-owner-catalog-proof-v2";

bool same(const Digest& a, const Digest& b) {  // in constant time
    unsigned difference = 0;
    // Differences are gathered over all bytes rather than stopping at the first, so the time taken
    // doesn't tell how much of a guess was right.
    for (size_t i = 0; i < a.size(); ++i) difference |= static_cast<unsigned>(a[i] ^ b[i]);
    return difference == 0;
}

bool is_secret(const Secret& secret) {
    const std::string_view bytes = secret.reveal();
    return bytes.size() == kSecret && std::ranges::any_of(bytes, [](char c) { return c != 0; });
}

// A zero byte is refused because it would end the text early wherever it is handed on as a C
// string, such as a path.
bool is_plain_text(std::string_view text) {
    return !text.empty() && text.size() <= kMostText && !text.contains('\0');
}

// `missing` is the error for a file that isn't there, so that each caller can tell absence from
// damage; own_side() depends on that difference.
template <typename T>
Result<T> read_stored(const Folder& folder, const std::string& name, std::string_view missing) {
    auto text = read_file(folder, name, kMostRecord, true);
    if (!text && text.error() == "FileNotFound") return fail(missing);
    if (!text) return std::unexpected(text.error());
    const auto document = json::Document::parse(*std::move(text), {.refuse_duplicates = true});
    if (!document) return fail("InvalidAuthorityRecord");
    T stored;
    const auto schema = (*document)["schema_version"].unsigned_();
    // Compared before the fields are read, so that a record of another version is reported as
    // retired and not as invalid. With 3 expected, a 2 ends here; a version that is absent or no
    // number is left to FieldReader.
    if (schema && *schema != stored.schema_version) return fail("TerminalAuthorityRetired");
    if (!FieldReader::read(document->root(), stored)) return fail("InvalidAuthorityRecord");
    return stored;
}

}  // namespace

std::string profile_user() { return "uid-" + std::to_string(getuid()); }

Result<void> check_principal(const Principal& principal) {
    if (!is_terminal_id(principal.durable_session_id)) return fail("InvalidSessionId");
    if (!is_plain_text(principal.profile_user) || !is_plain_text(principal.workspace_root) ||
        !principal.workspace_root.starts_with('/'))
        return fail("InvalidPrincipal");
    return {};
}

Secret new_holder_secret() { return Secret::take(random_bytes(kSecret)); }

Authority grant_to(const TerminalRecord& record, Grant grant, const Secret& secret) {
    // The generation is part of the digest, so it must be set before holder_proof() runs. What the
    // caller had put there is overwritten.
    grant.generation = record.authority_generation;
    const Digest verifier = holder_proof(secret.reveal(), grant);
    return {record.session_id, std::move(grant), verifier, false};
}

Result<void> write_authority(const Folder& state, const Authority& authority, bool sync) {
    return replace_file(state, "authority-" + authority.session_id + ".json",
                        to_json(StoredAuthority{3, authority}), {.sync = sync});
}

Result<Authority> read_authority(const Folder& state, std::string_view id) {
    auto stored = TRY(
        read_stored<StoredAuthority>(state, "authority-" + std::string(id) + ".json", "AuthorityNotFound"));
    // The record must name the terminal it was looked up by, so a file copied to another
    // terminal's name is refused.
    if (stored.authority.session_id != id) return fail("InvalidAuthorityRecord");
    return std::move(stored.authority);
}

Result<void> write_proof(const Folder& proofs, const std::string& name, const Secret& secret, bool sync) {
    if (!is_secret(secret)) return fail("InvalidHolderProof");
    return replace_file(proofs, name, secret.reveal(), {.sync = sync});
}

Result<Secret> read_proof(const Folder& proofs, const std::string& name) {
    // One byte more than a secret has: a file of 33 bytes is read and then turned down by
    // is_secret(), instead of passing as its first 32.
    auto bytes = read_file(proofs, name, kSecret + 1, true);
    if (!bytes && bytes.error() == "FileNotFound") return fail("HolderProofNotFound");
    if (!bytes) return std::unexpected(bytes.error());
    Secret secret = Secret::take(*std::move(bytes));
    if (!is_secret(secret)) return fail("InvalidHolderProof");
    return secret;
}

Result<Secret> own_side(const Folder& state, const Folder& proofs, const Principal& principal, Actor actor) {
    constexpr int64_t kPatience = 2000;
    TRY(check_principal(principal));
    const SideOf side = side_of(principal);
    const std::string key = side_key(side, actor), name = "catalog-authority-" + key + ".json";
    // Held until the return. Without it two processes that ask at once could both find no record
    // and make two secrets, and the proof of one could end up beside the record of the other.
    const auto lock = TRY(FileLock::take(state, "catalog-" + key + ".lock", Deadline::in_ms(kPatience)));
    auto stored = read_stored<StoredSide>(state, name, "OwnerCatalogAuthorityNotFound");
    // Only absence leads to a new secret. A damaged or retired record is reported, as replacing it
    // would void the secret that others may already hold.
    if (!stored && stored.error() != "OwnerCatalogAuthorityNotFound") return std::unexpected(stored.error());
    if (!stored) {
        Secret secret = new_holder_secret();
        // The proof goes first. If the process stops before the record is written, the next call
        // finds no record and starts again; in the other order it would find a record without its
        // proof and fail each time.
        TRY(write_proof(proofs, "catalog-proof-" + key, secret));
        TRY(replace_file(
            state, name,
            to_json(StoredSide{2, side, actor, side_proof(kSideProof, secret.reveal(), side, actor)}) +
                "\n"));
        return secret;
    }
    auto secret = read_proof(proofs, "catalog-proof-" + key);
    if (!secret)
        return fail(secret.error() == "HolderProofNotFound" ? "OwnerCatalogProofNotFound"
                                                            : secret.error().name);
    // Record and proof are separate files, so they are checked to belong together before the
    // secret is handed out.
    if (!same(stored->verifier, side_proof(kSideProof, secret->reveal(), side, actor)))
        return fail("InvalidHolderProof");
    return secret;
}

Result<void> check_side(const Folder& state, const Claim& claim) {
    TRY(check_principal(claim.principal));
    if (!is_secret(claim.secret)) return fail("InvalidAuthorityClaim");
    const SideOf side = side_of(claim.principal);
    const std::string name = "catalog-authority-" + side_key(side, claim.actor) + ".json";
    const auto stored = TRY(read_stored<StoredSide>(state, name, "OwnerCatalogAuthorityNotFound"));
    // The file's name is derived from the claim, but its content must agree too, or a record lying
    // under another's name would count.
    if (stored.principal != side || stored.actor != claim.actor) return fail("PrincipalMismatch");
    if (!same(stored.verifier, side_proof(kSideProof, claim.secret.reveal(), side, claim.actor)))
        return fail("InvalidHolderProof");
    return {};
}

// Each check narrows what the later ones may assume, and the secret is compared last. The claim,
// the grant and the terminal's record must agree on principal and generation, so a newer
// generation in the record makes earlier claims stale.
Result<uint16_t> authorize(const Authority& authority, const TerminalRecord& record, const Claim& claim,
                           const Result<void>& side) {
    const Grant& grant = authority.grant;
    if (authority.revoked || record.authority_revoked) return fail("AuthorityRevoked");
    if (claim.generation.value == 0) return fail("InvalidAuthorityGeneration");
    TRY(check_principal(claim.principal));
    if (!is_secret(claim.secret) ||
        (claim.process && (claim.process->pid < 1 || !is_process_identity(claim.process->identity))))
        return fail("InvalidAuthorityClaim");
    if (claim.principal != grant.principal || record.owner_session_id != grant.principal.durable_session_id ||
        record.cwd != grant.principal.cwd)
        return fail("PrincipalMismatch");
    // A person may step in where the grant is an agent's. The reverse isn't allowed: an agent that
    // claims a person's grant gets ActorRoleMismatch.
    const bool takes_over = grant.actor == Actor::agent && claim.actor == Actor::human;
    if (claim.actor != grant.actor && !takes_over) return fail("ActorRoleMismatch");
    if (claim.generation != grant.generation || claim.generation != record.authority_generation)
        return fail("StaleAuthorityGeneration");
    if (takes_over) {
        // The person has a different secret from the agent's, so the result of check_side() stands
        // in for the comparison with authority.verifier below.
        if (!side)
            return fail(side.error() == "OwnerCatalogAuthorityNotFound" ? "ActorRoleMismatch"
                                                                        : side.error().name);
        // Never more than the agent's grant: of all controls, 1023, a person gets 2 + 4 + 128 =
        // 134.
        return static_cast<uint16_t>(grant.controls & (can_screen | can_write | can_resize));
    }
    if (!same(authority.verifier, holder_proof(claim.secret.reveal(), grant)))
        return fail("InvalidHolderProof");
    return grant.controls;
}

// Takes the granted controls and only removes from them, first by the terminal's lifecycle, then
// by who holds the write lease.
uint16_t next_actions(uint16_t controls, Actor actor, const TerminalRecord& record) {
    // As masks these are 1007, 619 and 99. A terminal that is over but not yet closed can still be
    // waited for and closed.
    constexpr uint16_t kLive = kAllControls & ~can_monitor;
    constexpr uint16_t kOver = can_read | can_screen | can_wait | can_inspect | can_list | can_close;
    constexpr uint16_t kClosed = can_read | can_screen | can_inspect | can_list;
    const uint16_t mask = is_live(record.lifecycle)               ? kLive
                          : record.lifecycle == Lifecycle::closed ? kClosed
                                                                  : kOver;
    const LeaseHolder own = actor == Actor::agent ? LeaseHolder::agent : LeaseHolder::human;
    const LeaseHolder holder = record.attention.write_lease;
    auto next = static_cast<uint16_t>(controls & mask);
    // Another's lease takes away writing alone. For an agent with all controls on a live terminal,
    // a lease held by the human turns 1007 into 1003.
    if (holder != LeaseHolder::none && holder != own) next &= static_cast<uint16_t>(~can_write);
    return next;
}

}  // namespace zelk::terminal
