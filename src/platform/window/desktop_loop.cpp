#include "platform/window/desktop_loop.h"

#include <locale.h>
#include <malloc.h>
#include <xcb/xcb.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/window/compositions.h"
#include "platform/window/native_window.h"
#include "platform/window/own_qt.h"
#include "platform/window/qt_loop.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

// Qt ends the process when it finds no display, so it is tried before. Keep this until Qt has its own connection: a
// display that loses its only client begins anew, and refuses who comes just then.
class DisplayTrial {
 public:
  DisplayTrial() : connection_(qgetenv("QT_QPA_PLATFORM") == "xcb" ? xcb_connect(nullptr, nullptr) : nullptr) {}
  ~DisplayTrial() {
    if (connection_) xcb_disconnect(connection_);
  }
  DisplayTrial(const DisplayTrial&) = delete;
  bool failed() const { return connection_ && xcb_connection_has_error(connection_); }

 private:
  xcb_connection_t* const connection_;
};

std::function<void()> display_end;
std::atomic<xcb_connection_t*> display = nullptr;

[[noreturn]] void EndWithDisplay() {
  display = nullptr;
  // Whatever still asks the display for something may wait for ever.
  std::thread([] {
    std::this_thread::sleep_for(std::chrono::seconds(15));
    EndProcess(1);
  }).detach();
  if (QtLoop* loop = QtLoop::Get(); loop && display_end) {
    loop->LeaveQt();
    display_end();
  }
  EndProcess(1);
}

// Qt says that the connection is broken, and calls exit. A thread that draws may be the first to notice.
void EndIfDisplayIsGone() {
  xcb_connection_t* const connection = display;
  if (!connection || !xcb_connection_has_error(connection)) return;
  if (QThread::currentThread() == qApp->thread()) EndWithDisplay();
  QMetaObject::invokeMethod(qApp, EndWithDisplay, Qt::QueuedConnection);
  for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
}

// Most of what Qt calls a warning is advice to developers.
void WriteQtMessage(QtMsgType type, const QMessageLogContext&, const QString& text) {
  if (type != QtDebugMsg && type != QtInfoMsg) EndIfDisplayIsGone();
  if (type == QtCriticalMsg || type == QtFatalMsg) {
    LOG(ERROR) << text.toStdString();
  } else {
    VLOG(1) << text.toStdString();
  }
}

void MakeApplication() {
  qInstallMessageHandler(&WriteQtMessage);
  // Places on the screen exist on X11 only, and we scale by ourselves. Some desktops ask all programs of Qt for
  // Wayland.
  const bool both = qgetenv("QT_QPA_PLATFORM").startsWith("wayland") && !qEnvironmentVariableIsEmpty("DISPLAY");
  if (both || !qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "xcb");
  // Where it is not installed, Qt goes on without.
  if (qgetenv("QT_QPA_PLATFORM") == "xcb" && !qEnvironmentVariableIsSet("QT_QPA_PLATFORMTHEME")) {
    qputenv("QT_QPA_PLATFORMTHEME", "xdgdesktopportal");
  }
  qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
  qunsetenv("QT_SCALE_FACTOR");
  qunsetenv("QT_SCREEN_SCALE_FACTORS");
  // Qt has the letters of our font drawn bolder than web pages show them. A third of that makes them alike.
  if (!qEnvironmentVariableIsSet("FREETYPE_PROPERTIES")) {
    qputenv("FREETYPE_PROPERTIES", "cff:darkening-parameters=500,120,1000,80,1667,80,2333,0");
  }
  const DisplayTrial trial;
  if (trial.failed()) {
    LOG(ERROR) << "No display \"" << qgetenv("DISPLAY").constData() << "\"";
    return;
  }
  // Else small pieces of memory are kept as they were, and the next large one joins them all: once a hundred thousand
  // mails are forgotten, whoever paints then waits for that.
  mallopt(M_MXFAST, 0);
  // Else each thread may keep 64 MB of what one long text has needed, where TrimMemory does not reach it. Pictures of a
  // whole window still find their memory again.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
  static char name[] = "quorvane";  // names our windows and our desktop entry
  static char* arguments[] = {name, nullptr};
  static int count = 1;
  QCoreApplication::setApplicationName(QStringLiteral("Quorvane"));  // as task bars call the group of our windows
  UseOwnQt();
  new QApplication(count, arguments);
  AddOwnFonts();
  setlocale(LC_NUMERIC, "C");  // it took over the user's, and numbers would get a comma
  QGuiApplication::setQuitOnLastWindowClosed(false);
  QGuiApplication::setDesktopFileName(QLatin1String(name));
  auto* texts = new QTranslator(qApp);  // of Qt's dialogs
  if (texts->load(QLocale(), QStringLiteral("qtbase"), QStringLiteral("_"),
                  QLibraryInfo::path(QLibraryInfo::TranslationsPath))) {
    QCoreApplication::installTranslator(texts);
  }
  NativeWindow::WatchApplication();
  WatchCompositions();
  display = x11::GetConnection();
  ExitManager::AtExit(LeaveDesktop);
}

}  // namespace

DesktopLoop::DesktopLoop() {
  if (!qApp) MakeApplication();
  if (qApp) loop_ = std::make_unique<QtLoop>();
}

DesktopLoop::~DesktopLoop() = default;

void LeaveDesktop() {
  display = nullptr;
  NativeWindow::DeleteAll();
  delete qApp;
}

void SetDisplayEnd(std::function<void()> end) {
  display_end = std::move(end);
}

bool DesktopLoop::ok() const {
  return loop_ != nullptr;
}

}  // namespace platform
