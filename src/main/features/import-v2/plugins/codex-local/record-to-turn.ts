import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { TurnPartType, TurnRole } from "../ai-conversations/conversation-vocabulary.ts";
import { endsWithTag } from "../local-ai/blocks/ends-with-tag.ts";
import {
  firstText,
  hashIdentity,
  readTimestamp,
  recordOrUndefined,
} from "../local-ai/conversation-accumulator.ts";
import { withoutSecrets } from "../local-ai/policy/secret-texts.ts";
import type { LocalAiTurn } from "../local-ai/turn-records.ts";
import { withoutProgramBlocks } from "./program-blocks.ts";
import { collectVisibleContent } from "./visible-content.ts";

interface RecordContext {
  readonly lineNumber: number;
  /** What the record calls itself. */
  readonly kind: string;
  /** The names of tools by the ids of their calls. */
  readonly toolNames: Map<string, string>;
}

const ROLES: readonly string[] = ["user", "assistant", "system", "tool"] satisfies TurnRole[];
const TOOL_KIND = /tool|function_call|_call(?:_output)?$/;
const INJECTED_INSTRUCTIONS = "# agents.md instructions";

/**
 * What a record of a log says, if it says anything. What has no id of its own is named by its text, as Codex adds lines to
 * older logs. The id of a result is that of its call.
 */
export function recordToTurn(
  record: PlainRecord,
  { lineNumber, kind, toolNames }: RecordContext,
): LocalAiTurn | undefined {
  const body = recordOrUndefined(record.payload) ?? record;
  const subject =
    [body.item, record.item, body.message, record.message]
      .map(recordOrUndefined)
      .find((each) => each !== undefined) ?? body;
  const sourceEventKind = firstText(record.type, subject.type) ?? kind;
  const probe = `${sourceEventKind} ${firstText(subject.type) ?? ""}`.trim().toLowerCase();
  const toolName = resolveToolName(subject, record, toolNames);
  const { text: told, imageCount } = collectVisibleContent(subject, record);
  if (told === "") return undefined;
  const role = inferRole(subject, record, probe, told);
  const text = withoutSecrets(told);
  const type = partTypeOf(role, probe);
  const model = firstText(record.model, subject.model);
  return {
    sourceTurnId:
      firstText(subject.id, record.id, type === "tool_result" ? undefined : subject.call_id) ??
      `text-${hashIdentity(text)}`,
    role,
    timestamp: readTimestamp(subject, record) ?? new Date(0),
    sourceEventKind,
    ...(model && { model }),
    ...(toolName && { toolName }),
    lineNumber,
    parts: [{ type, text, ...(toolName && { toolName }) }],
    ...(imageCount > 0 && { metadata: { imageCount } }),
  };
}

function inferRole(subject: PlainRecord, record: PlainRecord, probe: string, text: string): TurnRole {
  const told = [subject.role, record.role].find((role) => typeof role === "string" && ROLES.includes(role));
  if (told === "user") return sayWhoWrote(text);
  if (told) return told as TurnRole;
  if (subject.role === "developer") return "system";
  if (TOOL_KIND.test(probe)) return "tool";
  if (/agent_message|reasoning|response|assistant/.test(probe)) return "assistant";
  return probe.includes("user") ? sayWhoWrote(text) : "lifecycle";
}

/** The program puts its instructions into the mouth of the person. */
const sayWhoWrote = (text: string): TurnRole => (isInjected(text) ? "system" : "user");

function isInjected(text: string): boolean {
  if (text.toLowerCase().startsWith(INJECTED_INSTRUCTIONS)) return true;
  return endsWithTag(text) && withoutProgramBlocks(text) === "";
}

function partTypeOf(role: TurnRole, probe: string): TurnPartType {
  if (role === "tool") return /result|output/.test(probe) ? "tool_result" : "tool_use";
  if (probe.includes("reasoning")) return "thinking";
  return role === "lifecycle" ? "lifecycle" : "text";
}

/** A call is known by every id that it bears, and its result by one of them. */
function resolveToolName(
  subject: PlainRecord,
  record: PlainRecord,
  toolNames: Map<string, string>,
): string | undefined {
  const kind = firstText(subject.type, record.type) ?? "";
  const callId = firstText(subject.call_id, record.call_id);
  if (kind.endsWith("_output")) return callId && toolNames.get(callId);
  if (!kind.endsWith("_call")) return undefined;
  const isNamed = kind === "function_call" || kind === "custom_tool_call";
  // Built-in tools, such as the search of the web, have no other name.
  const name = firstText(subject.name, record.name) ?? (isNamed ? undefined : kind.replace(/_call$/, ""));
  if (!name) return undefined;
  for (const id of [callId, firstText(subject.id), firstText(record.id)]) if (id) toolNames.set(id, name);
  return name;
}
