#include "app/chat/mention_files.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <set>

#include "app/config/letters.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostFromGit = 20'000, kMostWalked = 5'000, kMostShown = 10;
constexpr int kDepth = 4;

std::vector<std::string> by_git(const std::string& folder, const Cancel& stop) {
    Command command{.argv = {"git", "ls-files", "--cached", "--others", "--exclude-standard"}, .cwd = folder};
    auto answer = run(std::move(command), {.deadline = Deadline::in_ms(10'000), .out_bytes = 8 << 20}, stop);
    std::vector<std::string> files;
    if (!answer || !answer->end.ok()) return files;
    std::string text = to_valid_utf8(answer->out);
    for (std::string_view line : split(text, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!line.empty() && files.size() < kMostFromGit) files.emplace_back(line);
    }
    return files;
}

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};

void walk(const std::string& root, const std::string& below, int depth, std::vector<std::string>& files) {
    if (depth > kDepth || files.size() > kMostWalked) return;
    std::unique_ptr<DIR, CloseFolder> folder(opendir((root + "/" + below).c_str()));
    if (!folder) return;
    while (const dirent* entry = readdir(folder.get())) {
        std::string name = to_valid_utf8(entry->d_name);
        if (name.starts_with('.') || name == "dist" || name == "build" || name == "target" ||
            name == "node_modules")
            continue;
        struct stat status{};
        std::string path = below + name;
        if (stat((root + "/" + path).c_str(), &status) == 0 && S_ISDIR(status.st_mode))
            walk(root, path + "/", depth + 1, files);
        else
            files.push_back(std::move(path));
    }
}

}  // namespace

std::vector<std::string> list_mention_files(const std::string& folder, const Cancel& stop) {
    std::vector<std::string> files = by_git(folder, stop);
    if (files.empty()) walk(folder, "", 0, files);
    std::set<std::string> folders;
    for (const std::string& file : files)
        for (size_t at = file.rfind('/'); at != std::string::npos && at > 0; at = file.rfind('/', at - 1))
            if (!folders.insert(file.substr(0, at + 1)).second) break;
    files.insert(files.end(), folders.begin(), folders.end());
    return files;
}

std::vector<std::string> best_mentions(const std::vector<std::string>& files, std::string_view query) {
    std::vector<std::pair<size_t, const std::string*>> found;
    for (const std::string& file : files) {
        size_t rank = file.size();
        if (query.empty()) {
            rank += 10 * static_cast<size_t>(std::ranges::count(file, '/'));
        } else {
            std::string lower = lower_case(file);
            std::string_view name = lower;
            while (name.ends_with('/')) name.remove_suffix(1);
            name = name.substr(name.rfind('/') + 1);
            if (!name.starts_with(query)) {
                if (!lower.contains(query)) continue;
                rank += 1000;
            }
        }
        found.emplace_back(rank, &file);
    }
    auto before = [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : *a.second < *b.second;
    };
    size_t shown = std::min(found.size(), kMostShown);
    std::partial_sort(found.begin(), found.begin() + static_cast<ptrdiff_t>(shown), found.end(), before);
    std::vector<std::string> best;
    for (size_t i = 0; i < shown; ++i) best.push_back(*found[i].second);
    return best;
}

}  // namespace zelk::app
