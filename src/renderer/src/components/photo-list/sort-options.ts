import type { PhotoSortKey } from '../../stores/library';

export const SORT_OPTIONS: readonly { value: PhotoSortKey; label: string }[] = [
  { value: 'manual', label: '手动排序' },
  { value: 'name', label: '文件名' },
  { value: 'rating', label: '星级' },
  { value: 'flag', label: '旗标' },
  { value: 'color', label: '色标' },
  { value: 'marks', label: '综合标注' },
];
