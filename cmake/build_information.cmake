# `git archive` writes the commit and its time here.
set(ARCHIVED [[$Format:%H %ct$]])

# Hands the main files of programs their version, commit, branch, time and libraries. Only these files are compiled again
# when they change. The time is that of the commit, so that one commit always gives the same program.
function(set_build_information)
  # Git comes second: an archive may lie in the repository of whoever packages it.
  if(ARCHIVED MATCHES "^(..........)[0-9a-f]* ([0-9]+)$")
    set(commit ${CMAKE_MATCH_1})
    set(branch unknown)
    set(stamp ${CMAKE_MATCH_2})
  else()
    ask_git(commit unknown rev-parse --short=10 HEAD)
    ask_git(branch unknown rev-parse --abbrev-ref HEAD)
    ask_git(stamp 0 log -1 --format=%ct)
  endif()

  foreach(module IN LISTS BASE_MODULES)
    list(APPEND dependencies "\"${module} ${BASE_${module}_VERSION}\"")
  endforeach()
  list(JOIN dependencies "," dependencies)

  set_property(SOURCE ${ARGN} PROPERTY COMPILE_DEFINITIONS
    BUILD_VERSION="${PROJECT_VERSION}"
    BUILD_COMMIT="${commit}"
    BUILD_BRANCH="${branch}"
    BUILD_STAMP="${stamp}"
    BUILD_DEPENDENCIES=${dependencies})
endfunction()

function(ask_git result fallback)
  execute_process(COMMAND git ${ARGN} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
                  OUTPUT_VARIABLE answer OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET RESULT_VARIABLE status)
  if(NOT status EQUAL 0)
    set(answer ${fallback})
  endif()
  set(${result} ${answer} PARENT_SCOPE)
endfunction()
