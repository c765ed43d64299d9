/*
 * Asks the server which mails of a list it still has in their folders. Run sorts the places by
 * folder; DoAsk takes a batch from the front, waits for the folder's turn and sends it; DidAsk
 * files the answer and calls DoAsk again until no places are left. All steps share the members, so
 * one run must end before the next begins.
 */
#include "engine/exchange/mail_finder.h"

#include <algorithm>

#include "engine/exchange/exchange_account.h"

namespace qx {

bool MailFinder::CanAsk(int64_t account) {
  const as::ServerPtr server = GetExchangeServer(account);
  return server && (server->supported_command & as::kItemOperations);
}

void MailFinder::Run(int64_t account, std::vector<storage::ServerPlace> places, Callback done) {
  account_ = account;
  places_ = std::move(places);
  // DoAsk batches only neighbours of one folder: B, A, B would take three requests, A, B, B takes
  // two.
  std::ranges::stable_sort(places_, {}, &storage::ServerPlace::mailbox);
  answer_ = {};
  done_ = std::move(done);
  DoAsk();
}

// Each folder in its turn: else it could get other ids meanwhile.
void MailFinder::DoAsk() {
  constexpr size_t kMostAtOnce = 25;
  if (places_.empty()) {
    const Callback done = done_;  // it may delete this
    return done(nullptr, Answer(answer_));
  }
  const std::string folder = places_.front().mailbox;
  as::FindMailsRequestSerializer command;
  command.folder_id = folder;
  std::vector<storage::ServerPlace> asked;
  // 60 mails of one folder go as 25, 25 and 10.
  while (!places_.empty() && places_.front().mailbox == folder && asked.size() < kMostAtOnce) {
    command.mail_ids.push_back(places_.front().remote_id);
    asked.push_back(std::move(places_.front()));
    places_.erase(places_.begin());
  }
  AccountTurns::GetInstance()->Wait(account_, {folder}, false, weak_.Bind([=, this](AccountTurns::Turn turn) {
    turn_ = std::move(turn);
    command_.Run(
        account_, command,
        weak_.Bind([=, this](const std::shared_ptr<as::FindMailsResponse>& response, const shared::ErrorPtr& error) {
          // Given up before DidAsk, which may at once wait for a turn in the same folder.
          turn_.reset();
          if (!error) return DidAsk(asked, *response);
          const Callback done = done_;
          // Drops what earlier batches have answered.
          done(error, {});
        }));
  }));
}

void MailFinder::DidAsk(const std::vector<storage::ServerPlace>& asked, const as::FindMailsResponse& response) {
  for (const storage::ServerPlace& place : asked) {
    // An id in neither set ends up in neither list.
    if (response.missing.contains(place.remote_id)) answer_.missing.push_back(place);
    if (response.found.contains(place.remote_id)) answer_.found.push_back(place);
  }
  DoAsk();
}

}  // namespace qx
