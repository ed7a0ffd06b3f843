/*
 * Checks that each row's key, where it has one, names a known on/off setting, as such rows offer
 * nothing else.
 */
#include "engine/tui/settings/setting_rows.h"

#include <gtest/gtest.h>

#include "engine/config/key_table.h"

namespace zelk::tui {
namespace {

TEST(SettingRows, AreSwitchesOfTheSettings) {
    for (const SettingRow& row : setting_rows()) {
        const config::Setting* setting = config::find_setting(row.key);
        EXPECT_TRUE(row.key.empty() || (setting && setting->is_switch())) << row.name;
    }
}

}  // namespace
}  // namespace zelk::tui
