/*
 * Works out what stands between an album and its delivery. `useAlbumLooks` fetches the opening
 * media and the watermark count whenever the album changes; `packBlockReason` and `deliveryChecks`
 * are plain functions of the facts handed to them. The first names a single obstacle to packing,
 * the second lists all the points, where missing media also count as blocking.
 */
import { ref, toValue, watch, type MaybeRefOrGetter } from 'vue';
import type { AlbumProgress } from '#shared/cloud-link-types';
import { useAuthStore } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { albumMediaDetailToSlots, albumMediaHasFace } from '../../utils/album-media';

/** 'hint': worth a look, and in nobody's way. */
type Mark = 'ok' | 'blocking' | 'hint';

export interface DeliveryCheck {
  mark: Mark;
  title: string;
  text: string;
  /** What its button does while something is missing. */
  action?: { label: string; to: 'media' | 'watermark' | 'send-back'; isPrimary?: boolean };
}

type Figures = Pick<AlbumProgress, 'retouchedPending' | 'uploaded' | 'packable'>;

const ALL_WITHHELD = '回传的成片都已隐藏或标为废片';

/** Why no pack can begin; empty when one can. */
export function packBlockReason(
  isDriveBound: boolean,
  { retouchedPending, uploaded, packable }: Figures,
): string {
  if (!isDriveBound) return '请先绑定百度网盘';
  // The first obstacle wins: with 3 photos pending and 10 packable, the pending ones are still the
  // answer.
  if (retouchedPending > 0) return `还有 ${retouchedPending} 张已修未回传，请先回传`;
  if (packable > 0) return '';
  // Nothing is packable at this point, so any uploaded photos must all be withheld.
  return uploaded > 0 ? ALL_WITHHELD : '还没有已回传成片，请先完成修图回传';
}

/** What the service tells of the album's looks. A failed look-up counts as nothing there. */
export function useAlbumLooks(album: MaybeRefOrGetter<number | undefined>) {
  const cloudLink = useCloudLinkStore();
  const auth = useAuthStore();
  const hasMedia = ref(false);
  const watermarkCount = ref(0);
  async function read() {
    const albumId = toValue(album);
    if (!albumId) return;
    // Each request catches its own failure, so one that fails does not take the other's answer
    // with it.
    const [media, watermarks] = await Promise.all([
      cloudLink.findAlbumMedia(albumId).catch(() => null),
      cloudLink.listWatermarkImages(albumId).catch(() => null),
    ]);
    // The album may have changed while the requests ran; a late answer must not be shown for the
    // new one.
    if (albumId !== toValue(album)) return;
    hasMedia.value = !!media?.ok && albumMediaHasFace(albumMediaDetailToSlots(media.detail));
    watermarkCount.value = watermarks?.list.length ?? 0;
  }
  watch(
    () => toValue(album),
    () => {
      // Cleared at once, so the former album's looks are not shown while the new ones load.
      hasMedia.value = false;
      watermarkCount.value = 0;
      // Asks only while the binding is unknown; `refresh` asks each time.
      if (auth.panBound === null) void auth.refreshPanStatus();
      void read();
    },
    { immediate: true },
  );
  return {
    hasMedia,
    watermarkCount,
    /** The drive may have been bound elsewhere, or the network been away. */
    refresh: () => void Promise.all([auth.refreshPanStatus(), read()]),
  };
}

interface Facts {
  isDriveBound: boolean;
  hasMedia: boolean;
  watermarkCount: number;
  retouchLabel: string;
  progress: Figures;
}

/**
 * The rows come in a fixed order, whatever their marks. A missing watermark is the one gap that
 * ends as a hint.
 */
export function deliveryChecks(facts: Facts): DeliveryCheck[] {
  const { isDriveBound, hasMedia, watermarkCount, progress } = facts;
  const { retouchedPending, uploaded, packable } = progress;
  const noneToPack = uploaded > 0 ? ALL_WITHHELD : '还没有已回传成片';
  const settings = (to: 'media' | 'watermark') => ({ label: '去设置', to });
  // `as const` keeps 'send-back' a literal, as the type of `action` demands.
  const sendBack = (label: string) => ({ label, to: 'send-back', isPrimary: true }) as const;
  // With 4 uploaded and none packable, the pack row blocks and says that they are withheld, but
  // has no button: sending back is offered only while nothing is uploaded.
  return [
    isDriveBound
      ? { mark: 'ok', title: '百度网盘已绑定', text: '相册主人网盘可写，跨账号修图回传正常' }
      : { mark: 'blocking', title: '百度网盘未绑定', text: '请先在用户中心完成网盘授权' },
    {
      mark: hasMedia ? 'ok' : 'blocking',
      title: hasMedia ? '开场素材已配置' : '开场素材未配置',
      text: '开屏封面 / 顶部宣传图 / 分享封面图',
      action: hasMedia ? undefined : settings('media'),
    },
    {
      mark: 'ok',
      title: `修图模式：${facts.retouchLabel}`,
      text: '观众端将按相册修图模式读取对应目录',
    },
    {
      mark: retouchedPending > 0 ? 'blocking' : 'ok',
      title: retouchedPending > 0 ? `还有 ${retouchedPending} 张已修未回传` : '没有待回传的修后图',
      text: retouchedPending > 0 ? '这些照片观众暂时看不到' : '',
      action: retouchedPending > 0 ? sendBack('立即回传') : undefined,
    },
    {
      mark: packable > 0 ? 'ok' : 'blocking',
      title: packable > 0 ? `已有 ${packable} 张回传成片可打包` : noneToPack,
      text: '打包只会包含「美颜无水印」目录中的成片',
      action: uploaded > 0 ? undefined : sendBack('去精修回传'),
    },
    {
      mark: watermarkCount > 0 ? 'ok' : 'hint',
      title: watermarkCount > 0 ? `水印已设置（${watermarkCount}）` : '水印设置为空',
      text: '可不设置水印直接交付',
      action: watermarkCount > 0 ? undefined : settings('watermark'),
    },
  ];
}
