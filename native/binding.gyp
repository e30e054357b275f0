{
  'target_defaults': {
    'sources': [
      '<!@(node -p "require(\'fs\').readdirSync(\'.\', { recursive: true }).filter((file) => /^(addon|src).*\\.cpp$/.test(file)).sort().join(\' \')")',
    ],
    'defines': [
      'NAPI_VERSION=8',
      'PELLUX_VERSION=<!(node -p "JSON.stringify(require(\'../package.json\').version)")',
      'NODE_ADDON_API_CPP_EXCEPTIONS',
      'NODE_ADDON_API_CPP_EXCEPTIONS_ALL',
      # A worker thread can be terminated in the middle of a call.
      'NODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS',
    ],
    'include_dirs': [
      'src',
      '<!(node -p "require(\'node-addon-api\').include_dir")',
      # The whole of this library's flags would need the headers of glib, which the engine doesn't.
      '<!(pkg-config --variable=includedir lensfun)',
    ],
    'cflags_cc!': ['-fno-exceptions'],
    'cflags_cc': [
      '<!@(pkg-config --cflags libheif libraw_r)',
      '-fvisibility=hidden',
      '-fopenmp',
      # Loops with a root or a choice in them run on vectors only with these.
      '-fno-math-errno',
      '-fno-trapping-math',
    ],
    'libraries': ['<!@(pkg-config --libs lensfun libheif libraw_r)'],
    # The engine's threads outlive the worker thread that loaded it.
    'ldflags': ['-Wl,-z,nodelete', '-fopenmp'],
  },
  'targets': [
    {
      'target_name': 'pellux_native',
      'conditions': [['target_arch=="x64"', { 'cflags_cc': ['-msse4.2'] }]],
    },
  ],
  'conditions': [
    [
      'target_arch=="x64"',
      {
        'targets': [
          {
            'target_name': 'pellux_native_avx2',
            'cflags_cc': ['-mavx2', '-mfma'],
          },
          {
            'target_name': 'pellux_native_avx512',
            'cflags_cc': ['-march=x86-64-v4', '-mprefer-vector-width=512'],
          },
        ],
      },
    ],
  ],
}
