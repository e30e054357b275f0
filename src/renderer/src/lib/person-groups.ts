/*
 * Gives the Chinese word for each group; the Record type demands all of them.
 */
import type { FaceReshapePersonGroup } from '#shared/process-params';

export const GROUP_WORDS: Record<FaceReshapePersonGroup, string> = {
  female: '女',
  male: '男',
  child: '儿童',
};
