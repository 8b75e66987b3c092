# ccache, set up so that a file compiled in one checkout is found again in any other: paths are taken relative to the
# checkout and mapped in debug information, and a precompiled header counts by its content.
#
# What a file includes is taken from the compiler's own list once it is done (CCACHE_DEPEND), and nothing is kept where a
# header changed meanwhile. Preprocessing first would keep such an object under the header's old text, for everybody.

find_program(KORVO_CCACHE ccache REQUIRED)
set(launcher
    /usr/bin/env
    CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
    CCACHE_NOHASHDIR=1
    CCACHE_SLOPPINESS=pch_defines,time_macros
    CCACHE_DEPEND=1
    CCACHE_PCH_EXTSUM=1
    CCACHE_MAXSIZE=20G
    ${KORVO_CCACHE})
set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})

# The second one is for what ccache has made relative to the build folder already.
file(RELATIVE_PATH checkout ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -ffile-prefix-map=${checkout}=)

# In CMake's own words the paths of a precompiled header stand behind -Xclang, where ccache can't make them relative.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
