# Puts text files into a program. SOURCE gets a LIST to include, with a line {"NAME", R"(the file's text)"}, for each:
#
#     korvo_embed(SchemaSteps.cpp SchemaTexts.inc schema/*.sql)
#
#     constexpr Text texts[] = {
#     #include "SchemaTexts.inc"
#     };
#
# NAME is the file's name without its ending. A new or changed file is noticed by the next build.
function(korvo_embed source list)
    file(GLOB files CONFIGURE_DEPENDS ${ARGN})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${files})

    set(lines "")
    foreach(file IN LISTS files)
        get_filename_component(name ${file} NAME_WLE)
        file(READ ${file} text)
        string(APPEND lines "{\"${name}\", R\"text~(${text})text~\"},\n")
    endforeach()

    set(folder ${CMAKE_CURRENT_BINARY_DIR}/embedded)
    file(WRITE ${folder}/${list}.new "${lines}")
    file(COPY_FILE ${folder}/${list}.new ${folder}/${list} ONLY_IF_DIFFERENT)
    set_property(SOURCE ${source} APPEND PROPERTY INCLUDE_DIRECTORIES ${folder})
endfunction()
