/*
 * Shows small red pictures and reads pixels back from the screen, to check the size and place of a
 * picture loaded from bytes and of one dragged with the pointer.
 */
#include "platform/window/image.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/box.h"
#include "ui/framework/drag_image.h"
#include "ui/framework/memory_image.h"

namespace {

using test::PixelAt;
using test::SkinWindow;
namespace act = test::act;

class PictureTest : public test::ToolkitTest {
 protected:
  static platform::ImagePtr MakeRed(int width, int height) {
    const auto image = platform::Image::Make(width, height);
    // Opaque red, with alpha in the highest byte.
    std::fill_n(image->pixels(), width * height, 0xFFFF0000);
    return image;
  }
};

TEST_F(PictureTest, APictureFromAServerHasItsOwnSize) {
  for (const int dpi : {96, 192}) {
    act::SetDpi(dpi);
    // The green ground tells where the picture ends: at 192 dpi it is 200x80, so (199, 79) is red
    // and (200, 79) green.
    SkinWindow window(R"(<VBox name="box" bkcolor="green" />)", {400, 200});
    auto* const picture = new ui::MemoryImage;
    window.FindControl<ui::Box>("box")->Add(picture);
    picture->SetImageData(platform::EncodeImage(*MakeRed(100, 40), platform::ImageType::kPng));
    const platform::ImagePtr shown = act::Grab(window.GetHandle());
    const int width = 100 * dpi / 96, height = 40 * dpi / 96;
    EXPECT_EQ(picture->GetPos(), (ui::Rect{0, 0, width, height}));
    EXPECT_EQ(PixelAt(shown, {width - 1, height - 1}), 0xFFFF0000);
    EXPECT_EQ(PixelAt(shown, {width, height - 1}), 0xFF00FF00);
    // Bytes that can't be decoded take the old picture away as well.
    picture->SetImageData("no picture");
    EXPECT_EQ(PixelAt(act::Grab(window.GetHandle()), {5, 5}), 0xFF00FF00);
  }
}

TEST_F(PictureTest, ADraggedPictureFollowsThePointer) {
  SkinWindow window("<Box />");
  ui::DragImage drag;
  EXPECT_FALSE(drag.BeginDrag(nullptr, {}, {}));
  // No drag has begun, so this must have no effect.
  drag.DragMove({5, 5});
  // The second argument is the point within the picture that stays under the pointer. At (400,
  // 400) the corner is therefore at (390, 395).
  ASSERT_TRUE(drag.BeginDrag(MakeRed(30, 20), {10, 5}, {300, 300}));
  drag.DragMove({400, 400});
  act::Settle();
  // The picture's window must not take the focus.
  EXPECT_EQ(platform::GetFocusedWindow(), window.GetHandle());
  // Kept, to ask about the window after the drag has ended.
  const platform::WindowId shown = drag.GetHandle();
  EXPECT_EQ(platform::GetRect(shown), (ui::Rect{390, 395, 420, 415}));
  EXPECT_EQ(PixelAt(act::Grab(shown), {29, 19}), 0xFFFF0000);
  drag.EndDrag();
  EXPECT_FALSE(platform::IsWindow(shown));
}

}  // namespace
