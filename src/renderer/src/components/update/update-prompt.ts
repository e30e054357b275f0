/*
 * Keeps the state of the update dialog and decides when it appears. Statuses come in through
 * `showOffer`, which stores the offer and its phase; the labels, the hint and the disabled state
 * are computed from those. `handleDownload` acts by phase: it starts a download or opens its link,
 * or restarts to install. An offer is kept from returning by a flag that lives with the prompt and
 * by a version in the session storage, which outlives a reload.
 */
import { computed, ref, shallowRef } from 'vue';
import {
  isActionableUpdateStatus,
  readUpdateOffer,
  type UpdateOffer,
  type UpdateStatus,
} from '#shared/update-types';
import { failureText } from '../../lib/failure-text';
import { mayEnd } from '../ask-before-loss';

const DISMISS_STORAGE_KEY = 'pellux-studio.update-dismissed-version';
const DEFAULT_NOTES = '本次更新优化了稳定性与体验，建议尽快升级到最新版本。';

type Phase = 'available' | 'downloading' | 'downloaded';

/** When the update dialog shows itself, and what its button does. */
export function createUpdatePrompt() {
  const visible = ref(false);
  const offer = shallowRef<UpdateOffer | null>(null);
  const phase = ref<Phase>('available');
  const percent = ref(0);
  const opening = ref(false);
  const openError = ref('');
  let autoPromptedThisLaunch = false;

  const inApp = computed(() => offer.value?.channel === 'in-app');
  /** Nobody is held up for an update that can't be had. */
  const forceUpdate = computed(() =>
    Boolean(offer.value?.forceUpdate && (inApp.value || offer.value.downloadUrl)),
  );
  // `||` and not `??`, so that notes of nothing but blanks also give way to the default.
  const notes = computed(() => offer.value?.notes?.trim() || DEFAULT_NOTES);

  const primaryLabel = computed(() => {
    if (phase.value === 'downloaded') return '重启安装';
    if (phase.value === 'downloading') return `下载中 ${Math.round(percent.value)}%`;
    if (opening.value) return inApp.value ? '开始下载…' : '正在打开…';
    if (inApp.value) return '立即更新';
    return offer.value?.downloadUrl ? '前往下载' : '暂无下载地址';
  });
  const hint = computed(() => {
    if (phase.value === 'downloaded') return '更新已下载完成，重启应用即可安装。';
    if (phase.value === 'downloading') return '正在应用内下载更新，可继续等待，无需打开浏览器。';
    return inApp.value
      ? '将在应用内下载更新（支持差分），完成后重启即可安装。'
      : '将在系统浏览器中打开下载链接，下载完成后请手动安装。';
  });
  const primaryDisabled = computed(() => {
    if (phase.value === 'downloading' || opening.value) return true;
    return phase.value === 'available' && !inApp.value && !offer.value?.downloadUrl;
  });

  /** Called with every status. By itself, an offer shows once in a run, and never again once it was put off. */
  function showOffer(status: UpdateStatus, askedByUser: boolean) {
    const failure = status.state === 'error' ? status.message : '';
    // A failure without an offer keeps the one already known, so that its message has something to
    // stand beside. Any other status without an offer changes nothing.
    const next = readUpdateOffer(status) ?? (failure ? offer.value : null);
    if (!next) return;
    // Must be read before the phase is overwritten below.
    const wasDownloading = phase.value === 'downloading';
    offer.value = next;
    // An error sets the phase back to "available", which enables the button for another try.
    phase.value = isActionableUpdateStatus(status) ? status.state : 'available';
    if (status.state === 'downloading') percent.value = status.percent;
    if (status.state === 'downloaded') percent.value = 100;

    if (visible.value) {
      openError.value = failure;
      return;
    }
    // Who has put a download out of sight hears of its end, not of each step.
    if (wasDownloading && status.state === 'downloading' && !askedByUser) return;
    // `forceUpdate` already sees the new offer here. A failure that brings its own offer while no
    // download ran is not due by itself; it falls under the rule of showing once.
    const isDue =
      askedByUser ||
      forceUpdate.value ||
      phase.value !== 'available' ||
      (failure && (wasDownloading || !readUpdateOffer(status)));
    if (!isDue) {
      // The flag holds back every further offer of this run, newer versions too; the stored
      // version holds back just the same one after a reload.
      if (autoPromptedThisLaunch || readDismissedVersion() === next.version) return;
      autoPromptedThisLaunch = true;
    }
    openError.value = failure;
    visible.value = true;
  }

  async function handleDownload() {
    // `primaryDisabled` covers `opening`, so a second click during a running call does nothing.
    if (!offer.value || primaryDisabled.value) return;
    opening.value = true;
    openError.value = '';
    try {
      if (phase.value === 'downloaded') {
        // The `finally` below still runs on this return and frees the button.
        if (!(await mayEnd())) return;
        const { ok, message } = await api.app.quitAndInstall();
        if (!ok) openError.value = message || '无法重启安装，请稍后重试';
        return;
      }
      const { ok, message } = await api.app.openUpdateDownload();
      if (!ok) {
        const failed = inApp.value ? '无法开始应用内更新' : '无法打开下载链接，请稍后重试';
        // A link opened in the browser counts as put off, and its version is stored. An in-app
        // download keeps the dialog open to show its progress.
        openError.value = message || failed;
      } else if (!inApp.value) dismiss();
    } catch (error) {
      openError.value = failureText(error, '无法开始更新，请稍后重试');
    } finally {
      opening.value = false;
    }
  }

  function dismiss() {
    if (!offer.value || forceUpdate.value) return;
    writeDismissedVersion(offer.value.version);
    // Also set here, since an offer the user asked for or a forced one opens without setting it.
    autoPromptedThisLaunch = true;
    visible.value = false;
  }

  return {
    visible,
    offer,
    phase,
    percent,
    openError,
    inApp,
    forceUpdate,
    notes,
    primaryLabel,
    hint,
    primaryDisabled,
    showOffer,
    handleDownload,
    dismiss,
  };
}

function readDismissedVersion(): string | null {
  try {
    return sessionStorage.getItem(DISMISS_STORAGE_KEY);
  } catch {
    // Access to the storage can throw; then no version counts as put off.
    return null;
  }
}

function writeDismissedVersion(version: string) {
  try {
    sessionStorage.setItem(DISMISS_STORAGE_KEY, version);
  } catch {
    // It is offered once more, then.
  }
}
