// A 3D PDF of a model: one page with the model to turn, its views, a search, and a list of its parts. Each shows what
// is chosen in the others.
#pragma once

#include <kvnlibs/loader.h>

#include <string>

KVNResultCode WritePdf(const KVNInterface& kvn, KVNEntityHandle model, const std::string& title, const char* path);
