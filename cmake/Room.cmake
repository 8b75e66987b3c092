# A room is a folder of code and a static library of its own. Its CMakeLists.txt says what it uses:
#
#     korvo_room(USES base core host/platform LIBRARIES korvo::sqlite lz4)
#
# The library takes every *.cpp of the folder and the folders below, but for those that are rooms themselves; new files
# need no edit. Apart from it stand:
#
#     Name.test.cpp    all of them make the room's test program, ROOM-tests, in test builds
#     Name.bench.cpp   each is a program of its own, Name-bench, in release builds
#     Name.fuzz.cpp    each is a program of its own, Name-fuzz: in fuzz builds it fuzzes, in test builds it replays the
#                      inputs in Name.corpus, as one of the room's tests
#     main.cpp         belongs to a program: korvo_program(korvo-host main.cpp)
#     Name.qml         all of them make the room's QML module, see cmake/Views.cmake
#     testing/         what tests share, a library of its own (ROOM-testing) for this room's tests and those of the rooms
#                      that use it
#
# Targets are named after the folder: host/store is host-store.

# Adds each folder of the list that has a CMakeLists.txt, in the list's order.
function(korvo_add_rooms list)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${list})
    file(STRINGS ${list} lines REGEX "^[^#]")
    string(REPLACE " " ";" rooms "${lines}")
    set_property(GLOBAL PROPERTY korvo_rooms ${rooms})

    file(GLOB found CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}
        */CMakeLists.txt */*/CMakeLists.txt */*/*/CMakeLists.txt)
    foreach(room IN LISTS rooms)
        if("${room}/CMakeLists.txt" IN_LIST found)
            add_subdirectory(${room})
        endif()
    endforeach()
endfunction()

function(korvo_room)
    cmake_parse_arguments(PARSE_ARGV 0 room "" "" "USES;LIBRARIES;TEST_PROGRAMS")
    if(room_UNPARSED_ARGUMENTS)
        message(FATAL_ERROR "korvo_room doesn't know ${room_UNPARSED_ARGUMENTS}")
    endif()
    korvo_room_name(name)
    korvo_used_rooms(used ${room_USES})
    korvo_find_sources()
    korvo_choose_headers()

    if(sources OR qml)
        add_library(${name} STATIC ${sources})
        set_target_properties(${name} PROPERTIES OUTPUT_NAME korvo-${name})
        target_link_libraries(${name} PUBLIC ${used} ${qt} PRIVATE ${room_LIBRARIES})
        target_precompile_headers(${name} REUSE_FROM ${headers})
        if(name MATCHES "-views$")
            korvo_add_views()
        endif()
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE ${used})
    endif()

    if(testing_sources)
        add_library(${name}-testing STATIC EXCLUDE_FROM_ALL ${testing_sources})
        target_link_libraries(${name}-testing PUBLIC ${name} PRIVATE ${room_LIBRARIES})
        target_precompile_headers(${name}-testing REUSE_FROM ${headers})
    endif()

    if(KORVO_BUILD STREQUAL "release")
        foreach(source IN LISTS bench_sources)
            get_filename_component(program ${source} NAME_WE)
            korvo_program(${program}-bench ${source} LIBRARIES ${room_LIBRARIES} benchmark_main benchmark)
        endforeach()
        return()
    endif()
    if(test_sources AND KORVO_BUILD MATCHES "^(test|threads)$")
        korvo_add_tests()
    endif()
    foreach(source IN LISTS fuzz_sources)
        korvo_fuzzer(${source} ${room_LIBRARIES})
    endforeach()
endfunction()

# Sorts the folder's files into sources, testing_sources, test_sources, bench_sources and fuzz_sources.
macro(korvo_find_sources)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    get_property(rooms GLOBAL PROPERTY korvo_rooms)
    list(FILTER rooms INCLUDE REGEX "^${folder}/")
    foreach(nested IN LISTS rooms)
        list(FILTER sources EXCLUDE REGEX "^${CMAKE_SOURCE_DIR}/${nested}/")
    endforeach()
    foreach(kind IN ITEMS test bench fuzz)
        set(${kind}_sources ${sources})
        list(FILTER ${kind}_sources INCLUDE REGEX "\\.${kind}\\.cpp$")
    endforeach()
    list(FILTER sources EXCLUDE REGEX "\\.(test|bench|fuzz)\\.cpp$|/main\\.cpp$")
    set(testing_sources ${sources})
    list(FILTER testing_sources INCLUDE REGEX "/testing/[^/]*$")
    list(FILTER sources EXCLUDE REGEX "/testing/[^/]*$")

    file(GLOB qml CONFIGURE_DEPENDS *.qml)
    if(name MATCHES "-views$")
        list(FILTER sources EXCLUDE REGEX "/Models\\.cpp$") # see cmake/Views.cmake
    endif()
    file(GLOB_RECURSE c_sources CONFIGURE_DEPENDS *.c)
    set_source_files_properties(${c_sources} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
    list(APPEND sources ${c_sources})
endmacro()

# The test program of the room that korvo_room describes.
function(korvo_add_tests)
    set(testing ${name} ${used})
    list(TRANSFORM testing REPLACE "(.+)" "$<TARGET_NAME_IF_EXISTS:\\1-testing>")
    add_executable(${name}-tests ${test_sources})
    target_link_libraries(${name}-tests PRIVATE ${testing} ${name} ${room_LIBRARIES} gmock gtest gtest_main)
    target_precompile_headers(${name}-tests REUSE_FROM ${headers}-tests)
    if(room_TEST_PROGRAMS)
        add_dependencies(${name}-tests ${room_TEST_PROGRAMS})
    endif()
    add_test(NAME ${name} COMMAND ${name}-tests WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
endfunction()

function(korvo_fuzzer source)
    korvo_room_name(name)
    get_filename_component(program ${source} NAME_WE)
    if(KORVO_BUILD STREQUAL "fuzz")
        korvo_program(${program}-fuzz ${source} LIBRARIES ${ARGN})
        target_link_options(${program}-fuzz PRIVATE -fsanitize=fuzzer)
        return()
    endif()

    korvo_program(${program}-fuzz ${source} ${CMAKE_SOURCE_DIR}/tools/fuzzing/ReplayCorpus.cpp LIBRARIES ${ARGN})
    string(REGEX REPLACE "\\.fuzz\\.cpp$" ".corpus" corpus ${source})
    add_test(NAME ${name}.${program}-fuzz COMMAND ${program}-fuzz ${corpus})
    if(TARGET ${name}-tests)
        add_dependencies(${name}-tests ${program}-fuzz)
    endif()
endfunction()

# A program in bin/, from its own sources and the room that it stands in: korvo_program(NAME SOURCE... [LIBRARIES ...])
function(korvo_program program)
    cmake_parse_arguments(PARSE_ARGV 1 program "" "" "LIBRARIES")
    korvo_room_name(name)
    add_executable(${program} ${program_UNPARSED_ARGUMENTS})
    target_link_libraries(${program} PRIVATE ${name} ${program_LIBRARIES})
    korvo_choose_headers()
    target_precompile_headers(${program} REUSE_FROM ${headers})
endfunction()

function(korvo_room_name result)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "-" name ${folder})
    set(${result} ${name} PARENT_SCOPE)
endfunction()

# The targets of the rooms named. One that has no code yet is passed over; one that doesn't stand above is refused.
function(korvo_used_rooms result)
    get_property(rooms GLOBAL PROPERTY korvo_rooms)
    file(RELATIVE_PATH self ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    list(FIND rooms ${self} own_place)
    set(targets)
    foreach(room IN LISTS ARGN)
        list(FIND rooms ${room} place)
        if(place EQUAL -1 OR NOT place LESS own_place)
            message(FATAL_ERROR "${self} can't use ${room}, which doesn't stand above it in cmake/rooms.txt.")
        endif()
        string(REPLACE "/" "-" target ${room})
        if(TARGET ${target})
            list(APPEND targets ${target})
        endif()
    endforeach()
    set(${result} ${targets} PARENT_SCOPE)
endfunction()

# Whoever uses design/shown has Qt, and other headers precompiled. Sets `qt` and `headers` for the room `name`.
macro(korvo_choose_headers)
    get_property(rooms_with_qt GLOBAL PROPERTY korvo_rooms_with_qt)
    set(qt)
    set(headers korvo-standard)
    foreach(room IN ITEMS ${name} ${used})
        if(room IN_LIST rooms_with_qt OR room STREQUAL design-shown)
            set(qt korvo-qt)
            set(headers korvo-standard-qt)
        endif()
    endforeach()
    if(qt AND NOT ${name} IN_LIST rooms_with_qt)
        set_property(GLOBAL APPEND PROPERTY korvo_rooms_with_qt ${name})
    endif()
endmacro()

# The standard library and fmt are parsed once for all rooms, and once more with GoogleTest for all tests. In angle
# brackets, as a path of this checkout would keep ccache from finding the result in others.
file(CONFIGURE OUTPUT empty.cpp CONTENT "")
add_library(korvo-standard OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
target_precompile_headers(korvo-standard PRIVATE <base/Standard.h>)
add_library(korvo-standard-tests OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/empty.cpp)
target_precompile_headers(korvo-standard-tests PRIVATE <base/Standard.h> <gmock/gmock.h> <gtest/gtest.h>)
include(cmake/Views.cmake)
set_target_properties(korvo-standard korvo-standard-tests korvo-standard-qt korvo-standard-qt-tests PROPERTIES
    CXX_COMPILER_LAUNCHER "${CMAKE_SOURCE_DIR}/cmake/precompile;${CMAKE_CXX_COMPILER_LAUNCHER}")
