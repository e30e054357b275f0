import { randomInt } from 'node:crypto';
import { Refusal } from './refusal';

export const CODE_LIFETIME_MS = 5 * 60 * 1000;
/** A little less than the application's own countdown, whose clock may run ahead. */
const RESEND_AFTER_MS = 55 * 1000;
export const MAX_TRIES = 5;

interface SentCode {
  code: string;
  sentAt: number;
  triesLeft: number;
}

/** One code for each phone: random, short-lived, good for one login and a few wrong tries. */
export function createLoginCodes(ticks: () => number) {
  const sent = new Map<string, SentCode>();

  return {
    make(phone: string): string {
      const last = sent.get(phone);
      if (last && ticks() - last.sentAt < RESEND_AFTER_MS)
        throw new Refusal('验证码发送过于频繁，请稍后再试');
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      sent.set(phone, { code, sentAt: ticks(), triesLeft: MAX_TRIES });
      return code;
    },

    redeem(phone: string, code: string) {
      const held = sent.get(phone);
      const isAlive = held && held.triesLeft > 0 && ticks() - held.sentAt < CODE_LIFETIME_MS;
      if (!isAlive) throw new Refusal('验证码已失效，请重新获取');
      if (held.code !== code) {
        held.triesLeft--;
        throw new Refusal(held.triesLeft > 0 ? '验证码错误' : '验证码错误次数过多，请重新获取');
      }
      sent.delete(phone);
    },
  };
}
