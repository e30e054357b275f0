#!/bin/sh
# engine.sh LIBRARIES OUT: the image engine for Windows on x64, with Debian's mingw-w64, and all DLLs that it loads.
# Runs in the checkout.
set -e
libraries=$1 out=$2
host=x86_64-w64-mingw32
compiler=$host-g++-posix
objects=$out/objects
mkdir -p "$objects"
sources=$(cd native && find addon src -name '*.cpp' | sort)

echo "#define PELLUX_VERSION \"$(node -p "require('./package.json').version")\"" >"$out/version.h"
node_headers=$(dirname "$(find "$(dirname "$(dirname "$(command -v node)")")/include" /usr/include -name node_api.h 2>/dev/null | head -1)")

# The libraries under the LGPL stay files of their own, which anyone may exchange.
dll() {
  name=$1 whole=$2
  shift 2
  $compiler -shared -s -o "$out/$name.dll" -Wl,--export-all-symbols \
    -Wl,--whole-archive "$libraries/lib/$whole.a" -Wl,--no-whole-archive "-L$libraries/lib" -fopenmp "$@"
}
system='-lws2_32 -lole32 -lshell32 -lwinmm -luuid'
dll libraw_r libraw_r -l:liblcms2.a -l:libjpeg.a -l:libz.a $system
dll libde265 libde265
dll libheif libheif "$out/libde265.dll"
dll libglib-2.0 libglib-2.0 -l:libpcre2-8.a -l:libintl.a $system
dll liblensfun liblensfun -l:libtre_regex.a "$out/libglib-2.0.dll" $system

export FLAGS="-std=gnu++17 -O3 -w -fopenmp -fno-math-errno -fno-trapping-math -fexceptions -include $out/version.h \
  -DNAPI_VERSION=8 -DNODE_ADDON_API_CPP_EXCEPTIONS -DNODE_ADDON_API_CPP_EXCEPTIONS_ALL \
  -DNODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS -DBUILDING_NODE_EXTENSION -DLIBRAW_NODLL -DLIBHEIF_STATIC_BUILD \
  -DCONF_LENSFUN_STATIC -DNOMINMAX -Inative/src -Inode_modules/node-addon-api -I$node_headers -I$libraries/include"

engine() {
  name=$1
  shift
  mkdir -p "$objects/$name"
  for source in $sources; do
    echo "native/$source $objects/$name/$(echo "$source" | tr / _).o"
  done | xargs -P "$(nproc)" -L 1 sh -c "$compiler \$FLAGS -DNODE_GYP_MODULE_NAME=$name $* -c \$0 -o \$1"
  # What the engine asks of Node, by the name of Node's program.
  { printf 'LIBRARY node.exe\nEXPORTS\n'; $host-nm -u "$objects/$name"/*.o | sed -nE 's/.*__imp_(n(api|ode_api)_)/\1/p' | sort -u; } \
    >"$out/node.def"
  $host-dlltool -d "$out/node.def" -l "$out/libnode.a"
  $compiler -shared -s -fopenmp -o "$out/$name.node" "$objects/$name"/*.o \
    "$out"/liblensfun.dll "$out"/libheif.dll "$out"/libraw_r.dll "$out/libnode.a" $system
}
engine pellux_native -msse4.2
# Windows aligns a stack to 16 bytes, which wider aligned moves would crash on.
engine pellux_native_avx2 -mavx2 -mfma -Wa,-muse-unaligned-vector-move
engine pellux_native_avx512 -march=x86-64-v4 -mprefer-vector-width=512 -Wa,-muse-unaligned-vector-move

for name in libstdc++-6 libgcc_s_seh-1 libgomp-1 libwinpthread-1; do
  cp "$(find /usr/lib/gcc/$host/*-posix /usr/$host/lib -name "$name.dll" | head -1)" "$out"
done
