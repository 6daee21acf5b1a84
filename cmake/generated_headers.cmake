# The headers that come from data/ and from the other headers: codes, types, and the list of declared functions.
set(GENERATED ${CMAKE_BINARY_DIR}/include/kvnlibs)

function(kvn_write_if_changed file text)
  file(CONFIGURE OUTPUT ${file} CONTENT "${text}" @ONLY)
endfunction()

# An enumeration and a list macro from a table of values and names.
function(kvn_enumeration table header enumeration list comment)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/data/${table})
  file(STRINGS ${CMAKE_SOURCE_DIR}/data/${table} rows)
  list(POP_FRONT rows)
  string(TOUPPER ${header} guard)
  set(members "")
  set(names "")
  foreach(row IN LISTS rows)
    string(REGEX MATCH "^([-0-9]+)\t([A-Za-z0-9_]+)" row "${row}")
    string(APPEND members "  ${CMAKE_MATCH_2} = ${CMAKE_MATCH_1},\n")
    string(APPEND names " \\\n  X(${CMAKE_MATCH_2})")
  endforeach()
  string(REGEX REPLACE ",\n$" "\n" members "${members}")
  kvn_write_if_changed(${GENERATED}/${header}.h "/* ${comment} */
#ifndef KVNLIBS_${guard}_H
#define KVNLIBS_${guard}_H

#include <kvnlibs/base.h>

enum ${enumeration} KVN_UNDERLYING(int32_t) {
${members}};
typedef enum ${enumeration} ${enumeration};

#define ${list}(X)${names}

#endif
")
endfunction()

kvn_enumeration(result-codes.tsv result_codes KVNResultCode KVN_RESULT_CODES
  "What the functions answer: 0 is success, every failure is negative.")
kvn_enumeration(entity-types.tsv entity_types KVNEntityType KVN_ENTITY_TYPES
  "The types of entities, as KVNEntityGetType answers them.")

# The enumerations that describe features, and a list macro with all their rows. In the table, the kind is that of a
# feature holding such a value, and "stored" is the value's number in models, -1 for none.
function(kvn_feature_vocabulary)
  set(table ${CMAKE_SOURCE_DIR}/data/feature-vocabulary.tsv)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${table})
  file(STRINGS ${table} rows)
  list(POP_FRONT rows)
  set(enumerations "")
  set(list "")
  set(current "")
  foreach(row IN LISTS rows)
    string(REPLACE "\t" ";" row "${row}")
    list(GET row 0 enumeration)
    list(GET row 1 value)
    list(GET row 2 name)
    if(NOT enumeration STREQUAL current)
      if(current)
        string(APPEND enumerations "\n} ${current};\n\n")
      endif()
      string(APPEND enumerations "typedef enum ${enumeration} {\n")
      set(current ${enumeration})
    else()
      string(APPEND enumerations ",\n")
    endif()
    string(APPEND enumerations "  ${enumeration}_${name} = ${value}")
    string(REPLACE ";" ", " row "${row}")
    string(APPEND list " \\\n  X(${row})")
  endforeach()
  kvn_write_if_changed(${GENERATED}/feature_vocabulary.h "/* The values that describe features; see features.h. */
#ifndef KVNLIBS_FEATURE_VOCABULARY_H
#define KVNLIBS_FEATURE_VOCABULARY_H

${enumerations}
} ${current};

/* X(enumeration, value, name, kind, stored) */
#define KVN_FEATURE_VOCABULARY(X)${list}

#endif
")
endfunction()
kvn_feature_vocabulary()

# Every function that a public header declares, for the loader and the tests.
function(kvn_declared_functions pattern header list)
  file(GLOB headers CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/include/kvnlibs/${pattern})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${headers})
  set(names "")
  foreach(file IN LISTS headers)
    if(file MATCHES "/loader\\.h")
      continue()
    endif()
    file(STRINGS ${file} lines REGEX "^[A-Za-z][A-Za-z0-9_ ]*[ *]+(KVN|SetColor)[A-Za-z0-9]+\\(")
    foreach(line IN LISTS lines)
      string(REGEX MATCH "((KVN|SetColor)[A-Za-z0-9]+)\\(" name "${line}")
      string(APPEND names " \\\n  X(${CMAKE_MATCH_1})")
    endforeach()
  endforeach()
  string(TOUPPER ${header} guard)
  kvn_write_if_changed(${GENERATED}/${header}.h "/* Every interface function that the headers declare. */
#ifndef KVNLIBS_${guard}_H
#define KVNLIBS_${guard}_H

#define ${list}(X)${names}

#endif
")
endfunction()
kvn_declared_functions("*.h" functions KVN_FUNCTIONS)
kvn_declared_functions("*.hpp" reference_functions KVN_REFERENCE_FUNCTIONS)
