import { expect, it } from "vitest";
import { schemaCompatibilityVerdict } from "./schema-compatibility-verdict.ts";

it.each([
  ["5.8.3", [], null],
  ["", [">=5"], null],
  ["unknown", [">=5"], null],
  ["5.8.3", ["^4.0.0", ">=5 <6"], true],
  ["16.0.1.2", ["16.x"], true],
  ["5.8.3", ["^4.0.0"], false],
  ["5.8.3", ["classic"], false],
  ["classic", ["^4.0.0"], null],
  ["classic", ["modern"], false],
  ["classic", ["^4.0.0", "classic"], true],
  ["2024-01", ["^4.0.0", "2024-01"], true],
])("the version %j of a source against %j: %j", (version, entries, verdict) => {
  expect(schemaCompatibilityVerdict(version, entries)).toBe(verdict);
});
