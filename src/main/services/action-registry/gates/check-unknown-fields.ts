import { z } from "zod";
import { isRecord } from "../../../../../shared/values.ts";
import type { ActionInvocationContext } from "../action-definition.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";
import type { Refusal } from "../refusal.ts";
import { actsForAnAgent } from "./acts-for-an-agent.ts";

/** Callers may name it, whether or not the action takes it: they can work in no other vault than the one they are in. */
const ALWAYS_PASSES = "vaultId";

type Place = readonly (string | number)[];

interface UnknownField {
  readonly name: string;
  /** Where the record lies that has it. */
  readonly place: Place;
  readonly known: readonly string[];
}

/**
 * A search whose filter is passed over answers for the whole vault, and no model notices. So models are told which fields
 * there are. Expects an input that fits the action's schema.
 */
export function checkUnknownFields(
  { id, isQuery, inputSchema }: Pick<PreparedActionDefinition, "id" | "isQuery" | "inputSchema">,
  input: unknown,
  { ctx, surface }: Pick<ActionInvocationContext, "ctx" | "surface">,
): Refusal | undefined {
  if (!isQuery || !actsForAnAgent(ctx.type, surface)) return undefined;
  const unknown = findUnknownField(inputSchema, input);
  if (!unknown) return undefined;
  const message = explain(id, unknown);
  return {
    error: { type: "validation", message, issues: [{ path: [...unknown.place, unknown.name], message }] },
    gate: "validation",
    reason: { kind: "validation-failed", details: { location: "input", issueCount: 1 } },
  };
}

function explain(actionId: string, { name, place, known }: UnknownField): string {
  const where = place.length > 0 ? ` in ${z.core.toDotPath(place)}` : "";
  const fields = known.filter((field) => field !== ALWAYS_PASSES).join(", ");
  return `${actionId} has no field "${name}"${where}. It takes${fields ? `: ${fields}` : " none"}.`;
}

/** The first field that the schema would leave out. Records with free keys have none. */
function findUnknownField(schema: unknown, value: unknown, place: Place = []): UnknownField | undefined {
  if (schema instanceof z.ZodObject) return isRecord(value) ? findInRecord(schema, value, place) : undefined;
  if (schema instanceof z.ZodArray) {
    if (!Array.isArray(value)) return undefined;
    return findFirst(value.entries(), ([index, item]) =>
      findUnknownField(schema.element, item, [...place, index]),
    );
  }
  if (schema instanceof z.ZodUnion) {
    const options = schema.options as readonly z.ZodType[];
    const chosen = options.find((option) => option.safeParse(value).success);
    return findUnknownField(chosen, value, place);
  }
  if (schema instanceof z.ZodPipe) return findUnknownField(schema.in, value, place);
  return isWrapper(schema) ? findUnknownField(schema.unwrap(), value, place) : undefined;
}

function findInRecord(
  { shape, def }: z.ZodObject,
  record: Readonly<Record<string, unknown>>,
  place: Place,
): UnknownField | undefined {
  return findFirst(Object.entries(record), ([name, value]) => {
    if (Object.hasOwn(shape, name)) return findUnknownField(shape[name], value, [...place, name]);
    if (def.catchall || name === ALWAYS_PASSES || value === undefined) return undefined;
    return { name, place, known: Object.keys(shape) };
  });
}

function findFirst<Item, Found>(
  items: Iterable<Item>,
  find: (item: Item) => Found | undefined,
): Found | undefined {
  for (const item of items) {
    const found = find(item);
    if (found !== undefined) return found;
  }
  return undefined;
}

/** Such as what is optional, has a default or is made at its first use. */
function isWrapper(schema: unknown): schema is { unwrap(): unknown } {
  return schema instanceof z.ZodType && "unwrap" in schema;
}
