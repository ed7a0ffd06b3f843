#pragma once
#include "engine/extensions/hooks/answer.h"

namespace zelk::extensions {

// Makes one answer of what the hooks of an event said, in the order in which they ran.
class HookVerdict {
public:
    explicit HookVerdict(HookEvent event) : event_(event) {}

    // How the hook's matcher found the tool. By a name that is another's now, it can only hold it back.
    enum class Known { by_name, by_older_name, by_anothers_name };
    void add(const HookDefinition& hook, HookOutcome outcome, Known known = Known::by_name);
    void add(const std::string& listener, HookRunResult said);
    void skip_changed(const HookDefinition& hook);  // it didn't run, as nobody has seen what it does now
    void cancelled() { result_.cancelled = true; }
    HookRunResult finish();

private:
    void notice(HookNotice::Kind kind, const std::string& label, std::string text);
    void decide(HookRunResult::Decision decision, const std::string& label, std::string reason);
    void refuse_parts(const std::string& label, HookAnswer& answer);
    std::string cut(const std::string& label, std::string_view what, std::string text);
    void take(const std::string& label, HookAnswer answer);

    const HookEvent event_;
    HookRunResult result_;
};

}  // namespace zelk::extensions
