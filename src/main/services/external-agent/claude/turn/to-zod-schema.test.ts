/*
 * Converts small JSON Schemas to zod and checks for each that certain values parse unchanged, that
 * others are refused and that the description survives the conversion.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { toZodSchema } from "./to-zod-schema.ts";

const named = (name: string) => ({
  type: "object",
  properties: { type: { const: name }, size: { type: "integer" } },
  required: ["type"],
});

// A row holds a schema, the values it takes and those it refuses; an empty last list checks no
// refusal. The row with two alternatives named "a" makes zod's discriminated union throw at its
// first parse, so it covers the fallback to a plain union.
it.each([
  [{ type: "string", description: "Words" }, ["a"], [1]],
  [{ type: "integer" }, [1], [1.5, "1"]],
  [{ const: 3 }, [3], [4]],
  [{ enum: ["a", "b"] }, ["a"], ["c"]],
  [{ type: "array", items: { type: "boolean" } }, [[true]], [["yes"]]],
  [{ anyOf: [{ type: "string" }, { type: "number" }] }, ["a", 1], [true]],
  [{ oneOf: [named("a"), named("b")] }, [{ type: "b", size: 1 }], [{ type: "c" }, { type: "a", size: "1" }]],
  [{ oneOf: [named("a"), named("a")] }, [{ type: "a" }], [{ type: "b" }]],
  [{ type: "object", properties: { blockId: { type: "string" } } }, [{ blockId: "3" }, { blockId: 3 }], []],
  [
    { type: "object", properties: { ids: { type: "array", items: { type: "integer" } } } },
    [{ ids: ["3", 3] }],
    [],
  ],
  [{ type: "object", additionalProperties: { type: "string" } }, [{ a: "kept" }], ["a"]],
  [{ $ref: "#/definitions/filter" }, [{ a: 1 }, "a"], []],
])("takes what %j takes", (schema, taken, refused) => {
  const converted = toZodSchema(schema);
  // Comparing the parsed value, not just success, catches dropped fields: `{ a: "kept" }` has to
  // come back with its `a`.
  for (const value of taken) expect(converted.parse(value)).toEqual(value);
  for (const value of refused) expect(converted.safeParse(value).success).toBe(false);
  const { description } = schema as { readonly description?: string };
  expect(z.toJSONSchema(converted).description).toBe(description);
});
