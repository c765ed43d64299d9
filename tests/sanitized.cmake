# Tests that need no browser engine.
quorvane_tests(platform_files_test platform/files USES platform_files)
quorvane_tests(platform_crypto_test platform/crypto USES platform_crypto)
quorvane_tests(platform_sql_test platform/sql USES platform_sql)
quorvane_tests(platform_sockets_test platform/sockets USES platform_sockets test_peers
               ROOT NetworkMonitorTest.TellsChanges
               ALONE BlockingStreamTest.SlowPeersHaveTimeAsLongAsBytesGo BlockingStreamTest.GivesUpOnASilentPeer)
quorvane_tests(platform_http_test platform/http USES platform_http test_peers
               ALONE FetcherTest.OtherTasksHaveTheirTurns)
quorvane_tests(platform_system_test platform/system USES platform_system LIBS PkgConfig::systemd
               ROOT ProcessTest.RootIsAskedForAndMayBeRefused ProcessTest.ReturnsToTheUserWhoAskedForRoot
                    InstanceChannelTest.AnotherUserIsRefused)
quorvane_tests(platform_window_test platform/window USES platform_window platform_system
               LIBS xcb xcb-xtest Qt6::Widgets PkgConfig::systemd
               # Only the whole way to a leak says whether it is that of Qt's plugin.
               ENV QT_QPA_PLATFORM=offscreen ASAN_OPTIONS=fast_unwind_on_malloc=0
               ALONE DisplayTest.KeysDoNotWaitForALongQueue DesktopLoopTest.AnswersOtherThreadsAtOnce)
target_sources(platform_window_test PRIVATE platform/system/bus_service.cpp)
quorvane_tests(shared_test shared USES shared LIBS PkgConfig::gumbo EXCLUDE "/(threads|browser)/")
quorvane_tests(install_test install USES installer ROOT SetupEntryTest.AFolderThatTheSystemGrantsBelongsToTheUser)
quorvane_tests(entity_test entity USES entity)
quorvane_tests(storage_test storage USES storage)
quorvane_tests(protocol_test protocol USES protocol test_peers
               ROOT SMTPOperationsTest.SendsThroughARealServer
                    SogoTest.IsFoundAndTellsWhatItCan SogoTest.FoldersAreMadeRenamedAndDeleted
                    SogoTest.MailsComeChangeMoveAndGo SogoTest.MailsAreSentOrRefused SogoTest.WaitsForNewMail
               ALONE LoginTest.EveryBrokenServerGivesItsErrorInTime OperationManagerTest.TheEndAnswersEverything
                     IMAPFailuresTest.AnIdleThatEndsForNothingIsNotRepeatedAtOnce)

quorvane_tests(model_test model USES engine_harness)
quorvane_tests(engine_test engine USES engine_harness TOGETHER
               ALONE InStepTest.TheInboxFollowsWithinTwoSeconds
                     ExchangeServerTest.NewMailShowsWithinTwoSecondsAndTheServerIsLeftInPeace
               ROOM BothSidesAgreeTest.WhateverIsKilledMeanwhile NewMailTest.ALongRowOfMailsDoesNotHoldBackTheNext
               ROOT ExchangeServerTest. UpdaterTest.)  # an Exchange server; a folder of the program that may be written
add_dependencies(engine_test stand_in_installer sign_update)
foreach(symbol  # of the functions by which work changes its thread; engine/arrival/thread_changes.cpp counts them
        _ZN8platform10TaskRunner4PostESt18move_only_functionIJFvvEEESt15source_location
        _ZN8platform10TaskRunner12PostAndReplyESt18move_only_functionIJFvvEEES3_St15source_location
        _ZN4mail25AsyncMailOperationManager3AddESt10shared_ptrINS_13MailOperationEE
        _ZN4mail13MailOperation6FinishESt10shared_ptrIS0_E)
  target_link_options(engine_test PRIVATE -Wl,--wrap=${symbol})
endforeach()
quorvane_tests(ui_framework_test ui/framework USES ui_framework
               ENV QT_QPA_PLATFORM=offscreen PACKAGE=${QUORVANE_OUTPUT}/package.zip
                   SKINS=${CMAKE_SOURCE_DIR}/resources/package/themes/default)
quorvane_tests(setup_test setup USES setup_windows
               ENV QT_QPA_PLATFORM=offscreen RESOURCES=${CMAKE_SOURCE_DIR}/resources
                   START_SETUP=${QUORVANE_OUTPUT}/start_setup)
target_sources(setup_test PRIVATE install/package.cpp)
add_dependencies(setup_test start_setup)
quorvane_tests(ui_test ui USES window_support LIBS ical TOGETHER EXCLUDE "/ui/(framework|support)/"
               ENV QT_QPA_PLATFORM=offscreen QTWEBENGINE_DISABLE_SANDBOX=1
               ROOT LoginWindowTest.AnExchangeServerHasFieldsOfItsOwn
                    LoginWindowTest.AnExchangeServerIsFoundByTheAddressAlone
                    SendMailTest.WhatAnExchangeServerRefusedLeavesOnceThePasswordIsRight)
add_dependencies(ui_test stand_in_installer)
quorvane_tests(launcher_test launcher USES platform_system EXCLUDE "/entry/"
               ENV LAUNCHER=${QUORVANE_OUTPUT}/quorvane ENTRY=${QUORVANE_OUTPUT}/libtest_entry.so)
add_library(test_entry MODULE launcher/entry/entry.cpp)
target_link_libraries(test_entry PRIVATE platform_system)
add_dependencies(launcher_test quorvane test_entry)
add_test(NAME source COMMAND ${CMAKE_SOURCE_DIR}/tools/check-source)
