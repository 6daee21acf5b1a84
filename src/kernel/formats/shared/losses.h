// What of a file can't be read. One bad piece costs itself, and the host hears how many there were.
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel {

class Losses {
 public:
  // False where the function can't do it, which counts. The name is that of the piece.
  template <class Function>
  bool Try(const Function& function, std::string_view name = {}) try {
    function();
    return true;
  } catch (...) {
    AddThrown(name);
    return false;
  }
  void Add(const std::string& why);
  void Add(const Losses& others);

  int count() const { return count_; }
  const std::string& why() const { return why_; }  // the first was lost
  void ForgetSince(int count) { count_ = count; }
  // "Faces that can't be read: 3 (edge without curve)"; nothing where nothing is lost.
  void ReportAs(const std::string& what) const;

 private:
  void AddThrown(std::string_view name);  // what has nothing to do with the file goes on

  int count_ = 0;
  std::string why_;
};

}  // namespace kvn::kernel
