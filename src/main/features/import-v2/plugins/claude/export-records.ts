import { z } from "zod";
import { isRecord } from "../../../../../../shared/values.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";

// A field that isn't what it should be counts as missing: one odd value must not cost the whole import.
const text = z.string().nullish().catch(null);
const number = z.number().nullish().catch(null);
const flag = z.boolean().nullish().catch(null);
const object = z.looseObject({}).nullish().catch(null);
const recordsOf = <Fields extends z.ZodRawShape>(fields: Fields) =>
  z
    .array(z.looseObject(fields).nullable().catch(null))
    .transform((records) => records.filter((record) => record !== null))
    .nullish()
    .catch(null);

/** What tools gave back. */
const ResultItemsSchema = recordsOf({
  type: text,
  text,
  title: text,
  url: text,
  is_citable: flag,
  /** Of a program. */
  json_block: text,
});

const CitationSchema = {
  url: text,
  title: text,
  details: z.looseObject({ type: text, url: text, title: text }).nullish().catch(null),
};

const ContentEntrySchema = {
  type: text,
  text,
  citations: recordsOf(CitationSchema),
  thinking: text,
  cut_off: flag,
  id: text,
  name: text,
  input: z.unknown().optional(),
  integration_name: text,
  tool_use_id: text,
  is_error: flag,
  /** What a tool gave back, or what stands in a table. */
  content: z.unknown().optional(),
  start_timestamp: text,
  stop_timestamp: text,
};

const AttachmentSchema = {
  id: text,
  file_name: text,
  file_size: number,
  file_type: text,
  extracted_content: text,
};

/** An upload of which the export tells only the name. */
const FileSchema = { file_name: text, file_kind: text, file_type: text, file_size: number };

const MessageSchema = {
  uuid: text,
  sender: text,
  created_at: text,
  updated_at: text,
  text,
  content: z.preprocess(
    (content) => (typeof content === "string" ? [{ type: "text", text: content }] : content),
    recordsOf(ContentEntrySchema),
  ),
  attachments: recordsOf(AttachmentSchema),
  files: recordsOf(FileSchema),
  /** The message that this one follows. Older exports don't tell it. */
  parent_message_uuid: text,
};

const ConversationSchema = z.looseObject({
  uuid: text,
  name: z.unknown().optional(),
  summary: text,
  created_at: text,
  updated_at: text,
  account: z.unknown().optional(),
  project: z.unknown().optional(),
  settings: z.unknown().optional(),
  chat_messages: recordsOf(MessageSchema).transform((messages) => messages ?? []),
});

const ProjectSchema = z.looseObject({
  uuid: text,
  name: text,
  created_at: text,
  updated_at: text,
  is_starter_project: flag,
  is_private: flag,
  prompt_template: text,
  docs: recordsOf({
    uuid: text,
    filename: text,
    file_name: text,
    content: text,
    created_at: text,
    updated_at: text,
  }),
});

/** Older exports name its fields otherwise than newer ones. */
const AccountSchema = z
  .looseObject({ id: text, uuid: text, email: text, email_address: text, full_name: text })
  .extend({ created_at: text, updated_at: text });

const MemorySchema = z.looseObject({ conversations_memory: text, project_memories: object });

export type ClaudeConversation = z.infer<typeof ConversationSchema>;
export type ClaudeMessage = ClaudeConversation["chat_messages"][number];
export type ContentEntry = NonNullable<ClaudeMessage["content"]>[number];
export type ResultItem = NonNullable<z.infer<typeof ResultItemsSchema>>[number];
export type Citation = NonNullable<ContentEntry["citations"]>[number];
export type ClaudeAttachment = NonNullable<ClaudeMessage["attachments"]>[number];
export type UploadedFile = NonNullable<ClaudeMessage["files"]>[number];
export type ClaudeProject = z.infer<typeof ProjectSchema>;
export type ProjectDocument = NonNullable<ClaudeProject["docs"]>[number];
export type ClaudeAccount = z.infer<typeof AccountSchema>;
export type ClaudeMemory = z.infer<typeof MemorySchema>;

/** Refuses what is no conversation, so that a wrong file fails before anything of it is imported. */
export function readConversation(value: unknown, position: number): ClaudeConversation {
  const record = isRecord(value) ? value : {};
  if (!Array.isArray(record.chat_messages)) {
    const label = `${typeof record.uuid === "string" ? `${record.uuid} ` : ""}at position ${position}`;
    const reason = `Claude conversation ${label} is missing structural chat_messages array.`;
    const advice = isRecord(record.mapping)
      ? "This is an export of ChatGPT. Please import it as that."
      : "Please check that this is an export of Claude.";
    throw new UnusableExportError(`${reason} ${advice}`);
  }
  return ConversationSchema.parse(value);
}

/** What a tool gave back, piece by piece. Some tools give a bare text. */
export function resultItemsOf({ type, content }: ContentEntry): readonly ResultItem[] {
  if (type !== "tool_result") return [];
  return (
    ResultItemsSchema.parse(typeof content === "string" ? [{ type: "text", text: content }] : content) ?? []
  );
}

export function readProject(value: unknown, position: number): ClaudeProject {
  const { data } = ProjectSchema.safeParse(value);
  if (data) return data;
  throw UnusableExportError.damaged("Claude", `Project ${position} of the file can't be read.`);
}

export const readAccount = (value: unknown): ClaudeAccount => AccountSchema.parse(value);
export const readMemory = (value: unknown): ClaudeMemory => MemorySchema.parse(value);
