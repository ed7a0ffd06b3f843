/*
 * Plays pets through real windows with a scripted model. One test types tasks to a pet and answers
 * it in its bubble; the other changes the stored pets through a second store and counts the
 * windows that follow. Windows are found by an element they contain and looked up again after each
 * step, since the next card may be in another window. Waiting comes before each such lookup,
 * because windows and replies appear with a delay.
 */
#include <algorithm>

#include "app/pets/home.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

// Pets beside a window whose agent asks before it works.
class PetWindows : public MainWindowTest {
protected:
    // Leaves out the main window and gives null when no other has the element, so callers wait
    // with shows before they use the result.
    std::shared_ptr<ui::Window> find_window(std::string_view element) {
        for (const auto& each : application->windows())
            if (each != window && each->find(element)) return each;
        return nullptr;
    }
    bool shows(std::string_view element) {
        return window->wait_for([&] { return find_window(element) != nullptr; });
    }
};

TEST_F(PetWindows, AMessageTypedToAPetBecomesATaskThatAsksItsOwnerThere) {
    connect_provider();
    // The model's answers are used in this order: first the command that needs permission, then
    // the closing words.
    model.add({.calls = {{"shell", R"({"action":"run","command":"echo bread > new.txt"})"}}});
    model.add({.text = "Bread is on the list."});
    open();
    main.update([](MainWindow& in, Cx& cx) {
        pet_home(in, cx).update([](PetHome& own, PetCx& now) { change_pets(own, now, switch_pets); });
    });
    ASSERT_TRUE(shows("pet"));
    auto pet = find_window("pet");
    // Press and release at the same point, with no move between, make a click and not a drag.
    pet->press({60, 60});
    pet->release({60, 60});
    ASSERT_TRUE(shows("pet-send"));
    auto bubble = find_window("pet-send");
    bubble->type("add bread");
    bubble->key("enter");
    ASSERT_TRUE(shows("pet-yes-0"));
    bubble = find_window("pet-yes-0");
    EXPECT_TRUE(bubble->text_of("pet-card").contains("echo bread > new.txt"));
    bubble->click("pet-yes-0");
    EXPECT_TRUE(find_window("pet-yes-0"))
        << "a click that was meant for what lay there before counts for nothing";
    ASSERT_TRUE(window->wait_for([&] {
        // Clicks are repeated until one is accepted. The button is looked up each time, as it
        // disappears once the answer counts.
        if (find_window("pet-yes-0")) find_window("pet-yes-0")->click("pet-yes-0");
        return find_window("pet-open") != nullptr;
    }));
    EXPECT_TRUE(find_window("pet-open")->text_of("pet-card").contains("Bread is on the list."));
    EXPECT_TRUE(main->app.current_thread_id.empty() || current_thread(main->app)->fresh)
        << "it doesn't show itself";

    // Who looks at other tasks meanwhile can still answer this one.
    model.add({.text = "Butter, too."});
    find_window("pet-open")->click("pet-reply");
    ASSERT_TRUE(shows("pet-send"));
    // Takes the loaded tasks away from the main window, so the reply below has to work without
    // them.
    main.update([](MainWindow& in, Cx&) {
        std::erase_if(in.app.threads, [](const auto& entry) { return !entry.second.fresh; });
    });
    bubble = find_window("pet-send");
    bubble->type("and butter");
    bubble->key("enter");
    ASSERT_TRUE(shows("pet-open"));
    EXPECT_TRUE(find_window("pet-open")->text_of("pet-card").contains("Butter, too."));

    // A model that refuses hasn't done it.
    model.add({.text = "Jam?", .finish = "content-filter"});
    // The answer has text, yet the finish reason must decide what the card says.
    find_window("pet-open")->click("pet-reply");
    ASSERT_TRUE(shows("pet-send"));
    bubble = find_window("pet-send");
    bubble->type("and jam");
    bubble->key("enter");
    ASSERT_TRUE(shows("pet-open"));
    EXPECT_TRUE(find_window("pet-open")->text_of("pet-card").starts_with("Hmm, that one got stuck."))
        << find_window("pet-open")->text_of("pet-card");
}

TEST_F(PetWindows, TheyFollowWhatAnotherWindowChanges) {
    connect_provider();
    open();
    main.update([&](MainWindow& in, Cx& cx) {
        pet_home(in, cx).update([&](PetHome& own, PetCx& now) {
            // Keys typed at a pet go to this window, which the check on the composer relies on.
            own.main_window = window;
            change_pets(own, now, switch_pets);
        });
    });
    ASSERT_TRUE(shows("pet"));
    // Key and text differ on purpose: the composer must get the text.
    find_window("pet")->scene().key({.key = "\u044f", .text = "\u042f", .with = {.shift = true}});
    EXPECT_EQ(main->app.composer.text, "\u042f") << "who types means the window that had the keys before";
    const auto other = background::AppStore::open(home / ".zelk");
    PetsConfig pets = read_pets(other->pref("pets"));
    show_pet(pets, pets.pets[1].id, true);
    ASSERT_TRUE(other->set_pref("pets", write_pets(pets)));
    // The main window and two pets.
    EXPECT_TRUE(window->wait_for([&] { return application->windows().size() == 3; }));
    find_window("pet")->close();  // as the desktop may do it
    EXPECT_TRUE(window->wait_for([&] { return application->windows().size() == 2; }));
    other->refresh();
    pets = read_pets(other->pref("pets"));
    // Closing a pet's window must be stored as hiding that pet, while the other stays out.
    EXPECT_EQ(std::ranges::count(pets.pets, true, &PetRecord::out), 1);
    // Pets are on here, so this switches them off and only the main window remains.
    switch_pets(pets);
    ASSERT_TRUE(other->set_pref("pets", write_pets(pets)));
    EXPECT_TRUE(window->wait_for([&] { return application->windows().size() == 1; }));
}

}  // namespace
}  // namespace zelk::app
