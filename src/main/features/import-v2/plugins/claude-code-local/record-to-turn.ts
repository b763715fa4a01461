import { isRecord, type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import type { TurnRole } from "../ai-conversations/conversation-vocabulary.ts";
import { endsWithTag } from "../local-ai/blocks/ends-with-tag.ts";
import { stripLeadingBoilerplateBlocks } from "../local-ai/blocks/turn-title.ts";
import { firstText, readTimestamp, recordOrUndefined } from "../local-ai/conversation-accumulator.ts";
import { withoutSecrets } from "../local-ai/policy/secret-texts.ts";
import type { LocalAiTurn, LocalAiTurnPart } from "../local-ai/turn-records.ts";
import { collectText, PICTURE, summarizeToolInput } from "./tool-texts.ts";

/** The names of tools by the ids of their calls. */
export type ToolNames = Map<string, string>;

const UNNAMED_TOOL = "tool";
/** What somebody typed stands between such tags, too. */
const TYPED = /<(?:command-name|bash-input)>/;
/** Behind such a block, the program says where more is to be read. */
const NOTICE = /^\s*<task-notification>/;
/** People put what they ask between tags of plain words, such as "<instructions>". */
const TAG_OF_PROGRAM = /^\s*<[a-z]+[_-]/;

/** What a record of a log says, if it says anything. */
export function recordToTurn(
  _relativePath: string,
  { value: record, lineNumber }: { readonly value: PlainRecord; readonly lineNumber: number },
  toolNames: ToolNames,
): LocalAiTurn | undefined {
  const message = readQueued(record) ?? recordOrUndefined(record.message) ?? record;
  const sourceEventKind = firstText(record.type, message.type) ?? "record";
  const role = inferRole(record, message, sourceEventKind);
  const parts = partsFromSource(message, record, role, toolNames);
  if (parts.length === 0) return undefined;
  const model = firstText(message.model, record.model);
  return {
    sourceTurnId: firstText(record.uuid, record.id, message.id) ?? `line-${lineNumber}`,
    role,
    timestamp: readTimestamp(record, message) ?? new Date(0),
    sourceEventKind,
    ...(model && { model }),
    lineNumber,
    parts: parts.map(withoutSecretText),
  };
}

/** What somebody types while the assistant works waits in a queue, until it is attached to the conversation. */
function readQueued({
  type,
  operation = "enqueue",
  content,
  attachment,
}: PlainRecord): PlainRecord | undefined {
  if (type === "queue-operation") return { role: "user", content: operation === "enqueue" ? content : "" };
  const { type: kind, prompt, isMeta } = recordOf(attachment);
  return kind === "queued_command" ? { role: "user", content: prompt, isMeta } : undefined;
}

export function partsFromSource(
  message: PlainRecord,
  record: PlainRecord,
  role: TurnRole,
  toolNames: ToolNames,
): LocalAiTurnPart[] {
  const content = message.content ?? record.content ?? record.message;
  if (typeof content === "string" && content.trim() !== "") {
    return [{ type: role === "lifecycle" ? "lifecycle" : "text", text: content }];
  }
  if (Array.isArray(content)) {
    const elements = content.filter(isRecord);
    const pictures = role === "user" ? elements.filter(({ type }) => type === "image") : [];
    return [
      ...elements.flatMap((element) => partOf(element, toolNames) ?? []),
      // At the end, since the texts are known by their places.
      ...pictures.map(() => ({ type: "text" as const, text: PICTURE })),
    ];
  }
  const text = firstText(record.message, record.text);
  return text ? [{ type: "lifecycle", text }] : [];
}

function partOf(element: PlainRecord, toolNames: ToolNames): LocalAiTurnPart | undefined {
  switch (element.type ?? "text") {
    case "text":
      return textPart("text", firstText(element.text));
    case "thinking":
      return textPart("thinking", firstText(element.thinking, element.text));
    case "tool_use": {
      const toolName = firstText(element.name) ?? UNNAMED_TOOL;
      const id = firstText(element.id);
      if (id) toolNames.set(id, toolName);
      const text = summarizeToolInput(toolName, element.input);
      return { type: "tool_use", toolName, ...(id && { sourcePartId: id }), text };
    }
    case "tool_result": {
      const id = firstText(element.tool_use_id, element.id);
      const text = firstText(collectText(element.content), element.text);
      const toolName = id && toolNames.get(id);
      if (!text) return undefined;
      return {
        type: "tool_result",
        ...(toolName && { toolName }),
        ...(id && { sourcePartId: id }),
        text,
        isError: element.is_error === true,
      };
    }
    default:
      return undefined;
  }
}

function textPart(type: "text" | "thinking", text: string | undefined): LocalAiTurnPart | undefined {
  return text === undefined ? undefined : { type, text };
}

/**
 * What tools give back, what the program adds by itself, and what it has its helpers do stands in the log as if the person
 * had said it.
 */
function inferRole(record: PlainRecord, message: PlainRecord, eventKind: string): TurnRole {
  const role = firstText(message.role) ?? eventKind;
  if (role === "assistant" || role === "tool") return role;
  if (role !== "user") return message.role === "system" ? "system" : "lifecycle";
  const content = message.content ?? record.content;
  const isResult =
    Array.isArray(content) &&
    content.length > 0 &&
    content.every((element) => isRecord(element) && element.type === "tool_result");
  if (isResult) return "tool";
  const isWrittenByProgram = [
    record.isMeta,
    message.isMeta,
    record.isCompactSummary,
    record.isSidechain,
  ].includes(true);
  return isWrittenByProgram || isOutput(content) ? "system" : "user";
}

/** Of what somebody typed as a command, the program writes down what it gave back. */
function isOutput(content: unknown): boolean {
  const [only, ...others] = [content].flat();
  const text = isRecord(only) ? only.text : only;
  return (
    others.length === 0 &&
    typeof text === "string" &&
    (NOTICE.test(text) ||
      (TAG_OF_PROGRAM.test(text) &&
        endsWithTag(text) &&
        !TYPED.test(text) &&
        stripLeadingBoilerplateBlocks(text.trim()) === null))
  );
}

function withoutSecretText(part: LocalAiTurnPart): LocalAiTurnPart {
  return part.text === undefined ? part : { ...part, text: withoutSecrets(part.text) };
}
