/** Somebody else kept the datastore longer than the caller wanted to wait. */
export class DatastoreWriteLockTimeoutError extends Error {
  readonly code = "DATASTORE_WRITE_LOCK_TIMEOUT";
  readonly key: string;
  readonly timeoutMs: number;

  constructor(key: string, timeoutMs: number) {
    super("An import is still writing there. Try again when it is done.");
    this.name = "DatastoreWriteLockTimeoutError";
    this.key = key;
    this.timeoutMs = timeoutMs;
  }
}

export interface WriteLockOptions {
  /** How long the caller waits for its turn. Without it, as long as it takes. */
  readonly timeoutMs?: number;
}

/** Lets those who change the same datastore do so one after another, in the order in which they came. */
export class DatastoreWriteLock {
  /** Each settles when the last who came for the key is done. */
  readonly #tails = new Map<string, Promise<void>>();

  /** How many keys are held or waited for. */
  get pendingKeyCount(): number {
    return this.#tails.size;
  }

  async run<Result>(
    key: string,
    work: () => Result | Promise<Result>,
    options?: WriteLockOptions,
  ): Promise<Result> {
    const release = await this.acquire(key, options);
    try {
      return await work();
    } finally {
      release();
    }
  }

  /** Resolves with what ends the caller's turn once it has begun. */
  async acquire(key: string, { timeoutMs }: WriteLockOptions = {}): Promise<() => void> {
    const predecessor = this.#tails.get(key) ?? Promise.resolve();
    const { promise: turn, resolve: release } = Promise.withResolvers<void>();
    // Whoever gives up keeps its place, so that the next one still waits for those before both.
    const tail = predecessor.then(() => turn);
    this.#tails.set(key, tail);
    void tail.then(() => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    });
    if (timeoutMs === undefined || (await settlesWithin(predecessor, timeoutMs))) {
      await predecessor;
      return release;
    }
    release();
    throw new DatastoreWriteLockTimeoutError(key, timeoutMs);
  }
}

async function settlesWithin(promise: Promise<void>, timeoutMs: number): Promise<boolean> {
  const { promise: late, resolve } = Promise.withResolvers<false>();
  const timer = setTimeout(resolve, timeoutMs, false);
  try {
    return await Promise.race([promise.then(() => true), late]);
  } finally {
    clearTimeout(timer);
  }
}
