/*
 * Drives the mail template and signature services through a client on a temporary profile, then
 * checks what is left when that client is gone and what a deletion leaves in storage. Changes go
 * in through the services. They are read back either from the caches, after a reload, or as raw
 * rows from the provider through the client's OnDb. A client has to exist before a service is
 * called.
 */
#include "engine/cloud/cloud_data_services.h"

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/main_storage.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

std::shared_ptr<const cloud::MailTemplate> MakeTemplate(const std::string& id, const std::string& name) {
  const auto one = std::make_shared<cloud::MailTemplate>();
  one->uid = id;
  one->name = name;
  one->tos = {{"Bert", "bert@example.com"}};
  one->subject = "Minutes";
  one->showOneRcpt = true;
  one->content = "<p>" + name + "</p>";
  return one;
}

// Of the templates in the cache: "name subject first-recipient content".
std::string Describe() {
  // Items are joined without a separator, so a template too many lengthens the text and fails the
  // comparison; at(0) throws for one without recipients.
  std::string text;
  for (const auto& one : cache::GetMailTemplateCache(0)->GetAllItems()) {
    text += one->name + " " + one->subject + (one->showOneRcpt ? " each " : " ") + one->tos.at(0).mail + one->content;
  }
  return text;
}

// Nothing relies on the reloads being done when they return: RunUntil waits until both caches
// report ready. Assert on the result before reading a cache.
bool Load() {
  SignatureService::Reload();
  MailTemplateService::Reload(0);
  return test::RunUntil(
      [] { return cache::GetMailTemplateCache(0)->IsReady() && cache::GetSignatureCache()->IsReady(); });
}

TEST(CloudDataServicesTest, WhatIsKeptOutlivesTheClient) {
  const test::TemporaryFolder profile;
  const auto signature = entity::MakeHtmlSignature("<b>Anna</b>");
  {
    // The inner scope destroys this client before the second one opens the same profile, so the
    // later checks can't be met from memory.
    test::Client client(profile.path());
    MailTemplateService::CreateMailTemplates({MakeTemplate("1", "First"), MakeTemplate("2", "Second")});
    MailTemplateService::UpdateMailTemplates({MakeTemplate("2", "Later")});
    MailTemplateService::DeleteMailTemplates({"1"});
    SignatureService::CreateSignatures({signature});
  }
  test::Client client(profile.path());
  ASSERT_TRUE(Load());
  EXPECT_EQ(Describe(), "Later Minutes each bert@example.com<p>Later</p>");
  ASSERT_TRUE(cache::GetSignatureCache()->GetItem(signature->id));
  EXPECT_EQ(cache::GetSignatureCache()->GetItem(signature->id)->content, "<b>Anna</b>");
  EXPECT_TRUE(cache::GetMailTemplateCache(0)->HasPendingChanges()) << "the cloud does not know them yet";
}

// Else the next synchronisation would bring it back.
TEST(CloudDataServicesTest, ADeletedOneIsRememberedAsLongAsTheCloudHasIt) {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  const auto provider = [] { return storage::MainStorage::GetInstance()->mail_template_provider(0); };
  // The tag marks a template that the cloud already has. Its row must survive update and deletion
  // with status 5 and the same tag.
  const entity::CloudRow row{.UID = "1", .Etag = "tag", .Status = 1, .Meta = R"({"name":"Old"})", .Content = "<p>Old"};
  ASSERT_TRUE(client.OnDb([&] { return provider()->Save({row}); }));
  MailTemplateService::UpdateMailTemplates({MakeTemplate("1", "New")});
  MailTemplateService::DeleteMailTemplates({"1"});
  std::vector<entity::CloudRow> rows;
  ASSERT_TRUE(client.OnDb([&] { return provider()->GetByStatus({5}, &rows); }));
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].Etag, "tag");

  cache::GetAppCloudCache()->SetBinding(1, {.openid = "anna"});  // an upload may have arrived whose answer was lost
  // This one never got a tag, yet with a binding its row is kept too, so the rows of status 5 grow
  // from one to two.
  MailTemplateService::CreateMailTemplates({MakeTemplate("2", "New")});
  MailTemplateService::DeleteMailTemplates({"2"});
  ASSERT_TRUE(client.OnDb([&] { return provider()->GetByStatus({5}, &rows); }));
  EXPECT_EQ(rows.size(), 2u);
  ASSERT_TRUE(Load());
  EXPECT_TRUE(cache::GetMailTemplateCache(0)->GetAllItems().empty());
}

}  // namespace
}  // namespace qx
