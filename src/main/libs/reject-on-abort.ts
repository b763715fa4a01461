/**
 * Answers what the work does, or fails with the signal's reason as soon as that fires. The work isn't waited for then, but
 * goes on where it doesn't heed the signal itself.
 */
export async function rejectOnAbort<Result>(
  signal: AbortSignal | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!signal) return work();
  const { promise, reject } = Promise.withResolvers<never>();
  const abort = () => reject(signal.reason);
  if (signal.aborted) abort();
  else signal.addEventListener("abort", abort, { once: true });
  try {
    return await Promise.race([promise, work()]);
  } finally {
    signal.removeEventListener("abort", abort);
  }
}
