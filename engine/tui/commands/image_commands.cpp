/*
 * Attaches images to the next prompt, lists them and drops them. A path from run_image and bytes
 * from attach_image both become a Result that attach puts into a tab's composer, telling the
 * outcome there. run_images works on what the shown tab's composer holds, and run_paste leaves the
 * work to the paster.
 */
#include "engine/tui/commands/image_commands.h"

#include <utility>
#include <vector>

#include "base/files/path.h"
#include "base/text/display.h"
#include "engine/conversation/attach_image.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/paster.h"
#include "engine/tui/composer/prompt_images.h"

namespace zelk::tui {
namespace {

using conversation::ImageAttachment;

void attach(AgentTab& tab, Result<ImageAttachment> image, const std::string& note) {
    auto tell = [&](std::string_view text) { say(tab, Notice::Tone::info, "images", text); };
    if (!image) return say(tab, Notice::Tone::error, "images", conversation::image_problem(image.error()));
    if (!note.empty()) tell(note);
    // The name has to be read before the image is moved into the composer.
    const std::string name = printable(file_name(image->path));
    // A full composer refuses the image, and then changed() isn't called.
    if (!tab.prompt().composer().attach(std::move(*image))) return tell("input is full; image not attached");
    tab.prompt().changed();
    if (!name.empty()) tell("attached image: " + name);
}

}  // namespace

void run_image(Face& face, std::string_view path) {
    std::string note;
    auto image = open_image(face.workspace, written_path(path), &note);
    attach(face.agents.shown(), std::move(image), note);
}

// The agent is looked up by its id because its tab may have closed since the image was asked for.
// Then the shown tab gets the message, and the image is dropped.
void attach_image(Face& face, AgentId agent, std::string bytes) {
    AgentTab* tab = face.agents.find(agent);
    if (!tab)
        return say(face.agents.shown(), Notice::Tone::info, "images",
                   "clipboard image not attached: the agent that asked has closed");
    std::string note;
    auto image = conversation::attach_image(1, "", std::move(bytes), &note);
    attach(*tab, std::move(image), note);
}

void run_images(Face& face, std::string_view word) {
    AgentTab& tab = face.agents.shown();
    auto tell = [&](std::string_view text) { say(tab, Notice::Tone::info, "images", text); };
    if (word == "clear") {
        tab.prompt().composer().drop_images();
        return tell("cleared pending images");
    }
    // Any word but "clear" ends up here and gets the list, one line for each image, such as " -
    // cat.png (image/png)".
    const std::vector<ImageAttachment> images = tab.prompt().composer().images();
    if (images.empty()) return tell("no pending images");
    std::string text = std::to_string(images.size()) + " pending\n";
    for (const ImageAttachment& image : images)
        text += " - " + printable(file_name(image.path)) + " (" + image.media_type + ")\n";
    tell(text);
}

// Asks for an image only, while ctrl+v also takes text.
void run_paste(Face& face, std::string_view) { face.paster.paste(Paster::Wanted::image); }

}  // namespace zelk::tui
