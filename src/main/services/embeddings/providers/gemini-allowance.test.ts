/*
 * Checks how sending is held back once Google has refused texts, with a clock that the tests move
 * by hand. `send` offers a batch and reports what was let go or how long to wait; `search` stands
 * for a query, which doesn't wait but counts.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { HttpError } from "../../../core/errors/http-error.ts";
import { GeminiAllowance, type SendingOutcome } from "./gemini-allowance.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/**
 * Names no time to wait, so the allowance has to choose one itself.
 */
const REFUSED = { refusal: {} };

/**
 * Runs on from test to test; only the allowance is new each time.
 */
let now = 1;
let allowance: GeminiAllowance;

beforeEach(() => {
  allowance = new GeminiAllowance(() => now);
});

/** Answers how many texts were let go, or for how long none are. */
async function send(outcome?: SendingOutcome) {
  let sent: number | undefined;
  try {
    await allowance.send(100, async (textLimit = 100) => {
      // Stays undefined when the allowance refuses by itself, without calling back. A call without
      // a limit lets all 100 go.
      sent = textLimit;
      return outcome ?? { sent: textLimit };
    });
    return sent;
  } catch (error) {
    return { sent, retryAfterMs: (error as { retryAfterMs: number }).retryAfterMs };
  }
}

const search = (error?: Error) =>
  allowance.sendNow(async () => {
    if (error) throw error;
  });

describe("A key with which Google takes only so many texts", () => {
  it("sends all that come until Google first refuses some, and then 90 a minute", async () => {
    expect([await send(), await send()]).toEqual([100, 100]);
    expect(await send(REFUSED)).toEqual({ sent: 100, retryAfterMs: MINUTE_MS });
    now += MINUTE_MS;
    // Two batches of 45 use up the 90 of this minute. After 20 seconds 40 remain to wait.
    expect([await send(), await send()]).toEqual([45, 45]);
    now += 20_000;
    expect(await send()).toEqual({ sent: undefined, retryAfterMs: 40_000 });
    now += 40_000;
    expect(await send()).toBe(45);
  });

  it("leaves it alone for as long as Google wants, also when a search was refused", async () => {
    await expect(search(new HttpError(500, "Fault"))).rejects.toThrow("Fault");
    expect(await send()).toBe(100);
    expect(await send({ refusal: { retryAfterMs: 90_000 } })).toMatchObject({ retryAfterMs: 90_000 });
    now += 90_000;
    await expect(search(new HttpError(429, "Quota"))).rejects.toThrow("Google takes no more texts");
    expect(await send()).toEqual({ sent: undefined, retryAfterMs: MINUTE_MS });
  });

  it("counts searches, which never wait, and what is on its way", async () => {
    await send(REFUSED);
    now += MINUTE_MS;
    const answer = Promise.withResolvers<SendingOutcome>();
    const sending = allowance.send(45, () => answer.promise);
    await search();
    // The 45 under way and the search make 46, so another 45 would exceed 90. Once only 3 turn out
    // to be sent, 4 are counted and 45 fit again.
    expect(await send()).toEqual({ sent: undefined, retryAfterMs: MINUTE_MS });
    answer.resolve({ sent: 3 });
    await sending;
    expect(await send()).toBe(45);
  });

  it("is tried once an hour when even that is too much, with fewer texts each time", async () => {
    await send(REFUSED);
    now += MINUTE_MS;
    const sent: unknown[] = [];
    for (let hour = 0; hour < 5; hour++) {
      sent.push(await send(REFUSED));
      now += HOUR_MS;
    }
    // Halved and rounded down after each refusal, but not below 5: 11 gives 5, and 5 stays.
    expect(sent).toEqual([45, 22, 11, 5, 5].map((count) => ({ sent: count, retryAfterMs: HOUR_MS })));
  });
});
