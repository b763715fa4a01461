/*
 * Turns a tool into one JSON text that can be compared: chosen fields are copied, the parameters
 * become a text of their own, and all is written with sorted keys.
 */
import { isRecord } from "../../../../../shared/values.ts";

const FIELDS = ["id", "description", "trustLevel", "sideEffectClass", "requiresApproval"] as const;

export type ToolShape = { readonly [Field in (typeof FIELDS)[number]]?: unknown } & {
  readonly parameters?: unknown;
};

/** The same text for the same tool, whatever the order of its fields. */
export function stableShape(tool: ToolShape): string {
  const shape: Record<string, unknown> = {};
  for (const field of FIELDS) {
    if (tool[field] !== undefined && typeof tool[field] !== "function") shape[field] = tool[field];
  }
  if (isRecord(tool.parameters)) shape.parameters = describeParameters(tool.parameters);
  // A key list filters at every depth, so nested parameters would lose their keys; that is why
  // they are already a string here.
  return JSON.stringify(shape, Object.keys(shape).sort());
}

function describeParameters(parameters: Readonly<Record<string, unknown>>): string {
  try {
    return JSON.stringify(parameters._def ?? parameters);
  } catch {
    return "[unserializable-parameters]";
  }
}
