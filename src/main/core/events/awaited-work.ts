import { AsyncLocalStorage } from "node:async_hooks";

const awaitedWork = new AsyncLocalStorage<{ hasEnded: boolean }>();

/** Does what a person has asked for and waits for now. */
export async function whileAwaited<Result>(work: () => Result): Promise<Awaited<Result>> {
  const awaited = { hasEnded: false };
  try {
    return await awaitedWork.run(awaited, work);
  } finally {
    awaited.hasEnded = true;
  }
}

/** Whether a person waits for whoever asks. What goes on after the answer isn't waited for any more. */
export function isAwaited(): boolean {
  return awaitedWork.getStore()?.hasEnded === false;
}
