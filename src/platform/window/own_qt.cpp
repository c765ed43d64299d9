#include "platform/window/own_qt.h"

#include <QCoreApplication>
#include <QDir>
#include <QFontDatabase>
#include <QResource>

#include "platform/files/known_folders.h"
#include "platform/window/narrow_marks.h"

namespace platform {
namespace {

constexpr char kSystemPlugins[] = "/usr/lib/x86_64-linux-gnu/qt6/plugins";

QString GetFolder() {
  const QString library = QString::fromStdString(GetKnownFolder(KnownFolder::kLibrary));
  for (const QString& name : {QStringLiteral("qt"), QStringLiteral("../qt")}) {
    if (const QDir folder(QDir(library).filePath(name)); folder.exists(QStringLiteral("plugins"))) {
      return folder.canonicalPath();
    }
  }
  return {};
}

}  // namespace

// Qt itself only looks beside the program, where an update would change the paths of a client that still runs.
void UseOwnQt() {
  const QString library = QString::fromStdString(GetKnownFolder(KnownFolder::kLibrary));
  const QString folder = GetFolder();
  if (folder.isEmpty() || !QResource::registerResource(library + QStringLiteral("/qt.rcc"))) return;
  // What the computer has comes second: there are the ways to write Chinese.
  QCoreApplication::setLibraryPaths({folder + QStringLiteral("/plugins"), QLatin1String(kSystemPlugins)});
}

void AddOwnFonts() {
  AddNarrowMarks();
  const QString folder = GetFolder();
  if (folder.isEmpty() || QFontDatabase::hasFamily(QStringLiteral("Noto Sans CJK SC"))) return;
  for (const QFileInfo& font : QDir(folder + QStringLiteral("/fonts")).entryInfoList(QDir::Files)) {
    QFontDatabase::addApplicationFont(font.filePath());
  }
}

}  // namespace platform
