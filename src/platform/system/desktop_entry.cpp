/*
 * Turns desktop entry files into DesktopEntry and back, with KeyFile doing the reading and saving.
 * The command is the part that needs care: JoinCommand makes one line of its words and
 * SplitCommand undoes this, so a change to the quoting in one needs its match in the other.
 */
#include "platform/system/desktop_entry.h"

#include <sys/stat.h>

#include "platform/base/log.h"
#include "platform/system/key_file.h"

namespace platform {
namespace {

constexpr std::string_view kGroup = "Desktop Entry";

// "%u", "%F" and their like, which the desktop replaces.
bool IsFieldCode(std::string_view word) {
  return word.size() == 2 && word[0] == '%' && word[1] != '%';
}

// For example, the words "/opt/my app/run", "50%" and "%u" become "/opt/my app/run" 50%% %u, where
// only the first has quotes in the line.
std::string JoinCommand(const std::vector<std::string>& command) {
  std::string line;
  for (const std::string& word : command) {
    if (!line.empty()) line += ' ';
    // Has to stay bare: with its percent sign doubled it would be plain text.
    if (IsFieldCode(word)) {
      line += word;
      continue;
    }
    // An empty word needs quotes, too, or it would vanish from the line.
    const bool quoted = word.empty() || word.find_first_of(" \t\n\"'\\><~|&;$*?#()`") != std::string::npos;
    if (quoted) line += '"';
    for (char c : word) {
      // These four also call for quotes above, so a backslash is written only between quotes.
      if (std::string_view("\"`$\\").find(c) != std::string_view::npos) line += '\\';
      if (c == '%') line += '%';
      line += c;
    }
    if (quoted) line += '"';
  }
  return line;
}

std::vector<std::string> SplitCommand(std::string_view line) {
  std::vector<std::string> command;
  std::string word;
  bool in_word = false, quoted = false;
  for (size_t i = 0; i <= line.size(); ++i) {
    const char c = i < line.size() ? line[i] : ' ';
    // The step past the end closes the last word, even if a quote is still open.
    if (i == line.size() || (!quoted && (c == ' ' || c == '\t'))) {
      if (in_word) command.push_back(std::exchange(word, {}));
      in_word = false;
      continue;
    }
    // Kept apart from `word`, so that a pair of quotes with nothing in it still gives an empty
    // word.
    in_word = true;
    if (c == '"') {
      quoted = !quoted;
    } else if (i + 1 < line.size() && (c == '\\' || (c == '%' && line[i + 1] == '%'))) {
      // The second character is taken as it is: an escaped quote does not end the quoting, and
      // "%%" becomes "%". "%u" does not come here and keeps both characters.
      word += line[++i];
    } else {
      word += c;
    }
  }
  return command;
}

}  // namespace

std::optional<DesktopEntry> ReadDesktopEntry(const std::string& path) {
  KeyFile file;
  if (!file.Load(path)) return {};
  DesktopEntry entry;
  entry.name = file.Get(kGroup, "Name");
  entry.comment = file.Get(kGroup, "Comment");
  entry.icon = file.Get(kGroup, "Icon");
  entry.command = SplitCommand(file.Get(kGroup, "Exec"));
  entry.mime_types = file.GetList(kGroup, "MimeType");
  entry.categories = file.GetList(kGroup, "Categories");
  entry.window_class = file.Get(kGroup, "StartupWMClass");
  // Only the exact word "true" counts; anything else is false.
  entry.no_display = file.Get(kGroup, "NoDisplay") == "true";
  entry.hidden = file.Get(kGroup, "Hidden") == "true";
  return entry;
}

bool WriteDesktopEntry(const std::string& path, const DesktopEntry& entry, bool executable) {
  // Starts empty and does not load what is at `path`, so keys for which DesktopEntry has no field
  // are not carried over.
  KeyFile file;
  file.Set(kGroup, "Type", "Application");
  file.Set(kGroup, "Name", entry.name);
  if (!entry.comment.empty()) file.Set(kGroup, "Comment", entry.comment);
  if (!entry.icon.empty()) file.Set(kGroup, "Icon", entry.icon);
  file.Set(kGroup, "Exec", JoinCommand(entry.command));
  if (!entry.mime_types.empty()) file.SetList(kGroup, "MimeType", entry.mime_types);
  if (!entry.categories.empty()) file.SetList(kGroup, "Categories", entry.categories);
  if (!entry.window_class.empty()) file.Set(kGroup, "StartupWMClass", entry.window_class);
  if (entry.no_display) file.Set(kGroup, "NoDisplay", "true");
  if (entry.hidden) file.Set(kGroup, "Hidden", "true");
  if (!file.Save(path)) return false;
  // The file is already saved by now and stays if this fails.
  if (executable && chmod(path.c_str(), 0700) != 0) {
    PLOG(ERROR) << "Make " << path << " executable";
    return false;
  }
  return true;
}

}  // namespace platform
