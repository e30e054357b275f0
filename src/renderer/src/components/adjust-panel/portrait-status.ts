import type { useEditorStore } from '../../stores/editor';

type Editor = ReturnType<typeof useEditorStore>;

export interface PortraitNote {
  text: string;
  /** Over in a moment, on every photo. */
  passing?: boolean;
}

const waiting = (text: string): PortraitNote => ({ text, passing: true });
const failed = (what: string, error: string | null): PortraitNote => ({
  text: `${what}：${error ?? '未知错误'}`,
});

/** What the skin tools wait for, or why they change nothing; null when all is well. */
export function skinStatus({ skinAlphaStatus, skinAlphaError }: Editor): PortraitNote | null {
  if (skinAlphaStatus === 'running') return waiting('正在检测人像…');
  if (skinAlphaStatus === 'empty') return { text: '未在照片中检测到人像，全身美白/红润暂不生效。' };
  return skinAlphaStatus === 'error' ? failed('人像检测失败', skinAlphaError) : null;
}

/** Of the tools by that name, which need a face. */
export function faceSearchStatus(
  { faceGeomsStatus, faceGeomsError }: Editor,
  tools: string,
): PortraitNote | null {
  if (faceGeomsStatus === 'running') return waiting('正在检测人脸…');
  if (faceGeomsStatus === 'empty') return { text: `未在照片中检测到人脸，${tools}暂不生效。` };
  return faceGeomsStatus === 'error' ? failed('人脸检测失败', faceGeomsError) : null;
}

/** Of those that need its skin as well. */
export const faceStatus = (editor: Editor) => faceSearchStatus(editor, '修瑕') ?? skinStatus(editor);

/** Of the one person that the body tools change. */
export function bodyStatus({ bodyPoseStatus, bodyPoseError }: Editor): PortraitNote | null {
  if (bodyPoseStatus === 'running') return waiting('正在检测人体姿态…');
  if (bodyPoseStatus === 'empty') return { text: '未在照片中检测到单人姿态（或检测到多人），瘦身暂不生效。' };
  return bodyPoseStatus === 'error' ? failed('人体姿态检测失败', bodyPoseError) : null;
}
