import { setTimeout as sleep } from "node:timers/promises";

const RETRY_AFTER_MS = 20;

/** Waits until the answer is worth something, and returns it. */
export async function until<Answer>(
  ask: () => Answer | Promise<Answer>,
  timeoutMs = 10_000,
): Promise<Answer> {
  for (const patienceEnds = Date.now() + timeoutMs; ; await sleep(RETRY_AFTER_MS)) {
    const answer = await ask();
    if (answer) return answer;
    if (Date.now() > patienceEnds) throw new Error(`Waited ${timeoutMs} ms in vain for ${ask}`);
  }
}
