#pragma once
#include <string>
#include <string_view>

#include "base/sync/cancel.h"
#include "engine/cli/mods/command.h"
#include "engine/extensions/mods/candidate.h"

namespace zelk::cli::mods {

struct Context {
    std::string mods;     // the folder with what is installed
    std::string session;  // whose /mods this is; empty: a command line
    const Cancel& cancel;

    bool in_session() const { return !session.empty(); }
    std::string_view prefix() const { return in_session() ? "/mods" : "zelk mod"; }
    // When a change shows, as the end of a line.
    std::string_view applies() const;
    // Says why not, and answers the exit status. An error without a sentence is no refusal: it comes back.
    Result<int> refuse(std::string_view verb, const Error& why) const;
};

Result<int> run_list(const Context& context, bool json);
Result<int> run_show(const Context& context, const std::string& name, bool json);
Result<int> run_add(const Context& context, const std::string& source, bool yes);
Result<int> run_update(const Context& context, const std::string& name, bool yes);

}  // namespace zelk::cli::mods
