# A weak symbol that the variants share is one function for all of them: the linker may keep the one that was compiled
# for the newest processor. Everything weak must live in a variant's own namespace.
execute_process(COMMAND ${NM} -C ${OBJECTS} OUTPUT_VARIABLE symbols COMMAND_ERROR_IS_FATAL ANY)
string(REPLACE ";" "," symbols "${symbols}")
string(REGEX MATCHALL "[^\n]* [WVu] [^\n]*" weak "${symbols}")
foreach(symbol ${weak})
  if(NOT symbol MATCHES "kro::q[0-9]::")
    list(APPEND shared "${symbol}")
  endif()
endforeach()
if(shared)
  list(JOIN shared "\n" shared)
  message(FATAL_ERROR "Shared between variants:\n${shared}")
endif()
