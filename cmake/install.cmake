# `make install`. The server finds its home path, share/tessaly, from the folder of its program. Wherever that is, settings
# are in /etc/tessaly and data in /var/lib/tessaly. The launcher isn't installed: it reads its settings two folders above.
if(SHARED_MODULES)
  install(CODE "message(FATAL_ERROR \"A debug build can't be installed: say -DCMAKE_BUILD_TYPE=Release\")")
  return()
endif()

foreach(module IN ITEMS pkg suite proxy inventory_service admin_tools)
  get_property(programs GLOBAL PROPERTY ${module}_programs)
  install(TARGETS ${programs} DESTINATION bin)
endforeach()

set(home ${CMAKE_BINARY_DIR}/home)
file(MAKE_DIRECTORY ${home})
file(CREATE_LINK /etc/tessaly ${home}/conf SYMBOLIC)
file(CREATE_LINK /var/lib/tessaly ${home}/data SYMBOLIC)
install(DIRECTORY public ${home}/ DESTINATION share/tessaly)
# The server can't make a folder behind a link. install(DIRECTORY) would open one that is there to everybody.
install(CODE "file(MAKE_DIRECTORY \"\$ENV{DESTDIR}/var/lib/tessaly\")")
install(FILES NOTICE DESTINATION share/doc/tessaly)
install(FILES pkg/cmd/tessaly/tessaly.service DESTINATION lib/systemd/system)

# An upgrade leaves what people may have changed. Their custom.ini here is for `make run`, and may hold passwords.
install(FILES conf/defaults.ini DESTINATION /etc/tessaly)
install(CODE "
  file(GLOB_RECURSE files RELATIVE \"${CMAKE_SOURCE_DIR}/conf\" \"${CMAKE_SOURCE_DIR}/conf/*\")
  list(REMOVE_ITEM files custom.ini)
  foreach(file IN LISTS files)
    if(NOT EXISTS \"\$ENV{DESTDIR}/etc/tessaly/\${file}\")
      cmake_path(GET file PARENT_PATH folder)
      file(INSTALL \"${CMAKE_SOURCE_DIR}/conf/\${file}\" DESTINATION \"/etc/tessaly/\${folder}\")
    endif()
  endforeach()")
