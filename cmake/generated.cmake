# Code that is generated from schemas. It lies in the build folder and is included as if it lay beside its schema:
#   a/b/name.proto  ->  #include "a/b/name.pb.h"
#   a/b/name.fbs    ->  #include "a/b/name_generated.h"
#
# The generators take milliseconds, so they run with CMake itself, which Ninja starts again when a schema has changed.
# Thus no compilation waits for them, and tools that only read compile_commands.json find every header.
find_program(PROTOC protoc REQUIRED)
find_program(FLATC flatc REQUIRED)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${PROTOC} ${FLATC})

# As a folder of the system, whose headers get neither warnings nor lint.
set(GENERATED_FOLDER ${CMAKE_BINARY_DIR}/generated)
file(MAKE_DIRECTORY ${GENERATED_FOLDER})
include_directories(SYSTEM ${GENERATED_FOLDER})

# Generates the code of all schemas below `folder`, but for those in testdata, and lists what of it must be compiled.
function(generate_code folder result)
  file(GLOB_RECURSE schemas CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${folder}/*.proto ${folder}/*.fbs)
  list(FILTER schemas EXCLUDE REGEX "/testdata/")
  set(sources)
  foreach(schema IN LISTS schemas)
    generate_from(${schema} files)
    list(APPEND sources ${files})
  endforeach()
  list(FILTER sources INCLUDE REGEX "\\.cc$")
  set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS -w)
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# A schema is known by its bare file name, and imports only from its own folder. A file whose text stays the same is not
# touched, so that nothing is compiled again for it.
function(generate_from schema result)
  cmake_path(GET schema PARENT_PATH folder)
  cmake_path(GET schema FILENAME name)
  set(scratch ${CMAKE_BINARY_DIR}/generating)
  if(name MATCHES "\\.proto$")
    set(command ${PROTOC} --cpp_out=${scratch} ${name})
  else()
    set(command ${FLATC} --cpp --cpp-std c++17 --scoped-enums -o ${scratch} ${name})
  endif()

  file(REMOVE_RECURSE ${scratch})
  file(MAKE_DIRECTORY ${scratch} ${GENERATED_FOLDER}/${folder})
  execute_process(COMMAND ${command} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/${folder} COMMAND_ERROR_IS_FATAL ANY)
  file(GLOB files RELATIVE ${scratch} ${scratch}/*)
  foreach(file IN LISTS files)
    file(COPY_FILE ${scratch}/${file} ${GENERATED_FOLDER}/${folder}/${file} ONLY_IF_DIFFERENT)
  endforeach()

  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${schema})
  list(TRANSFORM files PREPEND ${GENERATED_FOLDER}/${folder}/)
  set(${result} ${files} PARENT_SCOPE)
endfunction()

# Builds a text file into the program: `#include <name>` gives it as one string literal.
function(embed_text file name)
  file(READ ${file} text)
  file(WRITE ${CMAKE_BINARY_DIR}/embedding "R\"embedded(${text})embedded\"\n")
  cmake_path(GET name PARENT_PATH folder)
  file(MAKE_DIRECTORY ${GENERATED_FOLDER}/${folder})
  file(COPY_FILE ${CMAKE_BINARY_DIR}/embedding ${GENERATED_FOLDER}/${name} ONLY_IF_DIFFERENT)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
endfunction()

find_file(USER_AGENT_RULES regexes.yaml PATHS /usr/share/uap-core REQUIRED)
embed_text(${USER_AGENT_RULES} base/useragent/regexes.inc)

foreach(name IN ITEMS default email)
  set(template alertmanager/asset/templates/${name}.tmpl)
  embed_text(${CMAKE_SOURCE_DIR}/${template} ${template}.inc)
endforeach()

foreach(schema IN ITEMS corvane/cue.mod/module corvane/lineage corvane/lacuna corvane/traverse corvane/translate
        pkg/framework/coremodel/slots pkg/coremodel/dashboard/coremodel pkg/coremodel/pluginmeta/coremodel)
  embed_text(${CMAKE_SOURCE_DIR}/${schema}.cue ${schema}.cue.inc)
endforeach()
