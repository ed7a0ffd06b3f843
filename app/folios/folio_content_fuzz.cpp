#include "app/folios/document_text.cpp"
#include "app/folios/folio_content.cpp"
#include "app/voice/spoken_text.cpp"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::app;

// What a model writes to be shown or heard. The first byte chooses a format for the document that is made of
// it, as a text and as the call's arguments.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    static constexpr std::string_view kFormats[] = {"chart", "slides", "obj", "csv"};
    const std::string text = to_valid_utf8({reinterpret_cast<const char*>(data) + 1, size - 1});
    const FolioTable table = parse_folio_table(text);
    require(table.headers.size() <= 256 && table.rows.size() <= 10'000);
    (void)parse_folio_chart(text);
    require(!split_folio_slides(text).empty());
    const std::string spoken = spoken_text(text);
    require(spoken.size() <= 420 && is_utf8(spoken) && !spoken.contains('\n'));

    const auto arguments = json::Document::parse(text);
    const std::string_view format = kFormats[data[0] % std::size(kFormats)];
    const std::string document =
        document_text(format, text, text, arguments ? arguments->root() : json::Value());
    // Its own words are no markup there.
    if (data[0] % std::size(kFormats) == 0 && !trim(text).starts_with("<svg"))
        require(!document.contains("<script"));
    return 0;
}
