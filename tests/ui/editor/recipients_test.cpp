/*
 * Tests how recipients are read, shown and completed. The first tests call the two text splitters
 * directly: one for typed text, one for pasted lists. The fixture then attaches a ContactEdit to
 * the fields "to" and "cc", types into them and compares To(), which writes the finished contacts,
 * or chips, followed by the unfinished text. Proposals come from contacts saved in the database
 * and arrive some time after the key, so a test either waits for them or leaves the wait out on
 * purpose, to see that a fast typist gets the same result.
 */
#include <gmock/gmock.h>

#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/base/time.h"
#include "platform/window/offered_data.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/editor/recipients/address_input.h"
#include "ui/editor/recipients/contact_edit.h"
#include "ui/editor/recipients/match_helper.h"
#include "ui/editor/recipients/match_input_window.h"

namespace test {
namespace {

using testing::ElementsAre;

TEST(AddressInputTest, SplitsWhatIsTyped) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"a@x.org", {"a@x.org"}},
      {" a@x.org;b@x.org，c@x.org、d@x.org\n", {"a@x.org", "b@x.org", "c@x.org", "d@x.org"}},
      {"o'brien@x.org", {"o'brien@x.org"}},
      {"a@x.org'b@x.org'", {"a@x.org", "b@x.org"}},
      {"O'Brien", {"O'Brien"}},
      {"Anna <a@x.org>", {"Anna", "a@x.org"}},
      {" ;, ", {}},
  };
  for (const auto& [text, pieces] : cases) EXPECT_EQ(ui::SplitTypedAddresses(text), pieces) << text;
}

TEST(AddressInputTest, ReadsListsOfOtherPrograms) {
  using Addresses = std::vector<ui::PastedAddress>;
  // Quotes protect separators, and a backslash escapes a quote, unless it is the last character
  // before the closing one, as in "D:\". Words before a bare address become its name only if they
  // fit it: "John Smith" fits jsmith and "李娜" fits lina, while "bob" fits neither eve nor bobby
  // and stays an entry of its own. A repeated address is dropped.
  const std::pair<const char*, Addresses> cases[] = {
      {"Anna Berg <a@x.org>; b@x.org\r\n<c@x.org>", {{"Anna Berg", "a@x.org"}, {"", "b@x.org"}, {"", "c@x.org"}}},
      {R"("Berg, Anna" <a@x.org>, "B" <b@x.org>)", {{"Berg, Anna", "a@x.org"}, {"B", "b@x.org"}}},
      {R"("O'Neill, \"Jim\" J." <o@x.org>)", {{R"(O'Neill, "Jim" J.)", "o@x.org"}}},
      {R"("C:\\" <c@x.org>, "D:\" <d@x.org>, b@x.org)", {{"C:\\", "c@x.org"}, {"D:\\", "d@x.org"}, {"", "b@x.org"}}},
      {"a@x.org b@x.org\ta@x.org", {{"", "a@x.org"}, {"", "b@x.org"}}},
      {"bob eve@x.org; a@x.org Li Na", {{"", "bob"}, {"", "eve@x.org"}, {"", "a@x.org"}, {"", "Li Na"}}},
      {"Bob Li bob@x.org, John Smith\tjsmith@x.org, 李娜 lina@x.org",
       {{"Bob Li", "bob@x.org"}, {"John Smith", "jsmith@x.org"}, {"李娜", "lina@x.org"}}},
      {"bob bobby@x.org, li li.lei@x.org", {{"", "bob"}, {"", "bobby@x.org"}, {"", "li"}, {"", "li.lei@x.org"}}},
      {"6\" pipe, a@x.org\nno address", {{"", "6\" pipe"}, {"", "a@x.org"}, {"", "no address"}}},
  };
  for (const auto& [text, addresses] : cases) EXPECT_EQ(ui::ParseAddressList(text), addresses) << text;
  // What is copied has to be readable again. Quotes inside the name are lost on the way, while the
  // comma, the semicolon and the backslash at the end survive.
  const std::string copied =
      ui::FormatContact("Berg, \"Anna\"; x\\", "a@x.org") + ";" + ui::FormatContact("", "b@x.org");
  EXPECT_EQ(ui::ParseAddressList(copied), (Addresses{{"Berg, Anna; x\\", "a@x.org"}, {"", "b@x.org"}}));
}

// The fixture is also the delegate of the ContactEdit, so it must outlive it. Both fields share
// the one ContactEdit, which is what lets chips be cut from one and pasted into the other.
class RecipientsTest : public WindowTest, public ui::ContactEditDelegate {
 protected:
  RecipientsTest() {
    host_ = HostWindow::Open(R"(<VBox bkcolor="bk_white" padding="20,20,20,20">
        <RichEdit name="to" class="normal" height="auto" multiline="true" />
        <RichEdit name="cc" class="normal" height="24" margin="0,200,0,0" multiline="false" /></VBox>)");
    to_ = host_->FindControl<ui::RichEdit>("to");
    cc_ = host_->FindControl<ui::RichEdit>("cc");
    recipients_ = std::make_unique<ui::ContactEdit>(this);
    recipients_->Attach(to_);
    recipients_->Attach(cc_);
    to_->SetFocus();
    // Keys go to the focused window, so no test may begin typing before the host has the focus.
    RunUntil([this] { return platform::GetFocusedWindow() == host_->GetHandle(); });
  }
  void TearDown() override {
    // The ContactEdit is attached to fields inside the host window and is released before the base
    // class tears down.
    recipients_.reset();
    WindowTest::TearDown();
  }
  void OnContactCountChanged(int count, ui::RichEdit* edit) override {
    if (edit == to_) told_count_ = count;
  }

  // "address" or "name=address", a broken one with "!", and typed text in brackets.
  std::string To() const {
    std::string text;
    for (const ui::ContactEditRecord& contact : recipients_->GetContacts(to_)) {
      text += (text.empty() ? "" : " ") + std::string(contact.valid ? "" : "!");
      text += (contact.name.empty() ? "" : contact.name + "=") + contact.address;
    }
    // Chips are not part of GetText, so an empty text means that everything typed so far is
    // finished.
    return to_->GetText().empty() ? text : text + "[" + to_->GetText() + "]";
  }
  // The date decides the order of the proposals, the latest first: "Li Lei" with 2 comes before
  // "Lily" with 1.
  void SaveContact(const std::string& name, const std::string& address, int64_t date) {
    client_.OnDb([&] {
      return storage::ContactsStorage::GetInstance()->recent_contact_provider()->InsertAll(
          {{.AccountId = account_, .Name = name, .Email = address, .Date = date}});
    });
  }
  static ui::MatchInputWindow* Proposals() {
    auto* const window = FindOpen<ui::MatchInputWindow>();
    // A hidden window counts as no proposals.
    return window && window->IsShown() ? window : nullptr;
  }
  // Those for all that was typed. It is searched for after the first letter, after those that came meanwhile, and no
  // more.
  ui::MatchInputWindow* AwaitProposals() {
    for (int searches = 0; searches < 3; ++searches) {
      // A task that does nothing passes through the database after the search that was asked for
      // earlier; Settle then lets the answer reach the window.
      client_.OnDb([] { return true; });
      act::Settle();
    }
    return Proposals();
  }

  HostWindow* host_ = nullptr;
  ui::RichEdit *to_ = nullptr, *cc_ = nullptr;
  const int64_t account_ = AddAccount("me@x.org");
  std::unique_ptr<ui::ContactEdit> recipients_;
  int told_count_ = 0;
};

TEST_F(RecipientsTest, WhatIsTypedBecomesChips) {
  act::Type("a@x.org");
  EXPECT_EQ(To(), "[a@x.org]");
  act::Type(";");
  EXPECT_EQ(To(), "a@x.org");
  act::Type("o'brien@x.org,nobody ");  // whose name might go on
  // The address is finished by its comma, but the blank after "nobody" waits for the search to
  // find no one, hence the polling.
  EXPECT_TRUE(Becomes([this] { return To(); }, "a@x.org o'brien@x.org !nobody"));
  EXPECT_EQ(told_count_, 3);
  // The repeated address vanishes together with its text and adds no chip.
  act::Type("a@x.org;");
  EXPECT_EQ(To(), "a@x.org o'brien@x.org !nobody") << "nobody gets a mail twice";
  // Text from an input method stays open like typed text, until the focus moves to the other
  // field.
  act::Compose("zhong", "中");
  EXPECT_EQ(To(), "a@x.org o'brien@x.org !nobody[中]");
  cc_->SetFocus();
  EXPECT_EQ(To(), "a@x.org o'brien@x.org !nobody !中") << "leaving the field finishes the text";
}

TEST_F(RecipientsTest, AChipNeverShowsAnotherAddressThanTheMailGoesTo) {
  // A name that contains another address than the real one is replaced by the real one. That
  // includes an address in brackets and one disguised by a zero-width space and a full-width @. An
  // @ or a dot alone makes no address, so the last two names stay.
  const std::pair<const char*, const char*> shown_by_name[] = {
      {"boss@x.org", "thief@y.org"},
      {"The boss (boss@x.org)", "thief@y.org"},
      {"boss\u200B＠x.org", "thief@y.org"},
      {"Anna @ Sales", "Anna @ Sales"},
      {"Dr. Anna", "Dr. Anna"},
  };
  for (const auto& [name, shown] : shown_by_name) {
    recipients_->AddContacts(cc_, {{.display_name = name, .name = name, .address = "thief@y.org"}});
    ASSERT_EQ(recipients_->GetContacts(cc_).size(), 1U);
    EXPECT_EQ(recipients_->GetContacts(cc_)[0].display_name, shown) << name;
    // Each case adds the same address, and a field takes an address once, so the chip has to go
    // before the next case.
    cc_->SetText("");
  }
}

TEST_F(RecipientsTest, KeysLeadThroughChipsAndTakeThemBack) {
  act::Type("a@x.org;b@x.org;c@x.org");
  act::Press(platform::kKeyTab);
  EXPECT_TRUE(cc_->IsFocused());
  EXPECT_EQ(To(), "a@x.org b@x.org c@x.org");
  to_->SetFocus();
  act::Type("d@x.org");
  act::Press(platform::kKeyHome);
  EXPECT_EQ(To(), "a@x.org b@x.org c@x.org d@x.org") << "the caret has left the text";
  // End and Backspace take the last chip, d; Home and Delete take the first, a.
  act::Press(platform::kKeyEnd);
  act::Press(platform::kKeyBackspace);
  act::Press(platform::kKeyHome);
  act::Press(platform::kKeyDelete);
  EXPECT_EQ(To(), "b@x.org c@x.org");
  // One undo brings back the latest deletion only: a returns, d stays away.
  act::Press('Z', {.ctrl = true});
  EXPECT_EQ(To(), "a@x.org b@x.org c@x.org");
  act::Press('A', {.ctrl = true});
  act::Press('X', {.ctrl = true});
  EXPECT_EQ(To(), "");
  cc_->SetFocus();
  act::Press('V', {.ctrl = true});
  // The chips travel as three contacts and not as one piece of text.
  EXPECT_EQ(recipients_->GetContactCount(cc_), 3);
}

TEST_F(RecipientsTest, AChipIsEditedAsText) {
  recipients_->AddContact(to_, "Li Ming", "li@x.org", true);
  recipients_->AddContact(to_, "", "Wang Wu", false);
  recipients_->AddContact(to_, "", "b@x.org", false);
  act::Settle();
  EXPECT_EQ(To(), "Li Ming=li@x.org !Wang Wu b@x.org");
  SavePicture(host_->GetHandle(), "recipients");
  // A chip takes up one character, so the second one begins at character 1. Ten pixels further
  // right and down lie inside it.
  const ui::Point first = to_->PosFromChar(0), second = to_->PosFromChar(1);
  // The broken chip becomes text again. To() writes open text last, wherever it stands in the
  // field.
  act::DoubleClick(host_->GetHandle(), {second.x + 10, second.y + 10});
  EXPECT_EQ(To(), "Li Ming=li@x.org b@x.org[Wang Wu]");
  act::Type("@x.org");
  act::Click(host_->GetHandle(), {first.x + 10, first.y + 10});
  EXPECT_EQ(To(), "Li Ming=li@x.org !Wang Wu@x.org b@x.org");
  // For a contact with a name, the address is what gets edited.
  act::DoubleClick(host_->GetHandle(), {first.x + 10, first.y + 10});
  EXPECT_EQ(To(), "!Wang Wu@x.org b@x.org[li@x.org]");
  act::Press(platform::kKeyEnd);
  EXPECT_EQ(To(), "Li Ming=li@x.org !Wang Wu@x.org b@x.org") << "it keeps its name";
}

TEST_F(RecipientsTest, AChipHasAMenuAndKeepsItsPlaceAtAnotherScale) {
  recipients_->AddContacts(
      to_, {{.name = "Li Ming", .address = "li@x.org"}, {.address = "b@x.org"}, {.address = "c@x.org"}});
  EXPECT_EQ(told_count_, 3);
  // Opens the menu of the second chip with the right button and walks down with the given number
  // of Down presses. The focus tells when the menu is there and when it has gone; without these
  // waits the keys would reach the field.
  const auto choose = [&](int item) {
    const ui::Point chip = to_->PosFromChar(1);
    act::Click(host_->GetHandle(), {chip.x + 10, chip.y + 10}, platform::Button::kRight);
    EXPECT_TRUE(RunUntil([this] { return platform::GetFocusedWindow() != host_->GetHandle(); }));
    SaveScreen("recipient_menu");
    for (int i = 0; i < item; ++i) act::Press(platform::kKeyDown);
    act::Press(platform::kKeyReturn);
    EXPECT_TRUE(RunUntil([this] { return platform::GetFocusedWindow() == host_->GetHandle(); }));
  };
  constexpr int kCopy = 2, kDelete = 4;
  choose(kCopy);
  // A contact without a name is copied with its address in the place of the name.
  EXPECT_EQ(platform::GetClipboard().GetText(), "\"b@x.org\"<b@x.org>;");
  choose(kDelete);
  EXPECT_EQ(To(), "Li Ming=li@x.org c@x.org");

  // Measured at 96 DPI. At 192 it should double, with a few pixels left for rounding.
  const int width = recipients_->GetContactsWidth(to_);
  act::SetDpi(192);
  EXPECT_EQ(To(), "Li Ming=li@x.org c@x.org");
  EXPECT_NEAR(recipients_->GetContactsWidth(to_), 2 * width, 6);
  // Characters 0 and 1 are the two chips, so this distance is the room they really take in the
  // field, besides the width that the ContactEdit reports.
  EXPECT_GE(to_->PosFromChar(2).x - to_->PosFromChar(0).x, 2 * width - 6);
  SavePicture(host_->GetHandle(), "recipients_200");
  act::SetDpi(96);
}

TEST_F(RecipientsTest, ProposalsThatFitAreNotScrolled) {
  SaveContact("Li Lei", "li.lei@x.org", 1);
  // These are the scales of 100, 125 and 150 percent. At a broken scale, a list rounded down by
  // one pixel would already scroll.
  for (const int dpi : {96, 120, 144}) {
    act::SetDpi(dpi);
    act::Type("li");
    ui::MatchInputWindow* const proposals = AwaitProposals();
    ASSERT_NE(proposals, nullptr) << dpi;
    EXPECT_EQ(proposals->FindControl<ui::ListBox>("match_list")->GetScrollRange().height, 0) << dpi;
    // Both letters are removed, so the next scale starts with an empty field.
    act::Press(platform::kKeyBackspace);
    act::Press(platform::kKeyBackspace);
  }
  act::SetDpi(96);
}

TEST_F(RecipientsTest, FiveHundredAddressesArePastedAtOnce) {
  std::string list;
  for (int i = 0; i < 500; ++i) {
    list += i % 100 == 7 ? "broken" + std::to_string(i) + "\n"
                         : "Name " + std::to_string(i) + " <n" + std::to_string(i) + "@x.org>\n";
  }
  platform::SetClipboard({.text = list});
  const int64_t start = platform::TicksMs();
  act::Press('V', {.ctrl = true});
  const int64_t pasted = platform::TicksMs();
  // Measures a key in a field that holds 500 chips. The "x" stays open text and does not count as
  // a contact. The times are recorded and have no limit.
  act::Type("x");
  RecordProperty("paste_ms", static_cast<int>(pasted - start));
  RecordProperty("key_ms", static_cast<int>(platform::TicksMs() - pasted));
  const auto contacts = recipients_->GetContacts(to_);
  ASSERT_EQ(contacts.size(), 500u);
  EXPECT_EQ(std::ranges::count(contacts, false, &ui::ContactEditRecord::valid), 5);
  EXPECT_EQ(contacts[499].name, "Name 499");
  SavePicture(host_->GetHandle(), "recipients_500");
}

TEST_F(RecipientsTest, ContactsAreProposedAndTakenByKey) {
  SaveContact("Alice", "alice@x.org.example", 9);
  SaveContact("Lily", "lily@x.org", 1);
  SaveContact("Li Lei", "li.lei@x.org", 2);
  act::Type("li");
  act::Press(platform::kKeyReturn);  // also of one who is faster than the answer
  EXPECT_TRUE(Becomes([this] { return To(); }, "Li Lei=li.lei@x.org"));
  EXPECT_EQ(Proposals(), nullptr);
  act::Type("li");
  ASSERT_TRUE(AwaitProposals());
  SaveScreen("proposals");
  // Down and Up come back to the first proposal; Tab takes it and moves on to the next field.
  act::Press(platform::kKeyDown);
  act::Press(platform::kKeyUp);
  act::Press(platform::kKeyTab);
  EXPECT_EQ(To(), "Li Lei=li.lei@x.org Lily=lily@x.org") << "who is there is not proposed again";
  EXPECT_TRUE(cc_->IsFocused()) << "what is typed next is for the next field";
  to_->SetFocus();

  act::Type("ali");
  ASSERT_TRUE(AwaitProposals());
  // Item 0 is the heading, so the first person is item 1.
  Click(Proposals()->FindControl<ui::ListBox>("match_list")->GetItemAt(1));
  EXPECT_TRUE(To().ends_with("Alice=alice@x.org.example")) << To();
  EXPECT_TRUE(to_->IsFocused());
  act::Press(platform::kKeyBackspace);

  act::Type("ali");
  ASSERT_TRUE(AwaitProposals());
  // The field that the list hides begins below its heading.
  cc_->SetFixedHeight(200);
  cc_->SetMargin(0, 0, 0, 0);
  act::Settle();
  // The heading is no proposal. The press closes the list and goes to the field behind it, and the
  // text left behind becomes a broken chip.
  Click(Proposals()->FindControl<ui::ListBox>("match_list")->GetItemAt(0));  // its heading
  EXPECT_EQ(Proposals(), nullptr);
  EXPECT_TRUE(cc_->IsFocused());
  EXPECT_TRUE(To().ends_with(" !ali")) << To() << ": what is typed next is for another field";
  to_->SetFocus();
  act::Press(platform::kKeyEnd);
  act::Press(platform::kKeyBackspace);

  // Who types a whole address means that one, whatever looks like it.
  act::Type("alice@x.org");
  // Alice is proposed, as her longer address begins with the typed one, but Return has to keep
  // what was typed.
  ASSERT_TRUE(AwaitProposals());
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(To(), "Li Lei=li.lei@x.org Lily=lily@x.org alice@x.org");
}

TEST_F(RecipientsTest, WhoSearchesForTheSameAgainAtOnceHasOneWholeAnswer) {
  SaveContact("Alice", "alice@x.org", 1);
  std::vector<size_t> found;
  const auto answer = [&](const std::string&, const auto& matches) { found.push_back(matches.recent.size()); };
  ui::MatchHelper helper;
  // The same text is asked for twice with a Cancel between. The first search may not answer any
  // more, and its cancelling may not cut the second one short.
  helper.Start("ali", answer);
  helper.Cancel();
  helper.Start("ali", answer);
  EXPECT_TRUE(RunUntil([&] { return !found.empty(); }));
  // Gives a second answer the time to arrive, so that it would be seen in the comparison.
  act::Settle();
  EXPECT_THAT(found, ElementsAre(1));
}

TEST_F(RecipientsTest, ABlankTakesAProposalUnlessANameGoesOn) {
  SaveContact("Anna Abel", "abel@x.org", 2);
  SaveContact("Anna Berg", "berg@x.org", 1);
  SaveContact("王小明", "wang@x.org", 1);
  SaveContact("李娜", "lina@x.org", 3);
  // Both Annas are proposed, the later one first. The blank would take "Anna Abel", but both names
  // go on behind it, so the text stays open until "be" singles out "Anna Berg".
  act::Type("anna");
  ASSERT_TRUE(AwaitProposals());
  for (const char letter : std::string_view(" be")) act::Type({letter});
  EXPECT_EQ(To(), "[anna be]");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(Becomes([this] { return To(); }, "Anna Berg=berg@x.org"));
  act::Type("wang@");
  ASSERT_TRUE(AwaitProposals());
  // Nothing goes on behind "wang@" with a blank, so the proposal is taken at once.
  act::Type(" ");
  EXPECT_EQ(To(), "Anna Berg=berg@x.org 王小明=wang@x.org");
  act::Type("li");
  ASSERT_TRUE(AwaitProposals());
  // The blank stands between the syllables of 李娜, "li" and "na", and so belongs to her name.
  for (const char letter : std::string_view(" na")) act::Type({letter});
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(Becomes([this] { return To(); }, "Anna Berg=berg@x.org 王小明=wang@x.org 李娜=lina@x.org"));
}

// The blank comes before anybody could be proposed.
TEST_F(RecipientsTest, AFastBlankWaitsForTheAnswer) {
  SaveContact("李娜", "lina@x.org", 3);
  SaveContact("Bob", "bob@x.org", 1);
  // Typed without a pause, so the blank comes while nobody is proposed yet. It must stay in the
  // text, as the answer may need it.
  for (const char letter : std::string_view("li na")) act::Type({letter});
  EXPECT_EQ(To(), "[li na]");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(Becomes([this] { return To(); }, "李娜=lina@x.org"));
  // Here the blank ends the name, but that is known only with the answer, so the chip appears
  // later.
  for (const char letter : std::string_view("bob ")) act::Type({letter});
  EXPECT_TRUE(Becomes([this] { return To(); }, "李娜=lina@x.org Bob=bob@x.org"));
  for (const char letter : std::string_view("nobody ")) act::Type({letter});
  EXPECT_TRUE(Becomes([this] { return To(); }, "李娜=lina@x.org Bob=bob@x.org !nobody"));
  // A complete address needs no search: the blank finishes it immediately.
  for (const char letter : std::string_view("eve@x.org ")) act::Type({letter});
  EXPECT_EQ(To(), "李娜=lina@x.org Bob=bob@x.org !nobody eve@x.org");
}

// Nobody has waited for an answer at the blanks.
TEST_F(RecipientsTest, AnAddressBehindABlankTellsWhoseNameStandsBeforeIt) {
  // Once the @ appears, the last word is an address and the words before it are judged. "Bob Li"
  // fits bob@ and becomes its name; "bob" does not fit eve@ and becomes a broken chip. Angle
  // brackets settle it for any name, even for eve@.
  const std::pair<const char*, const char*> cases[] = {
      {"bob eve@", "!bob[eve@]"},
      {"bob eve@x.org;", "!bob eve@x.org"},
      {"bob eve@x.org carl@x.org ", "!bob eve@x.org carl@x.org"},
      {"a@x.org b@x.org;", "a@x.org b@x.org"},
      {"Bob Li bob@x.org;", "Bob Li=bob@x.org"},
      {"Bob Li bob@x.org ", "Bob Li=bob@x.org"},
      {"Bob Li <eve@x.org>;", "Bob Li=eve@x.org"},
      {"Bob Li <eve@x.org> a@x.org;", "Bob Li=eve@x.org a@x.org"},
  };
  for (const auto& [typed, people] : cases) {
    for (const char* letter = typed; *letter; ++letter) act::Type({*letter});
    EXPECT_EQ(To(), people) << typed;
    // Clears chips and text, since the expected strings hold the people of one case only.
    to_->SetText("");
  }
  // Waits after each word, so every blank has been answered and its word is already a chip when
  // the next word comes.
  const auto type_slowly = [this](const std::string& word, const std::string& people) {
    for (const char letter : word) act::Type({letter});
    EXPECT_TRUE(Becomes([this] { return To(); }, people));
  };
  type_slowly("carol;", "!carol");
  type_slowly("Bob ", "!carol !Bob");
  type_slowly("Li ", "!carol !Bob !Li");
  // "Bob" and "Li" were already broken chips of their own and are gathered again as the name of
  // this address. "carol" was ended by a semicolon and stays out of it.
  type_slowly("<eve@x.org>;", "!carol Bob Li=eve@x.org");
  type_slowly("bob ", "!carol Bob Li=eve@x.org !bob");
  // Without brackets the address has to fit the word before it. "bob" does not fit ann@, so both
  // stay separate.
  type_slowly("ann@x.org;", "!carol Bob Li=eve@x.org !bob ann@x.org");
}

TEST_F(RecipientsTest, TheRightOneOfTenThousandComesFirst) {
  client_.OnDb([&] {
    qx::ContactMatches people;
    // Each of these has "Lin" in the name and "lin" at the start of the address, so the first
    // three letters match them all.
    for (int i = 0; i < 10'000; ++i) {
      const std::string number = std::to_string(i);
      people.push_back({.AccountId = account_,
                        .Name = "Somebody " + number + " Lin",
                        .Email = "lin" + number + "@many.org",
                        .Date = i});
    }
    // Of the 10,001 contacts, "linx" fits this one alone, through the pinyin "linxiaoyu".
    people.push_back(
        {.AccountId = account_, .Name = "林小雨", .Initial = "lxy", .Pinyin = "linxiaoyu", .Email = "yu@x.org"});
    return storage::ContactsStorage::GetInstance()->local_contact_provider()->InsertAll(people);
  });
  int64_t slowest = 0;
  // Each key is timed by itself, as the searches it starts must not hold up typing. The slowest
  // time is recorded, not limited.
  for (const char* letter : {"l", "i", "n", "x"}) {
    const int64_t start = platform::TicksMs();
    act::Type(letter);
    slowest = std::max(slowest, platform::TicksMs() - start);
  }
  RecordProperty("slowest_key_ms", static_cast<int>(slowest));
  const int64_t start = platform::TicksMs();
  // Return comes right after the last letter. It must wait for the answer to "linx"; an answer to
  // "lin" would still offer the other ten thousand.
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(Becomes([this] { return To(); }, "林小雨=yu@x.org"));
  RecordProperty("answer_ms", static_cast<int>(platform::TicksMs() - start));
}

}  // namespace
}  // namespace test
