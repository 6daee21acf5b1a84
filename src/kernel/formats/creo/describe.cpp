/*
 * Tells what can be known of a file without reading its model: whether it is one of these, which
 * program wrote it, when it was last saved, and its picture. Program and version stand as plain
 * text in the head. The time comes from the head of a neutral file, but from records in a section
 * of all others. Only for those others are the sections opened.
 */
#include <algorithm>
#include <charconv>

#include "kernel/formats/creo/creo.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/neutral_text.h"
#include "kernel/formats/creo/sections.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {
namespace creo {
namespace {

// "#Creo  TM  4.0  (c) 2018 by ...", "#Pro/Engineer TM Release 20.0 (c) 1988-97 by ..."
std::string ProgramIn(std::string_view head) {
  // What isn't found is the highest number, so the smaller of the two is the one that is there.
  const size_t start = std::min(head.find("\n#Pro/"), head.find("\n#Creo"));
  if (start == head.npos) return {};
  const std::string_view line = head.substr(start + 2, head.find('\n', start + 1) - start - 2);
  std::string program;
  // Leaves "Creo 4.0" of the first example above, and "Pro/Engineer Release 20.0" of the second.
  for (const std::string_view word : WordsOf(line.substr(0, line.find("(c)"))))
    if (word != "TM") program.append(program.empty() ? "" : " ").append(word);
  return program;
}

std::string TimeOfNeutral(std::string_view head) {
  // The head may break off within a line, so what follows its last line break is left out.
  const Text text(head.substr(0, head.rfind('\n')));
  const std::vector<size_t> all = text.FieldsOf(0);
  const size_t stamp = all.empty() ? 0 : text.Find(all[0], "time_stamp");
  if (!stamp || !text.Has(stamp, "tm_year")) return {};
  const auto part = [&](std::string_view field) { return text.Has(stamp, field) ? text.Whole(stamp, field) : 0; };
  std::tm time{};
  // Handed on as they stand, as std::tm has the same fields; missing ones are 0, except for the
  // year, without which there is no time.
  time.tm_sec = part("tm_sec"), time.tm_min = part("tm_min"), time.tm_hour = part("tm_hour");
  time.tm_mday = part("tm_mday"), time.tm_mon = part("tm_mon"), time.tm_year = part("tm_year");
  return TimeText(time);
}

// Letters tell what comes next, and the numbers in their order: the place of a name ("O"), or a value.
int64_t LastTimeIn(const Field& records) {
  const std::span<const double> letters = records["type_har"].Numbers(), numbers = records["int_har"].Numbers();
  const std::vector<Field> texts = records["string_xar"].All("string_xar");
  double latest = 0;
  bool is_time = false;
  size_t next = 0;
  for (const double letter : letters) {
    // Other letters take no number, and skipping them keeps letters and numbers in step.
    if (std::string_view("MOPFI").find(static_cast<char>(letter)) == std::string_view::npos) continue;
    if (next == numbers.size()) break;
    const double number = numbers[next++];
    // Asked before the flag is set anew, so it tells of the letter before. With "O", "F" and the
    // numbers 3, 1500000000, the latter is a time if text 3 is "Time". The latest of all wins,
    // whatever their order.
    if (letter == 'F' && is_time) latest = std::max(latest, number);
    is_time = letter == 'O' && number >= 0 && number < static_cast<double>(texts.size()) &&
              texts[static_cast<size_t>(number)].Text() == "Time";
  }
  return static_cast<int64_t>(latest);
}

// Everyone who saved the file left a record, until 2011 in XML.
std::string LastChange(const Sections& sections) {
  std::string records = sections.Content("ND:0:PDMTrail");
  int64_t time = 0;
  if (const size_t xml = records.find("<?xml"); xml != records.npos) {
    const std::string latest = OriginIn(std::string_view(records).substr(xml), {.time = "Time"}).time;
    // Leaves the time at 0 where there is no number, which gives an empty text below.
    std::from_chars(latest.data(), latest.data() + latest.size(), time);
  } else {
    time = LastTimeIn(Data(std::move(records), sections.allowance())["PSB_Tokens"]);
  }
  return time > 0 ? TimeText(time) : std::string();
}

}  // namespace
}  // namespace creo

bool IsCreo(const Source& source) { return source.Head().starts_with("#UGC:"); }

FileInformation DescribeCreo(const Source& source) {
  const std::string_view head = source.Head();
  const std::vector<std::string_view> first = creo::WordsOf(head.substr(0, head.find('\n')));
  FileInformation information;
  information.system = information.program = creo::ProgramIn(head);
  // The third word of the first line.
  if (first.size() > 2) information.version = first[2];
  if (creo::KindOf(head) == "NEUTRAL") {
    information.time = creo::TimeOfNeutral(head);
  } else {
    information.time = creo::LastChange(creo::Sections(source.Content(), source.budget().unpacked));
  }
  return information;
}

std::optional<std::string> CreoPicture(const Source& source) {
  constexpr std::string_view kJpeg = "\xff\xd8\xff";
  if (creo::KindOf(source.Head()) == "NEUTRAL") return {};
  std::string picture = creo::Sections(source.Content(), source.budget().unpacked).Content("THMB_IMG_MAIN");
  // Whatever doesn't begin like a JPEG, an empty section too, counts as no picture.
  return picture.starts_with(kJpeg) ? std::optional(std::move(picture)) : std::nullopt;
}

}  // namespace kvn::kernel
