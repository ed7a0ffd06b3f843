/*
 * Draws the row of one provider on the settings page and carries out what its controls start:
 * signing in and out, writing a key, removing the provider, finding a model. What goes on at the
 * moment is kept in ProvidersMemory, where `signing_in` and `key_of` name the provider concerned
 * and decide what its row shows. Slow work goes through `cx.run`: the first function works on
 * captured copies, and the second gets the window back and ends with a notify, so that the rows
 * are drawn anew. Such work may end after the user has moved on, so late results compare their id
 * with the one in memory before they touch shared fields.
 */
#include "app/settings/provider_row.h"

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/open_menu.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/state/threads.h"
#include "background/engine/launch.h"
#include "background/providers/connect.h"
#include "background/providers/model_list.h"
#include "background/providers/model_words.h"
#include "background/sign_ins/sign_in.h"
#include "base/contains.h"
#include "base/process/opener.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using background::ConfiguredProvider, background::KnownProvider;
using ui::Element, ui::Theme;
using Needs = ConfiguredProvider::Needs;

constexpr std::string_view kBetween = "  ·  ";

// For an unknown id the result is a view of `id` itself, so the string passed in has to outlive
// it.
std::string_view label_of(const std::string& id) {
    const KnownProvider* known = background::known_provider(id);
    return known ? known->label : std::string_view(id);
}

// An account that is ready counts even where this build can't begin a sign-in, so its row still
// tells that it is signed in.
bool takes_account(const ConfiguredProvider& provider) {
    return provider.needs == Needs::account && (provider.ready || background::can_sign_in(provider.id));
}

// In place of an account that this build can't sign in to; GitHub Copilot has none to paste.
bool takes_key(const ConfiguredProvider& provider) {
    // An id that isn't among the known providers counts as one that takes a key.
    const KnownProvider* known = background::known_provider(provider.id);
    return !known || known->needs_key();
}

// The first case that fits gives the words. A ready account with the model "m1" reads "Signed in
// ·  m1". Anything that takes no account gets its host in front, when there is one, and then
// exactly one remark.
std::string status_line(const ConfiguredProvider& provider) {
    if (takes_account(provider)) {
        if (!provider.ready) return translate("Not signed in");
        std::string text = translate("Signed in");
        return provider.model.empty() ? text : text.append(kBetween) + provider.model;
    }
    // An account gets here only when it isn't ready and can't be signed in to; the rest were
    // answered above.
    if (provider.needs == Needs::account)
        return translate(takes_key(provider) ? "Paste an API key"_t : "This build can't sign in there"_t);
    std::string text = url_host_text(provider.base_url);
    if (!text.empty()) text += kBetween;
    // A missing model is told before anything about the key, since a provider with a key but no
    // model can't be used yet.
    if (provider.lacks_model()) return text + translate("no model yet");
    if (provider.needs == Needs::nothing) return text + translate("no key needed");
    if (!provider.key_hint.empty()) return text + translate("key") + " " + provider.key_hint;
    if (provider.key_from_variable) return text + translate("key from environment");
    // Here there is neither a hint nor a variable to name, so if the provider is ready all the
    // same, its key comes from a program.
    return text + translate(provider.ready ? "key from a program"_t : "no key yet"_t);
}

// On another thread than the window's.
void show_step(const ui::Weak<MainWindow>& self, const std::string& provider,
               const background::SignInStep& step) {
    // The window may only be touched from its own thread, so the step is posted there. `provider`
    // and `step` are copied because the caller's references may be gone by the time it runs.
    ui::post([self, provider, step] {
        self.update([&](MainWindow& window, Cx& cx) {
            // A step can arrive after Cancel, or after a sign-in to another provider has begun.
            // `signing_in` differs then and the step is dropped; otherwise it would overwrite the
            // clipboard and open a browser for something already given up.
            if (window.memory.of<ProvidersMemory>().signing_in != provider) return;
            // A step may bring a code, an address or both. The code is copied before the browser
            // opens, so that it can be pasted as soon as the page asks for it.
            if (!step.code.empty()) {
                ui::Application::current().copy(step.code);
                const Phrase words = provider == "copilot" ? "Enter code {code} on GitHub. It is copied."_t
                                                           : "Enter code {code}. It is copied."_t;
                say_on_page(window, translate(words, {{"code", step.code}}));
            }
            if (!step.address.empty() && !open_with_system(step.address)) {
                window.memory.of<ProvidersMemory>().signing_in.clear();
                window.memory.of<ProvidersMemory>().sign_in = {};  // nobody would come back
                show_outcome(window, fail("NoBrowser", "Could not open the browser"_t));
            }
            cx.notify();
        });
    });
}

// Signs out in one of two ways. Where the engine doesn't hold the account, removing the key is
// enough and happens at once. Otherwise the engine's own `logout` command runs in the background
// and the outcome follows when it ends.
void sign_out(MainWindow& window, Cx& cx, const ConfiguredProvider& provider) {
    if (!provider.engine_account)
        return show_engine_outcome(window, background::remove_key(provider.id), "Disconnected"_t);
    // Built here and moved into the task, because it needs `window.store` and the background
    // function has no window. The task takes the `sign_in` slot, so a sign-in and a sign-out don't
    // both stay there.
    zelk::Command command = background::engine_command(*window.store, {"logout", provider.id});
    window.memory.of<ProvidersMemory>().sign_in = cx.run(
        [command = std::move(command)](const Cancel& stop) -> Result<void> {
            // Two kinds of failure: the command couldn't be run to its end, and its error is
            // passed on; or it ended badly, and what it wrote to its error output becomes the
            // message. It has 60'000 ms, one minute.
            auto ran = run(command, {.deadline = Deadline::in_ms(60'000)}, stop);
            if (!ran) return std::unexpected(ran.error());
            if (ran->end.ok()) return {};
            return fail("SignOutFailed", std::string(trim(ran->err)));
        },
        [](MainWindow& in, Cx& now, Result<void> done) {
            show_engine_outcome(in, done, "Disconnected"_t);
            now.notify();
        });
}

Element spinner(const std::string& id, const Theme& theme) {
    return ui::row().size(28, 28).rigid().centred().child(
        ui::pulse(ui::icon("loading", 15, theme.text_muted), "si-" + id, 0.35f, 0.9f));
}

// The click goes through `key_instead`, so the button in the row of "grok" opens the key field of
// "xai", although the button's own id stays "key-grok".
Element key_button(Cx& cx, const std::string& id, Phrase label, bool primary) {
    return ui::text_button("key-" + id, translate(label), primary, cx.theme())
        .on_click(cx.listen(
            [id](MainWindow& in, Cx& now) { write_key_of(in, now, std::string(key_instead(id))); }));
}

// Picks the one control that fits the provider's state, and the order of the cases matters. Those
// without an account are settled first; then a running sign-in goes before `ready`, so that Cancel
// stays within reach until it ends. An account that isn't ready gets Connect if this build can
// sign in to it, else a key button, else nothing.
Element action(MainWindow& window, Cx& cx, const ConfiguredProvider& provider) {
    const Theme& theme = cx.theme();
    const std::string& id = provider.id;
    if (provider.needs == Needs::nothing) return ui::row();
    if (provider.needs == Needs::key)
        return key_button(cx, id, provider.key_hint.empty() ? "Add key"_t : "Change key"_t, !provider.ready);
    if (window.memory.of<ProvidersMemory>().signing_in == id)
        return ui::row()
            .align(ui::Align::center)
            .child(text_action("si-stop-" + id, translate("Cancel"), theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // With the name cleared, steps already posted by `show_step` no longer
                           // match and do nothing.
                           in.memory.of<ProvidersMemory>().signing_in.clear();
                           in.memory.of<ProvidersMemory>().sign_in = {};
                           clear_outcome(in);
                           now.notify();
                       })))
            .child(spinner(id, theme));
    // The handler takes a copy of the whole provider, since `sign_out` needs more than the id and
    // the reference needn't last until the click.
    if (provider.ready)
        return ui::text_button("out-" + id, translate("Disconnect"), false, theme)
            .on_click(cx.listen([provider](MainWindow& in, Cx& now) {
                sign_out(in, now, provider);
                now.notify();
            }));
    // `ready` is false by now, so this only asks whether the build can sign in there.
    if (!takes_account(provider))
        return takes_key(provider) ? key_button(cx, id, "Add key"_t, false) : ui::row();
    return ui::text_button("in-" + id, translate("Connect"), true, theme)
        .on_click(cx.listen([id, label = provider.label](MainWindow& in, Cx& now) {
            start_sign_in(in, now, id, label);
            now.notify();
        }));
}

// Its key goes with it: the first click asks, the second removes.
Element remove_button(MainWindow& window, Cx& cx, const std::string& id) {
    const Theme& theme = cx.theme();
    // The question is held in `open_menu`, which has room for one name. So at most one row asks at
    // a time, and opening another menu takes the question back.
    const bool armed = window.open_menu == "remove:" + id;
    Element button =
        armed ? ui::text_button("rm-provider-" + id, translate("Remove?"), false, theme)
                    .fill(theme.red.faded(0.14f))
                    .hover({.fill = theme.red.faded(0.22f)})
                    .colour(theme.red)
              : ui::icon_button("rm-provider-" + id, "trash", 15, theme).tooltip(translate("Remove"));
    if (armed) button = std::move(button).on_press_outside(close_menu(cx));
    return std::move(button).once().on_click(
        cx.listen([id, armed](MainWindow& in, Cx& now, ui::PointerEvent& event) {
            event.stop();
            // `armed` is the state in which the button was drawn. The first click stores "remove:"
            // and the id, and the redraw makes a button whose handler has `armed` true; that one
            // removes.
            in.open_menu = armed ? "" : "remove:" + id;
            // Has to come before the outcome is shown, because closing the editor can clear the
            // outcome.
            if (armed && in.memory.of<ProvidersMemory>().key_of == id) close_key_editor(in);  // tries no more
            if (armed) show_engine_outcome(in, background::remove_provider(id), "Provider removed"_t);
            now.notify();
        }));
}

// The text field is a single one in ProvidersMemory, shared by all the rows. Only the row named by
// `key_of` draws this editor, which is why the ids of its buttons can do without the provider's
// id.
Element key_editor(MainWindow& window, Cx& cx, const std::string& id) {
    const Theme& theme = cx.theme();
    Element editor = ui::column().padding(ui::Edges{32, 0, 0, 12}).gap(8);
    const KnownProvider* known = background::known_provider(id);
    if (known && !known->key_page.empty())
        editor.add(ui::row()
                       .align(ui::Align::center)
                       .gap(6)
                       .margin(ui::Edges{-8, 0, 0, 0})
                       .child(text_action("provider-console", translate("Open provider console"), theme)
                                  .on_click([page = std::string(known->key_page)](ui::PointerEvent&) {
                                      open_with_system(page);
                                  }))
                       .child(ui::text(translate("API usage may be billed separately."))
                                  .text_size(12, 17)
                                  .colour(theme.text_muted)
                                  .shrink(1)
                                  .min_width(0)));
    editor.add(
        ui::row()
            .gap(8)
            .align(ui::Align::center)
            .child(settings_field(window.memory.of<ProvidersMemory>().key, cx).fill_rest())
            .child(ui::text_button("key-save", translate("Save"), true, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) { save_written_key(in, now); })))
            .child(text_action("key-cancel", translate("Cancel"), theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           close_key_editor(in);
                           now.notify();
                       }))));
    return editor;
}

}  // namespace

Element provider_mark(std::string_view id, std::string_view label, std::string_view model,
                      const Theme& theme) {
    const std::string icon = background::maker_icon(id, model);
    Element mark = ui::row().size(20, 20).rigid().centred();
    // Without an icon the first letter stands in, so "my-server" gets "M". Both fit the same 20 by
    // 20 box, which keeps the names in line.
    if (!icon.empty()) return std::move(mark).child(ui::icon(icon, 18, theme.text));
    return std::move(mark).child(
        ui::text(upper_letters(first_characters(label, 1))).text_size(12, 18).colour(theme.text_muted));
}

// "grok" becomes "xai" and "google" becomes "gemini"; any other id comes back as it is. "codex" is
// among those and is only turned into "openai" by `write_key_of`. The result may be a view of the
// argument, so callers that keep it have to copy it.
std::string_view key_instead(std::string_view account) {
    return account == "grok" ? "xai" : account == "google" ? "gemini" : account;
}

// Sets `signing_in` before the task starts, because `show_step` drops each step whose provider
// isn't named there. The task reports its steps on the way, and its end clears the name again.
void start_sign_in(MainWindow& window, Cx& cx, const std::string& id, const std::string& label) {
    auto& memory = window.memory.of<ProvidersMemory>();
    memory.signing_in = id;
    say_on_page(window, id == "copilot"
                            ? translate("Connecting to GitHub")
                            : translate("Finish signing in to {name} in your browser", {{"name", label}}));
    memory.sign_in = cx.run(
        [id, self = cx.weak()](const Cancel& stop) {
            return background::sign_in(
                id, [&](const background::SignInStep& step) { show_step(self, id, step); }, stop);
        },
        [id, label](MainWindow& in, Cx& now, Result<void> done) {
            // Cleared after a failure as well, or the row would go on showing Cancel and the
            // spinner.
            in.memory.of<ProvidersMemory>().signing_in.clear();
            // Only this general error gets new words with the provider's label in them; others
            // keep what they say.
            if (!done && done.error() == "SignInFailed")
                done = fail("SignInFailed", translate("Could not sign in to {name}", {{"name", label}}));
            show_engine_outcome(in, done, "Account updated"_t);
            // An account may be connected without a model yet. One that has a model already is
            // left as it is.
            if (done) look_for_model(in, now, id);
            now.notify();
        });
}

// The name has to match the id that `provider_row` gives to its words, "provider" with the
// provider's id.
void show_provider(MainWindow& window, const std::string& id) {
    window.memory.of<SettingsMemory>().scroll.to_element("provider/" + id);
}

// Opens the key field under the provider's row, and adds the provider first if the settings don't
// have it, since the field is drawn only as part of such a row. `id` is taken by value because
// "codex" is replaced in it.
void write_key_of(MainWindow& window, Cx& cx, std::string id) {
    auto& memory = window.memory.of<ProvidersMemory>();
    const bool is_openai = id == "codex";  // for a key there is another server than for the account
    if (is_openai) id = "openai";
    const bool is_listed =
        contains(window.memory.of<SettingsMemory>().providers, id, &ConfiguredProvider::id);
    if (!is_listed)
        show_engine_outcome(window,
                            is_openai ? background::add_provider({.id = id,
                                                                  .base_url = "https://api.openai.com/v1",
                                                                  .model = "gpt-5.6-luna",
                                                                  .protocol = config::Protocol::responses,
                                                                  .needs_key = true})
                                      : background::add_known_provider(id),
                            {});
    window.memory.of<SettingsMemory>().scroll.to_element("provider-whole/" + id);  // with the key's field
    // Has to come before `close_key_editor`, which resets `trying` and would end the check of the
    // earlier key.
    memory.trying.detach();  // the key of another is still saved
    close_key_editor(window);
    // Set after the closing, which empties `key_of`.
    memory.key_of = std::move(id);
    if (auto on = cx.window()) on->focus(memory.key->focus);
    cx.notify();
}

// Reached from the Save button and from Enter in the field. The key is captured along with the id
// it belongs to, so both stay the same even if the editor moves to another provider while the
// check runs.
void save_written_key(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ProvidersMemory>();
    const std::string id = memory.key_of;
    if (id.empty()) return;
    say_on_page(window, translate("Trying the key"));
    memory.trying =
        cx.run([id, key = Secret(memory.key->text())](
                   const Cancel& stop) { return background::take_key(id, key.reveal(), stop); },
               [id](MainWindow& in, Cx& now, const Result<config::KeyCheck>& said) {
                   // By now the editor may be open for another provider, and closing it would wipe
                   // the key being typed there. After an error it stays open with its text, to be
                   // corrected.
                   if (said && in.memory.of<ProvidersMemory>().key_of == id) close_key_editor(in);
                   if (said) look_for_model(in, now, id);
                   // An answer other than `accepted` is no error: the outcome is still a success,
                   // but with the words for a key that hasn't been tried. It is shown last because
                   // closing the editor can clear the outcome.
                   const bool tried = said && *said == config::KeyCheck::accepted;
                   show_engine_outcome(in, said ? Result<void>() : std::unexpected(said.error()),
                                       tried ? "Key saved on this device"_t : background::kUntriedKey);
                   now.notify();
               });
    cx.notify();
}

// Resets everything about the key being written. The field is wiped too, so that a key meant for
// one provider can't turn up in the editor of the next. The outcome is cleared only while a key is
// being tried; any other message stays.
void close_key_editor(MainWindow& window) {
    auto& memory = window.memory.of<ProvidersMemory>();
    if (memory.trying) clear_outcome(window);  // which is about that key
    memory.trying = {};
    memory.key_of.clear();
    memory.key.cell().value.clear();
}

// Asks in the background for a first model. Without `uses`, a provider that has one already is
// left alone and nothing is said. With `uses`, it becomes the choice for new tasks unless it lists
// no model.
void look_for_model(MainWindow& window, Cx& cx, const std::string& id, bool uses) {
    ui::Task looks = cx.run(
        [id, uses](const Cancel& stop) {
            const auto found = background::choose_first_model(id, stop);
            if (uses && found != background::FirstModel::none_listed) (void)background::choose_provider(id);
            return found;
        },
        [id, uses](MainWindow& in, Cx& now, background::FirstModel found) {
            if (found == background::FirstModel::had_one && !uses) return;
            // A local server that needs no sign-in probably has to be started, so its message says
            // so. All others, unknown ids included, get the general one. Both rely on the row
            // staying clickable without a model.
            if (found == background::FirstModel::none_listed) {
                const auto* known = background::known_provider(id);
                const std::string_view name = label_of(id);
                show_outcome(in, fail("NoModels",
                                      known && known->is_local() && !known->signs_in()
                                          ? translate("{name} lists no model. Start its server with a model, "
                                                      "then click it to try again.",
                                                      {{"name", name}})
                                          : translate("No list of models came from {name}. Click it to try "
                                                      "again.",
                                                      {{"name", name}})));
            }
            read_providers(in);  // what was said of the provider still holds
            renew_new_task(in.app);
            now.notify();
        });
    // Of those to use, the last one counts; others are looked for side by side.
    uses ? void(window.memory.of<ProvidersMemory>().listing = std::move(looks)) : looks.detach();
}

// Puts together the mark, the words and the controls, with the key editor below when `key_of`
// names this provider. The handlers capture copies, so `provider` may be a temporary.
Element provider_row(MainWindow& window, Cx& cx, const ConfiguredProvider& provider) {
    const Theme& theme = cx.theme();
    Element controls = ui::row().gap(4).align(ui::Align::center).child(action(window, cx, provider));
    if (provider.removable) controls.add(remove_button(window, cx, provider.id));
    Element name = ui::row()
                       .gap(7)
                       .align(ui::Align::center)
                       .child(ui::text(provider.label)
                                  .ellipsis()
                                  .text_size(13.5f, 20)
                                  .weight(ui::Weight::medium)
                                  .colour(theme.text));
    if (provider.chosen && provider.can_begin())
        name.add(ui::icon("success", 13, theme.green()).tooltip(translate("New tasks use it")));
    Element words =
        ui::column()
            .id("provider", provider.id)
            .fill_rest()
            .gap(2)
            .child(std::move(name))
            .child(
                ui::text(status_line(provider)).max_lines(2).text_size(12.5f, 18).colour(theme.text_muted));
    // A chosen provider that has its model gains nothing from a click. One that is chosen but
    // lacks a model stays clickable, so that the search can be tried again.
    if (provider.ready && (!provider.chosen || provider.lacks_model()))
        words =
            std::move(words)
                .cursor(ui::Cursor::hand)
                .hover({.opacity = 0.85f})
                .tooltip(translate("Use for new tasks"))
                .on_click(cx.listen([id = provider.id, works = provider.has_model](MainWindow& in, Cx& now) {
                    // One without a model doesn't take the place of one that works.
                    clear_outcome(in);
                    // With a model it is chosen at once, and the search below ends quietly because
                    // there was one already. Without a model, `uses` is true and the search
                    // chooses it only after finding one.
                    if (works) show_engine_outcome(in, background::choose_provider(id), {});
                    look_for_model(in, now, id, !works);
                    now.notify();
                }));
    Element row = ui::column()
                      .id("provider-whole", provider.id)
                      .child(ui::row()
                                 .min_height(46)
                                 .padding(0, 8)
                                 .gap(12)
                                 .align(ui::Align::center)
                                 .child(provider_mark(provider.id, provider.label, provider.model, theme))
                                 .child(std::move(words))
                                 .child(std::move(controls).rigid()));
    if (window.memory.of<ProvidersMemory>().key_of == provider.id)
        row.add(key_editor(window, cx, provider.id));
    return row;
}

}  // namespace zelk::app
