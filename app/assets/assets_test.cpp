/*
 * Checks the lookup against files that are really carried, and that the heading fonts, once set
 * up, differ from the plain one.
 */
#include "app/assets/assets.h"

#include <gtest/gtest.h>

#include "ui/text/text.h"

namespace zelk::app {
namespace {

TEST(Assets, AreFoundByTheirExactPath) {
    EXPECT_TRUE(asset("icons/close.svg").starts_with("<svg"));
    EXPECT_EQ(asset("icons\\close.svg"), asset("icons/close.svg"));
    EXPECT_FALSE(asset("fonts/InstrumentSerif-Regular.ttf").empty());     // the first
    EXPECT_TRUE(asset("licenses/simple-icons-CC0.txt").contains("CC0"));  // the last
    // Near misses: a prefix lands beside a real entry and must still give nothing, while "zzz"
    // sorts behind the last path and runs to the table's end.
    for (const char* none :
         {"", "/icons/close.svg", "./icons/close.svg", "Icons/close.svg", "icons/clos", "zzz"})
        EXPECT_TRUE(asset(none).empty()) << none;
}

TEST(Assets, CarriedFontsAreAskedForByName) {
    use_carried_fonts();
    const ui::TextStyle plain{.size = 20, .font = ui::kSans, .weight = ui::Weight::normal};
    for (const char* name : {"Syne", "Lobster", "Instrument Serif"}) {
        ui::TextStyle own = plain;
        own.font = ui::font_named(name);
        EXPECT_EQ(own.font, ui::font_named(name));
        // Another width shows that the name led to another font than the plain one.
        EXPECT_NE(ui::shape("explore", own)->width, ui::shape("explore", plain)->width) << name;
    }
}

}  // namespace
}  // namespace zelk::app
