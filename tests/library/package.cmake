# Installs the library, then configures, builds and runs the project in the folder `package` with it.
set(dir ${BUILD}/tests/package-test)
file(REMOVE_RECURSE ${dir})
foreach(command
    "${CMAKE_COMMAND} --install ${BUILD} --prefix ${dir}/installed"
    "${CMAKE_COMMAND} -S ${PROJECT} -B ${dir}/build --toolchain ${TOOLCHAIN} -DCMAKE_PREFIX_PATH=${dir}/installed \
      -DCMAKE_C_FLAGS=${FLAGS}"
    "${CMAKE_COMMAND} --build ${dir}/build --target check")
  if(NOT TOOLCHAIN)
    string(REPLACE "--toolchain" "" command "${command}")
  endif()
  separate_arguments(command UNIX_COMMAND "${command}")
  execute_process(COMMAND ${command} COMMAND_ERROR_IS_FATAL ANY)
endforeach()
