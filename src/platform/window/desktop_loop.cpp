#include "platform/window/desktop_loop.h"

#include <locale.h>
#include <xcb/xcb.h>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/window/native_window.h"
#include "platform/window/qt_loop.h"

namespace platform {
namespace {

// Qt ends the process when it finds no display, so it is tried before.
bool HasDisplay() {
  if (qgetenv("QT_QPA_PLATFORM") != "xcb") return true;
  xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
  const bool connected = !xcb_connection_has_error(connection);
  xcb_disconnect(connection);
  return connected;
}

// Most of what Qt calls a warning is advice to developers.
void WriteQtMessage(QtMsgType type, const QMessageLogContext&, const QString& text) {
  if (type == QtCriticalMsg || type == QtFatalMsg) {
    LOG(ERROR) << text.toStdString();
  } else {
    VLOG(1) << text.toStdString();
  }
}

void MakeApplication() {
  qInstallMessageHandler(&WriteQtMessage);
  // Places on the screen exist on X11 only, and we scale by ourselves.
  if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "xcb");
  qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
  qunsetenv("QT_SCALE_FACTOR");
  qunsetenv("QT_SCREEN_SCALE_FACTORS");
  // Qt has the letters of our font drawn bolder than web pages show them. A third of that makes them alike.
  if (!qEnvironmentVariableIsSet("FREETYPE_PROPERTIES")) {
    qputenv("FREETYPE_PROPERTIES", "cff:darkening-parameters=500,120,1000,80,1667,80,2333,0");
  }
  if (!HasDisplay()) {
    LOG(ERROR) << "No display \"" << qgetenv("DISPLAY").constData() << "\"";
    return;
  }
  static char name[] = "quorvane";  // names our windows and our desktop entry
  static char* arguments[] = {name, nullptr};
  static int count = 1;
  new QApplication(count, arguments);
  setlocale(LC_NUMERIC, "C");  // it took over the user's, and numbers would get a comma
  QGuiApplication::setQuitOnLastWindowClosed(false);
  QGuiApplication::setDesktopFileName(QLatin1String(name));
  auto* texts = new QTranslator(qApp);  // of Qt's dialogs
  if (texts->load(QLocale(), QStringLiteral("qtbase"), QStringLiteral("_"),
                  QLibraryInfo::path(QLibraryInfo::TranslationsPath))) {
    QCoreApplication::installTranslator(texts);
  }
  NativeWindow::WatchApplication();
  ExitManager::AtExit([] {
    NativeWindow::DeleteAll();
    delete qApp;
  });
}

}  // namespace

DesktopLoop::DesktopLoop() {
  if (!qApp) MakeApplication();
  if (qApp) loop_ = std::make_unique<QtLoop>();
}

DesktopLoop::~DesktopLoop() = default;

bool DesktopLoop::ok() const {
  return loop_ != nullptr;
}

}  // namespace platform
