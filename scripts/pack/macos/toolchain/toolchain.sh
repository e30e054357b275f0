# zig's clang with LLVM's linker, for `cross/libraries.sh` and `cross/engine.sh`. The environment names ZIG, its program,
# and for which PROCESSOR and OLDEST_SYSTEM it is to build.
PATH=$(realpath "$(dirname "$1")"):$PATH
processor=$PROCESSOR system=Darwin host=$PROCESSOR-apple-darwin
CC=mac-cc CXX=mac-c++ AR=llvm-ar RANLIB=llvm-ranlib
export MAC_TARGET="$PROCESSOR-macos.$OLDEST_SYSTEM"
threads='-Xclang -fopenmp'
system_root=
cmake_settings='set(CMAKE_INSTALL_NAME_TOOL /bin/true CACHE FILEPATH "")
set(CMAKE_OSX_SYSROOT "" CACHE STRING "")
set(CMAKE_OSX_DEPLOYMENT_TARGET "" CACHE STRING "")'
meson_programs="strip = 'true'"
wide=

# The functions run in shells of their own: `engine.sh` has variables of the same names.

# linked FILE OPTION...: only the named symbols are seen from outside. Node has a C++ library of its own, and where the
# two know the same names, the system would mix them.
linked() (
  file=$1
  shift
  scratch=$(mktemp -d)
  mkdir -p "$scratch/usr/lib"
  ln -s "$(dirname "$ZIG")/lib/libc/darwin/libSystem.tbd" "$scratch/usr/lib/"
  echo 'int one;' >"$scratch/one.cpp"
  own_libraries=$($CXX -shared -v "$scratch/one.cpp" -o "$scratch/one" 2>&1 | grep '^zig ld' | tr ' ' '\n' | grep '\.a$')
  lld -flavor darwin -dylib -arch "$(echo "$processor" | sed s/aarch64/arm64/)" \
    -platform_version macos "$OLDEST_SYSTEM" "$OLDEST_SYSTEM" -syslibroot "$scratch" -dead_strip -x -adhoc_codesign \
    -install_name "@loader_path/$(basename "$file")" -o "$file" "$@" $own_libraries -lSystem
  rm -r "$scratch"
)

# library FILE ARCHIVE PART...
library() (
  file=$1.dylib archive=$2
  shift 2
  case $(basename "$file") in
    libraw_r*) seen='_libraw_* __Z*LibRaw*' ;;
    liblensfun*) seen='_lf_* __Z*lf[A-Z]*' ;;
    libheif*) seen='_heif_*' ;;
    libde265*) seen='_de265_*' ;;
    libglib*) seen='_g_* _glib_*' ;;
    libomp*) seen='___kmpc_* _omp_* _kmp_*' ;;
  esac
  linked "$file" $(echo "$seen" | sed 's/[^ ]*/-exported_symbol &/g') -force_load "$archive" "$@"
  echo "$file"
)

# module FILE OBJECTS PART...
module() (
  file=$1.node objects=$2
  shift 2
  # Node itself has them.
  of_node=$(llvm-nm -u "$objects"/*.o | grep -oE '_n(api|ode_api)_\w+' | sort -u | sed 's/^/-U /')
  linked "$file" -exported_symbol '_n*_module_*' $of_node "$objects"/*.o "$@"
)

runtime() { :; }
