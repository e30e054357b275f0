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
    'variables': {
      'flags': [
        '<!@(pkg-config --cflags libheif libraw_r)',
        '-fvisibility=hidden',
        # Loops with a root or a choice in them run on vectors only with these.
        '-fno-math-errno',
        '-fno-trapping-math',
      ],
    },
    'conditions': [
      [
        'OS=="mac"',
        {
          'include_dirs': ['<!(brew --prefix libomp)/include'],
          'xcode_settings': {
            'OTHER_CPLUSPLUSFLAGS': ['<@(flags)', '-std=gnu++17', '-fexceptions', '-Xclang', '-fopenmp'],
          },
          # By name, since one of them would also ask for a C++ library that Macs no longer have.
          'libraries': [
            '<!@(pkg-config --libs-only-L lensfun libheif libraw_r)',
            '-L<!(brew --prefix libomp)/lib',
            '-llensfun',
            '-lheif',
            '-lraw_r',
            '-lomp',
          ],
        },
        {
          'cflags_cc!': ['-fno-exceptions'],
          'cflags_cc': ['<@(flags)', '-fopenmp'],
          'libraries': ['<!@(pkg-config --libs lensfun libheif libraw_r)'],
          # The engine's threads outlive the worker thread that loaded it.
          'ldflags': ['-Wl,-z,nodelete', '-fopenmp'],
        },
      ],
    ],
  },
  'targets': [
    {
      'target_name': 'pellux_native',
      'variables': { 'vectors': ['-msse4.2'] },
      'conditions': [
        [
          'target_arch=="x64"',
          { 'cflags_cc': ['<@(vectors)'], 'xcode_settings': { 'OTHER_CPLUSPLUSFLAGS': ['<@(vectors)'] } },
        ],
      ],
    },
  ],
  'conditions': [
    [
      'target_arch=="x64"',
      {
        'targets': [
          {
            'target_name': 'pellux_native_avx2',
            'variables': { 'vectors': ['-mavx2', '-mfma'] },
            'cflags_cc': ['<@(vectors)'],
            'xcode_settings': { 'OTHER_CPLUSPLUSFLAGS': ['<@(vectors)'] },
          },
          {
            'target_name': 'pellux_native_avx512',
            'variables': { 'vectors': ['-march=x86-64-v4', '-mprefer-vector-width=512'] },
            'cflags_cc': ['<@(vectors)'],
            'xcode_settings': { 'OTHER_CPLUSPLUSFLAGS': ['<@(vectors)'] },
          },
        ],
      },
    ],
  ],
}
