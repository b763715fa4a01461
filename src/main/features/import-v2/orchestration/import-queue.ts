import type { WritePriority } from "../../../services/vault/write-gate/vault-commit-gate.ts";

/** The ids of the imports for which there is no room yet. Those that the user started by hand go first. */
export class ImportQueue {
  readonly #lanes: Readonly<Record<WritePriority, string[]>> = { manual: [], auto: [] };

  get size(): number {
    return this.manualSize + this.autoSize;
  }

  get manualSize(): number {
    return this.#lanes.manual.length;
  }

  get autoSize(): number {
    return this.#lanes.auto.length;
  }

  /** Gives the place in its lane, from 1. */
  enqueue(importId: string, priority: WritePriority): number {
    return this.#lanes[priority].push(importId);
  }

  /** The first whose turn can come now. */
  dequeue(isReady: (importId: string) => boolean = () => true): string | undefined {
    for (const lane of Object.values(this.#lanes)) {
      const index = lane.findIndex(isReady);
      if (index >= 0) return lane.splice(index, 1)[0];
    }
    return undefined;
  }

  remove(importId: string): boolean {
    for (const lane of Object.values(this.#lanes)) {
      const index = lane.indexOf(importId);
      if (index < 0) continue;
      lane.splice(index, 1);
      return true;
    }
    return false;
  }

  has(importId: string): boolean {
    return this.positionOf(importId) > 0;
  }

  /** The place among all that wait, from 1; -1 for one that does not. */
  positionOf(importId: string): number {
    const { manual, auto } = this.#lanes;
    // Most ask right after they have joined the queue.
    const place = manual.lastIndexOf(importId) + 1;
    if (place > 0) return place;
    const placeInAuto = auto.lastIndexOf(importId) + 1;
    return placeInAuto > 0 ? manual.length + placeInAuto : -1;
  }

  clear(): void {
    for (const lane of Object.values(this.#lanes)) lane.length = 0;
  }

  /** In the order in which they will start. */
  snapshot(): string[] {
    return [...this.#lanes.manual, ...this.#lanes.auto];
  }
}
