// Keeps the crash of a reader from taking the host down, as a last resort: what crashed is left broken, so hosts should
// save their work and end the process. No file is known that needs it.
#pragma once

#include <functional>

namespace kvn {

// Runs the body and tells whether it came to its end. An exception that leaves it counts as a crash; so does a fatal
// signal, when signals are to be handled: then the body's objects are abandoned as they are, handlers stand only
// during the call, and the host's own are back afterwards. A crash leaves the text "DebugDump.dmp" in the folder named
// by WV_DEBUG_OUTPUT_DIRECTORY. With GTEST_CATCH_EXCEPTIONS set to "0" the body runs unguarded.
bool RunCrashGuarded(const std::function<void()>& body, bool handle_signals);

}  // namespace kvn
