/*
 * Drives real Qt windows with made-up input and checks what reaches the client, an embedded child
 * widget or the native window. A Recorder notes its window's events as text, and Take() hands them
 * over and starts afresh, so tests call it before a step to drop earlier events. act::Settle()
 * comes between an action and a check, to let pending events run. The cases cover clicks after a
 * window vanishes, rebuilt native windows, focus shared with a child widget, and the bookmarks of
 * file dialogs.
 */
#include "platform/window/qt_window.h"

#include <QtWidgets>

#include "platform/window/dialogs.h"
#include "platform/window/show_gate.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

using namespace platform;

// Leaves everything over, as a web view does with what its page does not want.
class View : public QWidget {
 public:
  // Covers x from 50 to 99 of its window, so a click at x = 60 hits the view and one at x = 20 the
  // window itself. It has to show itself because Qt leaves a child hidden that is added to a
  // visible parent.
  explicit View(QWidget* parent) : QWidget(parent) {
    setGeometry(50, 0, 50, 100);
    setFocusPolicy(Qt::StrongFocus);
    show();
  }
  int keys = 0, presses = 0;

 private:
  void keyPressEvent(QKeyEvent* event) override {
    ++keys;
    // An ignored event goes on to the parent widget, so the window behind gets the chance to
    // report it by mistake.
    event->ignore();
  }
  void mousePressEvent(QMouseEvent* event) override {
    ++presses;
    event->ignore();
  }
};

// As Qt does by itself when the first view that the graphics card paints comes into a window.
void MakeNativeHalfAnew(QWidget* widget) {
  // create and destroy are protected in QWidget. The using-declarations make them reachable, and
  // the member pointers still belong to QWidget, so they work on a widget that is no Access.
  struct Access : QWidget {
    using QWidget::create, QWidget::destroy;
  };
  (widget->*&Access::destroy)(true, true);
  (widget->*&Access::create)(0, true, true);
  widget->show();
}

TEST_F(WindowTest, TheSecondClickIsNotForWhatTheFirstHasUncovered) {
  Recorder behind, dialog;
  const WindowId behind_id = CreateWindow(&behind, {.rect = {100, 100, 300, 200}});
  const WindowId dialog_id = CreateWindow(&dialog, {.rect = {100, 100, 300, 200}});
  for (const WindowId id : {behind_id, dialog_id}) ShowWindow(id, Show::kNormal);
  View view(GetWidget(behind_id));
  // Sends press and release straight to the native window with a chosen timestamp in milliseconds,
  // so the test sets the time between clicks without waiting. The place is in screen coordinates:
  // 170 is x = 70 in the window, on the view.
  const auto click = [](WindowId id, QPoint place, quint64 time) {
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
      QWindow* const window = GetWidget(id)->windowHandle();
      const bool down = type == QEvent::MouseButtonPress;
      QMouseEvent event(type, window->mapFromGlobal(place), place, Qt::LeftButton, down ? Qt::LeftButton : Qt::NoButton,
                        Qt::NoModifier);
      event.setTimestamp(time);
      QCoreApplication::sendEvent(window, &event);
      act::Settle();
    }
  };
  click(dialog_id, {170, 150}, 1000);
  ShowWindow(dialog_id, Show::kHide);
  act::Settle();
  behind.Take();
  // Both clicks fall on the spot where the dialog was clicked, 150 and 300 ms after that click,
  // and neither may reach the view.
  click(behind_id, {170, 150}, 1150);
  click(behind_id, {170, 150}, 1300);
  EXPECT_EQ(view.presses, 0);
  click(behind_id, {120, 150}, 1350);
  EXPECT_EQ(behind.Take(), "down left 20,50, up left 20,50") << "somewhere else";
  click(behind_id, {170, 150}, 1500);
  EXPECT_EQ(view.presses, 1) << "the one before was for the same window";

  ShowWindow(dialog_id, Show::kNormal);
  click(dialog_id, {170, 150}, 3000);
  ShowWindow(dialog_id, Show::kHide);
  act::Settle();
  // The count goes from 1 to 3, so just one of the three clicks is held back.
  for (const quint64 time : {3250, 3500, 3750}) click(behind_id, {170, 150}, time);
  EXPECT_EQ(view.presses, 3) << "who goes on clicking means what he sees";
}

TEST_F(WindowTest, ANewNativeHalfHasWhatTheOldOneHad) {
  Recorder client, dialog_client;
  const WindowId id = CreateWindow(&client, {.rect = {100, 100, 300, 200}});
  const WindowId dialog = CreateWindow(&dialog_client, {.owner = id, .rect = {150, 150, 200, 200}});
  for (const WindowId window : {id, dialog}) {
    SetTitle(window, "&Mail");
    SetIcon(window, Image::Make(16, 16));
    ShowWindow(window, Show::kNormal);
  }
  // Being disabled is also a state that must outlive the native window; the click further down
  // checks it.
  SetEnabled(id, false);
  for (const WindowId window : {id, dialog}) {
    // The QPointer turns null when the old window is deleted. A plain pointer could equal the new
    // one if the memory were used again.
    const QPointer<QWindow> old = GetWidget(window)->windowHandle();
    MakeNativeHalfAnew(GetWidget(window));
    act::Settle();
    const QWindow* const native = GetWidget(window)->windowHandle();
    ASSERT_NE(native, old);
    EXPECT_EQ(native->title(), "&Mail");
    EXPECT_FALSE(native->icon().isNull());
    // Checked in both rounds, since the link has to be made again whether the owner or the dialog
    // was rebuilt.
    EXPECT_EQ(GetWidget(dialog)->windowHandle()->transientParent(), GetWidget(id)->windowHandle());
  }
  EXPECT_EQ(GetRect(id), (Rect{100, 100, 300, 200}));
  client.Take();
  act::Click(id, {10, 10});
  EXPECT_EQ(client.Take(), "");

  ReplaceTitles("Locked");
  // A window rebuilt while titles are replaced must show the replacement, and its own title has to
  // be kept for later.
  MakeNativeHalfAnew(GetWidget(id));
  EXPECT_EQ(GetWidget(id)->windowHandle()->title(), "Locked");
  ReplaceTitles("");
  EXPECT_EQ(GetWidget(id)->windowHandle()->title(), "&Mail");
}

TEST_F(WindowTest, ViewInAWindowKeepsItsEvents) {
  Recorder client;
  const WindowId id = CreateWindow(&client, {.rect = {100, 100, 300, 200}});
  QPointer<View> view = new View(GetWidget(id));
  ShowWindow(id, Show::kNormal);
  act::Settle();
  EXPECT_EQ(GetFocusedWindow(), id);
  act::Press('A');
  // Puts the pointer over the window itself, so that going to the view produces the "leave"
  // expected below.
  act::Move(id, {10, 10});
  client.Take();

  act::Click(id, {60, 10});
  act::Wheel(id, {60, 10}, 120);
  EXPECT_EQ(client.Take(), "leave, focus-");
  act::Press('A');
  EXPECT_EQ(client.Take(), "");
  EXPECT_EQ(view->keys, 1);
  EXPECT_EQ(view->presses, 1);
  EXPECT_EQ(GetActiveWindow(), id);
  // The window stays active although the keyboard focus is in the view, and then no window counts
  // as focused.
  EXPECT_EQ(GetFocusedWindow(), 0u);

  // What is uncovered is copied from what was painted.
  view->hide();
  act::Settle();
  EXPECT_EQ(client.Take(), "");
  view->show();

  // Disabling the window also shuts off the view inside it, so both counts stay at 1.
  SetEnabled(id, false);
  act::Click(id, {60, 10});
  act::Press('A');
  EXPECT_EQ(view->keys, 1);
  EXPECT_EQ(view->presses, 1);
  SetEnabled(id, true);

  FocusWindow(id);
  act::Press('A');
  EXPECT_EQ(client.Take(), "focus+, key+65, text a, key-65");

  DestroyWindow(id);
  // DestroyWindow leaves the widget and its child alive; they go in DeleteDestroyedWindows, and
  // the QPointer shows when.
  EXPECT_TRUE(view);
  DeleteDestroyedWindows();
  EXPECT_FALSE(view);
}

// Qt keeps them for every program of the user.
TEST_F(WindowTest, ASaveDialogLeavesTheUsersBookmarksAlone) {
  TemporaryFolder home;
  std::filesystem::create_directories(home / "Downloads");
  std::filesystem::create_directories(home / "work");
  const Environment environment({{"HOME", home.path()}, {"XDG_CONFIG_HOME", std::nullopt}});
  // Has to come before the first QSettings is made, as the path does not affect existing objects.
  // Together with the changed environment it keeps the test away from the real settings of whoever
  // runs it.
  QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, QString::fromStdString(home / "config"));
  const auto get_bookmarks = [] {
    return QSettings(QSettings::UserScope, "QtProject").value("FileDialog/shortcuts").toStringList();
  };
  const QStringList users = {QUrl::fromLocalFile(QString::fromStdString(home / "work")).toString()};
  QSettings(QSettings::UserScope, "QtProject").setValue("FileDialog/shortcuts", users);
  ShowFileDialog(0, {.kind = FileDialogOptions::kSave, .name = "a.eml"}, [](const auto&) {});
  act::Settle();
  const auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeWindow());
  ASSERT_TRUE(dialog);
  // Shows that the dialog did put its own places in the sidebar; otherwise the last check would
  // prove nothing.
  EXPECT_TRUE(dialog->sidebarUrls().contains(QUrl::fromLocalFile(QString::fromStdString(home / "Downloads"))));
  // QFileDialog saves its settings when it goes away, so the bookmarks are compared only after
  // closing.
  CloseDialogs(0);
  act::Settle();
  EXPECT_EQ(get_bookmarks(), users);
}

}  // namespace
}  // namespace test
