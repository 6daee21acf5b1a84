// What of a file can't be read. One bad piece costs itself, and the host hears how many there were.
#pragma once

#include <string>

namespace kvn::kernel {

class Losses {
 public:
  // False where the function can't do it, which counts.
  template <class Function>
  bool Try(const Function& function) try {
    function();
    return true;
  } catch (...) {
    AddThrown();
    return false;
  }
  void Add(const std::string& why);
  void Add(const Losses& others);

  int count() const { return count_; }
  void ForgetSince(int count) { count_ = count; }
  // "Faces that can't be read: 3 (edge without curve)"; nothing where nothing is lost.
  void ReportAs(const std::string& what) const;

 private:
  void AddThrown();  // what has nothing to do with the file goes on

  int count_ = 0;
  std::string why_;  // the first was lost
};

}  // namespace kvn::kernel
