/*
 * Captures once what the start-up files make of bash or zsh, so that commands can restore it
 * without running them each time. A thread runs the shell with a script that prints marked
 * sections; read_report turns these into a ShellSnapshot, and publish hands it to those who wait
 * in get. The state goes from idle to capturing, then to ready or failed, and starts over at the
 * next request once the files differ or reload was called. Each such change raises the generation
 * by which a launch tells that its approval is out of date. This state is under mutex_, which
 * begin, notice_changes and give_up expect to be held.
 */
#include "engine/tools/shell/login_shell.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/replace_all.h"
#include "base/trace/trace.h"
#include "engine/policy/shell_environment.h"
#include "engine/tools/shell/invocation.h"

namespace zelk::tools::shell {
namespace {

constexpr std::chrono::milliseconds kTimeLimit{10'000};
constexpr size_t kMaxOutput = 8 << 20;
constexpr size_t kLongestWord = 1024;

// These name the limits above in words, so they change together.
constexpr std::string_view kTimedOut = "the login shell did not finish within 10 s";
constexpr std::string_view kTooLarge = "the captured state exceeded 8 MiB";
constexpr std::string_view kIncomplete = "the login shell exited before reporting its state";
constexpr std::string_view kNotStarted = "the login shell could not start";
constexpr std::string_view kUnsupported = "the login shell is not bash or zsh";
constexpr std::string_view kNotRestored = "the captured state could not be restored";

// Both write sections with zero bytes between them; what start-up files print before is skipped.
constexpr std::string_view kZshScript = R"sh({
\builtin zmodload zsh/parameter 2>/dev/null
\builtin printf 'ZKSNAP:@NONCE@:ENV\0'
/usr/bin/env -0
\builtin printf 'ZKSNAP:@NONCE@:NAMES\0'
\builtin printf '%s\0' ${(k)aliases} ${(k)galiases} ${(k)saliases} ${(k)functions}
\builtin printf 'ZKSNAP:@NONCE@:REPLAY\0'
\builtin print -r -- '\builtin unalias -a; \builtin unalias -as'
\builtin typeset -p fpath
for __zelk_snapshot_name in ${(ko)functions}; do
  case $__zelk_snapshot_name in (prompt_*|__zelk_snapshot_*) continue;; esac
  if [[ $__zelk_snapshot_name == _* ]]; then
    __zelk_snapshot_file=${functions_source[$__zelk_snapshot_name]-}
    if [[ -z $__zelk_snapshot_file || ${__zelk_snapshot_file:t} == "$__zelk_snapshot_name" ]]; then continue; fi
  fi
  \builtin functions -- $__zelk_snapshot_name
done
\builtin alias -L
\builtin alias -sL
for __zelk_snapshot_name in extendedglob globdots nullglob nomatch kshglob shglob globstarshort bareglobqual caseglob numericglobsort rcexpandparam shwordsplit ksharrays magicequalsubst braceccl rcquotes shortloops cshnullglob globsubst; do
  if [[ -o $__zelk_snapshot_name ]]; then
    \builtin print -r -- "\\builtin setopt $__zelk_snapshot_name"
  else
    \builtin print -r -- "\\builtin unsetopt $__zelk_snapshot_name"
  fi
done
\builtin printf '\0ZKSNAP:@NONCE@:END\0'
} 2>/dev/null)sh";

// A function named builtin would take over every later line, so it goes first. extdebug makes
// declare -F print each function's file too, by which completion helpers are left out; the DEBUG
// trap goes before, since under extdebug it could make the shell skip commands. The zero byte
// before END parts the mark from the text to replay.
constexpr std::string_view kBashScript = R"sh({
\unset -f builtin
\builtin printf 'ZKSNAP:@NONCE@:ENV\0'
/usr/bin/env -0
\builtin printf 'ZKSNAP:@NONCE@:NAMES\0'
\builtin printf '%s\0' $(\builtin compgen -a) $(\builtin compgen -A function)
\builtin printf 'ZKSNAP:@NONCE@:REPLAY\0'
for __zelk_snapshot_name in extglob nullglob dotglob globstar nocaseglob failglob nocasematch globasciiranges; do
  \builtin shopt -p "$__zelk_snapshot_name" 2>/dev/null
done
\builtin trap - DEBUG
\builtin shopt -s extdebug
__zelk_snapshot_sources=$(\builtin declare -F $(\builtin compgen -A function))
\builtin shopt -u extdebug
while \builtin read -r __zelk_snapshot_name __zelk_snapshot_line __zelk_snapshot_file; do
  case $__zelk_snapshot_name in __zelk_snapshot_*|'') continue;; esac
  case $__zelk_snapshot_name in _*) case $__zelk_snapshot_file in *completion*) continue;; esac;; esac
  \builtin declare -f -- "$__zelk_snapshot_name"
done <<< "$__zelk_snapshot_sources"
\builtin alias -p
\builtin printf '\0ZKSNAP:@NONCE@:END\0'
} 2>/dev/null)sh";

// With the nonce ab12 the first mark reads ZKSNAP:ab12:ENV. It differs for each capture, so
// nothing that the files print passes for a mark.
std::string with_nonce(std::string_view script, std::string_view nonce) {
    std::string text(script);
    replace_all(text, "@NONCE@", nonce);
    return text;
}

// What lets one command call servers' tools is no other's.
bool is_for_bridge(std::string_view variable) {
    return variable.starts_with("ZELK_MCP_CALL_SOCKET=") || variable.starts_with("ZELK_MCP_CALL_TOKEN=");
}

// Start-up files often set the PATH anew, Debian's always. What the person has added since, such as a virtual
// environment, counts behind the folder that it stood behind. Not what holds the workspace: agents write
// there unasked.
std::string with_own_folders(std::string_view path, std::string_view workspace) {
    // `place` is where the next missing folder goes. If the files give /usr/local/bin:/usr/bin and
    // our own PATH is /venv/bin:/usr/bin:/home/u/bin, then /venv/bin goes to the front, /usr/bin
    // moves the place behind itself, and /home/u/bin follows it:
    // /venv/bin:/usr/local/bin:/usr/bin:/home/u/bin. Relative entries are left out.
    const auto usual = split(path, ':');
    std::vector<std::string> folders(usual.begin(), usual.end());
    auto place = folders.begin();
    for (const std::string_view own : split(environment_variable("PATH"), ':')) {
        // Inserting can move the vector's storage, so the place is set from what emplace returns.
        if (const auto there = std::ranges::find(folders, own); there != folders.end())
            place = there + 1;
        else if (own.starts_with('/') && !is_inside(workspace, real_path(std::string(own)).value_or("")))
            place = folders.emplace(place, own) + 1;
    }
    return join(folders, ":");
}

// The parts of a finished report; none when it isn't one.
std::shared_ptr<ShellSnapshot> read_report(std::string_view output, std::string_view nonce,
                                           std::string_view workspace) {
    auto mark = [&](std::string_view section) { return fmt::format("ZKSNAP:{}:{}", nonce, section); };
    const std::string names = mark("NAMES"), replay = mark("REPLAY");
    // The zero bytes belong to the marks: the same words inside a longer line don't match.
    const std::string begin = mark("ENV") + '\0', end = '\0' + mark("END") + '\0';
    size_t at = output.find(begin);
    if (at == output.npos) return nullptr;
    output.remove_prefix(at + begin.size());

    auto snapshot = std::make_shared<ShellSnapshot>();
    // Items end in zero bytes: variables up to the NAMES mark, names up to REPLAY. One without its
    // zero byte means that the report was cut short, and then none of it is used.
    for (bool in_names = false;;) {
        size_t size = output.find('\0');
        if (size == output.npos) return nullptr;
        std::string_view item = output.substr(0, size);
        output.remove_prefix(size + 1);
        if (!in_names && item == names) {
            in_names = true;
        } else if (in_names && item == replay) {
            break;
        } else if (in_names) {
            // With no aliases or functions, printf still writes one empty item.
            if (!item.empty()) snapshot->names.emplace(item);
        } else {
            size_t equals = item.find('=');
            // Not a variable, so something else got into the section and the rest can't be relied
            // on.
            if (equals == item.npos || equals == 0) return nullptr;
            std::string_view name = item.substr(0, equals);
            // Kept apart because look_at_files needs it: a start-up file may have named this
            // folder, and its files count too.
            if (name == "ZDOTDIR") snapshot->zdotdir = item.substr(equals + 1);
            // These tell of the capturing shell itself, its folder and its depth, and would be
            // wrong in another.
            const bool of_one_shell = is_one_of(name, {"PWD", "OLDPWD", "SHLVL", "_"});
            if (name == "PATH")
                snapshot->environment.push_back("PATH=" +
                                                with_own_folders(item.substr(equals + 1), workspace));
            else if (!of_one_shell && !is_for_bridge(item))
                snapshot->environment.emplace_back(item);
        }
    }
    // The replay is text of many lines and not split at zero bytes; it runs up to the whole end
    // mark.
    size_t size = output.find(end);
    if (size == output.npos) return nullptr;
    snapshot->replay = output.substr(0, size);
    return snapshot;
}

}  // namespace

bool ShellSnapshot::may_name(std::string_view command) const {
    // The answer leans to yes: a wrong yes only costs care, a wrong no would hide that an alias or
    // function changes the command. So a zero byte, or below an overlong word, counts as a yes.
    if (command.contains('\0')) return true;
    auto any_word = [&](std::string_view separators, auto&& is_own) {
        // Skips separators, then takes the word up to the next one or the end: a=$(ll) gives "a="
        // and "ll", so names inside substitutions are found.
        for (size_t at = 0; (at = command.find_first_not_of(separators, at)) != command.npos;) {
            size_t end = std::min(command.find_first_of(separators, at), command.size());
            if (is_own(std::string(command.substr(at, end - at)))) return true;
            at = end;
        }
        return false;
    };
    // As they stand, and as the shell reads them: l's is ls.
    return any_word("\t\n\r !\"$&'();<>\\`{|}",
                    [&](const std::string& word) { return names.contains(word); }) ||
           any_word("\t\n\r !$&();<>`{|}", [&](std::string word) {
               // This pass didn't split at quotes and backslashes, so l's' arrives whole and
               // becomes ls; the first one saw only l and s.
               std::erase_if(word, [](char c) { return c == '"' || c == '\'' || c == '\\'; });
               return word.size() > kLongestWord || names.contains(word);
           });
}

LoginShell::~LoginShell() {
    // Ends a running capture through its child token. The join must follow, as the thread uses the
    // members.
    closing_.request();
    thread_.join();
}

LoginShell::StartupFiles LoginShell::look_at_files(const std::string& shell_path,
                                                   const std::string& zdotdir) {
    // Each path is listed whether or not there is a file, and the folder that the shell itself
    // named comes last. So a list made without it is the beginning of one made with it, which
    // publish builds on.
    StartupFiles files;
    auto add = [&](const std::string& path) { files.emplace_back(path); };
    const bool zsh = shell_kind(shell_path) == ShellKind::zsh;
    if (zsh) {
        for (const char* folder : {"/etc/", "/etc/zsh/"})
            for (const char* name : {"zshenv", "zprofile", "zshrc", "zlogin"})
                add(std::string(folder) + name);
    } else {
        for (const char* path : {"/etc/profile", "/etc/bash.bashrc", "/etc/bashrc"}) add(path);
    }
    std::vector<std::string> folders;
    auto add_folder = [&](std::string folder) {
        // A folder that is named twice is looked at once.
        if (!folder.empty() && !contains(folders, folder)) folders.push_back(std::move(folder));
    };
    const char* own = std::getenv("ZDOTDIR");
    if (zsh && own) add_folder(own);
    add_folder(home_folder());
    if (zsh) add_folder(zdotdir);
    for (const std::string& folder : folders) {
        if (zsh)
            for (const char* name : {"/.zshenv", "/.zprofile", "/.zshrc", "/.zlogin"}) add(folder + name);
        else
            for (const char* name : {"/.bash_profile", "/.bash_login", "/.profile", "/.bashrc"})
                add(folder + name);
    }
    return files;
}

void LoginShell::notice_changes(const std::string& shell_path) {
    // Nothing was captured yet, a capture is under way, or the change is known already: one change
    // raises the generation once, however often it's looked for.
    if (outdated_ || (state_ != State::ready && state_ != State::failed)) return;
    // Another shell counts as a change too. After a failure there is no snapshot, and the empty
    // folder repeats the call by which begin made files_.
    if (shell_path == shell_path_ &&
        files_ == look_at_files(shell_path, snapshot_ ? snapshot_->zdotdir : std::string()))
        return;
    policy::note_shell_environment_change("startup_files_changed");
    outdated_ = true;
    ++generation_;
}

// With the lock held.
void LoginShell::begin(const std::string& shell_path) {
    notice_changes(shell_path);
    // Goes on only when nothing was captured yet or the last result is outdated. A reload during a
    // capture leaves outdated_ set, so the request after it captures again. A failure isn't tried
    // again until something changes.
    if (state_ == State::capturing || (state_ != State::idle && !outdated_)) return;
    thread_.join();  // it has published its last and needs no lock any more
    shell_path_ = shell_path;
    // Taken before the shell reads them: an edit during the capture then shows as a change
    // afterwards.
    files_ = look_at_files(shell_path, "");
    state_ = State::capturing;
    outdated_ = false;
    // The thread can't publish before the caller lets go of the lock, so thread_ is set by then.
    // snapshot_ keeps the former state meanwhile, and peek still gives it.
    auto thread = Thread::start("login-shell", [this, shell_path] { capture(shell_path); });
    if (thread)
        thread_ = *std::move(thread);
    else
        give_up(kNotStarted);
}

void LoginShell::prepare(const std::string& shell_path) {
    std::lock_guard lock(mutex_);
    begin(shell_path);
}

Result<std::shared_ptr<const ShellSnapshot>> LoginShell::get(const std::string& shell_path, Deadline deadline,
                                                             const Cancel& cancel) {
    std::unique_lock lock(mutex_);
    begin(shell_path);
    // Only time running out or a cancel is an error. A failed capture ends the wait as well and
    // gives a null pointer.
    TRY(wait_until(lock, changed_, deadline, cancel, [&] { return state_ != State::capturing; }));
    return snapshot_;
}

std::shared_ptr<const ShellSnapshot> LoginShell::peek() const {
    std::lock_guard lock(mutex_);
    return snapshot_;
}

LoginShell::Look LoginShell::look() const {
    constexpr auto kWords = enum_words<State>({{State::idle, "not_started"},
                                               {State::capturing, "capturing"},
                                               {State::ready, "ready"},
                                               {State::failed, "failed"}});
    std::lock_guard lock(mutex_);
    return {kWords[state_], state_ == State::failed ? failure_ : "", outdated_, snapshot_};
}

void LoginShell::reload() {
    std::lock_guard lock(mutex_);
    // Only marks the state; the next prepare or get captures. While it's marked, more calls don't
    // raise the generation.
    if (outdated_) return;
    outdated_ = true;
    ++generation_;
    policy::note_shell_environment_change("agent_reload");
}

void LoginShell::reject(const std::shared_ptr<const ShellSnapshot>& snapshot) {
    std::lock_guard lock(mutex_);
    // Several commands may have begun with one snapshot. A late rejection of an old one must not
    // throw away its successor, so the pointers are compared.
    if (state_ == State::ready && snapshot_ == snapshot) give_up(kNotRestored);
}

uint64_t LoginShell::generation(const std::string& shell_path) {
    std::lock_guard lock(mutex_);
    // Looks at the files first, so an edit that nobody has asked about yet is in the number.
    notice_changes(shell_path);
    return generation_;
}

std::string LoginShell::take_notice() {
    std::lock_guard lock(mutex_);
    // Handed out once, then empty until the next failure. The warning has the same text but is
    // taken separately.
    return std::exchange(notice_, {});
}

std::string LoginShell::take_warning() {
    std::lock_guard lock(mutex_);
    return std::exchange(warning_, {});
}

void LoginShell::publish(std::shared_ptr<ShellSnapshot> snapshot) {
    // Only the finished report tells the folder. For zsh without a ZDOTDIR of our own the first
    // list has 8 files of the system and 4 at home; a folder named by the shell makes it 16, and
    // entries 12 to 15 are added below.
    auto all_files = look_at_files(snapshot->shell_path, snapshot->zdotdir);
    std::lock_guard lock(mutex_);
    // As they were before the shell read them; those in a folder that it named are new.
    for (size_t i = files_.size(); i < all_files.size(); ++i) files_.push_back(all_files[i]);
    trace("shell", "login shell: {} variables, {} names, {} bytes to replay", snapshot->environment.size(),
          snapshot->names.size(), snapshot->replay.size());
    snapshot_ = std::move(snapshot);
    state_ = State::ready;
    notice_.clear();
    warning_.clear();
    changed_.notify_all();
}

// With the lock held.
void LoginShell::give_up(std::string_view reason) {
    trace("shell", "no snapshot of {}: {}", shell_path_, reason);
    // Without this get would hand out the former snapshot as if it were the new one.
    snapshot_.reset();
    state_ = State::failed;
    failure_ = reason;
    warning_ = notice_ =
        fmt::format("shell snapshot unavailable ({}); startup files run for every command", reason);
    changed_.notify_all();
}

void LoginShell::capture(const std::string& shell_path) {
    auto kind = shell_kind(shell_path);
    // Holds unless something below finds a more exact reason: the shell ended and no full report
    // came.
    std::string_view failure = kIncomplete;
    bool published = false;
    if (!kind || kind == ShellKind::powershell) {
        failure = kUnsupported;
    } else {
        const std::string nonce = random_hex(16);
        const std::string end = '\0' + fmt::format("ZKSNAP:{}:END", nonce) + '\0';
        // user_shell gives a value for an absolute path of the kinds let through above. If the
        // folder can't be entered, the shell starts at home.
        CommandStart command{
            .argv =
                user_shell(shell_path, with_nonce(*kind == ShellKind::zsh ? kZshScript : kBashScript, nonce))
                    .value(),
            .cwd = ::access(folder_.c_str(), X_OK) == 0 ? folder_ : home_folder()};
        for (char** entry = environ; entry && *entry; ++entry)
            if (!is_for_bridge(std::string_view(*entry))) command.environment.emplace_back(*entry);

        std::string output;
        // A child, so that too much output ends this shell without closing the whole object, while
        // closing ends both.
        Cancel enough = closing_.child();
        CommandHooks hooks{.output = [&](bool to_stderr, std::string_view bytes) {
            if (to_stderr || published || enough.requested()) return;
            // The end mark can arrive in two pieces, so the search starts a mark's length before
            // the new bytes. With 1000 bytes held and a mark of 40 it starts at 960, and what came
            // earlier isn't searched again.
            size_t from = output.size() > end.size() ? output.size() - end.size() : 0;
            output += bytes;
            if (output.size() > kMaxOutput) {
                failure = kTooLarge;
                enough.request();
            } else if (output.find(end, from) != output.npos) {
                // Commands wait for this, not for the shell's end.
                if (auto snapshot = read_report(output, nonce, folder_)) {
                    snapshot->shell_path = shell_path;
                    publish(std::move(snapshot));
                    published = true;
                }
            }
        }};
        // The same token for both: nobody needs this shell to end gently.
        auto ran = run_in_session(command, {.time = kTimeLimit, .cancel = enough, .force = enough}, hooks);
        // A time-out overrides the default reason; kTooLarge stays, since that shell was
        // cancelled.
        if (!ran) failure = kNotStarted;
        if (ran && ran->timed_out) failure = kTimedOut;
    }
    // Once it's published this thread mustn't lock again: begin may hold mutex_ while it joins the
    // thread, and both would wait forever. How the shell ends no longer matters either.
    if (published) return;
    std::lock_guard lock(mutex_);
    give_up(failure);
}

}  // namespace zelk::tools::shell
