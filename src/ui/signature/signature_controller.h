#pragma once

#include <functional>
#include <memory>
#include <string>

#include "entity/signature.h"

namespace ui {

using SignaturePtr = std::shared_ptr<const cloud::Signature>;

// What the user does to his signatures: in the cache, in the store, and told to the observers. UI thread.
class SignatureController {
 public:
  // Writes `html` into the signature of this id; "", or one that is gone meanwhile: into a new one. Answers the id that
  // the text has now: one that was taken over from elsewhere is not changed but replaced, with all accounts that use
  // it. "": it could not be stored, and nothing has changed.
  using Saved = std::function<void(const std::string& id)>;
  static void SaveSignature(const std::string& id, const std::string& html, Saved done);
  static void SaveCard(const std::string& id, const entity::SignatureAvatar& card, Saved done);  // with its text
  static void DeleteSignature(const std::string& id);
  static bool IsFull();  // no more may be made

  // Of the account that keeps the signature for this one.
  static std::string GetAccountSignature(int64_t account);  // "": none
  static void SetAccountSignature(int64_t account, const std::string& id);
};

}  // namespace ui
