# The QML of a room becomes one module, named after its folder: app/thread/views is `import Korvo.App.Thread`. In it stand
#
#     Name.qml            the room's views
#     Name.h with Q_OBJECT and QML_ELEMENT
#                         items of our own, where QML ends
#     pictures/*.svg      what Qt.resolvedUrl("pictures/NAME.svg") finds
#     Name.gallery.qml    a page of examples, which `korvo-gallery` and tests read from the checkout
#     Models.cpp          the controllers and rows that its views name as types, `import Korvo.Models`
#
# A program that links the room, directly or not, has all of that.

find_package(Qt6 6.4 REQUIRED COMPONENTS Quick Test)
add_library(korvo-qt INTERFACE)
target_link_libraries(korvo-qt INTERFACE Qt6::Quick Qt6::QuickPrivate)
target_compile_definitions(korvo-qt INTERFACE QT_NO_KEYWORDS) # `slots` and its like are words that others need

function(korvo_add_views)
    string(REGEX REPLACE "-views$" "" module ${name})
    string(REGEX REPLACE "-" ";" parts ${module})
    set(uri Korvo)
    foreach(part IN LISTS parts)
        string(SUBSTRING ${part} 0 1 first)
        string(SUBSTRING ${part} 1 -1 rest)
        string(TOUPPER ${first} first)
        string(APPEND uri .${first}${rest})
    endforeach()
    string(REPLACE . / folder ${uri})

    file(GLOB_RECURSE items CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.h)
    list(FILTER items EXCLUDE REGEX "^testing/")
    file(GLOB_RECURSE pictures CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} pictures/*.svg)
    list(FILTER qml EXCLUDE REGEX "\\.gallery\\.qml$")
    set_target_properties(${name} PROPERTIES AUTOMOC ON)
    set(list ${CMAKE_CURRENT_BINARY_DIR}/items.txt)
    set(known)
    if(EXISTS ${list})
        file(READ ${list} known)
    endif()
    if(NOT known STREQUAL items) # CMake doesn't see by itself that a new one needs moc
        file(WRITE ${list} "${items}")
        file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${name}_autogen/timestamp)
    endif()
    foreach(file IN LISTS qml)
        get_filename_component(alias ${file} NAME)
        set_source_files_properties(${file} PROPERTIES QT_RESOURCE_ALIAS ${alias})
    endforeach()
    list(TRANSFORM qml REPLACE "^${CMAKE_CURRENT_SOURCE_DIR}/" "")
    qt_add_qml_module(${name} URI ${uri} VERSION 1.0 RESOURCE_PREFIX / DEPENDENCIES QtQuick
        OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/qml/${folder} QML_FILES ${qml} SOURCES ${items}
        RESOURCES ${pictures})
    target_include_directories(${name} PRIVATE ${CMAKE_CURRENT_SOURCE_DIR}) # what Qt writes includes the items by name

    # Programs alone take these in: nothing of theirs is called by name, so the linker would leave them out.
    set(is_program $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
    target_link_libraries(${name} INTERFACE $<${is_program}:${name}plugin>)
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/Models.cpp)
        add_library(${name}-models OBJECT Models.cpp)
        target_link_libraries(${name}-models PRIVATE ${used} ${qt})
        target_precompile_headers(${name}-models REUSE_FROM ${headers})
        target_sources(${name} INTERFACE $<${is_program}:$<TARGET_OBJECTS:${name}-models>>)
    endif()
endfunction()

add_library(korvo-standard-qt OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
add_library(korvo-standard-qt-tests OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/empty.cpp)
target_link_libraries(korvo-standard-qt korvo-qt)
target_link_libraries(korvo-standard-qt-tests korvo-qt)
set(qt_headers <QtQml/qqmlprivate.h> <QtQuick/QQuickItem> <QtQuick/QQuickWindow>)
target_precompile_headers(korvo-standard-qt PRIVATE <base/Standard.h> ${qt_headers})
target_precompile_headers(korvo-standard-qt-tests PRIVATE <base/Standard.h> <gmock/gmock.h> <gtest/gtest.h> ${qt_headers})
