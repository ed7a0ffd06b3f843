#pragma once
#include <list>

#include "tests/sign_in_server/sign_in_server.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// This process as one whose accounts are at a sign-in server of its own, with an empty state folder.
struct SignedInHome {
    SignedInHome() {
        for (const std::string& one : people.environment()) {
            const size_t equals = one.find('=');
            environment.emplace_back(one.substr(0, equals).c_str(), one.substr(equals + 1).c_str());
        }
        people.set_device_life(std::chrono::seconds(600), std::chrono::seconds(0));
    }

    TempFolder folder;
    TempEnvironment state{"ZELK_HOME", (folder / "state").c_str()};
    ModelServer server{[](const ModelRequest&) { return ModelAnswer{.text = "hi"}; }};
    SignInServer people{server};
    std::list<TempEnvironment> environment;
};

}  // namespace zelk::test
