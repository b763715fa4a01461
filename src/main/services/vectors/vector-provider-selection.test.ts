/*
 * Checks how the environment chooses the vector store, including blank values, stray spaces and
 * mixed case.
 */
import { expect, it } from "vitest";
import { resolveVectorProviderSelection } from "./vector-provider-selection.ts";

// The last row shows that the LanceDB path is ignored once sqlite-vec is chosen.
it.each([
  [{}, { kind: "lancedb" }],
  [{ KESTRUNE_VECTOR_PROVIDER: " LanceDB ", KESTRUNE_LANCEDB_PATH: " " }, { kind: "lancedb" }],
  [{ KESTRUNE_LANCEDB_PATH: " /vectors " }, { kind: "lancedb", lancedbRootPath: "/vectors" }],
  [{ KESTRUNE_VECTOR_PROVIDER: " SQLite-vec", KESTRUNE_LANCEDB_PATH: "/vectors" }, { kind: "sqlite-vec" }],
])("chooses the store of %o", (env, selection) => {
  expect(resolveVectorProviderSelection({ env })).toEqual(selection);
});

it("refuses an unknown store", () => {
  // The message quotes the value trimmed and in lower case.
  expect(() => resolveVectorProviderSelection({ env: { KESTRUNE_VECTOR_PROVIDER: " Chroma " } })).toThrow(
    "Unsupported KESTRUNE_VECTOR_PROVIDER 'chroma'. Expected 'lancedb' or 'sqlite-vec'.",
  );
});
