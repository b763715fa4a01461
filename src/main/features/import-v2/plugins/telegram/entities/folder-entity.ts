/*
 * Holds the fixed descriptions of the folders that group imported contacts and chats, and makes
 * the entity of a folder from a title, a summary and a count.
 */
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { StructuralShapes } from "../../../shared/vocabulary/shapes.ts";

/**
 * All but "contacts" are spelled like the kinds of chats, so a classified chat can pick its folder
 * directly.
 */
export type FolderKey = "contacts" | "private" | "group" | "channel";

const { contacts_folder, private_chats_folder, groups_folder, channels_folder } = DatasourceSubtypes.Telegram;

interface FolderDescription {
  /**
   * The blocks of the account and the contacts name their folder by this value as their container,
   * so it must stay the same for a folder and differ between folders.
   */
  readonly sourceUid: string;
  readonly title: string;
  readonly subtype: string;
  /** "3 channels". */
  readonly holds: string;
}

export const FOLDERS: Readonly<Record<FolderKey, FolderDescription>> = {
  contacts: {
    sourceUid: "telegram_folder_contacts",
    title: "Contacts",
    subtype: contacts_folder,
    holds: "contacts",
  },
  private: {
    sourceUid: "telegram_folder_private_chats",
    title: "Private Chats",
    subtype: private_chats_folder,
    holds: "private conversations",
  },
  group: {
    sourceUid: "telegram_folder_groups",
    title: "Groups",
    subtype: groups_folder,
    holds: "group conversations",
  },
  channel: {
    sourceUid: "telegram_folder_channels",
    title: "Channels",
    subtype: channels_folder,
    holds: "channels",
  },
};

/**
 * The summary becomes the description as it is, so the caller must build it from the same
 * childCount.
 */
export const extractFolderEntity = (title: string, summary: string, subtype: string, childCount: number) => ({
  entity: {
    type: EntityType.Collection,
    subtype,
    properties: { name: title, description: summary, item_count: childCount },
  },
  shape: StructuralShapes.container.folder(),
  propertyFlags: DEFAULT_PROPERTY_FLAGS,
});
