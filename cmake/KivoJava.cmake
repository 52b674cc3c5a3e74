# The JDK. The library needs only its jni.h and links no VM; the tests compile and run Java.
file(GLOB jdks /usr/lib/jvm/*-17 /usr/lib/jvm/*-17-*)
find_path(KIVO_JDK include/jni.h PATHS ${jdks} NO_DEFAULT_PATH REQUIRED DOC "The folder of a JDK 17")

# Of the JDK's headers these two are ours, and found wherever generated headers are.
file(CREATE_LINK ${KIVO_JDK}/include/jni.h ${CMAKE_BINARY_DIR}/jni.h SYMBOLIC)
file(CREATE_LINK ${KIVO_JDK}/include/linux/jni_md.h ${CMAKE_BINARY_DIR}/jni_md.h SYMBOLIC)

set(KIVO_JARS ${CMAKE_BINARY_DIR}/jars)
set(KIVO_LIBJVM ${KIVO_JDK}/lib/server/libjvm.so)
# For VMs that run for a moment.
set(KIVO_BRIEF_VM -XX:TieredStopAtLevel=1 -XX:+UseSerialGC -Xshare:auto -XX:-UsePerfData)

# kivo_jar(NAME FOLDER [jar...]): ${KIVO_JARS}/NAME.jar of all *.java below the folder, here and in
# the build tree, which may use the other jars.
function(kivo_jar NAME FOLDER)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${FOLDER}/*.java
    ${CMAKE_BINARY_DIR}/${FOLDER}/*.java)
  list(TRANSFORM KIVO_BRIEF_VM PREPEND -J OUTPUT_VARIABLE brief)
  list(TRANSFORM ARGN REPLACE ".+" "${KIVO_JARS}/\\0.jar" OUTPUT_VARIABLE used)
  set(classes ${KIVO_JARS}/${NAME})
  string(JOIN : classpath ${classes} ${used})
  add_custom_command(OUTPUT ${classes}.jar
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${classes}
    COMMAND ${KIVO_JDK}/bin/javac ${brief} -encoding UTF-8 -proc:none -cp ${classpath} -d ${classes} ${sources}
    COMMAND ${KIVO_JDK}/bin/jar ${brief} -c0f ${classes}.jar -C ${classes} .
    DEPENDS ${sources} ${used}
    COMMENT "Compiling ${FOLDER}/*.java")
  add_custom_target(${NAME} ALL DEPENDS ${classes}.jar)
  if(ARGN)
    add_dependencies(${NAME} ${ARGN})
  endif()
endfunction()
