{
  'variables': {
    'engine_sources': [
      'addon/addon.cpp',
      'addon/jobs.cpp',
      'addon/params.cpp',
      'addon/pixels.cpp',
      'src/color_grade.cpp',
      'src/lens_database.cpp',
      'src/operators/exposure.cpp',
      'src/thread_pool.cpp',
    ],
  },
  'target_defaults': {
    'sources': ['<@(engine_sources)'],
    'defines': ['NAPI_VERSION=8', 'NAPI_CPP_EXCEPTIONS', 'NODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS'],
    'include_dirs': [
      'src',
      '<!(node -p "require(\'node-addon-api\').include_dir")',
      # The lens library's own flags would ask for the headers of glib, which it hides.
      '<!@(pkg-config --variable=includedir lensfun)',
    ],
    'cflags_cc!': ['-fno-exceptions'],
    'cflags_cc': [
      '-fvisibility=hidden',
      '<!@(pkg-config --cflags libraw_r)',
      # Without them the compiler keeps a loop with a root or a choice in it from running on vectors.
      '-fno-math-errno',
      '-fno-trapping-math',
    ],
    'libraries': ['<!@(pkg-config --libs lensfun libraw_r)'],
    'ldflags': [
      # Threads of the engine outlive the worker thread that loaded it.
      '-Wl,-z,nodelete',
    ],
  },
  'targets': [{ 'target_name': 'pellux_native' }],
  'conditions': [
    [
      'target_arch=="x64"',
      {
        'target_defaults': {},
        'targets': [{ 'target_name': 'pellux_native_avx2', 'cflags_cc': ['-mavx2', '-mfma'] }],
      },
    ],
  ],
}
