/*
 * Gives engine tests an account, a mail and a way to wait for the database, none of which needs a
 * mail server.
 */
#pragma once

#include <memory>
#include <string>

#include "entity/account.h"
#include "entity/mail.h"
#include "tests/engine_harness/client.h"

namespace test {

// An IMAP account for tests that need no server.
inline int64_t AddOfflineAccount(Client* client, const std::string& email = "anna@example.org") {
  auto server = std::make_shared<entity::IMAPServerConfig>();
  server->host = "127.0.0.1";
  // Loopback and port 1 keep a connection attempt on this machine.
  server->port = 1;
  server->user = email;
  server->pass = "secret";
  entity::AccountInfo account;
  // Type and address stand in both meta and config, and the two have to agree.
  account.meta.type = account.config.Type = entity::kImap;
  account.meta.email = account.config.Email = email;
  account.config.IMAPServerConfig = server;
  return client->AddAccount(account);
}

// Builds the mail in memory and stores nothing. It gets no local id, so a test that needs one has
// to set it.
inline std::shared_ptr<entity::Mail> MakeIMAPMail(int64_t account, const std::string& subject) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_id = account;
  mail->meta->account_kind = entity::kImap;
  mail->meta->Subject = subject;
  mail->meta->Froms.mail = "anna@example.org";
  mail->meta->Tos = std::vector<entity::MailAddress>{{"Bert", "bert@example.com"}};
  mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
  return mail;
}

// Everything that was posted to QX_DB has run, and so have its replies.
inline void AwaitDatabase(Client* client) {
  const auto done = client->Expect<std::function<void()>>();
  // The empty task queues up behind earlier ones, and its reply ends the wait. This relies on both
  // queues keeping their order.
  shared::PostTaskAndReply(
      shared::QX_DB, [] {}, std::function<void()>(done));
  done.Wait();
}

}  // namespace test
