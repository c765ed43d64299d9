/*
 * Drives the contact windows from input to storage. Typically a test stores vCards, has the cache
 * filled from them, acts on a window as a user would, and then compares the stored card text or
 * the cached groups. Storage is reached through client_.OnDb, while windows read and write in the
 * background, so results are awaited with RunUntil or Becomes before the next step relies on them.
 * Contacts and groups are both cards: a CID identifies the stored one, and groups list their
 * members by UID.
 */
#include <gmock/gmock.h>

#include "engine/contacts/contact_fields.h"
#include "engine/contacts/group_factory.h"
#include "entity/vcard.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/sql/connection.h"
#include "platform/window/offered_data.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/contacts/contact_edit_view.h"
#include "ui/contacts/contact_import_map_window.h"
#include "ui/contacts/contact_import_window.h"
#include "ui/contacts/contact_simple_window.h"
#include "ui/contacts/contact_window.h"
#include "ui/contacts/contacts_repair.h"
#include "ui/contacts/group_chooser.h"
#include "ui/contacts/group_members_window.h"
#include "ui/contacts/group_window.h"
#include "ui/editor/recipients/contact_edit.h"
#include "ui/editor/recipients/match_input_window.h"
#include "ui/toast/toast_window.h"

namespace {

using storage::ContactsStorage;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Holds what an edit could easily lose: an EMAIL that is no address, an ADR with a line break and
// no country, an ADR with nothing but a postal code, and a property the window has no field for.
constexpr char kCard[] =
    "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:shen\r\nFN:沈青禾\r\nN:沈;青禾;;;\r\nORG:北岸印厂;打样\r\nTITLE:设计\r\n"
    "EMAIL;TYPE=WORK:qinghe@beian-print.example\r\nEMAIL:old address\r\nTEL;TYPE=CELL:010-5550 0142\r\n"
    "ADR;TYPE=WORK:;;北岸路 6 号;上海;;200000;中国\r\nADR:;;Hill 1\\nBack "
    "door;;;10115;\r\nADR:;;;;;90000;\r\nX-PET:cat\r\n"
    "NOTE:下午两点以后回信最快。喜欢哑粉纸，不喜欢覆膜。\\n每年十一月底收下一年的日历稿。\r\nEND:VCARD\r\n";

class ContactWindowsTest : public test::WindowTest {
 protected:
  ContactWindowsTest() : account_(AddAccount("anna@example.org")), host_(test::HostWindow::Open()) {}

  // Rows without a visible "name" box are passed over. Null means that the member is not listed
  // yet, which callers poll for, since the list is filled after the window opens.
  static ui::Control* FindMember(ui::GroupMembersWindow* window, const std::string& name) {
    auto* const list = static_cast<ui::Box*>(window->FindControl<ui::Box>("contact_box")->GetItemAt(0));
    for (int i = 0; i < list->GetCount(); ++i) {
      auto* const box = static_cast<ui::CheckBox*>(static_cast<ui::Box*>(list->GetItemAt(i))->FindSubControl("name"));
      if (box && box->IsVisible() && box->GetText() == name) return box;
    }
    return nullptr;
  }

  // Writes to storage only; the cache learns of the card when it is loaded or updated. The
  // returned CID, filled in by the save, is what ReadCard and the windows take.
  int64_t SaveCard(const std::string& text) {
    entity::VCard card{.AccountId = -1, .Type = entity::kPersonalContact, .Raw = text};
    EXPECT_TRUE(client_.OnDb([&] { return ContactsStorage::GetInstance()->SaveContact(&card, true); }));
    return card.CID;
  }
  int64_t SaveContact(const std::string& name, const std::string& uid) {
    return SaveCard("BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + uid + "\r\nFN:" + name + "\r\nEMAIL:" + uid +
                    "@example.com\r\nEND:VCARD\r\n");
  }
  // Takes the raw text from storage, not the cached view, because properties without a field in
  // the windows can be checked only there.
  std::string ReadCard(int64_t cid) {
    entity::VCard card;
    client_.OnDb([&] { return ContactsStorage::GetInstance()->vcard_provider()->GetVCard(cid, &card); });
    return card.Raw;
  }
  // ASSERT_TRUE requires a function returning void, and when it fails it leaves only this helper;
  // the calling test goes on.
  static void LoadAddressBook() {
    bool done = false;
    qx::GroupFactory::CreateGroupAndContact([&] { done = true; });
    ASSERT_TRUE(test::RunUntil([&] { return done; }));
  }
  // Null as long as the cache has no group of that name, so it serves as a condition to wait for.
  // With two of the same name the first is returned.
  static qx::GroupInfoPtr FindGroup(const std::string& name) {
    for (const qx::GroupInfoPtr& group : cache::GetContactsCache()->GetAllGroups()) {
      if (group->name == name) return group;
    }
    return nullptr;
  }
  // Sets the text without keyboard or focus. Tests that depend on a field losing the focus use
  // act::Type and Click instead.
  static void Type(ui::Window* window, const char* field, const std::string& text) {
    window->FindControl<ui::RichEdit>(field)->SetText(text);
  }
  // Gives false if a window of this type is still open when the waiting ends, so callers assert on
  // it before they read what closing should have stored.
  template <class T>
  static bool WaitUntilClosed() {
    return test::RunUntil([] { return !test::FindOpen<T>(); });
  }

  // Members are initialised in the order of declaration, so the account exists before the host
  // window opens.
  const int64_t account_;
  test::HostWindow* const host_;
};

TEST_F(ContactWindowsTest, AnEditedContactKeepsWhatWasNotEdited) {
  const int64_t cid = SaveCard(kCard);
  LoadAddressBook();
  ui::ShowContactWindow(
      {.CID = cid, .AccountId = -1, .ContactType = entity::kPersonalContact, .email = "qinghe@beian-print.example"},
      true);
  auto* const window = test::FindOpen<ui::ContactWindow>();
  ASSERT_TRUE(window);
  // The card is loaded after the window opens. Typing before the name appears would race with the
  // loading.
  ASSERT_TRUE(test::Becomes([&] { return test::TextOf(window, "re_name"); }, "沈青禾"));
  // Both parts of ORG and the TITLE share one button, joined by " / ".
  EXPECT_EQ(test::TextOf(window, "btn_company"), "北岸印厂 / 打样 / 设计");
  EXPECT_TRUE(test::RunUntil([&] { return !window->FindControl("head_portrait")->GetBkImage().empty(); }));
  test::SavePicture(window->GetHandle(), "contact_window");

  Type(window, "rch_title", "主管");
  // The outer list has one entry for each kind of value, here 0 for mail and 2 for postal
  // addresses; the row counts within that kind, in the order of the card.
  const auto type_value = [&](int list, int row, const char* text) {
    auto* const rows = static_cast<ui::Box*>(window->FindControl<ui::Box>("multi_item")->GetItemAt(list));
    static_cast<ui::RichEdit*>(static_cast<ui::Box*>(rows->GetItemAt(row))->FindSubControl("re_text"))->SetText(text);
  };
  type_value(0, 0, "qinghe@");  // not an address any more, which is no reason to lose the one that was
  // The field shows country, city, postal code and street, the reverse of the card. The text must
  // be taken apart again into ";;北岸路 8 号;上海;;200000;中国", with the TYPE kept.
  type_value(2, 0, "中国 / 上海 / 200000 / 北岸路 8 号");
  // The line break in the street is shown as a space. Though only the house number changes, the
  // break must come back: "Hill 2\nBack door", not one line.
  type_value(2, 1, "10115 / Hill 2 Back door");
  test::Click(window, "btn_confirm");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactWindow>());
  const std::string card = ReadCard(cid);
  // Mixes lines that were edited with lines that were not touched; the mail address is in its old
  // form because the text typed over it was refused.
  for (const char* line : {"N:沈;青禾;;;", "TITLE:主管", "EMAIL;TYPE=WORK:qinghe@beian-print.example",
                           "EMAIL:old address", "ADR;TYPE=WORK:;;北岸路 8 号;上海;;200000;中国",
                           "ADR:;;Hill 2\\nBack door;;;10115;", "ADR:;;;;;90000;", "X-PET:cat"}) {
    EXPECT_THAT(card, HasSubstr(line));
  }
}

// Only the formatted name can be typed, but the card also holds it in parts. The new text is
// matched against the old parts: those found again stay where they were, and the changed rest goes
// to the part it replaces.
TEST_F(ContactWindowsTest, AnEditedNameKeepsItsParts) {
  LoadAddressBook();
  // Each entry has the old FN, the old N, the text typed and the N expected. With "Dr. Ada Byron
  // King", Augusta stays although it is not typed, because the old FN did not show it either; with
  // "Dr. Eve Byron Jr., M.D." the middle names go, because the old FN did. "王晴" keeps 晴 as the
  // given name, so 王 replaces 欧阳. "Countess" shares nothing with its parts, so "Lady Ada" becomes
  // the family name as a whole and Byron and Ada are dropped.
  for (const auto& [formatted, name, typed, expected] : std::vector<std::array<const char*, 4>>{
           {"沈青禾", "沈;青禾;;;", "沈青和", "沈;青和;;;"},
           {"欧阳晴", "欧阳;晴;;;", "王晴", "王;晴;;;"},
           {"Dr. Ada Byron", "Byron;Ada;Augusta;Dr.;", "Dr. Ada Byron King", "Byron King;Ada;Augusta;Dr.;"},
           {"Ada Augusta King Byron", "Byron;Ada;Augusta,King;;", "Eve Augusta King Byron", "Byron;Eve;Augusta,King;;"},
           {"Dr. Ada Augusta King Byron Jr., M.D.", "Byron;Ada;Augusta,King;Dr.;Jr.\\, M.D.", "Dr. Eve Byron Jr., M.D.",
            "Byron;Eve;;Dr.;Jr.\\, M.D."},
           {"Ada Byron, M.D.", "Byron;Ada;;;M.D.", "Ada Moss, M.D.", "Moss;Ada;;;M.D."},
           {"Ada Byron Jr., M.D.", "Byron;Ada;;;Jr.,M.D.", "Ada Eve Byron Jr., M.D.", "Byron;Ada Eve;;;Jr.,M.D."},
           {"Ada Byron (work)", "Byron;Ada;;;", "Ada Moss (work)", "Moss;Ada;;;"},
           {"王晴", "王;晴;;;", "王小晴", "王;小晴;;;"},
           {"Ada Byron", "Byron;Ada;;;", "Eve Moss", "Moss;Eve;;;"},
           {"Ada Byron", "Byron;Ada;;;", "Ada", "Ada;;;;"},
           {"Print shop", ";Print shop;;;", "Copy shop", ";Copy shop;;;"},
           {"Byron, Ada", "Byron;Ada;;;", "Moss, Eve", "Moss;Eve;;;"},
           {"Countess", "Byron;Ada;;;", "Lady Ada", "Lady Ada;;;;"}}) {
    const int64_t cid = SaveCard("BEGIN:VCARD\r\nVERSION:3.0\r\nUID:a\r\nFN:" + std::string(formatted) +
                                 "\r\nN:" + name + "\r\nEND:VCARD\r\n");
    ui::ShowContactWindow({.CID = cid, .AccountId = -1, .ContactType = entity::kPersonalContact, .email = "a@x"}, true);
    auto* const window = test::FindOpen<ui::ContactWindow>();
    ASSERT_TRUE(window && test::RunUntil([&] { return test::TextOf(window, "re_name") == formatted; }));
    Type(window, "re_name", typed);
    test::Click(window, "btn_confirm");
    ASSERT_TRUE(WaitUntilClosed<ui::ContactWindow>());
    // The line breaks on both sides matter: without the first, "N:" would also match inside "FN:",
    // and without the last, a longer line would pass.
    EXPECT_THAT(ReadCard(cid), HasSubstr("\r\nN:" + std::string(expected) + "\r\n")) << typed;
  }
}

TEST_F(ContactWindowsTest, TenThousandCardsAreImportedIntoAGroup) {
  constexpr int kCards = 10'000;
  std::string cards;
  for (int i = 0; i < kCards; ++i) {
    const std::string number = std::to_string(i);
    // The cards have no UID, yet a group refers to its members by UID, so the import has to give
    // each card a different one for the count below to come out.
    cards +=
        "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:联系人" + number + "\r\nEMAIL:c" + number + "@example.com\r\nEND:VCARD\r\n";
  }
  const std::string path = profile_.path() + "/all.vcf";
  ASSERT_TRUE(platform::WriteFile(path, cards));
  ui::ShowContactImportWindow(host_->GetHandle(), ui::ContactFileKind::kVCard);
  auto* const window = test::FindOpen<ui::ContactImportWindow>();
  ASSERT_TRUE(window);
  window->SetFiles({path});
  const int64_t start = platform::TicksMs();
  test::Click(window, "btn_ok");
  // Waits up to 60 seconds instead of the default time. The durations are only recorded in the
  // test report; no limit is checked apart from this one.
  ASSERT_TRUE(test::RunUntil([] { return !test::FindOpen<ui::ContactImportWindow>(); }, 60'000));
  RecordProperty("import_ms", static_cast<int>(platform::TicksMs() - start));
  // The group is named after the file, "all.vcf" without its ending.
  ASSERT_TRUE(FindGroup("all"));
  EXPECT_EQ(FindGroup("all")->members.size(), size_t{kCards});
  ui::ShowGroupMembersWindow(FindGroup("all"));
  auto* const members = test::FindOpen<ui::GroupMembersWindow>();
  ASSERT_TRUE(members);
  // Whoever is already in the group counts as chosen when the window opens, so all 10000 must be
  // selected without a click.
  EXPECT_TRUE(test::Becomes([&] { return test::TextOf(members, "lab_count"); }, "已选10000人"));
  // Counted from the same start as import_ms, so it includes the import.
  RecordProperty("members_ms", static_cast<int>(platform::TicksMs() - start));
}

// The view as the contacts page has it.
TEST_F(ContactWindowsTest, WhatIsTypedIsStoredWhenTheFocusLeavesItsFieldAndMakesOneContact) {
  LoadAddressBook();
  auto* const view = new ui::ContactEditView;
  static_cast<ui::Box*>(host_->GetRoot())->Add(view);
  std::vector<int64_t> selected;
  view->SetCreatedCallback([&](int64_t cid) { selected.push_back(cid); });
  view->LoadNew({.CID = -1, .AccountId = account_, .ContactType = entity::kPersonalContact});
  const auto contacts = [] { return cache::GetContactsCache()->GetLocalContactViews(); };
  // Looks the row up anew at each use. The first list holds mail addresses, the second phone
  // numbers; any name other than "email" leads to the second.
  const auto edit = [&](const char* list_item, int row) {
    auto* const lists = static_cast<ui::Box*>(view->FindSubControl("multi_item"));
    auto* const list = static_cast<ui::Box*>(lists->GetItemAt(std::string(list_item) == "email" ? 0 : 1));
    return static_cast<ui::Box*>(list->GetItemAt(row))->FindSubControl("re_text");
  };
  test::act::Settle();
  test::act::Type("Xu Nanqiao");
  test::Click(edit("email", 0));  // the name is being stored while the address is typed
  test::act::Type("xu@example.com");
  test::Click(edit("phone", 0));
  test::act::Type("555");
  test::Click(view->FindSubControl("re_note"));
  // The size is tested first, so that [0] is never read from an empty list. The address must end
  // up in the contact that the name created, not in a second one.
  ASSERT_TRUE(test::RunUntil([&] { return contacts().size() == 1 && contacts()[0]->emails.size() == 1; }));
  const int64_t cid = contacts()[0]->contact.CID;
  ASSERT_TRUE(test::RunUntil([&] { return ReadCard(cid).find("TEL:555") != std::string::npos; }));
  EXPECT_EQ(contacts().size(), 1u);
  // Name, address and phone number are stored one after the other, but the callback must report
  // the contact only once, at its creation.
  EXPECT_THAT(selected, ElementsAre(cid));

  // The user goes to another contact while a new one is still being stored, and has typed on.
  const entity::ContactView first = view->GetContact();
  view->LoadNew({.CID = -1, .AccountId = account_, .ContactType = entity::kPersonalContact, .Name = "Ann"});
  // Starts storing Ann. The note is set afterwards and without focus, so only the change to
  // another contact can cause it to be stored, and it must go to Ann's new card rather than make a
  // third contact or land in the first.
  view->Save();
  static_cast<ui::RichEdit*>(view->FindSubControl("re_note"))->SetText("plays chess");
  view->Load(first);
  ASSERT_TRUE(test::Becomes([&] { return contacts().size(); }, 2));
  // The comparison serves as an index: if entry 0 is the first contact it yields 1, otherwise 0,
  // so this is the other of the two in either order.
  const int64_t ann = contacts()[contacts()[0]->contact.CID == cid]->contact.CID;
  EXPECT_TRUE(test::RunUntil([&] { return ReadCard(ann).find("plays chess") != std::string::npos; }));
  ASSERT_TRUE(test::Becomes([&] { return test::TextOf(host_, "re_name"); }, "Xu Nanqiao"));
  EXPECT_EQ(contacts().size(), 2u);

  // An address that is none is shown as wrong, and not stored.
  test::Click(edit("email", 0));
  test::Hover(edit("email", 0));
  test::Click(view->FindSubControl("btn_add"));
  test::act::Settle();
  test::act::Type("xu at home");
  test::Click(view->FindSubControl("btn_company"));
  test::act::Settle();
  test::Hover(edit("email", 0));
  test::SavePicture(host_->GetHandle(), "contact_edit_states");
  // Row 1 is the one btn_add made; the error box belongs to the row, next to the edit field.
  EXPECT_TRUE(static_cast<ui::Box*>(edit("email", 1)->GetParent())->FindSubControl("box_error")->IsVisible());
  EXPECT_THAT(ReadCard(cid), Not(HasSubstr("at home")));
}

// As on a full disk.
TEST_F(ContactWindowsTest, WhatCannotBeStoredComesBackInAWindow) {
  const int64_t ann = SaveContact("Ann", "ann");
  LoadAddressBook();
  auto* const view = new ui::ContactEditView;
  static_cast<ui::Box*>(host_->GetRoot())->Add(view);
  platform::sql::Connection database;
  ASSERT_TRUE(database.Open(profile_ / "contacts.db"));
  // A second connection to the same file makes each INSERT into VCard fail. Reading still works,
  // so Ann can be loaded while the new contact cannot be stored.
  ASSERT_TRUE(database.Execute("CREATE TRIGGER stop BEFORE INSERT ON VCard BEGIN SELECT RAISE(ABORT, 'full'); END"));
  view->LoadNew({.CID = -1, .AccountId = account_, .ContactType = entity::kPersonalContact});
  static_cast<ui::RichEdit*>(view->FindSubControl("re_name"))->SetText("Xu Nanqiao");
  // Going to another contact makes the view store the new one. As that fails, the view must not
  // simply drop the text: it comes back in a window of its own, together with a toast.
  view->Load({.CID = ann, .AccountId = -1, .ContactType = entity::kPersonalContact, .email = "ann@example.com"});
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ui::ContactWindow>() && test::FindOpen<ui::ToastWindow>(); }));
  auto* const window = test::FindOpen<ui::ContactWindow>();
  EXPECT_EQ(test::TextOf(window, "re_name"), "Xu Nanqiao");
  test::act::Settle();
  test::SaveScreen("contact_not_saved");
  // With the trigger gone, the same window can store what it was handed. Ann and the new contact
  // make two.
  ASSERT_TRUE(database.Execute("DROP TRIGGER stop"));
  test::Click(window, "btn_confirm");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactWindow>());
  EXPECT_EQ(cache::GetContactsCache()->GetLocalContactViews().size(), 2u);
}

TEST_F(ContactWindowsTest, AStrangerIsAddedOnlyByTheButton) {
  ui::ShowContactSimpleWindow(host_->GetHandle(), account_, "林溪", "linxi@example.net");
  auto* const card = test::FindOpen<ui::ContactSimpleWindow>();
  ASSERT_TRUE(card);
  EXPECT_EQ(test::TextOf(card, "btn_view_contact"), "添加到联系人");
  test::act::Settle();
  test::SavePicture(card->GetHandle(), "contact_card");
  test::Click(card, "btn_view_contact");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactSimpleWindow>());
  auto* const window = test::FindOpen<ui::ContactWindow>();
  ASSERT_TRUE(window);
  EXPECT_EQ(test::TextOf(window, "title"), "添加联系人");

  // An empty name is allowed as long as there is an address; the name is then taken from the part
  // before the "@", here "linxi".
  Type(window, "re_name", "");
  auto* const view = static_cast<ui::ContactEditView*>(window->FindControl<ui::Box>("lbx_edit_view")->GetItemAt(0));
  // In the page, leaving a field stores the contact. In this window it must not: the CID stays at
  // 0 or below until btn_confirm is clicked.
  window->SetFocus(nullptr);
  test::act::Settle();
  EXPECT_LE(view->GetContact().CID, 0);
  test::SavePicture(window->GetHandle(), "contact_window_new");
  test::Click(window, "btn_confirm");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactWindow>());
  ASSERT_TRUE(test::RunUntil([] { return cache::GetContactsCache()->GetContactView("linxi@example.net") != nullptr; }));
  EXPECT_EQ(cache::GetContactsCache()->GetContactView("linxi@example.net")->Name, "linxi");
}

TEST_F(ContactWindowsTest, WhoeverHasNoUidJoinsAGroup) {
  // Without a UID there is nothing a group could refer to, so joining one requires the contact to
  // be given a UID first.
  SaveCard("BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Zoe\r\nN:;Zoe;;;\r\nEND:VCARD\r\n");
  LoadAddressBook();
  qx::GroupFactory::CreateGroup("Club", {}, {});
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("Club") != nullptr; }));
  ui::ShowGroupMembersWindow(FindGroup("Club"));
  auto* const members = test::FindOpen<ui::GroupMembersWindow>();
  ASSERT_TRUE(test::RunUntil([&] { return FindMember(members, "Zoe") != nullptr; }));
  test::Click(FindMember(members, "Zoe"));
  EXPECT_EQ(test::TextOf(members, "lab_count"), "已选1人");
  test::Click(members, "btn_gm_ok");
  EXPECT_TRUE(test::Becomes([] { return FindGroup("Club")->members.size(); }, 1));
}

TEST_F(ContactWindowsTest, GroupsAreMadeFilledAndLeft) {
  for (const auto& [name, uid] : {std::pair("陈予安", "chen"), {"何以宁", "he"}, {"Zoe", "zoe"}, {"007", "bond"}}) {
    SaveContact(name, uid);
  }
  LoadAddressBook();
  ui::ShowCreateGroupWindow(host_->GetHandle(), {}, true);
  auto* const window = test::FindOpen<ui::GroupWindow>();
  ASSERT_TRUE(window);
  // 21 characters, one more than allowed. They take 63 bytes in UTF-8, so the limit has to count
  // characters, not bytes.
  Type(window, "re_group", "一二三四五六七八九十一二三四五六七八九十一");
  test::Click(window, "btn_gw_ok");
  EXPECT_EQ(test::TextOf(window, "error_info"), "分组名称最多20个字");
  test::SavePicture(window->GetHandle(), "group_window");
  // The blanks around the name are cut off: the group is looked up below without them.
  Type(window, "re_group", " 读书会 ");
  test::Click(window, "btn_gw_ok");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ui::GroupMembersWindow>() != nullptr; }));

  auto* const members = test::FindOpen<ui::GroupMembersWindow>();
  const auto find = [&](const std::string& name) { return FindMember(members, name); };
  ASSERT_TRUE(test::RunUntil([&] { return find("Zoe") != nullptr; }));
  test::Click(find("Zoe"));
  test::Click(find("陈予安"));
  test::Click(find("何以宁"));
  // The second click on Zoe takes her out again, which leaves two of three.
  test::Click(find("Zoe"));
  EXPECT_EQ(test::TextOf(members, "lab_count"), "已选2人");
  test::SavePicture(members->GetHandle(), "group_members");
  test::Click(members, "btn_gm_ok");
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("读书会") && FindGroup("读书会")->members.size() == 2; }));
  EXPECT_THAT(FindGroup("读书会")->members, ElementsAre("chen", "he"));

  // The field lies low, so on a monitor whose work area ends not far below 730 a chooser opened
  // under it would stick out. "screen" is initialised from "field" and must come after it.
  const ui::Rect field{100, 700, 300, 730}, screen = platform::GetMonitorAt(field).work_area;
  ui::ShowGroupChooser(host_->GetHandle(), field, "chen");
  auto* const chooser = test::FindOpen<ui::GroupChooser>();
  ASSERT_TRUE(chooser);
  test::act::Settle();
  EXPECT_LE(chooser->GetPos(true).bottom, screen.bottom);
  // The group is ticked at the start because chen is in it, so this click takes chen out and
  // leaves "he".
  test::Click(chooser->FindControl<ui::Box>("group_list")->GetItemAt(0));
  test::SavePicture(chooser->GetHandle(), "group_chooser");
  test::Click(chooser, "btn_ok");
  ASSERT_TRUE(test::Becomes([] { return FindGroup("读书会")->members.size(); }, 1));
  EXPECT_THAT(FindGroup("读书会")->members, ElementsAre("he"));

  // Another client adds somebody while the user chooses.
  const int64_t group = FindGroup("读书会")->cid;
  // The lists are changes, not the full membership: the second names who leaves, the third who
  // joins. From {he} the first call makes {bond, he} and the next one {bond, zoe}; had either
  // replaced the whole group, bond would be lost.
  qx::GroupFactory::SetMembers(group, {}, {"bond"});
  qx::GroupFactory::SetMembers(group, {"he"}, {"zoe"});
  // zoe comes with the later change, so once she is there the earlier one has been applied too.
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("读书会")->members.contains("zoe"); }));
  EXPECT_THAT(FindGroup("读书会")->members, ElementsAre("bond", "zoe"));
}

TEST_F(ContactWindowsTest, WhatAnotherDeviceDeletesWhileItsWindowIsOpenIsThereAnew) {
  const int64_t ann = SaveContact("Ann", "ann");
  SaveContact("Zoe", "zoe");
  LoadAddressBook();
  // Removes the card from storage and then tells the cache, as contact and as group, since a CID
  // may stand for either. The same lambda therefore serves both kinds below.
  const auto delete_elsewhere = [&](int64_t cid) {
    client_.OnDb([&] { return ContactsStorage::GetInstance()->DeleteContacts({cid}, true); });
    qx::ContactFactory::UpdateContactViews({cid}, {});
    qx::ContactFactory::UpdateGroups({cid}, {});
  };
  ui::ShowContactWindow(
      {.CID = ann, .AccountId = -1, .ContactType = entity::kPersonalContact, .email = "ann@example.com"}, true);
  auto* const window = test::FindOpen<ui::ContactWindow>();
  ASSERT_TRUE(window && test::Becomes([&] { return test::TextOf(window, "re_name"); }, "Ann"));
  Type(window, "re_note", "plays chess");
  delete_elsewhere(ann);
  test::Click(window, "btn_confirm");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactWindow>());
  // Looked up by UID, because the card stored anew keeps "ann" but need not have the CID that was
  // deleted.
  const qx::ContactInfoPtr anew = cache::GetContactsCache()->GetContact("ann");
  ASSERT_TRUE(anew);
  EXPECT_THAT(ReadCard(anew->contact.CID), HasSubstr("NOTE:plays chess"));

  qx::GroupFactory::CreateGroup("Club", {"ann"});
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("Club") != nullptr; }));
  ui::ShowRenameGroupWindow(host_->GetHandle(), FindGroup("Club")->cid, "Club");
  // The group is gone before the new name is confirmed. Renaming must then create it again with
  // the members it had, not as an empty group.
  delete_elsewhere(FindGroup("Club")->cid);
  Type(test::FindOpen<ui::GroupWindow>(), "re_group", "Chess");
  test::Click(test::FindOpen<ui::GroupWindow>(), "btn_gw_ok");
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("Chess") != nullptr; }));
  EXPECT_THAT(FindGroup("Chess")->members, ElementsAre("ann"));

  ui::ShowGroupMembersWindow(FindGroup("Chess"));
  auto* const members = test::FindOpen<ui::GroupMembersWindow>();
  ASSERT_TRUE(members && test::RunUntil([&] { return FindMember(members, "Zoe") != nullptr; }));
  test::Click(FindMember(members, "Zoe"));
  // The same for the members window: ann, who was in the group before, and Zoe, who was just
  // chosen, must both be in the one made anew.
  delete_elsewhere(FindGroup("Chess")->cid);
  test::Click(members, "btn_gm_ok");
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("Chess") != nullptr; }));
  EXPECT_THAT(FindGroup("Chess")->members, ElementsAre("ann", "zoe"));
}

TEST_F(ContactWindowsTest, WhoeverWritesAMailIsOfferedTheGroupsAtOnce) {
  SaveContact("安溪", "ann");
  SaveCard(
      "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:g\r\nFN:读书会\r\nX-QX-ADDRESSBOOK-KIND:group\r\n"
      "X-QX-ADDRESSBOOK-MEMBER:ann\r\nEND:VCARD\r\n");
  // The callbacks are of no interest here, but the delegate is declared before the ContactEdit
  // that points to it, so that it is destroyed after it.
  struct Delegate : ui::ContactEditDelegate {
    void OnContactCountChanged(int, ui::RichEdit*) override {}
  } delegate;
  ui::ContactEdit recipients(&delegate);
  auto* const window = test::HostWindow::Open(R"(<VBox><RichEdit name="to" class="normal" height="30" /></VBox>)");
  auto* const to = window->FindControl<ui::RichEdit>("to");
  recipients.Attach(to);
  // LoadAddressBook is not called: the groups must turn up without it for somebody who has only a
  // recipient field open.
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("读书会") != nullptr; }));
  to->SetFocus();
  // The initials of 读书会 (du shu hui).
  test::act::Type("dsh");
  ASSERT_TRUE(test::RunUntil([] {
    const auto* const proposals = test::FindOpen<ui::MatchInputWindow>();
    return proposals && proposals->IsShown();
  }));
  test::act::Press(platform::kKeyReturn);
  ASSERT_TRUE(test::Becomes([&] { return recipients.GetContactCount(to); }, 1));
  // The chosen group is replaced by its members, so the recipient is ann's address and not the
  // group.
  EXPECT_EQ(recipients.GetContacts(to)[0].address, "ann@example.com");
}

// "wl" stands at the end of the group's initials, too.
TEST_F(ContactWindowsTest, AMailToOneDoesNotGoToAGroupThatOnlyHoldsTheLetters) {
  SaveContact("王磊", "wang");
  SaveContact("安溪", "ann");
  // The initials of 印刷与物流 are "ysywl", ending in "wl"; those of 安溪读书会 are "axdsh", beginning with
  // "axd". Both groups hold the same two members, so a wrongly chosen group shows in the count.
  for (const auto& [uid, name] : {std::pair("g", "印刷与物流"), {"h", "安溪读书会"}}) {
    SaveCard("BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + std::string(uid) + "\r\nFN:" + name +
             "\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:ann\r\n"
             "X-QX-ADDRESSBOOK-MEMBER:wang\r\nEND:VCARD\r\n");
  }
  struct Delegate : ui::ContactEditDelegate {
    void OnContactCountChanged(int, ui::RichEdit*) override {}
  } delegate;
  ui::ContactEdit recipients(&delegate);
  auto* const window = test::HostWindow::Open(R"(<VBox><RichEdit name="to" class="normal" height="30" /></VBox>)");
  auto* const to = window->FindControl<ui::RichEdit>("to");
  recipients.Attach(to);
  ASSERT_TRUE(test::RunUntil([] { return FindGroup("印刷与物流") != nullptr; }));
  to->SetFocus();
  // "wl" must give 王磊 alone, so 1; the group would give 2 at once. "axd" then takes the second
  // group, whose member wang is already a recipient, so only ann is added and the total is 2, not
  // 3.
  for (const auto& [typed, count] : {std::pair("wl", 1), {"axd", 2}}) {
    test::act::Type(typed);
    ASSERT_TRUE(test::RunUntil([] {
      const auto* const proposals = test::FindOpen<ui::MatchInputWindow>();
      return proposals && proposals->IsShown();
    }));
    test::act::Press(platform::kKeyReturn);
    ASSERT_TRUE(test::Becomes([&] { return recipients.GetContactCount(to); }, count)) << typed;
  }
}

TEST_F(ContactWindowsTest, ATableIsImportedAsItsColumnsSay) {
  EXPECT_THAT(ui::GuessContactFields({"Name", "Mobile", "E-mail", "Home Address"}), ElementsAre(1, 6, 5, 7));
  // A field is given to one column only: 公司 takes 2, so Company, which means the same, is left
  // with 0.
  EXPECT_THAT(ui::GuessContactFields({"First Name", "Last Name", "公司", "Company"}),
              ElementsAre(qx::kGivenNameField, qx::kFamilyNameField, 2, 0));

  // The second row has only a shoe size, for which there is no field. It must not become an empty
  // contact, so the group has one member.
  const std::string path = profile_.path() + "/书店.csv";
  ASSERT_TRUE(platform::WriteFile(path,
                                  "姓名,Email,城市,街道,Shoe size\r\n王一诺,yinuo@example.com,上海,北岸路6号,39\r\n"
                                  ",,,,40\r\n"));
  ui::ShowContactImportWindow(host_->GetHandle(), ui::ContactFileKind::kCsv);
  auto* const window = test::FindOpen<ui::ContactImportWindow>();
  ASSERT_TRUE(window);
  // Nothing can be imported before a file is chosen; SetFiles enables the button and proposes the
  // file's name as the group.
  EXPECT_FALSE(window->FindControl("btn_ok")->IsEnabled());
  window->SetFiles({path});
  EXPECT_EQ(test::TextOf(window, "btn_choose_group"), "书店");
  test::SavePicture(window->GetHandle(), "contact_import");
  test::Click(window, "btn_ok");
  // A table needs its columns assigned to fields first, so a second window comes in between. Its
  // guess is accepted unchanged here.
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ui::ContactImportMapWindow>() != nullptr; }));
  auto* const map = test::FindOpen<ui::ContactImportMapWindow>();
  test::act::Settle();
  test::SavePicture(map->GetHandle(), "contact_import_map");
  test::Click(map, "btn_ok");
  ASSERT_TRUE(WaitUntilClosed<ui::ContactImportWindow>());
  const qx::GroupInfoPtr group = FindGroup("书店");
  ASSERT_TRUE(group);
  const qx::ContactInfos members = cache::GetContactsCache()->GetGroupContactViews(group->uid);
  ASSERT_EQ(members.size(), 1u);
  // City and street both go to the street part, joined by a space in the order of their columns,
  // while the city part of ADR stays empty.
  EXPECT_THAT(ReadCard(members[0]->contact.CID), HasSubstr("ADR:;;上海 北岸路6号;;;;"));
}

TEST_F(ContactWindowsTest, CardsOfAnEarlierVersionAreReadAgainAndABrokenOneDoesNotHoldUpTheRest) {
  client_.OnDb([&] {
    auto* const provider = ContactsStorage::GetInstance()->vcard_provider();
    for (int i = 0; i < 600; ++i) {
      const std::string number = std::to_string(i);
      // ProcessFlag 0 marks the row as not processed yet. Row 3 also stays without any text, so
      // there is nothing in it to read.
      entity::VCard card{.AccountId = -1, .Type = entity::kPersonalContact, .ProcessFlag = 0};
      if (i != 3)
        card.Raw = "BEGIN:VCARD\r\nFN:a\r\nUID:u" + number + "\r\nEMAIL:" + number + "@a.example\r\nEND:VCARD";
      EXPECT_TRUE(provider->Save(&card));
    }
    // OnDb passes on what its callable returns, so the lambda has to return something even though
    // nobody looks at it.
    return true;
  });
  ui::ContactsRepair* const repair = ui::ContactsRepair::GetInstance();
  repair->Prepare();
  // Prepare finds out in the background whether there is work, so DoRepair is called only after
  // the pending state has shown.
  ASSERT_TRUE(test::RunUntil([&] { return repair->IsPending(); }));
  bool done = false;
  repair->DoRepair([&] { done = true; });
  ASSERT_TRUE(test::RunUntil([&] { return done; }));
  // The unreadable row must count as processed as well; otherwise the repair would be pending
  // again each time.
  EXPECT_FALSE(client_.OnDb([] { return ContactsStorage::GetInstance()->vcard_provider()->HasUnprocessedRows(); }));
  LoadAddressBook();
  // 600 cards without the empty one.
  EXPECT_EQ(cache::GetContactsCache()->GetLocalContactViews().size(), 599u);
}

}  // namespace
