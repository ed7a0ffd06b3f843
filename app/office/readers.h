#pragma once
#include "app/office/office_document.h"
#include "app/office/zip_archive.h"

// The readers behind load_office_document, one for each kind of file.
namespace zelk::app {

Result<OfficeWorkbook> load_xlsx_workbook(ZipArchive archive, const SheetLimits& limits);
// `text`: the whole file. `separator`: "," or a tab.
OfficeWorkbook load_delimited_workbook(std::string_view text, std::string name, char separator);
Result<WordDocument> load_word_document(ZipArchive archive);
Result<SlideDeck> load_slide_deck(ZipArchive archive);
PdfDocument load_pdf_document(int file, const Cancel& cancel);  // but for its path

// The order of a deck's slides: the number of "ppt/slides/slide12.xml", the highest for other names.
uint64_t slide_number_key(std::string_view member);

}  // namespace zelk::app
