/*
 * Feeds arbitrary bytes to the office readers and checks what they return. The sources are
 * included whole, so that everything is compiled into this one unit. An input's first byte picks
 * the reader, and the rest goes into a file in memory that the archive and PDF readers open like a
 * real one, or straight to the table and XML readers. A reader may refuse its input, but must not
 * crash or break a required rule.
 */
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <string_view>

#include "app/office/office_document.cpp"
#include "app/office/sheet_readers.cpp"
#include "app/office/text_readers.cpp"
#include "app/office/xml_text.cpp"
#include "app/office/zip_archive.cpp"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::app;

// Its bytes lie in the archive as they are.
class GivenMember final : public ZipArchive::Member {
public:
    // Keeps a view, so the content must outlive the member. At its end read returns 0.
    explicit GivenMember(std::string_view content) : rest_(content) {}
    Result<size_t> read(char* room, size_t size) override {
        const size_t got = rest_.copy(room, size);
        rest_.remove_prefix(got);
        return got;
    }

private:
    std::string_view rest_;
};

// The first byte chooses the reader. What is no archive is read as XML and as a table.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    static const int file = memfd_create("fuzz", 0);
    // One file serves all inputs. Emptying it first keeps the tail of a longer input from showing
    // up behind a shorter one.
    require(::ftruncate(file, 0) == 0 &&
            ::pwrite(file, bytes.data(), bytes.size(), 0) == static_cast<ssize_t>(bytes.size()));
    // The archive owns the descriptor it gets, so it gets a duplicate and the shared one stays
    // open.
    auto archive = [] { return ZipArchive(Fd(::dup(file))); };
    // A first byte of 9 gives 3, the xlsx reader.
    switch (data[0] % 6) {
        case 0: (void)load_word_document(archive()); break;
        case 1: (void)load_slide_deck(archive()); break;
        case 2: load_pdf_document(file, Cancel::never()); break;
        case 3:
            if (const auto workbook = load_xlsx_workbook(archive(), {}))
                for (const OfficeSheet& sheet : workbook->sheets) {
                    // The default limits of SheetLimits, which the empty braces above stand for.
                    require(sheet.rows() <= 250 && sheet.columns <= 40);
                    for (const OfficeCell& cell : sheet.cells)
                        require(sheet.cell(cell.row, cell.column).text.data() == cell.text.data());
                }
            break;
        case 4: {
            const OfficeWorkbook table = load_delimited_workbook(bytes, "", ',');
            // Even an empty input has to give one sheet, and then one without rows.
            require(table.sheets.size() == 1 && table.sheets[0].rows() <= bytes.size());
            break;
        }
        default: {
            XmlReader xml(std::make_unique<GivenMember>(bytes));
            // Ends at an error or at an empty tag.
            while (const Result<XmlTag> tag = xml.next()) {
                if (!*tag) break;
                require(tag->text.starts_with('<') && tag->text.ends_with('>'));
                if (tag->starts("a")) (void)xml.element();
            }
            collect_element_text(bytes, "a");
            plain_text(bytes, "w:");
        }
    }
    return 0;
}
