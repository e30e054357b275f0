import { html } from 'hono/html';
import { PRODUCT_SETTINGS } from '#shared/product-settings';
import { page } from './page';
import type { RequestWork } from './requests';
import type { Service } from './service';

const AGREEMENT = 'orvane-user-usage-agreement.html';
const PRIVACY = 'orvane-privacy-policy.html';

/** What the application asks, and shows, before anybody has signed in. */
export function clientWork({ app, switches, address }: Service) {
  app.get(`/${AGREEMENT}`, (c) =>
    c.html(
      page(
        '个人用户协议',
        html`<p>登录和相册服务由 Orvane Tavio 自带，只在您的电脑上运行。</p>
          <ul>
            <li>照片、修图参数和导出的成片归您所有，请只处理您有权使用的照片。</li>
            <li>请妥善保管手机号和验证码。同一账号同时只能在一台设备上登录。</li>
            <li>请为重要照片另存备份。</li>
            <li>您可以随时在「个人中心」退出登录或注销账号，本机照片不会因此删除。</li>
          </ul>`,
      ),
    ),
  );

  app.get(`/${PRIVACY}`, (c) =>
    c.html(
      page(
        '隐私协议',
        html`<p>服务在您的电脑上运行，以下资料只保存在本机的应用数据文件夹中。</p>
          <ul>
            <li>账号：手机号、昵称、注册时间和网盘授权状态。</li>
            <li>登录：设备编号和登录凭证的摘要。验证码不写入磁盘，5 分钟后失效。</li>
            <li>
              云相册：相册资料、客人的原图、您回传的成片、开场素材、水印和贴纸，以及参与成员和修图电脑的名称。
            </li>
            <li>只有您回传到相册的照片会存入云相册，其他照片留在原来的文件夹中。</li>
            <li>移入回收站的相册保留 30 天，之后连同照片一起删除。</li>
            <li>
              注销账号后，以上资料随即删除，包括您创建的相册和其中的照片。已下载到文件夹中的照片会保留。
            </li>
          </ul>`,
      ),
    ),
  );

  return {
    getClientConfig: () => ({
      agreementUrl: `${address()}${AGREEMENT}`,
      privacyUrl: `${address()}${PRIVACY}`,
      // The built-in text speaks of a code to scan.
      ...(!PRODUCT_SETTINGS.supportQrUrl && {
        supportDescription: '本机自带的服务尚未设置客服二维码。',
      }),
    }),

    checkVersion({ buildNumber }) {
      const { release } = switches;
      return release && (release.buildNumber ?? 0) > buildNumber ? release : { hasUpdate: false };
    },
  } satisfies Partial<RequestWork>;
}
