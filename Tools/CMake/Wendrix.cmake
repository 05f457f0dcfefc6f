# How this project builds: settings, and one function for each kind of target.
# Every library's CMakeLists.txt includes it, so that the library also builds alone.
include_guard(GLOBAL)

option(WENDRIX_WERROR "Treat warnings as errors" "$ENV{WENDRIX_WERROR}")
option(WENDRIX_TESTS "Build the tests" ON)
option(WENDRIX_BENCHMARKS "Build the benchmarks" ON)
option(WENDRIX_FUZZ "Build the fuzz targets (clang)" OFF)
set(WENDRIX_SANITIZE "" CACHE STRING "Sanitizers, as -fsanitize takes them")

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_INSTALL_RPATH "$ORIGIN;$ORIGIN/../lib")
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON) # programs find a changed shared library without a new link

# Contraction off: floating-point results must not depend on the machine. Designated initialisers are
# there to leave fields out.
add_compile_options(-Wall -Wextra -Wshadow -Wnon-virtual-dtor -Wno-missing-field-initializers
    -ffp-contract=off)
if(WENDRIX_WERROR)
    add_compile_options(-Werror)
endif()
if(WENDRIX_SANITIZE)
    add_compile_options(-fsanitize=${WENDRIX_SANITIZE} -fno-omit-frame-pointer
        -g1) # reports name functions and lines; more takes a quarter of the build's time
    add_link_options(-fsanitize=${WENDRIX_SANITIZE})
    # What they add hides from GCC where a value is set, and how long a string is.
    foreach(warning maybe-uninitialized array-bounds stringop-overflow stringop-overread)
        add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-${warning}>)
    endforeach()
    if(WENDRIX_SANITIZE MATCHES undefined)
        add_compile_options(-fno-sanitize-recover=undefined)
    endif()
endif()
if(WENDRIX_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

find_package(Threads REQUIRED)
include(GNUInstallDirs)
if(WENDRIX_TESTS)
    find_package(GTest REQUIRED)
    include(GoogleTest)
    enable_testing()
endif()
if(NOT TARGET Benchmarks)
    add_custom_target(Benchmarks)
    add_custom_target(ThreadsTests)
endif()

# Adds every subfolder that has a CMakeLists.txt, so that a new folder needs no edit elsewhere.
function(wendrix_add_folders)
    file(GLOB lists CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
    foreach(list IN LISTS lists)
        cmake_path(GET list PARENT_PATH folder)
        add_subdirectory(${folder})
    endforeach()
endfunction()

# Brings in another of this project's libraries, also where the one that needs it is built alone.
#   wendrix_need(Processor)
function(wendrix_need folder)
    cmake_path(GET folder FILENAME name)
    if(NOT TARGET ${name})
        add_subdirectory(${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../../${folder}
            ${CMAKE_BINARY_DIR}/${folder} EXCLUDE_FROM_ALL)
    endif()
endfunction()

# A program finds a shared library only in the version that it was linked with: public headers show
# private members, whose layout may change. Libraries that are built alone have no version.
function(wendrix_set_version name)
    if(Wendrix_VERSION)
        set_target_properties(${name} PROPERTIES
            VERSION ${Wendrix_VERSION} SOVERSION ${Wendrix_VERSION})
    endif()
endfunction()

# A library that knows nothing of codecs or host: Inc/ is public, Src/ private.
#   wendrix_static_library(JexJPEG SOURCES ... [LINK ...])
function(wendrix_static_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LINK")
    add_library(${name} STATIC ${arg_SOURCES})
    wendrix_use_precompiled(StandardHeaders ${name})
    target_include_directories(${name} PUBLIC Inc PRIVATE Src)
    target_link_libraries(${name} PUBLIC ${arg_LINK} PRIVATE Threads::Threads)
endfunction()

# A library of the host application. Always shared: library and host must see one copy of its state.
#   wendrix_host_library(quoncore SOURCES ... [LINK ...] [PRIVATE_LINK ...])
function(wendrix_host_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LINK;PRIVATE_LINK")
    add_library(${name} SHARED ${arg_SOURCES})
    wendrix_set_version(${name})
    wendrix_use_precompiled(StandardHeaders ${name})
    target_include_directories(${name}
        PUBLIC $<BUILD_INTERFACE:${CMAKE_CURRENT_SOURCE_DIR}/Inc>
               $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>
        PRIVATE Src)
    target_link_libraries(${name} PUBLIC ${arg_LINK}
        PRIVATE Threads::Threads ${CMAKE_DL_LIBS} ${arg_PRIVATE_LINK})
    install(TARGETS ${name} EXPORT WendrixTargets)
    install(DIRECTORY Inc/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
    set_property(GLOBAL APPEND PROPERTY WENDRIX_INSTALLED_LIBRARIES ${name})
endfunction()

# A codec, the framework, or what some codecs share: every source of the folder. They stay object
# files, because the linker would drop registrars that stand in an archive. They go into the shared
# library, and with those of the folders that they use into <Name>Inside, for tests that reach hidden
# names. <Name>Samples.cpp says how the codec's frames are made and isn't part of the library.
#   wendrix_codec(Hap [USES Hardware ...] [LINK ...])
function(wendrix_codec name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;LINK")
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    set(samples ${CMAKE_CURRENT_SOURCE_DIR}/${name}Samples.cpp)
    list(REMOVE_ITEM sources ${samples})

    set(objects Wendrix${name}Objects)
    add_library(${objects} OBJECT ${sources})
    wendrix_use_precompiled(StandardHeaders ${objects})
    target_include_directories(${objects} PRIVATE ${Wendrix_SOURCE_DIR}/Src)
    target_link_libraries(${objects} PUBLIC WendrixHeaders ${arg_LINK})
    target_link_libraries(Wendrix PRIVATE ${objects})

    set(used Framework ${arg_USES})
    list(REMOVE_ITEM used ${name})
    list(TRANSFORM used APPEND Inside)
    add_library(${name}Inside INTERFACE)
    target_sources(${name}Inside INTERFACE $<TARGET_OBJECTS:${objects}>)
    target_include_directories(${name}Inside INTERFACE ${Wendrix_SOURCE_DIR}/Src)
    target_link_libraries(${name}Inside INTERFACE WendrixHeaders ${used} ${arg_LINK})

    if(EXISTS ${samples})
        add_library(${name}Samples OBJECT EXCLUDE_FROM_ALL ${samples})
        target_link_libraries(${name}Samples PUBLIC Samples)
        target_sources(AllSamples INTERFACE $<TARGET_OBJECTS:${name}Samples>)
    endif()
    wendrix_add_folders()
endfunction()

# The programs of a Tests, Benchmarks or Fuzz folder come from its file names, so that a new file
# needs no edit here. Files with other names are support code, linked into each of them.
function(wendrix_programs ending result support_result)
    file(GLOB all CONFIGURE_DEPENDS *.cpp)
    file(GLOB programs CONFIGURE_DEPENDS *${ending}.cpp)
    file(GLOB seeds CONFIGURE_DEPENDS *Seeds.cpp)
    list(REMOVE_ITEM all ${programs} ${seeds} "")
    set(${result} ${programs} PARENT_SCOPE)
    set(${support_result} ${all} PARENT_SCOPE)
endfunction()

set(sanitizer_defaults)
if(WENDRIX_SANITIZE MATCHES address)
    set(sanitizer_defaults ${CMAKE_CURRENT_LIST_DIR}/SanitizerDefaults.cpp)
endif()

# The *Test.cpp of a folder are one GoogleTest program, <Folder>Tests, but for the *ThreadsTest.cpp:
# those are <Folder>ThreadsTests, which also runs under ThreadSanitizer. ctest runs each test in a
# process of its own.
# LINK Wendrix tests the shared library as a host sees it, <Name>Inside reaches a codec's internals.
#   wendrix_tests(LINK JexJPEG ...)
function(wendrix_tests)
    if(NOT WENDRIX_TESTS)
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LINK")
    wendrix_programs(Test tests support)
    set(thread_tests ${tests})
    list(FILTER thread_tests INCLUDE REGEX "ThreadsTest\\.cpp$")
    list(FILTER tests EXCLUDE REGEX "ThreadsTest\\.cpp$")

    # Src/Hap/Tests makes HapTests, StandIns/AMF/Tests StandInsAMFTests.
    file(RELATIVE_PATH folder ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../.. ${CMAKE_CURRENT_SOURCE_DIR})
    string(REGEX REPLACE "^(Src|Host)/|Tests|/" "" folder ${folder})
    if(NOT folder)
        set(folder ${PROJECT_NAME})
    endif()

    set(libraries ${arg_LINK})
    if(support) # compiled once, for both programs
        add_library(${folder}TestSupport STATIC ${support})
        wendrix_test_settings(${folder}TestSupport ${libraries})
        wendrix_use_precompiled(TestHeaders ${folder}TestSupport)
        list(PREPEND libraries ${folder}TestSupport)
    endif()
    if(tests)
        wendrix_test_program(${folder}Tests ${PROJECT_NAME} "${tests}" "${libraries}")
    endif()
    if(thread_tests)
        wendrix_test_program(${folder}ThreadsTests ${PROJECT_NAME}-threads "${thread_tests}"
            "${libraries}")
        add_dependencies(ThreadsTests ${folder}ThreadsTests)
    endif()
endfunction()

# The label is what ctest -L selects.
function(wendrix_test_program name label sources libraries)
    add_executable(${name} ${sources} ${sanitizer_defaults})
    wendrix_test_settings(${name} ${libraries})
    wendrix_use_precompiled(TestHeaders ${name})
    # A program that only relies on a library's registrars calls none of its functions.
    target_link_options(${name} PRIVATE LINKER:--no-as-needed)
    if(WENDRIX_SANITIZE MATCHES thread)
        # libx265 and libavcodec aren't built with the sanitizer, which takes their hand-overs for races.
        set(environment ENVIRONMENT TSAN_OPTIONS=ignore_noninstrumented_modules=1)
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
        NO_PRETTY_VALUES TEST_PREFIX ${name}/
        PROPERTIES TIMEOUT 600 LABELS ${label} ${environment})
endfunction()

# Tests take longer to compile than to run: they do without optimisation, and without the checks for
# undefined behaviour in their own code.
function(wendrix_test_settings target)
    target_compile_options(${target} PRIVATE -O0 -fno-sanitize=undefined)
    set_target_properties(${target} PROPERTIES POSITION_INDEPENDENT_CODE OFF) # as in programs
    target_include_directories(${target} PRIVATE ${CMAKE_CURRENT_SOURCE_DIR}
        ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../Inc)
    target_link_libraries(${target} PUBLIC ${ARGN} GTest::gmock GTest::gtest GTest::gtest_main
        Threads::Threads)
endfunction()

# Every *Benchmark.cpp is a program that prints its ratios against a peer (see SpeedRatio.h); ./bench
# runs them all.
#   wendrix_benchmarks(LINK JexJPEG ...)
function(wendrix_benchmarks)
    if(NOT WENDRIX_BENCHMARKS)
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LINK")
    wendrix_programs(Benchmark programs support)
    foreach(program IN LISTS programs)
        cmake_path(GET program STEM name)
        add_executable(${name} EXCLUDE_FROM_ALL ${program} ${support})
        set_target_properties(${name} PROPERTIES
            RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
        target_include_directories(${name} PRIVATE
            ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../Inc
            ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../../Benchmarks/Support)
        target_link_libraries(${name} PRIVATE ${arg_LINK} Threads::Threads)
        target_link_options(${name} PRIVATE LINKER:--no-as-needed)
        add_dependencies(Benchmarks ${name})
    endforeach()
endfunction()

# Every *Fuzz.cpp is a libFuzzer target. <Name>FuzzSeeds.cpp beside it is a program that writes the
# first inputs into the folder given as its argument; it may call installed tools, so that no
# sample file is stored.
#   wendrix_fuzz_targets(LINK JexJPEG ...)
function(wendrix_fuzz_targets)
    if(NOT WENDRIX_FUZZ)
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LINK")
    wendrix_programs(Fuzz programs support)
    foreach(program IN LISTS programs)
        cmake_path(GET program STEM name)
        add_executable(${name} ${program} ${support} ${sanitizer_defaults})
        set_target_properties(${name} PROPERTIES
            RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)
        target_include_directories(${name} PRIVATE ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../Inc)
        target_link_libraries(${name} PRIVATE ${arg_LINK} Threads::Threads)
        target_link_options(${name} PRIVATE -fsanitize=fuzzer LINKER:--no-as-needed)
        if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${name}Seeds.cpp)
            add_executable(${name}Seeds ${name}Seeds.cpp ${support})
            set_target_properties(${name}Seeds PROPERTIES OUTPUT_NAME ${name}
                RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/seeds)
            target_include_directories(${name}Seeds PRIVATE
                ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/../Inc)
            target_link_libraries(${name}Seeds PRIVATE ${arg_LINK} Threads::Threads)
        endif()
    endforeach()
endfunction()

# What nearly every file includes is compiled once, which takes a third off the time of a build. Not
# with ccache, which could keep nothing then, nor with clang: the fuzz preset finds forgotten
# includes.
function(wendrix_precompile name)
    if(CMAKE_CXX_COMPILER_ID STREQUAL GNU AND NOT CMAKE_CXX_COMPILER_LAUNCHER MATCHES ccache)
        file(TOUCH ${CMAKE_BINARY_DIR}/${name}.cpp)
        add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/${name}.cpp)
        target_precompile_headers(${name} PRIVATE ${ARGN})
    endif()
endfunction()

function(wendrix_use_precompiled name target)
    if(TARGET ${name})
        target_precompile_headers(${target} REUSE_FROM ${name})
    endif()
endfunction()

wendrix_precompile(StandardHeaders <algorithm> <functional> <map> <memory> <mutex> <string> <vector>)
if(WENDRIX_TESTS)
    wendrix_precompile(TestHeaders <gmock/gmock.h> <gtest/gtest.h>)
    if(TARGET TestHeaders)
        wendrix_test_settings(TestHeaders)
    endif()
endif()
