include(GoogleTest)

# room(NAME [FOLDERS folder... [LEAVE_OUT file...]] [FILES file...] LINK target... [OWN_NETWORK])
# makes a library of the files and of every source file in the folders, and of tests/NAME the program NAME_test, which
# with OWN_NETWORK may open any port.
function(room name)
  cmake_parse_arguments(ROOM "OWN_NETWORK" "" "FOLDERS;LEAVE_OUT;FILES;LINK" ${ARGN})
  set(sources ${ROOM_FILES})
  foreach(folder ${ROOM_FOLDERS})
    file(GLOB found CONFIGURE_DEPENDS ${folder}/*.cpp)
    list(APPEND sources ${found})
  endforeach()
  foreach(file ${ROOM_LEAVE_OUT})
    list(FILTER sources EXCLUDE REGEX "/${file}$")
  endforeach()

  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/lib ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ROOM_LINK})

  file(GLOB tests CONFIGURE_DEPENDS tests/${name}/*.cpp)
  set(main GTest::gmock_main)
  if(ROOM_OWN_NETWORK)
    set(main own_network)
  endif()
  add_executable(${name}_test ${tests})
  target_include_directories(${name}_test PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(${name}_test PRIVATE $<LINK_LIBRARY:WHOLE_ARCHIVE,${name}> ${main})
  gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST)
endfunction()

# bench(NAME target...) makes NAME_bench of bench/NAME_bench.cpp. The target "bench" builds all of them.
add_custom_target(bench)
function(bench name)
  add_executable(${name}_bench bench/${name}_bench.cpp)
  target_include_directories(${name}_bench PRIVATE tests)
  target_link_libraries(${name}_bench PRIVATE ${ARGN})
  add_dependencies(bench ${name}_bench)
endfunction()
