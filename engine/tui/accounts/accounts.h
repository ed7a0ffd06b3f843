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
    // The list that it was begun from: whoever gives up is back there.
    enum class From : uint8_t { nowhere, welcome, setup, connections };
    Accounts(Face& face, AgentId agent, From from = From::nowhere)
        : face_(face), agent_(agent), from_(from) {}

    // Who has no model yet is shown the ways to one; others read what the trouble with theirs is. `prompt`
    // found none, and waits in the composer.
    void welcome(const std::string& trouble, const std::string& prompt = {}) const;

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
    void tell_preparing() const;  // that a provider is on its way, which holds up the errand
    void later(const char* name, std::function<Jobs::Done(const Cancel&)> work) const;
    // The same for what changes a saved login, key or choice: while one is at it, others are refused.
    // `errand` is what the person waits for meanwhile, as AccountDesk::begin takes it.
    void change(const char* name, std::function<Jobs::Done(const Cancel&)> work,
                std::string_view errand = {}) const;
    Accounts from(From list) const { return {face_, agent_, list}; }
    void go_back() const;

    bool go(providers::Account account, std::string_view way, std::string_view rest, bool signs_in) const;

    // Lists
    void open_list(std::function<void(const AccountFacts&)> open) const;
    void open_welcome(const std::string& trouble) const;
    void connect(ConnectStep way) const;
    void tell_unusable(const AccountFacts& facts) const;
    void open_known(ConnectStep way) const;  // providers of the catalogue
    void connect_known(ConnectStep way, const background::KnownProvider& known, const Secret& key) const;
    void sign_in_to_openrouter() const;
    void use_connection(std::string_view id, std::string_view name) const;  // that has just been made
    void open_setup() const;
    void open_connections() const;
    void open_providers() const;
    void open_credentials() const;
    void open_teams(std::string_view named = {}) const;  // or goes on with the one of that name
    void offer_teams(std::vector<providers::Team> teams, std::optional<size_t> current,
                     const Secret& token) const;

    // Signing in
    struct TeamWish {  // a sign-in for one team
        providers::Team team;
        std::vector<providers::Team> before;  // what the old login can use
    };
    void sign_in(providers::Account account, std::optional<TeamWish> wish = {}) const;
    bool may_sign_in(providers::Account account) const;
    void signed_in(providers::Account account, const providers::SignedIn& result) const;
    void signed_in_to_team(const TeamWish& wish, const providers::SignedIn& result) const;
    void enter_key(config::PastedKey kind) const;
    void save_key(config::PastedKey kind, const Secret& key) const;
    bool turn_waits_for(ProviderKind provider) const;
    void continue_turns(ProviderKind provider) const;

    // Choosing
    void activate(const ProviderRef& target, std::optional<CredentialSource> signed_in) const;
    struct Prepared;
    void take_provider(const ProviderRef& target, std::optional<CredentialSource> signed_in,
                       const Prepared& prepared) const;
    void take_team(const std::vector<providers::Team>& teams, size_t place, std::optional<size_t> current,
                   const Secret& token) const;
    void choose_team(const providers::Team& team, bool current, const Secret& token) const;
    void take_team_model(const std::string& model) const;
    void take_credential(CredentialSource source, std::function<void(bool in_use)> told = {}) const;
    void use_credential(std::optional<CredentialSource> source) const;  // nothing: the first that there is
    void renew_models(ProviderKind provider) const;  // of all who use it: another login has others
    void follow_plan() const;  // with the model, where the plan that pays for it has come or gone
    bool busy() const;         // with what depends on the provider
    bool busy_with(ProviderKind provider) const;  // some agent is, with what depends on its credential

    // Signing out
    void signed_out(providers::Account account, bool disconnect, const providers::SignedOut& out,
                    int key) const;
    void revoke(providers::Account account, const providers::Revocation& revocation) const;
    void leave_provider(ProviderKind kind) const;

    static std::string gateway_endpoint_text();
    AgentTab& tab() const;  // or the one that shows, when it has ended
    Face& face_;
    AgentId agent_;
    From from_;
};

}  // namespace zelk::tui
