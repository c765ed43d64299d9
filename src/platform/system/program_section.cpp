/*
 * Reads a named section from a 64-bit ELF file without loading it. The header leads to the section
 * table, the table to the section that holds the names, and a name that matches to the text.
 * Whatever does not fit, from a short read to a size over the limit, gives "".
 */
#include <elf.h>

#include <cstring>

#include "platform/files/file.h"
#include "platform/system/process.h"
#include "platform/system/program_section.h"

namespace platform {
namespace {

constexpr int64_t kLongestText = 4096, kLongestNames = 1 << 20;

std::string ReadPiece(File& file, const Elf64_Shdr& section, int64_t most) {
  // SHT_NOBITS sections have a size but no bytes in the file. The size is checked before memory is
  // reserved for it.
  if (section.sh_type == SHT_NOBITS || section.sh_size > static_cast<uint64_t>(most) || section.sh_offset > INT64_MAX) {
    return {};
  }
  std::string data(section.sh_size, '\0');
  const int64_t size = static_cast<int64_t>(data.size());
  return file.ReadAt(static_cast<int64_t>(section.sh_offset), data.data(), size) == size ? data : "";
}

}  // namespace

std::string GetProgramVersion(const std::string& path) {
  return ReadProgramSection(path, ".qxversion");
}

std::string ReadProgramSection(const std::string& path, const char* name) {
  File file;
  Elf64_Ehdr header;
  if (!file.Open(path, File::kRead) || file.ReadAt(0, &header, sizeof header) != sizeof header ||
      memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 || header.e_ident[EI_CLASS] != ELFCLASS64 ||
      header.e_shentsize != sizeof(Elf64_Shdr) || header.e_shstrndx >= header.e_shnum || header.e_shoff > INT64_MAX) {
    return {};
  }
  std::vector<Elf64_Shdr> sections(header.e_shnum);
  const int64_t size = static_cast<int64_t>(sections.size() * sizeof(Elf64_Shdr));
  if (file.ReadAt(static_cast<int64_t>(header.e_shoff), sections.data(), size) != size) return {};
  const std::string names = ReadPiece(file, sections[header.e_shstrndx], kLongestNames);
  for (const Elf64_Shdr& section : sections) {
    // The string's own zero stops strcmp even if the section of names does not end in one.
    if (section.sh_name < names.size() && strcmp(names.c_str() + section.sh_name, name) == 0) {
      return ReadPiece(file, section, kLongestText).c_str();  // without the zeros that fill it up
    }
  }
  return {};
}

}  // namespace platform
