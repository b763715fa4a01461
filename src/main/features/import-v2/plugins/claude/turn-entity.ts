import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { PropertyFlags } from "../../shared/vocabulary/property-flags.ts";
import { AssistantShapeTags, ChatShapes, type Shape } from "../../shared/vocabulary/shapes.ts";
import type { BlockEntity } from "../ai-conversations/conversation-vocabulary.ts";
import { type ClaudeComponent, extractClaudeComponentEntities } from "./component-entities.ts";
import type { ClaudeMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { extractFaithfulContent, isArtifactCall } from "./message-content.ts";
import { ClaudeMessageVariantDetector } from "./message-variant.ts";

interface TurnDescription {
  readonly entity: BlockEntity;
  readonly component_entities: readonly ClaudeComponent[] | undefined;
  readonly shape: Shape;
  readonly propertyFlags: PropertyFlags;
}

/** What a message is, for the metadata of its block. */
export function extractClaudeTurnEntity(
  message: ClaudeMessage,
  conversationId: string,
  messageIndex: number,
): TurnDescription {
  const variant = ClaudeMessageVariantDetector.detect(message);
  const isUser = message.sender === "human";
  return {
    entity: {
      type: EntityType.Turn,
      subtype: isUser ? "user" : "assistant",
      variant,
      properties: { ...buildClaudeTurnProperties(message, conversationId, messageIndex), variant },
    },
    component_entities: extractClaudeComponentEntities(message),
    shape: isUser ? ChatShapes.turn.message.user() : ChatShapes.turn.message.assistant(tagsOf(variant)),
    propertyFlags: propertyFlagsOf(message),
  };
}

const CHARACTERS_PER_TOKEN = 4;

function buildClaudeTurnProperties(message: ClaudeMessage, conversationId: string, messageIndex: number) {
  return {
    conversation_id: conversationId,
    turn_index: messageIndex,
    role: message.sender === "human" ? "user" : "assistant",
    timestamp: exportTime(message.created_at).toISOString(),
    tokens: Math.ceil(extractFaithfulContent(message).length / CHARACTERS_PER_TOKEN),
    has_code_blocks: hasClaudeCodeArtifacts(message),
    code_languages: collectClaudeCodeLanguages(message),
    platform: "claude",
  };
}

/** The language that goes without saying; nothing for code that tells its own. */
const CODE_ARTIFACTS: ReadonlyMap<unknown, string | undefined> = new Map([
  ["application/vnd.ant.code", undefined],
  ["application/vnd.ant.react", "tsx"],
  ["application/vnd.ant.mermaid", "mermaid"],
]);

const codeArtifactsOf = ({ content }: ClaudeMessage): PlainRecord[] =>
  (content ?? [])
    .filter(isArtifactCall)
    .map(({ input }) => input)
    .filter(isRecord)
    .filter(({ type }) => CODE_ARTIFACTS.has(type));

const hasClaudeCodeArtifacts = (message: ClaudeMessage): boolean => codeArtifactsOf(message).length > 0;

function collectClaudeCodeLanguages(message: ClaudeMessage): string[] | undefined {
  const languages = codeArtifactsOf(message).map(
    ({ type, language }) => CODE_ARTIFACTS.get(type) ?? language,
  );
  const known = languages.filter((language) => typeof language === "string" && language !== "");
  return known.length > 0 ? [...new Set(known as string[])] : undefined;
}

function tagsOf(variant: string): string[] {
  if (variant.startsWith("assistant-with-thinking")) return [AssistantShapeTags.THINKING];
  if (variant.endsWith("-artifact")) return [AssistantShapeTags.ARTIFACTS];
  return variant.endsWith("-tools") ? [AssistantShapeTags.TOOL_USE] : [];
}

function propertyFlagsOf({ attachments, content }: ClaudeMessage): PropertyFlags {
  const hasAttached = (family: string) =>
    attachments?.some(({ file_type }) => file_type?.startsWith(family)) ?? false;
  return {
    hasImage: hasAttached("image/"),
    hasVideo: hasAttached("video/"),
    hasAudio: hasAttached("audio/"),
    hasDocument: hasAttached("application/"),
    hasAttachments: !!attachments?.length,
    hasCodeBlock: content?.some(({ type }) => type === "code" || type === "tool_use") ?? false,
    hasLink: false,
  };
}
