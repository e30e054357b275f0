export interface PhotoGridView {
  /** The scrolling area's inside, and how far it is scrolled; in pixels. */
  width: number;
  height: number;
  scrollTop: number;
  count: number;
  cellMinWidth: number;
  gap: number;
  /** Rows created beyond the visible ones. */
  overscanRows: number;
}

export interface PhotoGridLayout {
  columns: number;
  /** Cells are square. */
  cellSide: number;
  rowHeight: number;
  contentHeight: number;
  /** The items to create: from the first up to the end, which is not among them. */
  firstIndex: number;
  endIndex: number;
}

export function layOutPhotoGrid(view: PhotoGridView): PhotoGridLayout {
  const { width, height, scrollTop, count, cellMinWidth, gap, overscanRows } = view;
  const columns = width <= 0 ? 1 : Math.max(1, Math.floor((width + gap) / (cellMinWidth + gap)));
  const cellSide = Math.max(0, (width - gap * (columns - 1)) / columns);
  const rowHeight = cellSide + gap;
  const rows = Math.ceil(count / columns);
  const contentHeight = Math.max(0, rows * rowHeight - gap);
  let [firstIndex, endIndex] = [0, 0];
  if (rowHeight > 0) {
    const firstRow = Math.max(0, Math.floor(scrollTop / rowHeight) - overscanRows);
    const endRow = Math.min(rows, firstRow + Math.ceil(height / rowHeight) + 2 * overscanRows);
    firstIndex = firstRow * columns;
    endIndex = Math.min(count, endRow * columns);
  }
  return { columns, cellSide, rowHeight, contentHeight, firstIndex, endIndex };
}

export function cellPosition(index: number, columns: number, rowHeight: number) {
  return { x: (index % columns) * rowHeight, y: Math.floor(index / columns) * rowHeight };
}
