// The fonts of this machine, found by family name.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace kvn::kernel::fonts {

struct FontFile {
  std::string path;
  int index = 0;  // of the face within the file
  std::string postscript_name{};
};

// The font that stands in where a family is missing, or everywhere when it is always to be used.
inline constexpr char kUsualDefaultFont[] = "Myriad Pro";
void SetDefaultFontName(const std::string& family);
void SetUseDefaultFontName(bool always);

// Folders searched besides those of the system.
void SetFontDirectories(const std::vector<std::string>& folders);
void SetResourceFontDirectory(const std::string& folder);  // one more, whatever the others are

bool LoadFonts();  // false when there is no font at all
void RemoveAllFonts();

// The English name of a family known under a localised one.
std::optional<std::string> FindEnglishFontName(const std::string& local_name);

// The file of exactly this family; nothing when it isn't here.
std::optional<FontFile> FindFont(const std::string& family, bool bold = false, bool italic = false);
// This family, else the default, else what the system thinks nearest; nothing only when there is no font at all.
std::optional<FontFile> FindFontOrSubstitute(const std::string& family, bool bold = false, bool italic = false);

// The file of a font by its PostScript name, full name or family, all without blanks: "DejaVuSans-Bold",
// "DejaVuSansBold".
std::optional<FontFile> FindFontByPlainName(const std::string& name);
// A font with outlines that has the character, as near to the family as there is.
std::optional<FontFile> FindFontWith(char32_t character, const std::string& family, bool bold = false,
                                     bool italic = false);

}  // namespace kvn::kernel::fonts
