/** Keeps work on vault databases waiting until they all have the current schema. It opens once and stays open. */
export class MigrationReadinessBarrier {
  readonly #opening = Promise.withResolvers<void>();
  #ready = false;

  markReady(): void {
    this.#ready = true;
    this.#opening.resolve();
  }

  isReady(): boolean {
    return this.#ready;
  }

  whenReady(): Promise<void> {
    return this.#opening.promise;
  }
}

const barrier = new MigrationReadinessBarrier();

/** The one of this process. */
export function getMigrationReadinessBarrier(): MigrationReadinessBarrier {
  return barrier;
}
