import { z } from "zod";
import type { PreparedActionDefinition } from "../../action-registry/prepare-action-definition.ts";
import { describeToolInput, type ToolInputSchema } from "../../agent/tools/describe-tool-input.ts";

export type McpInputSchema = Pick<ToolInputSchema, "type" | "properties" | "required"> & {
  readonly definitions?: unknown;
};

const SINGLE_VALUES = [z.ZodString, z.ZodNumber, z.ZodBoolean, z.ZodEnum, z.ZodLiteral, z.ZodArray] as const;

const converted = new WeakMap<PreparedActionDefinition, McpInputSchema>();

/** Throws where an action has no form that an AI client could be offered. */
export function toMcpInputSchema(action: PreparedActionDefinition): McpInputSchema {
  const known = converted.get(action);
  if (known) return known;
  const { inputSchema } = action;
  const described = describeToolInput(
    takesSingleValue(action) ? { ...action, inputSchema: z.object({ parameters: inputSchema }) } : action,
  );
  const { type, properties, required = [], definitions } = described;
  const schema: McpInputSchema = {
    type,
    properties,
    ...(required.length > 0 && { required }),
    // Fields may refer to them.
    ...(definitions !== undefined && { definitions }),
  };
  converted.set(action, schema);
  return schema;
}

/** Tools take nothing but records: a single value stands in the field `parameters` of one. */
export function takesSingleValue({ inputSchema }: Pick<PreparedActionDefinition, "inputSchema">): boolean {
  return SINGLE_VALUES.some((kind) => inputSchema instanceof kind);
}
