#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "engine/config/key_files.h"
#include "engine/providers/auth/sign_in.h"
#include "engine/providers/auth/sign_out.h"
#include "engine/tui/accounts/account_lists.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {

struct Face;

// An errand about accounts, begun in one agent: the person signs in or out, or chooses provider, team or
// credential. Nothing changes until the new choice has proved to work. It is a value: whatever comes back
// later has a copy.
class Accounts {
public:
    Accounts(Face& face, AgentId agent) : face_(face), agent_(agent) {}

    // The commands; without an argument the first two open their lists.
    void log_in(std::string_view argument) const;
    void choose_provider(std::string_view argument) const;
    void log_out(std::string_view argument) const;

    void sign_in_for_turn() const;         // that waits for it, and goes on as soon as somebody signed in
    void use_gemini_key_for_turn() const;  // that waits because the plan is used up
    void retry_sign_outs() const;          // what earlier sessions couldn't revoke; once
    bool stop_preparing() const;           // a provider; false: none was on its way

private:
    using Tone = Notice::Tone;
    void say(Tone tone, std::string_view about, std::string_view text, std::string_view extra = {}) const;
    void later(const char* name, std::function<Jobs::Done(const Cancel&)> work) const;

    bool go(providers::Account account, std::string_view way, const std::function<void()>& plainly) const;

    // Lists
    void open_list(const char* name, std::function<void(const AccountFacts&)> open) const;
    void open_setup() const;
    void open_connections() const;
    void open_providers() const;
    void open_credentials() const;
    void open_teams() const;
    void offer_teams(std::vector<providers::Team> teams, std::optional<size_t> current,
                     const Secret& token) const;

    // Signing in
    struct TeamWish {  // a sign-in for one team
        providers::Team team;
        std::vector<providers::Team> before;  // what the old login can use
    };
    void sign_in(providers::Account account, std::optional<TeamWish> wish = {}) const;
    void signed_in(providers::Account account, const providers::SignedIn& result) const;
    void signed_in_to_team(const TeamWish& wish, const providers::SignedIn& result) const;
    void enter_key(config::PastedKey kind) const;
    bool turn_waits_for(ProviderKind provider) const;
    void continue_turn() const;

    // Choosing
    void activate(const ProviderRef& target, std::optional<CredentialSource> signed_in) const;
    struct Prepared;
    void take_provider(const ProviderRef& target, std::optional<CredentialSource> signed_in,
                       const Prepared& prepared) const;
    void choose_team(const providers::Team& team, bool current, const Secret& token) const;
    void take_credential(CredentialSource source) const;
    void use_credential(std::optional<CredentialSource> source) const;  // nothing: the first that there is
    bool busy() const;                                                  // with what depends on the choice

    // Signing out
    void signed_out(providers::Account account, bool disconnect, const providers::SignedOut& out,
                    int key) const;
    void revoke(providers::Account account, const providers::Revocation& revocation) const;
    void leave_provider(ProviderKind kind) const;

    AgentTab& tab() const;  // or the one that shows, when it has ended
    Face& face_;
    AgentId agent_;
};

}  // namespace zelk::tui
