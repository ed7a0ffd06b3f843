#include "engine/tui/settings/setting_rows.h"

#include <gtest/gtest.h>

#include "engine/config/key_table.h"
#include "engine/config/typed_value.h"

namespace zelk::tui {
namespace {

TEST(SettingRows, ChangeWhatTheyShow) {
    for (const SettingRow& row : setting_rows()) {
        if (!row.is_on) continue;
        for (const bool on : {false, true}) {
            config::LoadedSettings loaded;
            ASSERT_TRUE(config::apply_setting(row.key, on ? "true" : "false", loaded)) << row.key;
            EXPECT_EQ(row.is_on(loaded.settings), on) << row.name;
        }
    }
}

}  // namespace
}  // namespace zelk::tui
