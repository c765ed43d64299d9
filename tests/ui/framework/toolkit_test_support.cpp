/*
 * Runs the toolkit for one test on a temporary folder and opens windows from a piece of markup.
 * The fixture writes a small global.xml first, since the framework is started on that folder, and
 * shuts the framework down at its end. A window is created, filled, shown and settled in its
 * constructor, so controls have their places when it returns.
 */
#include "tests/ui/framework/toolkit_test_support.h"

#include "platform/files/files.h"
#include "platform/files/path.h"

namespace test {

ToolkitTest::ToolkitTest() {
  WriteResource("global.xml", R"(<Global>
    <Font name="system" size="12"/><Font name="system" size="14"/><Font name="system" size="13"/>
    <TextColor name="textdefaultcolor" value="#FF000000"/><TextColor name="textdefaultdisablecolor" value="#FF808080"/>
    <TextColor name="red" value="#FFFF0000"/><TextColor name="green" value="#FF00FF00"/>
    <TextColor name="blue" value="#FF0000FF"/><TextColor name="glass" value="#80FF0000"/>
    <Class name="square" value="width=&quot;20&quot; height=&quot;20&quot; bkcolor=&quot;red&quot;"/>
  </Global>)");
  ui::InitUiFramework(folder_ / "default", "", folder_ / "lang", {});
}

ToolkitTest::~ToolkitTest() {
  // Takes back the scale that a test may have set.
  act::SetDpi(0);
  ui::ShutdownUiFramework();
}

void ToolkitTest::WriteResource(const std::string& name, const std::string& content) const {
  const std::string path = folder_ / "default/" + name;
  // The name may contain a folder: "test/test.xml" needs default/test.
  platform::CreateFolder(platform::FolderOf(path));
  WriteText(path, content);
}

SkinWindow::SkinWindow(const std::string& skin, ui::Size size) {
  // Without a shadow the root control starts at 0,0.
  SetShadowAttached(false);
  SetDpi(ui::GetPrimaryMonitorDpi());
  Create({.kind = platform::WindowOptions::kTool, .rect = {0, 0, size.width, size.height}});
  AttachDialog(ui::WindowBuilder().Create("<Window>" + skin + "</Window>", {}, this));
  platform::ShowWindow(GetHandle(), platform::Show::kNormal);
  Layout();
}

void SkinWindow::Layout() {
  act::Settle();
}

ui::Rect SkinWindow::PosOf(const std::string& name) const {
  const ui::Control* control = FindControl(name);
  // A missing control fails the test but does not end it; the caller goes on with an empty
  // rectangle.
  EXPECT_TRUE(control) << name;
  return control ? control->GetPos() : ui::Rect();
}

platform::Point SkinWindow::CenterOf(const std::string& name) const {
  const ui::Rect rect = PosOf(name);
  return {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
}

uint32_t PixelAt(const platform::ImagePtr& picture, platform::Point point) {
  // The point has to lie inside the picture. At a width of 200, {5, 2} is pixel 405.
  return picture->pixels()[point.y * picture->width() + point.x];
}

}  // namespace test
