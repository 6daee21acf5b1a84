// Finds the records of a STEP file by their types, and what each type says in a record of several.
//
//   for (const int size : entities.Of("DIMENSIONAL_SIZE")) {
//     StepValues values = entities.Values(size, "DIMENSIONAL_SIZE");
//     const int aspect = values.Reference();
#pragma once

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "base/report.h"
#include "kernel/formats/step/step_text.h"

namespace kvn::kernel {

class StepEntities {
 public:
  explicit StepEntities(const StepText& text);

  // The records of a type in the order of the file.
  const std::vector<int>& Of(std::string_view type) const;
  // The records of some types, each once, though several of its types may be accepted.
  template <class Predicate>
  std::vector<int> Like(const Predicate& accepts) const;

  bool Is(int record, std::string_view type) const;
  // The values that a type adds. Where it is the record's only one, they stand behind those that it inherits.
  StepValues Values(int record, std::string_view type, int inherited = 0) const;
  // The name of a representation item.
  std::string NameOf(int item) const;

  // All records that a value names, whatever lists and types it has around them.
  std::vector<int> ReferencesIn(std::string_view value) const;

  const StepText& text() const { return text_; }

 private:
  void AddComplex(int record);

  const StepText& text_;
  std::unordered_map<std::string_view, std::vector<int>> by_type_;
};

// Damage costs the record that has it.
template <class Function>
void ForEachSound(const std::vector<int>& records, const Function& function) {
  for (const int record : records) try {
      function(record);
    } catch (const Unreadable& damage) {
      Report(Severity::Warning, "A damaged annotation is left out: " + damage.why);
    }
}

template <class Predicate>
std::vector<int> StepEntities::Like(const Predicate& accepts) const {
  std::vector<int> records;
  for (const auto& [type, own] : by_type_)
    if (accepts(type)) records.insert(records.end(), own.begin(), own.end());
  std::ranges::sort(records);
  records.erase(std::unique(records.begin(), records.end()), records.end());
  return records;
}

}  // namespace kvn::kernel
