#include "engine/tui/cards/approval_card.h"

#include <algorithm>
#include <utility>

#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using Choice = policy::ApprovalAnswer::Choice;

constexpr size_t kLongestNote = 4096;

const policy::CommandAction* command_of(const policy::Action& action) {
    return std::get_if<policy::CommandAction>(&action.detail);
}
const policy::FileMutation* change_of(const policy::Action& action) {
    return std::get_if<policy::FileMutation>(&action.detail);
}

std::string kind_label(const policy::Action& action) {
    if (command_of(action)) return "Command";
    if (auto* change = change_of(action)) return change->edit ? "Edit file" : "Write file";
    if (std::holds_alternative<policy::McpIdentity>(action.detail)) return "MCP tool";
    return "Tool";
}

std::string question(const policy::Action& action) {
    if (auto* command = command_of(action)) {
        if (command->run == policy::CommandAction::Run::monitor_scheduled && !command->every.empty())
            return "Would you like to run the following command every " + printable(command->every) + "?";
        return "Would you like to run the following command?";
    }
    if (auto* change = change_of(action))
        return change->edit ? "Would you like to edit this file?"
                            : "Would you like to create or update this file?";
    if (std::holds_alternative<policy::McpIdentity>(action.detail)) return "Allow this MCP tool call?";
    return "Would you like to allow this action?";
}

std::string reason(const policy::ApprovalRequest& request) {
    if (!request.reason.empty()) return printable(request.reason);
    if (command_of(request.action)) return {};
    if (change_of(request.action)) return "Reason: This action changes files in your workspace.";
    if (std::holds_alternative<policy::McpIdentity>(request.action.detail))
        return "Reason: This MCP tool needs approval before zelk can send the request.";
    return "Reason: This action needs approval before zelk can continue.";
}

// The last part of a note that is being written.
std::string end_of(std::string_view text, int columns) {
    std::string safe = printable(text);
    size_t from = 0;
    while (from < safe.size() && display_width(std::string_view(safe).substr(from)) > columns)
        from += utf8_step(safe, from).size;
    return safe.substr(from);
}

// The text in rows of at most `columns`, broken anywhere: nothing is left out and nothing is moved.
std::vector<std::string> hard_wrap(std::string_view text, int columns) {
    std::vector<std::string> rows;
    for (std::string_view line : split(text, '\n')) {
        std::string safe = printable(line);
        do {
            std::string_view part = fit_columns(safe, std::max(columns, 4));
            if (part.empty()) part = std::string_view(safe).substr(0, utf8_step(safe).size);
            rows.emplace_back(part);
            safe.erase(0, part.size());
        } while (!safe.empty());
    }
    return rows;
}

}  // namespace

ApprovalCard::ApprovalCard(policy::ApprovalRequest request) : request_(std::move(request)) {
    const bool file = change_of(request_.action);
    options_.push_back({Choice::once, file ? "Apply once" : "Yes"});
    if (!request_.always_label.empty())
        options_.push_back({Choice::always, printable(request_.always_label)});
    options_.push_back({Choice::deny, file ? "Don't apply" : "No"});
}

policy::ApprovalAnswer ApprovalCard::choose(size_t option) const {
    const Option& chosen = options_[option];
    return {chosen.choice, chosen.choice == Choice::always ? std::string() : chosen.note};
}

std::optional<policy::ApprovalAnswer> ApprovalCard::key(const Key& key) {
    using Kind = Key::Kind;
    auto move = [&](size_t by) {
        amending_ = false;
        selected_ = (selected_ + by) % options_.size();
    };
    Option& option = options_[selected_];
    // Whoever types a sentence doesn't mean this card, which came up under their hands: choices wait for a
    // pause.
    if (!amending_ && (key.kind == Kind::text || key.kind == Kind::enter)) {
        const int64_t now = monotonic_ms();
        const bool names_option =
            key.kind == Kind::enter || (key.text.size() == 1 && key.text[0] > '0' &&
                                        static_cast<size_t>(key.text[0] - '1') < options_.size());
        if (!names_option || now < typing_until_) {
            typing_until_ = now + kTypingPauseMs;
            return std::nullopt;
        }
    }
    switch (key.kind) {
        case Kind::escape: return policy::ApprovalAnswer{Choice::deny, {}};
        case Kind::enter: return choose(selected_);
        case Kind::up: move(options_.size() - 1); break;
        case Kind::down: move(1); break;
        case Kind::tab:
            if (amending_) break;
            if (request_.takes_note && option.choice != Choice::always)
                amending_ = true;
            else
                move(1);
            break;
        case Kind::backspace:
            if (amending_ && !option.note.empty())
                option.note = utf8_prefix(option.note, option.note.size() - 1);
            break;
        case Kind::control:
            if (key.character == 'c') return policy::ApprovalAnswer{Choice::deny, {}};
            if (key.character == 'u' && amending_) option.note.clear();
            break;
        case Kind::paste:
        case Kind::text:
            if (amending_) {
                if (option.note.size() + key.text.size() <= kLongestNote) option.note += key.text;
            } else if (key.kind == Kind::text) {
                return choose(static_cast<size_t>(key.text[0] - '1'));
            }
            break;
        default: break;
    }
    return std::nullopt;
}

std::vector<Line> ApprovalCard::request_rows(int columns, const Theme& theme) const {
    std::vector<Line> rows;
    const policy::Action& action = request_.action;
    if (auto* command = command_of(action)) {
        for (std::string& row : hard_wrap(command->command, columns - 4))
            rows.push_back({{"  $ ", theme.dim, {}}, {std::move(row), theme.text, {}}});
    } else if (auto* change = change_of(action)) {
        for (std::string& row : hard_wrap(change->path, columns - 2))
            rows.push_back({{"  " + std::move(row), theme.text, {}}});
        if (change->preview)
            for (const DiffLine& line : change->preview->lines) {
                using Kind = DiffLine::Kind;
                const bool added = line.kind == Kind::addition, removed = line.kind == Kind::deletion;
                const Style& style = added ? theme.added : removed ? theme.removed : theme.dim;
                std::string marker = added ? "+ " : removed ? "- " : "  ";
                for (std::string& row : hard_wrap(line.text, columns - 6))
                    rows.push_back({{"    " + marker + std::move(row), style, {}}});
            }
    } else {
        for (std::string& row : hard_wrap(action.tool + " " + action.arguments_json, columns - 2))
            rows.push_back({{"  " + std::move(row), theme.text, {}}});
    }
    return rows;
}

bool ApprovalCard::hides_command() const { return cut_ && command_of(request_.action); }

std::vector<Line> ApprovalCard::whole(int columns, const Theme& theme) const {
    return request_rows(columns, theme);
}

std::vector<Line> ApprovalCard::view(int columns, int max_rows, const Theme& theme) const {
    Style strong = theme.text;
    strong.bold = true;
    auto row = [&](std::string text, const Style& style) {
        return Line{{std::string(fit_columns(text, columns)), style, {}}};
    };
    std::string title = request_.subagent.empty()
                            ? "Permission needed · Choose one"
                            : "Subagent " + printable(request_.subagent) + " needs permission";
    std::string kind = kind_label(request_.action);
    int gap = columns - 4 - display_width(title) - display_width(kind);
    Line head{{"  " + title, strong, {}}};
    if (gap > 0) head.push_back({std::string(gap, ' ') + kind, theme.statusline, {}});

    std::vector<Line> rows{rule_row(columns, theme), head, row("  " + question(request_.action), strong)};
    for (std::string& why : hard_wrap(reason(request_), columns - 2))
        if (!why.empty()) rows.push_back(row("  " + why, theme.dim));
    for (const std::string& note : request_.notes)
        for (std::string& part : hard_wrap(note, columns - 2))
            rows.push_back(row("  " + part, theme.warning));

    std::vector<Line> options;
    for (size_t i = 0; i < options_.size(); ++i) {
        const Option& option = options_[i];
        const std::string label = std::to_string(i + 1) + ". " + option.label;
        const bool selected = i == selected_;
        Line line{{selected ? "  ❯ " : "    ", theme.tag, {}},
                  {label, selected ? theme.tag : theme.text, {}}};
        if (selected && amending_ && option.note.empty())
            append(line,
                   option.choice == Choice::once ? ", and tell zelk what to do next"
                                                 : ", and tell zelk what to do differently",
                   theme.statusline);
        if (!option.note.empty()) {
            append(line, ", ", theme.text);
            append(line, end_of(option.note, columns - line_width(line) - 2), theme.text);
        }
        if (selected && amending_) append(line, "▏", theme.accent);
        options.push_back(fit_line(std::move(line), columns));
    }
    const bool amend = request_.takes_note && options_[selected_].choice != Choice::always;
    const std::string digits = "1–" + std::to_string(options_.size());
    const std::string hints[] = {
        digits + (amend ? " choose now    ↑↓ options    tab amend    enter confirm    esc cancel"
                        : " choose now    ↑↓ or tab options    enter confirm    esc cancel"),
        digits + " choose now    enter confirm    esc cancel", "enter confirm    esc cancel"};
    const std::string_view hint_views[] = {hints[0], hints[1], hints[2]};

    std::vector<Line> request = request_rows(columns, theme);
    size_t room = std::max(1, max_rows - static_cast<int>(rows.size() + options.size()) - 3);
    cut_ = request.size() > room;
    if (cut_) {
        size_t hidden = request.size() - room + 1;
        request.resize(room - 1);
        request.push_back(
            row("  … " + std::to_string(hidden) + " more lines · ctrl+o shows all", theme.warning));
    }
    rows.insert(rows.end(), request.begin(), request.end());
    rows.push_back({});
    rows.insert(rows.end(), options.begin(), options.end());
    rows.push_back({});
    rows.push_back(hint_row(hint_views, columns, theme));
    return rows;
}

}  // namespace zelk::tui
