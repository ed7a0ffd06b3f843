/*
 * Answers the requests that set up the server and open, reopen, close, list, rename and page
 * through sessions. `initialize` comes first: it fills `server.abilities`, which opening a session
 * reads. New and stored sessions both go through `open`; stored ones get there by `reopen` and
 * `rest_in`, which stops an open session or takes over what `server.replaced` kept of it. An
 * answer carries its result and, for an opened session, a `then` that runs `welcome`.
 * `server.notices` gathers remarks along the way until `welcome` or `tell_findings` passes them
 * on.
 */
#include <algorithm>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/session_setup.h"
#include "engine/config/directory_command.h"
#include "engine/config/environment.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/server/command_reply.h"
#include "engine/server/failures.h"
#include "engine/server/history_pages.h"
#include "engine/server/model_list.h"
#include "engine/server/open_sessions.h"
#include "engine/server/option_checks.h"
#include "engine/server/options.h"
#include "engine/server/replay.h"
#include "engine/server/requests.h"
#include "engine/server/session_params.h"
#include "engine/server/session_servers.h"
#include "engine/server/updates.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::server {
namespace {

using sessions::SessionSettingKey;
using sessions::SessionStore;

constexpr size_t kListedAtOnce = 100, kWrittenAtOnce = 60 << 10;

config::LoadOptions load_options(const ServerState& server) {
    return {.ignore_provider = server.flags.overrides.provider.has_value()};
}

// What the client that began the session had to say to the model. Without it the model would do what it was
// told not to: ClientPromptUnreadable.
Result<std::string> stored_system_prompt(const sessions::OpenSession& store) {
    auto stored = store.get(SessionSettingKey::client_prompt);
    // A session whose client sent no prompt has none stored, which is fine and gives an empty
    // text. A failed read, broken JSON or another kind than string all end in the one error, and
    // `open` then gives up.
    if (!stored && stored.error() == "NotFound") return std::string();
    const auto text = stored ? json::Document::parse(std::move(*stored)) : std::unexpected(stored.error());
    if (!text || !text->root().is(json::Kind::string)) return fail("ClientPromptUnreadable");
    return std::string(text->root().text());
}

// The server's own folder is looked at when the client says hello: it hears there of what can't be used.
std::expected<void, rpc::ErrorBody> check_settings(const ServerState& server, const std::string& folder) {
    if (folder == server.folder) return {};
    const auto loaded = config::load_settings(folder, load_options(server));
    using Code = config::SettingsProblem::Code;
    // Only a project file that couldn't be used at all counts; other problems don't keep a session
    // from opening.
    auto is_lost = [](const config::SettingsProblem& problem) {
        return problem.in_project_file &&
               (problem.code == Code::unusable_file || problem.code == Code::file_too_large ||
                problem.code == Code::unsafe_path);
    };
    // A load that fails outright passes here, as `open` loads the settings again and answers that
    // error itself.
    if (loaded && std::ranges::any_of(loaded->problems, is_lost)) return refuse(errors::settings_not_loaded);
    return {};
}

// From the disk; one that had no turn yet only this process knows.
Result<agent::StoredSession> find_stored(ServerState& server, const std::string& id,
                                         const std::string& folder) {
    const auto replaced = server.replaced.find(id);
    // An entry without a store is looked for on the disk, like a session that isn't in `replaced`.
    if (replaced == server.replaced.end() || !replaced->second.store)
        return agent::open_stored_session(
            {.kind = sessions::SessionSelector::Kind::by_id,
             .id = id,
             .workspace = folder,
             .host = Surface::acp},
            [&](std::string_view text) { server.notices.push_back({std::string(text)}); });
    agent::StoredSession stored{.store = replaced->second.store, .loaded = {}};
    stored.loaded = TRY(stored.store->load());
    // The session moves to the folder it is opened in. A path may hold bytes that are no UTF-8,
    // which JSON can't carry, so it is made valid before it is stored.
    if (stored.loaded.workspace != folder)
        TRY(stored.store->set(SessionSettingKey::workspace,
                              json::quoted(to_valid_utf8(folder), json::Writer::Style::store)));
    return stored;
}

// Opens a new session, or goes on with a stored one, which has a system prompt of its own.
Result<std::unique_ptr<ActiveSession>> open(ServerState& server, const std::string& folder,
                                            std::optional<agent::StoredSession> stored,
                                            std::string system_prompt, const Cancel& cancel,
                                            sessions::LoadedSession* loaded = nullptr) {
    agent::SessionRequest request{.surface = Surface::acp, .overrides = server.flags.overrides};
    // A stored prompt takes the place of the argument, which `rest_in` leaves empty. Read it
    // before the next line moves `stored` into the request.
    if (stored) system_prompt = TRY(stored_system_prompt(*stored->store));
    request.stored = std::move(stored);
    request.settings = TRY(config::ActiveSettings::load(
        {.workspace = folder, .flags = server.flags, .set = {}, .rules = config::environment_rules()}));
    if (!system_prompt.empty()) request.system_texts.push_back(std::move(system_prompt));
    if (const std::string& text = server.abilities->instructions; !text.empty())
        request.system_texts.push_back("<client_instructions>\n" + text + "\n</client_instructions>");
    request.tools = as_tools(server.abilities->tools);
    auto prepared = TRY(agent::prepare_session(std::move(request), cancel));
    for (std::string& note : prepared.notes) server.notices.push_back({std::move(note)});
    auto session = std::make_unique<ActiveSession>(server.client, *server.abilities, server.others,
                                                   std::move(prepared.session));
    session->broken_off = prepared.loaded.broken_off;
    if (loaded) *loaded = std::move(prepared.loaded);
    return session;
}

// The members that tell what can be chosen.
void write_choices(json::Writer& out, ActiveSession& session) {
    // The same text is kept and sent, so `session.options` is what the client has seen.
    session.options = config_options(session);
    out.key("configOptions")
        .raw(session.options)
        .key("modes")
        .raw(modes(session.agent()->access->now()->mode));
}

// What a request to open a session wants beside it.
struct Wishes {
    std::optional<WantedRecords> records;
    tools::EditorsServers servers;
};
// Called before a session is touched, so a malformed request fails with nothing opened or stopped.
// Forms and links come from what the client said at `initialize`, not from this request.
Read<Wishes> read_wishes(const ServerState& server, json::Value params) {
    Wishes wishes;
    wishes.records = TRY(read_hooks(params));
    wishes.servers.own = TRY(read_mcp_servers(params));
    wishes.servers.persons = zelk_meta(params, "profileMcpServers").boolean().value_or(false);
    wishes.servers.forms = server.abilities->forms;
    wishes.servers.links = server.abilities->links;
    return wishes;
}

// What only some clients ask for. `history`: what they need to know of it.
void write_meta(json::Writer& out, const Wishes& wishes, const HistoryPage* history = nullptr) {
    // Without records and history no _meta is written. With a damaged log alone it is
    // {"zelk":{"historyDamaged":true}}: no version, and no cursor where no next page is known.
    if (!wishes.records && !history) return;
    out.key("_meta").begin_object().key("zelk").begin_object();
    if (wishes.records) out.member("hooksVersion", 1);
    if (history && history->next) write_cursor(out.key("historyCursor"), *history->next);
    if (history && history->damaged) out.member("historyDamaged", true);
    out.end_object().end_object();
}

// What every client hears once it knows the session. Its servers start now, beside what follows.
void welcome(ServerState& server, ActiveSession& session) {
    (void)server.client.update(session.id(), server.commands.announcement());
    // The list is emptied after it is told, else the next session to be opened would hear the same
    // notices again.
    for (const auto& notice : server.notices) session.host.remark(notice.text, notice.warning);
    server.notices.clear();
    list_models(server, session);
    start_servers(server, session);
    close_replaced(server);
}

// A session's updates in few big writes.
class UpdateWriter {
public:
    UpdateWriter(Client& client, const std::string& session_id) : client_(client), session_id_(session_id) {}
    // Writes what stayed below the limit. A short replay goes out here as a whole, so the writer
    // has to end before anything that must follow it is sent.
    ~UpdateWriter() { (void)client_.write(lines_); }

    void add(std::string_view update) {
        lines_ += rpc::notification_line("session/update", update_params(session_id_, update));
        // Measured after adding, so an update is never split: 61000 bytes held and 2000 more go
        // out as one write of 63000.
        if (lines_.size() < kWrittenAtOnce) return;
        (void)client_.write(lines_);
        lines_.clear();
    }

private:
    Client& client_;
    const std::string& session_id_;
    std::string lines_;
};

// The whole conversation, also what compactions have taken from the agent. Answers
// whether the log is damaged.
bool replay_all(Client& client, const ActiveSession& session, bool plain_client) {
    // Holding the agent keeps `history` alive while it is read.
    const auto agent = session.agent();
    const History& history = agent->dialogue.history;
    UpdateWriter updates(client, session.id());
    Replay replay(
        *agent, [&](const std::string& update, std::string_view) { updates.add(update); }, plain_client);
    // After a compaction the memory has a summary in place of the old turns, so the log on the
    // disk is read instead. Without one the history is enough, and the std::get below can't meet a
    // summary.
    const bool whole = std::ranges::none_of(
        history, [](const auto& entry) { return std::holds_alternative<CompactedSummary>(*entry); });
    if (whole) {
        for (const auto& entry : history)
            replay.turn(std::get<Turn>(*entry), session.broken_off && entry == history.back());
        return false;
    }
    // Without the log nothing is replayed, and the client is told that the history is damaged.
    auto log = sessions::open_log(*SessionStore::of_home(), session.id());
    if (!log) return true;
    sessions::LogReader lines(log->file.get(), 0, log->end);
    auto blob = [&](std::string_view digest) -> Result<std::string> {
        return std::string(*TRY(agent->store->read_blob(digest)));
    };
    // Summaries in the log are passed over, as the turns they were made from are replayed
    // themselves. Here each entry says for itself whether it was broken off.
    auto read = sessions::rebuild_conversation(lines, blob, [&](sessions::StoredEntry entry) -> Result<void> {
        if (auto* turn = std::get_if<Turn>(&entry.entry)) replay.turn(*turn, entry.broken_off);
        return {};
    });
    if (!read) trace("acp", "the history of {} is damaged: {}", session.id(), read.error().name);
    return !read;
}

// Only the newest part; the client asks for the rest when somebody scrolls there.
HistoryPage replay_newest(Client& client, const ActiveSession& session) {
    HistoryPage page = newest_page(*session.agent());
    std::string lines;
    // These updates are whole params already, unlike those that UpdateWriter wraps together with
    // the session's id.
    for (const std::string& update : page.updates) lines += rpc::notification_line("session/update", update);
    // An update without news of its own follows the page: `historyNewestEnd` marks that the newest
    // part is complete. It goes out in the same write as the page.
    lines +=
        rpc::notification_line("session/update", R"({"sessionId":)" + json::quoted(session.id()) +
                                                     R"(,"update":{"sessionUpdate":"session_info_update"},)"
                                                     R"("_meta":{"zelk":{"historyNewestEnd":true}}})");
    (void)client.write(lines);
    return page;
}

// What was found while the session was opened, for a client that takes no notices: nobody else would tell.
void tell_findings(ServerState& server, ActiveSession& session, size_t first) {
    if (server.abilities->notices) return;  // it hears of them with the others
    for (size_t i = first; i < server.notices.size(); ++i) session.host.remark(server.notices[i].text, false);
    // With 2 notices before and 5 now, those at 2, 3 and 4 are told and the list goes back to 2.
    // `min` keeps resize from adding empty ones should the list be shorter.
    server.notices.resize(std::min(first, server.notices.size()));
}

// Prompts that the last process had accepted and never came to.
void tell_undelivered(Client& client, const ActiveSession& session, const std::vector<UserContent>& inputs) {
    if (inputs.empty()) return;
    std::string text = agent::undelivered_text(inputs.size()) + ":";
    for (const UserContent& input : inputs) text += "\n\n" + input.text;
    (void)client.update(session.id(), agent_chunk(new_message_id(), text));
    // Withdrawn once the person has been told, so that they don't reach the agent as well.
    for (const UserContent& input : inputs) session.agent()->inbox->withdraw(input.input_id);
}

rpc::ErrorBody load_failure(const std::string& id, const Error& error) {
    rpc::ErrorBody body = describe_load(error);
    // The holder may have let go by the time it is looked for; then the error goes out without a
    // process id.
    if (error == "SessionBusy")
        if (auto holder = sessions::probe_live_session(*SessionStore::of_home(), id); holder && holder->pid)
            body.data = ErrorData{.holder_pid = holder->pid}.json();
    return body;
}

// The session with its agent at rest in that folder, opened if it isn't. `loaded`: what it held, then.
Named rest_in(ServerState& server, const std::string& id, const SessionFolder& folder,
              sessions::LoadedSession& loaded, const Cancel& cancel) {
    // An open session in the same folder is just stopped and keeps its agent; `loaded` stays as
    // the caller made it. For another folder it has to be replaced and opened anew, and
    // `find_stored` looks for it in `server.replaced` first.
    if (ActiveSession* active = find_session(server, id)) {
        active->stop();
        if (active->agent()->setup.workspace_root == folder.path) return active;
        replace_session(server, id);  // it holds the session's lock
    }
    auto stored = find_stored(server, id, folder.path);
    auto opened = stored ? open(server, folder.path, *std::move(stored), {}, cancel, &loaded)
                         : std::unexpected(std::move(stored).error());
    // The folder asked for is gone, so the search ran with the usual one; the missing cwd is the
    // likelier cause, and the client is told that.
    if (!opened && folder.gone && opened.error() == "SessionNotFound")
        return refuse({rpc::kInvalidParams, "cwd must name an existing directory"});
    if (!opened) return refuse(load_failure(id, opened.error()));
    ActiveSession* session = opened->get();
    // Taken out only now that the session has opened; a failure above leaves the entry for another
    // try. What was chosen and allowed before goes on: mode, grants, tools and model.
    if (auto before = server.replaced.extract(id)) {
        session->agent()->access->set_mode(before.mapped().mode);
        session->agent()->access->grant(std::move(before.mapped().grants));
        session->agent()->workshop.loaded->go_on_with(std::move(before.mapped().tools));
        session->worker.choose({.model = before.mapped().model, .credential = {}});
        session->servers_told = std::move(before.mapped().servers_told);
    }
    // Moving the unique_ptr doesn't move the session, so `session` stays valid.
    server.sessions[id] = *std::move(opened);
    return session;
}

enum class How { with_replay, without, unasked };  // unasked: the client knows it as open

// `request`: says how else the session is to be.
Answer reopen(ServerState& server, const std::string& id, const SessionFolder& folder,
              std::shared_ptr<const rpc::Frame> request, How how, const Cancel& cancel) {
    // The frame lives on in `opened_by` after `request` is moved, so `params` can still be read
    // further down.
    const json::Value params = request->params;
    const bool replay = how == How::with_replay;
    // Both checks come before `rest_in`, which cancels a running prompt: a request that is refused
    // here leaves the open session as it was.
    TRY(check_settings(server, folder.path));
    Wishes wishes = TRY(read_wishes(server, params));

    sessions::LoadedSession loaded;
    const size_t notices = server.notices.size();
    ActiveSession& session = *TRY(rest_in(server, id, folder, loaded, cancel));
    server.newest = id;
    session.opened_by = std::move(request);
    session.host.record(wishes.records);
    session.agent()->workshop.servers->choose(std::move(wishes.servers));
    const bool pages = replay && (params["historyPages"].boolean().value_or(false) ||
                                  zelk_meta(params, "historyPages").boolean().value_or(false));
    HistoryPage history;
    if (pages)
        history = replay_newest(server.client, session);
    else if (replay)
        history.damaged = replay_all(server.client, session, !server.abilities->notices);
    // The session goes on in the usual folder then; `new_session` refuses such a request instead.
    if (folder.gone)
        (void)server.client.update(
            id, agent_chunk(new_message_id(),
                            agent::folder_gone_text(*folder.gone, session.agent()->setup.workspace_root)));
    if (replay) tell_findings(server, session, notices);
    tell_undelivered(server.client, session, loaded.open_inputs);
    if (how == How::unasked) {
        server.notices.resize(notices);  // the client knows them
        update_models(server, session, cancel, 0);
    } else {
        (void)server.client.update(id, session.info());
        await_choices(server, session, cancel);
    }
    std::string result;
    json::Writer writer(result);
    writer.begin_object();
    write_choices(writer, session);
    write_meta(writer, wishes, pages || history.damaged ? &history : nullptr);
    writer.end_object();
    // `then` refers to the session, so it has to run while that is still open; `reopen_session`
    // runs it at once.
    return Reply{.result = std::move(result), .then = [&server, &session] { welcome(server, session); }};
}

Answer reopen_as_asked(ServerState& server, RequestQueue::Incoming& request, How how) {
    const json::Value params = request.frame.params;
    // The result is dropped, as `read_wishes` reads it again; here it decides only that a fault in
    // the hooks is told before any other.
    TRY(read_hooks(params));
    if (!params) return refuse(errors::missing_params);
    if (!params["sessionId"].is(json::Kind::string)) return refuse(errors::missing_session_id);
    // A copy, since the frame that `params` belongs to is moved to its new owner below.
    const std::string id(params["sessionId"].text());
    const SessionFolder folder = TRY(read_folder(params, server.folder));
    return reopen(server, id, folder, std::make_shared<rpc::Frame>(std::move(request.frame)), how,
                  request.cancel);
}

// For who wants what the session holds.
Named loaded_session(ServerState& server, const RequestQueue::Incoming& request) {
    // A session that isn't open here is refused, not fetched from the disk; one that was replaced
    // is opened again.
    const json::Value params = request.frame.params;
    const std::string id(params["sessionId"].text());
    if (!find_session(server, id) && !server.replaced.contains(id)) return refuse(errors::session_not_loaded);
    return reopen_session(server, params, request.cancel);
}

}  // namespace

Named check_session(const ServerState& server, json::Value params) {
    if (server.sessions.empty()) return refuse(errors::no_session_to_cancel);
    const std::string_view id = params["sessionId"].text();
    if (id.empty()) return refuse(errors::missing_session_id);
    if (ActiveSession* session = find_session(server, id)) return session;
    return refuse(errors::session_not_active);
}

// A replaced session still counts as open for the client, so it comes back here unasked, in its
// former folder and with the request that last opened it. No result goes to the client, hence
// `then` is run here. The check at the end answers for ids that were neither open nor replaced.
Named reopen_session(ServerState& server, json::Value params, const Cancel& cancel) {
    const std::string id(params["sessionId"].text());
    if (const auto replaced = server.replaced.find(id); replaced != server.replaced.end()) {
        // `reopen` may take the entry out of `server.replaced`, so the iterator mustn't be used
        // after this.
        const Reply reply = TRY(reopen(server, id, folder_at(replaced->second.folder, server.folder),
                                       replaced->second.opened_by, How::unasked, cancel));
        reply.then();
    }
    return check_session(server, params);
}

// Settings, provider and credential are looked at now: who can't work here is told before a session begins.
Answer initialize(ServerState& server, RequestQueue::Incoming& request) {
    // `abilities` is set at the very end, so after a failure the client can send `initialize`
    // again.
    if (server.abilities) return refuse(errors::already_initialized);
    auto abilities = read_initialize(request.frame.params);
    if (!abilities) {
        trace("acp", "initialize refused: {}", abilities.error().name);
        return refuse(errors::invalid_initialize);
    }
    auto loaded = config::load_settings(server.folder, load_options(server));
    if (!loaded) {
        rpc::ErrorBody error = describe(loaded.error());
        // An error that `describe` has no words for comes back as its bare name, and a general
        // sentence replaces it. One told in its own text gets the code for an invalid request.
        if (error.message == loaded.error().name) error.message = "Failed to load startup state";
        if (error.message == loaded.error().text) error.code = rpc::kInvalidRequest;
        return refuse(std::move(error));
    }
    if (auto sound = config::check_variables(*loaded); !sound)
        return refuse({rpc::kInvalidRequest, sound.error().text});
    config::Settings& settings = loaded->settings;
    // `settings` lies inside `loaded`, so the flags and then the overrides change it there: the
    // provider, credential and options checked below are those that result from both.
    if (auto applied = config::apply_launch_flags(server.flags, server.folder, settings); !applied)
        return refuse({rpc::kInvalidParams,
                       "--add-dir: " + std::string(config::directory_error_text(applied.error().name))});
    if (auto applied = config::apply_overrides(server.flags.overrides, settings); !applied)
        return refuse({rpc::kInvalidParams, server.flags.overrides.provider
                                                ? config::unknown_provider_text(
                                                      config::provider_word(*server.flags.overrides.provider))
                                                : applied.error().text});
    const ProviderRef provider = settings.provider.value_or(ProviderRef{});
    auto credential =
        providers::resolve_provider_credential(provider, settings, settings.credential_source,
                                               providers::RefreshPolicy::stored, nullptr, request.cancel);
    // Two different ends: the search for a credential failed, or it went well and found none,
    // which is told with what is missing.
    if (!credential) return refuse(describe(credential.error()));
    if (!*credential)
        return refuse({rpc::kInvalidRequest, providers::missing_credential_text(
                                                 provider, settings, settings.credential_source, false)});

    const auto chosen = std::make_shared<config::ActiveSettings>(*loaded, server.folder);
    const UntilLeft until_left(server.client, request.cancel);
    TRY(check_launch_options(server.flags.overrides, chosen, **credential, until_left.stop));

    server.notices.clear();
    for (const config::SettingsProblem& problem : loaded->problems) {
        using Code = config::SettingsProblem::Code;
        const bool warning =
            problem.code == Code::proxy_ignored || problem.code == Code::gateway_base_url_ignored;
        if (std::string text = config::problem_text(problem); !text.empty())
            server.notices.push_back({std::move(text), warning});
    }
    server.abilities = std::move(*abilities);
    return Reply{.result = initialize_result()};
}

// Nothing is opened until the whole request has been read. The session enters `server.sessions`
// only after its prompt is stored; a return before that destroys it through `opened`.
Answer new_session(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    TRY(read_hooks(params));
    auto system_prompt = TRY(read_system_prompt(params));
    SessionFolder folder = TRY(read_folder(params, server.folder));
    if (folder.gone) return refuse({rpc::kInvalidParams, "cwd must name an existing directory"});
    TRY(check_settings(server, folder.path));
    Wishes wishes = TRY(read_wishes(server, params));

    auto opened = open(server, folder.path, std::nullopt, system_prompt.value_or(""), request.cancel);
    if (!opened) return refuse(describe(opened.error()));
    ActiveSession& session = **opened;
    session.opened_by = std::make_shared<rpc::Frame>(std::move(request.frame));
    if (system_prompt) {
        // `open` reads this again when the session is gone on with. A prompt that can't be kept
        // would be missing then, so the session is refused now.
        auto saved = session.agent()->store->set(SessionSettingKey::client_prompt,
                                                 json::quoted(*system_prompt, json::Writer::Style::store));
        if (!saved) return refuse(errors::system_prompt_not_saved);
    }
    session.host.record(wishes.records);
    session.agent()->workshop.servers->choose(std::move(wishes.servers));
    server.newest = session.id();
    server.sessions[server.newest] = *std::move(opened);

    await_choices(server, session, request.cancel);
    std::string result;
    json::Writer writer(result);
    writer.begin_object().member("sessionId", session.id());
    write_choices(writer, session);
    write_meta(writer, wishes);
    writer.end_object();
    return Reply{.result = std::move(result), .then = [&server, &session] { welcome(server, session); }};
}

// The conversation is sent to the client before the answer; `resume_session` sends neither that
// nor the findings of the opening.
Answer load_session(ServerState& server, RequestQueue::Incoming& request) {
    return reopen_as_asked(server, request, How::with_replay);
}
Answer resume_session(ServerState& server, RequestQueue::Incoming& request) {
    return reopen_as_asked(server, request, How::without);
}

Answer close_session(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    if (!params) return refuse(errors::missing_params);
    std::string_view id = params["sessionId"].text();
    if (id.empty()) return refuse(errors::missing_session_id);
    // A replaced session is open in the client's eyes, so dropping its entry counts as closing it.
    if (find_session(server, id))
        end_session(server, id);
    else if (server.replaced.erase(std::string(id)) == 0)
        return refuse(errors::session_not_active);
    return Reply{.result = "{}"};
}

Answer list_sessions(ServerState&, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    auto given = [&](std::string_view name) {
        json::Value value = params[name];
        return value && !value.is(json::Kind::null);
    };
    if (params && !params.is(json::Kind::object)) return refuse(errors::invalid_params);
    std::optional<std::string> workspace;
    if (given("cwd")) {
        workspace = params["cwd"].text();
        // Trailing slashes go, but the root keeps its one: "/work/app//" becomes "/work/app", and
        // "/" remains.
        if (!workspace->starts_with('/')) return refuse(errors::invalid_params);
        while (workspace->size() > 1 && workspace->ends_with('/')) workspace->pop_back();
        // A folder that no longer exists has no real path; its trimmed text is used instead, so
        // its sessions can still be asked for.
        workspace = real_path(*workspace).value_or(*workspace);  // as sessions keep it
    }
    std::optional<sessions::SessionListCursor> cursor;
    if (given("cursor")) {
        auto decoded = sessions::decode_list_cursor(params["cursor"].text());
        if (!decoded) return refuse(errors::invalid_params);
        cursor = std::move(*decoded);
    }
    auto page = sessions::list_sessions_page(*SessionStore::of_home(), workspace, cursor, kListedAtOnce);
    // A failure is answered with an empty list and told in the trace only.
    if (!page) {
        trace("acp", "no sessions listed: {}", page.error().name);
        return Reply{.result = R"({"sessions":[]})"};
    }
    std::string result;
    json::Writer out(result);
    out.begin_object().key("sessions").begin_array();
    for (const sessions::CatalogEntry& entry : page->entries) {
        if (!entry.workspace_root.starts_with('/')) continue;
        out.begin_object().member("sessionId", entry.id).member("cwd", entry.workspace_root);
        if (!entry.title.empty()) out.member("title", entry.title);
        if (std::string at = rfc3339(entry.updated_at_ms); !at.empty()) out.member("updatedAt", at);
        out.end_object();
    }
    out.end_array();
    // The cursor comes from the last entry read, not the last one written: were that one left out
    // above for its folder, the next page would still begin behind it.
    if (page->has_more && !page->entries.empty()) {
        const sessions::CatalogEntry& last = page->entries.back();
        out.member("nextCursor", sessions::encode_list_cursor({last.updated_at_ms, last.id}));
    }
    out.end_object();
    return Reply{.result = std::move(result)};
}

Answer session_history(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    // Read before `loaded_session`, which may open a replaced session again.
    auto cursor = read_cursor(params["cursor"]);
    if (!params["sessionId"].is(json::Kind::string) || !cursor) return refuse(errors::invalid_history);
    const ActiveSession* session = TRY(loaded_session(server, request));
    HistoryPage page = page_before(*cursor, *session->agent());
    std::string result;
    json::Writer out(result);
    out.begin_object().key("updates").begin_array();
    for (const std::string& update : page.updates) out.raw(update);
    out.end_array().key("cursor");
    if (page.next)
        write_cursor(out, *page.next);
    else
        out.null();
    out.member("damaged", page.damaged).member("continues", page.continues).end_object();
    return Reply{.result = std::move(result)};
}

Answer rename_session(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    // Trimmed first, so a title of mere spaces is refused as an empty one.
    const std::string title(trim(params["title"].text()));
    if (!params["sessionId"].is(json::Kind::string) || title.empty()) return refuse(errors::invalid_rename);
    if (const auto fault = fault_of_title(title)) return refuse({rpc::kInvalidParams, std::string(*fault)});
    const ActiveSession* session = TRY(loaded_session(server, request));
    // `ActiveSession::info` looks here first, so this title goes before one made from the history.
    auto renamed = session->agent()->store->set(SessionSettingKey::title,
                                                json::quoted(title, json::Writer::Style::store));
    if (!renamed) return refuse(errors::not_renamable);
    return Reply{.result = "{}"};
}

}  // namespace zelk::server
