import { randomInt } from 'node:crypto';
import { Refusal } from './refusal';

export const CODE_LIFETIME_MS = 5 * 60 * 1000;
/** A little less than the application's own countdown, whose clock may run ahead. */
const RESEND_AFTER_MS = 55 * 1000;
/** Within that time, for all phones together: each code comes up on the screen, and a program could ask for thousands. */
export const MAX_AT_ONCE = 20;
export const MAX_TRIES = 5;

interface SentCode {
  code: string;
  sentAt: number;
  triesLeft: number;
}

/** One code for each phone: random, short-lived, good for one login and a few wrong tries. */
export function createLoginCodes(ticks: () => number) {
  const sent = new Map<string, SentCode>();
  let lately: number[] = [];

  return {
    make(phone: string): string {
      const now = ticks();
      const last = sent.get(phone);
      lately = lately.filter((sentAt) => now - sentAt < RESEND_AFTER_MS);
      if ((last && now - last.sentAt < RESEND_AFTER_MS) || lately.length >= MAX_AT_ONCE)
        throw new Refusal('验证码发送过于频繁，请稍后再试');
      for (const [other, { sentAt }] of sent) if (now - sentAt >= CODE_LIFETIME_MS) sent.delete(other);
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      lately.push(now);
      sent.set(phone, { code, sentAt: now, triesLeft: MAX_TRIES });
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
