#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/base/exit_manager.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/testing.h"
#include "tests/support/test_support.h"
#include "ui/framework/framework.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace test {

namespace act = platform::testing;

// The toolkit with a small set of resources of its own, and windows whose tree is given as markup.
class ToolkitTest : public testing::Test {
 protected:
  ToolkitTest();
  ~ToolkitTest() override;
  void WriteResource(const std::string& name, const std::string& content) const;  // below the default folder

  platform::ExitManager exit_manager_;
  platform::DesktopLoop loop_;
  TemporaryFolder folder_;
};

class SkinWindow : public ui::Window {
 public:
  // `skin`: the root control. Shown at once.
  explicit SkinWindow(const std::string& skin, ui::Size size = {200, 100});
  void Layout();  // until nothing waits
  ui::Rect PosOf(const std::string& name) const;
  platform::Point CenterOf(const std::string& name) const;
};

uint32_t PixelAt(const platform::ImagePtr& picture, platform::Point point);

}  // namespace test
