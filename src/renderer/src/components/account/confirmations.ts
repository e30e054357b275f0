import type { Question } from '../../ui';

export type AccountAction = 'logout' | 'cancel-account' | 'unbind-pan';

export const CONFIRMATIONS: Record<AccountAction, Question> = {
  logout: {
    title: '退出登录',
    text: '退出后需要重新使用手机号验证码登录。',
    action: '确认退出',
  },
  'cancel-account': {
    title: '注销账号',
    text: '注销后将无法上传及管理照片。本机照片不会删除。',
    action: '永久注销',
    danger: true,
  },
  'unbind-pan': {
    title: '解除百度网盘授权',
    text: '解除后将暂停云端上传，已经上传的文件不会从百度网盘删除。',
    action: '解除授权',
    danger: true,
  },
};
