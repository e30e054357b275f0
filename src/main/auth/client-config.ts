/*
 * Fetches the client configuration and makes it complete, whatever the service sends. Single
 * fields go through small readers that take a raw value and a fallback, while the recommended
 * cards stand or fall as one list. An accepted answer is mapped and written to the cache file.
 * Without one, the file is read, checked for its age and mapped again, so a stored copy meets the
 * same rules as a new answer.
 */
import { readFile } from 'node:fs/promises';
import {
  DEFAULT_CLIENT_CONFIG,
  HOME_RECOMMEND_THEMES,
  type ClientConfig,
  type ClientConfigCache,
  type HomeRecommendItem,
} from '#shared/client-config';
import { isRecord } from '#shared/is-record';
import { replaceFile } from '#shell/replace-file';
import type { AlbumService } from '../net/album-service';
import { isHttpsAddress } from '../net/external-url';

/** Others wait for it, and there is always one to go on with. */
const CONFIG_TIMEOUT_MS = 4000;
const CACHE_LIFETIME_MS = 24 * 60 * 60 * 1000;
/**
 * Inclusive: a ninth card loses the whole list, not just itself.
 */
const MAX_RECOMMENDATIONS = 8;

type Fields = Record<string, unknown>;

/**
 * Lets the readers take fields from null, a text or a missing value as if from an empty record.
 */
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
/**
 * Empty text gives the fallback too, which is why `supportWorkHours` needs its own case for `''`.
 */
const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value ? value : fallback);
/**
 * The fallback may be undefined, for an address that has no built-in value.
 */
const addressOr = <F>(value: unknown, fallback: F) => (isHttpsAddress(value) ? value : fallback);
/**
 * Nothing is converted: `'no'` or 0 gives the fallback.
 */
const switchOr = (value: unknown, fallback: boolean) => (typeof value === 'boolean' ? value : fallback);

/** Takes any answer of the service; what breaks a rule gives way to the built-in value. */
export function mapClientConfig(record: unknown): ClientConfig {
  const from = fieldsOf(record);
  const flags = fieldsOf(from.featureFlags);
  const defaults = DEFAULT_CLIENT_CONFIG;
  const supportQrUrl = addressOr(from.supportQrUrl, undefined);
  const { configVersion, updatedAt } = from;
  return {
    agreementUrl: addressOr(from.agreementUrl, defaults.agreementUrl),
    privacyUrl: addressOr(from.privacyUrl, defaults.privacyUrl),
    ...(supportQrUrl && { supportQrUrl }),
    supportTitle: textOr(from.supportTitle, defaults.supportTitle),
    supportDescription: textOr(from.supportDescription, defaults.supportDescription),
    // Empty: the service tells none.
    supportWorkHours:
      from.supportWorkHours === '' ? '' : textOr(from.supportWorkHours, defaults.supportWorkHours),
    featureFlags: {
      showPanBinding: switchOr(flags.showPanBinding, defaults.featureFlags.showPanBinding),
      enableAccountCancel: switchOr(flags.enableAccountCancel, defaults.featureFlags.enableAccountCancel),
      homeRecommend: readRecommendations(flags.homeRecommend) ?? defaults.featureFlags.homeRecommend,
    },
    configVersion:
      typeof configVersion === 'number'
        ? String(configVersion)
        : textOr(configVersion, defaults.configVersion),
    ...(typeof updatedAt === 'string' && { updatedAt }),
  };
}

/** Null as a whole when one card breaks a rule. */
function readRecommendations(list: unknown): HomeRecommendItem[] | null {
  if (!Array.isArray(list) || list.length > MAX_RECOMMENDATIONS) return null;
  const items = list.map(readRecommendation).filter((item) => item !== null);
  const ids = new Set(items.map(({ id }) => id));
  // Comparing with the length of the original list catches both faults at once. Three cards with
  // one invalid leave two ids, and 2 is not 3; two cards of one id leave a single id. An empty
  // list passes as 0 = 0, and then replaces the built-in cards with none.
  return ids.size === list.length ? items : null;
}

function readRecommendation(value: unknown): HomeRecommendItem | null {
  const card = fieldsOf(value);
  const { id, title, subtitle, cta, tone, theme, imageUrl, actionType, actionTarget, sortOrder, enabled } =
    card;
  const isCard =
    typeof id === 'string' &&
    typeof title === 'string' &&
    typeof subtitle === 'string' &&
    typeof cta === 'string' &&
    (tone === 'hero' || tone === 'card') &&
    (actionType === 'none' || (actionType === 'external' && isHttpsAddress(actionTarget))) &&
    typeof sortOrder === 'number' &&
    typeof enabled === 'boolean';
  // `find` gives back the listed name with its narrow type, which the unknown `theme` lacks.
  const known = HOME_RECOMMEND_THEMES.find((name) => name === theme);
  if (!isCard || !known) return null;
  // Fields are copied by name, so extra ones get no further. A bad `imageUrl` is only left out and
  // does not cost the card, and a target is blanked unless the card opens one.
  return {
    id,
    title,
    subtitle,
    cta,
    tone,
    theme: known,
    ...(isHttpsAddress(imageUrl) && { imageUrl }),
    actionType,
    actionTarget: actionType === 'external' ? (actionTarget as string) : '',
    sortOrder,
    enabled,
  };
}

/** A time equal to the expiry is past it. */
export function readClientConfigCache(
  cache: ClientConfigCache,
  now: number,
): { source: 'cache'; config: ClientConfig } | undefined {
  // Mapped again because the file may come from an application that knew fewer fields.
  return now < cache.expiresAt ? { source: 'cache', config: mapClientConfig(cache.config) } : undefined;
}

/** Always a complete configuration: the service's, else the last one while it is fresh, else the built-in. */
export async function getClientConfig(service: AlbumService, cacheFile: string): Promise<ClientConfig> {
  const { ok, data } = await service.ask('getClientConfig', { timeoutMs: CONFIG_TIMEOUT_MS });
  if (ok) {
    const cachedAt = Date.now();
    const cache: ClientConfigCache = {
      config: mapClientConfig(data),
      cachedAt,
      expiresAt: cachedAt + CACHE_LIFETIME_MS,
      source: 'remote',
    };
    // A failed write costs only the cache; the new configuration is still returned.
    await replaceFile(cacheFile, JSON.stringify(cache)).catch((error) =>
      console.error('[config] the cache could not be written:', error),
    );
    return cache.config;
  }
  try {
    // The cast checks nothing. A missing file, broken JSON or a bare `null` ends in the `catch`,
    // and a record without `expiresAt` counts as stale, since a comparison with undefined is
    // false.
    const cache = JSON.parse(await readFile(cacheFile, 'utf8')) as ClientConfigCache;
    return readClientConfigCache(cache, Date.now())?.config ?? DEFAULT_CLIENT_CONFIG;
  } catch {
    return DEFAULT_CLIENT_CONFIG;
  }
}
