export interface StreamPart {
  /** The place of the part in its answer. */
  readonly seq: number;
  readonly partId: string;
}

type TextKind = "text" | "reasoning";

/** Numbers the parts of an answer while it streams, as they are numbered where the finished answer is stored. */
export class StreamPartNumbers {
  readonly #textIds = new Set<string>();
  /** The texts that a further piece can still belong to. */
  readonly #open = new Map<string, StreamPart>();
  #nextSeq = 0;

  /** The part that a piece of text adds to. */
  text(kind: TextKind, blockId?: string): StreamPart {
    const key = `${kind}:${blockId ?? ""}`;
    const open = this.#open.get(key);
    if (open) return open;
    // Without a name, a text ends where another begins.
    this.#open.delete("text:");
    this.#open.delete("reasoning:");
    const part = this.#add(this.#toOwnId(blockId ?? `${kind}-${this.#nextSeq}`));
    this.#open.set(key, part);
    return part;
  }

  toolCall(toolCallId: string): StreamPart {
    this.#open.clear();
    return this.#add(toolCallId);
  }

  toolResult(toolCallId: string): StreamPart {
    return this.toolCall(`result:${toolCallId}`);
  }

  // Models begin to count their blocks anew in each step, and name text and reasoning alike.
  #toOwnId(id: string): string {
    const ownId = this.#textIds.has(id) ? `${id}-${this.#nextSeq}` : id;
    this.#textIds.add(ownId);
    return ownId;
  }

  #add(partId: string): StreamPart {
    return { seq: this.#nextSeq++, partId };
  }
}
