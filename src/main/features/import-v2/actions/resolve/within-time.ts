/** Waits no longer than this. The work itself goes on. */
export async function withinTime<Result>(
  work: Promise<Result>,
  limitMs: number,
  toError: () => Error,
): Promise<Result> {
  const { promise: expiry, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(toError()), limitMs);
  try {
    return await Promise.race([work, expiry]);
  } finally {
    clearTimeout(timer);
  }
}
