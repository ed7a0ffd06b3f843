#pragma once
#include <string>
#include <string_view>

#include "background/providers/providers.h"
#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

// The pieces of the providers' page.
namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

struct ProvidersMemory {
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search providers..."_t});

    std::string key_of;  // the provider whose key is being written; empty: none
    ui::Entity<ui::TextInput> key = ui::make_text_input({.placeholder = "API key"_t, .masked = true});

    std::string signing_in;  // the provider that somebody signs in to
    ui::Task sign_in, listing, trying;

    bool adds_own = false;  // the form for a provider of one's own is open
    config::Protocol protocol{};
    bool needs_key = true;
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = Phrase("my-server")});
    ui::Entity<ui::TextInput> model = ui::make_text_input({.placeholder = "The first that it lists"_t});
    ui::Entity<ui::TextInput> url =
        ui::make_text_input({.placeholder = Phrase("https://models.example.com/v1")});
};

// Its maker's icon, or its first letter.
ui::Element provider_mark(std::string_view id, std::string_view label, std::string_view model,
                          const ui::Theme& theme);

// Who it is, whether it can be used, and the one thing that changes this.
ui::Element provider_row(MainWindow& window, Cx& cx, const background::ConfiguredProvider& provider);
void start_sign_in(MainWindow& window, Cx& cx, const std::string& id, const std::string& label);
// Whose key stands in for an account that this build can't sign in to.
std::string_view key_instead(std::string_view account);
void show_provider(MainWindow& window, const std::string& id);  // scrolls there
void write_key_of(MainWindow& window, Cx& cx, std::string id);  // opens the field for it
void close_key_editor(MainWindow& window);
void save_written_key(MainWindow& window, Cx& cx);  // once its provider has been asked

// Finds a model for a provider that has been connected without one. `uses`: new tasks use it then.
void look_for_model(MainWindow& window, Cx& cx, const std::string& id, bool uses = false);

// The form for a provider of one's own, or the button that opens it.
ui::Element own_provider(MainWindow& window, Cx& cx);
void save_own_provider(MainWindow& window, Cx& cx);

}  // namespace zelk::app
