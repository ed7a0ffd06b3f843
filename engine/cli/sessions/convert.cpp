#include "engine/cli/sessions/convert.h"

#include <fmt/format.h>

#include <span>

#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/flags.h"
#include "engine/cli/console.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/usage_error.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::cli {
namespace {

using sessions::LeftOutFile;

struct Report {
    struct Skipped {
        std::string id;
        std::string_view error;
        std::string reason;
    };
    struct LeftOut {
        std::string id;
        LeftOutFile file;
    };
    uint64_t converted{}, busy{}, unreadable{};
    std::vector<Skipped> skipped;
    std::vector<LeftOut> left_out;
    std::vector<sessions::KeptFolder> kept;
};

Result<Report> convert_all() {
    if (state_folder().empty()) return fail("HomeNotSet");
    sessions::SessionStore& store = *sessions::SessionStore::of_home();
    Report report;
    for (const std::string& id : TRY(sessions::list_previous_layout_sessions(store))) {
        auto converted = sessions::convert_previous_layout_session(store, id, policy::are_stored_rules,
                                                                   Deadline::in_ms(0));
        if (converted) {
            report.converted += !converted->already_there;
            for (LeftOutFile& file : converted->left_out) report.left_out.push_back({id, std::move(file)});
            continue;
        }
        const Error& error = converted.error();
        if (error == "SessionNotFound") continue;  // it went away
        if (error == "NoSpaceLeft" || error == "OutOfMemory" || error == "ReadOnlyFileSystem")
            return std::unexpected(error);
        if (error == "SessionBusy") {
            ++report.busy;
            report.skipped.push_back({id, "SessionBusy", {}});
            continue;
        }
        ++report.unreadable;
        report.skipped.push_back({id, "InvalidSessionFormat",
                                  error == "InvalidSessionFormat"
                                      ? error.text
                                      : fmt::format("the conversion failed ({})", error.name)});
    }
    sessions::sweep_old_folders(store);
    bool complete = false;
    report.kept = TRY(sessions::list_kept_folders(store, complete));
    return report;
}

std::string text_form(const Report& report) {
    std::string text = fmt::format("converted {}, busy {}, unreadable {}\n", report.converted, report.busy,
                                   report.unreadable);
    for (const auto& [id, error, reason] : report.skipped)
        text += printable(id) +
                (error == "SessionBusy" ? ": busy, open in another zelk"
                 : reason.empty()       ? ": unreadable"
                                        : ": unreadable: " + printable(reason)) +
                "\n";
    for (const auto& [id, file] : report.left_out)
        text += fmt::format("{0}: converted without {1}{2} because {3}; {4}/sessions/{0} keeps it\n",
                            printable(id), printable(file.file),
                            file.member == id ? "" : " of its subagent " + printable(file.member),
                            sessions::left_out_reason(file), state_folder_label());
    for (const sessions::KeptFolder& folder : report.kept)
        text += printable(folder.id) + ": kept as it is: " + printable(folder.reason) + "\n";
    return text;
}

std::string json_form(const Report& report) {
    constexpr std::string_view kCauses[] = {"too_large", "not_regular", "unreadable", "too_deep",
                                            "unavailable"};
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "sessions_convert").member("converted", report.converted);
    out.member("busy", report.busy).member("unreadable", report.unreadable);
    if (!report.skipped.empty()) out.member("error", report.skipped[0].error);
    out.key("skipped").begin_array();
    for (const auto& [id, error, reason] : report.skipped) {
        out.begin_object().member("id", id).member("error", error);
        if (!reason.empty()) out.member("reason", reason);
        out.end_object();
    }
    out.end_array().key("left_out").begin_array();
    for (const auto& [id, file] : report.left_out)
        out.begin_object()
            .member("id", id)
            .member("member", file.member)
            .member("file", file.file)
            .member("cause", kCauses[static_cast<size_t>(file.cause)])
            .member("reason", sessions::left_out_reason(file))
            .member("bytes", file.bytes)
            .member("limit", sessions::kMaxBlobBytes)
            .end_object();
    out.end_array().key("kept").begin_array();
    for (const sessions::KeptFolder& folder : report.kept)
        out.begin_object().member("id", folder.id).member("reason", folder.reason).end_object();
    out.end_array().end_object();
    return text + "\n";
}

}  // namespace

Result<int> run_sessions_convert(const Invocation& invocation) {
    bool json = false;
    for (const std::string& word : std::span(invocation.words).subspan(1)) {
        if (word != "--json") return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
        json = true;
    }
    const auto report = convert_all();
    if (!report) return report_session_error("sessions", session_command_error(report.error()), json);
    TRY(write_out(json ? json_form(*report) : text_form(*report)));
    return report->skipped.empty() ? 0 : 1;
}

}  // namespace zelk::cli
