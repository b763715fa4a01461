import type { LongWrite } from "../../../shared/channels/vault.ts";

interface RunningWrite {
  readonly write: LongWrite;
  readonly ended: Promise<void>;
}

/** Transactions of other threads that the main part knows of, by the path of their database. */
const runningWrites = new Map<string, Set<RunningWrite>>();

/** Nobody else can write to the database meanwhile. Gives what ends it. */
export function beginLongWrite(databasePath: string, write: LongWrite): () => void {
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const running = { write, ended };
  const ofDatabase = runningWrites.get(databasePath) ?? new Set();
  runningWrites.set(databasePath, ofDatabase.add(running));
  return () => {
    ofDatabase.delete(running);
    if (ofDatabase.size === 0 && runningWrites.get(databasePath) === ofDatabase) {
      runningWrites.delete(databasePath);
    }
    resolve();
  };
}

export function findLongWrite(databasePath: string): RunningWrite | undefined {
  return runningWrites.get(databasePath)?.values().next().value;
}

/** For work that is a single transaction of another thread. */
export async function whileWriting<Result>(
  databasePath: string,
  write: LongWrite,
  work: () => Promise<Result>,
): Promise<Result> {
  const end = beginLongWrite(databasePath, write);
  try {
    return await work();
  } finally {
    end();
  }
}

/** Takes in what a thread says of itself: whether it is in a transaction. Its end has to be said in any case. */
export function followWriter(databasePath: string, write: LongWrite): (isWriting: boolean) => void {
  let end: (() => void) | undefined;
  return (isWriting) => {
    end?.();
    end = isWriting ? beginLongWrite(databasePath, write) : undefined;
  };
}
