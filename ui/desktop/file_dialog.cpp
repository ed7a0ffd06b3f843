/*
 * Asks for files through the desktop portal on the session bus, and where that fails through
 * zenity, then kdialog, then a window of our own. The portal way has two replies: the one to the
 * call says whether the request was taken, and the Response signal brings the files. The call
 * returns at once on each way, and `answer` runs later. A cancelled dialog gives an empty list.
 */
#include "ui/desktop/file_dialog.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusPendingCallWatcher>
#include <QGuiApplication>
#include <QUrl>
#include <QWindow>

#include "base/files/path.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "ui/desktop/dbus_signal_qt.h"
#include "ui/desktop/path_window.h"
#include "ui/desktop/session_bus_qt.h"
#include "ui/state/task.h"

namespace zelk::ui {
namespace {

using Answer = std::function<void(std::vector<std::string>)>;

// Where there is no portal: the small programs that desktops carry for scripts, at last a window of our own.
void ask_by_program(FileQuestion question, Answer answer) {
    // The slash at the end matters to zenity: "/tmp/" is a folder to start in, "/tmp" would be an
    // entry chosen within "/".
    const std::string start = question.kind == FileQuestion::save ? join_path(question.folder, question.name)
                              : question.folder.empty()           ? ""
                                                                  : question.folder + "/";
    std::vector<std::string> zenity = {"zenity", "--file-selection", "--separator=\n",
                                       "--title=" + question.title};
    if (!start.empty()) zenity.push_back("--filename=" + start);
    std::vector<std::string> kdialog = {"kdialog", "--title", question.title};
    switch (question.kind) {
        case FileQuestion::open_files: kdialog.push_back("--getopenfilename"); break;
        case FileQuestion::open_folder:
            zenity.push_back("--directory");
            kdialog.push_back("--getexistingdirectory");
            break;
        case FileQuestion::save:
            zenity.push_back("--save");
            kdialog.push_back("--getsavefilename");
            break;
    }
    // kdialog reads the word right after its --get option as the place to start, so one must stand
    // here before more options follow.
    kdialog.push_back(start.empty() ? "." : start);
    // kdialog would put several paths on one line without --separate-output. With it both programs
    // print a path per line, which the split below needs.
    if (question.several) {
        zenity.push_back("--multiple");
        kdialog.insert(kdialog.end(), {"--multiple", "--separate-output"});
    }
    // The program runs for as long as the user thinks, so it is waited for in the background. The
    // function returned from here then brings the answer back.
    run_in_background([question, zenity, kdialog, answer](const Cancel& stop) -> std::function<void()> {
        for (const auto& words : {zenity, kdialog}) {
            auto result = run({.argv = words}, {}, stop);
            if (!result) continue;  // it isn't there
            std::vector<std::string> files;
            // A program that started but ended badly, as on cancel, still settles the question
            // with an empty list. The next one is tried only where this one couldn't run.
            if (result->end.ok())
                for (std::string_view line : split(result->out, '\n'))
                    if (!line.empty()) files.emplace_back(line);
            return [answer, files] { answer(files); };
        }
        return [question, answer] { ask_for_path(question, answer); };
    }).detach();
}

// The portal wants an X11 parent as "x11:" and the window's id in hex, so 255 gives "x11:ff". On
// other platforms the string is empty and the dialog has no parent.
QString parent_window() {
    const QWindow* window = QGuiApplication::focusWindow();
    if (!window || QGuiApplication::platformName() != "xcb") return {};
    return "x11:" + QString::number(window->winId(), 16);
}

}  // namespace

void file_dialog(FileQuestion question, Answer answer) {
    if (question.title.empty()) question.title = question.button;
    auto bus = session_bus();
    if (!bus) return ask_by_program(std::move(question), std::move(answer));

    // The process id and the count keep requests apart, even with two dialogs open: process 412
    // sends zelk412_1, then zelk412_2.
    static int count = 0;
    const QString token = QString("zelk%1_%2").arg(QCoreApplication::applicationPid()).arg(++count);
    QVariantMap options{{"handle_token", token}, {"modal", true}};
    if (!question.button.empty()) options["accept_label"] = QString::fromStdString(question.button);
    // Bytes with a zero at their end.
    if (!question.folder.empty())
        options["current_folder"] = QByteArray(question.folder.c_str(), question.folder.size() + 1);
    if (question.kind == FileQuestion::save) {
        options["current_name"] = QString::fromStdString(question.name);
    } else {
        options["multiple"] = question.several;
        options["directory"] = question.kind == FileQuestion::open_folder;
    }

    // The answer's signal may come before that of the call: it is listened to first.
    const QString sender = bus->baseService().mid(1).replace('.', '_');
    // The portal builds a request's path from the caller's bus name and the token, so it is known
    // before the call: ":1.42" becomes "1_42", and the path ends in /request/1_42/zelk412_1.
    const QString path = QString("%1/request/%2/%3").arg(kPortalPath, sender, token);
    // The handler must be able to destroy the very object that holds it, which doesn't exist yet
    // when the handler is made. Hence a shared box, filled afterwards. The two keep each other
    // alive until somebody resets the box.
    auto signal = std::make_shared<std::unique_ptr<DBusSignal>>();
    *signal =
        std::make_unique<DBusSignal>(*bus, path, "org.freedesktop.portal.Request", "Response",
                                     [signal, answer](const QDBusMessage& message) {
                                         std::vector<std::string> files;
                                         const QVariantList words = message.arguments();
                                         // 0 means that the user chose. With another code `files`
                                         // stays empty, but `answer` is still called.
                                         if (words.size() == 2 && words[0].toUInt() == 0) {
                                             const QVariantMap results = qdbus_cast<QVariantMap>(words[1]);
                                             for (const QString& address : results["uris"].toStringList())
                                                 files.push_back(QUrl(address).toLocalFile().toStdString());
                                         }
                                         // This very function goes with it, so not now.
                                         post([signal, answer, files] {
                                             signal->reset();
                                             answer(files);
                                         });
                                     });

    QDBusMessage call =
        QDBusMessage::createMethodCall(kPortal, kPortalPath, "org.freedesktop.portal.FileChooser",
                                       question.kind == FileQuestion::save ? "SaveFile" : "OpenFile");
    call << parent_window() << QString::fromStdString(question.title) << options;
    auto* watcher = new QDBusPendingCallWatcher(bus->asyncCall(call));
    // An error means that no Response will come, so the listener goes and the programs are asked.
    // Success decides nothing yet. The watcher is still in its own signal here, hence deleteLater.
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, [=](QDBusPendingCallWatcher* finished) {
        finished->deleteLater();
        if (!finished->isError()) return;
        signal->reset();
        ask_by_program(question, answer);
    });
}

}  // namespace zelk::ui
