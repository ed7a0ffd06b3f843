#include "background/providers/connect.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/providers/model_list.h"
#include "background/providers/providers.h"
#include "base/contains.h"

namespace zelk::background {

Result<void> connect_known(std::string_view id, const Secret& key, const Cancel& cancel) {
    const KnownProvider* known = known_provider(id);
    if (!known) return fail("UnknownProvider", fmt::format("{} is no known provider.", id));
    const bool was_there = contains(configured_providers(), id, &ConfiguredProvider::id);
    auto connect = [&]() -> Result<void> {
        if (!was_there) TRY(add_known_provider(id));
        if (!key.empty() && refuses_key(id, key.reveal(), cancel))
            return fail("KeyRefused",
                        fmt::format("{} refuses this key. Check it, then try again.", known->name()));
        if (!key.empty()) TRY(save_key(id, key.reveal()));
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
    return connected;
}

}  // namespace zelk::background
