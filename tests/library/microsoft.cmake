# kro.lib serves Microsoft's linker, with safe exception handlers too, and the headers its compiler.
set(object ${DIR}/microsoft.obj)
set(program ${DIR}/microsoft.exe)
foreach(command
    "${CLANG} --target=i686-pc-windows-msvc -Wall -Wextra -Werror -ffreestanding -I${INCLUDE} -c ${SOURCE} -o ${object}"
    "${LINKER} /safeseh /nodefaultlib /subsystem:console /entry:start /out:${program} ${object} ${LIBRARY}"
    "${EMULATOR} ${program}")
  separate_arguments(command UNIX_COMMAND "${command}")
  execute_process(COMMAND ${command} COMMAND_ERROR_IS_FATAL ANY)
endforeach()
