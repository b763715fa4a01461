const running = new Map<string, AbortController>();

/** Does what a page asked for. The page can cancel it where its request has an id. */
export async function whileCancellable<Answer>(
  requestId: string | undefined,
  work: (abortSignal?: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  if (requestId === undefined) return work();
  const controller = new AbortController();
  running.set(requestId, controller);
  try {
    return await work(controller.signal);
  } finally {
    running.delete(requestId);
  }
}

/** What has ended meanwhile stays as it is. */
export function cancelRequest(requestId: unknown): void {
  running.get(String(requestId))?.abort(new Error("Cancelled by the user"));
}
