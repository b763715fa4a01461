import { isRecord, type PlainRecord } from "../../../../shared/values.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { toActionId } from "../agent/tools/provider-tool-name.ts";
import { redactToolCallContent } from "../event-store/redact-tool-call-content.ts";

export type RedactingAction = Pick<
  ActionDefinition,
  "id" | "sanitizeInputForReceipt" | "sanitizeOutputForReceipt"
>;

/** Knows the actions that leave something out of their receipts. */
export type FindRedactingAction = (actionId: string) => RedactingAction | undefined;

const REDACTED = { redacted: true };
/** Models and programs read what these have found, without what was asked. */
const TOLD_AS_SOURCES: ReadonlySet<string> = new Set(["vault.search.lexical", "vault.cite"]);

/** What a tool was asked, as a receipt of the call would hold it. The tool may have either of its names. */
export function redactArguments(toolName: string, args: unknown, findAction?: FindRedactingAction): unknown {
  const action = findAction?.(toActionId(toolName));
  if (!action?.sanitizeInputForReceipt) return redactToolCallContent({ toolName, args }).args;
  // What was redacted before would seem to have another size.
  if (isRecord(args) && args.contentRedacted === true) return args;
  try {
    return action.sanitizeInputForReceipt(args);
  } catch {
    return REDACTED;
  }
}

/** What a tool gave back, as a receipt of the call would hold it. */
export function redactResult(toolName: string, result: unknown, findAction?: FindRedactingAction): unknown {
  const action = findAction?.(toActionId(toolName));
  if (!action?.sanitizeOutputForReceipt || !isRecord(result)) return result;
  // Actions know their own answers, but not what models and programs read in their place.
  if (isRendered(result))
    return TOLD_AS_SOURCES.has(action.id) || result.isError === true ? result : REDACTED;
  try {
    return action.sanitizeOutputForReceipt(result);
  } catch {
    return REDACTED;
  }
}

const isRendered = (result: PlainRecord): boolean =>
  "structuredContent" in result || Array.isArray(result.content);
