# vostel_floor(NEEDS floors... LINK libraries...)
#
# Called once by each folder of src/: all its .cpp files become the target of the folder's name (wire/ssh gives
# wire_ssh), and the .cpp files in the folder of the same name under tests/ its test program (test_wire_ssh).
function(vostel_floor)
  cmake_parse_arguments(arg "" "" "NEEDS;LINK;TEST_LINK" ${ARGN})
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" name ${folder})
  list(TRANSFORM arg_NEEDS REPLACE "/" "_")

  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  if(sources)
    add_library(${name} STATIC ${sources})
    vostel_compile(${name})
    target_link_libraries(${name} PUBLIC ${arg_NEEDS} ${arg_LINK})
    set_target_properties(${name} PROPERTIES UNITY_BUILD_UNIQUE_ID log)
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${arg_NEEDS} ${arg_LINK})
  endif()

  file(GLOB tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(tests)
    add_executable(test_${name} ${tests})
    vostel_compile(test_${name} pch_test)
    # GoogleTest goes by its libraries' names: a package of it would be required to build vostel without tests.
    target_link_libraries(test_${name} PRIVATE ${name} test_support ${arg_TEST_LINK} gmock gtest_main gtest)
    add_test(NAME ${name} COMMAND test_${name})
  endif()

  if(VOSTEL_FUZZ)
    file(GLOB targets CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/fuzz/*.cpp)
    foreach(target IN LISTS targets)
      get_filename_component(subject ${target} NAME_WE)
      add_executable(fuzz_${subject} ${target})
      vostel_compile(fuzz_${subject})
      target_link_libraries(fuzz_${subject} PRIVATE ${name})
      target_link_options(fuzz_${subject} PRIVATE -fsanitize=fuzzer)
    endforeach()
  endif()
endfunction()

# vostel_compile(target [precompiled header])
#
# Our own warnings and the precompiled header, for a target made of our own sources.
function(vostel_compile target)
  set(header ${ARGN} pch)
  list(GET header 0 header)
  target_link_libraries(${target} PRIVATE Boost::headers Boost::json fmt::fmt spdlog::spdlog)
  target_include_directories(${target} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  target_compile_options(${target} PRIVATE -Wall -Wextra -Werror -Wno-missing-field-initializers
                                           -Wno-gnu-statement-expression -Wno-c23-extensions)
  target_precompile_headers(${target} REUSE_FROM ${header})
endfunction()
