#pragma once

#include "platform/web/browser/page.h"

class QColor;
class QWebEngineView;
class QWidget;

namespace platform::web::internal {

// Deletes the widget when the last owner goes, unless the window has taken it along; after that the page.
class PageView {
 public:
  // Keys, focus, dropped files and the wish for a menu go to the listener.
  PageView(QWidget* window, const PagePtr& page, const Listener& listener);
  ~PageView();
  PageView(const PageView&) = delete;

  QWebEngineView* widget() const;  // null: gone
  const PagePtr& page() const { return page_; }
  void SetPage(const PagePtr& page);   // in place of the one before, which goes
  void SetInputEnabled(bool enabled);  // false: no pointer, no keys
  void HoldKeys(bool hold);
  void SetCovered(bool covered, const QColor& color);
  void LeaveWindow();  // hidden, for whoever still needs it

 private:
  class Widget;
  struct Held;
  PagePtr page_;
  const std::unique_ptr<Held> held_;
};
using PageViewPtr = std::shared_ptr<PageView>;

}  // namespace platform::web::internal
