#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/framework/label.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/utils/value_animations.h"

// What a list of mails says about itself: small controls that its controller or page puts over or in place of the rows.
// Each loads its own skin. UI thread.
namespace ui {

class Progress;

// In place of an empty list.
class MailLoadingNewTips final : public Box {
 public:
  enum Place { kMailbox = 0, kSearch, kCorrespondence };
  void SetEmptyText(Place place);
  enum State { kEmpty = 0, kLoading, kNothingSelected };
  void SetState(State state);

 private:
  void DoInit() override;
};

class MailLoadingTopTips final : public HBox {
  void DoInit() override;
};

class MailLoadingMoreTips final : public HBox {
  void DoInit() override;
};

// How far the download from a POP3 server has come. It hides at the end.
class PopLoadingTips final : public VBox {
 public:
  void SetProgress(int done, int total);

 private:
  void DoInit() override;

  Label* text_ = nullptr;
  Progress* bar_ = nullptr;
  int progress_ = 0;
  SmoothProgress runner_;
};

// One line that slides in.
class MailLoadTips final : public Box {
 public:
  void SetTip(const std::string& text_id, const std::string& text, bool from_top, const std::string& color);

 private:
  void DoInit() override;
};

// "3 new mails", above the list; it counts those that the user has not seen yet.
class NewMailTips final : public ButtonBox {
 public:
  NewMailTips();
  void SetOnClick(std::function<void()> callback);
  void SetOnAllSeen(std::function<void()> callback) { on_all_seen_ = std::move(callback); }  // in a task
  bool AddMails(const std::vector<cache::MailId>& mails);                                    // false: it knew them all
  void Seen(const std::vector<cache::MailId>& mails);

 private:
  void DoInit() override;
  void UpdateText();

  std::set<cache::MailId> new_ids_;
  std::function<void()> on_click_, on_all_seen_;
  notify::MailNotificationDelegate mail_events_;
};

// What was done to mails, with the button that takes it back.
class MailOperationUndoTips final : public Box {
 public:
  void SetText(const std::string& text);
  // "": there is nothing to be told.
  static std::string BuildUndoText(MailOperation& operation);

 private:
  void DoInit() override;
};

// Shows them over a list for as long as the last operation waits. A member of who has the list.
class UndoTipsBar final {
 public:
  explicit UndoTipsBar(Box* place);
  ~UndoTipsBar();

 private:
  void Show(const std::string& text);
  void Hide();

  Box* const place_;
  const MailOperation* shown_ = nullptr;  // another one may be told to have failed meanwhile
  platform::Timer hide_;
};

}  // namespace ui
