import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";

/** Puts what has changed into its place among what the datastore has already, of which the service says nothing. */
export class PartialUpdate {
  readonly #known: KnownBlocks;
  readonly #reportUnread: PluginContext["reportUnread"];
  readonly #lastSequences = new Map<string, number>();

  constructor(known: KnownBlocks, reportUnread: PluginContext["reportUnread"]) {
    this.#known = known;
    this.#reportUnread = reportUnread;
    reportUnread({ rootsFrom: "", isUnchanged: true });
  }

  has(uid: string): boolean {
    return this.#known.find(uid) !== undefined;
  }

  hasChildren(uid: string): boolean {
    return this.#known.childrenOf(uid).length > 0;
  }

  /** Keeps what lies in a block and did not come with it this time. */
  keepOthers(container: string, isReceived: (uid: string) => boolean): void {
    for (const { uid } of this.#known.childrenOf(container)) {
      if (!isReceived(uid)) this.#reportUnread({ uid, isUnchanged: true });
    }
  }

  /** Where it was before, or behind all that was there. */
  place(block: PluginBlockOutput): PluginBlockOutput {
    const { source_uid, container } = block;
    if (container === null) return block;
    const known = this.#known.find(source_uid);
    if (known?.container === container) return { ...block, sequence: known.sequence };
    const last = this.#lastSequences.get(container) ?? this.#lastKnownSequence(container);
    const sequence = Math.max(last + 1, block.sequence);
    this.#lastSequences.set(container, sequence);
    return { ...block, sequence };
  }

  #lastKnownSequence(container: string): number {
    return this.#known.childrenOf(container).at(-1)?.sequence ?? 0;
  }
}
