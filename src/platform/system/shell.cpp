#include "platform/system/shell.h"

#include <string.h>
#include <systemd/sd-bus.h>

#include <QtCore>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/bus.h"
#include "platform/system/process.h"

namespace platform {
namespace {

constexpr char kFileManager[] = "org.freedesktop.FileManager1";

// The command that opens an address, a file or a folder: a lean desktop lacks the first. `target` cannot be an option,
// it begins with "/" or a scheme. Empty: nothing here can.
std::vector<std::string> FindOpener(const std::string& target) {
  const std::vector<std::string> ways[] = {{"xdg-open", target}, {"gio", "open", target}, {"x-www-browser", target}};
  for (const std::vector<std::string>& way : ways) {
    if (HasProgram(way[0])) return way;
  }
  LOG(WARNING) << "No program here opens addresses.";
  return {};
}

// Blocks. False: no program is there for it.
bool OpenWell(const std::string& target) {
  // That is told soon; else the opener may live as long as the program that it has found.
  constexpr int64_t kNoProgramMs = 15000;
  std::vector<std::string> command = FindOpener(target);
  if (command.empty()) return false;
  // Where there is none, some desktops take a text browser: without a terminal it shows nothing, and reports success.
  const char* browser = getenv("BROWSER");
  if (!browser || !*browser) browser = "x-www-browser:firefox:chromium:google-chrome";
  command.insert(command.begin(), {"/usr/bin/env", std::string("BROWSER=") + browser});
  return StartProcessWell(command, kNoProgramMs);
}

bool OpenFolder(const std::string& path) {
  const std::vector<std::string> command = FindOpener(path);
  return !command.empty() && StartProcess(command) != 0;
}

QMimeType FindType(const std::string& extension) {
  return QMimeDatabase().mimeTypeForFile(QString::fromStdString("file" + extension), QMimeDatabase::MatchExtension);
}

// Programs and scripts, also those of other systems: some desktops start them in an emulator.
bool IsProgramType(const QMimeType& type) {
  static constexpr const char* kTypes[] = {
      "application/x-executable",     "application/x-desktop",     "application/x-java-archive",
      "application/x-java-jnlp-file", "application/x-msi",         "application/x-ms-dos-executable",
      "application/x-msdownload",     "application/x-ms-shortcut", "application/vnd.appimage"};
  return std::any_of(std::begin(kTypes), std::end(kTypes),
                     [&](const char* name) { return type.inherits(QLatin1String(name)); });
}

// Those that only a desktop with their interpreter knows.
bool IsProgramExtension(const std::string& extension) {
  static constexpr const char* kExtensions[] = {".bash", ".cmd", ".com", ".hta", ".ksh", ".lnk", ".php",
                                                ".pif",  ".ps1", ".pyw", ".pyz", ".reg", ".tcl", ".zsh"};
  return std::any_of(std::begin(kExtensions), std::end(kExtensions),
                     [&](const char* known) { return strcasecmp(extension.c_str(), known) == 0; });
}

// The desktop goes by the content, too, where the name tells it nothing.
bool BeginsAsProgram(std::string_view start) {
  return start.starts_with("\177ELF") || start.starts_with("#!") || start.starts_with("MZ") ||
         IsProgramType(QMimeDatabase().mimeTypeForData(QByteArray(start.data(), start.size())));
}

bool IsProgramFile(const std::string& path) {
  const std::string extension = ExtensionOf(path);
  const QMimeType type = FindType(extension);
  if (IsProgramType(type) || IsProgramExtension(extension)) return true;
  char start[512];
  File file;
  const int64_t count = file.Open(path, File::kRead) ? file.ReadAt(0, start, sizeof start) : -1;
  if (count < 0 || BeginsAsProgram({start, static_cast<size_t>(count)})) return true;
  // On foreign file systems every file may be executed: there the bit of a picture says nothing.
  const bool is_known = !type.isDefault() && type.name() != QLatin1String("text/plain");
  const std::optional<FileInfo> info = GetFileInfo(path);
  return !info || ((info->mode & 0111) != 0 && !is_known);
}

bool HasFileManager(sd_bus* bus) {
  char** names = nullptr;
  char** startable = nullptr;
  bool found = false;
  if (sd_bus_list_names(bus, &names, &startable) >= 0) {
    for (char** list : {names, startable}) {
      for (char** name = list; name && *name; free(*name++)) found |= strcmp(*name, kFileManager) == 0;
      free(list);
    }
  }
  return found;
}

// It may have to start first, so this takes its time.
bool SelectInFileManager(sd_bus* bus, const std::vector<std::string>& paths) {
  constexpr uint64_t kStartMicroseconds = 25'000'000;
  sd_bus_message* call = nullptr;
  if (sd_bus_message_new_method_call(bus, &call, kFileManager, "/org/freedesktop/FileManager1", kFileManager,
                                     "ShowItems") < 0) {
    return false;
  }
  sd_bus_message_open_container(call, 'a', "s");
  for (const std::string& path : paths) {
    const QByteArray url = "file://" + QByteArray::fromStdString(path).toPercentEncoding("/");
    sd_bus_message_append(call, "s", url.constData());
  }
  sd_bus_message_close_container(call);
  sd_bus_message_append(call, "s", "");
  sd_bus_error error = SD_BUS_ERROR_NULL;
  const int result = sd_bus_call(bus, call, kStartMicroseconds, &error, nullptr);
  if (result < 0) LOG(WARNING) << "The file manager refuses: " << (error.message ? error.message : strerror(-result));
  sd_bus_error_free(&error);
  sd_bus_message_unref(call);
  return result >= 0;
}

}  // namespace

bool OpenUrl(const std::string& url) {
  const std::string scheme = url.substr(0, url.find(':'));
  for (const char* allowed : {"http", "https", "mailto", "ftp"}) {
    if (strcasecmp(scheme.c_str(), allowed) == 0 && url.size() > scheme.size() + 1) return OpenWell(url);
  }
  LOG(WARNING) << "Refused to open an address of scheme " << scheme.substr(0, 20);
  return false;
}

bool OpenDocument(const std::string& path) {
  if (!path.starts_with('/') || !PathExists(path) || (!IsFolder(path) && IsProgramFile(path))) {
    LOG(WARNING) << "Refused to open " << path;
    return false;
  }
  return OpenWell(path);
}

bool ShowInFolder(const std::vector<std::string>& paths) {
  if (paths.empty() || !paths[0].starts_with('/') || !IsFolder(FolderOf(paths[0]))) {
    LOG(WARNING) << "There is no folder to show.";
    return false;
  }
  const std::string folder = FolderOf(paths[0]);
  std::shared_ptr<sd_bus> bus = OpenBus(BusKind::kUser);
  if (!bus || !HasFileManager(bus.get())) return OpenFolder(folder);
  return WorkerPool::Post([bus = std::move(bus), paths, folder] {
    if (!SelectInFileManager(bus.get(), paths)) OpenFolder(folder);
  });
}

std::string GetMimeType(const std::string& extension) {
  return FindType(extension).name().toStdString();
}

std::string GetExtension(const std::string& mime_type) {
  const QString suffix = QMimeDatabase().mimeTypeForName(QString::fromStdString(mime_type)).preferredSuffix();
  return suffix.isEmpty() ? "" : "." + suffix.toStdString();
}

std::string GetTypeName(const std::string& extension) {
  const QMimeType type = FindType(extension);
  return type.isDefault() ? "" : type.comment().toStdString();
}

}  // namespace platform
