#include <inttypes.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>

// Since version 2.38 the headers of libc give these functions other names. An older libc lacks those, and who starts
// setup there would see nothing.
#if __GLIBC_PREREQ(2, 38)

extern "C" {

long OldLong(const char* text, char** end, int base) __asm__("strtol");
unsigned long OldUnsignedLong(const char* text, char** end, int base) __asm__("strtoul");
int OldScan(const char* text, const char* format, va_list values) __asm__("vsscanf");

long __isoc23_strtol(const char* text, char** end, int base) {
  return OldLong(text, end, base);
}
unsigned long __isoc23_strtoul(const char* text, char** end, int base) {
  return OldUnsignedLong(text, end, base);
}
intmax_t __isoc23_strtoimax(const char* text, char** end, int base) {
  return OldLong(text, end, base);
}
uintmax_t __isoc23_strtoumax(const char* text, char** end, int base) {
  return OldUnsignedLong(text, end, base);
}
int __isoc23_sscanf(const char* text, const char* format, ...) {
  va_list values;
  va_start(values, format);
  const int count = OldScan(text, format, values);
  va_end(values);
  return count;
}

}  // extern "C"

#endif
