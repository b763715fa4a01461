/*
 * Checks how a model's raw reply becomes a typed result or a refusal, using one table of accepted
 * replies and one of refused ones. Each row runs through the same entry point, so it covers
 * finding the JSON as well as checking its shape.
 */
import { expect, it } from "vitest";
import { parseUtilityOutput } from "./parse-utility-output.ts";
import type { UtilityOutput } from "./utility-request.ts";

const object: UtilityOutput = { kind: "json_object" };
const list: UtilityOutput = { kind: "list" };
const yesOrNo: UtilityOutput = { kind: "enum", labels: ["yes", "no"] };
const extracted = (kind: string) => `Parser extracted JSON ${kind} from surrounding text`;

// Columns after the parsed value are the expected warnings; a row without them expects an empty
// list. In the row with "{it}", that first bracketed piece isn't valid JSON, so the next one wins,
// and the brace within its text doesn't end it.
it.each<[output: UtilityOutput, reply: string, parsed: unknown, ...warnings: string[]]>([
  [{ kind: "text" }, " A summary.\n", "A summary."],
  [object, '{"a": 1}', { a: 1 }],
  [object, '```json\n{"a": 1}\n```', { a: 1 }],
  [object, 'Here {it} is: {"a": "}"}. Anything else?', { a: "}" }, extracted("object")],
  [list, 'Sure: [["a"], {}]', [["a"], {}], extracted("array")],
  [yesOrNo, '"No."', "no"],
  [yesOrNo, "no\nIt says so.", "no", "Enum parser ignored trailing text after the first line"],
])("%j accepts %j", (output, reply, parsed, ...warnings) => {
  expect(parseUtilityOutput(output, reply)).toEqual({ ok: true, output: parsed, warnings });
});

it.each<[output: UtilityOutput, reply: string, error: string]>([
  [object, "I can't.", "No JSON object found"],
  [object, '{"a": "cut o', "Invalid JSON object: "],
  [object, "[1]", "Expected a JSON object"],
  [list, '{"a": [1]}', "Expected a JSON array"],
  [{ kind: "list", maxItems: 3 }, "[1, 2, 3, 4]", "Expected at most 3 list items, got 4"],
  [{ kind: "list", itemShape: "text" }, '["a", 1]', "Expected every list item to be text"],
  [{ kind: "list", itemShape: "json_object" }, "[{}, []]", "Expected every list item to be a JSON object"],
  [yesOrNo, "maybe", "Expected one of: yes, no"],
  [{ kind: "image" } as never, "", "Unsupported output shape image"],
])("%j refuses %j", (output, reply, error) => {
  // Matched in part, since the JSON engine's own words follow "Invalid JSON object: ".
  expect(parseUtilityOutput(output, reply)).toEqual({ ok: false, error: expect.stringContaining(error) });
});
