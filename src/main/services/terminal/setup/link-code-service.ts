import { randomInt } from "node:crypto";
import type { LinkCode, LinkStatus } from "../../../../../shared/terminal/terminal-state.ts";

export interface LinkedUser {
  readonly userId: number;
  readonly chatId: string;
}

export type LinkValidation =
  ({ readonly valid: true } & LinkedUser) | { readonly valid: false; readonly reason: string };

interface ActiveCode extends LinkCode {
  attempts: number;
}

const CODES = 1_000_000;

/** Finds out which Telegram account is the owner's: the one that sends the code that the window shows. */
export class LinkCodeService {
  readonly #ttlMs: number;
  readonly #maxAttempts: number;
  #activeCode: ActiveCode | null = null;
  #linked: LinkedUser | null = null;

  constructor({ ttlMs = 10 * 60_000, maxAttempts = 5 } = {}) {
    this.#ttlMs = ttlMs;
    this.#maxAttempts = maxAttempts;
  }

  /** Any earlier code is refused from now on. */
  generate(): LinkCode {
    const code = String(randomInt(CODES)).padStart(6, "0");
    const expiresAt = Date.now() + this.#ttlMs;
    this.#activeCode = { code, expiresAt, attempts: 0 };
    this.#linked = null;
    return { code, expiresAt };
  }

  /** Wrong guesses count against the code, whoever makes them. */
  validate(submittedCode: string, userId: number, chatId: string): LinkValidation {
    const active = this.#activeCode;
    if (!active) return refuse("No active link code. Please generate one from the Kestrune app.");
    if (Date.now() > active.expiresAt) {
      this.#activeCode = null;
      return refuse("Link code has expired. Please generate a new one from the Kestrune app.");
    }
    if (submittedCode !== active.code) return this.#countFailure(active);
    this.#activeCode = null;
    this.#linked = { userId, chatId };
    return { valid: true, userId, chatId };
  }

  getStatus(): LinkStatus {
    const active = this.#activeCode && Date.now() <= this.#activeCode.expiresAt ? this.#activeCode : null;
    return {
      hasActiveCode: active !== null,
      expiresAt: active?.expiresAt ?? null,
      attemptsRemaining: active ? this.#maxAttempts - active.attempts : 0,
      linked: this.isLinked(),
      linkedUserId: this.#linked?.userId ?? null,
      linkedChatId: this.#linked?.chatId ?? null,
    };
  }

  isLinked(): boolean {
    return this.#linked !== null;
  }

  getLinkedUser(): LinkedUser | null {
    return this.#linked;
  }

  clear(): void {
    this.#activeCode = null;
    this.#linked = null;
  }

  #countFailure(active: ActiveCode): LinkValidation {
    active.attempts++;
    const left = this.#maxAttempts - active.attempts;
    if (left > 0) return refuse(`Invalid code. ${left} ${left === 1 ? "attempt" : "attempts"} remaining.`);
    this.#activeCode = null;
    return refuse("Too many failed attempts. Please generate a new code from the Kestrune app.");
  }
}

const refuse = (reason: string): LinkValidation => ({ valid: false, reason });
