/*
 * Reads, applies and saves the proxy part of desktop.json. Saving checks the address, then edits
 * the one "proxy" member inside the file's existing JSON, so that what other parts keep there
 * stays. The new values reach this process's HTTP client last, once they have been written, so a
 * failed save leaves the running proxy as it was.
 */
#include "app/config/network.h"

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/shared_file.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/net/proxy.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

constexpr std::string_view kFile = "desktop.json";
constexpr size_t kLongestDesktopFile = 1 << 20;

std::unexpected<Error> not_saved(const Error& error) {
    return fail(error.name, "The settings could not be saved: " + error_notice(error.name));
}

}  // namespace

Network load_network() {
    // A file that can't be read counts as "", which ends like broken JSON: both proxy and
    // exceptions come back empty.
    auto document = json::Document::parse(read_file(state_path(kFile), kLongestDesktopFile).value_or(""));
    if (!document) return {};
    const json::Value proxy = document->root()["proxy"];
    return {std::string(proxy["url"].text()), std::string(proxy["noProxy"].text())};
}

void use_network(const Network& network) {
    http::Client::shared().use(ProxySettings::read([&](std::string_view name) -> const char* {
        // Each variable name that is asked for gets one of the two settings: "no_proxy" gives the
        // exceptions, "https_proxy" the address. An empty setting falls back to the environment.
        // The reference avoids a copy, whose c_str() would dangle after the return.
        const std::string& own =
            name.ends_with("no_proxy") || name.ends_with("NO_PROXY") ? network.exceptions : network.proxy;
        return own.empty() ? std::getenv(std::string(name).c_str()) : own.c_str();
    }));
}

Result<void> save_network(const Network& network) {
    const std::string_view url = trim(network.proxy);
    if (!url.empty() && !url.starts_with("http://") && !url.starts_with("https://") &&
        !url.starts_with("socks5://"))
        return fail("InvalidProxy", "The proxy must start with http://, https:// or socks5://"_t);
    auto state = open_state_folder(StateUse::write);
    if (!state) return not_saved(state.error());
    auto file = SharedFile::open(*state, kFile, kLongestDesktopFile);
    if (!file) return not_saved(file.error());
    // A blank file is edited as "{}", so the first save works. Content that isn't a JSON object is
    // refused before anything is written.
    auto settings = json::Editor::open(trim(file->text()).empty() ? "{}" : file->text());
    if (!settings || !settings->root().is(json::Kind::object))
        return fail("InvalidFile", "desktop.json can't be read as JSON. It stays as it is: mend or move it.");
    std::string json;
    json::Writer(json)
        .begin_object()
        .member("url", url)
        .member("noProxy", trim(network.exceptions))
        .end_object();
    if (auto set = settings->set({"proxy"}, json); !set) return not_saved(set.error());
    if (auto written = file->replace(settings->text()); !written) return not_saved(written.error());
    use_network({std::string(url), std::string(trim(network.exceptions))});
    return {};
}

}  // namespace zelk::app
