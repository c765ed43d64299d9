// How long a window takes from the text of its skin to the first layout: as many controls as the largest one has, with
// classes, texts and images. The same rows made of Qt's widgets stand beside it.
// Links: ui_framework Qt6::Widgets
#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QWidget>
#include <string>

#include "bench/support.h"
#include "bench/toolkit.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace {

// Builds the same 60 rows once from a skin text and once from Qt widgets, lays both out at the
// same size and compares the times. Neither window is shown, so painting is not part of it. The
// exit code depends only on the limit for the skin's window, not on the comparison.
constexpr int kRows = 60, kRounds = 30;
constexpr ui::Rect kWindow{0, 0, 1600, 1000};
constexpr double kLimit = 0.030;  // seconds

// Each row has six controls: the HBox, the icon, the VBox, two labels and the button. 60 rows make
// the 360 named in the result.
std::string MakeSkin() {
  std::string skin = R"(<Window><VBox bkcolor="bk_white" padding="24,16,24,16" childmargin="2">)";
  for (int i = 0; i < kRows; ++i) {
    skin += R"(<HBox class="fold_row" childmargin="8" height="auto">
      <Control width="16" height="16" valign="center" bkimage="../public/icon/envelope.svg" />
      <VBox height="auto"><Label class="section" text="Subject of the mail" />
      <Label class="hint" singleline="false" width="stretch" text="What the mail says in its first lines" /></VBox>
      <Button class="btn_plain" text="回复" /></HBox>)";
  }
  return skin + "</VBox></Window>";
}

// Parsing, attaching, layout and the window's destruction are all timed; making the text is not.
// The resource path comes first, because the skin names its images by relative paths.
void BuildOurs(const std::string& skin) {
  ui::Window window;
  window.SetResourcePath("bench");
  window.AttachDialog(ui::WindowBuilder().Create(skin, {}, &window));
  window.GetRoot()->SetPos(kWindow);
}

// The layouts hand all widgets to the window, which deletes them at the end.
void BuildWidgets() {
  QWidget window;
  auto* const rows = new QVBoxLayout(&window);
  for (int i = 0; i < kRows; ++i) {
    auto* const row = new QHBoxLayout;
    rows->addLayout(row);
    auto* const icon = new QLabel;
    icon->setFixedSize(16, 16);
    row->addWidget(icon);
    auto* const texts = new QVBoxLayout;
    row->addLayout(texts, 1);
    texts->addWidget(new QLabel(QStringLiteral("Subject of the mail")));
    auto* const hint = new QLabel(QStringLiteral("What the mail says in its first lines"));
    hint->setWordWrap(true);
    texts->addWidget(hint);
    row->addWidget(new QPushButton(QStringLiteral("回复")));
  }
  window.resize(kWindow.width(), kWindow.height());
  // A window that is not shown would put its layout off; this forces it now, as SetPos does for
  // the skin.
  rows->activate();
}

}  // namespace

int main() {
  const bench::Toolkit toolkit;
  const std::string skin = MakeSkin();
  const bench::Times times = bench::Compare(
      kRounds, [&skin] { BuildOurs(skin); }, BuildWidgets);
  printf("Limit: %.0f ms\n", kLimit * 1e3);
  bench::Report("a window of 360 controls", 1, times, 1e3, "ms");
  return times.ours <= kLimit ? 0 : 1;
}
