# Functions that turn a folder into a library, a test program or a benchmark.

# sources_of(RESULT FOLDER): sets RESULT to all sources below a folder. A folder without sources is an error.
function(sources_of result folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  if(NOT sources)
    message(FATAL_ERROR "${CMAKE_CURRENT_SOURCE_DIR}/${folder} has no sources")
  endif()
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# client_library(NAME USES LIBRARY...): makes one library of all sources below the folder NAME.
function(client_library name)
  cmake_parse_arguments(LIBRARY "" "" "USES" ${ARGN})
  sources_of(sources ${name})
  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${LIBRARY_USES})
  set_property(GLOBAL APPEND PROPERTY CLIENT_LIBRARIES ${name})
endfunction()

# contains_whole_client(TARGET): links all client libraries completely, because a game logic that is loaded at run time
# may call any function. Otherwise the linker would only include what the target itself uses. game_logic_interface adds
# the hash with which Module::Load recognises game logics that were built for another version.
function(contains_whole_client target)
  get_property(libraries GLOBAL PROPERTY CLIENT_LIBRARIES)
  foreach(library ${libraries})
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${library}>)
  endforeach()
  target_link_libraries(${target} PRIVATE ${libraries} game_logic_interface)
  set_target_properties(${target} PROPERTIES ENABLE_EXPORTS ON)
endfunction()

# stand_in(NAME SOURCE... USES LIBRARY...): makes a library that imitates something outside the system.
function(stand_in name)
  cmake_parse_arguments(STANDIN "" "" "USES" ${ARGN})
  add_library(${name} STATIC ${STANDIN_UNPARSED_ARGUMENTS})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${STANDIN_USES})
endfunction()

# test_program(FOLDER LIBRARY...): makes one GoogleTest program of a folder, and registers each of its tests with CTest.
function(test_program folder)
  sources_of(sources ${folder})
  string(REPLACE "/" "_" name ${folder})
  add_executable(test_${name} ${sources})
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(test_${name} PRIVATE ${ARGN} recorded GTest::gtest_main)
  add_dependencies(tests test_${name})
  gtest_discover_tests(test_${name} TEST_PREFIX ${folder}/ DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
endfunction()

# benchmark_program(FOLDER LIBRARY...): makes one Google Benchmark program of a folder.
function(benchmark_program folder)
  sources_of(sources ${folder})
  add_executable(bench_${folder} ${sources})
  target_include_directories(bench_${folder} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(bench_${folder} PRIVATE ${ARGN} benchmark::benchmark_main)
  add_dependencies(benches bench_${folder})
endfunction()
