#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "background/store/app_store.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct GlideEntry {
    std::string text;
    bool from_user = false;
};

// One question to a model that answers at once: with a sentence to say, and with what to do on the desktop.
struct GlideQuestion {
    std::string text, model;         // "provider/model"; empty: the engine's usual one
    std::vector<GlideEntry> recent;  // what was said before, the oldest first
    std::string picture;             // of the screen, a file; empty: none
    bool thinking = false;           // else it answers without
};
struct GlideReply {
    std::string say;
    std::vector<std::string> actions;  // each JSON, as the model wrote it
};

// Blocks; what goes wrong is said in the reply. A cancelled one has none that counts.
GlideReply ask_glide(const background::AppStore& store, const GlideQuestion& question, const Cancel& cancel);

std::string glide_prompt(std::string_view language, bool thinking);
std::string glide_conversation(std::span<const GlideEntry> recent, std::string_view text);
GlideReply read_glide_reply(std::string_view answer);

}  // namespace zelk::app
