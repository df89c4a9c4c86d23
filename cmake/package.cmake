# What `cmake --install` puts in place. The module finds its companions and kernels beside itself, so they all get a
# folder of their own.
target_include_directories(pixora INTERFACE
    $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include> $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
target_compile_features(pixora INTERFACE cxx_std_20)
add_library(pixora::pixora ALIAS pixora)

# After an install by root, the list of what was installed could not be written by the user whose build it is.
install(CODE "file(REMOVE \"${PROJECT_BINARY_DIR}/install_manifest.txt\")")
install(TARGETS pixora EXPORT pixora LIBRARY DESTINATION ${module_folder})
install(FILES ${kernel_files} DESTINATION ${module_folder}/OCLKernels)
install(DIRECTORY include/pixora TYPE INCLUDE)
install(EXPORT pixora NAMESPACE pixora:: FILE pixoraConfig.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/pixora)
include(CMakePackageConfigHelpers)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/pixoraConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/pixoraConfigVersion.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/pixora)

# Its paths start from the file itself, since `cmake --install --prefix` chooses the place only later.
file(RELATIVE_PATH headers ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
file(CONFIGURE OUTPUT pixora.pc @ONLY CONTENT [[
includedir=${pcfiledir}/@headers@
libdir=${pcfiledir}/../pixora

Name: pixora
Description: Image-retouching engine; its headers need C++20
Version: @PROJECT_VERSION@
Cflags: -I${includedir}
Libs: -L${libdir} -Wl,-rpath,${libdir} -lpixora
]])
install(FILES ${PROJECT_BINARY_DIR}/pixora.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
