import { z } from "zod";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { isNameOfId } from "../../../action-registry/respell-ids.ts";

/** For the maker's library, which takes no other schemas. What it can't say is left to the tool itself to check. */
export function toZodSchema(schema: unknown): z.ZodType {
  if (!isRecord(schema)) return z.any();
  const converted = convert(schema);
  return typeof schema.description === "string" ? converted.describe(schema.description) : converted;
}

/** The fields of a record, by their names. */
export function toZodShape({ properties, required }: PlainRecord): Record<string, z.ZodType> {
  const isRequired = (name: string) => Array.isArray(required) && required.includes(name);
  const fields = Object.entries(isRecord(properties) ? properties : {}).map(([name, field]) => {
    const converted = toZodSchema(isNameOfId(name) ? inEitherSpelling(field) : field);
    return [name, isRequired(name) ? converted : converted.optional()] as const;
  });
  return Object.fromEntries(fields);
}

/** Models give ids as they have read them, and actions take either. */
function inEitherSpelling(field: unknown): unknown {
  if (!isRecord(field) || field.enum) return field;
  if (field.type === "array") return { ...field, items: inEitherSpelling(field.items) };
  if (field.type !== "string" && field.type !== "integer") return field;
  return { description: field.description, anyOf: [{ type: "string" }, { type: "integer" }] };
}

function convert(schema: PlainRecord): z.ZodType {
  const alternatives = schema.oneOf ?? schema.anyOf;
  if (Array.isArray(alternatives) && alternatives.length > 0) return uniteAlternatives(alternatives);
  if ("const" in schema) return z.literal(schema.const as z.core.util.Literal);
  if (Array.isArray(schema.enum) && schema.enum.length > 0) return z.enum(schema.enum.map(String));
  switch (schema.type) {
    case "string":
      return z.string();
    case "number":
      return z.number();
    case "integer":
      return z.int();
    case "boolean":
      return z.boolean();
    case "array":
      return z.array(toZodSchema(schema.items));
    case "object":
      return z.looseObject(toZodShape(schema));
    default:
      return z.any();
  }
}

function uniteAlternatives(alternatives: readonly unknown[]): z.ZodType {
  const converted = alternatives.map(toZodSchema);
  const areNamed = alternatives.every(hasNamedType);
  if (areNamed && converted.every((option) => option instanceof z.ZodObject)) {
    const union = z.discriminatedUnion("type", converted as [z.ZodObject, ...z.ZodObject[]]);
    try {
      // Only with its first value does it find out whether two alternatives have the same name.
      union.safeParse({});
      return union;
    } catch {
      // They can be told apart by their other fields.
    }
  }
  return z.union(converted);
}

function hasNamedType(schema: unknown): boolean {
  if (!isRecord(schema) || schema.type !== "object" || !isRecord(schema.properties)) return false;
  const { type } = schema.properties;
  return isRecord(type) && typeof type.const === "string";
}
