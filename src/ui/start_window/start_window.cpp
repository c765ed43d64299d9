/*
 * Draws a plain window with the product name and some lines about the accounts, straight on a
 * canvas. The lines are gathered once, when the window is made, so later changes to the accounts
 * do not show. The pointer named window owns the only instance: OpenStartWindow fills it,
 * ActivateStartWindow tests it, and CloseStartWindow empties it.
 */
#include "ui/start_window/start_window.h"

#include <memory>

#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/window/canvas.h"
#include "platform/window/screen.h"
#include "platform/window/window.h"
#include "quorvane/application/startup_state.h"
#include "quorvane/cache/accounts.h"

namespace ui {
namespace {

constexpr int kWidth = 720, kHeight = 480;  // at 96 DPI
constexpr uint32_t kGround = 0xFF0B7069, kText = 0xFFFFFFFF, kHint = 0xFFC6DFDC;

std::vector<std::string> DescribeAccounts() {
  const auto& unavailable = qx::StartupState::GetInstance()->unavailable_accounts;
  const int count = cache::GetAccountCount();
  // The hint for a new user appears only if nothing failed either. With no account loaded and one
  // unavailable there are two lines: the count of 0, and the reason with the folder.
  if (count == 0 && unavailable.empty()) return {"还没有邮箱"};
  std::vector<std::string> lines = {std::to_string(count) + " 个邮箱"};
  for (const qx::UnavailableAccount& account : unavailable) {
    lines.push_back(account.email + " 无法打开：" +
                    (account.folder_missing ? "找不到文件夹 " : "数据无法读取，保留在 ") + account.folder);
  }
  return lines;
}

class StartWindow final : public platform::WindowClient {
 public:
  StartWindow() {
    const platform::Monitor monitor = platform::GetMonitors().front();
    dpi_ = monitor.dpi;
    const int width = Scale(kWidth), height = Scale(kHeight);
    // Centred in the work area: from 0 to 1920 at 96 DPI, left is (0 + 1920 - 720) / 2 = 600. At
    // 144 DPI the width is 1080, and left becomes 420.
    const int left = (monitor.work_area.left + monitor.work_area.right - width) / 2;
    const int top = (monitor.work_area.top + monitor.work_area.bottom - height) / 2;
    platform::WindowOptions options;
    options.rect = {left, top, left + width, top + height};
    options.title = "Quorvane";
    id_ = platform::CreateWindow(this, options);
    platform::ShowWindow(id_, platform::Show::kNormal);
  }
  ~StartWindow() override {
    // OnDestroy sets id_ to 0, so a window that is already gone is not destroyed a second time.
    if (id_ != 0) platform::DestroyWindow(id_);
  }

  void Activate() { platform::ActivateWindow(id_); }

 private:
  int Scale(int value) const { return value * dpi_ / 96; }

  void OnPaint(platform::Canvas* canvas, const platform::Rect&) override {
    const platform::Rect window = platform::GetRect(id_);
    const platform::Rect all = {0, 0, window.width(), window.height()};
    canvas->FillRect(all, kGround);
    constexpr uint32_t kCenter = platform::kTextCenter | platform::kTextVCenter | platform::kTextSingleLine;
    // The rectangle ends 20 units above the bottom, which lifts the name by 10. In a height of 480
    // at 96 DPI its middle is at 230, and the lines below start at 255, 275 and so on.
    canvas->DrawText({0, 0, all.right, all.bottom - Scale(20)}, "Quorvane",
                     platform::GetFont({.pixels = Scale(24), .bold = true}), kText, kCenter);
    int top = all.bottom / 2 + Scale(15);
    for (const std::string& line : lines_) {
      canvas->DrawText({Scale(20), top, all.right - Scale(20), top + Scale(20)}, line,
                       platform::GetFont({.pixels = Scale(13)}), kHint, kCenter | platform::kTextEllipsis);
      top += Scale(20);
    }
    if (painted_) return;
    painted_ = true;
    LOG(INFO) << "First window painted after " << platform::NowMs() - platform::ProcessStartMs() << " ms";
  }
  // The whole area counts as caption, so the window can be dragged anywhere.
  platform::HitArea HitTest(platform::Point) override { return platform::HitArea::kCaption; }
  void OnScale(int dpi, const platform::Rect& proposed) override {
    // Set before the new rectangle, so that a paint which the resize causes already uses the new
    // scale.
    dpi_ = dpi;
    platform::SetRect(id_, proposed);
  }
  // Only ends the run loops; the object stays until CloseStartWindow.
  void OnClose() override { platform::RunLoop::QuitAll(0); }
  void OnDestroy() override { id_ = 0; }

  const std::vector<std::string> lines_ = DescribeAccounts();
  platform::WindowId id_ = 0;
  int dpi_ = 96;
  bool painted_ = false;
};

std::unique_ptr<StartWindow> window;

}  // namespace

void OpenStartWindow() {
  window = std::make_unique<StartWindow>();
}

bool ActivateStartWindow() {
  if (window) window->Activate();
  return window != nullptr;
}

void CloseStartWindow() {
  window.reset();
}

}  // namespace ui
