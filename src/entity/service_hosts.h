#pragma once

// The hosts of the maker's services. A build for other servers defines its own.

#ifndef QUORVANE_GOOGLE_CALENDAR_HOST
#define QUORVANE_GOOGLE_CALENDAR_HOST "apidata.googleusercontent.com"
#endif
// Where a password still opens the calendars.
#ifndef QUORVANE_GOOGLE_PASSWORD_CALENDAR_HOST
#define QUORVANE_GOOGLE_PASSWORD_CALENDAR_HOST "www.google.com"
#endif
#ifndef QUORVANE_CORPORATE_MAIL_HOST
#define QUORVANE_CORPORATE_MAIL_HOST "mail.corp.brellin.example"
#endif
#ifndef QUORVANE_CORPORATE_MESSAGE_HOST
#define QUORVANE_CORPORATE_MESSAGE_HOST "mesg.corp.brellin.example"
#endif
#ifndef QUORVANE_ANTISPAM_HOST
#define QUORVANE_ANTISPAM_HOST "feedback.mail.brellin.example"
#endif
