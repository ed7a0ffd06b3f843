# Writes a source file that carries all files below this folder: icons, fonts, pictures, licences. The characters
# are drawn during the build.
file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_LIST_DIR} ${CMAKE_CURRENT_LIST_DIR}/*)
list(FILTER files EXCLUDE REGEX "\\.(h|cpp|cmake)$")
list(APPEND files characters)
list(SORT files)
set(table "")
set(contents "")
set(depends "")
set(number 0)
foreach(file IN LISTS files)
    string(LENGTH ${file} length)
    set(path ${CMAKE_CURRENT_LIST_DIR}/${file})
    if(file STREQUAL characters)
        set(path ${CMAKE_BINARY_DIR}/characters)
    endif()
    string(APPEND table "    \".long p${number} - zelk_carried_files, ${length}, c${number} - zelk_carried_files, e${number} - c${number}\\n\"\n")
    string(APPEND contents "    \"p${number}: .ascii \\\"${file}\\\"\\n\"\n"
        "    \"c${number}: .incbin \\\"${path}\\\"\\ne${number}:\\n\"\n")
    list(APPEND depends ${path})
    math(EXPR number "${number} + 1")
endforeach()
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/carried_files.cpp @ONLY CONTENT "asm(
    \".section .rodata.zelk_carried_files, \\\"a\\\"\\n\"
    \".balign 4\\n\"
    \".globl zelk_carried_files, zelk_carried_files_count\\n\"
    \".hidden zelk_carried_files, zelk_carried_files_count\\n\"
    \"zelk_carried_files_count: .long ${number}\\n\"
    \"zelk_carried_files:\\n\"
${table}${contents}    \".previous\\n\");
")
set_source_files_properties(${CMAKE_BINARY_DIR}/carried_files.cpp PROPERTIES OBJECT_DEPENDS "${depends}")
