// The living client for whoever works on it: a mail server on this machine with a few hundred sample mails, and the
// client on it in a home of its own. See tools/demo.
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <set>

#include "model/settings/sys_setting.h"
#include "platform/base/time.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "storage/account/account_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "tests/demo/contacts.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/oauth_provider.h"
#include "tests/peers/radicale.h"
#include "tests/peers/sogo_server.h"

namespace {

namespace fs = std::filesystem;

constexpr char kWebmailUser[] = "anna@mail.example";
constexpr char kWebLoginUser[] = "lin@letterbox.example";
// These two have their mailboxes on the local Dovecot server and share one password, which the
// Exchange account uses as well.
constexpr char kUser[] = "lin@example.org", kSecondUser[] = "anna@example.org", kPassword[] = "demo";

// A signal handler may portably write little more than an object of this type. The handlers only
// set it; the loop in main does the rest.
volatile sig_atomic_t ended = 0;

struct Options {
  std::string mails;           // the folder with the sample mails
  bool has_account = true;     // false: the login window opens
  bool has_webmail = false;    // an account of the maker's own mail, too
  bool has_exchange = false;   // and one of an Exchange server
  bool has_web_login = false;  // a provider that asks for the password on its own page
  std::vector<char*> client;   // the client's own arguments
};

Options ReadOptions(int argc, char** argv) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    // Without a folder after it, "--mails" falls through to the last branch and goes to the
    // client.
    if (strcmp(argv[i], "--mails") == 0 && i + 1 < argc) {
      options.mails = argv[++i];
    } else if (strcmp(argv[i], "--no-account") == 0) {
      options.has_account = false;
    } else if (strcmp(argv[i], "--webmail") == 0) {
      options.has_webmail = true;
    } else if (strcmp(argv[i], "--exchange") == 0) {
      options.has_exchange = true;
    } else if (strcmp(argv[i], "--web-login") == 0) {
      options.has_web_login = true;
    } else {
      // What is not known here is meant for the client. The pointers lead into argv, which lasts
      // as long as main runs.
      options.client.push_back(argv[i]);
    }
  }
  return options;
}

// Files lie in <mail folder>/ and are named "<time>-<number>.<flags>.eml".
void DeliverSamples(test::Dovecot* server, const std::string& user, const std::string& folder) {
  std::vector<fs::path> files;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (entry.path().extension() == ".eml") files.push_back(entry.path());
  }
  // Sorted by file name across all folders, so that mails arrive in the order of their times. The
  // names are compared as text, which fits the times as long as they have the same number of
  // digits.
  std::ranges::sort(files, {}, [](const fs::path& file) { return file.filename(); });
  for (const fs::path& file : files) {
    // For "1700000000-12.FS.eml" the stem is "1700000000-12.FS" and its extension ".FS", which is
    // delivered as "FS".
    const std::string flags = file.stem().extension().string();  // ".FS", or "." for none
    // stoll stops at the "-" and so reads just the time. A name that does not begin with a number
    // makes it throw.
    server->DeliverAs(user, fs::relative(file.parent_path(), folder), test::ReadText(file),
                      flags.size() > 1 ? flags.substr(1) : "", std::stoll(file.filename()));
  }
}

// A month around today, in calendars that belong to no account.
void MakeCalendars(test::Client* client) {
  // calendar is an index into kCalendars, and day counts from today, negative for the past. An
  // hour of -1 marks an event that lasts whole days.
  struct Sample {
    int calendar, day, hour, minute, length;  // length: minutes; without an hour, days
    const char *title, *rule = "";
  };
  constexpr std::pair<const char*, uint32_t> kCalendars[] = {
      {"书店排班", 0xFF0B7069}, {"活动", 0xFFB5571F}, {"会议", 0xFF2463B8}, {"家里", 0xFF43772F}};
  constexpr Sample kSamples[] = {{0, -16, 9, 0, 60, "月底盘点"},    {2, -14, 14, 0, 90, "橱窗换季讨论"},
                                 {0, -12, 10, 0, 30, "收纸样"},     {3, -11, 18, 30, 120, "陪妈妈吃饭"},
                                 {2, -8, 9, 30, 60, "供应商对账"},  {2, 0, 15, 0, 45, "海报终审"},
                                 {3, 0, 18, 0, 60, "接孩子"},       {1, 1, -1, 0, 3, "作者来访：温言"},
                                 {0, 1, 12, 0, 30, "确认印量"},     {1, 2, 19, 0, 120, "南窗夜读"},
                                 {0, -5, 10, 0, 60, "海报到店"},    {0, -4, 17, 0, 45, "取馆际借书"},
                                 {1, -1, 14, 0, 180, "旧书交换日"}, {3, -20, 20, 0, 60, "游泳", "FREQ=WEEKLY"}};
  client->OnDb([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    std::vector<ical::CalendarMetaPtr> old;
    provider->GetCalendars(storage::RowScope::kLive, &old);
    // The client may have made calendars of its own; without this they would stand beside the
    // samples.
    for (const ical::CalendarMetaPtr& calendar : old) provider->DeleteCalendar(calendar->Id);
    std::vector<int64_t> ids;
    for (const auto& [name, color] : kCalendars) {
      ical::CalendarMeta calendar;
      calendar.DisplayName = name;
      calendar.Color = color;
      calendar.AccountType = 2;
      calendar.Privileges = storage::kLocalCalendar;
      provider->AddCalendar(&calendar);
      // The identifier is read after AddCalendar, in the order of kCalendars, so that a sample's
      // index finds its calendar.
      ids.push_back(calendar.Id);
    }
    for (const Sample& sample : kSamples) {
      platform::CalendarTime start = platform::ToLocal(platform::NowMs());
      // The day may leave the month, as on the 3rd with -16, which gives -13. This relies on
      // FromLocal to carry such values over, as mktime does.
      start.day += sample.day;
      // An event of whole days starts at midnight instead of at hour -1.
      start.hour = std::max(sample.hour, 0);
      start.minute = sample.minute;
      start.second = start.millisecond = 0;
      // The length is added to the copy: 18:30 and 120 minutes make minute 150, which stands for
      // 20:30. For an event of whole days it is added to the day.
      platform::CalendarTime end = start;
      (sample.hour < 0 ? end.day : end.minute) += sample.length;
      ical::Event event;
      event.CalendarId = ids[sample.calendar];
      event.Summary = sample.title;
      // The platform's times are in milliseconds, those of the event in seconds.
      event.DTStart = platform::FromLocal(start) / 1000;
      event.DTEnd = platform::FromLocal(end) / 1000;
      event.AllDay = sample.hour < 0;
      // Empty for a single event. The weekly one starts 20 days back, so it falls on days -20,
      // -13, -6, 1, 8 and so on.
      event.RRule = sample.rule;
      provider->SaveEvent(&event, true);
    }
    return true;
  });
}

// The account's own calendar and address book, on a server that other clients may use, too.
void ConnectServer(test::Client* client, int64_t account, const test::Radicale& server) {
  const auto calendars = std::make_shared<entity::CalendarConfig>();
  const auto contacts = std::make_shared<entity::ContactConfig>();
  // One server does both jobs, so both configurations get the same address.
  calendars->host = contacts->host = server.address();
  client->OnDb([&] {
    storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
    // The address book is configured only if the calendar could be; the result tells whether both
    // were stored.
    return provider->SetCalendarConfig(calendars) && provider->SetContactConfig(contacts);
  });
}

void AddWebmailAccount(test::Client* client) {
  client->AddAccount(test::MakeWebmailAccount(kWebmailUser, "anna"));
}

void AddExchangeAccount(test::Client* client, const test::SogoServer& server) {
  entity::AccountInfo account;
  // Type and address stand in both the account's meta data and its configuration, so they are set
  // together to keep the two in step.
  account.meta.type = account.config.Type = entity::kActiveSync;
  account.meta.email = account.meta.name = account.config.Email = kSecondUser;
  const auto login = std::make_shared<entity::ActiveSyncServerConfig>();
  login->url = server.open_url();
  // The same user and password as on the mail server, which main also passes to the Exchange
  // server.
  login->user = kSecondUser;
  login->pass = kPassword;
  login->supported_version = 0x30;
  login->supported_command = 0x1fffff;
  account.config.ActiveSyncServerConfig = login;
  client->AddAccount(std::move(account));
}

void MakeAccount(const std::string& home, const test::Dovecot& server, const test::SmtpServer& sending,
                 const test::Radicale* dav, const test::SogoServer* exchange, bool has_webmail) {
  // This client works on the data folder in place of the real one and is gone when the function
  // returns, before main starts the program. The path has to lie below the folder that main sets
  // as XDG_DATA_HOME, or the program would not find the accounts.
  test::Client client(home + "/data/Brellin/Quorvane/data", {}, test::Client::kInstalled);
  const int64_t account = client.AddIMAPAccount(server, kUser, kPassword, &sending);
  if (has_webmail) AddWebmailAccount(&client);
  if (exchange) AddExchangeAccount(&client, *exchange);
  // It deletes the calendars it finds, so it runs before the account is connected to its calendar
  // server.
  MakeCalendars(&client);
  if (dav) ConnectServer(&client, account, *dav);
  MakeContacts(&client, account);
  config::SysSettingConfigValue seen = config::GetSysSetting();
  seen.ShowFeaturesWindow = std::numeric_limits<int32_t>::max();  // no window lies over the first one
  config::StoreSysSetting(seen);
}

pid_t StartClient(std::vector<char*> arguments) {
  std::string program = platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kProgram), "quorvane");
  arguments.insert(arguments.begin(), program.data());
  // execv needs the program's name as the first argument and a null pointer after the last. The
  // vector is a copy, so the caller's list stays as it was.
  arguments.push_back(nullptr);
  const pid_t process = fork();
  if (process == 0) {
    execv(program.c_str(), arguments.data());
    // Reached only if execv has failed. _exit skips the exit handlers and buffers that the child
    // shares with its parent as copies; 127 is what shells return for a program they cannot run.
    _exit(127);
  }
  return process;
}

// The client that another one has started in its place; 0: none. It is our child, too, once the other has ended.
pid_t FindSuccessor(pid_t client) {
  const std::string wanted = "--wait-for-relaunch=" + std::to_string(client);
  for (const auto& process : platform::ListProcesses()) {
    const std::string line = test::ReadText("/proc/" + std::to_string(process.id) + "/cmdline");
    // In /proc each argument ends with a zero byte. Looking for that byte as well keeps process
    // 412 from matching "--wait-for-relaunch=4123".
    if (line.contains(wanted + '\0')) return process.id;
  }
  return 0;
}

// What the client sends arrives at the users of this server.
void HandOn(const test::SmtpServer& sending, size_t* done, test::Dovecot* server, const std::set<std::string>& users) {
  const auto mails = sending.mails();
  // The caller keeps the count between calls, so each round handles only the mails that have come
  // since. It moves on after all recipients of a mail have been served.
  for (; *done < mails.size(); ++*done) {
    for (const std::string& recipient : mails[*done].recipients) {
      const bool is_user = users.contains(recipient);
      std::cout << "Sent to " << recipient << (is_user ? "" : ", who is not here") << std::endl;
      // Any other recipient is only named in the output; nothing leaves this machine by this way.
      if (is_user) server->Deliver(recipient, "INBOX", mails[*done].data);
    }
  }
}

// The codes of a login to the cloud account: nobody has the phone.
void TellCodes(test::ChannelServices* services, size_t* told) {
  const shared::Json log = shared::JsonRead(services->Order(R"({"do":"log","match":{"kind":"sms"}})"));
  const shared::Json* const entries = log.Find("entries");
  if (!entries) return;
  // The log holds the earlier messages, too; the count kept by the caller makes each one show
  // once.
  for (; *told < entries->items().size(); ++*told) {
    const shared::Json& sms = entries->items()[*told];
    std::cout << "SMS to " << sms.Get("mobile", std::string()) << ": " << sms.Get("text", std::string()) << std::endl;
  }
}

}  // namespace

int main(int argc, char** argv) {
  const Options options = ReadOptions(argc, argv);
  // The handler stays in this process: execv puts handled signals back to their default in the
  // client.
  signal(SIGINT, [](int) { ended = 1; });
  signal(SIGTERM, [](int) { ended = 1; });

  testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
  // Release takes the printer out of the list and hands its ownership to the caller, so it has to
  // be deleted here.
  delete listeners.Release(listeners.default_result_printer());  // it speaks to developers

  // Declared before the servers and therefore destroyed after them, so that the folder outlasts
  // whatever works in it.
  const test::TemporaryFolder home;
  test::Dovecot server;
  // A trial connection shows whether the server really answers; the socket serves no other purpose
  // and is closed again.
  if (const int connected = test::ConnectToLoopback(server.imap_port()); connected < 0) {
    std::cerr << "The demo's mail server, dovecot, did not start, so there is nothing to show. It said:\n"
              << server.ReadLog() << std::endl;
    return 1;
  } else {
    close(connected);
  }
  // The users have to be there before mail is delivered to them.
  server.AddUser(kUser, kPassword);
  server.AddUser(kSecondUser, kPassword);
  DeliverSamples(&server, kUser, options.mails);
  const test::SmtpServer sending(server);
  // The 0 leaves a value alone that the caller has already set in the environment.
  setenv("TEST_DATA", "tests/demo", 0);  // other servers' programs are found from there
  // The optional servers live in main's scope, since the client talks to them until the end.
  // MakeAccount gets a null pointer for one that was not started.
  std::optional<test::SogoServer> exchange;
  if (options.has_exchange) {
    if (!test::SogoServer::IsAvailable()) {
      std::cerr << "The Exchange server of the demo, SOGo, needs root." << std::endl;
      return 1;
    }
    // The Exchange account reads the mailbox of the second user, which would be empty without
    // these.
    DeliverSamples(&server, kSecondUser, options.mails);
    exchange.emplace(server, sending, std::vector<std::pair<std::string, std::string>>{{kSecondUser, kPassword}});
  }
  test::ChannelServices services("--with-mails");
  services.ExpectFaults();  // nobody would hear of them here
  std::optional<test::Radicale> dav;
  // Radicale need not be installed. Without it the demo runs on, only without a server for
  // calendars and contacts.
  if (fs::exists("/usr/bin/radicale")) {
    dav.emplace(services.cloud_memory()).AddUser(kUser, kPassword);
    services.SetWebService("contacts", "http://" + dav->address());
    dav->AddCalendar("/" + std::string(kUser) + "/office/", "读书会");
    dav->AddAddressBook("/" + std::string(kUser) + "/contacts/");
  }

  // The XDG rules ask for a runtime directory that only its owner can enter, hence 0700. A folder
  // of the demo's own keeps it apart from the user's session.
  mkdir((home / "run").c_str(), 0700);
  setenv("XDG_RUNTIME_DIR", (home / "run").c_str(), 1);
  if (options.has_account) {
    MakeAccount(home.path(), server, sending, dav ? &*dav : nullptr, exchange ? &*exchange : nullptr,
                options.has_webmail);
  }
  services.StartWeb(false);
  services.Order(R"({"do":"ask_for_sms","user":"ben@mail.example"})");
  std::optional<test::OAuthProvider> provider;
  if (options.has_web_login) {
    services.StartLoginPage();
    // This user lives on the provider's own mail server, so the samples are delivered there and
    // not to the first one.
    provider.emplace(&services, std::vector{std::string(kWebLoginUser) + ":" + kPassword}, false);
    DeliverSamples(&provider->mails(), kWebLoginUser, options.mails);
    test::OAuthProvider::TrustCertificates(home.path());
    // The certificates are trusted within the demo's home, so the client has to take that folder
    // for its own. It inherits the variable when it is started.
    setenv("HOME", home.path().c_str(), 1);
    std::cout << "The page of Letterbox signs in " << kWebLoginUser << ", password \"" << kPassword
              << "\": " << provider->page()
              << "; orders, as tests/peers/oauth_peer.py tells: http://127.0.0.1:" << provider->order_port() << "/order"
              << std::endl;
  }
  const std::string profile = home / "data/Brellin/Quorvane/profile.ini";
  // Without an account MakeAccount has not run, and the folder may not exist yet.
  fs::create_directories(fs::path(profile).parent_path());
  // Points the client to the services started here, so it has to be written before the client
  // reads it.
  test::WriteText(profile, "Services=" + services.settings_file() + "\n");
  setenv("XDG_DATA_HOME", (home / "data").c_str(), 1);
  setenv("XDG_CONFIG_HOME", (home / "config").c_str(), 1);

  // When a client relaunches itself and ends, its successor loses its parent. As a subreaper this
  // process becomes the new parent and can wait for it; otherwise init would take it over.
  prctl(PR_SET_CHILD_SUBREAPER, 1);
  pid_t client = StartClient(options.client);
  usleep(3'000'000);  // it has something to say while it starts, behind which nobody would find this
  std::cout
      << "\nUsers " << kUser << " and " << kSecondUser << ", password \"" << kPassword << "\", at 127.0.0.1: IMAP "
      << server.imap_port() << ", POP3 " << server.pop3_port() << ", SMTP " << sending.smtp_port()
      << "; with TLS: IMAP " << server.imaps_port() << "; CalDAV and CardDAV "
      << (dav ? std::to_string(dav->port()) : "none (without Radicale)")
      << (exchange ? "; Exchange " + exchange->open_url() : "")
      << "\nThe maker's services, with anna@mail.example, password \"anna\", and ben@mail.example, password "
         "\"ben\", who "
         "proves his login by SMS, code 123456: "
      << services.port()
      << "\nThe cloud account takes any phone number with 11 digits that begins with 1; its codes show here"
      << "\nThe client's files: " << home.path()
      << "\nClosing the window leaves the client running, as a mail client should. To end the demo press Ctrl+C here.\n"
      << std::endl;
  int status = 0;
  // How many mails of each sending server, and how many messages, have been dealt with so far.
  size_t handed_on = 0, by_provider = 0, codes = 0;
  const auto is_over = [&] {
    // With WNOHANG, 0 means that the client still runs. Once it has ended, a successor takes its
    // place in the variable and is watched in the same way; without one the demo is over.
    if (waitpid(client, &status, WNOHANG) == 0) return false;
    client = FindSuccessor(client);
    return client == 0;
  };
  for (; !is_over(); usleep(100'000)) {
    HandOn(sending, &handed_on, &server, {kUser, kSecondUser});
    // The provider has a sending server and users of its own, and thus its own count.
    if (provider) HandOn(provider->sending(), &by_provider, &provider->mails(), {kWebLoginUser});
    TellCodes(&services, &codes);
    // Ctrl+C does not leave the loop by itself: the client is asked to end, again in each round,
    // and is_over then notices that it has gone. A successor is asked in the same way.
    if (ended) kill(client, SIGTERM);
  }
  // The status is that of the last client. One that was ended by a signal has no exit code and
  // counts as 1.
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
