/** Waits for the work, but no longer than this. What comes too late is ignored. */
export async function withinTime<Result>(
  timeoutMs: number,
  expiry: string | Error,
  work: Promise<Result>,
): Promise<Result> {
  const { promise: expired, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(typeof expiry === "string" ? new Error(expiry) : expiry), timeoutMs);
  try {
    return await Promise.race([work, expired]);
  } finally {
    clearTimeout(timer);
  }
}
