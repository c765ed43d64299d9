/*
 * Tests the pieces a mail is written with: the panel for timed sending, the controller that holds
 * the draft and its files, the copying of pictures, and the controls for senders, recipients,
 * mentions and contacts. Controls are placed in a host window and worked with real clicks and
 * keys, while the controller is called directly. Loading, saving and searching finish later, so a
 * test waits for the callback or the expected state before it goes on. Files lie under profile_,
 * and stored mails are written and read through client_.OnDb.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/pages/mail_virtual_part_mapper.h"
#include "entity/part_kinds.h"
#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/window/offered_data.h"
#include "shared/scheme_url.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/editor/recipients/at_match_window.h"
#include "ui/editor/recipients/contact_list.h"
#include "ui/editor/recipients/recipient_rows.h"
#include "ui/editor/recipients/regular_mail_panel.h"
#include "ui/editor/recipients/sender_list_menu.h"
#include "ui/mail_write_window/mail_write_controller.h"
#include "ui/webview/copied_pictures.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ComposePartsTest : public WindowTest {
 protected:
  // The clock is shared by the whole process. Resetting it here also covers a test that an ASSERT
  // ends early.
  ~ComposePartsTest() override { platform::SetClockForTests(std::nullopt); }

  // Hands the same pointer back, so that a control can be made, placed and kept in one expression.
  template <class T>
  T* AddToHost(T* control) {
    host_->FindControl<ui::Box>("root")->Add(control);
    act::Settle();
    return control;
  }
  // The date decides the order among the recent people, the highest first. Entries with one name
  // and several addresses are shown as one person.
  void SaveRecent(const std::string& name, const std::string& address, int64_t date) {
    client_.OnDb([&] {
      return storage::ContactsStorage::GetInstance()->recent_contact_provider()->InsertAll(
          {{.AccountId = account_, .Name = name, .Email = address, .Date = date}});
    });
  }
  // The uid is "u" and the cid, and by it a group names its members: "u1" is the contact with cid
  // 1.
  static void AddContact(int64_t cid, const std::string& name, std::vector<std::string> emails) {
    auto contact = std::make_shared<qx::ContactInfo>();
    contact->contact = {.CID = cid,
                        .AccountId = -1,
                        .Name = name,
                        .ContactType = entity::kPersonalContact,
                        .Uid = "u" + std::to_string(cid)};
    contact->emails = std::move(emails);
    cache::GetContactsCache()->AddContacts({contact});
  }

  const int64_t account_ = AddAccount("me@x.org");
  HostWindow* const host_ = HostWindow::Open(R"(<VBox name="root" bkcolor="bk_white" padding="20,20,20,20" />)");
};

TEST_F(ComposePartsTest, AMailGoesAtTheNextFullHour) {
  // Gives milliseconds, while the panel counts in seconds; hence the factor of 1000 in the
  // comparisons.
  const auto at = [](int day, int hour, int minute) {
    return platform::FromLocal({.year = 2021, .month = 5, .day = day, .hour = hour, .minute = minute});
  };
  // Half an hour before midnight, so the next full hour also changes the day: from the 18th,
  // 23:30, to the 19th, 00:00.
  platform::SetClockForTests(at(18, 23, 30));
  auto* const panel = AddToHost(new ui::RegularMailPanel(account_));
  panel->ResetIfUntouched();
  EXPECT_EQ(panel->GetScheduledTime() * 1000, at(19, 0, 0));
  EXPECT_EQ(TextOf(host_, "time_preview"), "将在2021年5月19日 00:00发出，请保持程序运行");
  SavePicture(host_->GetHandle(), "timed_mail");
  // 09:05 is no full hour, so a reset to the proposed time would show at once.
  panel->SetTime(at(20, 9, 5) / 1000);
  panel->ResetIfUntouched();
  EXPECT_EQ(panel->GetScheduledTime() * 1000, at(20, 9, 5)) << "a chosen time stays";
  host_->FindControl("send_time")->SetFocus();
  EXPECT_EQ(TextOf(host_, "time_preview"), "将在2021年5月20日 09:05发出，请保持程序运行");
}

TEST_F(ComposePartsTest, AFileAddedWhileThePageAnswersStays) {
  WriteText(profile_ / "plan.txt", "the plan");
  const auto mail = std::make_shared<ui::MailWriteController>();
  mail->Init({account_, entity::kImap});
  const int64_t file = mail->AddAttachment(profile_ / "plan.txt", 2)->LocalId;
  // The page names the files it knows with each text. This text is older than the file and does
  // not name it, which must not count as taking it out.
  mail->SetContent({.html = "as it was before"}, [](bool) {});
  EXPECT_FALSE(mail->HasNoAttachment());
  mail->SetContent({.html = "with it", .attachments = {file}}, [](bool) {});
  // The text before named the file and this one does not; only now is it taken out.
  mail->SetContent({.html = "taken out"}, [](bool) {});
  EXPECT_TRUE(mail->HasNoAttachment());
}

// A page somewhere may name the pictures of all stored mails, and somebody copies from it.
TEST_F(ComposePartsTest, ATextTakesNoPicturesOutOfOtherMails) {
  const std::shared_ptr<entity::Mail> other = MakeIMAPMail(account_, "private");
  const auto part = std::make_shared<entity::IMFMailAttachment>();
  part->Name = "moon.png";
  part->ContentType = "image/png";
  part->ContentId = "moon@x.org";
  part->AttachmentType = entity::kInlineFile;
  // The length of "moon", which is written to the file below.
  part->Size = part->TransferredSize = 4;
  part->download_path = profile_ / "moon.png";
  WriteText(part->download_path, "moon");
  other->attachments = {part};
  // Saving comes first, because the address below is made from the LocalId of the stored part.
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(other); }));
  const std::string url =
      qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailPart, account_, other->attachments[0]->LocalId, part->Name);
  ui::MailWriteController fresh, forwarded;
  // Returns the number of files once the callback has come. 99 means that it never came, and it
  // matches no expected count.
  const auto count_files = [&](ui::MailWriteController* mail, const std::string& html) {
    std::optional<bool> done;
    mail->SetContent({.html = html}, [&](bool ok) { done = ok; });
    return RunUntil([&] { return done.has_value(); }) ? mail->mail().attachments.size() : 99;
  };
  const std::string picture = "<img src=\"" + url + "\">";
  fresh.Init({account_, entity::kImap});
  // A new mail has nothing to do with the stored one, so the address gives it neither a picture
  // nor an attachment.
  EXPECT_EQ(fresh.TakePicture(url), "");
  EXPECT_EQ(count_files(&fresh, picture), 0u);

  std::optional<bool> loaded;
  // This mail forwards the one to which the picture belongs, so here the same address is its own.
  forwarded.Load({account_, entity::kImap}, other->meta->LocalId, ui::MailWriteType::Forward,
                 [&](bool ok) { loaded = ok; });
  ASSERT_TRUE(RunUntil([&] { return loaded.has_value(); }));
  // The text without the picture drops the attachment. It can still come back afterwards, as when
  // the user undoes a deletion, and counts as one file again.
  EXPECT_EQ(count_files(&forwarded, "taken out"), 0u);
  EXPECT_EQ(forwarded.TakePicture(url), url) << "its own comes back";
  EXPECT_EQ(count_files(&forwarded, picture), 1u);
}

// A stranger hides addresses in his sentence, and waits for their pictures in an answer.
TEST_F(ComposePartsTest, ACopiedSentenceTakesNoPicturesAlong) {
  const int64_t id = qx::MailVirtualPartMapper::GetInstance()->AddPath(profile_ / "moon.png");
  WriteText(profile_ / "moon.png", "moon");
  // The known address stands only inside a title and as plain text, where it shows no picture. The
  // one real img tag names a guessed address. So neither of the two may count as copied.
  const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kVirtualPart, 0, id, "moon.png"),
                    guessed = "quorvane://webui/mailpart/1/1/moon.png",
                    sentence = "<b title=\"<img src='" + url + "'>\">" + url + "</b><img src=\"" + guessed + "\">";
  platform::SetClipboard({.html = sentence});
  ui::EmbedCopiedPictures();
  for (const std::string& address : {url, guessed}) EXPECT_FALSE(ui::WasCopiedHere(address)) << address;
  // The same address now also stands in a real img tag, and that makes it a copied picture.
  platform::SetClipboard({.html = sentence + "<img src=\"" + url + "\">"});
  ui::EmbedCopiedPictures();
  EXPECT_TRUE(ui::WasCopiedHere(url));
  // Only the last img tag is replaced, by the content of its file as a data url. The sentence
  // stays as it was, with the addresses in its title and its text.
  const std::string embedded = sentence + "<img src=\"data:image/png;base64,bW9vbg==\">";
  // The clipboard is rewritten some time after the call, so the test waits for the new text.
  EXPECT_TRUE(RunUntil([&] { return platform::GetClipboard().GetHtml() == embedded; }))
      << platform::GetClipboard().GetHtml();
}

TEST_F(ComposePartsTest, OfALinkTheFileItselfIsHeld) {
  WriteText(profile_ / "plan.txt", "the plan");
  // The target is relative and is looked up from the folder of the link, so it means the plan.txt
  // beside it.
  std::filesystem::create_symlink("plan.txt", std::string(profile_ / "newest.txt"));
  const auto mail = std::make_shared<ui::MailWriteController>();
  mail->Init({account_, entity::kImap});
  ASSERT_TRUE(mail->AddAttachment(profile_ / "newest.txt", 2));
  // The file behind the link is deleted next. Holding the link alone would keep a name that leads
  // nowhere.
  mail->HoldFiles();
  platform::DeletePath(profile_ / "plan.txt", false);
  EXPECT_EQ(ReadText(mail->mail().attachments[0]->LocalPath), "the plan");
}

TEST_F(ComposePartsTest, AMailGivenUpWhileItIsSavedDoesNotComeBack) {
  const auto mail = std::make_shared<ui::MailWriteController>();
  mail->Init({account_, entity::kImap});
  mail->SetContent({.html = "Dear Bert"}, [](bool) {});
  std::optional<bool> saved;
  mail->SaveDraft(true, [&](bool ok) { saved = ok; });
  // Called before the callback of SaveDraft has come, so the draft is given up in the middle of
  // its saving.
  mail->CleanLocalDraft();
  ASSERT_TRUE(RunUntil([&] { return saved.has_value(); }));
  // The save itself still counts as a success; what matters is that no draft is left afterwards.
  EXPECT_TRUE(*saved);
  const std::string drafts = storage::GetLocalDraftMailboxId({account_, entity::kImap});
  // The draft may go only after the callback, so the count is awaited and not read once.
  EXPECT_TRUE(Becomes([&] { return client_.ReadStoredMails(account_, drafts).size(); }, 0));
}

TEST_F(ComposePartsTest, TheTextIsSavedAlsoWithoutALostFileAndWithoutItsAccount) {
  const int64_t other = AddAccount("me@y.org");
  // Loads the only draft of the account. With none or several it returns an empty mail, so that
  // the checks on sizes fail without following a null pointer.
  const auto read = [this](int64_t account) {
    const auto mails = client_.ReadStoredMails(account, storage::GetLocalDraftMailboxId({account, entity::kImap}));
    return mails.size() == 1 ? client_.OnDb([&] { return storage::LoadFullMail(account, mails[0]->LocalId); })
                             : std::make_shared<entity::Mail>();
  };
  const auto mail = std::make_shared<ui::MailWriteController>();
  // With loses_account the mail moves to the other account after the saving has begun and before
  // its callback has come. The result is true only if the callback came and reported success.
  const auto save = [&](bool loses_account) {
    std::optional<bool> saved;
    mail->SaveDraft(true, [&](bool ok) { saved = ok; });
    if (loses_account) mail->LeaveAccount({other, entity::kImap});
    return RunUntil([&] { return saved.has_value(); }) && *saved;
  };
  mail->Init({account_, entity::kImap});
  WriteText(profile_ / "plan.txt", "the plan");
  const int64_t file = mail->AddAttachment(profile_ / "plan.txt", 2)->LocalId;
  mail->SetContent({.html = "Dear Bert", .attachments = {file}}, [](bool) {});
  // The file goes after it was attached and before the first save. The text has to be stored all
  // the same, and the attachment is reported as missing.
  platform::DeletePath(profile_ / "plan.txt", false);
  EXPECT_TRUE(save(false));
  ASSERT_EQ(read(account_)->contents.size(), 1u);
  EXPECT_TRUE(mail->IsMissing(*mail->mail().attachments.at(0))) << "it is not sent like that";
  // The file is back under the same path, and the next save takes it into the stored draft.
  WriteText(profile_ / "plan.txt", "the plan");
  EXPECT_TRUE(save(false));
  ASSERT_EQ(read(account_)->attachments.size(), 1u);
  EXPECT_EQ(ReadText(read(account_)->attachments[0]->LocalPath), "the plan");

  EXPECT_FALSE(save(true)) << "what was stored went with the account";
  // The next save stores the draft in the other account, with its text and the content of its
  // file.
  EXPECT_TRUE(save(false));
  ASSERT_EQ(read(other)->attachments.size(), 1u);
  EXPECT_EQ(ReadText(read(other)->attachments[0]->LocalPath), "the plan");
}

// Only an invitation of the user's own is one that he still writes on.
TEST_F(ComposePartsTest, ADraftThatForwardsAnInvitationKeepsItAsItIs) {
  for (const auto& [organizer, is_passed_on] : {std::pair("bert@x.org", true), {"me@x.org", false}}) {
    const auto draft = MakeIMAPMail(account_, "Plans");
    // The mail lies among the local drafts and is loaded for editing, as a draft that is opened
    // again.
    draft->meta->Mailbox = storage::GetLocalDraftMailboxId({account_, entity::kImap});
    draft->contents.push_back(entity::CreateMailContentForAccountType(entity::kImap));
    draft->contents.back()->ContentType = 2;
    draft->contents.back()->OrigBody = std::make_shared<std::string>(
        "BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:u\r\nDTSTART:20300101T100000Z\r\nORGANIZER:mailto:" +
        std::string(organizer) + "\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
    ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(draft); }));
    const auto mail = std::make_shared<ui::MailWriteController>();
    std::optional<bool> loaded;
    mail->Load({account_, entity::kImap}, draft->meta->LocalId, ui::MailWriteType::Edit, [&](bool ok) { loaded = ok; });
    ASSERT_TRUE(RunUntil([&] { return loaded.has_value(); }));
    EXPECT_EQ(mail->PassesInvitationOn(), is_passed_on) << organizer;
    // The text of the invitation survives the loading in both cases, its organizer included.
    EXPECT_TRUE(mail->GetInvitation().contains(organizer));
  }
}

// What a guest says to the user's own invitation is a mail like any other.
TEST_F(ComposePartsTest, WhoRepliesToHisOwnWordOnAnInvitationRepliesToTheInvitation) {
  // The id serves as subject and as MessageId, so that a later mail can name an earlier one in its
  // answers.
  const auto save = [&](const std::string& id, const std::string& from, const std::string& method,
                        const std::vector<std::string>& answers) {
    const auto mail = MakeIMAPMail(account_, id);
    mail->meta->MessageId = id;
    mail->meta->Froms = {"", from};
    mail->meta->InReplyTos = answers;
    mail->contents.push_back(entity::CreateMailContentForAccountType(entity::kImap));
    mail->contents.back()->ContentType = 2;
    mail->contents.back()->OrigBody = std::make_shared<std::string>(
        "BEGIN:VCALENDAR\r\nMETHOD:" + method + "\r\nBEGIN:VEVENT\r\nUID:u\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    return mail->meta->LocalId;
  };
  // Starts a reply to the stored mail and returns the ids of the mails it says it answers.
  const auto get_answered = [&](int64_t id) {
    const auto mail = std::make_shared<ui::MailWriteController>();
    std::optional<bool> loaded;
    mail->Load({account_, entity::kImap}, id, ui::MailWriteType::Reply, [&](bool ok) { loaded = ok; });
    EXPECT_TRUE(RunUntil([&] { return loaded.has_value(); }));
    return mail->meta().InReplyTos.items();
  };
  save("invitation", "boss@x.org", "REQUEST", {});
  save("own invitation", "me@x.org", "REQUEST", {});
  EXPECT_THAT(get_answered(save("accepted", "Me@x.org", "REPLY", {"invitation"})), ElementsAre("invitation"));
  // The guest's mail also answers a stored invitation, but it comes from somebody else and is
  // answered itself.
  EXPECT_THAT(get_answered(save("guest", "bert@x.org", "REPLY", {"own invitation"})), ElementsAre("guest"));
  // The invitation it names is not stored, so the reply falls back to the mail itself.
  EXPECT_THAT(get_answered(save("lost", "me@x.org", "REPLY", {"not here"})), ElementsAre("lost"));
}

TEST_F(ComposePartsTest, RecipientsFoldToOneLineAndTheirNumber) {
  auto* const window = HostWindow::Open(R"(<VBox bkcolor="bk_white" padding="20,20,20,20">
      <Include source="mail_write_window/recipient_rows.xml" /><RichEdit name="text" /></VBox>)");
  ui::RecipientRows rows(window, {.changed = [] {}, .left = [] {}});
  std::vector<entity::MailAddress> people;
  // Twelve names are enough to fill more than one line, which the fold needs to have an effect.
  for (int i = 0; i < 12; ++i) people.emplace_back("Person " + std::to_string(i), std::to_string(i) + "@x.org");
  // Settles first, so that the height is read after a change has reached the layout.
  const auto get_height = [&] {
    act::Settle();
    return window->FindControl("rch_edt_rcvr")->GetHeight();
  };
  rows.Add({.to = people, .cc = {{"Carl", "carl@x.org"}}});
  const int open = get_height();
  EXPECT_GT(open, 24);
  rows.SetFocus();
  // The focus is still in the rows, and that keeps Fold from doing anything.
  rows.Fold();
  EXPECT_EQ(get_height(), open) << "somebody is at work there";
  window->FindControl("text")->SetFocus();
  rows.Fold();
  EXPECT_EQ(get_height(), 24);
  EXPECT_TRUE(IsShown(window, "box_number_recv"));
  EXPECT_EQ(TextOf(window, "label_number_rcvr"), "共12人");
  // The row for copies holds only Carl, who fits into the line, so it needs no number.
  EXPECT_FALSE(IsShown(window, "label_number_cc")) << "he is to be seen";
  SavePicture(window->GetHandle(), "recipients_folded");
  Hover(window, "rch_edt_rcvr");
  // The buttons fade in, so the full alpha of 255 is reached only after a while.
  EXPECT_TRUE(Becomes([&] { return window->FindControl("hbox_recv_btns")->GetAlpha(); }, 255));
  SavePicture(window->GetHandle(), "recipients_hovered");
  // Somebody added to a folded row opens it for a time. It then folds again without a call to
  // Fold, and the number has grown from 12 to 13.
  rows.Add({.to = {{"Dora", "dora@x.org"}}});
  EXPECT_EQ(get_height(), open) << "whoever comes in is seen";
  EXPECT_TRUE(Becomes([&] { return get_height(); }, 24));
  EXPECT_EQ(TextOf(window, "label_number_rcvr"), "共13人");
  rows.SetFocus();
  EXPECT_EQ(get_height(), open);
  EXPECT_FALSE(IsShown(window, "box_number_recv"));
  window->FindControl("rch_edt_cc")->SetFocus();
  // The row for copies had the focus last, so Emil joins Carl there and makes two.
  rows.AddToLast({{"Emil", "emil@x.org"}});
  EXPECT_EQ(rows.GetPeople().cc.size(), 2u);
}

TEST_F(ComposePartsTest, TheSenderIsChosenFromAllAccounts) {
  const int64_t other = AddAccount("someone.else@y.org");
  const ui::SenderEntry current{other, "me@x.org"};
  auto* const menu = new ui::SenderListMenu;
  ui::SenderEntry chosen;
  menu->SetSenderCallback([&](const ui::SenderEntry& sender) { chosen = sender; });
  ASSERT_TRUE(menu->ShowMenu({120, 120}, current, {{account_, "me@x.org"}, {other, "someone.else@y.org"}, current}));
  act::Settle();
  // Rows are named "account:address". A row that is not found counts as one without a dot.
  const auto has_dot = [&](const ui::SenderEntry& sender) {
    auto* const row = menu->FindControl<ui::Box>(std::to_string(sender.account) + ":" + sender.address);
    return row && row->FindSubControl("icon_selected_dot")->IsVisible();
  };
  EXPECT_TRUE(has_dot(current));
  // The same address under the first account must not be marked as well.
  EXPECT_FALSE(has_dot({account_, "me@x.org"}));
  SaveScreen("senders");
  Click(menu, std::to_string(other) + ":someone.else@y.org");
  EXPECT_EQ(chosen, (ui::SenderEntry{other, "someone.else@y.org"}));
}

TEST_F(ComposePartsTest, AMentionAnswersOnceHoweverItIsClosed) {
  SaveRecent("Li Lei", "li.lei@x.org", 1);
  std::vector<std::string> answers;
  // Waits until the window has the focus, because the keys pressed next go to whatever window has
  // it.
  const auto open = [&] {
    auto* const window = ui::CreateAtMatchWindow(
        host_->GetHandle(), {150, 150}, {{"anna@x.org", "Anna"}, {"bo@x.org", "Bo"}},
        [&](const auto& contact) { answers.push_back(contact.Name + "|" + contact.Email); }, {});
    RunUntil([&] { return platform::GetFocusedWindow() == window->GetHandle(); });
    return window;
  };
  open();
  SaveScreen("mention");
  // One step down moves from Anna to Bo, and Return chooses him.
  act::Press(platform::kKeyDown);
  act::Press(platform::kKeyReturn);
  open();
  act::Type("li");
  auto* const list = FindOpen<ui::AtMatchWindow>()->FindControl<ui::ListBox>("match_list");
  // The search finishes later, and Return must wait for its result. Li Lei is not among the people
  // offered and comes from the recent contacts.
  ASSERT_TRUE(RunUntil([&] { return list->GetCount() == 2 && list->GetCurSel() == 1; }));
  act::Press(platform::kKeyReturn);
  open();
  act::Type("Nobody");
  // Escape returns what was typed as a name without an address: "Nobody|".
  act::Press(platform::kKeyEscape);
  open();
  // Nothing has been typed, so Backspace closes the window and both parts of the answer stay
  // empty. The four openings have then given exactly four answers.
  act::Press(platform::kKeyBackspace);
  EXPECT_THAT(answers, ElementsAre("Bo|bo@x.org", "Li Lei|li.lei@x.org", "Nobody|", "|"));
}

TEST_F(ComposePartsTest, PeopleBesideTheMailAreFoldedFoundAndAdded) {
  SaveRecent("Li Lei", "li.lei@x.org", 3);
  SaveRecent("Li Lei", "li@home.org", 2);
  SaveRecent("Wang", "wang@x.org", 1);
  // The cid is one ahead of the name: "u1" and "u2", the members of the group below, are Person 0
  // and Person 1. That leaves 9998 of the 10,000 without a group.
  for (int i = 0; i < 10'000; ++i) AddContact(i + 1, "Person " + std::to_string(i), {std::to_string(i) + "@many.org"});
  auto group = std::make_shared<qx::GroupInfo>();
  group->uid = "g";
  group->name = "Friends";
  group->cid = 20'000;
  group->members = {"u1", "u2"};
  cache::GetContactsCache()->AddGroups({group});

  std::vector<std::string> added;
  auto* const list = AddToHost(new ui::MailWriteContactList([&](const std::vector<ui::MWriteContact>& contacts) {
    for (const auto& contact : contacts) added.push_back(contact.address);
  }));
  list->SetMyself("me@x.org");
  list->Load();
  // Reads only the rows that can be seen, so a folded group counts as one row and the indexes
  // below shift when it is opened.
  const auto rows = [&] {
    std::vector<std::string> texts;
    for (ui::Control* element : list->GetVisibleElements()) {
      texts.push_back(static_cast<ui::Label*>(static_cast<ui::Box*>(element)->FindSubControl("name"))->GetText());
    }
    return texts;
  };
  ASSERT_TRUE(Becomes([&] { return rows().size(); }, testing::Gt(1)));
  EXPECT_THAT(rows(), ElementsAre("我自己", "最近联系人", "Li Lei", "li.lei@x.org", "li@home.org", "Wang",
                                  "Friends (2)", "未分组 (9998)"));
  const auto click = [&](size_t row) {
    // A failed ASSERT leaves only this lambda, not the test.
    ASSERT_LT(row, rows().size());
    Click(list->GetVisibleElements()[row]);
    act::Settle();
  };
  // Row 6 is the group. Its two members take rows 7 and 8 and push the people without a group to
  // row 9, which is opened next.
  click(6);
  const int64_t start = platform::TicksMs();
  click(9);
  // The time is only noted in the test report; no limit is checked.
  RecordProperty("unfold_ms", static_cast<int>(platform::TicksMs() - start));
  // Names are sorted as text, and Person 0 and Person 1 are in the group, so the first one here is
  // Person 10 and not Person 2.
  EXPECT_EQ(rows()[10], "Person 10");
  SavePicture(host_->GetHandle(), "people");
  // These are the user himself, the name Li Lei, his second address and Person 0. The name has two
  // addresses, and a click on it cannot tell which one is meant.
  for (const size_t row : {0, 2, 4, 7}) click(row);
  EXPECT_THAT(added, ElementsAre("me@x.org", "li@home.org", "0@many.org")) << "a name with several addresses adds none";

  added.clear();
  list->SetFocus();
  for (int i = 0; i < 3; ++i) act::Press(platform::kKeyDown);
  act::Press(platform::kKeyReturn);
  EXPECT_THAT(added, ElementsAre("li@home.org")) << "the name above is no stop, either";

  // The spaces around the text are ignored, and so is the case: " wa " finds Wang.
  list->Search(" wa ");
  ASSERT_TRUE(Becomes([&] { return rows().size(); }, 1));
  EXPECT_THAT(rows(), ElementsAre("Wang"));
  added.clear();
  list->Search("nobody");
  // The line that says nothing was found is also a single row. Waiting for one row would be
  // satisfied by the old result, so the test waits until the text changes.
  ASSERT_TRUE(RunUntil([&] { return rows()[0] != "Wang"; }));
  EXPECT_THAT(rows(), ElementsAre("没有找到联系人"));
  SavePicture(host_->GetHandle(), "nobody");
  // Neither the mouse nor the keys may take the message for a person.
  click(0);
  for (const int key : {platform::kKeyUp, platform::kKeyReturn}) act::Press(key);
  EXPECT_THAT(added, IsEmpty()) << "it is nobody to write to";
  list->Search("");
  ASSERT_TRUE(Becomes([&] { return rows().size(); }, testing::Gt(1)));
  list->RemoveRecent("li@home.org");
  // Li Lei has one address left and needs no rows below his name any more, so Wang moves up to row
  // 3, right behind him.
  EXPECT_EQ(rows()[3], "Wang");
}

}  // namespace
}  // namespace test
