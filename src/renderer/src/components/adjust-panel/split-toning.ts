/** What the section's reset takes back. */
export const TONING_GROUPS = [
  {
    title: '分离色调',
    sliders: [
      { param: 'splitShadowHue', label: '阴影 色相', min: 0, track: 'split-hue' },
      { param: 'splitShadowSat', label: '阴影 饱和', min: 0, track: 'saturation', trackColor: '#5b8def' },
      { param: 'splitHighlightHue', label: '高光 色相', min: 0, track: 'split-hue' },
      { param: 'splitHighlightSat', label: '高光 饱和', min: 0, track: 'saturation', trackColor: '#f0b429' },
      { param: 'splitBalance', label: '平衡' },
    ],
  },
  {
    title: '细节',
    sliders: [
      { param: 'globalHue', label: '全局色相', track: 'hue' },
      { param: 'midtones', label: '中间调' },
      { param: 'sharpen', label: '锐化', min: 0 },
      { param: 'denoise', label: '去噪', min: 0 },
    ],
  },
] as const;
