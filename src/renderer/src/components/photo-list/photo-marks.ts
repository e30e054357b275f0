import type { PhotoColorLabel, PhotoMarks } from '#shared/library-types';

export const COLOR_LABELS: { id: Exclude<PhotoColorLabel, 'none'>; name: string; color: string }[] = [
  { id: 'red', name: '红色', color: '#e84040' },
  { id: 'yellow', name: '黄色', color: '#f5a623' },
  { id: 'green', name: '绿色', color: '#27ae60' },
  { id: 'blue', name: '蓝色', color: '#2d9cdb' },
  { id: 'purple', name: '紫色', color: '#9b59b6' },
];

const labelOf = (marks: PhotoMarks) => COLOR_LABELS.find(({ id }) => id === marks.colorLabel);

export const labelColor = (marks: PhotoMarks) => labelOf(marks)?.color;

const FLAG_NAMES = { pick: '精选', reject: '排除', none: '' };

/** Such as "3 星，精选，红色"; empty without marks. */
export function describeMarks(marks: PhotoMarks): string {
  const { rating, flag } = marks;
  return [rating > 0 && `${rating} 星`, FLAG_NAMES[flag], labelOf(marks)?.name].filter(Boolean).join('，');
}
