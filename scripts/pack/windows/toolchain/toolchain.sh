# Debian's mingw-w64, for `cross/libraries.sh` and `cross/engine.sh`.
system=Windows processor=x86_64 host=x86_64-w64-mingw32
CC=$host-gcc-posix CXX=$host-g++-posix AR=$host-ar RANLIB=$host-ranlib
threads=-fopenmp
system_root=/usr/$host
cmake_settings="set(CMAKE_RC_COMPILER $host-windres)"
meson_programs="windres = '$host-windres'"
# Windows aligns a stack to 16 bytes, which wider aligned moves would crash on.
wide=-Wa,-muse-unaligned-vector-move

system_libraries='-lws2_32 -lole32 -lshell32 -lwinmm -luuid'

# The functions run in shells of their own: `engine.sh` has variables of the same names.

# library FILE ARCHIVE PART...
library() (
  file=$1.dll archive=$2
  shift 2
  $CXX -shared -s -o "$file" -Wl,--export-all-symbols -Wl,--whole-archive "$archive" -Wl,--no-whole-archive \
    -fopenmp "$@" $system_libraries
  echo "$file"
)

# module FILE OBJECTS PART...
module() (
  file=$1.node objects=$2
  shift 2
  # What the engine asks of Node, by the name of Node's program.
  { printf 'LIBRARY node.exe\nEXPORTS\n'; $host-nm -u "$objects"/*.o | sed -nE 's/.*__imp_(n(api|ode_api)_)/\1/p' | sort -u; } \
    >"$objects/node.def"
  $host-dlltool -d "$objects/node.def" -l "$objects/libnode.a"
  $CXX -shared -s -fopenmp -o "$file" "$objects"/*.o "$@" "$objects/libnode.a" $system_libraries
)

# What the compiler's own libraries are in the given folder.
runtime() {
  for name in libstdc++-6 libgcc_s_seh-1 libgomp-1 libwinpthread-1; do
    $host-strip -o "$1/$name.dll" "$(find /usr/lib/gcc/$host/*-posix /usr/$host/lib -name "$name.dll" | head -1)"
  done
}
