/*
 * Describes the records of an export as zod schemas and infers the TypeScript types from them. The
 * schemas are lenient: objects keep fields that aren't listed, and a field made with the helpers
 * below turns to null if its value doesn't fit. What holds a conversation together stays strict,
 * such as the nodes of the mapping. Conversations come in through assertConversationStructure,
 * which parses them and then fills in missing ids in the parsed data.
 */
import { z } from "zod";
import { isRecord } from "../../../../../../shared/values.ts";
import { schemaIssues } from "../../packages/schema-issues.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";

// A field that isn't what it should be counts as missing: one odd value must not cost the whole import.
const text = z.string().nullish().catch(null);
const number = z.number().nullish().catch(null);
const flag = z.boolean().nullish().catch(null);
/**
 * The entries are left unchecked, so an odd one doesn't cost the list. Who reads them must test
 * their type.
 */
const texts = z.array(z.unknown()).nullish().catch(null);
/**
 * The catch stands around the list: one entry that is no object makes all of it null. An odd field
 * within an entry is lost alone, by its own catch.
 */
const listOf = <Fields extends z.ZodRawShape>(fields: Fields) =>
  z.array(z.looseObject(fields)).nullish().catch(null);

const RecordingSchema = z.looseObject({ asset_pointer: text, format: text, size_bytes: number });

const ContentPartSchema = z.looseObject({
  content_type: text,
  text,
  language: text,
  asset_pointer: text,
  /** Of a conversation by voice and camera. */
  audio_asset_pointer: RecordingSchema.nullish().catch(null),
  video_container_asset_pointer: text,
  format: text,
  mime_type: text,
  width: number,
  height: number,
  size_bytes: number,
  metadata: z
    .looseObject({ generation: z.looseObject({}).nullish().catch(null) })
    .nullish()
    .catch(null),
});

/**
 * Has its own catch, so within refs a bad entry becomes null in its place and the others stay.
 */
const SearchReferenceSchema = z
  .looseObject({ turn_index: number, ref_type: text, ref_index: number })
  .nullish()
  .catch(null);

/**
 * Shared by search results, references, their items, supporting websites and sources; a field
 * added here appears in all of them.
 */
const webPageFields = {
  title: text,
  url: text,
  pub_date: z.unknown().optional(),
  snippet: text,
  /** The name of the site. */
  attribution: text,
  ref_id: SearchReferenceSchema,
  refs: z.array(SearchReferenceSchema).nullish().catch(null),
};

const searchResultFields = { ...webPageFields, author: text, domain: text };

const MessageMetadataSchema = z.looseObject({
  model_slug: text,
  reasoning_status: text,
  image_gen_title: text,
  request_id: text,
  search_queries: texts,
  search_model_queries: z.unknown().optional(),
  is_user_system_message: z.unknown().optional(),
  is_visually_hidden_from_conversation: z.unknown().optional(),
  search_result_groups: listOf({ entries: listOf(searchResultFields), results: listOf(searchResultFields) }),
  content_references: listOf({
    ...webPageFields,
    matched_text: text,
    type: text,
    start_idx: number,
    items: listOf({ ...webPageFields, supporting_websites: listOf(webPageFields) }),
    sources: listOf(webPageFields),
  }),
  citations: listOf({
    start_ix: number,
    metadata: z
      .looseObject({ type: text, title: text, url: text, pub_date: z.unknown().optional(), text })
      .nullish()
      .catch(null),
  }),
  /** What a run of code gave back. */
  aggregate_result: z
    .looseObject({ messages: listOf({ image_url: text, width: number, height: number }) })
    .nullish()
    .catch(null),
  attachments: listOf({ id: text, name: text, mimeType: text, size: number, width: number, height: number }),
});

/**
 * An id of the wrong type becomes empty, and nameMessages replaces it later. Author and content
 * have no catch: if one is missing, the whole conversation is refused. A part that is neither text
 * nor an object becomes null in its place, so the others keep their index. Missing metadata
 * becomes an empty object, which lets callers read its fields without a test.
 */
const MessageSchema = z.looseObject({
  id: z.string().catch(""),
  author: z.looseObject({ role: z.string().catch("unknown"), name: text }),
  create_time: number,
  update_time: number,
  content: z.looseObject({
    content_type: text,
    parts: z
      .array(z.union([z.string(), ContentPartSchema]).nullish().catch(null))
      .nullish()
      .catch(null),
  }),
  status: text,
  end_turn: flag,
  weight: number,
  recipient: text,
  metadata: MessageMetadataSchema.nullish().transform((metadata) => metadata ?? {}),
});

/**
 * The mapping may be missing, but one that is there must fit: a child that is no string refuses
 * the conversation, while children that are null become an empty list.
 */
const ConversationSchema = z.looseObject({
  id: text,
  conversation_id: text,
  title: text,
  create_time: number,
  update_time: number,
  default_model_slug: text,
  conversation_template_id: text,
  gizmo_type: text,
  memory_scope: text,
  mapping: z
    .record(
      z.string(),
      z.looseObject({
        message: MessageSchema.nullish(),
        parent: text,
        children: z
          .array(z.string())
          .nullish()
          .transform((children) => children ?? []),
      }),
    )
    .nullish(),
});

export type ContentPart = z.infer<typeof ContentPartSchema>;
export type ChatGptMessage = z.infer<typeof MessageSchema>;
export type MessageMetadata = ChatGptMessage["metadata"];
/**
 * A bare page has no schema constant, so its type is inferred from an object type around the
 * shared fields.
 */
export type WebPageRecord = z.infer<z.ZodObject<typeof webPageFields, z.core.$loose>>;
export type ChatGptConversation = z.infer<typeof ConversationSchema>;
export type ConversationMapping = NonNullable<ChatGptConversation["mapping"]>;

/** Refuses what is no conversation, so that a damaged file fails before anything of it is imported. */
export function assertConversationStructure(value: unknown, position: number): ChatGptConversation {
  // Has to come before the schema. No field is required there, so a record with chat_messages and
  // no mapping would pass as a conversation without messages.
  if (isRecord(value) && Array.isArray(value.chat_messages)) {
    throw new UnusableExportError("This is an export of Claude. Please import it as that.");
  }
  const { data, error } = ConversationSchema.safeParse(value);
  if (!data) {
    // Just the first issue goes along as the cause; the message itself names only the position.
    const cause = new Error(schemaIssues(error)[0]);
    throw UnusableExportError.damaged(
      "ChatGPT",
      `Conversation ${position} of the file can't be read.`,
      cause,
    );
  }
  // Some exports name a conversation only by its second id.
  data.id ||= data.conversation_id;
  nameMessages(data.mapping ?? {});
  return data;
}

/** The id of its node also names a message that has none of its own, or that of another one. */
function nameMessages(mapping: ConversationMapping): void {
  // If nodes a and b both hold a message m1, the one met first keeps m1 and the other becomes b.
  const taken = new Set<string>();
  for (const [nodeId, { message }] of Object.entries(mapping)) {
    if (!message) continue;
    if (message.id === "" || taken.has(message.id)) message.id = nodeId;
    taken.add(message.id);
  }
}

/**
 * The id has no catch: without it, or with an empty one, the record is invalid and loadUserData
 * returns null.
 */
export const UserRecordSchema = z.looseObject({
  id: z.string().nonempty(),
  email: text,
  chatgpt_plus_user: flag,
  phone_number: text,
});
export type UserRecord = z.infer<typeof UserRecordSchema>;

/**
 * Only the version is required, and it must be a number. One bad entry makes export_files null as
 * a whole, but in logical_files only that entry.
 */
export const ExportManifestSchema = z.looseObject({
  version: z.number(),
  export_files: z
    .array(z.looseObject({ path: z.string(), size_bytes: z.number() }))
    .nullish()
    .catch(null),
  logical_files: z
    .record(z.string(), z.looseObject({ sharded: flag, shard_count: number }).nullish().catch(null))
    .nullish()
    .catch(null),
});
export type ExportManifest = z.infer<typeof ExportManifestSchema>;
