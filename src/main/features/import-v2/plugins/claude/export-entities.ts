import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { DocumentShapes, ListShapes } from "../../shared/vocabulary/shapes.ts";
import { describeConversation } from "../ai-conversations/conversation-vocabulary.ts";
import type { ClaudeConversation, ClaudeProject, ProjectDocument } from "./export-records.ts";
import { exportTime } from "./export-time.ts";

export function extractClaudeConversationEntity(conversation: ClaudeConversation, messageCount: number) {
  const { uuid, name, created_at, updated_at, chat_messages } = conversation;
  return describeConversation({
    conversation_id: uuid,
    title: typeof name === "string" && name.trim() ? name.trim() : undefined,
    created_at: exportTime(created_at).toISOString(),
    updated_at: exportTime(updated_at).toISOString(),
    turn_count: messageCount,
    participants: ["user", "assistant"],
    has_attachments: chat_messages.some(({ attachments }) => !!attachments?.length),
    platform: "claude",
  });
}

export function extractClaudeProjectEntity({ name, created_at, updated_at }: ClaudeProject) {
  return {
    entity: {
      type: EntityType.Note,
      subtype: DatasourceSubtypes.Claude.project,
      properties: noteProperties(name, created_at, updated_at),
    },
    shape: DocumentShapes.container.project(),
  };
}

export function extractClaudeDocumentEntity(document: ProjectDocument) {
  const { content, created_at, updated_at } = document;
  return {
    entity: {
      type: EntityType.Note,
      subtype: DatasourceSubtypes.Claude.document,
      properties: {
        ...noteProperties(fileNameOf(document), created_at, updated_at || created_at),
        word_count: (content ?? "").split(/\s+/).length,
      },
    },
    shape: DocumentShapes.container.file(),
  };
}

export const fileNameOf = ({ filename, file_name }: ProjectDocument): string =>
  filename || file_name || "Untitled";

type Text = string | null | undefined;

function noteProperties(title: Text, createdAt: Text, updatedAt: Text) {
  return {
    title,
    tags: [],
    created_at: exportTime(createdAt).toISOString(),
    updated_at: exportTime(updatedAt).toISOString(),
    has_backlinks: false,
    has_forward_links: false,
    has_media: false,
    is_daily_note: false,
  };
}

interface AccountFields {
  readonly user_uuid: string;
  readonly email_address?: Text;
  readonly full_name?: Text;
}

export function extractClaudeAccountEntity({ user_uuid, email_address, full_name }: AccountFields) {
  const [first_name, ...others] = full_name?.trim().split(/\s+/).filter(Boolean) ?? [];
  return {
    entity: {
      type: EntityType.Contact,
      subtype: DatasourceSubtypes.Claude.account,
      properties: {
        full_name: full_name || email_address || user_uuid,
        ...(first_name && { first_name }),
        ...(others.length > 0 && { last_name: others.join(" ") }),
        ...(email_address && { emails: [{ email: email_address, label: "other", is_primary: true }] }),
        organization: "Claude",
      },
    },
    shape: ListShapes.item.account(["claude"]),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}
