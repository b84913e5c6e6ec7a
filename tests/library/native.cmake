# Tests of the Linux library: its variants' objects and its choice on other processors.

if(NOT KRO_SANITIZE)
  add_test(NAME weak_symbols COMMAND ${CMAKE_COMMAND}
    -DNM=${CMAKE_NM}
    "-DOBJECTS=$<TARGET_OBJECTS:kro_q0>;$<TARGET_OBJECTS:kro_q3>;$<TARGET_OBJECTS:kro_q6>"
    -P ${CMAKE_CURRENT_LIST_DIR}/weak_symbols.cmake)

  find_program(QEMU qemu-x86_64)
  if(QEMU)
    foreach(model Opteron_G1=q1 Conroe=q2 Conroe,+movbe=q3 Penryn=q4 Nehalem=q4 SandyBridge=q5 Haswell=q6)
      string(REPLACE "=" ";" pair ${model})
      list(GET pair 0 cpu)
      list(GET pair 1 variant)
      add_test(NAME processor_${cpu} COMMAND ${QEMU} -cpu ${cpu} $<TARGET_FILE:host> ${variant})
    endforeach()
  endif()
endif()
