import { z } from "zod";
import { isRecord } from "../../../../../shared/values.ts";
import type { PreparedActionDefinition } from "../../action-registry/prepare-action-definition.ts";
import { stripVaultIdFromInputSchema } from "./strip-vault-id-from-input-schema.ts";
import { VaultIdNotStrippableError } from "./vault-id-not-strippable-error.ts";

type JsonSchema = z.core.JSONSchema.JSONSchema;

/** What a model may send to an action. Providers take nothing but records with named fields. */
export interface ToolInputSchema extends JsonSchema {
  readonly type: "object";
  readonly properties: NonNullable<JsonSchema["properties"]>;
}

/** Zod writes them down as formats, beside the pattern that says the same. */
const CHECKS_WITHOUT_FORMAT = ["starts_with", "ends_with", "includes", "lowercase", "uppercase"];

const described = new WeakMap<PreparedActionDefinition, ToolInputSchema>();

/** Throws where an action has no form that a model could be offered. */
export function describeToolInput(action: PreparedActionDefinition): ToolInputSchema {
  const known = described.get(action);
  if (known) return known;
  const { id, vaultScoped, inputSchema } = action;
  const schema = vaultScoped ? stripVaultIdFromInputSchema(inputSchema, id) : inputSchema;
  const { $schema, ...json } = z.toJSONSchema(schema, {
    target: "draft-7",
    io: "input",
    // The action checks what comes in any case.
    unrepresentable: "any",
    override: ({ jsonSchema: { propertyNames, pattern, format = "" }, jsonSchema }) => {
      // How long a field's name may be helps no model, and OpenAI complains about it.
      if (isRecord(propertyNames) && !propertyNames.enum) delete jsonSchema.propertyNames;
      // One pattern or format that they don't know, and strict providers refuse all tools.
      if (pattern !== undefined && !isSchemaPattern(pattern)) delete jsonSchema.pattern;
      // The format says the same, and each pattern of a time would take a small model the room for three sentences.
      if (format === "date-time" || format === "date") delete jsonSchema.pattern;
      // Zod's bounds of whole numbers, which many models read digit by digit.
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
      if (CHECKS_WITHOUT_FORMAT.includes(format)) delete jsonSchema.format;
      // Zod says so of lists that we don't change. Others take it to mean that nobody sends them.
      delete jsonSchema.readOnly;
    },
  });
  const input = toRecordSchema(json, id);
  if (vaultScoped && "vaultId" in input.properties) throw new VaultIdNotStrippableError(id);
  described.set(action, input);
  return input;
}

/** Patterns of JSON Schema know less than those of the code, which may have the flag "v". */
function isSchemaPattern(pattern: string): boolean {
  try {
    new RegExp(pattern, "u");
    return true;
  } catch {
    return false;
  }
}

function toRecordSchema(schema: JsonSchema, actionId: string): ToolInputSchema {
  if (schema.type === "object") return { ...schema, type: "object", properties: schema.properties ?? {} };
  const variants = schema.anyOf ?? schema.oneOf;
  if (variants) return mergeVariants(variants.map((variant) => toRecordSchema(variant, actionId)));
  // It takes anything, and so a record too.
  if (!schema.type && !schema.allOf && !schema.$ref) return { type: "object", properties: {} };
  throw new Error(`The input of action '${actionId}' is no record`);
}

/** Which fields belong together is left to the action's own check. */
function mergeVariants(variants: readonly ToolInputSchema[]): ToolInputSchema {
  const names = [...new Set(variants.flatMap(({ properties }) => Object.keys(properties)))];
  const properties = names.map((name) => {
    const forms = variants.map((variant) => variant.properties[name]).filter(isRecord) as JsonSchema[];
    return [name, forms.length === 1 ? forms[0] : { anyOf: forms }];
  });
  return {
    type: "object",
    properties: Object.fromEntries(properties),
    required: names.filter((name) => variants.every(({ required = [] }) => required.includes(name))),
  };
}
