#include <algorithm>

#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "base/text/cut.h"

// Messages, mail, calls and a simulated phone need services that this platform doesn't have. The tools are
// never offered, but a model may know them from a session that began elsewhere: it is told what doesn't work,
// and tells the person.
namespace zelk::app {
namespace {

std::string recipient_of(const background::AppStore& store) {
    return std::string(trim(store.text("imessage_to")));
}

bool is_reachable(std::string_view recipient) {
    const size_t at = recipient.find('@');
    if (at != recipient.npos) return at > 0 && recipient.substr(at).contains('.') && !recipient.contains(' ');
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    return std::ranges::count_if(recipient, is_digit) >= 7 && std::ranges::all_of(recipient, [&](char c) {
               return is_digit(c) || std::string_view(" +-().").contains(c);
           });
}

ClientAnswer send_message(const ClientCall& call, const Cancel&) {
    if (trim(call.input["message"].text()).empty() && trim(call.input["image_path"].text()).empty())
        return {.text = "Provide a short, natural message or an image_path to send via iMessage.",
                .failed = true};
    const std::string recipient = recipient_of(call.store);
    if (recipient.empty())
        return {.text =
                    "No iMessage recipient is set. Ask the user to add their phone number or Apple Account "
                    "email in Settings -> General -> iMessage.",
                .failed = true};
    return {.text = std::string("Could not send iMessage: ") + (is_reachable(recipient)
                                                                    ? "iMessage works only on a Mac"
                                                                    : "Enter a valid phone number or email"),
            .failed = true};
}

ClientAnswer send_mail(const ClientCall& call, const Cancel&) {
    const std::string listed = call.store.text("email_to");
    const bool has_address =
        std::ranges::any_of(split(listed, ','), [](std::string_view one) { return !trim(one).empty(); });
    return {.text = has_address ? "Mail sending works only on a Mac" : "Add an email address first",
            .failed = true};
}

ClientAnswer call_or_speak(const ClientCall& call, const Cancel&) {
    const std::string_view asked = trim(call.input["action"].text()),
                           action = asked.empty() ? "status" : asked;
    const std::string recipient = recipient_of(call.store);
    auto no = [](std::string text) { return ClientAnswer{.text = std::move(text), .failed = true}; };
    if (action == "call" && recipient.empty())
        return no("No phone number or Apple Account email is configured in Settings -> General -> iMessage.");
    if (action == "call")
        return no(
            is_reachable(recipient)
                ? "Could not start call: FaceTime Audio calls work only on a Mac"
                : "Could not start call: Add a valid phone number or email in Settings -> iMessage first.");
    if (action == "speak")
        return no(trim(call.input["message"].text()).empty()
                      ? "Provide a message to speak."
                      : "Could not speak message: Local voice playback works only on a Mac");
    if (action != "status") return no("Unknown voice_call action. Use call, speak, or status.");
    auto flag = [&](std::string_view key) { return call.store.pref(key) == "true" ? "true" : "false"; };
    std::string voice = call.store.text("voice_model");
    if (trim(voice).empty()) voice = "auto";
    return {.text = "Voice engines: none. Active voice: " + voice +
                    ". Bridge enabled: " + flag("imessage_bridge") +
                    ". Wake Mac: " + flag("imessage_wake_mac") + ". Full Disk Access: false. Recipient: " +
                    (recipient.empty() ? "not configured" : recipient) + "."};
}

ClientAnswer show_simulator(const ClientCall& call, const Cancel&) {
    // The person sees why there is no phone.
    if (call.door)
        call.door->push([task = call.thread_id](App& app) {
            if (app.current_thread_id == task) app.panel_wish = {"ios", {}};
        });
    return {.text = "No iOS Simulator is installed on this machine."};
}

ClientTool unoffered(std::string name, ClientAnswer (*run)(const ClientCall&, const Cancel&)) {
    return {.definition = {.name = std::move(name), .description = {}, .parameters = {}},
            .effects = {{.kind = CallEffect::Kind::nothing}},
            .offered = false,
            .run = run};
}

}  // namespace

ClientTool message_tool() { return unoffered("imessage_send", send_message); }
ClientTool mail_tool() { return unoffered("email_send", send_mail); }
ClientTool simulator_tool() { return unoffered("ios_simulator", show_simulator); }
ClientTool voice_tool() { return unoffered("voice_call", call_or_speak); }

}  // namespace zelk::app
