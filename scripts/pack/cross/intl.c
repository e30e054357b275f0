/** glib's own texts are not needed in other languages. */
#include "libintl.h"

char* gettext(const char* text) { return (char*)text; }
char* dgettext(const char* domain, const char* text) { return (char*)text; }
char* dcgettext(const char* domain, const char* text, int kind) { return (char*)text; }
char* ngettext(const char* one, const char* many, unsigned long count) { return (char*)(count == 1 ? one : many); }
char* dngettext(const char* domain, const char* one, const char* many, unsigned long count) {
  return ngettext(one, many, count);
}
char* bindtextdomain(const char* domain, const char* folder) { return 0; }
char* bind_textdomain_codeset(const char* domain, const char* codeset) { return 0; }
char* textdomain(const char* domain) { return 0; }

#ifdef __APPLE__
/** Nor letters other than UTF-8, for which it asks here. */
#include <errno.h>
#include <iconv.h>

iconv_t iconv_open(const char* to, const char* from) {
  errno = EINVAL;
  return (iconv_t)-1;
}
int iconv_close(iconv_t conversion) { return 0; }
size_t iconv(iconv_t conversion, char** in, size_t* inLeft, char** out, size_t* outLeft) {
  errno = EILSEQ;
  return (size_t)-1;
}
#endif
