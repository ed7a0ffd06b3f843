#include "app/browser/browser.h"

namespace zelk::app {

struct BrowserPage::Inside {};
struct Browser::State {};

BrowserPage::~BrowserPage() = default;

std::shared_ptr<const PageState> BrowserPage::now() const {
    static const auto nothing = std::make_shared<const PageState>();
    return nothing;
}

void BrowserPage::open(std::string) {}
void BrowserPage::show(std::string) {}
void BrowserPage::film(std::string) {}
void BrowserPage::reload() {}
void BrowserPage::back() {}
void BrowserPage::forward() {}
void BrowserPage::clear_console() {}
void BrowserPage::inspect(bool) {}
std::string BrowserPage::take_picked() { return {}; }
void BrowserPage::resize(float, float, float) {}
void BrowserPage::hide() {}
void BrowserPage::click(float, float) {}
void BrowserPage::scroll(float, float, float, float) {}
Result<void> BrowserPage::loaded(Deadline, const Cancel&) { return fail("EndOfStream"); }
Result<std::string> BrowserPage::png(Deadline, const Cancel&) { return fail("EndOfStream"); }
Result<std::string> BrowserPage::summary(Deadline, const Cancel&) { return fail("EndOfStream"); }

Browser& Browser::of_window() {
    static Browser browser;
    return browser;
}
bool Browser::is_installed() { return false; }
bool Browser::shows_pdf() { return false; }
Browser::Browser() = default;
Browser::~Browser() = default;
std::shared_ptr<BrowserPage> Browser::open(Reach) { return std::make_shared<BrowserPage>(nullptr); }

}  // namespace zelk::app
