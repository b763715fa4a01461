import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { SourcePart } from "../../../framework/source-part.ts";
import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";

/** Puts what has changed into its place among what the datastore has already, of which the service says nothing. */
export class PartialUpdate {
  /** What has come whole. Nobody is to hear of all else. */
  readonly readParts: SourcePart[] = [];
  readonly #known: KnownBlocks;
  readonly #lastSequences = new Map<string, number>();

  constructor(known: KnownBlocks, reportUnread: PluginContext["reportUnread"]) {
    this.#known = known;
    reportUnread({ rootsFrom: "", isUnchanged: true });
  }

  has(uid: string): boolean {
    return this.#known.find(uid) !== undefined;
  }

  hasChildren(uid: string): boolean {
    return this.#known.childrenOf(uid).length > 0;
  }

  /** Notes that those children of a block have come whole to which this applies. */
  noteReadChildren(container: string, isRead: (uid: string) => boolean): void {
    for (const { uid } of this.#known.childrenOf(container)) {
      if (isRead(uid)) this.readParts.push({ uid });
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
