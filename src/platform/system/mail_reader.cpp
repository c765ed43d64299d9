/*
 * Reads and changes the mail program that XFCE keeps in its helpers.rc, as one "MailReader=" line
 * among others. SetMailReader first writes a helper file that describes the program, then points
 * the line at it, and notes the earlier choice in the helper. ForgetMailReader reads that note to
 * put the earlier choice back, and deletes the helper afterwards. The other lines of helpers.rc
 * are kept.
 */
#include "platform/system/mail_reader.h"

#include <stdlib.h>

#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/key_file.h"

namespace platform {
namespace {

constexpr int64_t kMostBytes = 1 << 20;
constexpr std::string_view kKey = "MailReader=", kGroup = "Desktop Entry", kReplaced = "X-Replaced";

// The variable may list several names, so XFCE is looked for anywhere in it.
bool HasOwnChoice() {
  const char* const desktop = getenv("XDG_CURRENT_DESKTOP");
  return desktop && std::string_view(desktop).find("XFCE") != std::string_view::npos;
}

std::string GetChoiceFile() {
  return JoinPath(GetKnownFolder(KnownFolder::kConfig), "xfce4/helpers.rc");
}

std::string GetHelperFile(const std::string& name) {
  return JoinPath(GetKnownFolder(KnownFolder::kData), "xfce4/helpers/" + name + ".desktop");
}

// Where the line with the choice begins and ends; both the end of the text: there is none.
std::pair<size_t, size_t> FindChoice(const std::string& text) {
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    // The key has to stand at the very start of the line; the first such line counts.
    if (std::string_view(text).substr(start).starts_with(kKey)) return {start, end};
    start = end + 1;
  }
  return {text.size(), text.size()};
}

std::string ReadChoice() {
  const std::string text = PathExists(GetChoiceFile()) ? ReadFile(GetChoiceFile(), kMostBytes).value_or("") : "";
  const auto [start, end] = FindChoice(text);
  // For "MailReader=foo" the line is 0 to 14 and the key 11 long, which leaves 3 characters from
  // 11 on.
  return start == end ? "" : text.substr(start + kKey.size(), end - start - kKey.size());
}

bool WriteChoice(const std::string& name) {
  const std::string file = GetChoiceFile();
  std::string text;
  if (PathExists(file)) {
    const auto old = ReadFile(file, kMostBytes);
    if (!old) return false;  // or the other choices would be lost
    text = *old;
  }
  const auto [start, end] = FindChoice(text);
  // An appended line needs a break before it if the text lacks one at its end: "A=1" becomes
  // "A=1", then "MailReader=foo". A replaced line in the middle keeps the break that already
  // follows it.
  const std::string_view before = start == text.size() && !text.empty() && !text.ends_with('\n') ? "\n" : "";
  text.replace(start, end - start, std::string(before) + std::string(kKey) + name + (end == text.size() ? "\n" : ""));
  return CreateFolder(FolderOf(file)) && WriteFile(file, text);
}

}  // namespace

bool IsMailReader(const std::string& name) {
  if (!HasOwnChoice()) return true;
  return ReadChoice() == name;
}

// The program's command must not be empty, as its first part is taken as the binary.
bool SetMailReader(const std::string& name, const DesktopEntry& program) {
  if (!HasOwnChoice()) return true;
  const std::string file = GetHelperFile(name);
  const std::string before = ReadChoice();
  KeyFile helper;
  helper.Set(kGroup, "Version", "1.0");
  helper.Set(kGroup, "Type", "X-XFCE-Helper");
  helper.Set(kGroup, "Name", program.name);
  if (!program.icon.empty()) helper.Set(kGroup, "Icon", program.icon);
  helper.Set(kGroup, "X-XFCE-Category", "MailReader");
  helper.SetList(kGroup, "X-XFCE-Binaries", {program.command.front()});
  helper.SetList(kGroup, "X-XFCE-Commands", {"%B"});
  helper.SetList(kGroup, "X-XFCE-CommandsWithParameter", {"\"%B\" \"mailto:%s\""});
  // Kept for ForgetMailReader. The program's own name is left out, or it would later be put back
  // as its own predecessor.
  if (!before.empty() && before != name) helper.Set(kGroup, kReplaced, before);
  // The helper is saved before the choice, so a failed save leaves the old choice in force.
  return CreateFolder(FolderOf(file)) && helper.Save(file) && WriteChoice(name);
}

// Works on any desktop, unlike the other two. If the choice is another program by now, it is left
// alone and only the helper goes.
bool ForgetMailReader(const std::string& name) {
  KeyFile helper;
  // A missing helper leaves the object empty, and Get then returns "" as if nothing had been
  // replaced.
  helper.Load(GetHelperFile(name));
  if (const std::string before = helper.Get(kGroup, kReplaced); ReadChoice() == name && !before.empty()) {
    if (!WriteChoice(before)) return false;
  } else if (ReadChoice() == name) {
    std::string text = ReadFile(GetChoiceFile(), kMostBytes).value_or("");
    const auto [start, end] = FindChoice(text);
    // One more than the line's length, to take its line break along; erase stops at the end of the
    // text by itself.
    text.erase(start, end + 1 - start);
    if (!(text.empty() ? DeletePath(GetChoiceFile(), false) : WriteFile(GetChoiceFile(), text))) return false;
  }
  // Last, because the helper holds the name of the earlier choice: if a step above fails, the call
  // can be repeated.
  if (!DeletePath(GetHelperFile(name), false)) return false;
  const std::string choices = FolderOf(GetChoiceFile()), helpers = FolderOf(GetHelperFile(name));
  DeleteEmptyFolders(choices, choices);
  DeleteEmptyFolders(helpers, FolderOf(helpers));
  return true;
}

}  // namespace platform
