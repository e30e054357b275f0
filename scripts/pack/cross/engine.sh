#!/bin/sh
# engine.sh TOOLCHAIN LIBRARIES OUT: the image engine for another system, which the toolchain is for, and all libraries
# that it loads. Runs in the checkout.
set -e
. "$1"
libraries=$2 out=$3
objects=$out/objects
mkdir -p "$objects"
sources=$(cd native && find addon src -name '*.cpp' | sort)

echo "#define PELLUX_VERSION \"$(node -p "require('./package.json').version")\"" >"$out/version.h"
node_headers=$(dirname "$(find "$(dirname "$(dirname "$(command -v node)")")/include" /usr/include -name node_api.h 2>/dev/null | head -1)")

archive() {
  if [ -e "$libraries/lib/lib$1.a" ]; then echo "$libraries/lib/lib$1.a"; fi
}
# The libraries under the LGPL stay files of their own, which anyone may exchange.
openmp=$(archive omp)
if [ "$openmp" ]; then openmp=$(library "$out/libomp" "$openmp"); fi
raw=$(library "$out/libraw_r" "$(archive raw_r)" "$(archive lcms2)" "$(archive jpeg)" "$(archive z)" $openmp)
hevc=$(library "$out/libde265" "$(archive de265)")
heif=$(library "$out/libheif" "$(archive heif)" "$hevc")
glib=$(library "$out/libglib-2.0" "$(archive glib-2.0)" "$(archive pcre2-8)" "$(archive intl)")
lenses=$(library "$out/liblensfun" "$(archive lensfun)" $(archive tre_regex) "$glib")

export CXX
export FLAGS="-std=gnu++17 -O3 -w $threads -fvisibility=hidden -fno-math-errno -fno-trapping-math -fexceptions \
  -include $out/version.h -DNAPI_VERSION=8 -DNODE_ADDON_API_CPP_EXCEPTIONS -DNODE_ADDON_API_CPP_EXCEPTIONS_ALL \
  -DNODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS -DBUILDING_NODE_EXTENSION -DLIBRAW_NODLL -DLIBHEIF_STATIC_BUILD \
  -DCONF_LENSFUN_STATIC -DNOMINMAX -Inative/src -Inode_modules/node-addon-api -I$node_headers -I$libraries/include"

engine() {
  name=$1
  shift
  mkdir -p "$objects/$name"
  for source in $sources; do
    echo "native/$source $objects/$name/$(echo "$source" | tr / _).o"
  done | xargs -P "$(nproc)" -L 1 sh -c "\$CXX \$FLAGS -DNODE_GYP_MODULE_NAME=$name $* -c \$0 -o \$1"
  module "$out/$name" "$objects/$name" "$lenses" "$heif" "$raw" $openmp $(archive cpu_model)
}
if [ "$processor" = x86_64 ]; then
  engine pellux_native -msse4.2
  engine pellux_native_avx2 -mavx2 -mfma "$wide"
  engine pellux_native_avx512 -march=x86-64-v4 -mprefer-vector-width=512 "$wide"
else
  engine pellux_native
fi
runtime "$out"
