/*
 * Redacts the arguments and results in tool events by the rules of the called action, which it
 * finds by the tool's name. Data that is no record or names no tool is passed through as it is.
 */
import { isRecord } from "../../../../shared/values.ts";
import { type FindRedactingAction, redactArguments, redactResult } from "../receipts/redact-recorded-call.ts";

/**
 * The same member goes by either name, depending on the event; both are looked for.
 */
const ARGUMENTS = ["gen_ai.tool.call.arguments", "args"];
const RESULTS = ["gen_ai.tool.call.result", "result"];

/**
 * The closing dot matters: agent.tool.invoke and agent.external.tool.* match, agent.toolbox.*
 * would not.
 */
export const isToolEvent = (eventType: string): boolean => /^agent\.(?:external\.)?tool\./.test(eventType);

/** An event that tells of a call, without what the called action leaves out of its receipt. */
export function redactToolEvent(data: unknown, findAction: FindRedactingAction): unknown {
  if (!isRecord(data)) return data;
  const toolName = data["gen_ai.tool.name"] ?? data.toolName;
  if (typeof toolName !== "string") return data;
  // A copy, since the caller's event must keep its contents.
  const redacted = { ...data };
  for (const name of ARGUMENTS) {
    // Asking with "in" keeps members that the event lacks from being added.
    if (name in data) redacted[name] = redactArguments(toolName, data[name], findAction);
  }
  for (const name of RESULTS) {
    if (name in data) redacted[name] = redactResult(toolName, data[name], findAction);
  }
  return redacted;
}
