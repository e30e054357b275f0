{
  'target_defaults': {
    'sources': [
      'addon/addon.cpp',
      'addon/jobs.cpp',
      'addon/params.cpp',
      'addon/photo_files.cpp',
      'addon/pixels.cpp',
      'src/background.cpp',
      'src/color_grade.cpp',
      'src/detail.cpp',
      'src/frame_warp.cpp',
      'src/framing.cpp',
      'src/heif.cpp',
      'src/layer_mask.cpp',
      'src/lens_database.cpp',
      'src/lens_distortion.cpp',
      'src/light_colour.cpp',
      'src/light_correction.cpp',
      'src/operators/color_mixer.cpp',
      'src/operators/dehaze.cpp',
      'src/operators/denoise.cpp',
      'src/operators/exposure.cpp',
      'src/operators/highlights_and_shadows.cpp',
      'src/operators/local_contrast.cpp',
      'src/operators/sharpen.cpp',
      'src/operators/split_toning.cpp',
      'src/operators/style_lut.cpp',
      'src/operators/tone.cpp',
      'src/operators/tone_curves.cpp',
      'src/operators/vignette.cpp',
      'src/operators/white_balance.cpp',
      'src/radial_blur.cpp',
      'src/raw/camera_look.cpp',
      'src/raw/denoise.cpp',
      'src/raw/develop.cpp',
      'src/raw/dht.cpp',
      'src/raw/highlights.cpp',
      'src/raw/lens_correction.cpp',
      'src/raw/mosaic.cpp',
      'src/raw/raw_file.cpp',
      'src/raw/white_balance.cpp',
      'src/quantize.cpp',
      'src/resample.cpp',
      'src/scratch.cpp',
      'src/shrink.cpp',
      'src/skin_tone.cpp',
      'src/strip.cpp',
      'src/surroundings.cpp',
      'src/thread_pool.cpp',
      'src/window.cpp',
    ],
    'defines': [
      'NAPI_VERSION=8',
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
            # Tuned for a processor whose vectors can read from tables.
            'cflags_cc': ['-mavx2', '-mfma', '-mtune=haswell'],
          },
        ],
      },
    ],
  ],
}
