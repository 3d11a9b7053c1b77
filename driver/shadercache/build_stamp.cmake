# Writes the source file that holds the build stamp: cmake -D SOURCE_DIR=... -D OUTPUT=... -P build_stamp.cmake
# Equal sources give equal stamps.
file(GLOB_RECURSE sources RELATIVE ${SOURCE_DIR} ${SOURCE_DIR}/driver/* ${SOURCE_DIR}/ddi/* ${SOURCE_DIR}/companions/*
     ${SOURCE_DIR}/kernel_driver/*)
foreach(source ${sources})
    file(SHA256 ${SOURCE_DIR}/${source} hash)
    string(APPEND hashes "${source} ${hash}\n")
endforeach()
string(SHA256 stamp "${hashes}")
string(SUBSTRING ${stamp} 0 15 stamp)
string(REGEX REPLACE "(.)" "'\\1', " characters ${stamp})
file(WRITE ${OUTPUT} "#include \"driver/shadercache/cache_format.h\"\n
const ShaderCache::BuildStamp ShaderCache::kBuildStamp = {${characters}};\n")
