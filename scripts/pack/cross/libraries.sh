#!/bin/sh
# libraries.sh TOOLCHAIN SOURCES PREFIX HEIF_OPTION...: the image engine's libraries for another system, which the
# toolchain is for, from the unpacked sources of Debian's packages.
set -e
here=$(realpath "$(dirname "$0")")
. "$1"
sources=$2 prefix=$3
shift 3
cd "$sources"
mkdir -p "$prefix/lib/pkgconfig" "$prefix/include/glib-2.0" "$prefix/include/lensfun"
export PKG_CONFIG_LIBDIR="$prefix/lib/pkgconfig"
export CC CXX AR RANLIB

{
  echo "set(CMAKE_SYSTEM_NAME $system)"
  echo "set(CMAKE_SYSTEM_PROCESSOR $processor)"
  echo "set(CMAKE_C_COMPILER $CC)"
  echo "set(CMAKE_CXX_COMPILER $CXX)"
  echo "set(CMAKE_AR $(command -v "$AR") CACHE FILEPATH \"\")"
  echo "set(CMAKE_RANLIB $(command -v "$RANLIB") CACHE FILEPATH \"\")"
  echo "$cmake_settings"
  echo "set(CMAKE_FIND_ROOT_PATH \"$prefix\" $system_root)"
  echo 'set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)'
  echo 'set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)'
  echo 'set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)'
} >toolchain.cmake
made() {
  name=$1 target=$2
  shift 2
  cmake -S "$(echo "$name"*/)" -B "build-$name" -DCMAKE_TOOLCHAIN_FILE="$PWD/toolchain.cmake" \
    -DCMAKE_INSTALL_PREFIX="$prefix" -DCMAKE_INSTALL_LIBDIR=lib -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF "$@"
  cmake --build "build-$name" -j"$(nproc)" --target "$target"
}

# What clang brings itself on the system that it is for: how to ask the processor what it can, and the threads of loops.
if [ -e openmp ]; then
  $CC -O2 -w -c "compiler-rt/lib/builtins/cpu_model/$(echo "$processor" | sed s/x86_64/x86/).c" -o cpu_model.o
  $AR rcs "$prefix/lib/libcpu_model.a" cpu_model.o
  # Of Apple's own headers, not all are free.
  mkdir -p "$prefix/include/sys"
  echo '#define SYS_thread_selfid 372' >"$prefix/include/sys/syscall.h"
  # Its tests alone would try the compiler for minutes.
  printf 'function(construct_check_openmp_target)\nendfunction()\n' >openmp/cmake/OpenMPTesting.cmake
  sed -i -E '/^add_subdirectory\((test|docs|libompd)\)/d' openmp/CMakeLists.txt openmp/runtime/CMakeLists.txt
  made openmp install "-DCMAKE_CXX_FLAGS=-w -I$prefix/include" -DLIBOMP_ENABLE_SHARED=OFF \
    -DLIBOMP_INSTALL_ALIASES=OFF -DLIBOMP_OMPD_SUPPORT=OFF -DOPENMP_ENABLE_OMPT_TOOLS=OFF
fi
made libde265 install -DENABLE_SDL=OFF -DENABLE_DECODER=OFF -DENABLE_ENCODER=OFF -DCMAKE_CXX_FLAGS=-w
made libheif install "$@" -DCMAKE_CXX_FLAGS='-DLIBDE265_STATIC_BUILD -DLIBHEIF_STATIC_BUILD -w'

# Some RAW files are packed with it. It takes every Mac for one of the last century, which had no `fdopen`.
mkdir -p build-zlib
for file in adler32 compress crc32 deflate infback inffast inflate inftrees trees uncompr zutil; do
  $CC -O2 -w -DHAVE_UNISTD_H -Dfdopen=fdopen -c "$(echo zlib*/$file.c)" -o "build-zlib/$file.o"
done
$AR rcs "$prefix/lib/libz.a" build-zlib/*.o
cp zlib*/zlib.h zlib*/zconf.h "$prefix/include"
printf 'Name: zlib\nDescription: zlib\nVersion: 1.2.13\nLibs: -L%s/lib -lz\nCflags: -I%s/include\n' "$prefix" "$prefix" \
  >"$prefix/lib/pkgconfig/zlib.pc"
made libjpeg-turbo all -DENABLE_SHARED=OFF -DWITH_TURBOJPEG=OFF -DWITH_SIMD=OFF
cp build-libjpeg-turbo/libjpeg.a "$prefix/lib"
cp build-libjpeg-turbo/jconfig.h libjpeg-turbo*/jpeglib.h libjpeg-turbo*/jmorecfg.h libjpeg-turbo*/jerror.h "$prefix/include"
(
  cd lcms2*/
  ./configure --host="$host" --prefix="$prefix" --disable-shared --without-jpeg --without-tiff
  make -C src -j"$(nproc)" install
  make install-pkgconfigDATA
  cp include/*.h "$prefix/include"
)
(
  cd libraw*/
  autoreconf -fi
  ./configure --host="$host" --prefix="$prefix" --disable-shared --enable-static --disable-examples \
    CXXFLAGS="-O2 -w $threads" LDFLAGS="-L$prefix/lib" \
    CPPFLAGS="-I$prefix/include -DLIBRAW_NODLL -DCMS_NO_REGISTER_KEYWORD"
  make -j"$(nproc)" install
)

# For the lens database, glib does without translations and without objects.
made pcre2 install -DPCRE2_BUILD_TESTS=OFF -DPCRE2_BUILD_PCRE2GREP=OFF -DPCRE2_SUPPORT_JIT=OFF
cp "$here/libintl.h" "$prefix/include"
$CC -O2 -w "-I$prefix/include" -c "$here/intl.c" -o intl.o
$AR rcs "$prefix/lib/libintl.a" intl.o
printf 'Name: libffi\nDescription: only objects need it\nVersion: 3.4.4\n' >"$prefix/lib/pkgconfig/libffi.pc"

{
  echo '[binaries]'
  echo "c = '$CC'"
  echo "cpp = '$CXX'"
  echo "objc = '$CC'"
  echo "ar = '$AR'"
  echo "$meson_programs"
  echo "pkgconfig = 'pkg-config'"
  echo '[host_machine]'
  echo "system = '$(echo "$system" | tr '[:upper:]' '[:lower:]')'"
  echo "cpu_family = '$processor'"
  echo "cpu = '$processor'"
  echo "endian = 'little'"
  echo '[properties]'
  echo "pkg_config_libdir = '$prefix/lib/pkgconfig'"
  echo '[built-in options]'
  echo "c_args = ['-I$prefix/include', '-w']"
  echo "c_link_args = ['-L$prefix/lib', '-lintl']"
  # It asks the compiler of C++ instead, where there is one.
  echo 'cpp_args = c_args'
  echo 'cpp_link_args = c_link_args'
} >cross.ini
(
  cd glib2.0*/
  sed -i -E "/^subdir\('(gobject|gthread|gmodule|gio|fuzzing|tools)'\)/d; s/dependency\('iconv'\)/[]/" meson.build
  mkdir -p subprojects/proxy-libintl
  printf "project('proxy-libintl', 'c')\nintl_dep = declare_dependency(link_args: ['-L%s/lib', '-lintl'])\n" "$prefix" \
    >subprojects/proxy-libintl/meson.build
  meson setup ../build-glib --wrap-mode=nodownload --cross-file ../cross.ini --default-library=static \
    -Dtests=false -Dnls=disabled -Dxattr=false -Dglib_debug=disabled -Dinstalled_tests=false -Dbuildtype=release
)
ninja -C build-glib glib/libglib-2.0.a
cp build-glib/glib/libglib-2.0.a "$prefix/lib"
cp -r glib2.0*/glib "$prefix/include/glib-2.0/"
cp glib2.0*/glib/glib*.h build-glib/glib/*.h "$prefix/include/glib-2.0/"
cp build-glib/glib/*.h "$prefix/include/glib-2.0/glib/"

printf 'Name: glib-2.0\nDescription: glib\nVersion: 2.74\nLibs: -L%s/lib -lglib-2.0\nCflags: -I%s/include/glib-2.0\n' "$prefix" "$prefix" \
  >"$prefix/lib/pkgconfig/glib-2.0.pc"
made lensfun lensfun -DBUILD_STATIC=ON -DBUILD_TESTS=OFF -DBUILD_DOC=OFF -DINSTALL_PYTHON_MODULE=OFF \
  -DINSTALL_HELPER_SCRIPTS=OFF -DGLIB2_BASE_DIR="$prefix" \
  -DGLIB2_LIBRARIES="$prefix/lib/libglib-2.0.a" -DGLIB2_INCLUDE_DIRS="$prefix/include/glib-2.0" \
  -DCMAKE_CXX_FLAGS="-I$prefix/include/glib-2.0 -DGLIB_STATIC_COMPILATION -w"
find build-lensfun -name 'lib*.a' -exec cp {} "$prefix/lib/" \;
find build-lensfun -name lensfun.h -exec cp {} "$prefix/include/lensfun/" \;
