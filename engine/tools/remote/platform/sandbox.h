#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/files/folder.h"
#include "engine/tools/remote/platform/api.h"
#include "engine/tools/remote/platform/helper_command.h"

namespace zelk::tools::remote {

// What a repository's state keeps of its sandbox: sandbox.json.
struct SandboxRecord {
    std::string name;
    Session session;  // it ends at 0: it is known to be gone
    std::optional<uint32_t> vcpus_wanted;
};
Result<void> save_record(const Folder& state, const SandboxRecord& record);

// The sandbox of one run, which repairs what can be repaired: a session that ended, once.
class Sandbox {
public:
    Sandbox(SandboxApi& api_, std::string name, std::string folder_, Folder state_, bool isolated_);

    SandboxApi& api;
    const std::string folder;  // of the repository: here and there the same
    const Folder state;        // what is kept of it here
    const bool isolated;       // for this command alone: never repaired, nothing kept
    SandboxRecord record;
    std::optional<uint32_t> vcpus;  // as the person wants it

    // What the person is told at the end of the preparations.
    bool manifest_was_damaged = false, journal_was_damaged = false;
    uint64_t dropped_runs = 0;  // whose files will never come back
    bool lacks_files = false;   // its copy is new since they were sent

    // By the kept session, a resumed or a new one.
    Step<> open();
    Step<> create_isolated(const NetworkRule& network);
    Step<> prepare_folder();        // makes the repository's folder, for the user who works there
    Step<> begin_anew();            // that copy is empty, or not known any more
    Step<> forget_what_was_sent();  // all will be sent again; what is gone here by then goes there
    Step<> extend_where_due();      // or tells in `warning` why not
    std::string warning;
    // The size that the person wants. What is to be said of it, if anything.
    Step<std::string> fit_size();

    // Runs it in the session; once more when that had ended.
    Step<HelperEnd> run(const HelperCommand& command);
    // After an answer that the session is gone: another one, if this run didn't have two already.
    bool may_renew() const { return !isolated && !renewed_; }
    Step<> renew();
    void note_gone();  // the next run begins with another session

private:
    Step<> take_up();  // resumes, or creates
    Step<> accept(Session session);
    Step<> check_generation();
    Step<> create();
    Step<> save();
    bool renewed_ = false, setting_up_ = false;
};

}  // namespace zelk::tools::remote
