// How long a window of mail takes to paint anew: strip, tool bars, a tree of folders and 14 rows of the mail list, made
// of the toolkit's controls, 1,600 x 1,000 pixels. A plain widget of Qt that draws the same texts and pictures stands
// beside it. `paint FILE.png [DPI]` also keeps the picture.
// Links: ui_framework Qt6::Widgets
#include <QPainter>
#include <QWidget>
#include <string>
#include <vector>

#include "bench/support.h"
#include "bench/toolkit.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/qt_window.h"
#include "platform/window/testing.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/tree_view.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace {

constexpr int kFolders = 24, kRows = 14, kRounds = 200;
constexpr ui::Rect kWindow{0, 0, 1600, 1000};
constexpr double kLimit = 0.008;  // seconds

constexpr char kFolder[] = R"(<Window><TreeNode class="fold_row"><HBox padding="20,0,12,0" childmargin="8">
    <Control width="16" height="16" valign="center" bkimage="../public/icon/envelope.svg" />
    <Label text="文件夹 Folder" valign="center" width="stretch" />
    <Label text="12" font="0" normaltextcolor="signal" valign="center" /></HBox></TreeNode></Window>)";

// `icon` is a file name without its ending. Both values go into attributes as they are, so they
// must not contain quotes, ampersands or angle brackets.
std::string MakeButton(const std::string& icon, const std::string& text) {
  return R"(<ButtonBox class="btn_flat" width="auto" mousechild="false"><HBox width="auto" padding="9,0,9,0"
      childmargin="6"><Control width="16" height="16" valign="center" bkimage="../public/icon/)" +
         icon + R"(.svg" /><Label valign="center" text=")" + text + R"(" /></HBox></ButtonBox>)";
}

// The first five rows use another font than the rest. The minutes run from 12:10 in row 0 to 12:23
// in row 13 and would stay a valid time up to row 49.
std::string MakeRow(int index) {
  const std::string number = std::to_string(index), font = index < 5 ? "7" : "6";
  return R"(<ListContainerElement class="mail_row" height="66"><HBox padding="20,0,8,0" childmargin="10">
      <Control width="32" height="32" valign="center" bkimage="../public/icon/success.svg" />
      <VBox padding="0,3,0,4"><HBox height="21"><Label width="stretch" font=")" +
         font + R"(" text="Ada Example )" + number +
         R"(" /><Label font="0" normaltextcolor="richedit_prompt" text="12:)" + std::to_string(10 + index) +
         R"(" /></HBox><HBox height="20"><Label width="stretch" text="会议安排 Minutes of meeting )" + number +
         R"(" /><Control width="16" height="16" bkimage="../public/icon/star.svg" /></HBox><Label class="hint"
      width="stretch" text="你好，附件是上次会议的记录。 Please find the notes attached, number )" +
         number + R"(" /></VBox></HBox></ListContainerElement>)";
}

// The names that begin with bk_ serve three ends: MailWindow finds the areas by them and uses them
// as colour names, and PlainWidget looks up both again. A name changed here must be changed there
// too.
std::string MakeSkin() {
  std::string skin = R"(<Window><HBox><VBox name="bk_strip" width="54" padding="5,60,0,0" childmargin="4">)";
  for (const char* text : {"邮件", "通讯录", "日历", "设置"}) {
    skin += R"(<Option class="tab_row" group="tab" text=")" + std::string(text) + R"(" />)";
  }
  skin += R"(</VBox><VBox name="bk_rail" width="230"><HBox height="50" padding="12,9,12,9"><Button class="btn_main"
      text="写邮件" /></HBox><TreeView name="folders" /></VBox><VBox name="bk_list" width="310"><HBox height="50"
      padding="10,9,10,9">)" +
          MakeButton("funnel", "筛选") + "</HBox><VListBox>";
  for (int i = 0; i < kRows; ++i) skin += MakeRow(i);
  skin += R"(</VListBox></VBox><VBox name="bk_white"><HBox height="50" padding="23,9,8,9" childmargin="4">)";
  // Only the first entry spells out std::pair, since the type of the list is deduced from it; the
  // braces of the others are converted to that type.
  for (const auto& [icon, text] : {std::pair("reply", "回复"),
                                   {"reply-all", "回复全部"},
                                   {"forward", "转发"},
                                   {"trash3", "删除"},
                                   {"folder-symlink", "移动到"},
                                   {"three-dots", "更多"}}) {
    skin += MakeButton(icon, text);
  }
  return skin + R"(</HBox><VBox padding="32,20,32,0" childmargin="8"><Label font="9"
      text="六月书单海报二校稿，周五前请确认" /><Label class="hint" text="收件人：我" /></VBox></VBox></HBox></Window>)";
}

class MailWindow : public ui::Window {
 public:
  // Builds and shows the window completely. PlainWidget copies positions from it, so the layout
  // has to be settled when the constructor returns.
  explicit MailWindow(int dpi) {
    SetDpi(dpi);
    SetResourcePath("bench");
    Create({.rect = kWindow});
    AttachDialog(ui::WindowBuilder().Create(MakeSkin(), {}, this));
    for (const char* name : {"bk_strip", "bk_rail", "bk_list", "bk_white"}) FindControl(name)->SetBkColor(name);
    ui::TreeNode* const root = FindControl<ui::TreeView>("folders")->GetRootNode();
    for (int i = 0; i < kFolders; ++i) {
      // The cast is unchecked, so the element inside the Window of kFolder must remain a TreeNode.
      root->AddChildNode(static_cast<ui::TreeNode*>(ui::WindowBuilder().Create(kFolder, {}, this)));
    }
    platform::ShowWindow(GetHandle(), platform::Show::kNormal);
    platform::testing::Settle();
  }
  // repaint() paints before it returns, whereas update() would only ask for it later, outside the
  // measured time. Invalidate first marks the whole window as due, so that nothing is left out as
  // unchanged.
  void Repaint() {
    Invalidate(kWindow);
    platform::GetWidget(GetHandle())->repaint();
  }
};

// QRect takes a width and a height in its last two places, not the right and bottom edge: edges
// 10, 20, 110, 50 become 10, 20, 100, 30.
QRect ToQRect(const ui::Rect& rect) {
  return {rect.left, rect.top, rect.width(), rect.height()};
}

// fromRgba keeps the alpha of the colour, which the QColor constructor for the same number would
// ignore.
QColor GetColor(std::string_view name) {
  return QColor::fromRgba(ui::GetColorByName(name));
}

// Draws what the controls of a window show, without knowing them.
class PlainWidget : public QWidget {
 public:
  // Copies everything it needs once, so that painting does not touch the window again. The window
  // must be laid out by then, as its positions are taken over.
  explicit PlainWidget(const ui::Window& window) {
    // Tells Qt not to clear the area before paintEvent, which would add work to each repaint.
    setAttribute(Qt::WA_OpaquePaintEvent);
    setGeometry(ToQRect(kWindow));
    for (const char* name : {"bk_strip", "bk_rail", "bk_list", "bk_white"}) {
      grounds_.push_back({ToQRect(window.FindControl(name)->GetPos()), GetColor(name)});
    }
    // Used as a visitor rather than a search: it returns false for every control, so FindControl
    // goes on through all visible ones. Text and picture are checked separately, since a control
    // may have both.
    const auto take = [this](ui::Control* control) {
      if (auto* label = dynamic_cast<ui::Label*>(control)) TakeText(*label);
      const ui::ImageInfo* image = control->GetBkImage().empty() ? nullptr : control->GetEstimateImage()->info();
      if (image) {  // otherwise it lies below the edge
        // Only the first frame is kept, and it is converted here so that the conversion does not
        // count as painting.
        pictures_.push_back({ToQRect(control->GetPos()), platform::ToQImage(*image->animation.frames.front())});
      }
      return false;
    };
    window.GetRoot()->FindControl(take, {}, ui::kFindVisible);
    show();
    platform::testing::Settle();
  }

 private:
  struct Ground {
    QRect place;
    QColor color;
  };
  struct Picture {
    QRect place;
    QImage image;
  };
  // Font, colour and flags are worked out beforehand, so paintEvent only has to set them.
  struct Text {
    QRect place;
    QString text;
    QFont font;
    QColor color;
    int flags;
  };

  void TakeText(const ui::Label& label) {
    const uint32_t style = label.GetTextStyle();
    // Centre is tested first and so wins if both bits are set; with neither, the text stands at
    // the left.
    const int across = style & platform::kTextCenter  ? Qt::AlignHCenter
                       : style & platform::kTextRight ? Qt::AlignRight
                                                      : Qt::AlignLeft;
    texts_.push_back(
        {ToQRect(ui::Deflate(label.GetPos(), label.GetTextPadding())), QString::fromStdString(label.GetText()),
         platform::ToQFont(*label.GetWindow()->GetFont(label.GetFont())),
         GetColor(label.GetStateTextColor(ui::kStateNormal)), Qt::TextSingleLine | Qt::AlignVCenter | across});
  }

  // Grounds come first, then pictures, then texts, since what is drawn later covers what was drawn
  // before.
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    for (const Ground& ground : grounds_) painter.fillRect(ground.place, ground.color);
    for (const Picture& picture : pictures_) painter.drawImage(picture.place, picture.image);
    for (const Text& text : texts_) {
      painter.setFont(text.font);
      painter.setPen(text.color);
      // The metrics belong to the font just set, so setFont must come before. Shortening happens
      // anew at each paint and is part of the measured time; a text that fits comes back
      // unchanged.
      painter.drawText(text.place, text.flags,
                       painter.fontMetrics().elidedText(text.text, Qt::ElideRight, text.place.width()));
    }
  }

  std::vector<Ground> grounds_;
  std::vector<Picture> pictures_;
  std::vector<Text> texts_;
};

}  // namespace

int main(int argc, char** argv) {
  const bench::Toolkit toolkit;
  bench::Times times;
  {
    MailWindow window(argc > 2 ? atoi(argv[2]) : 96);
    PlainWidget plain(window);
    // Both sides repaint the same content for the same number of rounds, and the result is kept
    // outside the block because the windows end with it, before the toolkit does.
    times = bench::Compare(
        kRounds, [&window] { window.Repaint(); }, [&plain] { plain.repaint(); });
    // Pictures are taken only after measuring, so they do not count. For out.png the plain widget
    // goes to out.png.plain.png.
    if (argc > 1) platform::GetWidget(window.GetHandle())->grab().save(QString::fromLocal8Bit(argv[1]));
    if (argc > 1) plain.grab().save(QString::fromLocal8Bit(argv[1]) + QStringLiteral(".plain.png"));
  }
  printf("Limit: %.0f ms\n", kLimit * 1e3);
  bench::Report("full repaint", 1.5, times, 1e3, "ms");
  // The exit code here depends on our own time against the fixed limit, both in seconds: 0.0075
  // gives 0 and 0.009 gives 1, however fast the plain widget was.
  return times.ours <= kLimit ? 0 : 1;
}
