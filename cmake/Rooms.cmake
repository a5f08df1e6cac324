# Helpers that turn a folder into a library, a test program or a benchmark.

# sources_of(result folder): all sources below the folder; none is a mistake.
function(sources_of result folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  if(NOT sources)
    message(FATAL_ERROR "${CMAKE_CURRENT_SOURCE_DIR}/${folder} has no sources")
  endif()
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# room(name USES library...): one library from all sources below the folder of that name.
function(room name)
  cmake_parse_arguments(ROOM "" "" "USES" ${ARGN})
  sources_of(sources ${name})
  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ROOM_USES})
  set_property(GLOBAL APPEND PROPERTY ROOMS ${name})
endfunction()

# holds_all_rooms(target): has them whole, for a game logic that is loaded later. Out of the libraries the linker
# would take only what the target itself uses.
function(holds_all_rooms target)
  get_property(rooms GLOBAL PROPERTY ROOMS)
  foreach(room ${rooms})
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${room}>)
  endforeach()
  target_link_libraries(${target} PRIVATE ${rooms})
  set_target_properties(${target} PROPERTIES ENABLE_EXPORTS ON)
endfunction()

# stand_in(name source... USES library...): something made up that lies outside the system.
function(stand_in name)
  cmake_parse_arguments(STANDIN "" "" "USES" ${ARGN})
  add_library(${name} STATIC ${STANDIN_UNPARSED_ARGUMENTS})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${STANDIN_USES})
endfunction()

# room_tests(folder library...): one GoogleTest program from the folder, each of its tests known to ctest.
function(room_tests folder)
  sources_of(sources ${folder})
  string(REPLACE "/" "_" name ${folder})
  add_executable(test_${name} ${sources})
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(test_${name} PRIVATE ${ARGN} GTest::gtest_main)
  add_dependencies(tests test_${name})
  gtest_discover_tests(test_${name} TEST_PREFIX ${folder}/ DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
endfunction()

# room_bench(folder library...): one Google Benchmark program from the folder.
function(room_bench folder)
  sources_of(sources ${folder})
  add_executable(bench_${folder} ${sources})
  target_include_directories(bench_${folder} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(bench_${folder} PRIVATE ${ARGN} benchmark::benchmark_main)
  add_dependencies(benches bench_${folder})
endfunction()
