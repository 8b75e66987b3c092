# How all of our own code is compiled and linked, in each kind of build.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_C_STANDARD 11)
set(CMAKE_CXX_EXTENSIONS ON) # TRY is a statement expression.
set(CMAKE_C_EXTENSIONS OFF)

include_directories(${CMAKE_SOURCE_DIR})

add_compile_options(
    -Werror -Wall -Wextra -Wformat=2 -Wvla -Wundef -Wcast-align
    $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor>
    $<$<COMPILE_LANGUAGE:CXX>:-Woverloaded-virtual>
    $<$<COMPILE_LANGUAGE:CXX>:-Wextra-semi>
    -Wno-missing-field-initializers # Left out of a designated initializer means its default.
    $<$<COMPILE_LANGUAGE:CXX>:-Wno-ambiguous-reversed-operator> # That is how std::expected compares with a value.

    # Everywhere alike, or the precompiled header fits only some of the targets.
    -fPIC -fvisibility=hidden $<$<COMPILE_LANGUAGE:CXX>:-fvisibility-inlines-hidden>
    -fbracket-depth=1024) # The tables of records fold over more members than clang's 256.

# Assertions stay on in release builds: an impossible state must end the program, not go on with someone's secrets.
add_compile_definitions(_GLIBCXX_ASSERTIONS)

if(KORVO_BUILD STREQUAL "release")
    add_compile_options(-O2)
elseif(KORVO_BUILD MATCHES "^(test|fuzz|threads)$")
    set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
    if(KORVO_BUILD STREQUAL "threads")
        set(sanitizers -fsanitize=thread -fno-omit-frame-pointer)
    endif()
    add_compile_options(-O1 -g1 ${sanitizers})
    add_link_options(${sanitizers})
else()
    message(FATAL_ERROR "KORVO_BUILD is release, test, threads or fuzz, not \"${KORVO_BUILD}\".")
endif()
if(KORVO_BUILD STREQUAL "fuzz")
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

add_link_options(-fuse-ld=mold)
link_libraries(fmt)

set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_ARCHIVE_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/rooms) # lib/ is for libraries that others link.
