/*
 * Reads what other agents have left in the home folder and hands it over as conversations and
 * project folders. Each source has its own method in one class. Most of them gather files, keep
 * the newest, and pass roles and texts through a helper that pairs each question with its answer.
 * The finished turns then go through one last step that checks the folder, picks a title and calls
 * the reader's callbacks, so rules for all conversations belong there. Cancelling is looked at
 * between pieces of a file and before a conversation is handed over. The order of the source table
 * decides which method runs.
 */
#include "background/import/histories.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <deque>
#include <iterator>
#include <set>

#include "background/titles/message_title.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/json/json.h"
#include "base/process/child.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"
#include "engine/conversation/context_blocks.h"

namespace zelk::background {
namespace {

// The first bounds an unfinished line held in memory, and also the answer that is gathered line by
// line from a Markdown history. The second is the limit for files that are parsed as a single JSON
// document.
constexpr size_t kMostLine = 16 << 20, kMostFile = 64 << 20;

// Whole lines, without their ends. Longer ones than anybody writes are passed over.
void for_each_line(const std::string& path, const Cancel& stop,
                   const std::function<void(std::string_view)>& f) {
    // Without O_NONBLOCK, opening a named pipe that nobody writes to would wait for ever. The kind
    // is checked on the open descriptor, so it is that of the very file that is read.
    const Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status{};
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return;
    std::string rest, piece(1 << 18, '\0');
    bool skipping = false;
    // A read error ends the loop just as the end of the file does; the lines before it have been
    // handed over by then.
    for (ssize_t got; !stop.requested() && (got = ::read(file.get(), piece.data(), piece.size())) > 0;) {
        std::string_view text(piece.data(), static_cast<size_t>(got));
        for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
            rest.append(text.substr(0, end));
            if (rest.ends_with('\r')) rest.pop_back();
            // This newline ends an overlong line, whose tail is dropped. The flag is reset at the
            // same moment, so the next line is delivered again.
            if (!std::exchange(skipping, false)) f(rest);
            rest.clear();
        }
        rest.append(text);
        // While a line is being skipped its text still gathers here and is cleared whenever it
        // passes the limit, so the buffer never holds more than 16 MiB and one piece of 256 KiB.
        if (rest.size() > kMostLine) rest.clear(), skipping = true;
    }
    // The last line may lack its newline and still counts.
    if (!rest.empty() && !skipping) f(rest);
}

// Where the time can't be read or lies before 1970, the present stands in for it. A negative
// number of seconds would otherwise become a huge unsigned one.
uint64_t changed_ms(const std::string& path) {
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0 || status.st_mtim.tv_sec < 0) return wall_ms();
    return static_cast<uint64_t>(ns_of(status.st_mtim)) / 1'000'000;
}

// The path is mostly that of a file, but for sources that keep a folder for each task it is that
// folder.
struct FoundFile {
    std::string path;
    uint64_t changed;
};
// Files below the folder, that many levels deep. Each is found once, under its own name where it has one
// here: links may lead anywhere, also in a circle.
void collect(const std::string& folder, std::string_view ending, int depth, std::vector<FoundFile>& found) {
    struct Place {
        std::string path;
        int depth;
    };
    // Links wait in a queue of their own until no real entry is left. A file that can be reached
    // both ways is therefore met first under its real path, and the later visit through the link
    // is dropped.
    std::deque<Place> real{{folder, depth}}, links;
    std::set<std::pair<dev_t, ino_t>> seen;
    while (!real.empty() || !links.empty()) {
        std::deque<Place>& next = real.empty() ? links : real;
        const Place place = std::move(next.front());
        next.pop_front();
        struct stat status{};
        // This stat follows links, so a link and its target give the same device and inode. The
        // second visit ends here, which also breaks circles.
        if (::stat(place.path.c_str(), &status) != 0 || !seen.emplace(status.st_dev, status.st_ino).second)
            continue;
        if (!S_ISDIR(status.st_mode)) {
            if (S_ISREG(status.st_mode) && equal_ignoring_case(file_ending(place.path), ending))
                found.push_back({place.path, changed_ms(place.path)});
            continue;
        }
        // The depth falls by one with each level, and at zero a folder is no longer opened while a
        // file is still taken. With depth 2, "a/workspace.json" below the start is found at depth
        // 0, but nothing in "a/b/". The "/." makes the path lead into the folder even where its
        // last name is a link.
        const auto opened = place.depth > 0 ? Folder::open(place.path + "/.") : fail("NoFolder");
        const auto names = opened ? opened->names() : fail("NoFolder");
        if (!names) continue;
        for (const std::string& name : *names) {
            // If the status can't be had, the entry goes among the real ones, and the stat at its
            // own turn decides.
            const auto child = opened->status(name);
            (child && S_ISLNK(child->st_mode) ? links : real)
                .push_back({join_path(place.path, name), place.depth - 1});
        }
    }
}
std::vector<FoundFile> newest(std::vector<FoundFile> found, size_t most) {
    // Files with equal times keep the order in which they were found. Sorting has to come before
    // the cut, or the newest might be lost.
    std::ranges::stable_sort(found, std::greater(), &FoundFile::changed);
    if (found.size() > most) found.resize(most);
    return found;
}
std::vector<FoundFile> newest_in(std::initializer_list<std::string_view> places, std::string_view ending,
                                 int depth, size_t most) {
    // The places share one list, so the limit holds for all of them together and not for each.
    std::vector<FoundFile> found;
    for (std::string_view place : places) collect(join_path(home_folder(), place), ending, depth, found);
    return newest(std::move(found), most);
}

// A text, or the texts of its parts without what the model thought.
std::string content_text(json::Value content) {
    if (content.string()) return std::string(trim_white_space(content.text()));
    std::vector<std::string> parts;
    for (json::Value part : content.items()) {
        if (part.string()) {
            parts.emplace_back(trim_white_space(part.text()));
            continue;
        }
        // Parts keep their words under "text" or "content". A message made up of tool results
        // alone yields an empty text, which Pairs::ask ignores, so it doesn't begin a turn
        // although its role is that of the user.
        const json::Value text = part["text"].string() ? part["text"] : part["content"];
        // Some agents have their tools' answers stand where the person speaks.
        if (!is_one_of(part["type"].text(), {"thinking", "tool_result"}) &&
            !trim_white_space(text.text()).empty())
            parts.emplace_back(trim_white_space(text.text()));
    }
    return join(parts, "\n");
}

// Puts questions and answers together. Of more than any model could take in, the oldest go.
class Pairs {
public:
    // With `appends`, further answers to the same question are joined to the first; without it
    // they are dropped. Question A with the answers B and C becomes {A, "B\n\nC"} in the one case
    // and {A, B} in the other.
    explicit Pairs(bool appends) : appends_(appends) {}
    void ask(std::string text) {
        if (text.empty()) return;
        // A question that is still open gets its turn now, with an empty answer. Otherwise the new
        // question would overwrite it.
        finish();
        asked_ = std::move(text);
    }
    void answer(std::string text) {
        if (text.empty()) return;
        // Emptying `asked_` here is what marks the next answer as a further one. An answer that
        // comes before any question finds no turn and is dropped.
        if (asked_) {
            add({*std::exchange(asked_, std::nullopt), std::move(text)});
        } else if (appends_ && !turns_.empty() && turns_.back().assistant.size() < kMostText) {
            std::string& last = turns_.back().assistant;
            last.append(last.empty() ? "" : "\n\n").append(text);
            size_ += text.size();
        }
    }
    std::vector<HistoryTurn> take() {
        // The last question may have no answer yet and must still become a turn. The turns are
        // moved out, so this is the final call on the object.
        finish();
        return {std::move_iterator(turns_.begin()), std::move_iterator(turns_.end())};
    }

private:
    // Serves twice: as the limit for all turns together, and as the size from which an answer
    // takes no more text.
    static constexpr size_t kMostText = 16 << 20;

    void finish() {
        if (asked_) add({*std::exchange(asked_, std::nullopt), {}});
    }
    void add(HistoryTurn turn) {
        size_ += turn.user.size() + turn.assistant.size();
        turns_.push_back(std::move(turn));
        // The newest turn stays even if it alone is over the limit. `size_` doesn't count the
        // blank lines put between joined answers: a question of one byte with two answers of one
        // byte counts 3 but measures 5. Without the minimum, the subtraction could wrap around.
        for (; size_ > kMostText && turns_.size() > 1; turns_.pop_front())
            size_ -= std::min(size_, turns_[0].user.size() + turns_[0].assistant.size());
    }
    const bool appends_;
    std::optional<std::string> asked_;
    std::deque<HistoryTurn> turns_;
    size_t size_ = 0;
};

// The title it has, where that says something; else one made of the first question.
std::string title_of(std::string_view given, std::string_view question) {
    constexpr size_t kLongest = 72;
    const std::string_view title = conversation::strip_context_blocks(given);
    // The length is in bytes and is measured after context blocks are stripped. Titles of one
    // byte, of more than 72, or beginning like a JSON object give way to one made from the
    // question; so does an empty one, which sources without titles pass.
    if (title.size() >= 2 && title.size() <= kLongest && !title.starts_with('{')) return std::string(title);
    return title_from_message(question);
}

// Holds only references, so the reader and the cancel signal must outlive it. Each public method
// reads one source from start to end.
class Histories {
public:
    Histories(const HistoryReader& reader, const Cancel& stop) : reader_(reader), stop_(stop) {}

    void claude() const {
        for (const FoundFile& file : newest_in({".claude/projects"}, "jsonl", 3, 200)) {
            // One answer may be spread over several lines with tool results in between, so the
            // pieces are joined.
            Pairs pairs(true);
            std::string title, folder;
            each_object(file.path, [&](json::Value line) {
                const std::string_view type = line["type"].text();
                // The first folder named in the file counts, but the last summary, since each
                // later one replaces the title.
                if (folder.empty() && !trim(line["cwd"].text()).empty()) folder = line["cwd"].text();
                if (type == "summary" && line["summary"].string()) title = line["summary"].text();
                // The type of a line doubles as the role. Only lines without a type fall back to
                // the role in the message. Other types, such as "summary", also reach say(), which
                // ignores roles it doesn't know.
                const std::string_view role = line["type"].string() ? type : line["message"]["role"].text();
                say(pairs, role, content_text(line["message"]["content"]));
            });
            give(file, std::move(title), std::move(folder), pairs.take());
        }
    }
    void codex() const {
        for (const FoundFile& file : newest_in({".codex/sessions"}, "jsonl", 5, 200)) {
            Pairs pairs(true);
            std::string folder;
            each_object(file.path, [&](json::Value line) {
                const json::Value payload = line["payload"];
                // Here a later folder replaces an earlier one, unlike in claude().
                if (line["type"].text() == "session_meta" && !trim(payload["cwd"].text()).empty())
                    folder = payload["cwd"].text();
                if (line["type"].text() != "response_item") return;
                std::string text = content_text(payload["content"]);
                // If nothing is left of a user's text once its context blocks are stripped, it is
                // empty and begins no turn.
                if (payload["role"].text() == "user")
                    text = std::string(conversation::strip_context_blocks(text));
                say(pairs, payload["role"].text(), std::move(text));
            });
            give(file, {}, std::move(folder), pairs.take());
        }
    }
    void opencode() const {
        for (const FoundFile& file :
             newest_in({".local/share/opencode/storage/session", ".opencode/sessions"}, "json", 4, 200)) {
            const auto session = document(file.path);
            if (!session) continue;
            const std::string title(session->root()["title"].text());
            std::string folder;
            // The first of the three places that holds a string which isn't empty wins.
            for (json::Value place :
                 {session->root()["directory"], session->root()["cwd"], session->root()["path"]["cwd"]})
                if (folder.empty() && place.string()) folder = place.text();
            std::vector<HistoryTurn> turns = messages(session->root()["messages"], "role");
            // give() drops a conversation without turns. Where only the title could be read, this
            // single turn keeps the session from being lost.
            if (turns.empty() && !title.empty())
                turns.push_back({"Imported OpenCode session: " + title,
                                 "Continue working from this imported project context."});
            give(file, title, std::move(folder), std::move(turns));
        }
    }
    void antigravity() const {
        // Each folder directly below is one task. The limit of 150 holds for each of the two
        // places, and the age is that of the folder itself, not of the files in it.
        for (const char* brain : {".gemini/antigravity/brain", ".gemini/antigravity-cli/brain"}) {
            const std::string root = join_path(home_folder(), brain);
            const auto opened = Folder::open(root);
            const auto names = opened ? opened->names() : fail("NoFolder");
            std::vector<FoundFile> found;
            for (const std::string& name : names ? *names : std::vector<std::string>())
                if (std::string path = join_path(root, name); is_folder(path))
                    found.push_back({path, changed_ms(path)});
            for (const FoundFile& place : newest(std::move(found), 150)) antigravity_task(place);
        }
    }
    void gemini() const {
        std::vector<FoundFile> found;
        collect(join_path(home_folder(), ".gemini/tmp"), "json", 4, found);
        // The filter runs before newest(), so that other JSON files don't use up the 150 places.
        std::erase_if(found, [](const FoundFile& file) { return !file.path.contains("chats"); });
        // Nothing is known of folder or title here: give() takes the current folder, and the title
        // comes from the first question. The role stands under "type" in these messages.
        for (const FoundFile& file : newest(std::move(found), 150))
            if (const auto chat = document(file.path))
                give(file, {}, {}, messages(chat->root()["messages"], "type"));
    }
    // Yields project folders only, no conversations; it calls the reader directly and doesn't go
    // through give().
    void cursor() const {
        for (const char* place : {".config/Cursor/User/workspaceStorage",
                                  "Library/Application Support/Cursor/User/workspaceStorage",
                                  "AppData/Roaming/Cursor/User/workspaceStorage"}) {
            std::vector<FoundFile> found;
            collect(join_path(home_folder(), place), "json", 2, found);
            std::erase_if(found,
                          [](const FoundFile& file) { return file_name(file.path) != "workspace.json"; });
            for (const FoundFile& file : newest(std::move(found), 200)) {
                const auto workspace = document(file.path);
                std::string folder(workspace ? workspace->root()["folder"].text() : "");
                if (folder.starts_with("file://")) folder.erase(0, 7);
                replace_all(folder, "%20", " ");
                if (is_folder(folder)) reader_.project(std::move(folder));
            }
        }
    }
    void aider(const std::vector<std::string>& projects) const {
        constexpr std::string_view name = ".aider.chat.history.md";
        // There is one history file in each folder, and the home folder may have one as well. It
        // comes first and isn't read twice if it is also among the projects.
        std::vector<std::string> folders{home_folder()};
        for (const std::string& folder : projects)
            if (!contains(folders, folder)) folders.push_back(folder);
        for (const std::string& folder : folders) {
            const std::string path = join_path(folder, name);
            Pairs pairs(false);
            std::string answer;
            // Must run before each question and once after the last line, or the gathered text
            // would be lost or end up with the wrong question. Text above the first question goes
            // to Pairs too, which drops it.
            const auto end_answer = [&] {
                pairs.answer(std::string(trim_white_space(answer)));
                answer.clear();
            };
            for_each_line(path, stop_, [&](std::string_view line) {
                // A line "#### Fix it" is the question "Fix it". Two such lines in a row give two
                // turns, the first with an empty answer. Lines that mark the start of a chat are
                // left out, so all chats in the file become one conversation.
                if (line.starts_with("#### ")) {
                    end_answer();
                    pairs.ask(std::string(trim(line.substr(5))));
                } else if (answer.size() < kMostLine && !line.starts_with("# aider chat started")) {
                    answer.append(line).append("\n");
                }
            });
            end_answer();
            std::vector<HistoryTurn> turns = pairs.take();
            if (turns.empty()) continue;
            // Made before "File: " is put in front of the questions, so that the title shows the
            // question itself.
            const std::string title = title_from_message(turns[0].user);
            // What stands below "File: " counts as nobody's wish.
            if (came_with_repository(folder, name))
                for (HistoryTurn& turn : turns) turn.user.insert(0, "File: " + std::string(name) + "\n");
            give({path, changed_ms(path)}, title, folder, std::move(turns));
        }
    }
    void continue_dev() const {
        // Each entry of "history" wraps its role and content in a "message". Only the first answer
        // to a question is kept, as Pairs doesn't append here.
        for (const FoundFile& file : newest_in({".continue/sessions"}, "json", 2, 150)) {
            const auto session = document(file.path);
            if (!session) continue;
            Pairs pairs(false);
            for (json::Value item : session->root()["history"].items())
                say(pairs, item["message"]["role"].text(), content_text(item["message"]["content"]));
            give(file, std::string(session->root()["title"].text()),
                 std::string(session->root()["workspaceDirectory"].text()), pairs.take());
        }
    }

private:
    // Then somebody else may have written it.
    bool came_with_repository(const std::string& folder, std::string_view name) const {
        // `git ls-files` prints the name only if the file is tracked. If git can't be run, takes
        // longer than ten seconds or prints nothing, the answer is no.
        auto asked = git::closed_git(folder, {"ls-files", "--", std::string(name)}, stop_);
        const auto said = asked ? run(*std::move(asked), {.deadline = Deadline::in_ms(10'000)}, stop_)
                                : std::unexpected(asked.error());
        return said && !said->out.empty();
    }
    void each_object(const std::string& path, const std::function<void(json::Value)>& f) const {
        for_each_line(path, stop_, [&](std::string_view line) {
            // Every line is parsed by itself, so one that is broken or only half written costs no
            // more than itself.
            const auto object = json::Document::parse(std::string(line));
            if (object && object->root().is(json::Kind::object)) f(object->root());
        });
    }
    // A file that can't be read and one that isn't valid JSON look the same to the callers: both
    // give nullopt, and they go on to the next.
    static std::optional<json::Document> document(const std::string& path) {
        auto text = read_file(path, kMostFile);
        auto read = text ? json::Document::parse(*std::move(text)) : fail("NoFile");
        return read ? std::optional(*std::move(read)) : std::nullopt;
    }
    // The one place where roles are told apart. Any other role neither begins nor ends a turn, so
    // system and tool messages leave an open question open.
    static void say(Pairs& pairs, std::string_view role, std::string text) {
        if (role == "user")
            pairs.ask(std::move(text));
        else if (is_one_of(role, {"assistant", "model", "gemini"}))
            pairs.answer(std::move(text));
    }
    static std::vector<HistoryTurn> messages(json::Value list, const char* role) {
        Pairs pairs(false);
        for (json::Value message : list.items()) {
            // `role` names the key that is tried first; a message without a string there is asked
            // for "role" instead.
            const json::Value who = message[role].string() ? message[role] : message["role"];
            say(pairs, who.text(), content_text(message["content"]));
        }
        return pairs.take();
    }

    // The transcript comes first. Only if it yields no turn do the Markdown files count, and of
    // these the first that has any text.
    void antigravity_task(const FoundFile& place) const {
        Pairs pairs(false);
        std::string folder;
        each_object(join_path(place.path, ".system_generated/logs/transcript.jsonl"), [&](json::Value line) {
            // Tried again on each line until one of them names a folder.
            if (folder.empty())
                folder = line["workspace"].string() ? line["workspace"].text() : line["cwd"].text();
            const json::Value role = line["role"].string() ? line["role"] : line["type"],
                              text = line["content"].string() ? line["content"] : line["text"];
            say(pairs, role.text(), std::string(trim_white_space(text.text())));
        });
        std::vector<HistoryTurn> turns = pairs.take();
        for (const char* name : {"task.md", "implementation_plan.md", "upgrade_plan.md"}) {
            if (!turns.empty()) break;
            const std::string text = read_file(join_path(place.path, name), 1 << 20).value_or("");
            if (trim_white_space(text).empty()) continue;
            std::string heading = "Antigravity session";
            for (std::string_view line : split(text, '\n'))
                if (line.starts_with('#')) {
                    // "## Add a login" gives "Add a login". For a line of nothing but "#" the
                    // search returns npos, which the minimum turns into the length, so that substr
                    // stays in range and the heading is empty.
                    heading = trim(line.substr(std::min(line.find_first_not_of('#'), line.size())));
                    break;
                }
            turns.push_back(
                {"Continue Antigravity task: " + heading, std::string(first_characters(text, 4000))});
        }
        give(place, {}, std::move(folder), std::move(turns));
    }

    // Every conversation leaves through here. Returning on empty turns keeps the promise that a
    // History has at least one, and the title below relies on it.
    void give(const FoundFile& file, std::string title, std::string folder,
              std::vector<HistoryTurn> turns) const {
        if (turns.empty() || stop_.requested()) return;
        // Who knows from where another one counts.
        if (!folder.starts_with('/') || folder.size() >= PATH_MAX || folder.contains('\0')) folder.clear();
        // Comes before the current folder is filled in, so that only a folder named by the history
        // itself is reported as a project.
        if (is_folder(folder)) reader_.project(folder);
        if (folder.empty()) folder = current_folder().value_or(".");
        title = title_of(title, turns[0].user);
        reader_.conversation({to_valid_utf8(file.path), std::move(title), to_valid_utf8(folder),
                              std::move(turns), file.changed});
    }

    const HistoryReader& reader_;
    const Cancel& stop_;
};

}  // namespace

const HistorySource* history_source(std::string_view word) {
    // The known words are all in lower case and are compared whole: " Claude-Code " finds the
    // first source, "clau" finds none. The pointer leads into the static table and stays valid.
    const std::string wanted = lower_ascii(trim(word));
    for (const HistorySource& source : kHistorySources)
        for (std::string_view known : split(source.words, ' '))
            if (known == wanted) return &source;
    return nullptr;
}

void read_histories(const HistorySource& source, const std::vector<std::string>& projects,
                    const HistoryReader& reader, const Cancel& stop) {
    const Histories histories(reader, stop);
    // The index comes from the address, so `source` must be an element of kHistorySources and not
    // a copy. The cases follow the order of that table; an entry added to it needs its own case,
    // or it falls to the default.
    switch (&source - kHistorySources) {
        case 0: return histories.claude();
        case 1: return histories.codex();
        case 2: return histories.opencode();
        case 3: return histories.antigravity();
        case 4: return histories.gemini();
        case 5: return histories.cursor();
        case 6: return histories.aider(projects);
        default: return histories.continue_dev();
    }
}

}  // namespace zelk::background
