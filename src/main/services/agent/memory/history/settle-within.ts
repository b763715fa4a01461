import { wait } from "../../../../libs/wait.ts";

/** Fails when the work takes longer. What becomes of it later is of no concern any more. */
export async function settleWithin<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  complaint: string,
): Promise<Result> {
  const settled = new AbortController();
  const expire = async () => {
    await wait(timeoutMs, settled.signal);
    throw new Error(complaint);
  };
  try {
    return await Promise.race([work, expire()]);
  } finally {
    settled.abort();
  }
}
