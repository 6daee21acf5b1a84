// What a plotter is told: commands of two letters, with numbers or a text behind them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel::hpgl {

struct Command {
  std::string name;  // two capital letters
  std::vector<double> numbers;
  std::string_view text;  // of labels, symbols and packed lines

  double Number(size_t i, double otherwise = 0) const { return i < numbers.size() ? numbers[i] : otherwise; }
};

class CommandReader {
 public:
  explicit CommandReader(std::string_view content) : rest_(content) {}

  bool Next(Command& command);  // false at the end
  size_t left() const { return rest_.size(); }
  // Printers get pictures of pixels too, in a language of their own.
  bool has_pictures() const { return has_pictures_; }

 private:
  void SkipDeviceControl();
  std::string_view Take(size_t count);
  std::string_view TakeUntil(char end);  // which is passed too
  std::string_view TakeLabel();
  void ReadNumbers(Command& command);

  std::string_view rest_;
  char label_end_ = '\3';
  bool has_label_ends_ = true;
  bool has_pictures_ = false;
};

// The numbers of packed lines, whose digits have six bits, or five in files that keep to seven for each character. The
// lowest digit comes first.
class PackedNumbers {
 public:
  explicit PackedNumbers(std::string_view text) : rest_(text) {}

  // What stands before the next number and says what it is for; 0 for nothing.
  char Flag();
  std::optional<double> Number();  // none at the end

 private:
  std::string_view rest_;
  bool is_narrow_ = false;
};

}  // namespace kvn::kernel::hpgl
