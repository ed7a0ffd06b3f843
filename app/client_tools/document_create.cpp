/*
 * Writes a document made from the call's format, title, content and other input into the task's
 * folder, and answers with its path and size as JSON. The path is settled first, either from the
 * wanted output path or from the title. Then the text is made, the missing folders are created one
 * by one, and the file is written through the descriptor of the last of them. Errors travel up as
 * Results and become a failed answer only in create_document.
 */
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <cerrno>

#include "app/client_tools/rows.h"
#include "app/folios/document_text.h"
#include "app/media/media_request.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

// A folder below the root, made as far as it is missing. No link is followed on the way: what was checked is
// where the document goes.
Result<Folder> folder_below(const std::string& root, std::string_view below) {
    Folder folder = TRY(Folder::open_without_links(root));
    for (std::string_view name : split(below, '/')) {
        // Doubled slashes and an empty `below` give empty parts. For a document directly in the
        // root nothing is made, and the root itself is returned.
        if (name.empty()) continue;
        const std::string part(name);
        // Made relative to the folder opened last, not by a full path, so renaming a folder above
        // can't lead the step elsewhere. A name that already exists is fine here, and opening it
        // below decides whether it can be used.
        if (::mkdirat(folder.fd(), part.c_str(), 0777) != 0 && errno != EEXIST)
            return std::unexpected(error_from_errno(errno));
        folder = TRY(folder.folder(name));
    }
    return folder;
}

// The real path of where the document is to be. The error's text says why not.
Result<std::string> place_of(const std::string& root, std::string_view wanted) {
    // Whole parts are compared, so "a/../b.md" is refused although it would stay inside, while
    // "a..b.md" passes.
    for (std::string_view part : split(wanted, '/'))
        if (part == "..")
            return fail("InvalidPath", "output_path cannot contain parent directory ('..') traversal");
    // The file and the folders above it may not exist yet, so a missing path isn't an error.
    auto path = resolve_path(root, wanted, {.may_be_missing = true, .follow_last = false});
    if (!path && path.error() == "PathOutsideWorkspace")
        return fail("InvalidPath", fmt::format("output_path must stay inside workspace '{}'", root));
    if (!path) return fail("InvalidPath", error_reason(path.error().name));
    // A path such as "." resolves to the root, which is a folder and can't be the document.
    if (*path == root) return fail("InvalidPath", "Invalid output filename");
    return path;
}

Result<std::string> write_document(const ClientCall& call) {
    const std::string format = lower_ascii(call.input["format"].string().value_or("markdown"));
    const std::string title(trim(call.input["title"].string().value_or("Untitled")));
    const std::string workspace = trim(call.folder).empty() ? state_path("documents") : call.folder;
    // The function makes the folders above a path, so the added "/x" is what gets the workspace
    // itself made.
    make_folders_above(workspace + "/x", 0777);
    // Resolved once, so that the later comparison with the root and the relative path start from
    // the same spelling. If that fails, the path is used as it stands.
    const std::string root = real_path(workspace).value_or(workspace);
    const std::string_view wanted = trim(call.input["output_path"].text());
    const std::string path = wanted.empty()
                                 ? join_path(root, artifact_file_name(title, document_ending(format)))
                                 : TRY(place_of(root, wanted));
    const std::string text = document_text(format, title, call.input["content"].text(), call.input);
    // Kept as a Result and not unwrapped by TRY, so that a folder error gets the same "Could not
    // write" sentence with the path as a write error.
    auto folder = folder_below(root, relative_to(root, parent_path(path)));
    // By its descriptor the folder stays the one that was found, whatever happens to its name.
    auto written =
        folder ? replace_user_file(fmt::format("/proc/self/fd/{}/{}", folder->fd(), file_name(path)), text)
               : Result<void>(std::unexpected(folder.error()));
    if (!written)
        return fail(written.error().name,
                    fmt::format("Could not write {}: {}", path, error_reason(written.error().name)));
    std::string answer;
    json::Writer out(answer);
    out.begin_object().member("status", "ok").member("format", format).member("title", title);
    out.member("path", path).member("bytes", text.size()).end_object();
    return answer;
}

ClientAnswer create_document(const ClientCall& call, const Cancel&) {
    auto written = write_document(call);
    if (!written) return {.text = "Document tool error: " + written.error().text, .failed = true};
    return {.text = *std::move(written)};
}

}  // namespace

// The effect is a write whose subject is the input member "output_path".
ClientTool document_tool() {
    return {
        .definition =
            {.name = "document_create",
             .description = "Create real structured documents, interactive HTML presentations/slides, CSV "
                            "spreadsheets, SVG charts, or 3D OBJ models on disk.",
             .parameters =
                 R"({"type":"object","properties":{"format":{"type":"string","enum":["markdown","html",)"
                 R"("presentation","spreadsheet","csv","chart","svg","3d","obj","json"]},"title":{"type":)"
                 R"("string"},"content":{"type":"string"},"output_path":{"type":"string"},"slides":{"type":)"
                 R"("array","items":{"type":"object"}},"data":{"type":"array","items":{"type":"object"}}},)"
                 R"("required":["format","title"]})"},
        .effects = {{.kind = CallEffect::Kind::write, .subject = "output_path"}},
        .run = create_document};
}

}  // namespace zelk::app
