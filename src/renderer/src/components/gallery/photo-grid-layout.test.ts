/*
 * Checks which rows the photo grid creates for a scroll position, and that odd sizes and positions
 * give usable numbers.
 */
import { expect, test } from 'vitest';
import { cellPosition, layOutPhotoGrid } from './photo-grid-layout';

const view = {
  width: 1000,
  height: 700,
  scrollTop: 1000,
  count: 200,
  cellMinWidth: 150,
  gap: 8,
  overscanRows: 3,
};

test('creates the rows around what is in sight', () => {
  // floor(1008 / 158) = 6 columns of (1000 - 40) / 6 = 160 pixels. Scroll row 5 less 3 spare rows
  // gives row 2, index 12; the end is row 2 + 5 + 6 = 13, index 78.
  const layout = layOutPhotoGrid(view);
  expect(layout).toEqual({
    columns: 6,
    cellSide: 160,
    rowHeight: 168,
    contentHeight: 5704,
    firstIndex: 12,
    endIndex: 78,
  });
  expect(cellPosition(13, layout.columns, layout.rowHeight)).toEqual({ x: 168, y: 336 });
});

test.each([
  ['without photos', { count: 0, scrollTop: 0 }, { contentHeight: 0, endIndex: 0 }],
  ['narrower than a cell', { width: 100 }, { columns: 1, cellSide: 100 }],
  ['not yet measured', { width: 0 }, { columns: 1, cellSide: 0 }],
  ['scrolled past the end', { scrollTop: 99_999 }, { endIndex: 200 }],
])('copes when it is %s', (_, changed, expected) => {
  expect(layOutPhotoGrid({ ...view, ...changed })).toMatchObject(expected);
});
