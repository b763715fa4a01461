import { CHROMIUM_BOOKMARKS } from "../../../../../shared/datasources/sources/chromium-bookmarks.ts";
import { IMESSAGE } from "../../../../../shared/datasources/sources/imessage.ts";
import { MBOX } from "../../../../../shared/datasources/sources/mbox.ts";
import { PDF } from "../../../../../shared/datasources/sources/pdf.ts";
import { RAINDROP } from "../../../../../shared/datasources/sources/raindrop.ts";
import { VCF_CONTACTS } from "../../../../../shared/datasources/sources/vcf-contacts.ts";
import type { BlockMetadata } from "../framework/block-metadata.ts";
import { DatasourceSubtypes } from "../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../shared/vocabulary/entity-type.ts";

/**
 * Facts in the metadata of blocks, by where they stand: "*" is each member of a list, "**" whatever lies between. All
 * below a fact belongs to it.
 */
type Facts = Readonly<Record<string, readonly string[]>>;

/**
 * Where something stands in its source, and its number there. What stands before it moves it on, and tells by itself who
 * speaks from there on.
 */
const POSITIONS: Facts = {
  "": ["idPath", "gapBefore", "footnoteNumber", "hashes.structure"],
  "footnotes.*": ["number"],
  content: ["paragraphIndex", "listNumber"],
  "component_entities.*": ["component_id", "position_in_content"],
  "entity.properties": [
    "block_index",
    "column_index",
    "page_end",
    "page_start",
    "paragraph_index",
    "reminder_order",
    "row_index",
    "sequence",
    "turn_index",
  ],
  original: [
    "ROWID",
    "Z_PK",
    "chat_ROWID",
    "chat_guid",
    "id",
    "lineNumber",
    "sourceTurnId",
    "diagnostics.*.lineNumber",
    "order",
    ":block/order",
    "noteAttributes.reminderOrder",
    "paragraph_index",
    "sequence",
  ],
  processed_data: ["sourcePageEnd", "sourcePageStart", "sourcePages", "speakerAbove"],
};

/** The same where nothing reads what the vault has of it, by source. */
export const UNREAD_POSITIONS = new Map<string, readonly string[]>([
  [CHROMIUM_BOOKMARKS.id, ["processed_data.native_id", "processed_data.sequence"]],
  [IMESSAGE.id, ["attributedBody.rowid", "original.message_ROWID", "processed_data.rowID"]],
  [MBOX.id, ["original.messageOrdinal", "original.sourceByteRange", "original.sourceOffset"]],
  [PDF.id, ["processed_data.sourceFileIndex"]],
  [RAINDROP.id, ["processed_data.rowNumber"]],
  [VCF_CONTACTS.id, ["processed_data.recordIndex"]],
]);

/**
 * Names and paths of files, archives, profiles and chosen folders, and the programs that wrote them. Folders that are
 * blocks tell their names themselves.
 */
const FILES: Facts = {
  "": ["documentFailure", "documentVersion", "fileTime", "sourceFile", "sourcePlaces", "unreadParts"],
  // Under which extension the vault keeps a file, the link by which the text names it, and the note that a link or the sign
  // of a footnote leads to.
  "component_entities.*.entity_properties": ["asset_uri", "extension", "target_uid"],
  "footnotes.*": ["target_uid"],
  "entity.properties": [
    "file_name",
    "folder",
    "location.uri",
    "notebook",
    "relative_directory",
    "rootPath",
    "source_file_name",
    "source_file_names",
    "source_mode",
    "source_name",
    "calendar_product_id",
  ],
  original: [
    "archiveName",
    "fileName",
    "filename",
    "filepath",
    "folder",
    "folder_path",
    "metadata.folderPath",
    "otter",
    "prodid",
    "originalFolderPath",
    "relativeDirectory",
    "relativePath",
    "rootPath",
    "selectedDbPath",
    "selectedDbPaths",
    "sourceArchiveRef",
    "sourceFileId",
    "sourceFileName",
    "sourceFileNames",
    "sourceMode",
    "sourceName",
    "sourceRelativePath",
    "sidecars.*.relativePath",
    "transcript.relativePath",
    // The texts below the file tell of their changes themselves.
    "writtenText",
  ],
  processed_data: [
    "archiveName",
    "attachments.*.localPath",
    "fileName",
    "folderPath",
    "homeZone",
    "folder_path",
    "original_folder_path",
    "parent_folder_path",
    "relativePath",
    "sourceFileName",
    "sourceMode",
    "source_file",
    "browser_channel",
    "browser_family",
    "browser_id",
    "browser_label",
    "diagnostics.*.nodePath",
    "profile_label",
    "profile_name",
    "profile_path",
    "user_data_path",
  ],
};

/**
 * When notes and files were written and exported, and when somebody looked at something last. Whether an event takes
 * whole days is seen from its own times.
 */
const TIMES: Facts = {
  envelope: ["bcc", "bcc_names", "cc", "cc_names", "date", "timestamp", "to", "to_names"],
  "component_entities.*.entity_properties": ["created_at", "modified_at", "updated_at"],
  "entity.properties": ["created_at", "is_all_day", "last_visited", "modified_at", "revision", "updated_at"],
  normalized: ["createdAt", "modifiedAt", "revision"],
  original: [
    "CreationDate",
    "ModificationDate",
    "ZCREATIONDATE",
    "ZMODIFICATIONDATE",
    ":create/time",
    ":edit/time",
    "create-time",
    "edit-time",
    "create_time",
    "update_time",
    "created",
    "created_at",
    "date_last_used",
    "date_modified",
    "is_all_day",
    "first_opened_at",
    "lastUpdate",
    "last_moved_at",
    "last_opened_at",
    "last_read_message_timestamp",
    "**.lastmodified",
    "meta_info.last_visited",
    "meta_info.last_visited_desktop",
    "ast.**.updated",
    "parent_note_created",
    "parent_note_modified",
    "updated_at",
    // With the time of the card and the program that wrote it. What people see of a card is told beside them.
    "rawUnfoldedLines",
    "unknownProperties",
  ],
  processed_data: ["date_added_utc", "date_last_used_utc", "date_modified_utc", "timestamp_fallback_reason"],
};

/** What programs note about the reading of mails, messages and articles. It makes the file of a mail longer. */
const MARKS: Facts = {
  "entity.properties": ["is_delivered", "is_read", "readingProgress"],
  original: [
    "flags",
    "labels",
    "size",
    "is_delivered",
    "is_played",
    "is_read",
    "is_sent",
    "reading_progress",
  ],
};

/**
 * Counts, checksums and the like over all that lies below a block, and what calendars hold besides events, of which
 * nobody sees anything.
 */
const SUMS: Facts = {
  // The properties of a note stand in its text.
  "": ["display_metadata.summary", "parsed", "propertyFlags"],
  "entity.properties": [
    "char_count",
    "character_count",
    "child_count",
    "contact_count",
    "entry_count",
    "event_count",
    "file_count",
    "item_count",
    "media_count",
    "message_count",
    "page_count",
    "paragraph_count",
    "table_count",
    "turn_count",
    "word_count",
    "source_size_bytes",
    "earliest_event_date",
    "latest_event_date",
    "has_attachments",
    "has_attendees",
    "has_children",
    "has_headings",
    "has_lists",
    "has_recurring_events",
    "has_tables",
  ],
  original: [
    ":block/children",
    "diagnosticsSummary",
    "emptyPageCount",
    "lineCount",
    "messageCount",
    "message_count",
    "packageSummary",
    "pageCount",
    "sourceTextItemCount",
    "textBearingPageCount",
    "otherComponents",
    "wordAst.bodyCount",
    "wordAst.diagnostics",
    "wordAst.packageSummary",
  ],
  processed_data: [
    "blockStats",
    "childCount",
    "codeBlockCount",
    "contactCount",
    "digest",
    "documentStats",
    "eventCount",
    "fileCount",
    "fingerprint",
    "hasChildren",
    "headingCount",
    "imageCount",
    "lineCount",
    "linkCount",
    "messageCount",
    "nonEmptyTextMessageCount",
    "olderCards",
    "otherCalendarComponentCount",
    "segment_count",
    "skippedPageCount",
    "sourceMessageCount",
    "sourceTextItemCount",
    "textPageCount",
    "characterCount",
    "wordCount",
  ],
};

/** What services change by themselves: how many people like a post, and whether they have made a copy of a page. */
const CHANGES_OF_SERVICES: Facts = {
  "entity.properties": ["engagement", "has_archived_page"],
  original: ["favorite_count", "num_highlights", "retweet_count"],
};

export const UNNOTICED_FACTS = [
  ...[...UNREAD_POSITIONS.values()].flat(),
  ...[POSITIONS, FILES, TIMES, MARKS, SUMS, CHANGES_OF_SERVICES].flatMap(listPlaces),
];

const { AppleNotes, iMessage, Markdown, Telegram, Twitter, WordDoc } = DatasourceSubtypes;

/** When a mail was sent and to whom, and names that are made of times where it has none of its own. */
const SENDING_OF_MAIL: Facts = {
  "entity.properties": [
    "bcc",
    "bcc_names",
    "cc",
    "cc_names",
    "date",
    "thread_id",
    "timestamp",
    "to",
    "to_names",
  ],
  original: ["date", "messageId", "participants"],
  processed_data: ["thread_id"],
};

/** Pictures are known by their checksums, whatever Word calls their files this time. */
const PARTS_OF_WORD_FILE: Facts = {
  "component_entities.*.entity_properties": [
    "file_name",
    "filename",
    "location",
    "package_part",
    "relationship_id",
    "resource_uri",
    "title",
  ],
  "entity.properties": ["list_id"],
  "original.wordAst.**": [
    "assetUri",
    "cellIndex",
    "filename",
    "id",
    "index",
    "partPath",
    "path",
    "relationshipId",
    "resourceUri",
    "rowIndex",
    "list.label",
    "list.listId",
    "list.order",
    "note.uid",
  ],
};

/** "Timeline containing 12 tweets". */
const DESCRIBED_SUMS: Facts = { "entity.properties": ["description"] };

/** The title is how the chosen file or folder is called. */
const TITLED_BY_FILE: Facts = {
  "": ["content"],
  "entity.properties": ["calendar_name", "name"],
  original: ["calendarName"],
};

/** What the file is and refers to. The texts in it tell of their changes themselves. */
const FILE_AS_A_WHOLE: Facts = {
  "": ["component_entities"],
  "entity.properties": ["file_size", "hash", "size_bytes"],
  original: ["sizeBytes"],
  processed_data: ["fileSize", "resourceUri", "sha256"],
};

/** Messages has given its chats other names, and Telegram has come to tell times and looks twice. */
const FORMS_OF_MESSAGE: Facts = {
  "entity.properties": ["channel"],
  original: ["date_unixtime", "edited_unixtime", "text_entities"],
};

/** How its address book stores a card. Another one has the same person by a number of its own. */
const FORMS_OF_APPLE_CONTACT: Facts = {
  "": ["original"],
  normalized: ["sourceId"],
  processed_data: ["dbFlavor", "sourceId"],
};

/** A digest of what its texts hold, which tell of their changes themselves. */
const PARTS_OF_NOTE: Facts = { "": ["component_entities"] };

/** "Group: 3 participants (12 messages)". Its messages tell of themselves. */
const TITLED_BY_COUNTS: Facts = { "": ["content"], "entity.properties": ["participants", "title"] };

const GROUP_OF_X = "group of X";
const CHOSEN_FOLDER = "chosen folder";
const READ_FILE = "file with texts";
const TEXT_OF_MAIL = "text of a mail";

/** What only counts as such in blocks of this kind. */
export const UNNOTICED_FACTS_OF = new Map<string, readonly string[]>([
  ...["export-archive", CHOSEN_FOLDER].map((kind) => [kind, listPlaces(TITLED_BY_FILE)] as const),
  [READ_FILE, listPlaces(FILE_AS_A_WHOLE)],
  [EntityType.Email, listPlaces(SENDING_OF_MAIL)],
  // The content has the words. What is a link or crossed out was read only later.
  [TEXT_OF_MAIL, ["rawContent"]],
  // It also has an address.
  [EntityType.Event, ["entity.properties.organizer_name"]],
  [EntityType.Message, listPlaces(FORMS_OF_MESSAGE)],
  [iMessage.contact, listPlaces(FORMS_OF_APPLE_CONTACT)],
  [
    EntityType.Conversation,
    ["entity.properties.conversation_id", "original.guid", "original.uid", "processed_data.content_hash"],
  ],
  // Where the shortened links in their texts lead, and that the owner of an archive wrote them.
  ...["direct", "group", Twitter.post].map(
    (kind) =>
      [kind, ["entity.properties.is_from_me", "entity.properties.urls", "original.media_link"]] as const,
  ),
  [GROUP_OF_X, listPlaces(TITLED_BY_COUNTS)],
  // The text tells how it looks.
  [AppleNotes.content, ["rawContent"]],
  [WordDoc.block, listPlaces(PARTS_OF_WORD_FILE)],
  [Markdown.file, listPlaces(PARTS_OF_NOTE)],
  ...[
    Telegram.contacts_folder,
    Telegram.private_chats_folder,
    Telegram.groups_folder,
    Telegram.channels_folder,
    Twitter.feed,
    Twitter.timeline,
    Twitter.dm_collection,
    Twitter.group_collection,
  ].map((subtype) => [subtype, listPlaces(DESCRIBED_SUMS)] as const),
]);

/** What a block is about, and whether it stands for a folder or file of which more is known. */
export function kindsOf({
  entity,
  isRoot,
  processed_data,
  display_metadata,
}: BlockMetadata): readonly string[] {
  const { type, subtype, properties } = entity ?? {};
  const { hasExtractedText = properties?.has_extracted_text } = (processed_data?.documentStats ?? {}) as {
    readonly hasExtractedText?: unknown;
  };
  const kinds: Readonly<Record<string, unknown>> = {
    [type ?? ""]: type,
    [subtype ?? ""]: subtype,
    [GROUP_OF_X]: display_metadata?.blockType === "group-conversation",
    [CHOSEN_FOLDER]: isRoot,
    [READ_FILE]: hasExtractedText,
    [TEXT_OF_MAIL]: processed_data?.blockType === "email-body",
  };
  return Object.keys(kinds).filter((kind) => kinds[kind]);
}

function listPlaces(facts: Facts): string[] {
  return Object.entries(facts).flatMap(([place, names]) =>
    names.map((name) => (place ? `${place}.${name}` : name)),
  );
}
