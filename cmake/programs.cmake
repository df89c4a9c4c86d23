# Programs of tests and of benchmarks.
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
include(GoogleTest)
enable_testing()

# Tests and benchmarks spend most of their build in these headers. Tests gain nothing from -O3 but its build time.
function(pixora_shared_header name header)
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${PROJECT_BINARY_DIR}/${name}.cpp)
    target_link_libraries(${name} PUBLIC ${ARGN})
    target_compile_options(${name} PRIVATE -fPIE)
    target_precompile_headers(${name} PRIVATE <${header}> <algorithm> <array> <atomic> <chrono> <cmath>
        <condition_variable> <filesystem> <functional> <map> <mutex> <optional> <random> <span> <thread> <vector>)
endfunction()
pixora_shared_header(test_header gmock/gmock.h GTest::gmock)
target_compile_options(test_header PUBLIC $<$<NOT:$<CONFIG:Debug>>:-O1>)
pixora_shared_header(bench_header benchmark/benchmark.h benchmark::benchmark)

# Lets every test refuse heap memory, and fills its scratch pages with garbage.
add_library(memory_testing OBJECT src/runtime/memory_testing.cpp)
target_link_libraries(memory_testing PRIVATE pixora_platform GTest::gtest ${CMAKE_DL_LIBS})

add_custom_target(test_modules)

# pixora_test(NAME source...) and pixora_bench(NAME source...): a program of tests, of benchmarks.
function(pixora_test name)
    add_executable(${name} ${ARGN})
    target_link_libraries(${name} PRIVATE test_header memory_testing GTest::gtest_main)
    target_precompile_headers(${name} REUSE_FROM test_header)
    add_dependencies(${name} pixora_kernels test_modules)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})  # beside the companions
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES TIMEOUT 600 LABELS ${name})
endfunction()
function(pixora_bench name)
    add_executable(${name} ${ARGN})
    target_link_libraries(${name} PRIVATE bench_header benchmark::benchmark_main)
    target_precompile_headers(${name} REUSE_FROM bench_header)
    add_dependencies(${name} pixora_kernels)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
    if(PIXORA_SANITIZE)
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    endif()
endfunction()
