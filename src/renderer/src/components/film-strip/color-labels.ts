import type { PhotoColorLabel } from '#shared/library-types';

export const COLOR_LABELS: { id: Exclude<PhotoColorLabel, 'none'>; name: string; color: string }[] = [
  { id: 'red', name: '红色', color: '#e84040' },
  { id: 'yellow', name: '黄色', color: '#f5a623' },
  { id: 'green', name: '绿色', color: '#27ae60' },
  { id: 'blue', name: '蓝色', color: '#2d9cdb' },
  { id: 'purple', name: '紫色', color: '#9b59b6' },
];
