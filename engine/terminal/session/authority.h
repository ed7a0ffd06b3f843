#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "engine/terminal/session/record.h"

// Who may do what with a terminal. It has two sides, the agent that started it and the person whose agent
// that is. Each proves itself by 32 secret bytes, of which files keep only digests.
namespace zelk::terminal {

enum class Role { interactive, headless, acp };
enum class Actor { human, agent };

struct Principal {  // an agent's session, as it was started
    std::string profile_user{}, durable_session_id{}, workspace_root{}, cwd{};
    Role role{};
    bool operator==(const Principal&) const = default;
};
std::string profile_user();  // "uid-1000"

struct ProcessClaim {
    pid_t pid{};
    std::string identity{};
    bool operator==(const ProcessClaim&) const = default;
};
struct Claim {  // what a caller presents
    Principal principal{};
    Actor actor{};
    Secret secret{};
    AuthorityGeneration generation{};
    std::optional<ProcessClaim> process{};
};

// Operations that a grant allows, as bits.
enum Control : uint16_t {
    can_read = 1,
    can_screen = 2,
    can_write = 4,
    can_wait = 8,
    can_monitor = 16,
    can_inspect = 32,
    can_list = 64,
    can_resize = 128,
    can_signal = 256,
    can_close = 512
};
inline constexpr uint16_t kAllControls = 1023;

struct Grant {
    Principal principal{};
    Actor actor = Actor::agent;
    uint16_t controls = kAllControls;
    AuthorityGeneration generation{};
    bool operator==(const Grant&) const = default;
};
struct Authority {  // authority-ID.json
    std::string session_id{};
    Grant grant{};
    Digest verifier{};  // of the secret, and of what it is for
    bool revoked{};
};

// InvalidPrincipal, InvalidSessionId
Result<void> check_principal(const Principal& principal);
// 32 random bytes.
Secret new_holder_secret();
Authority grant_to(const TerminalRecord& record, Grant grant, const Secret& secret);

// Safe from a power failure only with `sync`.
Result<void> write_authority(const Folder& state, const Authority& authority, bool sync = true);
// AuthorityNotFound, TerminalAuthorityRetired, InvalidAuthorityRecord
Result<Authority> read_authority(const Folder& state, std::string_view id);

// A secret's own file, for a later process of the same session. HolderProofNotFound, InvalidHolderProof.
Result<void> write_proof(const Folder& proofs, const std::string& name, const Secret& secret,
                         bool sync = true);
Result<Secret> read_proof(const Folder& proofs, const std::string& name);
inline std::string proof_name(std::string_view id) { return "proof-" + std::string(id) + ".bin"; }

// The person's side: one secret for all terminals of a session. Made when it is first asked for.
// PrincipalMismatch, InvalidHolderProof, and errors of files.
Result<Secret> own_side(const Folder& state, const Folder& proofs, const Principal& principal, Actor actor);
Result<void> check_side(const Folder& state, const Claim& claim);  // OwnerCatalogAuthorityNotFound

// What the claim allows with this terminal; `side`: what check_side() says of a person's. AuthorityRevoked,
// InvalidAuthorityGeneration, InvalidAuthorityClaim, PrincipalMismatch, ActorRoleMismatch,
// StaleAuthorityGeneration, InvalidHolderProof.
Result<uint16_t> authorize(const Authority& authority, const TerminalRecord& record, const Claim& claim,
                           const Result<void>& side);

// What can be done next, by who holds the terminal and how it stands.
uint16_t next_actions(uint16_t controls, Actor actor, const TerminalRecord& record);

}  // namespace zelk::terminal
