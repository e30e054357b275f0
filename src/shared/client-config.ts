import { PRODUCT_SETTINGS } from './product-settings';

export const HOME_RECOMMEND_THEMES = ['teal', 'cyan', 'blue', 'amber', 'violet', 'gray'] as const;
type HomeRecommendTheme = (typeof HOME_RECOMMEND_THEMES)[number];

/** One recommendation card of the home screen. */
export interface HomeRecommendItem {
  /** Unique in its list; the home screen has a local picture for each built-in id. */
  id: string;
  title: string;
  subtitle: string;
  cta: string;
  /** 'hero': a slide of the rotating strip; 'card': a side card. */
  tone: 'hero' | 'card';
  theme: HomeRecommendTheme;
  imageUrl?: string;
  /** 'none': a click says that the feature is coming. */
  actionType: 'external' | 'none';
  /** An https address for 'external', else empty. */
  actionTarget: string;
  sortOrder: number;
  enabled: boolean;
}

interface ClientFeatureFlags {
  showPanBinding: boolean;
  enableAccountCancel: boolean;
  homeRecommend: HomeRecommendItem[];
}

/** What the album service publishes for the desktop client. All addresses are https. */
export interface ClientConfig {
  agreementUrl: string;
  privacyUrl: string;
  supportQrUrl?: string;
  supportTitle: string;
  supportDescription: string;
  supportWorkHours: string;
  featureFlags: ClientFeatureFlags;
  configVersion: string;
  /** As the service writes it. */
  updatedAt?: string;
}

/** Times in milliseconds since the epoch. */
export interface ClientConfigCache {
  config: ClientConfig;
  cachedAt: number;
  expiresAt: number;
  source: 'remote';
}

const { websiteUrl } = PRODUCT_SETTINGS;

/** In force until the service or a fresh cache has answered. */
export const DEFAULT_CLIENT_CONFIG: ClientConfig = {
  agreementUrl: `${websiteUrl}/orvane-user-usage-agreement.html`,
  privacyUrl: `${websiteUrl}/orvane-privacy-policy.html`,
  supportTitle: '人工客服',
  supportDescription: '请使用企业微信扫一扫下方二维码联系客服',
  supportWorkHours: '工作时间请以企业微信客服回复为准',
  featureFlags: {
    showPanBinding: true,
    enableAccountCancel: true,
    homeRecommend: [
      {
        id: 'auto-color',
        title: 'AI 一键调色',
        subtitle: '打开精修，一键给出影楼级基础色',
        cta: '立即体验',
        tone: 'hero',
        theme: 'teal',
        actionType: 'none',
        actionTarget: '',
        sortOrder: 10,
        enabled: true,
      },
      {
        id: 'portrait',
        title: '人像美颜美型',
        subtitle: '磨皮 · 美白 · 瘦脸自然过渡',
        cta: '去看看',
        tone: 'card',
        theme: 'cyan',
        actionType: 'none',
        actionTarget: '',
        sortOrder: 20,
        enabled: true,
      },
      {
        id: 'sky',
        title: '智能换天空',
        subtitle: '证件照 / 外景一键换天',
        cta: '去看看',
        tone: 'card',
        theme: 'blue',
        actionType: 'none',
        actionTarget: '',
        sortOrder: 30,
        enabled: true,
      },
      {
        id: 'style',
        title: '风格 LUT',
        subtitle: '内置胶片与活动色调预设',
        cta: '去看看',
        tone: 'card',
        theme: 'amber',
        actionType: 'none',
        actionTarget: '',
        sortOrder: 40,
        enabled: true,
      },
    ],
  },
  configVersion: 'builtin-v1',
};
