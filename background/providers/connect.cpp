#include "background/providers/connect.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/providers/model_list.h"
#include "background/providers/providers.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::background {

Result<config::KeyCheck> take_key(std::string_view id, std::string_view key, const Cancel& cancel) {
    key = trim(key);
    const auto said = config::is_key(key) ? try_key(id, key, cancel) : config::KeyCheck::unknown;
    const KnownProvider* known = known_provider(id);
    if (said == config::KeyCheck::refused)
        return fail("KeyRefused", translate("{name} refuses this key. Check it, then try again.",
                                            {{"name", known ? known->name() : id}}));
    if (cancel.requested()) return fail("Cancelled", "Nothing was saved.");
    TRY(save_key(id, key));
    return said;
}

Result<config::KeyCheck> connect_known(std::string_view id, const Secret& key, const Cancel& cancel) {
    const KnownProvider* known = known_provider(id);
    if (!known) return fail("UnknownProvider", fmt::format("{} is no known provider.", id));
    const bool was_there = contains(configured_providers(), id, &ConfiguredProvider::id);
    auto said = config::KeyCheck::accepted;
    auto connect = [&]() -> Result<void> {
        if (!was_there) TRY(add_known_provider(id));
        if (!key.empty()) said = TRY(take_key(id, key.reveal(), cancel));
        const FirstModel model = choose_first_model(id, cancel);
        if (cancel.requested()) return fail("Cancelled", "Nothing was connected.");
        if (model != FirstModel::none_listed) return choose_provider(id);
        const auto all = configured_providers();
        const auto mine = std::ranges::find(all, id, &ConfiguredProvider::id);
        return fail("NoModels", fmt::format("{} lists no model at {}. {}, then try again.", known->name(),
                                            mine == all.end() ? known->base_url : mine->base_url,
                                            known->is_local() ? "Start its server with a model"
                                                              : "Check the key and the network"));
    };
    auto connected = connect();
    if (!connected && !was_there) (void)remove_provider(id);
    if (!connected) return std::unexpected(std::move(connected).error());
    return said;
}

}  // namespace zelk::background
