import { faceIndicesForGroup, isFaceReshapePersonGroup, type ProcessParams } from '#shared/process-params';
import { GROUP_WORDS } from '../../lib/person-groups';
import type { DetectorStatus } from '../../stores/editor/state';

export interface FaceIdState {
  params: Partial<ProcessParams> | null;
  faceCount: number;
  faceStatus: DetectorStatus;
  tagStatus: 'idle' | 'running' | 'ready' | 'error';
  tagError: string | null;
  overlayOpen: boolean;
  selectedFace: number | null;
}

/** What the face-ID section tells, and whether the sliders have nobody to act on. */
export function faceIdHint(shown: FaceIdState): { text: string; warns: boolean } {
  const { params, faceCount, overlayOpen, selectedFace } = shown;
  const target = params?.reshapeTarget;
  const summary = taggingSummary(shown);
  const told = (text: string, warns = false) => ({ text, warns });
  const group = isFaceReshapePersonGroup(target) ? target : null;
  const inGroup = group ? faceIndicesForGroup(params!, group, faceCount).length : 0;
  const warns = group !== null && inGroup === 0;
  if (!overlayOpen) return told(`点击人脸图标可查看识别框 · ${summary}`, warns);
  if (group) {
    const word = `「${GROUP_WORDS[group]}」`;
    return inGroup === 0
      ? told(`${word}组 0 张脸 — 美型不会生效；请点右侧图标，把人脸框改成${word}`, true)
      : told(`${word}组 ${inGroup} 张脸 · 点框可改标`);
  }
  if (target === 'face') {
    const face = selectedFace ?? params?.reshapeFaceIndex;
    return told(face == null ? '请在预览图上点击要修的人脸' : `第 ${face + 1} 张脸 · 下方可改女/男/儿童`);
  }
  return told(
    faceCount > 1 ? `当前修全部 ${faceCount} 张脸 · ${summary}` : `当前修检测到的人脸 · ${summary}`,
  );
}

function taggingSummary({ params, faceCount, faceStatus, tagStatus, tagError }: FaceIdState): string {
  if (tagStatus === 'running' || faceStatus === 'running') return '正在自动识别女/男/儿童…';
  const tags = Object.values(params?.faceGroupTags ?? {});
  const count = (group: string) => tags.filter((tag) => tag === group).length;
  if (tags.length > 0) {
    return `已自动识别 女${count('female')} 男${count('male')} 童${count('child')}（点框可改错标）`;
  }
  if (tagStatus === 'error') return `自动识别失败：${tagError || '未知错误'}（可点图标后手动改标）`;
  if (faceStatus === 'ready' && faceCount > 0) return '尚未打上性别标签，点右侧图标重试或手动改标';
  return faceStatus === 'empty' ? '未检测到人脸' : '进入人像美化后将自动识别';
}
