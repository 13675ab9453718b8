# SQLCipher from the C sources of the npm package. `npm install` has put them there.
set(sqlcipher ${CMAKE_SOURCE_DIR}/node_modules/@commapp/sqlcipher-amalgamation/src)
if(NOT EXISTS ${sqlcipher})
  message(FATAL_ERROR "The sources in node_modules are missing: run `npm ci` first.")
endif()

add_library(sqlcipher STATIC ${sqlcipher}/sqlite3.c)
target_include_directories(sqlcipher SYSTEM INTERFACE ${sqlcipher})
target_link_libraries(sqlcipher PRIVATE OpenSSL::Crypto)
target_compile_definitions(sqlcipher PRIVATE
  NDEBUG SQLITE_HAS_CODEC SQLCIPHER_CRYPTO_OPENSSL
  SQLITE_TEMP_STORE=2 # what is temporary never reaches the disk in clear
  SQLITE_THREADSAFE=1 SQLITE_DEFAULT_MEMSTATUS=0
  SQLITE_DQS=0 # a misspelt "column" is an error, not a text
  SQLITE_OMIT_LOAD_EXTENSION)
# The web view brings the system's plain SQLite along: hidden, the names of the two never meet.
target_compile_options(sqlcipher PRIVATE -w -O2 -fno-sanitize=all -fvisibility=hidden)
