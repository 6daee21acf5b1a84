// What markups mean, in words that people read in a model and in 3D PDFs.
#pragma once

#include <string>
#include <vector>

#include "kernel/markup/markup.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel {

//   Markup Type = GD&T
//    Geometric characteristic = Position
//    Tolerance Value = 0.100000
//    Primary Datum Ref. = A
struct MarkupMeaning {
  struct Line {
    std::string title, value;
  };
  std::vector<Line> lines;
  std::vector<std::string> datums;  // labels of those that the markup refers to

  MarkupMeaning(const Markup& markup, const ModelFile& model);

  // Adds the lines to the markup's attributes. Many readers take one attribute for each title only, so that the titles
  // are told apart by tabs before them.
  void AddTo(Markup& markup) const;
};

}  // namespace kvn::kernel
