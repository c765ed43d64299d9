#include "platform/window/tray.h"

#include "platform/base/exit_manager.h"
#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

struct Tray {
  Tray() {
    QObject::connect(&icon, &QSystemTrayIcon::activated, [this](QSystemTrayIcon::ActivationReason reason) {
      const TrayClient now = client;  // a callback may replace it
      const auto& call = reason == QSystemTrayIcon::DoubleClick ? now.double_click
                         : reason == QSystemTrayIcon::Context   ? now.right_click
                                                                : now.click;
      if (call) call();
    });
  }
  QSystemTrayIcon icon;
  TrayClient client;
};

}  // namespace

bool HasTray() {
  return QSystemTrayIcon::isSystemTrayAvailable();
}

void SetTrayIcon(const ImagePtr& icon, const std::string& tooltip, const TrayClient& client) {
  Tray* tray = Lazy<Tray>::Get();
  tray->client = client;
  tray->icon.setIcon(icon ? QIcon(QPixmap::fromImage(ToQImage(*icon))) : QIcon());
  tray->icon.setToolTip(QString::fromStdString(tooltip));
  tray->icon.show();
}

void RemoveTrayIcon() {
  Tray* tray = Lazy<Tray>::Get();
  tray->client = {};
  tray->icon.hide();
}

bool ShowTrayMessage(const std::string& title, const std::string& text, int ms) {
  Tray* tray = Lazy<Tray>::Get();
  if (!tray->icon.isVisible() || !HasTray()) return false;
  tray->icon.showMessage(QString::fromStdString(title), QString::fromStdString(text), tray->icon.icon(), ms);
  return true;
}

}  // namespace platform
