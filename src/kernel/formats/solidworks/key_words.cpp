/*
 * Turns the KeyWords XML into a table of features by number and name, which Find looks up, and
 * into the set of sketches that some feature lists, which SaysWhose asks. One pass over the
 * elements does both: dimensions go to the feature that began last before them, so their order in
 * the text matters.
 */
#include "kernel/formats/solidworks/key_words.h"

#include <algorithm>
#include <charconv>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

// "12,15"
std::vector<uint32_t> NumbersIn(std::string_view text) {
  std::vector<uint32_t> numbers;
  while (!text.empty()) {
    const std::string_view number = text.substr(0, text.find(','));
    // What isn't a number stays 0, as the new element starts with it: "12,,15" gives 12, 0, 15.
    std::from_chars(number.data(), number.data() + number.size(), numbers.emplace_back());
    text.remove_prefix(std::min(number.size() + 1, text.size()));
  }
  return numbers;
}

}  // namespace

KeyWords::KeyWords(std::string_view xml, Quota& nodes) {
  try {
    Read(xml, nodes);
  } catch (const ReadFailure&) {  // of damaged texts what could be read
  }
}

void KeyWords::Read(std::string_view xml, Quota& nodes) {
  FeatureWords* feature = nullptr;  // that the next dimensions belong to
  for (XmlReader reader(xml); reader.Next();) {
    if (!reader.IsStart(reader.name())) continue;
    if (reader.name() == "Dimension") {
      if (feature) feature->dimensions.emplace_back(reader.Text("Name"), reader.Content());
      continue;
    }
    const auto [entry, is_new] = features_.try_emplace({reader.Index("id").value_or(0), reader.Text("Name")});
    // A repeated entry gets null, so that its dimensions aren't added to those of the first.
    feature = is_new ? &entry->second : nullptr;
    if (!feature) continue;
    nodes.Take(1);
    feature->element = reader.name();
    feature->type = reader.Text("Type");
    feature->sketches = NumbersIn(reader.Raw("DissectableChildren"));
    owned_sketches_.insert(feature->sketches.begin(), feature->sketches.end());
  }
}

const FeatureWords* KeyWords::Find(uint32_t number, const std::string& name) const {
  const auto found = features_.find({number, name});
  return found == features_.end() ? nullptr : &found->second;
}

}  // namespace kvn::kernel::solidworks
