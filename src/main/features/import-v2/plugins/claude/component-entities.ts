import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { generateComponentId } from "../../shared/vocabulary/generate-component-id.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import {
  type Citation,
  type ClaudeAttachment,
  type ClaudeMessage,
  type ContentEntry,
  type ResultItem,
  resultItemsOf,
  type UploadedFile,
} from "./export-records.ts";
import { parseTime } from "./export-time.ts";
import { isArtifactCall } from "./message-content.ts";
import { withoutLong } from "./without-long.ts";

/** An artifact, a file, a source or anything else that a message holds besides its text. */
export interface ClaudeComponent extends EmbeddedEntity {
  readonly metadata: { readonly entity_variant: string; readonly is_voice_note?: true };
}

type Kind = readonly [type: EntityType, variant: string];

const ARTIFACT_KINDS: ReadonlyMap<unknown, Kind> = new Map<unknown, Kind>([
  ["application/vnd.ant.code", [EntityType.Snippet, "code-artifact"]],
  ["application/vnd.ant.react", [EntityType.Snippet, "react-artifact"]],
  ["application/vnd.ant.mermaid", [EntityType.Snippet, "mermaid-artifact"]],
  ["text/markdown", [EntityType.Document, "markdown-artifact"]],
  ["text/html", [EntityType.Document, "html-artifact"]],
  ["image/svg+xml", [EntityType.Image, "svg-artifact"]],
]);

const EMBEDDED = {
  relationship: "embedded",
  placement: "inline",
  role: "embedded",
  source: "content",
} as const;
const REFERENCE = {
  relationship: "reference",
  placement: "appended",
  role: "reference",
  source: "metadata",
} as const;

/** Nothing when there are none. */
export function extractClaudeComponentEntities(
  message: ClaudeMessage,
): readonly ClaudeComponent[] | undefined {
  const nextNumber = counter();
  const components = [
    ...extractClaudeArtifactComponents(message, nextNumber),
    ...extractClaudeAttachmentComponents(message, nextNumber),
    ...[createClaudeVoiceNoteComponent(message)].filter((component) => component !== null),
    ...extractClaudeKnowledgeComponents(message),
    ...extractClaudeCitationComponents(message),
    ...extractClaudeStructuredContentComponents(message),
  ];
  return components.length > 0 ? components : undefined;
}

export function classifyClaudeArtifactType(type: unknown): Kind {
  return ARTIFACT_KINDS.get(type) ?? [EntityType.File, "unknown-artifact"];
}

export function classifyClaudeAttachmentType(type: string | null | undefined): Kind {
  if (!type) return [EntityType.File, "unknown-file"];
  if (type.startsWith("image/")) return [EntityType.Image, "uploaded-image"];
  if (type === "application/pdf" || type === "application/x-pdf") return [EntityType.Pdf, "uploaded-pdf"];
  if (/word|document/.test(type)) return [EntityType.Document, "uploaded-document"];
  return [EntityType.File, "uploaded-file"];
}

type Numbering = (type: EntityType) => number;

function extractClaudeArtifactComponents(message: ClaudeMessage, next: Numbering): ClaudeComponent[] {
  return (message.content ?? []).flatMap((entry, position) =>
    isArtifactCall(entry) ? (createClaudeArtifactComponent(entry, position, next) ?? []) : [],
  );
}

export function createClaudeArtifactComponent(
  { input }: ContentEntry,
  position: number,
  next: Numbering = counter(),
): ClaudeComponent | null {
  if (!isRecord(input) || !input.type) return null;
  const [type, entity_variant] = classifyClaudeArtifactType(input.type);
  const { id, title, command, version_uuid } = input;
  return {
    ...EMBEDDED,
    component_id: generateComponentId(next(type), type),
    entity_type: type,
    entity_subtype: "claude-artifact",
    entity_properties: {
      artifact_id: id,
      artifact_type: input.type,
      title,
      command,
      version_uuid,
      ...artifactContent(type, input),
    },
    relationship: type === EntityType.Snippet ? "code_block" : "embedded",
    role: type === EntityType.Snippet ? "code" : type === EntityType.Image ? "media" : "embedded",
    position_in_content: position,
    metadata: { entity_variant },
  };
}

function artifactContent(entityType: EntityType, { type, language, ...input }: PlainRecord) {
  const content = withoutLong(input.content);
  if (entityType === EntityType.Snippet) return { code: content, language: language || "unknown" };
  if (entityType === EntityType.Document) return { content, file_type: type };
  return entityType === EntityType.Image ? { content, format: "svg" } : {};
}

function extractClaudeAttachmentComponents(message: ClaudeMessage, next: Numbering): ClaudeComponent[] {
  const attachments = message.attachments ?? [];
  const names = new Set(attachments.map(({ file_name }) => file_name));
  const uploads = (message.files ?? []).filter(({ file_name }) => !names.has(file_name)).map(toAttachment);
  return [...attachments, ...uploads].flatMap(
    (attachment) => createClaudeAttachmentComponent(attachment, next) ?? [],
  );
}

/** Of pictures and other files that have no text the export tells less. */
function toAttachment({ file_name, file_type, file_kind, file_size }: UploadedFile): ClaudeAttachment {
  return { file_name, file_type: file_type || (file_kind === "image" ? "image/*" : null), file_size };
}

export function createClaudeAttachmentComponent(
  { file_name, file_type, file_size, extracted_content }: ClaudeAttachment,
  next: Numbering = counter(),
): ClaudeComponent | null {
  if (!file_name) return null;
  const [type, entity_variant] = classifyClaudeAttachmentType(file_type);
  return {
    component_id: generateComponentId(next(type), type),
    entity_type: type,
    entity_subtype: "claude-attachment",
    entity_properties: {
      file_name,
      file_type: file_type || "unknown",
      file_size: file_size ?? undefined,
      has_extracted_text: !!extracted_content,
      ...(extracted_content && { extracted_text: withoutLong(extracted_content) }),
    },
    relationship: "attachment",
    placement: "appended",
    role: "attachment",
    source: "metadata",
    metadata: { entity_variant },
  };
}

export function createClaudeVoiceNoteComponent({ content }: ClaudeMessage): ClaudeComponent | null {
  const position = (content ?? []).findIndex(({ type }) => type === "voice_note");
  const note = content?.[position];
  if (!note) return null;
  const { title, text, voice_note, start_timestamp, stop_timestamp } = note;
  const start = parseTime(start_timestamp);
  const stop = parseTime(stop_timestamp);
  return {
    ...EMBEDDED,
    component_id: "comp_voice_000",
    entity_type: EntityType.Audio,
    entity_subtype: "claude-voice",
    entity_properties: {
      title,
      voice_text: text || voice_note,
      position_in_content: position,
      has_audio_file: false,
      ...(start_timestamp && { start_timestamp }),
      ...(stop_timestamp && { stop_timestamp }),
      ...(start && stop && { duration_ms: stop.getTime() - start.getTime() }),
    },
    position_in_content: position,
    metadata: { entity_variant: "audio-response", is_voice_note: true },
  };
}

function extractClaudeKnowledgeComponents({ content }: ClaudeMessage): ClaudeComponent[] {
  const found = (content ?? []).flatMap((entry, position) =>
    resultItemsOf(entry)
      .filter(({ type }) => type === "knowledge")
      .map((item) => ({ item, position })),
  );
  return numbered(found, ({ item, position }, number) =>
    createClaudeKnowledgeComponent(item, position, number),
  );
}

export function createClaudeKnowledgeComponent(
  { title, url, text, is_citable }: ResultItem,
  position: number,
  number = 0,
): ClaudeComponent | null {
  if (!title && !text) return null;
  return {
    ...REFERENCE,
    component_id: componentId("knowledge", number),
    entity_type: EntityType.Document,
    entity_subtype: "claude-knowledge",
    entity_properties: {
      title,
      url,
      text: withoutLong(text),
      is_citable: is_citable ?? true,
      position_in_content: position,
    },
    metadata: { entity_variant: "web-search-result" },
  };
}

function extractClaudeCitationComponents({ content }: ClaudeMessage): ClaudeComponent[] {
  const found = (content ?? []).flatMap(({ type, citations }, position) =>
    type === "text" ? (citations ?? []).map((citation) => ({ citation, position })) : [],
  );
  return numbered(found, ({ citation, position }, number) =>
    createClaudeCitationComponent(citation, position, number),
  );
}

export function createClaudeCitationComponent(
  { details, ...citation }: Citation,
  position: number,
  number = 0,
): ClaudeComponent | null {
  const url = citation.url || details?.url;
  if (!url) return null;
  return {
    ...REFERENCE,
    component_id: componentId("citation", number),
    entity_type: EntityType.Document,
    entity_subtype: "claude-citation",
    entity_properties: {
      url,
      title: citation.title || details?.title,
      domain: domainOf(url),
      position_in_content: position,
    },
    role: "citation",
    metadata: { entity_variant: "web-citation" },
  };
}

function extractClaudeStructuredContentComponents({ content }: ClaudeMessage): ClaudeComponent[] {
  const entries = (content ?? []).map((entry, position) => ({ entry, position }));
  const found = (["table", "rich_content", "rich_link"] as const).flatMap((type) =>
    numbered(
      entries.filter(({ entry }) => entry.type === type),
      ({ entry, position }, number) => STRUCTURED_BUILDERS[type](entry, position, number),
    ),
  );
  return found.sort((one, other) => one.position_in_content! - other.position_in_content!);
}

export function createClaudeTableComponent(
  { content, data, rows, headers }: ContentEntry,
  position: number,
  number = 0,
): ClaudeComponent {
  return {
    ...EMBEDDED,
    component_id: componentId("table", number),
    entity_type: EntityType.Document,
    entity_subtype: "claude-table",
    entity_properties: { table_data: content ?? data ?? rows, headers, position_in_content: position },
    position_in_content: position,
    metadata: { entity_variant: "data-table" },
  };
}

export function createClaudeRichContentComponent(
  { content, children, content_type }: ContentEntry,
  position: number,
  number = 0,
): ClaudeComponent {
  return {
    ...EMBEDDED,
    component_id: componentId("rich", number),
    entity_type: EntityType.Document,
    entity_subtype: "claude-rich-content",
    entity_properties: {
      content: content ?? children,
      content_type: content_type ?? "nested",
      position_in_content: position,
    },
    position_in_content: position,
    metadata: { entity_variant: "rich-content" },
  };
}

export function createClaudeRichLinkComponent(
  { url, title, description, image_url, preview_image }: ContentEntry,
  position: number,
  number = 0,
): ClaudeComponent | null {
  if (typeof url !== "string" || !url) return null;
  return {
    ...EMBEDDED,
    component_id: componentId("link", number),
    entity_type: EntityType.Document,
    entity_subtype: "claude-rich-link",
    entity_properties: {
      url,
      title,
      description,
      image_url: image_url ?? preview_image,
      domain: domainOf(url),
      position_in_content: position,
    },
    relationship: "reference",
    role: "reference",
    position_in_content: position,
    metadata: { entity_variant: "link-preview" },
  };
}

const STRUCTURED_BUILDERS = {
  table: createClaudeTableComponent,
  rich_content: createClaudeRichContentComponent,
  rich_link: createClaudeRichLinkComponent,
};

/** What gives no component takes no number either. */
function numbered<Item>(
  items: readonly Item[],
  build: (item: Item, number: number) => ClaudeComponent | null,
): ClaudeComponent[] {
  const components: ClaudeComponent[] = [];
  for (const item of items) {
    const component = build(item, components.length);
    if (component) components.push(component);
  }
  return components;
}

/** Numbers the things of each type from 0. */
function counter(): Numbering {
  const counts = new Map<EntityType, number>();
  return (type) => {
    const number = counts.get(type) ?? 0;
    counts.set(type, number + 1);
    return number;
  };
}

const componentId = (kind: string, number: number): string =>
  `comp_${kind}_${String(number).padStart(3, "0")}`;

const domainOf = (url: string): string | undefined => URL.parse(url)?.hostname;
