# Each folder of src/apps is one program. The threaded ones are those that search with several
# threads; in the others every thread operation runs in the caller: what threads_off.cpp defines
# stands in for what the library would.
set(threaded_programs qmain qgreedy qdomain qprofile qcluster motifseed profscan)

function(quorl_program name threads)
  add_executable(${name} ${ARGN} ${PROJECT_SOURCE_DIR}/src/runtime/process_main.cpp)
  if(NOT threads)
    target_sources(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src/runtime/threads/threads_off.cpp)
  endif()
  target_link_libraries(${name} PRIVATE quorl)
  if(NOT QUORL_SANITIZE)
    # Programs start faster with a C++ library of their own, less what they don't use of it, and run
    # where there is an older one. (With -static-libgcc, too, a thread that ends itself would abort.)
    target_link_options(${name} PRIVATE -static-libstdc++ -Wl,--gc-sections)
  endif()
endfunction()

if("apps" IN_LIST QUORL_FOLDERS)
  file(GLOB program_folders CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/apps/*)
  foreach(folder IN LISTS program_folders)
    get_filename_component(program ${folder} NAME)
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    if(sources)
      set(threads off)
      if(program IN_LIST threaded_programs)
        set(threads on)
      endif()
      quorl_program(${program} ${threads} ${sources})
      list(APPEND quorl_programs ${program})
      install(TARGETS ${program})
    endif()
  endforeach()
endif()
