# Installs the library, then configures, builds and runs the project in the folder `package` with it.
set(dir ${BUILD}/tests/package-test)
file(REMOVE_RECURSE ${dir})
if(TOOLCHAIN)
  set(toolchain --toolchain ${TOOLCHAIN})
endif()
execute_process(COMMAND ${CMAKE_COMMAND} --install ${BUILD} --prefix ${dir}/installed COMMAND_ERROR_IS_FATAL ANY)
execute_process(COMMAND ${CMAKE_COMMAND} -S ${PROJECT} -B ${dir}/build -G ${GENERATOR} ${toolchain}
  -DCMAKE_PREFIX_PATH=${dir}/installed -DCMAKE_C_FLAGS=${FLAGS} COMMAND_ERROR_IS_FATAL ANY)
execute_process(COMMAND ${CMAKE_COMMAND} --build ${dir}/build --target check COMMAND_ERROR_IS_FATAL ANY)
