# The scripts that go into documents and pages, as they are: resources/js/scene_lookup.js becomes kScript_scene_lookup.
# The files of a folder become one text, in the order of their names: resources/js/data_model/ is kScript_data_model.
# resources/web/js/ joins in. Each text is an object file of its own, so that a changed line compiles nothing else.
enable_language(ASM)

function(kvn_embed_scripts target folder)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/js/*.js
    ${CMAKE_SOURCE_DIR}/resources/web/js/*.js)
  set(names)
  foreach(file IN LISTS files)
    string(REGEX REPLACE ".*/resources/(web/)?js/([^./]+).*" "\\2" name ${file})
    list(APPEND names ${name})
    list(APPEND files_of_${name} ${file})
    string(APPEND bytes_of_${name} "  .incbin \"${file}\"\n")
  endforeach()
  list(REMOVE_DUPLICATES names)
  set(texts "")
  foreach(name IN LISTS names)
    set(source ${folder}/${name}.s)
    set(symbol kvn_script_${name})
    file(CONFIGURE OUTPUT ${source} CONTENT "  .section .rodata
  .hidden ${symbol}, ${symbol}_end
  .globl ${symbol}, ${symbol}_end
${symbol}:
${bytes_of_${name}}${symbol}_end:
  .byte 0
  .section .note.GNU-stack, \"\", %progbits
")
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${files_of_${name}}")
    target_sources(${target} PRIVATE ${source})
    string(APPEND texts "KVN_SCRIPT(${name})\n")
  endforeach()
  file(CONFIGURE OUTPUT ${folder}/script_names.inc CONTENT "${texts}")
endfunction()
