#pragma once

namespace lumeris::command::testkit {

/// The tools mount folders and give files to others, which takes root. In a user namespace of their own, everybody is
/// root and has some users to give files to. So for anybody else the whole test program runs in there.
///
/// To be returned by `main`, which hands over its arguments.
int RunAllTestsAsRoot(int argc, char** argv);

}  // namespace lumeris::command::testkit
