/*
 * Writes the task that shows as a Markdown document and saves it where the person chooses.
 * `export_task` builds the whole text before it opens the file dialog, so messages that arrive
 * while the dialog is open are not in it. Each transcript item goes to the `add` made for its
 * type, which appends to one `Document`; after them comes the list of changed files. The write
 * runs through the backstage and ends in a toast, whether it worked or not.
 */
#include "app/chat/export_task.h"

#include <fmt/format.h>

#include <QStandardPaths>
#include <filesystem>

#include "app/chat/rows.h"
#include "app/config/letters.h"
#include "app/state/backstage.h"
#include "app/state/changed_files.h"
#include "app/state/projects.h"
#include "app/state/sent_message.h"
#include "app/state/thread_title.h"
#include "app/state/transcript.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

constexpr size_t kLongestName = 60;

// Between more backquotes than there are inside.
std::string code_span(std::string_view text) {
    size_t longest = 0, run = 0;
    // For a`b the longest run is 1, so the fence is two backquotes. The blanks inside the fence
    // keep a backquote at the edge of the text from joining it.
    for (char c : text) longest = std::max(longest, run = c == '`' ? run + 1 : 0);
    const std::string fence(longest + 1, '`');
    return longest == 0 ? fmt::format("`{}`", text) : fmt::format("{0} {1} {0}", fence, text);
}

// Keeps the spacing of Markdown: blocks are parted by an empty line, while rows follow each other
// closely as one list. `in_list_` remembers that the last row still lacks its empty line.
class Document {
public:
    explicit Document(std::string_view title) { block("# " + std::string(title)); }

    void block(std::string_view text) {
        // A row ends with one line break. The second one is added here, or Markdown could read the
        // block as part of the last row.
        if (std::exchange(in_list_, false)) text_ += '\n';
        text_.append(text).append("\n\n");
    }
    void row(std::string_view text) {
        in_list_ = true;
        text_.append("- ").append(text) += '\n';
    }
    // Empties the document, hence only for one that is given up. Blank ends are cut so that the
    // file closes with exactly one line break.
    std::string take() && {
        text_.resize(text_.find_last_not_of(" \t\r\n") + 1);
        return std::move(text_) + '\n';
    }

private:
    std::string text_;
    bool in_list_ = false;
};

// The heading is written even when a message has only attachments. Of these just the file names go
// out, not their folders.
void add(Document& out, const UserMessage& message) {
    const SentMessage sent = split_message(message.text);
    out.block("## You");
    if (!trim(sent.text).empty()) out.block(sent.text);
    for (const std::string& file : sent.files) out.block("Attached: " + std::string(file_name(file)));
}

// Suggested follow-ups are split off first; a message with nothing else gets no heading either.
void add(Document& out, const AgentMessage& message) {
    const std::string_view text = trim(split_follow_ups(message.text).body);
    if (text.empty()) return;
    out.block("## Zelk");
    out.block(text);
}

// Every line gets its own mark, empty ones too, so that a thought with several paragraphs stays
// one quote.
void add(Document& out, const Thought& thought) {
    std::string quoted;
    for (std::string_view line : split(trim(thought.text), '\n'))
        quoted.append(quoted.empty() ? "> " : "\n> ").append(line);
    out.block(quoted);
}

// White space is collapsed because a row has to stay on one line. A call with neither subject nor
// title is left out.
void add(Document& out, const ToolCallItem& call) {
    std::string subject = collapse_white_space(tool_call_subject(call));
    if (subject.empty()) subject = collapse_white_space(call.title);
    if (!subject.empty()) out.row(code_span(subject) + (call.status == "failed" ? " (failed)" : ""));
}

// Catches the item types without an `add` of their own, so a new type is left out silently until
// it gets one.
void add(Document&, const auto&) {}

// With the error code a missing or unreadable folder raises no exception and leads to the home
// folder.
std::string downloads_folder() {
    const std::string folder =
        QStandardPaths::writableLocation(QStandardPaths::DownloadLocation).toStdString();
    std::error_code error;
    return std::filesystem::is_directory(folder, error) ? folder : home_folder();
}

// The first function only writes the file and holds its own copies; the app's state is touched in
// the second, which receives it.
void save(App& app, const std::string& path, std::string text) {
    app.backstage->run(
        [path, text = std::move(text)](const Cancel&) { return replace_user_file(path, text); },
        [path](App& state, Result<void> saved) {
            state.toast = saved ? translate("Saved {name}", {{"name", file_name(path)}})
                                : translate("Couldn't save the file: {error}",
                                            {{"error", translated_notice(saved.error())}});
        });
}

// A conversation as a Markdown document that can be handed on. What commands printed stays here.
std::string task_as_markdown(const ThreadState& thread, std::string_view title, std::string_view project) {
    Document out(title);
    if (!project.empty()) out.block("Project: " + std::string(project));
    for (const TranscriptItem& item : thread.items)
        std::visit([&](const auto& shown) { add(out, shown); }, item);
    TouchedFiles touched;
    const std::vector<TouchedFile>& files = touched.of(thread);
    if (!files.empty()) out.block("## Files changed");
    for (const TouchedFile& file : files)
        out.row(fmt::format("{} (+{} -{})", code_span(file.path), file.lines.added, file.lines.removed));
    return std::move(out).take();
}

// "Fix-the-parser.md"
std::string export_file_name(std::string_view title) {
    std::string name;
    for (size_t at = 0; at < title.size();) {
        std::string_view letter = first_characters(title.substr(at), 1);
        at += letter.size();
        const char c = letter[0];
        // A negative `char` is a byte beyond ASCII, so letters of other scripts stay while emoji
        // and signs become blanks.
        const bool stays = c < 0 ? is_all_letters(letter)
                                 : (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') ||
                                       (c >= 'a' && c <= 'z') || c == '-' || c == '_';
        name.append(stays ? letter : " ");
    }
    // Runs of dropped characters shrink to one dash: "Parser: fix/test" becomes
    // "Parser-fix-test.md".
    name = collapse_white_space(name);
    std::ranges::replace(name, ' ', '-');
    // Trimmed after the cut, which may itself end on a dash. A title of signs alone leaves nothing
    // and becomes "task.md".
    const std::string_view kept = trim(first_characters(name, kLongestName), "-");
    return std::string(kept.empty() ? "task" : kept) + ".md";
}

}  // namespace

void export_task(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (!thread || !has_messages(*thread)) {
        window.app.toast = translate("Open a task with messages to export it.");
        return;
    }
    const std::string title =
        thread->title.empty() || is_placeholder_title(thread->title) ? translate("New task") : thread->title;
    const std::string project =
        trim(thread->folder).empty() ? "" : project_display_name(*window.store, thread->folder);
    // The answer comes later, so the callback holds the finished text and a weak handle, not the
    // thread or the window. An empty choice means that the dialog was cancelled.
    ui::Application::current().ask_for_files(
        {.kind = ui::FileQuestion::save,
         .title = translate("Export to Markdown"),
         .folder = downloads_folder(),
         .name = export_file_name(title)},
        [self = cx.weak(),
         text = task_as_markdown(*thread, title, project)](const std::vector<std::string>& chosen) {
            if (!chosen.empty()) self.update([&](MainWindow& in, Cx&) { save(in.app, chosen[0], text); });
        });
}

}  // namespace zelk::app
