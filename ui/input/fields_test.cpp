// Text fields as people use them: through a window's keys, pointer and input methods.
#include <gtest/gtest.h>

#include <QImage>

#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/code_editor.h"
#include "ui/input/text_input.h"
#include "ui/paint/image_qt.h"

namespace zelk::ui {
namespace {

// What the tests' window shows, with what its handlers recorded. Picking and submitting both write
// to `submitted`, so its text tells which of them came last.
struct Form {
    Entity<TextInput> line = make_text_input({.placeholder = Phrase("Say something")});
    Entity<TextInput> secret = make_text_input({.masked = true});
    Entity<CodeEditor> editor = make_code_editor("");
    std::string submitted;
    bool picks = false;  // a list over the line takes Enter
    std::vector<Subscription> subscriptions;
};

// Tests find a part by its id, as text_of("secret") does. The editor gets the height that the two
// fields leave.
Element form_view(Form& form, Cx<Form>& cx) {
    return column()
        .full()
        .text({.colour = kBlack, .size = 14, .font = kSans, .weight = Weight::normal})
        .child(column()
                   .id("picker")
                   .key_context("Picker")
                   .on_action("picker::PickEnter", cx.listen([](Form& now, Cx<Form>&, ActionEvent& event) {
                       // Without a list the action is passed on, so that Enter can still submit
                       // the field.
                       if (!now.picks) return event.pass_on();
                       now.submitted = "picked";
                   }))
                   .child(text_input(form.line, cx)))
        .child(column().id("secret").child(text_input(form.secret, cx)))
        .child(column().id("editor").fill_rest().child(code_editor(form.editor, cx)));
}

class Fields : public testing::Test {
protected:
    // Runs after the members below are made in their order: the application, the form, then the
    // window, which needs both. They are destroyed the other way round, the window first.
    Fields() {
        application->bind(text_input_keys());
        form.update([&](Form& now, Cx<Form>& cx) {
            now.subscriptions.push_back(cx.subscribe<Submitted>(
                now.line, [](Form& in, Cx<Form>&, const Submitted& said) { in.submitted = said.text; }));
        });
        // Tests begin in the plain field and move the focus themselves when they want another.
        window->focus(form->line->focus);
    }
    std::string line() const { return std::string(form->line->text()); }

    std::unique_ptr<Application> application = *Application::start({.headless = true});
    Entity<Form> form = Entity<Form>::make();
    std::shared_ptr<Window> window =
        application->open({.width = 400, .height = 300}, view_of(form, form_view));
};

TEST_F(Fields, TakeBackWhatWasTyped) {
    window->type("a long wish");
    window->key("ctrl-a");
    // It replaces the selected text, so the first undo has to bring all of that back.
    window->type("x");  // by mistake
    window->key("ctrl-z");
    EXPECT_EQ(line(), "a long wish");
    window->key("ctrl-z");
    EXPECT_EQ(line(), "");
    window->key("shift-ctrl-z");
    EXPECT_EQ(line(), "a long wish");
    // Emptied from outside, not by a key; the undo that follows must not bring the sent text back.
    form->line.cell().value.clear();  // it was sent
    window->key("ctrl-z");
    EXPECT_EQ(line(), "");
}

TEST_F(Fields, ALongMessageIsReadAndEditedByLines) {
    form->line.cell().value.options.many_lines = true;
    std::string text;
    for (int i = 10; i < 30; ++i) text += "line " + std::to_string(i) + "\n";
    form->line.cell().value.set_text(text + "end");
    window->picture();
    const TextInput& input = *form->line;
    const Box caret = input.box_of(input.selection());
    for (int i = 0; i < 2; ++i) window->key("up");
    EXPECT_EQ(text.substr(input.caret(), 4), " 28\n") << "as far right as it was";
    window->key("shift-down");
    EXPECT_EQ(input.selection().end - input.selection().begin, 8U);
    for (int i = 0; i < 30; ++i) window->key("up");
    EXPECT_EQ(input.caret(), 0U) << "on from the first line to the start of the text";
    window->picture();
    // The caret has gone from the lowest row that shows to the highest, six rows up.
    EXPECT_EQ(input.box_of(input.selection()).y, caret.y - 6 * caret.height);
    // The wheel moves the text by two rows and the caret goes along, out of sight. Typing then has
    // to bring it back to the upper edge.
    window->wheel({20, caret.y}, {0, -1});
    window->picture();
    EXPECT_EQ(input.box_of(input.selection()).y, caret.y - 8 * caret.height) << "the caret stays in its line";
    window->type("x");
    window->picture();
    EXPECT_EQ(input.box_of(input.selection()).y, caret.y - 6 * caret.height);
}

TEST_F(Fields, StepByLettersAndWordsAsPeopleSeeThem) {
    window->type("foo-bar e\u0301\U0001F1E9\U0001F1EA");
    window->key("backspace");  // a flag is one letter of two characters
    EXPECT_EQ(line(), "foo-bar e\u0301");
    window->key("backspace");
    // Takes "bar" and the blank behind it, and stops at the hyphen. In the other direction, from
    // the start, "foo" is likewise a word without it.
    window->key("ctrl-backspace");
    EXPECT_EQ(line(), "foo-");
    window->key("home");
    window->key("shift-ctrl-right");
    window->type("x");
    EXPECT_EQ(line(), "x-");
    for (const std::string script : {"हिन्दी", "ไทย"}) {  // an emoji beside them is none of their letters
        form->line.cell().value.set_text(script + "🙂");
        window->key("backspace");
        EXPECT_EQ(line(), script);
        form->line.cell().value.set_text("🙂" + script);
        window->key("home");
        window->key("delete");
        EXPECT_EQ(line(), script);
    }
}

// Alike in a field and in an editor.
TEST_F(Fields, KnowTheKeysOfTheDesktop) {
    struct Case {
        std::vector<std::string_view> keys;
        std::string_view text;
    };
    // In the fifth case "three" is selected, cut and put in at the start, which gives "threeone
    // two ". Cases that paste have copied or cut before, so what an earlier one left in the
    // clipboard doesn't matter.
    for (const Case& c :
         {Case{{"home", "ctrl-delete"}, " two three"}, Case{{"shift-backspace"}, "one two thre"},
          Case{{"ctrl-home", "delete", "ctrl-end", "backspace"}, "ne two thre"},
          Case{{"shift-ctrl-home", "delete"}, ""},
          Case{{"shift-ctrl-left", "shift-delete", "home", "shift-insert"}, "threeone two "},
          Case{{"shift-ctrl-left", "ctrl-insert", "end", "ctrl-v"}, "one two threethree"},
          Case{{"ctrl-a", "ctrl-x", "ctrl-z"}, "one two three"},
          Case{{"ctrl-backspace", "ctrl-z", "ctrl-y"}, "one two "}})
        for (const Focus focus : {form->line->focus, form->editor->focus}) {
            // Both are filled anew for each case, and End then puts the caret behind "three";
            // load() alone leaves it at the start.
            form->line.cell().value.set_text("one two three");
            form->editor.cell().value.load("one two three");
            window->focus(focus);
            window->key("end");
            for (std::string_view key : c.keys) window->key(std::string(key));
            EXPECT_EQ(focus == form->line->focus ? form->line->text() : form->editor->text(), c.text)
                << c.keys[0] << (focus == form->line->focus ? " in a field" : " in an editor");
        }
}

TEST_F(Fields, ArrowsGoWhereTheyPoint) {
    window->type("אב");
    window->key("left");  // it ends there
    window->type("ד");
    // In Hebrew, right leads back towards the start, so the caret goes before the "ד" and the next
    // letter lands between.
    window->key("right");
    window->type("ג");
    EXPECT_EQ(line(), "אבגד");
    window->key("ctrl-left");
    window->type(" ok");
    // This takes the "k", which the "h" then replaces.
    window->key("shift-right");
    window->type("h");
    EXPECT_EQ(line(), "אבגד oh");
    window->focus(form->secret->focus);
    window->type("אב");
    window->key("left");
    window->type("ג");
    EXPECT_EQ(form->secret->text(), "אגב") << "what is seen are asterisks, which run to the right";
    window->tree();
    // Byte 1 is in the middle of a letter of two bytes. A click there has to put the caret before
    // the letter, not inside it.
    const Box within = form->secret->box_of({1, 1});  // the first letter has two of them
    window->press({within.x, within.y + within.height / 2});
    window->release({within.x, within.y + within.height / 2});
    window->type("x");
    EXPECT_EQ(form->secret->text(), "xאגב");
}

TEST_F(Fields, EnterGoesToTheListAndThenSubmits) {
    window->type("  hi ");
    form.cell().value.picks = true;
    window->key("enter");
    EXPECT_EQ(form->submitted, "picked");
    form.cell().value.picks = false;
    // What is submitted comes without the blanks around it, while the field keeps its text as
    // typed.
    window->key("enter");
    EXPECT_EQ(form->submitted, "hi");
    EXPECT_EQ(line(), "  hi ");
}

TEST_F(Fields, InputMethodsWriteAndSettle) {
    window->type("a ");
    window->compose("にほ");
    EXPECT_EQ(line(), "a にほ");
    // "a " has two bytes and each kana three, so the part still being composed runs from 2 to 8.
    EXPECT_EQ(form->line->marked(), (TextRange{2, 8}));
    // Nothing is left to compose, and the settled text takes the place of the marked one.
    window->compose("", "日本");
    EXPECT_EQ(line(), "a 日本");
    EXPECT_TRUE(form->line->marked().empty());
}

TEST_F(Fields, ShowAllThatIsPasted) {
    // The character behind "Go" has no shape of its own to show, so once pasted it has to stand
    // there as its code.
    application->copy("Go\U000e0049");
    window->key("ctrl-v");
    EXPECT_EQ(line(), "Go\\u{e0049}");
}

TEST_F(Fields, SecretsAreNeverCopied) {
    // With a known text in the clipboard, it shows that neither copying nor cutting in the secret
    // field replaced it.
    application->copy("before");
    window->focus(form->secret->focus);
    window->type("key");
    window->key("ctrl-a");
    window->key("ctrl-c");
    window->key("ctrl-x");
    EXPECT_EQ(application->clipboard_text(), "before");
    EXPECT_EQ(form->secret->text(), "key");
    EXPECT_FALSE(window->text_of("secret").contains("key"));
}

// No hand is still while it clicks, and with the button held more words are taken.
TEST_F(Fields, ADoubleClickTakesAWordAndThenMore) {
    window->type("one two three");
    form->editor.cell().value.load("one two three");
    window->tree();
    auto selected = [&](const TextClient& field, size_t to) {
        auto place = [&](size_t at) {
            // The box of an empty range stands at the edge of a letter; 3 to the right lies within
            // it.
            const Box box = field.box_of({at, at});
            return Point{box.x + 3, box.y + box.height / 2};
        };
        // Byte 5 lies in "two", which spans 4 to 7. With the button held, whole words are added on
        // either side: byte 10 lies in "three", byte 1 in "one".
        window->press(place(5), 2);
        window->move(place(to));
        window->release(place(to));
        const TextRange range = field.selection();
        return std::string(field.text().substr(range.begin, range.end - range.begin));
    };
    EXPECT_EQ(selected(*form->line, 6), "two");
    EXPECT_EQ(selected(*form->line, 10), "two three");
    EXPECT_EQ(selected(*form->line, 1), "one two");
    EXPECT_EQ(selected(*form->editor, 6), "two");
}

TEST_F(Fields, AnEditorAloneInAWindowSelectsByMouse) {
    auto editor = make_code_editor("");
    editor.cell().value.load("one two three");
    auto alone = application->open({.width = 400, .height = 300},
                                   [editor](const Context& cx) { return code_editor(editor, cx); });
    // No column stands around the editor here. The drag starts at the first letter and ends behind
    // the last, so all 13 bytes are selected.
    alone->press({17, 15});
    alone->move({200, 15});
    alone->release({200, 15});
    EXPECT_EQ(editor->selection(), (TextRange{0, 13}));
}

TEST_F(Fields, TheEditorColoursCodeBelowALongString) {
    auto end_below = [&](int lines) {
        auto editor = make_code_editor("python");
        // The colours at the end depend on these quotes far above: read without them, the closing
        // ones would open a string and "import this" would be part of it. "is" and "for" are
        // Python keywords, so the lines between would change colour too.
        std::string text = "\"\"\"\n";
        for (int i = 0; i < lines; ++i) text += "It is for those.\n";
        editor.cell().value.load(text + "\"\"\"\nimport this\n");
        auto alone = application->open({.width = 400, .height = 300},
                                       [editor](const Context& cx) { return code_editor(editor, cx); });
        alone->focus(editor->focus);
        alone->key("ctrl-end");
        return alone->picture().pixels()->image;
    };
    // Both texts end in the same lines, so the pictures may differ only if the length of the
    // string affects the colours.
    EXPECT_EQ(end_below(1000), end_below(100));
}

TEST_F(Fields, TheEditorGoesOnWithListsAndTakesBack) {
    window->focus(form->editor->focus);
    window->type("- one");
    window->key("enter");
    window->type("two");
    EXPECT_EQ(form->editor->text(), "- one\n- two");
    window->key("up");
    window->key("end");
    // Typed at another place than "two", this is an edit of its own, and one undo removes it
    // alone.
    window->type("!");
    EXPECT_EQ(form->editor->text(), "- one!\n- two");
    window->key("ctrl-z");
    window->key("ctrl-a");
    // With two lines selected, Tab puts blanks before each instead of replacing them.
    window->key("tab");
    EXPECT_EQ(form->editor->text(), "  - one\n  - two");
}

}  // namespace
}  // namespace zelk::ui
