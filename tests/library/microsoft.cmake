# kro.lib serves Microsoft's linker, with safe exception handlers too, and the headers its compiler.
# The program begins where cmake/windows32.cmake says.
set(object ${DIR}/microsoft.obj)
set(program ${DIR}/microsoft.exe)
execute_process(COMMAND ${CLANG} --target=i686-pc-windows-msvc -Wall -Wextra -Werror -ffreestanding -I${INCLUDE}
  -c ${SOURCE} -o ${object} COMMAND_ERROR_IS_FATAL ANY)
execute_process(COMMAND ${LINKER} /safeseh /nodefaultlib /subsystem:console /entry:start /base:0x1000000
  /out:${program} ${object} ${LIBRARY} COMMAND_ERROR_IS_FATAL ANY)
execute_process(COMMAND ${EMULATOR} ${program} COMMAND_ERROR_IS_FATAL ANY)
