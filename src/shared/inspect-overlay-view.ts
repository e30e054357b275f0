/** What the canvas shows of the photo, for planning its detail at high zoom. */
export interface InspectOverlayView {
  /** Of the main scroll pane, in layout pixels, as the next three. */
  scrollLeft: number;
  scrollTop: number;
  viewWidth: number;
  viewHeight: number;
  /** The pane's longer side in device pixels. */
  physicalStageEdge: number;
  /** The preview as turned, straightened and cropped. */
  previewDisplay: { width: number; height: number };
  memoryPressure: boolean;
  compareEnabled: boolean;
  /** The crop tool is open. */
  cropUi: boolean;
}
