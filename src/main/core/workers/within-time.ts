/** Waits for the work, but no longer than this. What comes too late is ignored. */
export async function withinTime<Result>(
  timeoutMs: number,
  message: string,
  work: Promise<Result>,
): Promise<Result> {
  const { promise: expiry, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error(message)), timeoutMs);
  try {
    return await Promise.race([work, expiry]);
  } finally {
    clearTimeout(timer);
  }
}
