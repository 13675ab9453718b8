# ML-KEM-768 from the C sources of the npm package. `npm install` has put them there.
set(pqclean ${CMAKE_SOURCE_DIR}/node_modules/pqclean/deps/PQClean)
if(NOT EXISTS ${pqclean})
  message(FATAL_ERROR "The sources in node_modules are missing: run `npm ci` first.")
endif()

file(GLOB sources ${pqclean}/crypto_kem/ml-kem-768/clean/*.c)
add_library(mlkem768 STATIC ${sources} ${pqclean}/common/fips202.c ${pqclean}/common/randombytes.c)
target_include_directories(mlkem768 PRIVATE ${pqclean}/common)
target_include_directories(mlkem768 SYSTEM INTERFACE ${pqclean}/crypto_kem/ml-kem-768/clean)
target_compile_options(mlkem768 PRIVATE -w -O3)
