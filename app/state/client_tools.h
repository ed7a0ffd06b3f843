#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "background/attention/attention.h"
#include "background/store/app_store.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/cancel.h"
#include "engine/conversation/call_effect.h"
#include "engine/conversation/message.h"

namespace zelk::app {

struct App;
class StageDoor;
struct ThreadState;

struct ClientCall {
    std::string thread_id, folder;  // of the task: it may be closed by now
    json::Value input;
    const background::AppStore& store;
    std::shared_ptr<StageDoor> door;  // to the state, which only the UI thread sees
    background::Attention* attention = nullptr;
    std::string permission_mode{};      // of the task, as its word
    std::string chat_model{};           // and what it works with, as "provider/model"
    std::string persons_words{};        // and what its person has said, for agents that this starts
    std::vector<std::string> unseen{};  // with the files that such agents changed before
};

struct ClientAnswer {
    std::string text;
    bool failed{};
    std::vector<conversation::ToolImage> images{};  // each with its type and base64
    std::vector<std::string> readable{};            // files that the person let the agent see by this call
    std::vector<std::string> changed{};             // and those that other agents changed, which nobody saw
};

// A tool that the window runs itself. Models call it like the engine's own.
struct ClientTool {
    ToolDefinition definition;
    std::vector<CallEffect> effects;  // the first that fits; none: it is asked about as it is
    std::string_view preference{};    // false there: not offered
    bool offered = true;              // false: only answered, for models that know it from elsewhere
    // On a thread of the call's own. What waits takes the token: the answer counts no more then.
    ClientAnswer (*run)(const ClientCall&, const Cancel&);
};
const std::vector<ClientTool>& client_tools();  // the table is in app/client_tools/rows.cpp

// The tools as the engine is told of them.
void declare_client_tools(json::Writer& out, const background::AppStore& store);

// The engine's request to run one of the tools. It is answered once, whatever becomes of the task, as long as
// its engine lives. False: there is no such tool, and nothing is answered.
bool begin_client_call(App& app, const ThreadState& thread, std::string request_id, json::Document message);
void begin_client_call(App& app, const ThreadState& thread, const ClientTool& tool, std::string request_id,
                       json::Document message);

// The engine waits for the answer no more, or for none of them: it has gone.
void cancel_client_call(App& app, uint64_t connection, std::string_view request_id);
void cancel_client_calls(App& app, uint64_t connection);

}  // namespace zelk::app
