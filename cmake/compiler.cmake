set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON) # TRY and CO_TRY are statement expressions
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE OFF) # one kind of code everywhere, so that all can share the precompiled header
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g1")
set(CMAKE_C_FLAGS_DEBUG "-O0 -g1")

# Most of what a source costs is reading and instantiating the same headers again, so those of a folder are compiled
# several at a time. `cmake -DCMAKE_UNITY_BUILD=OFF` compiles each by itself.
option(CMAKE_UNITY_BUILD "Compile several sources at a time" ON)
set(CMAKE_UNITY_BUILD_BATCH_SIZE 4 CACHE STRING "")

add_compile_options(-pthread -fPIE)
add_link_options(-fuse-ld=lld -pie -pthread -Wl,--gdb-index)

if(VOSTEL_SANITIZE)
  # The browser engine has no run-time types and borrows the standard library's functions from our executable, where
  # the check "vptr" would call its objects broken.
  add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined
                      -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
endif()
if(VOSTEL_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link)
endif()

# A precompiled header changes its time stamp, not its meaning: without these settings nothing that uses it
# would ever come from the compiler cache. The compiler's own list of what a file depends on saves the cache from
# preprocessing it, which takes as long as compiling.
find_program(CCACHE ccache)
if(CCACHE)
  set(cached ${CMAKE_COMMAND} -E env
      CCACHE_SLOPPINESS=pch_defines,time_macros
      CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${cached})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${cached})
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:SHELL:-Xclang$<SEMICOLON>-fno-pch-timestamp>)
endif()
