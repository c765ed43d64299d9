/*
 * Turns item kinds into menu entries, and chosen entries back into commands. One constant table
 * ties a kind to its name, text and shortcut: building looks it up by kind, the callback from
 * ToMenuCallback by name. Entries that name a sender carry their finished text and, in data_id,
 * the bare name, which DecorateSenderItems needs to find the name again when the menu is shown.
 * Apart from that table nothing is kept here between calls.
 */
#include <algorithm>

#include "engine/lock/shortcut_manager.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "protocol/channel/session_manager.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/menu/menu_ex.h"

namespace ui {
namespace {

struct Item {
  MailMenuHandler::ItemKind kind;
  const char *name, *text_id;
  // Below zero: the item has no configurable shortcut, and BuildMenuItem asks for no hotkey text.
  int shortcut = -1;
};
// Names must differ from one another, since ToMenuCallback takes the first row that matches. Texts
// may repeat, as for kEdit and kReedit. kMoveTo and kSeparator have no row: the one comes back by
// its id, the other is built without the table.
constexpr Item kItems[] = {
    {MailMenuHandler::kReply, "reply", "STRID_MENU_REPLY", qx::kShortcutReply},
    {MailMenuHandler::kReplyAll, "reply_all", "STRID_MENU_REPLY_ALL", qx::kShortcutReplyAll},
    {MailMenuHandler::kForward, "forward", "STRID_MENU_FORWARD", qx::kShortcutForward},
    {MailMenuHandler::kEdit, "edit", "STRID_MENU_REEDIT"},
    {MailMenuHandler::kReedit, "reedit", "STRID_MENU_REEDIT"},
    {MailMenuHandler::kDelete, "delete", "STRID_MENU_DELETE"},
    {MailMenuHandler::kDeleteEx, "delete_ex", "STRID_MENU_DELETE_EX"},
    {MailMenuHandler::kRead, "read", "STRID_MENU_READ"},
    {MailMenuHandler::kUnread, "unread", "STRID_MENU_UNREAD"},
    {MailMenuHandler::kFlag, "flag", "STRID_MENU_FLAG"},
    {MailMenuHandler::kUnflag, "unflag", "STRID_MENU_UNFLAG"},
    {MailMenuHandler::kMailRecall, "mail_recall", "STRID_MENU_MAILRECALL"},
    {MailMenuHandler::kResend, "resend", "STRID_MAIL_RESEND"},
    {MailMenuHandler::kRewrite, "rewrite", "STRID_MAIL_REWRITE"},
    {MailMenuHandler::kTranslate, "translate", "STRID_TRANS_MAIL_TRANS_ALL"},
    {MailMenuHandler::kPrint, "print", "STRID_MENU_PRINT"},
    {MailMenuHandler::kPrintPreview, "print_preview", "STRID_MENU_PRINT_PREVIEW"},
    {MailMenuHandler::kSelectEncoding, "select_encoding", "STRID_MENU_SELECT_ENCODING"},
    {MailMenuHandler::kSetPromotion, "set_promotion", "STRID_MAIL_SET_PROMOTION"},
    {MailMenuHandler::kRemovePromotion, "remove_promotion", "STRID_MAIL_NOT_PROMOTION"},
    {MailMenuHandler::kSetAsSpam, "set_as_spam_mail", "STRID_MENU_SET_SPAM_MAIL"},
    {MailMenuHandler::kNotSpam, "not_spam_mail", "STRID_MENU_NOT_SPAM_MAIL"},
    {MailMenuHandler::kDeleteAll, "delete_all", "STRID_MAIL_DELETE_ALL"},
    {MailMenuHandler::kShowMailPhoto, "show_mail_photo", "STRID_MENU_SHOW_MAIL_PHOTO"},
    {MailMenuHandler::kHideMailPhoto, "hide_mail_photo", "STRID_MENU_HIDE_MAIL_PHOTO"},
    {MailMenuHandler::kAggregateSubject, "aggregation_k_mail", "STRID_MENU_AGGREGATION_K_MAIL"},
    {MailMenuHandler::kUnaggregate, "un_aggregation", "STRID_MENU_UN_AGGREGATION"},
    {MailMenuHandler::kMoveSubject, "move_k_mail", "STRID_MENU_MOVE_K_MAIL"},
    {MailMenuHandler::kExportMail, "export_mail", "STRID_MENU_EXPORT_MAIL"},
    {MailMenuHandler::kExportAsAttachment, "export_mail_as_attch", "STRID_MENU_EXPORT_MAIL_AS_ATTACH"},
    {MailMenuHandler::kMoveAllOfSender, "move_all", "STRID_MENU_MOVE_ALL_MAIL"},
    {MailMenuHandler::kAggregateSender, "aggregation_x_mail", "STRID_MENU_AGGREGATION_ALL_MAIL"},
    {MailMenuHandler::kLookCorrespondence, "look_x_correspondence", "STRID_MENU_LOOK_X_CORRESPONDENCE"},
};

// Whether there is a window, or a service, for it.
bool IsAvailable(MailMenuHandler::ItemKind kind) {
  const WindowHooks& hooks = GetWindowHooks();
  // Asked by AddItem alone. BuildMenuItem and AddSenderItem build an item without this check.
  switch (kind) {
    case MailMenuHandler::kTranslate:
      return hooks.make_mail_translation_window != nullptr;
    case MailMenuHandler::kMailRecall:
      return xqp::HasChannelServices();
    case MailMenuHandler::kSelectEncoding:
      return false;
    default:
      return true;
  }
}

Label* AddLabel(Box* box, std::string_view text, bool stretches) {
  auto* const label = new Label;
  box->Add(label);
  label->SetClass("menu_text");
  label->SetText(text);
  // Without a stretching width the label keeps its default one, so of several labels in a box the
  // stretching one takes up the change in room.
  if (stretches) label->SetFixedWidth(PlaceHolder::kStretch);
  label->SetMouseEnabled(false);
  return label;
}

}  // namespace

MenuItemAttribute MailMenuHandler::BuildMenuItem(ItemKind kind) {
  if (kind == kSeparator) return {.separator = true};
  const auto* const item = std::ranges::find(kItems, kind, &Item::kind);
  // A kind without a row, such as kMoveTo, gives a default attribute rather than an error.
  if (item == std::end(kItems)) return {};
  // Delete has a fixed key and no shortcut number, so its text is written here. A row with a
  // number, such as kReply, takes the text that the shortcut manager has at this moment.
  std::string hotkey = kind == kDelete ? "Delete" : "";
  if (item->shortcut >= 0) hotkey = qx::ShortcutManager::GetInstance()->GetHotkeyText(item->shortcut);
  // The name serves as the id too. ToMenuCallback gets both back from the menu and finds the kind
  // by the name.
  return {.menu_name = item->name,
          .menu_id = item->name,
          .text_id = item->text_id,
          .remind_dot = kind == kTranslate && GetSysSettingConfig().FirstTimeUseTranslate,
          .hotkey_text = hotkey};
}

std::string MailMenuHandler::GetName(ItemKind kind) {
  const auto* const item = std::ranges::find(kItems, kind, &Item::kind);
  return item == std::end(kItems) ? "" : item->name;
}

MenuEx::ClickCallback MailMenuHandler::ToMenuCallback(CommandCallback callback) {
  // The ids are compared before the names: a folder that is called "delete" arrives with the id
  // "move_to" and must become a move into it, not the command kDelete.
  return MakeNewFolderFirst([callback = std::move(callback)](const std::string& name, const std::string& id) {
    // Folders and charsets may have any name.
    if (id == "move_to") return callback({kMoveTo, name});
    if (id == "select_encoding") return callback({kSelectEncoding, name});
    const auto* const item = std::ranges::find(kItems, std::string_view(name), &Item::name);
    // The kind alone becomes a Command with an empty value. A name that is not in the table is
    // dropped without a call.
    if (item != std::end(kItems)) callback(item->kind);
  });
}

void MailMenuHandler::AddItem(MenuItems* items, ItemKind kind) {
  // Groups can be added without knowing whether the one before was empty: reply, separator,
  // separator, forward gives one separator. One that is added last stays at the end.
  if (kind != kSeparator) {
    if (IsAvailable(kind)) items->push_back(BuildMenuItem(kind));
  } else if (!items->empty() && !items->back().separator) {
    items->push_back(BuildMenuItem(kSeparator));
  }
}

void MailMenuHandler::RemoveItem(MenuItems* items, ItemKind kind) {
  // Compares names, so the kind should have a row in the table: for others GetName is empty, and
  // entries without a name would match.
  std::erase_if(*items, [name = GetName(kind)](const MenuItemAttribute& item) { return item.menu_name == name; });
}

// Those that speak of the sender.

void MailMenuHandler::AddSenderItem(MenuItems* items, const entity::MailMetaPtr& mail, ItemKind kind) {
  // The account may be gone from the cache; the name is then formatted with an empty address of
  // one's own.
  const cache::AccountMetaPtr account = cache::GetAccountMeta(mail->account_id);
  // Correspondence is with the other side, which need not be the sender, so that item asks
  // GetCorrespondent. The other items work on who sent the mail.
  const entity::MailAddress person = kind == kLookCorrespondence ? GetCorrespondent(*mail) : mail->Froms;
  const std::string name = FormatAddressDisplayName(account ? account->email : "", true, person);
  MenuItemAttribute item = BuildMenuItem(kind);
  // The text id is taken out while it is used, so that the item is left with the finished sentence
  // and not also with the pattern that still lacks the name.
  item.text = FormatString(GetStringById(std::exchange(item.text_id, "")), name);
  item.tooltip_text = person.mail;
  // Must be the very string that was put into the text, as DecorateSenderItems searches the text
  // for it.
  item.data_id = name;
  items->push_back(std::move(item));
}

void MailMenuHandler::AddMoveAllItem(MenuItems* items, const entity::Mailbox& shown, const entity::MailMetaPtr& mail) {
  // Three things rule it out: a shown mailbox without an id, an account kind that has its own
  // rules, and the sent folder.
  const bool possible =
      !shown.Id.empty() && !entity::TraitsOf(shown.account_kind).has_own_rules && shown.Type != entity::kSent;
  if (possible) AddSenderItem(items, mail, kMoveAllOfSender);
}

// Only where the whole text has no room.
void MailMenuHandler::DecorateSenderItems(MenuEx* menu) {
  for (const ItemKind kind : {kMoveAllOfSender, kAggregateSender, kLookCorrespondence}) {
    const auto* const row = menu->FindControl<Box>(GetName(kind));
    // A menu need not have all three items. A missing row, box or label leads to a null label, and
    // the loop goes on with the next kind.
    auto* const box = row ? dynamic_cast<Box*>(row->FindSubControl("menu_item_box")) : nullptr;
    const auto* const label = box ? dynamic_cast<Label*>(box->FindSubControl("menu_item_text")) : nullptr;
    if (!label || label->GetFixedWidth() == PlaceHolder::kAuto) continue;
    // Text, name and margin are copied out first, because RemoveAll takes the label out of the box
    // and it must not be read afterwards.
    const std::string text = label->GetText(), name = box->GetDataID();
    const Rect margin = label->GetMargin(true);
    // With the text "Move all mails of Anna" and the name "Anna", the position is 18: the parts
    // become "Move all mails of ", "Anna" and an empty end. If the name is not found, the row
    // stays as it was.
    const size_t at = text.find(name);
    if (name.empty() || at == text.npos) continue;
    box->RemoveAll();
    AddLabel(box, text.substr(0, at), false)->SetMargin(margin.left, 0, 2, 0);
    // The middle part alone stretches, so a lack of room falls on the name while the words before
    // and after it keep their width.
    AddLabel(box, name, true);
    AddLabel(box, text.substr(at + name.size()), false)->SetMargin(2, 0, margin.left, 0);
  }
}

}  // namespace ui
