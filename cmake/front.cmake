# The pages: built by Vite when one of their sources has changed, and embedded as the library front_assets.
file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/front/src/* ${CMAKE_SOURCE_DIR}/front/public/*)
list(FILTER page_sources EXCLUDE REGEX "\\.test\\.ts$")

set(output ${CMAKE_BINARY_DIR}/front)
file(MAKE_DIRECTORY ${output})
add_custom_command(
  OUTPUT ${output}/assets.cpp ${output}/assets.bin
  COMMAND node ${CMAKE_SOURCE_DIR}/node_modules/vite/bin/vite.js build --logLevel warn --outDir ${output}/dist
  COMMAND node ${CMAKE_SOURCE_DIR}/front/embed.mjs ${output}/dist ${output}
  WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/front
  DEPENDS ${page_sources} ${CMAKE_SOURCE_DIR}/front/index.html ${CMAKE_SOURCE_DIR}/front/vite.config.ts
          ${CMAKE_SOURCE_DIR}/front/embed.mjs ${CMAKE_SOURCE_DIR}/package-lock.json
  COMMENT "Building the pages"
  VERBATIM)

add_library(front_assets STATIC ${output}/assets.cpp)
vostel_compile(front_assets)
target_include_directories(front_assets PUBLIC ${CMAKE_SOURCE_DIR})
set_source_files_properties(${output}/assets.cpp PROPERTIES OBJECT_DEPENDS ${output}/assets.bin)
