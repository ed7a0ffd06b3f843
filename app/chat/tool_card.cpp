/*
 * Draws tool calls in the transcript, either one to a card or several folded into a run. A header
 * is always built, with icon, label and a short subject, while the body is built only when its
 * fold is open. Fold states and the changed lines of edits live in ChatMemory, keyed by call id,
 * so they last from one frame to the next. tool_run draws its calls through tool_card, except for
 * explorations, whose calls get plain rows. The wording comes from the functions of tool_words.h,
 * and the helpers here choose and shorten what is shown.
 */
#include "app/chat/tool_card.h"

#include <algorithm>
#include <functional>

#include "app/chat/chat_memory.h"
#include "app/chat/rows.h"
#include "app/chat/tool_words.h"
#include "app/state/transcript.h"
#include "background/providers/model_words.h"
#include "base/json/json.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Colour, ui::Element, ui::Theme;

// These cap what a card draws, not what it counts or copies: the header's totals cover every
// changed line, and the copy button takes the whole output.
constexpr size_t kMostChangedLines = 60, kMostOutputLines = 40, kLongestLine = 2000;

// Puts the inserted and deleted lines of all diffs into one list, without the unchanged ones and
// without a mark of which file they belong to. A diff with no old text is compared with an empty
// one.
std::vector<ChangedLine> find_changes(const std::vector<DiffItem>& diffs) {
    std::vector<ChangedLine> lines;
    for (const DiffItem& diff : diffs) {
        std::string before = diff.old_text.value_or("");
        auto old_lines = split_lines(before), new_lines = split_lines(diff.new_text);
        for (const LineEdit& edit : diff_lines(old_lines, new_lines))
            if (edit.kind == LineEdit::inserted)
                lines.push_back({true, std::string(new_lines[edit.new_index])});
            else if (edit.kind == LineEdit::deleted)
                lines.push_back({false, std::string(old_lines[edit.old_index])});
    }
    return lines;
}

// An edit that has not been made yet says only in its arguments what it will do.
bool is_planned_edit(const ToolCallItem& call) {
    return call.kind == "edit" && call.diffs.empty() && is_live(call);
}

// Reads the edits out of the arguments in three shapes, and whatever is present adds up: a list
// under "edits", a single old_string and new_string at the root, and a whole "content". The last
// becomes a diff with no old text, so its lines count as added. Arguments that don't parse, as
// when they are still incomplete, give no edits.
std::vector<DiffItem> planned_edits(const ToolCallItem& call) {
    const auto input = json::Document::parse(call.raw_input);
    if (!input) return {};
    std::vector<DiffItem> edits;
    auto add = [&](json::Value edit) {
        edits.push_back({{}, std::string(edit["old_string"].text()), std::string(edit["new_string"].text())});
    };
    for (json::Value edit : (*input)["edits"].items()) add(edit);
    if ((*input)["old_string"]) add(input->root());
    if (const auto content = (*input)["content"].string()) edits.push_back({{}, {}, std::string(*content)});
    return edits;
}

// Compares texts only when they have changed, since this runs for each card drawn, open or folded.
// The result is kept under the call's id, and the reference points into that entry, so it must not
// be used after the entry is removed.
const std::vector<ChangedLine>& changed_lines(ChatMemory& chat, const ToolCallItem& call) {
    const std::hash<std::string_view> hash_of;
    const bool planned = is_planned_edit(call);
    // A planned edit is known by its arguments and a made one by its texts, so the lines are found
    // again when the arguments change and when the real diffs replace them.
    size_t hash = planned ? hash_of(call.raw_input) : 1;
    // The path is left out, as it has no part in which lines changed. Multiplying by 31 makes the
    // order of the texts count.
    for (const DiffItem& diff : call.diffs)
        hash = (hash * 31 + hash_of(diff.new_text)) * 31 + (diff.old_text ? hash_of(*diff.old_text) : 0);
    Changes& kept = chat.changes[call.id];
    // The exchange stores the new hash and compares the old one in one go, so the next frame with
    // the same texts skips the work.
    if (std::exchange(kept.of, hash) != hash)
        kept.lines = find_changes(planned ? planned_edits(call) : call.diffs);
    // Set on each look, also when the lines were still good, so that it tells when the entry was
    // last needed.
    kept.used = chat.frame;
    return kept.lines;
}

Element pulsing_icon(std::string_view name, std::string id, float seconds, const Theme& theme) {
    return ui::pulse(ui::icon(name, 14, theme.text), std::move(id), 0.38f, seconds);
}

Element chevron(bool open, const Theme& theme) {
    return ui::icon(open ? "chevron-down" : "chevron-right", 11, theme.text_faint);
}

std::string first_line(std::string_view text) {
    for (std::string_view line : split(text, '\n'))
        if (!trim(line).empty()) return std::string(trim(line));
    return {};
}

// Prefers the agent's name, then the subject from the call, then the path of its first diff. Only
// an edit's subject is cut to the last part of its path; for other kinds it may be a command or a
// pattern and stays as it is.
std::string subject_of(const ToolCallItem& call, const Delegation& delegation) {
    if (!delegation.agent.empty()) return delegation.agent;
    std::string subject = tool_call_subject(call);
    if (!subject.empty()) return call.kind == "edit" ? path_tail_for_display(subject) : subject;
    return call.diffs.empty() ? "" : path_tail_for_display(call.diffs[0].path);
}

// Takes the first line that has words and doesn't begin like JSON. From "{", "[1]" and "Built 3
// targets" on three lines, it gives the last. It reads line by line and stops at the first match
// instead of splitting all the output.
std::string preview_of(std::string_view output) {
    while (!output.empty()) {  // it may be long
        const size_t end = std::min(output.find('\n'), output.size());
        std::string_view words = trim(output.substr(0, end));
        // The cut to 400 comes first, so that a huge line isn't gone through whole just to show 48
        // characters of it.
        if (!words.empty() && words[0] != '[' && words[0] != '{')
            return truncate_with_dots(collapse_white_space(first_characters(words, 400)), 48);
        // The last line may have no newline; end is then the size, and end + 1 would remove more
        // than there is.
        output.remove_prefix(std::min(end + 1, output.size()));
    }
    return {};
}

std::string more_lines(size_t n) { return translate("{n} more lines", {{"n", std::to_string(n)}}); }

// With 75 lines, it draws 60 and then says that there are 15 more.
Element changes(const std::vector<ChangedLine>& lines, const Theme& theme) {
    Element all = ui::column().mono().text_size(12, 19);
    for (size_t i = 0; i < std::min(lines.size(), kMostChangedLines); ++i)
        all.add(ui::row()
                    .gap(8)
                    .colour(lines[i].added ? theme.green() : theme.red)
                    .child(ui::row().width(8).rigid().child(ui::text(lines[i].added ? "+" : "-")))
                    .child(ui::text(cut_end(lines[i].text, kLongestLine, "…")).ellipsis()));
    if (lines.size() > kMostChangedLines)
        all.add(ui::text(more_lines(lines.size() - kMostChangedLines)).colour(theme.text_faint));
    return all;
}

// Blank space at the end goes first, so that empty last lines neither take up room nor count among
// the "more lines". Of 50 lines, the first 40 are shown and 10 are counted.
Element output(std::string_view text, const Theme& theme) {
    while (!text.empty() && std::string_view(" \t\r\n").contains(text.back())) text.remove_suffix(1);
    auto lines = split(text, '\n');
    std::string shown;
    for (size_t i = 0; i < std::min(lines.size(), kMostOutputLines); ++i)
        shown.append(i ? "\n" : "").append(cut_end(lines[i], kLongestLine, "…"));
    if (lines.size() > kMostOutputLines) shown += "\n" + more_lines(lines.size() - kMostOutputLines);
    return ui::text(std::move(shown)).mono().text_size(12, 19).colour(theme.text_muted);
}

// Whole, of the card that was clicked.
void copy_output(const App& app, const std::string& id) {
    // The button keeps only the call's id and looks the call up when clicked, since the items may
    // have changed since the card was drawn. If the task or the call is gone, nothing is copied.
    const ThreadState* thread = current_thread(app);
    if (!thread) return;
    for (const TranscriptItem& item : thread->items)
        if (const auto* call = std::get_if<ToolCallItem>(&item); call && call->id == id) {
            // The card shows a refusal in place of the raw output, so the copy does the same.
            const std::string refusal = refusal_of(*call);
            ui::Application::current().copy(refusal.empty() ? call->output_text : refusal);
        }
}

// What was asked stands in a box, above what came back. Either may be absent.
Element delegated(const Delegation& delegation, const std::string& result, const Theme& theme) {
    Element all = ui::column().gap(8).text_size(12.5f, 19);
    if (!trim(delegation.message).empty())
        all.add(
            ui::row().padding(10, 7).radius(8).fill(theme.tint_faint).child(ui::text(delegation.message)));
    if (!result.empty()) all.add(ui::text(result).colour(theme.text_soft));
    return all;
}

using Calls = std::vector<const ToolCallItem*>;

bool is_on_desktop(const ToolCallItem* call) { return call->name == "computer_use"; }
bool is_all_on_desktop(const Calls& calls) { return std::ranges::all_of(calls, is_on_desktop); }

// What a run of calls has done, in a line.
std::string work_summary(const Calls& calls) {
    const std::string count = std::to_string(calls.size());
    if (is_all_on_desktop(calls)) return translate("Desktop activity · {n} actions", {{"n", count}});
    // A desktop call doesn't count as a command even if its kind is "execute", so a mix of the two
    // is summed up as tool activity.
    const bool only_commands = std::ranges::all_of(
        calls, [](const ToolCallItem* call) { return call->kind == "execute" && !is_on_desktop(call); });
    return only_commands ? translate("Command activity · {n} commands", {{"n", count}})
                         : translate("Tool activity · {n} actions", {{"n", count}});
}
std::string search_summary(const Calls& calls) {
    // Whatever isn't a read counts as a search. Three reads and two other calls give "Explored 3
    // files and 2 searches", and if one of the two is zero, only the other is named.
    const auto reads = static_cast<size_t>(std::ranges::count(calls, "read", &ToolCallItem::kind));
    const size_t searches = calls.size() - reads;
    if (searches == 0) return translate_count(reads, "Read 1 file"_t, "Read {n} files"_t);
    if (reads == 0) return translate_count(searches, "Searched 1 time"_t, "Searched {n} times"_t);
    return translate("Explored {files} and {searches}",
                     {{"files", translate_count(reads, "1 file"_t, "{n} files"_t)},
                      {"searches", translate_count(searches, "1 search"_t, "{n} searches"_t)}});
}

}  // namespace

Element line_counts(const LineTotals& lines, const Theme& theme) {
    return ui::row()
        .gap(5)
        .rigid()
        .child(
            ui::text("+" + std::to_string(lines.added) + (lines.has_more ? "…" : "")).colour(theme.green()))
        .child(ui::text("-" + std::to_string(lines.removed)).colour(theme.red));
}

// Gathers all that the header needs first, then decides on the body. A call with nothing to unfold
// gets no chevron and a plain arrow for a cursor, and it stays a single line even if its fold is
// marked open.
Element tool_card(MainWindow& window, Cx& cx, const ToolCallItem& call) {
    const Theme& theme = cx.theme();
    const bool agent = is_agent_tool_call(call), failed = call.broke();
    const Delegation delegation = agent ? read_delegation(call) : Delegation{};
    // An agent can work on after its call has returned, so its card stays active for longer than
    // the call is live.
    const bool active = agent ? agent_works(call) : is_live(call);
    const std::vector<ChangedLine>& lines = changed_lines(window.memory.of<ChatMemory>(), call);
    const auto added = static_cast<size_t>(std::ranges::count_if(lines, &ChangedLine::added));
    // The lines count as well as the diffs, because a planned edit has lines before it has any
    // diffs. An agent's message alone is also enough.
    const bool has_body =
        !trim(call.output_text).empty() || !call.diffs.empty() || !lines.empty() || delegation.has_message;
    const bool open = window.memory.of<ChatMemory>().is_open(call.id);

    Element header = fold_header("tr-" + call.id, call.id, cx);
    if (!has_body) header = std::move(header).cursor(ui::Cursor::arrow);
    if (active) {
        header.add(pulsing_icon(tool_call_icon(call), "tic-" + call.id, 0.95f, theme));
        header.add(ui::shimmer_text("tsh-" + call.id, tool_call_label(call), 13, theme).rigid());
    } else {
        header.add(ui::icon(tool_call_icon(call), 14, failed ? theme.red : theme.text_faint));
        header.add(ui::text(tool_call_label(call))
                       .text_size(13, 21)
                       .colour(failed ? theme.red : theme.text_muted)
                       .rigid());
    }
    if (std::string subject = first_line(subject_of(call, delegation)); !subject.empty())
        header.add(ui::text(truncate_with_dots(subject, 68))
                       .ellipsis()
                       .mono()
                       .text_size(12, 21)
                       .colour(theme.text_soft));
    if (!delegation.model.empty())
        header.add(ui::row()
                       .padding(6, 1)
                       .rigid()
                       .radius(6)
                       .fill(theme.tint_faint)
                       .child(ui::text(background::shown_model_name(delegation.model))
                                  .text_size(11)
                                  .colour(theme.text_muted)));
    // Only a call that is over and hasn't failed shows a piece of its output. Edits are left out,
    // as the line counts sum them up.
    if (!active && call.status != "failed" && call.kind != "edit" && call.diffs.empty())
        if (std::string preview = preview_of(call.output_text); !preview.empty())
            header.add(
                ui::text(std::move(preview)).ellipsis().shrink(4).text_size(12, 21).colour(theme.text_faint));
    if (!lines.empty())
        header.add(line_counts({.added = added, .removed = lines.size() - added}, theme).text_size(12, 21));
    if (has_body) header.add(chevron(open, theme));

    Element card = ui::column().gap(4).child(std::move(header));
    if (!open || !has_body) return card;
    Element body = detail_panel(theme);
    // The first that fits is shown: an agent's message and result, then changed lines, then
    // output. Thus the output of a call with changed lines isn't shown in its body.
    if (agent)
        body.add(delegated(delegation, agent_result(call), theme));
    else if (!lines.empty())
        body.add(changes(lines, theme));
    else if (const std::string refusal = refusal_of(call); !trim(call.output_text).empty())
        body.add(ui::row()
                     .gap(8)
                     .child(output(refusal.empty() ? call.output_text : refusal, theme).fill_rest())
                     .child(copy_button("tc-" + call.id, theme)
                                .on_click(cx.listen([id = call.id](const MainWindow& in, Cx&) {
                                    copy_output(in.app, id);
                                }))));
    return std::move(card).child(std::move(body));
}

// Draws a group as one header that unfolds into its calls. The group must hold at least one item,
// and each must be the index of a tool call: std::get throws on any other kind, and calls[0] is
// read without a check.
Element tool_run(MainWindow& window, Cx& cx, const ThreadState& thread, const TranscriptGroup& group) {
    const Theme& theme = cx.theme();
    Calls calls;
    for (size_t item : group.items) calls.push_back(&std::get<ToolCallItem>(thread.items[item]));
    const bool exploring = group.kind == TranscriptGroup::exploration;
    // A lone command needs no fold around it, but a lone read still gets its summary, "Read 1
    // file".
    if (!exploring && calls.size() == 1) return tool_card(window, cx, *calls[0]);

    const ToolCallItem* live = nullptr;
    // There is no break, so the last live call wins and the header follows the newest work.
    for (const ToolCallItem* call : calls)
        if (is_live(*call)) live = call;
    const bool failed = std::ranges::any_of(calls, [](const ToolCallItem* call) { return call->broke(); });
    // The first call names the run, so the fold stays as it was while more calls join at the end.
    // The prefix keeps it apart from the first card's own fold, which goes by the bare id.
    const std::string& first = calls[0]->id;
    const std::string key = (exploring ? "ex-" : "rn-") + first;
    const bool open = window.memory.of<ChatMemory>().is_open(key);
    const std::string_view icon = exploring                  ? "explore"
                                  : is_all_on_desktop(calls) ? "desktop-action"
                                                             : "terminal";

    Element header = fold_header((exploring ? "exg-" : "rng-") + first, key, cx);
    if (live) {
        header.add(
            pulsing_icon(icon, (exploring ? "exic-" : "rnic-") + first, exploring ? 1.05f : 0.95f, theme));
        header.add(ui::shimmer_text((exploring ? "exs-" : "rns-") + first, tool_call_label(*live), 13, theme)
                       .rigid());
        std::string subject = tool_call_subject(*live);
        subject = collapse_white_space(exploring ? path_tail_for_display(subject) : subject);
        header.add(ui::text(truncate_with_dots(subject, exploring ? 80 : 68))
                       .ellipsis()
                       .mono()
                       .text_size(12, 21)
                       .colour(theme.text_soft));
    } else {
        // One failed read or search doesn't colour an exploration's header; its own row inside
        // turns red instead.
        header.add(ui::icon(icon, 14, failed && !exploring ? theme.red : theme.text_faint));
        header.add(ui::text(exploring ? search_summary(calls) : work_summary(calls))
                       .ellipsis()
                       .text_size(13, 21)
                       .colour(theme.text_muted));
    }
    header.add(chevron(open, theme));
    Element run = ui::column().gap(4).child(std::move(header));
    // Returning here spares a folded run the building of its cards, and with it the search for
    // their changed lines.
    if (!open) return run;

    Element panel = detail_panel(theme).gap(exploring ? 2 : 3);
    for (const ToolCallItem* call : calls) {
        if (!exploring) {
            panel.add(tool_card(window, cx, *call));
            continue;
        }
        const bool broken = call->broke();
        panel.add(ui::row()
                      .gap(6)
                      .align(ui::Align::center)
                      .child(ui::icon(tool_call_icon(*call), 13, broken ? theme.red : theme.text_faint))
                      .child(ui::text(tool_call_label(*call))
                                 .text_size(13, 21)
                                 .colour(broken ? theme.red : theme.text_muted)
                                 .rigid())
                      .child(ui::text(collapse_white_space(tool_call_subject(*call)))
                                 .ellipsis()
                                 .mono()
                                 .text_size(12, 21)
                                 .colour(theme.text_soft)));
    }
    return std::move(run).child(std::move(panel));
}

}  // namespace zelk::app
