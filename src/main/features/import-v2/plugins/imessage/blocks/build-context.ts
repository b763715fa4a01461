import { type ContactLookup, resolveHandleToName } from "../../../shared/address-book/contact-lookup.ts";
import type { IMessageAttachmentMetadata, StoredAttachment } from "../attachments/attachment-records.ts";
import type { IMessageEnrichment } from "../enrichment/enrich-all-data.ts";
import type { HandleRow } from "../messages-rows.ts";
import type { ReactionIndex } from "./reaction-index.ts";

/** What the blocks of chats and messages are made of, besides their own rows. */
export interface IMessageBuildContext {
  /** None when nobody asked for names, or nothing could be read of them. */
  readonly contactLookup?: ContactLookup;
  /** By the chat's GUID, without reactions. */
  readonly chatMessageCounts: ReadonlyMap<string, number>;
  /** By the chat's row. See `digestChats`. */
  readonly chatDigests: ReadonlyMap<number, string>;
  /** The addresses of those who take part, by the chat's row. */
  readonly chatHandleMap: ReadonlyMap<number, readonly string[]>;
  /** The rows of chats with files that will be stored. */
  readonly chatHasAttachments: ReadonlySet<number>;
  readonly attachmentsByMessageGuid: ReadonlyMap<string, readonly IMessageAttachmentMetadata[]>;
  /** By the attachment's row. */
  readonly resourceRegistry: ReadonlyMap<number, StoredAttachment>;
  readonly enrichedMessages: ReadonlyMap<string, IMessageEnrichment>;
  readonly reactionIndex: ReactionIndex;
  readonly handleMap: ReadonlyMap<number, HandleRow>;
}

/** Telephone numbers take long to compare, and each occurs in thousands of messages. */
const knownNames = new WeakMap<ContactLookup, Map<string, string | undefined>>();

export function nameOfAddress(
  address: string,
  { contactLookup }: Pick<IMessageBuildContext, "contactLookup">,
): string | undefined {
  if (!contactLookup) return undefined;
  const names = knownNames.get(contactLookup) ?? new Map<string, string | undefined>();
  knownNames.set(contactLookup, names);
  if (!names.has(address)) names.set(address, resolveHandleToName(address, contactLookup));
  return names.get(address);
}
