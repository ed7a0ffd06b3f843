/*
 * Checks the words after `zelk theme` and either saves a theme, prints the schema or prints a
 * report made by the functions in theme. Saving and the schema return before the folder and its
 * settings are read, so a failure there can't stop them.
 */
#include "engine/cli/theme/command.h"

#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "engine/cli/config_command.h"
#include "engine/cli/console.h"
#include "engine/cli/status_report.h"
#include "engine/cli/theme/reports.h"
#include "engine/cli/usage_error.h"
#include "engine/config/themes/schema.h"

namespace zelk::cli {

Result<int> run_theme(const Invocation& invocation) {
    Texts words = invocation.words;
    // Taken out wherever it stands, so that the counts and positions below concern only the verb
    // and its argument.
    const bool json = std::erase(words, "--json") > 0;
    const std::string verb = words.empty() || words[0] == "ls" ? "list" : words[0];
    const bool named = verb == "set" || verb == "check";
    // With `set a b` there are three words against a limit of two, and with `list a` two against
    // one: both are usage errors.
    const size_t most = named ? 2 : 1;
    if (!is_one_of(verb, {"list", "show", "check", "set", "schema"}) || words.size() > most ||
        (named && (words.size() < 2 || words[1].empty())) || (verb == "schema" && json))
        return report_usage_error(invocation, "InvalidThemeArgs");
    if (verb == "set") return save_setting("theme", "theme", words[1], json);
    if (verb == "schema") {
        TRY(write_out(config::themes::theme_schema()));
        return 0;
    }
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings settings = TRY(load_reported_settings(workspace));
    const theme::Report report = verb == "check"  ? theme::check(words[1], json)
                                 : verb == "show" ? theme::show(settings, json)
                                                  : theme::list(settings, json);
    // The JSON reports end without a line break and the text ones bring their own.
    TRY(write_out(report.text + (json ? "\n" : "")));
    return report.failed ? 1 : 0;
}

}  // namespace zelk::cli
