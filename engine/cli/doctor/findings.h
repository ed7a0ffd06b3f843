#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/probe.h"

namespace zelk::cli {

// What a check of `zelk doctor` saw, in a line, and what to do about it.
struct DoctorFinding {
    std::string_view check;  // "session", "git"
    enum class Status { ok, warn, fail } status{};
    std::string detail;
    std::string fix = {};  // as it can be pasted or done; empty: nothing
};

class DoctorFindings {
public:
    using Status = DoctorFinding::Status;
    void ok(std::string_view check, std::string detail) { all.push_back({check, {}, std::move(detail)}); }
    void warn(std::string_view check, std::string detail, std::string fix = {}) {
        all.push_back({check, Status::warn, std::move(detail), std::move(fix)});
    }
    void fail(std::string_view check, std::string detail, std::string fix = {}) {
        all.push_back({check, Status::fail, std::move(detail), std::move(fix)});
    }

    std::vector<DoctorFinding> all;
    bool unfinished{};     // it was stopped: what it saw says nothing
    std::string mcp_json;  // the servers as programs read them; empty: nobody looked
};

// What the checks of one run have in common. They run side by side and only read it.
struct DoctorRun {
    std::string workspace;
    Result<config::LoadedSettings> settings;
    providers::CredentialState credential;
    bool fix{}, deep{};  // `fix`: what sessions left behind goes
    Deadline until;
    Cancel cancel;                                      // also when the time is up
    std::function<void(std::string_view doing)> doing;  // for people who wait

    const config::Settings& settings_or_default() const;
    ProviderRef provider() const { return settings_or_default().provider.value_or(ProviderRef()); }
    bool time_is_up() const { return cancel.requested() || until.passed(); }
};

// "fix X, then run zelk doctor AREA again"
std::string then_again(std::string_view what, std::string_view area);

// In the order in which their findings are shown; a file for each area.
void check_install(const DoctorRun&, DoctorFindings&);
void check_settings(const DoctorRun&, DoctorFindings&);
void check_mcp_config(const DoctorRun&, DoctorFindings&);
void check_credential(const DoctorRun&, DoctorFindings&);
void check_hooks(const DoctorRun&, DoctorFindings&);
void check_startup(const DoctorRun&, DoctorFindings&);
void check_git(const DoctorRun&, DoctorFindings&);
void check_skills(const DoctorRun&, DoctorFindings&);
void check_profiles(const DoctorRun&, DoctorFindings&);
void check_themes(const DoctorRun&, DoctorFindings&);
void check_models(const DoctorRun&, DoctorFindings&);
void check_mcp_servers(const DoctorRun&, DoctorFindings&);
void check_gh(const DoctorRun&, DoctorFindings&);
void check_sessions(const DoctorRun&, DoctorFindings&);

}  // namespace zelk::cli
