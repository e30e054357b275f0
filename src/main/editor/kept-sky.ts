/** For the user, why a photo keeps its sky though its edit has another one. */
export const KEPT_SKY = {
  unknown: '换天空未生效：当前版本没有这款天空',
  notThere: '换天空未生效：未检测到天空',
  noMatte: '换天空未生效：遮罩不可用',
  noModel: '换天空未生效：模型文件缺失',
  noRuntime: '换天空未生效：安装包缺少独立 Node 运行时',
  failed: '换天空未生效：天空识别失败',
} as const;
