#include "engine/tui/cards/approval_card.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Choice = policy::ApprovalAnswer::Choice;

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
    if (command_of(action)) return "Would you like to run the following command?";
    if (auto* change = change_of(action))
        return change->edit ? "Would you like to make the following edit?"
                            : "Would you like to write the following file?";
    return "Would you like to run the following action?";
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

ApprovalCard::ApprovalCard(const policy::ApprovalRequest& request) : request_(request) {}

policy::ApprovalAnswer ApprovalCard::choose(int option) const {
    Choice choice = option == 0 ? Choice::once : option == 1 ? Choice::always : Choice::deny;
    return {choice, option == 1 ? std::string() : note_};
}

std::optional<policy::ApprovalAnswer> ApprovalCard::key(const Key& key) {
    const bool always = !request_.always_label.empty();
    auto move = [&](int by) {
        amending_ = false;
        note_.clear();
        do selected_ = (selected_ + by + 3) % 3;
        while (selected_ == 1 && !always);
    };
    if (key.kind == Key::Kind::escape) return policy::ApprovalAnswer{Choice::deny, {}};
    if (key.kind == Key::Kind::enter) return choose(selected_);
    if (key.kind == Key::Kind::up) move(-1);
    if (key.kind == Key::Kind::down) move(1);
    if (key.kind == Key::Kind::tab) {
        if (request_.takes_note && selected_ != 1 && !amending_)
            amending_ = true;
        else
            move(1);
    }
    if (key.kind == Key::Kind::backspace && amending_)
        note_ = utf8_prefix(note_, note_.empty() ? 0 : note_.size() - 1);
    if (key.kind == Key::Kind::text || key.kind == Key::Kind::paste) {
        if (amending_)
            note_ += key.text;
        else if (key.text == "1" || (key.text == "2" && always) || key.text == "3")
            return choose(key.text[0] - '1');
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
    std::string label = kind_label(request_.action);
    int gap = columns - 4 - display_width(title) - display_width(label);
    Line head{{"  " + title, strong, {}}};
    if (gap > 0) head.push_back({std::string(gap, ' ') + label, theme.statusline, {}});

    std::vector<Line> rows{head, row("  " + question(request_.action), strong)};
    if (!request_.reason.empty()) rows.push_back(row("  " + printable(request_.reason), theme.dim));
    for (const std::string& note : request_.notes) rows.push_back(row("  " + printable(note), theme.warning));

    std::vector<Line> options;
    std::string labels[] = {
        "1. Yes", request_.always_label.empty() ? "" : "2. " + printable(request_.always_label), "3. No"};
    for (int i = 0; i < 3; ++i) {
        if (labels[i].empty()) continue;
        if (i != selected_) {
            options.push_back(row("    " + labels[i], theme.text));
        } else if (amending_) {
            Line line{{"  ❯ " + labels[i] + ", ", theme.tag, {}}};
            if (note_.empty())
                line.push_back(
                    {i == 0 ? "and tell zelk what to do next" : "and tell zelk what to do differently",
                     theme.statusline,
                     {}});
            else
                line.push_back({one_line(note_, std::max(columns - 14, 4)), theme.text, {}});
            options.push_back(std::move(line));
        } else {
            options.push_back(row("  ❯ " + labels[i], theme.tag));
        }
    }
    std::string hint = "  1–3 choose now    ↑↓ options    tab amend    enter confirm    esc cancel";
    if (display_width(hint) > columns) hint = "  enter confirm    esc cancel";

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
    rows.push_back(row(hint, theme.dim));
    return rows;
}

}  // namespace zelk::tui
