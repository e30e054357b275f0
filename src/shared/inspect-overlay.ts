import type { EditGeometry } from './editor-types';
import type { InspectGradeKind } from './inspect-grade-classify';
import type { PixelRect } from './preview-inspect-tiles';
import type { ProcessParams } from './process-params';
import type { Size } from './rect';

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
  previewDisplay: Size;
  memoryPressure: boolean;
  compareEnabled: boolean;
  /** The crop tool is open. */
  cropUi: boolean;
}

/** The visible part of the open photo, to be graded from its file. */
export interface InspectViewportRequest {
  sourcePath: string;
  /** In pixels of the displayed preview frame. */
  viewport: PixelRect;
  params: ProcessParams;
  /** The crop only when the view shows the picture cropped. */
  geometry: EditGeometry;
  /** The displayed preview frame. */
  previewSize: Size;
}

export type InspectViewportResult =
  | {
      ok: true;
      /** Interleaved, sRGB-encoded: the viewport alone, in pixels of the displayed source frame. */
      rgb: Float32Array;
      width: number;
      height: number;
      originX: number;
      originY: number;
      kind: Exclude<InspectGradeKind, 'full-frame'>;
      tileCount: number;
    }
  | { ok: false; reason: 'full-frame'; kind: InspectGradeKind }
  | {
      ok: false;
      reason: 'flag-off' | 'memory-pressure' | 'working-set' | 'raw-full-frame' | 'source-fits-preview';
    };

/** A sharp piece of the picture that lies over the preview. */
export interface InspectOverlayFrame {
  rgba: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
  /** Where it belongs, in preview pixels. */
  previewViewport: PixelRect;
}
