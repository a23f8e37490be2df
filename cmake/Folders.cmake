# A folder below src/ is one library: all its .cpp files, without those of its tests, demonstrations and main program.
function(osmara_library name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "/${name}/(tests|demo|main)/")
  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
endfunction()

# The tests of a folder lie in its tests/ and make one program, NAME_test. What stands after the name is linked too.
function(osmara_tests name)
  file(GLOB sources CONFIGURE_DEPENDS tests/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(${name}_test ${sources})
  target_compile_options(${name}_test PRIVATE -Og)   # compiles much sooner; what is tested stays optimised
  target_link_libraries(${name}_test PRIVATE ${name} ${ARGN} testing)
  set(seconds 900)   # only what hangs takes so long
  gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT ${seconds}
    PROPERTIES ENVIRONMENT LP_NUM_THREADS=2 TIMEOUT ${seconds} LABELS ${name})
endfunction()

# A small program for trying a layer by hand: tests/programs/NAME.cpp, or the file named after SOURCE.
function(osmara_program name)
  cmake_parse_arguments(arg "" "SOURCE" "LINK" ${ARGN})
  if(NOT arg_SOURCE)
    set(arg_SOURCE tests/programs/${name}.cpp)
  endif()
  add_executable(${name} ${arg_SOURCE})
  target_link_libraries(${name} PRIVATE ${arg_LINK})
endfunction()
