# The ASN.1 module texts become string literals in one generated header, so that a program needs no
# data files to read and write records.
file(GLOB module_texts CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/objects/modules/*)
set(generated ${PROJECT_BINARY_DIR}/generated)
add_custom_command(
  OUTPUT ${generated}/objects/module_texts.h
  COMMAND ${CMAKE_COMMAND} "-DTEXTS=${module_texts}" -DOUTPUT=${generated}/objects/module_texts.h
          -P ${PROJECT_SOURCE_DIR}/cmake/embed_texts.cmake
  DEPENDS ${module_texts} ${PROJECT_SOURCE_DIR}/cmake/embed_texts.cmake
  VERBATIM)
add_custom_target(module_texts DEPENDS ${generated}/objects/module_texts.h)
add_dependencies(quorl module_texts)
target_include_directories(quorl PRIVATE ${generated})
