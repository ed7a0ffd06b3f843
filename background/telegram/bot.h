#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

// A person texts the agent from their phone. What it is to know stands in the environment (ZELK_TELEGRAM_…).
namespace zelk::background {

// Whether the agent may read the file without asking, where it works in that folder and mode. No link leads
// to that path.
using MayRead =
    std::function<bool(const std::string& path, const std::string& folder, std::string_view permission_mode)>;

// Until it is stopped, or can't go on: then the error's sentence says why. Only files that the agent may read
// are sent.
Result<void> run_telegram_bot(const MayRead& may_read, const Cancel& stop);

struct TelegramProject {
    std::string name, folder;
};
// "@name" or a part of it, in any case; null: none.
const TelegramProject* find_project(const std::vector<TelegramProject>& projects, std::string_view query);

// The first word that names a project, and the text without it.
struct TaggedText {
    const TelegramProject* project;
    std::string text;
};
TaggedText split_project_tag(std::string_view text, const std::vector<TelegramProject>& projects);

// Files that an answer names, to be sent along: at most four.
struct ReplyAttachment {
    bool is_picture;
    std::string path;
    bool operator==(const ReplyAttachment&) const = default;
};
std::vector<ReplyAttachment> find_reply_attachments(std::string_view answer, std::string_view folder);

}  // namespace zelk::background
