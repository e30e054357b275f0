export type PhotoSwitchPhase = 'switching' | 'restoring';

export interface PhotoSwitchHintInput {
  phase: PhotoSwitchPhase | null;
  photoName: string | null;
  skyRendering: boolean;
  /** The frame on show is older than the edit. */
  sliderStale: boolean;
}

/** What the editor is busy with, in a few words. */
export function photoSwitchProcessingHint(input: PhotoSwitchHintInput): string | null {
  if (input.phase === 'switching') {
    const name = input.photoName?.trim();
    return name ? `正在切换到 ${name}` : '正在切换照片';
  }
  if (input.phase === 'restoring') return '正在恢复已保存效果';
  if (input.skyRendering) return '换天空处理中';
  return input.sliderStale ? '效果处理中' : null;
}
