#include "entity/signature.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/rich_edit.h"
#include "ui/signature/signature_edit_window.h"

namespace test {
namespace {

class SignatureCardTest : public WindowTest {
 protected:
  SignatureCardTest() {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  }
  void TearDown() override {
    // The windows go first, while the sessions and the settings are still there.
    WindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }
  // Its first template, also before the service has named any.
  ui::SignatureEditWindow* Edit(const std::string& id) {
    EXPECT_TRUE(ui::ShowSignatureEditWindow(host_->GetHandle(), account_, id, {}));
    EXPECT_TRUE(IsShown(ui::GetSignatureEditWindow(), "rchedt_name"));
    return ui::GetSignatureEditWindow();
  }

  ChannelServices services_;
  const int64_t account_ = AddAccount("anna@mail.example");
  HostWindow* const host_ = HostWindow::Open();
};

TEST_F(SignatureCardTest, WhileACardIsMadeNothingIsWrittenAndWhoeverQuitsWaits) {
  ui::SignatureEditWindow* const window = Edit("");
  auto* const name = window->FindControl<ui::RichEdit>("rchedt_name");
  name->SetText("Anna Berg");
  SavePicture(window->GetHandle(), "signature_card");
  // The peer keeps its next reply for this service until "let_go", so the checks below run while
  // the card is surely unfinished.
  services_.Order(R"({"do":"next","service":152,"held":true})");
  Click(window, "btn_ok");
  Click(window, "rchedt_name");
  // The edit ignores this typing, as the text must stay what the card is being made from.
  act::Type(" and what would be lost");
  EXPECT_EQ(name->GetText(), "Anna Berg");
  EXPECT_FALSE(window->FindControl("btn_ok")->IsEnabled());
  bool quits = false;
  // The callback is the permission to quit. It has to wait for the held reply, so that the card is
  // not lost.
  window->SaveBeforeQuit([&] { quits = true; });
  EXPECT_FALSE(quits);
  services_.Order(R"({"do":"let_go"})");
  ASSERT_TRUE(RunUntil([&] { return quits; }));
  const auto cards = cache::GetSignatureCache()->GetAllItems();
  ASSERT_EQ(cards.size(), 1U);
  EXPECT_TRUE(cards.front()->content.contains("Anna Berg"));

  ASSERT_TRUE(RunUntil([] { return !ui::GetSignatureEditWindow(); }));
  EXPECT_EQ(Edit(cards.front()->id)->FindControl<ui::RichEdit>("rchedt_name")->GetText(), "Anna Berg");

  // Another computer changes the same one.
  const auto theirs = entity::MakeHtmlSignature("theirs");
  // With the same id their version replaces the cached one, while the editor is still open on the
  // earlier content.
  theirs->id = cards.front()->id;
  cache::GetSignatureCache()->UpdateItems({theirs});
  ui::GetSignatureEditWindow()->FindControl<ui::RichEdit>("rchedt_name")->SetText("Anna Bergmann");
  Click(ui::GetSignatureEditWindow(), "btn_ok");
  // Saving over a changed signature adds a second one: theirs stays under its id, and this edit
  // becomes a new item.
  EXPECT_TRUE(Becomes([] { return cache::GetSignatureCache()->GetAllItems().size(); }, 2));
  EXPECT_EQ(cache::GetSignatureCache()->GetItem(theirs->id)->content, "theirs");
}

}  // namespace
}  // namespace test
