import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { senderOf } from "../../vault-query/reading/describe-mail.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { Transcript, type WrittenText } from "../../vault-query/reading/transcript.ts";

type PickedText = WrittenText & { readonly _id: number };

/**
 * Writes picked texts one after the other, with whose words they are. They may be of many documents, and a paragraph may
 * stand far from the message that it belongs to.
 */
export class PickedTranscript {
  readonly #places: ReturnType<typeof placeTexts>;
  #transcript = new Transcript();
  #documentId: number | undefined;
  /** The mail has told who wrote it. */
  #isBelowMail = false;

  constructor(vault: QueryConnection, blockIds: readonly number[]) {
    this.#places = placeTexts(vault, blockIds);
  }

  write(text: PickedText): string {
    const { documentId, speaker } = this.#places.get(text._id)!;
    if (documentId !== this.#documentId) {
      this.#documentId = documentId;
      this.#transcript = new Transcript();
      this.#isBelowMail = senderOf(parseRecord(text.metadata) ?? {}) !== undefined;
    }
    return this.#transcript.write(text, this.#isBelowMail ? undefined : speaker);
  }
}
