#!/bin/sh
# libraries.sh SOURCES PREFIX HEIF_OPTION...: the image engine's libraries for Windows on x64, with Debian's mingw-w64,
# from the unpacked sources of its packages.
set -e
sources=$1 prefix=$2
shift 2
host=x86_64-w64-mingw32
cd "$sources"
mkdir -p "$prefix/lib/pkgconfig" "$prefix/include/glib-2.0" "$prefix/include/lensfun"
export PKG_CONFIG_LIBDIR="$prefix/lib/pkgconfig"

cat >mingw.cmake <<END
set(CMAKE_SYSTEM_NAME Windows)
set(CMAKE_SYSTEM_PROCESSOR x86_64)
set(CMAKE_C_COMPILER $host-gcc-posix)
set(CMAKE_CXX_COMPILER $host-g++-posix)
set(CMAKE_RC_COMPILER $host-windres)
set(CMAKE_FIND_ROOT_PATH "$prefix" /usr/$host)
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
END
made() {
  name=$1 target=$2
  shift 2
  cmake -S "$(echo "$name"*/)" -B "build-$name" -DCMAKE_TOOLCHAIN_FILE="$PWD/mingw.cmake" \
    -DCMAKE_INSTALL_PREFIX="$prefix" -DCMAKE_INSTALL_LIBDIR=lib -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF "$@"
  cmake --build "build-$name" -j4 --target "$target"
}

made libde265 install -DENABLE_SDL=OFF -DENABLE_DECODER=OFF -DENABLE_ENCODER=OFF -DCMAKE_CXX_FLAGS=-w
made libheif install "$@" -DCMAKE_CXX_FLAGS='-DLIBDE265_STATIC_BUILD -DLIBHEIF_STATIC_BUILD -w'

# Some RAW files are packed with it.
printf 'Name: zlib\nDescription: zlib\nVersion: 1.2.13\nLibs: -lz\n' >"$prefix/lib/pkgconfig/zlib.pc"
made libjpeg-turbo all -DENABLE_SHARED=OFF -DWITH_TURBOJPEG=OFF -DWITH_SIMD=OFF
cp build-libjpeg-turbo/libjpeg.a "$prefix/lib"
cp build-libjpeg-turbo/jconfig.h libjpeg-turbo*/jpeglib.h libjpeg-turbo*/jmorecfg.h libjpeg-turbo*/jerror.h "$prefix/include"
(
  cd lcms2*/
  ./configure --host=$host --prefix="$prefix" --disable-shared --without-jpeg --without-tiff CC=$host-gcc-posix
  make -C src -j4 install
  make install-pkgconfigDATA
  cp include/*.h "$prefix/include"
)
(
  cd libraw*/
  autoreconf -fi
  ./configure --host=$host --prefix="$prefix" --disable-shared --enable-static --disable-examples \
    CC=$host-gcc-posix CXX=$host-g++-posix CXXFLAGS='-O2 -w -fopenmp' LDFLAGS="-L$prefix/lib" \
    CPPFLAGS="-I$prefix/include -DLIBRAW_NODLL -DCMS_NO_REGISTER_KEYWORD"
  make -j4 install
)

# For the lens database, glib does without translations and without objects.
made pcre2 install -DPCRE2_BUILD_TESTS=OFF -DPCRE2_BUILD_PCRE2GREP=OFF -DPCRE2_SUPPORT_JIT=OFF
cat >"$prefix/include/libintl.h" <<END
#pragma once
#ifndef LC_MESSAGES
#define LC_MESSAGES 1729
#endif
#ifdef __cplusplus
extern "C" {
#endif
char* gettext(const char*);
char* dgettext(const char*, const char*);
char* dcgettext(const char*, const char*, int);
char* ngettext(const char*, const char*, unsigned long);
char* dngettext(const char*, const char*, const char*, unsigned long);
char* bindtextdomain(const char*, const char*);
char* bind_textdomain_codeset(const char*, const char*);
char* textdomain(const char*);
#ifdef __cplusplus
}
#endif
END
cat >intl.c <<END
#include <libintl.h>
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
END
$host-gcc-posix -O2 -w "-I$prefix/include" -c intl.c -o intl.o
$host-ar rcs "$prefix/lib/libintl.a" intl.o
printf 'Name: libffi\nDescription: only objects need it\nVersion: 3.4.4\n' >"$prefix/lib/pkgconfig/libffi.pc"

cat >cross.ini <<END
[binaries]
c = '$host-gcc-posix'
cpp = '$host-g++-posix'
ar = '$host-ar'
strip = '$host-strip'
windres = '$host-windres'
pkgconfig = 'pkg-config'
[host_machine]
system = 'windows'
cpu_family = 'x86_64'
cpu = 'x86_64'
endian = 'little'
[properties]
pkg_config_libdir = '$prefix/lib/pkgconfig'
[built-in options]
c_args = ['-I$prefix/include', '-w']
c_link_args = ['-L$prefix/lib']
END
(
  cd glib2.0*/
  mkdir -p subprojects/proxy-libintl
  printf "project('proxy-libintl', 'c')\nintl_dep = declare_dependency(link_args: ['-L%s/lib', '-lintl'])\n" "$prefix" \
    >subprojects/proxy-libintl/meson.build
  meson setup ../build-glib --wrap-mode=nodownload --cross-file ../cross.ini --default-library=static \
    -Dtests=false -Dnls=disabled -Dglib_debug=disabled -Dinstalled_tests=false -Dbuildtype=release
)
ninja -C build-glib glib/libglib-2.0.a
cp build-glib/glib/libglib-2.0.a "$prefix/lib"
cp -r glib2.0*/glib "$prefix/include/glib-2.0/"
cp glib2.0*/glib/glib*.h build-glib/glib/*.h "$prefix/include/glib-2.0/"
cp build-glib/glib/*.h "$prefix/include/glib-2.0/glib/"

printf 'Name: glib-2.0\nDescription: glib\nVersion: 2.74\nLibs: -L%s/lib -lglib-2.0\nCflags: -I%s/include/glib-2.0\n' "$prefix" "$prefix" \
  >"$prefix/lib/pkgconfig/glib-2.0.pc"
made lensfun lensfun -DBUILD_STATIC=ON -DBUILD_TESTS=OFF -DBUILD_DOC=OFF -DINSTALL_PYTHON_MODULE=OFF \
  -DINSTALL_HELPER_SCRIPTS=OFF -DGLIB2_BASE_DIR="$prefix" -DGLIB2_LIBRARIES="$prefix/lib/libglib-2.0.a" \
  -DGLIB2_INCLUDE_DIRS="$prefix/include/glib-2.0" -DCMAKE_CXX_FLAGS="-I$prefix/include/glib-2.0 -DGLIB_STATIC_COMPILATION -w"
cp build-lensfun/libs/lensfun/liblensfun.a build-lensfun/libs/regex/libtre_regex.a "$prefix/lib"
find build-lensfun -name lensfun.h -exec cp {} "$prefix/include/lensfun/" \;
