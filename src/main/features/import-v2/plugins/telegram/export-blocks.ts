/*
 * Makes the blocks of folders, the account, contacts, chats and messages, by combining entities
 * from the extractors with titles, containers, times and display data. All of them go through the
 * createBlock function handed to the constructor. Messages also pass through the media store,
 * which adds resource URIs to their components. The messages of a chat have to be built in their
 * order, because an undated one borrows the time of the one before it.
 */
import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { buildContactDetailBlocks } from "../../shared/build-contact-detail-blocks.ts";
import {
  extractAccountEntity,
  extractContactEntity,
  nameOfContact,
  nameOfOwner,
} from "./entities/contact-entities.ts";
import { extractConversationEntity } from "./entities/conversation-entity.ts";
import { extractFolderEntity, FOLDERS, type FolderKey } from "./entities/folder-entity.ts";
import { extractMessageEntity, type MessagePlace } from "./entities/message-entity.ts";
import {
  type TelegramContact,
  type TelegramMessage,
  type TelegramOwner,
  timeOfContact,
} from "./export-records.ts";
import type { ExportMedia } from "./media/export-media.ts";
import { extractMessageText } from "./message-text.ts";
import type { ExportedChat } from "./read-export.ts";
import { timeOfMessage } from "./time-of-message.ts";
import { titleOfChat } from "./title-of-chat.ts";
import { ACCOUNT_UID, uidOfChat, uidOfMessage } from "./uids.ts";

/**
 * These fields are copied from the raw record and not from the parsed message, where odd values
 * have already become null. A field that isn't listed here doesn't reach the original data of the
 * block.
 */
const KEPT_OF_MESSAGE: readonly string[] = [
  "id",
  "type",
  "date",
  "date_unixtime",
  "from",
  "from_id",
  "actor",
  "actor_id",
  "photo",
  "file",
  "media_type",
  "sticker_emoji",
  "text",
  "text_entities",
  "reply_to_message_id",
  "forwarded_from",
  "action",
  "reactions",
  "edited",
  "edited_unixtime",
];

/**
 * Null stands for a folder whose times are not known.
 */
interface Times {
  readonly ctime: Date | null;
  readonly mtime: Date | null;
}

/** Makes the blocks of an export. */
export class ExportBlocks {
  readonly #createBlock: AbstractBasePlugin["createBlock"];
  readonly #media: ExportMedia;
  readonly #knownBlocks: KnownBlocks | undefined;
  /** Those of the last messages, by their chats. */
  readonly #lastTimes = new Map<string, Date>();

  /**
   * The function is called as a member of this class, so one that needs its plugin as "this" must
   * be bound before it is passed in.
   */
  constructor(createBlock: AbstractBasePlugin["createBlock"], media: ExportMedia, knownBlocks?: KnownBlocks) {
    this.#createBlock = createBlock;
    this.#media = media;
    this.#knownBlocks = knownBlocks;
  }

  buildFolderBlock(key: FolderKey, childCount: number, sequence: number, times: Times): PluginBlockOutput {
    const { sourceUid, title, subtype, holds } = FOLDERS[key];
    // A count of 3 for the channels gives "3 channels", which serves as the description of the
    // entity and as the displayed summary.
    const summary = `${childCount} ${holds}`;
    return this.#createBlock(sourceUid, title, {
      ...times,
      sequence,
      structure_type: "set",
      is_boundary: true,
      is_entry: false,
      metadata: {
        ...extractFolderEntity(title, summary, subtype, childCount),
        display_metadata: { shouldDisplay: true, blockType: "folder", summary },
      },
    });
  }

  buildAccountBlock(owner: TelegramOwner): PluginBlockOutput {
    const { user_id, first_name, last_name, phone_number, username } = owner;
    // The id of the user makes the block the same one in each import, whatever the name is by
    // then. The account is placed in the folder of the contacts.
    return this.#createBlock(`${ACCOUNT_UID}${user_id}`, `Telegram Account: ${nameOfOwner(owner)}`, {
      container: FOLDERS.contacts.sourceUid,
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractAccountEntity(owner),
        original: { user_id, first_name, last_name, phone_number, username },
        ...describeKind("account"),
      },
    });
  }

  /** With the blocks of its details. */
  buildContactBlocks(contact: TelegramContact, sourceUid: string): PluginBlockOutput[] {
    const { first_name, last_name, phone_number, date, date_unixtime } = contact;
    // A contact without a readable date gets the epoch, so its block doesn't change from one
    // import to the next.
    const time = timeOfContact(contact);
    const block = this.#createBlock(sourceUid, nameOfContact(contact), {
      ctime: time,
      mtime: time,
      container: FOLDERS.contacts.sourceUid,
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractContactEntity(contact),
        original: { first_name, last_name, phone_number, date, date_unixtime },
        ...describeKind("contact"),
      },
    });
    // The times are taken from the finished block, so the details follow whatever createBlock made
    // of them. Without a number, no phones are passed at all.
    const details = buildContactDetailBlocks({
      parentSourceUid: sourceUid,
      parentCtime: block.ctime,
      parentMtime: block.mtime,
      ...(phone_number && { phones: [{ value: phone_number, label: "mobile", is_primary: true }] }),
    });
    // The contact comes first, ahead of the details that name it as their parent.
    return [block, ...details];
  }

  /**
   * Call this when the facts of the chat are final: the count and both times are copied, and later
   * messages would not show up in the block.
   */
  buildChatBlock(chat: ExportedChat, container: string, sequence: number): PluginBlockOutput {
    const { id, name, type, facts } = chat;
    const { messageCount } = facts;
    // Taken apart so that the metadata below can extend both objects. Spreading the result whole
    // would let one replace the other's fields.
    const { processed_data, display_metadata } = describeKind("chat");
    // The id stands in the title when the chat has none. An undated chat passes null as its times
    // here, while the properties of its entity carry the epoch.
    return this.#createBlock(uidOfChat(chat), titleOfChat(chat) ?? `Chat ${id}`, {
      ctime: facts.earliest ?? null,
      mtime: facts.latest ?? null,
      container,
      sequence,
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractConversationEntity(chat, facts),
        original: { id, name, type },
        processed_data: { ...processed_data, messageCount, chatType: type },
        display_metadata: { ...display_metadata, summary: `${messageCount} messages` },
      },
    });
  }

  buildMessageBlock(
    message: TelegramMessage,
    record: PlainRecord,
    { sourceUid, sequence }: { readonly sourceUid: string; readonly sequence: number },
    place: Omit<MessagePlace, "time">,
  ): PluginBlockOutput {
    // The one that is answered may also be in another chat.
    const answered = record.reply_to_peer_id == null ? message.reply_to_message_id : undefined;
    // Tries the time of the message itself, then that of the message before it in the same chat,
    // then the epoch. An undated message after one from 10:00 thus gets 10:00 and stays next to it
    // when sorted by time.
    const time =
      timeOfMessage(message, sourceUid, this.#knownBlocks) ??
      this.#lastTimes.get(place.chatUid) ??
      new Date(0);
    // Borrowed times are stored too, so a whole run of undated messages shares the last known one.
    this.#lastTimes.set(place.chatUid, time);
    // The components are taken out of the description because the enriched ones replace them
    // below. The extractor leaves the key out when there are none, hence the default.
    const { component_entities: components = [], ...described } = extractMessageEntity(message, {
      ...place,
      time,
    });
    const media = this.#media.enrichComponentEntitiesWithResourceUris(components, sourceUid);
    // Components without a hash drop out, so only files with stored content are referenced.
    const resourceRefs = media.flatMap(({ entity_properties }) => entity_properties.sha256 ?? []);
    const { processed_data, display_metadata } = describeKind("message");
    return this.#createBlock(sourceUid, extractMessageText(message), {
      ctime: time,
      mtime: time,
      container: place.chatUid,
      sequence,
      is_entry: false,
      metadata: {
        ...described,
        original: Object.fromEntries(
          KEPT_OF_MESSAGE.flatMap((key) => (key in record ? [[key, record[key]]] : [])),
        ),
        ...(media.length > 0 && { component_entities: media }),
        processed_data: {
          ...processed_data,
          is_from_me: place.isFromMe,
          ...(answered != null && { reply_to_uid: uidOfMessage(place.chatUid, answered) }),
        },
        display_metadata: {
          ...display_metadata,
          hasMedia: media.length > 0,
          ...(resourceRefs.length > 0 && { resourceRefs }),
        },
      },
    });
  }
}

/**
 * Returns new objects on each call, so what chats and messages add to them stays with their own
 * block.
 */
const describeKind = (blockType: string) => ({
  processed_data: { blockType, datasource: "telegram" },
  display_metadata: { shouldDisplay: true, blockType },
});
