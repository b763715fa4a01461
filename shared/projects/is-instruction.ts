import { isRecord } from "../values.ts";

/**
 * The entity subtype of those paragraphs of a project's main document that its assistant is to follow in every
 * conversation.
 */
export const INSTRUCTION_SUBTYPE = "instruction";

/** Whether a paragraph with this metadata is for the project's assistant to follow. */
export function isInstruction(metadata: Readonly<Record<string, unknown>> | null | undefined): boolean {
  const entity = metadata?.entity;
  return isRecord(entity) && entity.type === "Note" && entity.subtype === INSTRUCTION_SUBTYPE;
}
