#include "app/state/sent_message.h"

#include <sys/stat.h>

#include <utility>

#include "app/markdown/references.h"
#include "app/state/composer.h"
#include "app/state/prompt_content.h"
#include "app/state/submit.h"
#include "base/text/cut.h"

namespace zelk::app {

SentMessage split_message(std::string_view message) {
    constexpr std::string_view kClip = "📎 ";
    SentMessage out;
    for (std::string_view line : split(message, '\n')) {
        if (size_t middle = line.find("](");
            line.starts_with("![") && line.ends_with(')') && middle != line.npos) {
            std::string_view target = line.substr(middle + 2, line.size() - middle - 3);
            std::string path = file_url_to_path(target).value_or(std::string(target));
            if (path.starts_with('/') && media_kind(path) != MediaKind::other) {
                out.files.push_back(std::move(path));
                continue;
            }
        } else if (line.starts_with(kClip)) {
            out.files.emplace_back(line.substr(kClip.size()));
            continue;
        }
        out.text.append(out.text.empty() ? "" : "\n").append(line);
    }
    return out;
}

void attach_again(App& app, const SentMessage& message) {
    for (const std::string& path : message.files)
        if (struct stat status{};
            path.starts_with('/') && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode))
            attach_file(app, path);
}

void send_again(App& app, const std::string& message) {
    const SentMessage sent = split_message(message);
    Composer& composer = app.composer;
    const std::string text = composer.text;
    auto chips = std::exchange(composer.chips, {}), files = std::exchange(composer.attached_paths, {});
    attach_again(app, sent);
    submit_composer_message(app, sent.text);
    composer.chips = std::move(chips);
    composer.attached_paths = std::move(files);
    if (composer.text != text) set_composer_text(app, text);
}

}  // namespace zelk::app
