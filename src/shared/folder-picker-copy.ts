export const OPEN_FOLDER_DIALOG_TITLE = '选择照片所在的文件夹（此处看不到图片属正常）';
export const OPEN_FOLDER_DIALOG_MESSAGE =
  '这里只列出文件夹，看不到图片是正常的。选中照片所在的文件夹后按“确定”即可导入。';

export const EMPTY_IMPORT_ERROR =
  '这个文件夹里没有可导入的照片，支持 JPG/PNG/TIFF/HEIC 及 RAW（RW2/CR3/NEF/ARW 等）';
export const EMPTY_IMPORT_MESSAGE = '未识别到可导入的照片';

export function openFolderDialogOptions() {
  return {
    title: OPEN_FOLDER_DIALOG_TITLE,
    message: OPEN_FOLDER_DIALOG_MESSAGE,
    properties: ['openDirectory'],
  };
}
