#include "platform/window/tray.h"

#include <xcb/xcb.h>

#include <QDBusConnection>
#include <QDBusServiceWatcher>

#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"
#include "platform/base/timer.h"
#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

constexpr int64_t kPanelRestartMs = 2000;

// Qt brings the icon to a panel that starts, but tells nobody when one ends.
struct Tray final : QAbstractNativeEventFilter {
  Tray() {
    qApp->installNativeEventFilter(this);
    QObject::connect(&bus_panel, &QDBusServiceWatcher::serviceUnregistered, [this] { LookForPanelSoon(); });
    QObject::connect(&icon, &QSystemTrayIcon::activated, [this](QSystemTrayIcon::ActivationReason reason) {
      const TrayClient now = client;  // a callback may replace it
      const auto& call = reason == QSystemTrayIcon::DoubleClick ? now.double_click
                         : reason == QSystemTrayIcon::Context   ? now.right_click
                                                                : now.click;
      if (call) call();
    });
    QObject::connect(&menu, &QMenu::aboutToShow, [this] { FillMenu(); });
    icon.setContextMenu(&menu);
    // For any other panel Qt would open it itself, beside the client's own.
    if (!menu.platformMenu()) icon.setContextMenu(nullptr);
  }
  ~Tray() { menu.clear(); }  // Qt forgets what the panel's menu still has

  // Items that stay keep their numbers, by which the panel names the one that was chosen.
  void FillMenu() {
    if (!icon.contextMenu()) return;
    const std::vector<TrayMenuItem> old = std::exchange(items, client.menu ? client.menu() : decltype(items)());
    if (std::ranges::equal(old, items, {}, &TrayMenuItem::text, &TrayMenuItem::text)) return;
    menu.clear();
    for (size_t index = 0; index < items.size(); ++index) {
      QAction* const action = menu.addAction(QString::fromStdString(items[index].text));
      action->setSeparator(items[index].text.empty());
      // In a task: what it does may change the menu.
      QObject::connect(action, &QAction::triggered, [this, index] {
        if (items[index].chosen) TaskRunner::Current()->Post(items[index].chosen);
      });
    }
  }

  // Qt listens to the window of the panel, so its end passes here.
  bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override {
    const auto* event = static_cast<const xcb_generic_event_t*>(message);
    if (type == "xcb_generic_event_t" && (event->response_type & 0x7F) == XCB_DESTROY_NOTIFY) LookForPanelSoon();
    return false;
  }

  void LookForPanelSoon() {
    if (!was_there) return;
    look.Start(kPanelRestartMs, [this] {
      if (!was_there || QSystemTrayIcon::isSystemTrayAvailable()) return;
      was_there = false;
      if (const auto call = client.tray_gone) call();
    });
  }

  QMenu menu;
  std::vector<TrayMenuItem> items;
  QSystemTrayIcon icon;
  TrayClient client;
  QDBusServiceWatcher bus_panel{QStringLiteral("org.kde.StatusNotifierWatcher"), QDBusConnection::sessionBus(),
                                QDBusServiceWatcher::WatchForUnregistration};
  bool was_there = false;
  Timer look;
};

}  // namespace

bool HasTray() {
  const bool there = QSystemTrayIcon::isSystemTrayAvailable();
  if (there) Lazy<Tray>::Get()->was_there = true;
  return there;
}

void SetTrayIcon(const ImagePtr& icon, const std::string& tooltip, const TrayClient& client) {
  Tray* tray = Lazy<Tray>::Get();
  tray->client = client;
  tray->icon.setIcon(icon ? QIcon(QPixmap::fromImage(ToQImage(*icon))) : QIcon());
  tray->icon.setToolTip(QString::fromStdString(tooltip));
  tray->FillMenu();
  tray->icon.show();
}

void RemoveTrayIcon() {
  Tray* tray = Lazy<Tray>::Get();
  tray->client = {};
  tray->FillMenu();
  tray->icon.hide();
}

bool ShowTrayMessage(const std::string& title, const std::string& text, int ms) {
  Tray* tray = Lazy<Tray>::Get();
  if (!tray->icon.isVisible() || !HasTray()) return false;
  tray->icon.showMessage(QString::fromStdString(title), QString::fromStdString(text), tray->icon.icon(), ms);
  return true;
}

}  // namespace platform
