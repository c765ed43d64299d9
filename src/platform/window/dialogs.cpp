/*
 * Runs file dialogs without blocking the caller, closes them by number or by owner, and puts up
 * two message boxes that do wait. A request first decides between the desktop's dialog and Qt's
 * widget, since the two differ in who asks about replacing and who corrects the extension. An open
 * dialog is found through `dialogs`; its finished signal takes the entry out and posts the paths
 * as a task. Closing from code goes through reject(), so it takes the same way as a cancel by the
 * user.
 */
#include "platform/window/dialogs.h"

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/file_chooser.h"
#include "platform/window/native_window.h"
#include "platform/window/show_gate.h"

#include <QtDBus>

namespace platform {
namespace {

// The pointer becomes null when Qt destroys a dialog, so a found entry still has to be tested
// before use.
std::map<DialogId, QPointer<QDialog>> dialogs;
// Raised before use: the first dialog gets 1, and 0 stays free for a refused one.
DialogId last_id = 0;

// The name that MakeApplication puts into the environment; both spellings must agree, or portal
// dialogs are taken for those of another theme.
constexpr char kPortalTheme[] = "xdgdesktopportal";

bool UsesPortal() {
  return qgetenv("QT_QPA_PLATFORMTHEME") == kPortalTheme;
}

// The portal's dialogs belong to another process, and Qt only forgets its question: they would stay on the screen.
void ClosePortalDialogs() {
  const QDBusConnection bus = QDBusConnection::sessionBus();
  const QString service = QStringLiteral("org.freedesktop.portal.Desktop");
  // Requests lie under the caller's bus name, without its colon and with underscores for dots:
  // ":1.42" gives ".../request/1_42".
  const QString requests = QStringLiteral("/org/freedesktop/portal/desktop/request/") +
                           bus.baseService().mid(1).replace(QLatin1Char('.'), QLatin1Char('_'));
  QDBusMessage list = QDBusMessage::createMethodCall(
      service, requests, QStringLiteral("org.freedesktop.DBus.Introspectable"), QStringLiteral("Introspect"));
  // A portal that does not run has no dialog to close, so the question must not start it. The
  // error that comes back reads as an empty text, and nothing is sent.
  list.setAutoStartService(false);
  auto* const answer = new QDBusPendingCallWatcher(bus.asyncCall(list), qApp);
  QObject::connect(answer, &QDBusPendingCallWatcher::finished, [=] {
    static const QRegularExpression kRequest(QStringLiteral(R"re(<node name="(\w+)")re"));
    for (const auto& found : kRequest.globalMatch(QDBusPendingReply<QString>(*answer).value())) {
      bus.send(QDBusMessage::createMethodCall(service, requests + QLatin1Char('/') + found.captured(1),
                                              QStringLiteral("org.freedesktop.portal.Request"),
                                              QStringLiteral("Close")));
    }
    answer->deleteLater();
  });
}

// Of "Picture (*.png *.jpg)": "png". Empty when the filter names none.
QString GetFirstExtension(const QString& name_filter) {
  // No "(" may follow the match, so the last bracket counts: "Photos (raw) (*.png *.jpg)" gives
  // "png", and "All (*)" gives nothing.
  static const QRegularExpression pattern(QStringLiteral(R"(\(\*\.(\w+)[^(]*$)"));
  return pattern.match(name_filter).captured(1);
}

// Qt's own question waits in a loop of its own.
class FileDialog final : public QFileDialog {
 public:
  explicit FileDialog(QWidget* owner) : QFileDialog(owner) { setOption(DontConfirmOverwrite); }
  ~FileDialog() override {
    if (places_.isEmpty()) return;
    // Read anew instead of putting back the list from Furnish, so that places the user has added
    // meanwhile stay.
    QList<QUrl> rest = sidebarUrls();  // Qt stores it for all programs of the user
    for (const QUrl& place : places_) rest.removeAll(place);
    setSidebarUrls(rest);
  }

  // Qt's own knows neither the places of the desktop nor its scale.
  void Furnish() {
    const QList<QUrl> known = sidebarUrls();
    for (const KnownFolder folder : {KnownFolder::kDesktop, KnownFolder::kDownloads}) {
      const QString path = QFile::decodeName(GetKnownFolder(folder).c_str());
      const QUrl place = QUrl::fromLocalFile(path);
      // A place the user already had is left out here, else the destructor would remove it from
      // the stored list.
      if (QFileInfo(path).isDir() && !known.contains(place) && !places_.contains(place)) places_ += place;
    }
    setSidebarUrls(known + places_);
    // The size is meant for 96 DPI: at 144 it becomes 1140 x 720, then at most nine tenths of the
    // free screen.
    const QSize size = QSize(760, 480) * NativeWindow::GetDpi() / 96;
    resize(size.boundedTo(screen()->availableSize() * 9 / 10));
  }

  // The desktop's keeps the extension also when the user chooses another type.
  QStringList GetFiles() const {
    QStringList files = selectedFiles();
    if (acceptMode() == AcceptOpen || testOption(DontUseNativeDialog) || files.size() != 1) return files;
    const QString extension = QLatin1Char('.') + defaultSuffix(), chosen = GetFirstExtension(selectedNameFilter());
    // With the suffix "png" and the filter "*.jpg", "a.png" loses its last three characters, keeps
    // the dot and becomes "a.jpg". A size of 1 is the dot alone: there is no suffix to replace.
    if (extension.size() == 1 || chosen.isEmpty() || !files[0].endsWith(extension)) return files;
    return {files[0].chopped(extension.size() - 1) + chosen};
  }

 private:
  void accept() override {
    const QStringList files = GetFiles();
    if (acceptMode() == AcceptOpen || files.size() != 1 || !QFileInfo(files[0]).isFile() || HasDesktopAsked(files[0])) {
      return QFileDialog::accept();
    }
    const bool ours = testOption(DontUseNativeDialog);
    const QString text = QCoreApplication::translate("QFileDialog", "%1 already exists.\nDo you want to replace it?");
    auto* question = new QMessageBox(QMessageBox::Warning, windowTitle(), text.arg(QFileInfo(files[0]).fileName()),
                                     QMessageBox::Yes | QMessageBox::No, ours ? this : parentWidget());
    question->setAttribute(Qt::WA_DeleteOnClose);
    question->setDefaultButton(QMessageBox::No);
    // After No our own dialog is still open beneath the question, so nothing is left to do.
    connect(question, &QDialog::finished, this, [this, ours](int answer) {
      if (answer == QMessageBox::Yes) return QFileDialog::accept();
      if (ours) return;
      hide();  // the desktop's has closed
      open();
    });
    question->open();
  }
  // It did about the name that was typed, but the extension comes later.
  bool HasDesktopAsked(const QString& file) {
    if (testOption(DontUseNativeDialog)) return false;
    const QString extension = defaultSuffix();
    // Without the suffix Qt returns the name as typed. For "a" that is not "a.png", so we still
    // have to ask; for a typed "a.png" it is. The suffix must come back, as GetFiles reads it
    // later.
    setDefaultSuffix({});
    const bool as_typed = selectedFiles().contains(file);
    setDefaultSuffix(extension);
    return as_typed;
  }
  void done(int result) override {
    if (result == Rejected && UsesPortal() && !testOption(DontUseNativeDialog)) ClosePortalDialogs();
    QFileDialog::done(result);
  }

  QList<QUrl> places_;  // that we added
};

// The pair "Pictures", "*.png;*.jpg" becomes "Pictures (*.png *.jpg)", the form that
// GetFirstExtension takes apart again.
QStringList ToNameFilters(const FileDialogOptions& options) {
  QStringList result;
  for (const auto& [description, patterns] : options.filters) {
    QStringList names = QString::fromStdString(patterns).split(QLatin1Char(';'), Qt::SkipEmptyParts);
    names.replaceInStrings(QStringLiteral("*.*"), QStringLiteral("*"));  // files without an extension, too
    result += QStringLiteral("%1 (%2)").arg(QString::fromStdString(description), names.join(QLatin1Char(' ')));
  }
  return result;
}

// The portal takes every question, and never answers where it has nobody to ask.
bool MustBeOurOwn(FileDialogOptions::Kind kind) {
  // With version 2 the portal shows files, but a folder is chosen in our own dialog.
  constexpr uint32_t kFirst = 1, kWithFolders = 3;
  if (!UsesPortal()) return kind == FileDialogOptions::kSave;  // others need not ask before they replace a file
  return GetFileChooserVersion() < (kind == FileDialogOptions::kFolder ? kWithFolders : kFirst);
}

void SetUp(FileDialog* dialog, const FileDialogOptions& options) {
  // Indexed by Kind, as is kTitles below: a new kind needs an entry in both, in the same order.
  constexpr QFileDialog::FileMode kModes[] = {QFileDialog::ExistingFile, QFileDialog::ExistingFiles,
                                              QFileDialog::AnyFile, QFileDialog::Directory};
  const bool own = MustBeOurOwn(options.kind);
  // Qt wants this settled before the other properties. For the desktop's dialog Furnish is
  // skipped, so the destructor finds no places to take back.
  dialog->setOption(QFileDialog::DontUseNativeDialog, own);
  if (own) dialog->Furnish();
  dialog->setFileMode(kModes[options.kind]);
  dialog->setOption(QFileDialog::ShowDirsOnly, options.kind == FileDialogOptions::kFolder);
  // The desktop's dialog would be named after the program that shows it for us.
  constexpr const char* kTitles[] = {"Open", "Open", "Save As", "Find Directory"};
  dialog->setWindowTitle(options.title.empty() ? QCoreApplication::translate("QFileDialog", kTitles[options.kind])
                                               : QString::fromStdString(options.title));
  if (!options.folder.empty()) dialog->setDirectory(QFile::decodeName(options.folder.c_str()));
  if (!options.filters.empty()) dialog->setNameFilters(ToNameFilters(options));
  if (options.kind == FileDialogOptions::kSave) {
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    const std::string extension = ExtensionOf(options.name);
    // The suffix is stored without its dot. A filter chosen later replaces it, while one that
    // names no extension, such as "*", leaves it.
    if (!extension.empty()) dialog->setDefaultSuffix(QString::fromStdString(extension.substr(1)));
    QObject::connect(dialog, &QFileDialog::filterSelected, dialog, [dialog](const QString& filter) {
      if (const QString chosen = GetFirstExtension(filter); !chosen.isEmpty()) dialog->setDefaultSuffix(chosen);
    });
  }
  // A bare name is looked for in the dialog's folder, so this comes after setDirectory.
  if (!options.name.empty()) dialog->selectFile(QString::fromStdString(options.name));
}

// In a task: a dialog may end inside the call that closes it or destroys its owner.
void Answer(const std::function<void(std::vector<std::string>)>& done, const std::vector<std::string>& paths) {
  if (const auto runner = TaskRunner::Current()) runner->Post([done, paths] { done(paths); });
}

// isAncestorOf stops at windows.
bool BelongsTo(const QWidget* widget, const QWidget* owner) {
  while (widget && widget != owner) widget = widget->parentWidget();
  // True also when both are the same widget.
  return widget;
}

}  // namespace

DialogId ShowFileDialog(WindowId owner, const FileDialogOptions& options,
                        std::function<void(std::vector<std::string> paths)> done) {
  if (!MayShowDialog()) {
    Answer(done, {});
    return 0;
  }
  auto* dialog = new FileDialog(NativeWindow::Get(owner));
  SetUp(dialog, options);
  const DialogId id = ++last_id;
  dialogs[id] = dialog;
  QObject::connect(dialog, &QDialog::finished, [id, dialog, done = std::move(done)](int result) {
    // A second signal finds no entry and ends here, so `done` is not posted twice.
    if (!dialogs.erase(id)) return;
    std::vector<std::string> paths;
    if (result == QDialog::Accepted) {
      for (const QString& path : dialog->GetFiles()) paths.push_back(QFile::encodeName(path).toStdString());
    }
    // We are still inside the dialog's own signal, so it cannot be deleted at once.
    dialog->deleteLater();
    Answer(done, paths);
  });
  dialog->open();
  return id;
}

void CloseDialog(DialogId id) {
  const auto found = dialogs.find(id);
  // reject() leads to the handler that erases this entry; `found` must not be used after it.
  if (found != dialogs.end() && found->second) found->second->reject();
}

void CloseDialogs(WindowId owner) {
  const QWidget* window = NativeWindow::Get(owner);
  // A null window means all dialogs further down, so an owner that has gone must stop here, or it
  // would close those of other windows.
  if (owner && !window) return;
  // One may close others with it.
  QList<QPointer<QDialog>> open;
  for (QWidget* widget : QApplication::topLevelWidgets()) {
    auto* dialog = qobject_cast<QDialog*>(widget);
    if (dialog && dialog->isVisible() && (!window || BelongsTo(dialog, window))) open += dialog;
  }
  for (const QPointer<QDialog>& dialog : open) {
    if (dialog) dialog->reject();
  }
}

void ShowErrorBox(const std::string& title, const std::string& text) {
  // Logged first, so the text is kept even where no application exists to show it.
  LOG(ERROR) << title << ": " << text;
  if (!qApp) return;
  QMessageBox(QMessageBox::Critical, QString::fromStdString(title), QString::fromStdString(text)).exec();
}

bool AskInBox(const std::string& title, const std::string& text, const std::string& yes, const std::string& no) {
  if (!qApp) return false;
  QMessageBox box(QMessageBox::Critical, QString::fromStdString(title), QString::fromStdString(text));
  const QAbstractButton* const wanted = box.addButton(QString::fromStdString(yes), QMessageBox::AcceptRole);
  box.addButton(QString::fromStdString(no), QMessageBox::RejectRole);
  box.exec();
  // Closing the box without a choice does not count as `yes`, since the comparison is with that
  // one button.
  return box.clickedButton() == wanted;
}

}  // namespace platform
