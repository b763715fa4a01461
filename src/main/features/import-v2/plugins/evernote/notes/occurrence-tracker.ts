/** Counts contents that a note holds several times, to tell them apart. */
export class OccurrenceTracker {
  readonly #counts = new Map<string, number>();

  /** How often the content was seen before. */
  getNextOccurrence(key: string): number {
    const count = this.getCount(key);
    this.#counts.set(key, count + 1);
    return count;
  }

  getCount(key: string): number {
    return this.#counts.get(key) ?? 0;
  }

  hasSeen(key: string): boolean {
    return this.#counts.has(key);
  }

  reset(): void {
    this.#counts.clear();
  }

  getTrackedHashes(): string[] {
    return [...this.#counts.keys()];
  }

  get size(): number {
    return this.#counts.size;
  }
}
