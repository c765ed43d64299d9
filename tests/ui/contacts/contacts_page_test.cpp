/*
 * Drives the contacts page of a main window the way a user would, with clicks, keys and typed
 * text, and checks the contact list, the card beside it and the group list. People are written to
 * storage as vCards first and the tab is opened afterwards, so the page starts from stored data.
 * The page catches up with its data later than the call that changed it, so the tests mostly poll
 * for a state before they go on. Changes from another device are imitated by writing to storage
 * directly and then passing the result to the contact views.
 */
#include "ui/contacts/contacts_page.h"

#include <gmock/gmock.h>

#include <latch>

#include "engine/contacts/group_factory.h"
#include "engine/contacts/sync_contact.h"
#include "entity/contact.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "ui/contacts/contact_edit_view.h"
#include "ui/contacts/contact_list.h"
#include "ui/framework/rich_edit.h"
#include "ui/msgbox/msg_box.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ContactsPageTest : public test::MainWindowTest {
 protected:
  // The account has to exist before a test body runs; the company test takes its id from the cache
  // as the first one.
  ContactsPageTest() { AddAccount("anna@example.org"); }

  using People = std::vector<std::pair<std::string, std::string>>;  // names and addresses
  // Writes the people as personal contacts in a single transaction on the database side. all_of
  // stops at the first card that fails and hands false to the transaction, which fails the
  // expectation. The address serves as the UID too, so later calls can name a person by address.
  // Names go into the card text unescaped, so keep characters with a meaning in vCards, such as
  // semicolons, out of them.
  void Save(const People& people) {
    EXPECT_TRUE(client_.OnDb([&] {
      auto* const storage = storage::ContactsStorage::GetInstance();
      return storage->ExecuteInTransaction([&] {
        return std::ranges::all_of(people, [&](const auto& one) {
          entity::VCard card{.AccountId = -1, .Type = entity::kPersonalContact};
          card.Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + one.second + "\r\nFN:" + one.first +
                     "\r\nEMAIL:" + one.second + "\r\nEND:VCARD\r\n";
          return storage->SaveContact(&card, false);
        });
      });
    }));
  }
  // Sets list_, so it has to run before GetShown, WaitFor or any direct use of the list.
  void OpenTab() {
    Open();
    test::Click(window_, "op_contact");
    list_ = static_cast<ui::ContactMetaList*>(window_->FindControl<ui::Box>("contact_list_box")->GetItemAt(0));
  }
  // Reads the texts of the rows on screen from top to bottom, letter headings included, so one
  // contact named Ann gives "A", "Ann". Search results carry their name in another label,
  // "search_name", and come without headings.
  std::vector<std::string> GetShown(const char* label = "display_name") const {
    std::vector<std::string> texts;
    for (ui::Control* row : list_->GetVisibleElements()) {
      texts.push_back(static_cast<ui::Label*>(static_cast<ui::Box*>(row)->FindSubControl(label))->GetText());
    }
    return texts;
  }
  // Polls until the rows match exactly, then compares once more with a matcher, so that a timeout
  // prints the rows that were really there. The result lets a caller stop its test with
  // ASSERT_TRUE.
  bool WaitFor(const std::vector<std::string>& rows, const char* label = "display_name") {
    const bool shown = test::RunUntil([&] { return GetShown(label) == rows; });
    EXPECT_THAT(GetShown(label), testing::ElementsAreArray(rows));
    return shown;
  }
  testing::AssertionResult WaitForCard(const std::string& name) {
    return test::Becomes([&] { return test::TextOf(window_, "re_name"); }, name);
  }
  void Search(const std::string& text) { window_->FindControl<ui::RichEdit>("re_search_contact")->SetText(text); }

  // Null until OpenTab; the window owns the control.
  ui::ContactMetaList* list_ = nullptr;
};

TEST_F(ContactsPageTest, AContactIsMadeFoundEditedPutIntoAGroupAndDeleted) {
  // "bob" is saved before "Bob" and "007" comes last, so the expected order below cannot simply be
  // the order of saving.
  Save({{"陈予安", "chen@example.com"},
        {"沈青禾", "qinghe@example.com"},
        {"石楠", "shinan@example.com"},
        {"bob", "b@example.com"},
        {"Bob", "a@example.com"},
        {"007", "bond@example.com"}});
  OpenTab();
  // Chinese names are filed by their pinyin: 陈 (chen) under C, then 沈 (shen) before 石 (shi) under
  // S. A name that starts with a digit goes under "#", after the letters.
  ASSERT_TRUE(WaitFor({"B", "Bob", "bob", "C", "陈予安", "S", "沈青禾", "石楠", "#", "007"}));
  ASSERT_TRUE(WaitForCard("Bob"));

  test::act::Press('N', {.ctrl = true});
  test::act::Type("林溪");
  test::act::Press(platform::kKeyReturn);
  ASSERT_TRUE(WaitFor({"B", "Bob", "bob", "C", "陈予安", "L", "林溪", "S", "沈青禾", "石楠", "#", "007"}));
  ASSERT_TRUE(test::Becomes([&] { return list_->GetSelection().size(); }, 1));
  EXPECT_EQ(list_->GetSelection()[0]->contact.Name, "林溪");
  EXPECT_EQ(test::TextOf(window_, "re_name"), "林溪");

  const struct {
    const char* text;
    std::vector<std::string> names;
  } searches[] = {{"qinghe", {"沈青禾"}}, {"sqh", {"沈青禾"}},           {"shi", {"石楠"}},
                  {"溪", {"林溪"}},       {"BO", {"Bob", "bob", "007"}}, {"%", {}}};
  for (const auto& search : searches) {
    Search(search.text);
    ASSERT_TRUE(WaitFor(search.names, "search_name")) << search.text;
  }
  EXPECT_TRUE(test::IsShown(window_, "box_placeholder"));
  Search("lin");
  ASSERT_TRUE(WaitFor({"林溪"}, "search_name"));
  ASSERT_TRUE(WaitForCard("林溪"));
  test::act::Settle();
  test::SavePicture(handle(), "contacts_search");
  window_->FindControl<ui::RichEdit>("re_name")->SetFocus();
  test::act::Press('A', {.ctrl = true});
  test::act::Type("安溪");
  // Taking the focus away ends the editing of the name before the search is cleared. The full list
  // then has to show the contact under A, no longer under L.
  window_->SetFocus(nullptr);
  test::Click(window_, "btn_clear_contact");
  ASSERT_TRUE(WaitFor({"A", "安溪", "B", "Bob", "bob", "C", "陈予安", "S", "沈青禾", "石楠", "#", "007"}));

  EXPECT_EQ(list_->GetSelection()[0]->contact.Name, "安溪");
  bool made = false;
  // Members are given by UID, which Save made equal to the address. The callback sets a local
  // flag, so the test waits for it before it relies on the group.
  qx::GroupFactory::CreateGroup("读书会", {"qinghe@example.com"},
                                [&](int64_t, const auto& group) { made = group != nullptr; });
  ASSERT_TRUE(test::RunUntil([&] { return made; }));
  test::act::Settle();
  test::SavePicture(handle(), "contacts_page");
  const int64_t group = cache::GetContactsCache()->GetAllGroups().at(0)->cid;
  qx::GroupFactory::SetMembers(group, {}, {list_->GetSelection()[0]->contact.Uid});
  auto* const groups = window_->FindControl<ui::ContactGroupList>("contact_group_list");
  ASSERT_TRUE(test::RunUntil([&] {
    const cache::ContactsCache* const cache = cache::GetContactsCache();
    return cache->GetGroupContactViews(cache->GetGroup(group)->uid).size() == 2;
  })) << "only then is the chosen contact among those that show";
  ASSERT_TRUE(test::Becomes([&] { return groups->GetVisibleElements().size(); }, 3));
  // The third row is the new group: choosing it leaves just its two members in the list.
  test::Click(groups->GetVisibleElements()[2]);
  ASSERT_TRUE(WaitFor({"A", "安溪", "S", "沈青禾"}));

  list_->SetFocus();
  test::act::Press(platform::kKeyDelete);
  auto* const box = test::FindOpen<ui::MsgBox>();
  ASSERT_TRUE(box);
  test::SavePicture(box->GetHandle(), "contacts_delete");
  test::act::Press(platform::kKeyReturn);
  // With 安溪 gone, the remaining member of the group is selected in turn and its card appears.
  ASSERT_TRUE(WaitFor({"S", "沈青禾"}));
  ASSERT_TRUE(WaitForCard("沈青禾"));
}

TEST_F(ContactsPageTest, WhatIsWrittenAboutSomebodyWhomAnotherDeviceDeletesIsKept) {
  Save({{"Ann", "ann@example.com"}, {"Bob", "bob@example.com"}});
  OpenTab();
  ASSERT_TRUE(WaitForCard("Ann"));
  // Deletes the selected contact in storage and then reports its id to the views as gone. The
  // selection is read at each call, because the second use below needs the id the contact has by
  // then.
  const auto delete_elsewhere = [&] {
    const std::vector<int64_t> gone = {list_->GetSelection().at(0)->contact.CID};
    client_.OnDb([&] { return storage::ContactsStorage::GetInstance()->DeleteContacts(gone, true); });
    qx::ContactFactory::UpdateContactViews(gone, {});
  };
  test::Click(window_, "re_note");
  test::act::Type("plays ");
  // The deletion arrives in the middle of a sentence. The half typed before it and the half typed
  // after it must end up in one note, and Ann must still be in the list once the focus leaves the
  // card.
  delete_elsewhere();
  test::act::Settle();
  test::act::Type("chess");
  test::Click(window_, "re_search_contact");
  ASSERT_TRUE(WaitFor({"A", "Ann", "B", "Bob"}));
  ASSERT_TRUE(test::Becomes([&] { return list_->GetSelection().size(); }, 1));
  EXPECT_EQ(list_->GetSelection()[0]->contact.Name, "Ann");
  EXPECT_EQ(test::TextOf(window_, "re_note"), "plays chess");

  // Who has not begun yet does not write about the next one.
  test::act::Settle();
  test::Click(window_, "re_note");
  delete_elsewhere();
  ASSERT_TRUE(WaitForCard("Bob"));
  test::act::Type("chess");
  // The note had the focus but no text when Ann vanished, so the card moves on to Bob, and the
  // keys pressed next must not land in Bob's note.
  EXPECT_EQ(test::TextOf(window_, "re_note"), "");
}

TEST_F(ContactsPageTest, WhatAnotherDeviceChangesShowsAsSoonAsTheUserLeavesTheCard) {
  Save({{"Ann", "ann@example.com"}});
  OpenTab();
  ASSERT_TRUE(WaitForCard("Ann"));
  const int64_t cid = list_->GetSelection().at(0)->contact.CID;
  std::latch read_on(1);
  // Replaces a piece of the stored vCard, saves it, reads the contact back and gives it to the
  // views. The text in from must occur in the card, since replace throws when find comes back with
  // npos. That is why each call starts from the name the previous one left: Ann, Anna, Anne,
  // Annie.
  const auto change_elsewhere = [&](const std::string& from, const std::string& to, bool reads_slowly = false) {
    qx::StoredContacts stored;
    client_.OnDb([&] {
      auto* const storage = storage::ContactsStorage::GetInstance();
      entity::VCard card;
      if (!storage->vcard_provider()->GetVCard(cid, &card)) return false;
      card.Raw.replace(card.Raw.find(from), from.size(), to);
      return storage->SaveContact(&card, false) && (qx::ReadStoredContact(cid, &stored), true);
    });
    // Holds up the database thread so that reads queued later have to wait while the user types.
    // It is posted after OnDb, which needs that thread itself. Until read_on is counted down,
    // nothing here may wait for the database or leave the test early, because the task refers to
    // the local latch.
    if (reads_slowly) shared::PostTaskToDb([&] { read_on.wait(); });
    qx::ContactFactory::UpdateContactViews({}, stored.contacts);
  };
  test::Click(window_, "re_note");
  change_elsewhere("FN:Ann", "FN:Anna");
  test::act::Settle();
  EXPECT_EQ(test::TextOf(window_, "re_name"), "Ann") << "the user may be about to write";
  test::Click(window_, "re_search_contact");
  EXPECT_TRUE(WaitForCard("Anna"));

  test::Click(window_, "re_note");
  test::act::Type("plays chess");
  // Both sides have changed the contact by now: the name elsewhere, the note here. Leaving the
  // card has to keep both.
  change_elsewhere("FN:Anna", "FN:Anne");
  test::Click(window_, "re_search_contact");
  EXPECT_TRUE(WaitForCard("Anne"));
  EXPECT_EQ(test::TextOf(window_, "re_note"), "plays chess");

  // What is typed while the change is being read stays, too.
  change_elsewhere("FN:Anne", "FN:Annie", true);
  test::Click(window_, "re_note");
  // Selects the old note so that typing replaces it. "plays " is written while the read is held up
  // and "go" after it, and together they must give "plays go".
  test::act::Press('A', {.ctrl = true});
  test::act::Type("plays ");
  read_on.count_down();
  test::act::Settle();
  test::act::Type("go");
  test::Click(window_, "re_search_contact");
  EXPECT_TRUE(WaitForCard("Annie"));
  EXPECT_EQ(test::TextOf(window_, "re_note"), "plays go");
}

TEST_F(ContactsPageTest, TheContactOfAnArrowKeyIsShownWhicheverKeyIsLetGoFirst) {
  Save({{"Ann", "a@example.com"}, {"Bob", "b@example.com"}});
  OpenTab();
  ASSERT_TRUE(WaitFor({"A", "Ann", "B", "Bob"}));
  ASSERT_TRUE(WaitForCard("Ann"));
  list_->SetFocus();
  // The events go straight to the window to fix their order: Shift down, arrow down, Shift up,
  // arrow up. The arrow is thus still held when Shift is released, and the card must follow to Bob
  // all the same.
  ui::Window& window = *window_;
  for (const int key : {platform::kKeyShift, platform::kKeyDown}) window.OnKey({.key = key});
  for (const int key : {platform::kKeyShift, platform::kKeyDown}) window.OnKey({.down = false, .key = key});
  EXPECT_TRUE(WaitForCard("Bob"));
}

TEST_F(ContactsPageTest, ACompanysPeopleShowByDepartmentAndBecomeOnesOwn) {
  const int64_t account = cache::GetAccountIds().at(0);
  cache::ChangeAccount(account, [](entity::AccountInfo* info) { info->config.Enterprise = true; });
  // Unlike Save, this stores an enterprise contact under the account itself. The parts of company
  // after the first semicolon are nested departments, so "山雀书店;编辑部;夜班" puts Ann two levels below
  // the company.
  const auto save = [&](const std::string& name, const std::string& company) {
    entity::VCard card{.AccountId = account, .Type = entity::kEnterpriseContact};
    card.Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + name + "\r\nFN:" + name + "\r\nORG:" + company +
               "\r\nEMAIL:" + name + "@shrike.example\r\nEND:VCARD\r\n";
    EXPECT_TRUE(client_.OnDb([&] { return storage::ContactsStorage::GetInstance()->SaveContact(&card, true); }));
  };
  save("周店长", "山雀书店");
  save("Ann", "山雀书店;编辑部;夜班");
  save("Bob", "山雀书店;编辑部");
  save("Cid", "山雀书店;发行部");
  Save({{"Dora", "dora@example.com"}});
  OpenTab();
  auto* const groups = window_->FindControl<ui::ContactGroupList>("contact_group_list");
  // Gives one text per visible row, name and count joined, such as "编辑部(1)". A department can be
  // found only while the level above it is open.
  const auto names = [&] {
    std::vector<std::string> texts;
    for (ui::Control* row : groups->GetVisibleElements()) {
      const auto text = [row](const char* label) {
        return static_cast<ui::Label*>(static_cast<ui::Box*>(row)->FindSubControl(label))->GetText();
      };
      texts.push_back(text("display_name") + text("label_count"));
    }
    return texts;
  };
  // Looks the row up by its full text and uses the same index among the visible rows, which works
  // because names() keeps their order. A failed ASSERT_NE leaves only this lambda, not the test.
  const auto click = [&](const std::string& name) {
    const std::vector<std::string> texts = names();
    const auto row = std::ranges::find(texts, name);
    ASSERT_NE(row, texts.end()) << testing::PrintToString(texts);
    test::Click(groups->GetVisibleElements()[row - texts.begin()]);
  };
  // The list at first holds only the user's own contacts, so the company's four people are absent.
  ASSERT_TRUE(WaitFor({"D", "Dora"}));
  ASSERT_TRUE(test::Becomes([&] { return std::ranges::count(names(), "山雀书店(4)"); }, 1));
  click("山雀书店(4)");
  ASSERT_TRUE(WaitFor({"A", "Ann", "B", "Bob", "C", "Cid", "Z", "周店长"}));
  // The company counts everybody below it, 4, but a department counts only those directly in it:
  // Bob is in 编辑部, while Ann belongs to 夜班 underneath.
  click("编辑部(1)");
  ASSERT_TRUE(WaitFor({"B", "Bob"}));
  ASSERT_TRUE(WaitForCard("Bob"));
  EXPECT_FALSE(test::IsShown(window_, "bb_del_contact"));
  test::act::Settle();
  test::SavePicture(handle(), "contacts_company");
  click("夜班(1)");
  ASSERT_TRUE(WaitFor({"A", "Ann"}));
  list_->SetFocus();
  // Company contacts cannot be deleted here: the button is hidden, and the key must not even bring
  // up the question.
  test::act::Press(platform::kKeyDelete);
  EXPECT_FALSE(test::FindOpen<ui::MsgBox>());
  click("山雀书店(4)");  // and closes it
  EXPECT_EQ(std::ranges::count(names(), "编辑部(1)"), 0);

  Search("ann");
  ASSERT_TRUE(WaitFor({"Ann"}, "search_name"));
  // Copying makes Ann one of the user's own contacts. Together with Dora that makes 2 local ones,
  // the number 所有联系人 must show.
  qx::GroupFactory::CopyContacts({list_->GetSelection().at(0)->contact.CID}, 0);
  ASSERT_TRUE(test::Becomes([&] { return cache::GetContactsCache()->GetLocalContactViews().size(); }, 2));
  Search("");
  ASSERT_TRUE(test::Becomes([&] { return std::ranges::count(names(), "所有联系人(2)"); }, 1));
  click("所有联系人(2)");
  ASSERT_TRUE(WaitFor({"A", "Ann", "D", "Dora"}));
}

TEST_F(ContactsPageTest, KeysAloneMakeAndFindAContact) {
  OpenTab();
  EXPECT_TRUE(list_->IsFocused()) << "also while nobody is in it";
  test::act::Press('N', {.ctrl = true});
  const auto type = [](int key, const char* text) {
    test::act::Press(key);
    test::act::Type(text);
  };
  test::act::Type("Zoe Winter");
  test::act::Press(platform::kKeyTab);
  // The first Tab reaches the company and this one the address. The Down key then opens room for a
  // second address, hence the two emails expected below.
  type(platform::kKeyTab, "zoe@example.com");
  type(platform::kKeyDown, "zoe@example.org");
  type(platform::kKeyTab, "0171 555");
  test::act::Press(platform::kKeyEscape);
  ASSERT_TRUE(test::RunUntil([&] { return list_->GetSelection().size() == 1 && list_->IsFocused(); }));
  EXPECT_TRUE(test::Becomes([&] { return list_->GetSelection()[0]->emails.size(); }, 2));

  window_->FindControl<ui::RichEdit>("re_search_contact")->SetFocus();
  test::act::Type("zw");
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window_, "box_placeholder"); }));
  test::act::Press(platform::kKeyEscape);
  EXPECT_TRUE(WaitFor({"Z", "Zoe Winter"}));
  // Escape here only ends the search; the window itself has to stay open.
  EXPECT_TRUE(platform::IsVisible(handle()));
}

TEST_F(ContactsPageTest, WhatIsTypedBehindTheNameIsTheCompany) {
  OpenTab();
  test::act::Press('N', {.ctrl = true});
  test::act::Type("Zoe");
  test::act::Press(platform::kKeyTab);
  test::act::Type("Frame");
  EXPECT_EQ(test::TextOf(window_, "rch_company"), "Frame");
  test::act::Press(platform::kKeyTab);
  test::act::Type("Light");
  test::act::Press(platform::kKeyEscape);
  // The second Tab led to the department, and once editing ends, the button shows company and
  // department joined by a slash.
  EXPECT_TRUE(test::Becomes([&] { return test::TextOf(window_, "btn_company"); }, "Frame / Light"));
}

TEST_F(ContactsPageTest, TheSearchLeadsToItsResultsAndBackToTheContactAmongAll) {
  // Five people for each of 26 letters and one more make 131, enough that "Xnn 1" lies far down
  // the full list. The addresses all contain an x, so the search below uses "xnn", which only
  // names can match.
  People people;
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    for (int i = 0; i < 5; ++i) {
      people.emplace_back(letter + std::string("nn ") + std::to_string(i), letter + std::to_string(i) + "@x.example");
    }
  }
  people.emplace_back("Jürgen Groß", "jg@x.example");
  Save(people);
  OpenTab();
  ASSERT_TRUE(WaitForCard("Ann 0"));
  window_->FindControl<ui::RichEdit>("re_search_contact")->SetFocus();
  // Search has to see through accents and ß: "jurgen" finds Jürgen, and "gross" finds Groß.
  test::act::Type("jurgen");
  ASSERT_TRUE(WaitFor({"Jürgen Groß"}, "search_name"));
  Search("gross");
  ASSERT_TRUE(WaitFor({"Jürgen Groß"}, "search_name"));
  Search("xnn");
  ASSERT_TRUE(WaitFor({"Xnn 0", "Xnn 1", "Xnn 2", "Xnn 3", "Xnn 4"}, "search_name"));
  // The first Down moves from the search field into the list, the second goes on from "Xnn 0" to
  // "Xnn 1".
  test::act::Press(platform::kKeyDown);
  EXPECT_TRUE(list_->IsFocused());
  test::act::Press(platform::kKeyDown);
  ASSERT_TRUE(WaitForCard("Xnn 1"));
  test::act::Press(platform::kKeyEscape);
  ASSERT_TRUE(test::Becomes([&] { return std::ranges::count(GetShown(), "Xnn 1"); }, 1));
  test::act::Settle();
  for (ui::Control* row : list_->GetVisibleElements()) {
    if (static_cast<ui::Label*>(static_cast<ui::Box*>(row)->FindSubControl("display_name"))->GetText() != "Xnn 1")
      continue;
    // Cuts the row down to the part inside the list. If that part is as high as the row, the
    // contact is fully in view and not cut off at an edge.
    const ui::Rect seen = platform::Intersect(row->GetPosWithScrollOffset(), list_->GetPos());
    EXPECT_EQ(seen.height(), row->GetHeight());
  }

  test::act::Press('A', {.ctrl = true});
  test::act::Press(platform::kKeyDelete);
  auto* const box = test::FindOpen<ui::MsgBox>();
  ASSERT_TRUE(box);
  EXPECT_EQ(test::TextOf(box, "subject"), "删除选中的131位联系人？");
}

TEST_F(ContactsPageTest, TenThousandContactsStayFluid) {
  constexpr int kContacts = 10'000;
  const char* const names[] = {"王", "李", "张", "刘", "陈", "杨", "赵", "黄", "周", "吴"};
  People people;
  for (int i = 0; i < kContacts; ++i) {
    // The last digit of i picks the first character and the tens digit the second, so each of the
    // 100 pairs occurs 100 times. The number at the end keeps names and addresses distinct.
    people.emplace_back(names[i % 10] + std::string(names[i / 10 % 10]) + std::to_string(i),
                        "u" + std::to_string(i) + "@example.com");
  }
  Save(people);
  OpenTab();
  ASSERT_TRUE(test::RunUntil([&] { return !list_->IsEmpty(); }, 60'000));
  test::act::Settle();
  // The list may hold controls only for a small part of the 10,000 contacts; one per contact would
  // fail here.
  EXPECT_LT(list_->GetCount(), 100);
  const auto measure = [](const std::function<void()>& run) {
    const int64_t begin = platform::NowMs();
    run();
    return static_cast<int>(platform::NowMs() - begin);
  };
  // The times are recorded as test properties and not compared with a limit, so slowness alone
  // fails the test only when a wait runs out.
  RecordProperty("scroll_100_ms", measure([&] {
                   for (int i = 1; i <= 100; ++i) list_->SetScrollPosY(i * 3000);
                   test::act::Settle();
                 }));
  EXPECT_TRUE(test::IsShown(window_, "float_letter_label"));
  test::SavePicture(handle(), "contacts_10000");
  auto* const groups = window_->FindControl<ui::ContactGroupList>("contact_search_list");
  // "w" fits 王 or 吴 in either place: 10,000 less the 8 × 8 × 100 names with neither gives 3600.
  // "u99" is in u99, u990 to u999 and u9900 to u9999, so 1 + 10 + 100 = 111. "wang" counts the
  // 1000 names that begin with 王, and "王李" is a single pair, 100.
  for (const auto& [text, found] : {std::pair("w", 3600), {"u99", 111}, {"wang", 1000}, {"王李", 100}}) {
    RecordProperty(std::string("search_") + text + "_ms", measure([&] {
                     Search(text);
                     EXPECT_TRUE(test::RunUntil([&] { return groups->GetSelected().count == found; })) << text;
                   }));
  }
  test::SavePicture(handle(), "contacts_10000_search");
}

}  // namespace
