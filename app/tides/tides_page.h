#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "app/parts/main_window.h"
#include "app/tides/catalogue.h"
#include "background/tides/tides.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

// The page of prompts that run on a schedule.
namespace zelk::app {

struct TidesMemory {
    std::vector<background::Tide> tides;  // as last read
    uint64_t heard = 0;                   // how many changes by agents are in it
    enum Tab : size_t { all, templates, history };
    size_t tab = all;
    std::string error;         // of the last thing that was tried
    std::string asks_removal;  // the tide whose "Delete" was clicked once
    ui::Task removal_ends;
    int64_t dismissed_event = 0;
    ui::Scroll scroll;

    // The form
    bool form_open = false, creating = false;
    ui::Entity<ui::TextInput> prompt =
        ui::make_text_input({.placeholder = "Summarize my email and flag anything urgent"_t});
    ui::Entity<ui::TextInput> amount = ui::make_text_input({}), time = ui::make_text_input({});
    TideTimes times = TideTimes::daily;
    size_t unit = 1, access = 0;
    std::string folder;

    // The sentence
    size_t interval = 1;
    std::optional<size_t> work;

    TidesMemory() {
        amount.cell().value.set_text("1");
        time.cell().value.set_text("08:00");
    }
};

void open_tides_page(MainWindow& window, Cx& cx);
ui::Element tides_page(MainWindow& window, Cx& cx);

// For the parts of the page.
// Off the UI thread, then the list is read again. An error shows; a success of the form's own closes it.
void run_tide_operation(Cx& cx, std::function<Result<void>(const background::AppStore&)> work,
                        bool creates = false);
void open_tide_form(MainWindow& window, std::string prompt, const TideWhen& when);
void create_tide(MainWindow& window, Cx& cx, background::TidesRequest tide);
ui::Element tide_form(MainWindow& window, Cx& cx);
ui::Element tide_sentence(MainWindow& window, Cx& cx);
ui::Element tide_row(MainWindow& window, Cx& cx, const background::Tide& tide);
ui::Element tide_chip(std::string id, std::string label, ui::Colour text, ui::Colour hover);

}  // namespace zelk::app
