import { showToast } from '../../lib/toast';

/** After the user has added what lies at these paths. */
export async function tellUnopenable(paths: readonly string[]) {
  const count = await api.library.countUnopenable([...paths]).catch(() => 0);
  if (count === 0) return;
  showToast(`有 ${count} 张照片的文件名或文件夹名无法识别，没有导入。重命名后再导入即可`, {
    key: 'unopenable',
    tone: 'error',
    duration: 8000,
  });
}
