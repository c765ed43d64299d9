# Read by ctest, which thereby learns the tests of a program from the program itself.
cmake_policy(VERSION 3.25)

# quorvane_add_test(name root environment command...): one test. When root runs ctest and QUORVANE_TEST_USER names an
# ordinary user, that one runs it, unless it needs `root`: whose rights hide what fails for everybody else.
function(quorvane_add_test name root environment)
  set(user "$ENV{QUORVANE_TEST_USER}")
  if(user AND NOT root)
    set(as_user setpriv --reuid=${user} --regid=${user} --init-groups env -u XDG_RUNTIME_DIR -u DBUS_SESSION_BUS_ADDRESS
                -u TMPDIR HOME=/home/${user} USER=${user} LOGNAME=${user} PATH=/usr/local/bin:/usr/bin:/bin)
  endif()
  add_test("${name}" ${as_user} ${ARGN})
  set_tests_properties("${name}" PROPERTIES ENVIRONMENT "${environment}")
endfunction()

# quorvane_find_tests(program most alone room root environment): names one test of ctest for up to `most` neighbours of a
# suite, "engine_test.PathsTest.First+PathsTest.Second", which share a process.
function(quorvane_find_tests program most alone room root environment)
  get_filename_component(name "${program}" NAME)
  if(NOT EXISTS "${program}")
    add_test("${name}_NOT_BUILT" "${program}")
    return()
  endif()
  set(cache "${CMAKE_CURRENT_LIST_DIR}/${name}_names.txt")  # beside the caller; ctest knows no binary folder
  if("${program}" IS_NEWER_THAN "${cache}")
    execute_process(COMMAND "${program}" --gtest_list_tests
                    TIMEOUT 60 OUTPUT_VARIABLE names ERROR_VARIABLE errors RESULT_VARIABLE result)
    if(NOT result STREQUAL "0")
      message(FATAL_ERROR "${program} cannot list its tests (${result}):\n${names}\n${errors}")
    endif()
    string(REGEX REPLACE " +#[^\n]*" "" names "${names}")  # a "[" of a parameter would swallow the tests behind it
    if(NOT names MATCHES "\n  ")
      message(FATAL_ERROR "${program} has no tests")
    endif()
    file(WRITE "${cache}.new" "${names}")
    file(RENAME "${cache}.new" "${cache}")
  endif()
  file(STRINGS "${cache}" lines)
  set(suite "")
  set(group "")
  foreach(line IN LISTS lines ITEMS "End.")
    if(line MATCHES "^  (.+)")  # a test of the suite above
      set(test "${CMAKE_MATCH_1}")
      if(test MATCHES "^DISABLED_" OR suite MATCHES "^DISABLED_")
        continue()
      endif()
      if("${suite}${test}" IN_LIST alone)
        quorvane_add_tests("${program}" "${suite}" "${test}" "${environment}" RUN_SERIAL ON)
        list(REMOVE_ITEM alone "${suite}${test}")
      elseif("${suite}${test}" IN_LIST room)
        quorvane_add_tests("${program}" "${suite}" "${test}" "${environment}" PROCESSORS 2 COST 1000)
        list(REMOVE_ITEM room "${suite}${test}")
      else()
        list(APPEND group "${test}")
      endif()
    endif()
    list(LENGTH group count)
    if(count AND (count EQUAL most OR line MATCHES "^[^ ]"))
      quorvane_add_tests("${program}" "${suite}" "${group}" "${environment}")
      set(group "")
    endif()
    if(line MATCHES "^[^ ].*\\.$")
      set(suite "${line}")
    endif()
  endforeach()
  if(alone OR room)
    message(FATAL_ERROR "${name} has no ${alone} ${room}")
  endif()
endfunction()

function(quorvane_add_tests program suite tests environment)
  get_filename_component(name "${program}" NAME)
  list(LENGTH tests count)
  math(EXPR timeout "120 * ${count}")
  list(TRANSFORM tests PREPEND "${suite}" OUTPUT_VARIABLE filter)
  list(JOIN filter ":" filter)
  list(JOIN tests "+${suite}" tests)  # so that -R Suite.Test finds each
  set(needs_root OFF)
  if("${suite}${tests}" IN_LIST root)
    set(needs_root ON)
  endif()
  quorvane_add_test("${name}.${suite}${tests}" ${needs_root} "TEST_SECONDS=120;${environment}"
                    "${program}" "--gtest_filter=${filter}")
  set_tests_properties("${name}.${suite}${tests}" PROPERTIES TIMEOUT ${timeout} ${ARGN}
                       FAIL_REGULAR_EXPRESSION "Running 0 tests")
  if(count EQUAL 1)  # it would hide a failed neighbour
    set_tests_properties("${name}.${suite}${tests}" PROPERTIES SKIP_REGULAR_EXPRESSION "\\[  SKIPPED \\]")
  endif()
endfunction()
