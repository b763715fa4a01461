import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";
import { canonicalNameOf } from "../../../shared/resource-identity.ts";
import type { TelegramChat, TelegramMessage } from "../export-records.ts";
import { uidOfChat, uidOfMessage } from "../uids.ts";

interface MediaOwner {
  readonly chatPlace: string;
  readonly messageId: TelegramMessage["id"];
  /** Of the file among those of its message. */
  readonly position: number;
}

export interface FileIdentity {
  readonly sha256: string;
  readonly originalName: string;
  readonly mimeType: string;
}

/** Knows files from an earlier import, which need not be read again: a message keeps its file. */
export class EarlierFiles {
  readonly #knownBlocks: KnownBlocks | undefined;
  /** By the paths of their files. */
  readonly #owners = new Map<string, MediaOwner>();

  constructor(knownBlocks: KnownBlocks | undefined) {
    this.#knownBlocks = knownBlocks;
  }

  addMessage({ id: messageId, photo, file }: TelegramMessage, chatPlace: string): void {
    if (!this.#knownBlocks) return;
    for (const [position, path] of [photo, file].filter(Boolean).entries()) {
      this.#owners.set(path!, { chatPlace, messageId, position });
    }
  }

  recall(
    path: string,
    sizeBytes: number,
    chats: ReadonlyMap<string, TelegramChat>,
  ): FileIdentity | undefined {
    const owner = this.#owners.get(path);
    const chat = owner && chats.get(owner.chatPlace);
    if (!chat) return undefined;
    const message = this.#knownBlocks?.metadataOf(uidOfMessage(uidOfChat(chat), owner.messageId));
    const known = message?.component_entities?.[owner.position]?.entity_properties;
    const { sha256, resource_uri: uri, mime_type: mimeType, size_bytes: knownSize } = known ?? {};
    const name = path.slice(path.lastIndexOf("/") + 1);
    // The message may share its number with another one.
    const isSame = known?.filename === name && knownSize === sizeBytes;
    if (!isSame || !sha256 || !uri || !mimeType) return undefined;
    return { sha256, originalName: canonicalNameOf(name, mimeType), mimeType };
  }
}
