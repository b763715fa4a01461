/*
 * Checks when a new import begins closed to the assistant, on a test vault and a real file, both
 * made anew for each test. addSource puts a source into the vault, and begins asks beginsClosed
 * about an import of the file. The first test covers other sources of the same kind, the second
 * what the inbox remembers of deleted ones.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { hashFile } from "../../../services/inbox/pipeline/hash-file.ts";
import { beginsClosed } from "./begins-closed.ts";
import { createTestVault, importTask, type TestVault } from "./testing/import-worker-run.ts";

let vault: TestVault;
let path: string;

beforeEach(async () => {
  vault = await createTestVault();
  path = join(vault.folder, "clinic (1).mbox");
  writeFileSync(path, "From ann");
});

/**
 * The kind serves both as the name of the datasource and as the guid of the datastore, so rows of
 * the inbox can refer to it.
 */
function addSource(kind: string, ai_access: string): void {
  const datasource = addRow(vault.client.db, "datasource", { name: kind });
  addRow(vault.client.db, "datastore", { guid: kind, datasource, ai_access, status: "active" });
}

function begins(input: Partial<ImportInput> = {}): string {
  const source = { type: "file", path, name: "", size: 0 } as const;
  const { importInput } = importTask(vault, { source, ...input }).data;
  return beginsClosed(vault.client, "mbox", importInput) ? "closed" : "open";
}

it.each([
  ["closed", "mbox", "denied", {}],
  ["open", "mbox", "denied", { isFromForm: true }],
  ["open", "mbox", "allowed", {}],
  ["open", "notes", "denied", {}],
])("begins %s while one of the kind %s is %s, when asked for with %j", (expected, kind, access, input) => {
  addSource(kind, access);
  expect(begins(input)).toBe(expected);
});

it("begins closed if the inbox knows the file from a source that was deleted", () => {
  // The 8 bytes are the length of "From ann"; with another size the row would not be compared at
  // all.
  const note = (content_sha256: string, datastore_guid: string) =>
    addRow(vault.client.db, "inbox_candidate", {
      content_sha256,
      datastore_guid,
      status: "imported",
      size_bytes: 8,
    });
  addSource("notes", "allowed");
  const { contentSha256 } = hashFile(path);
  // Neither row may close the import: the first has the right size but another hash, the second
  // the right hash but a source that still exists.
  note("0a", "gone");
  note(contentSha256, "notes");
  expect(begins()).toBe("open");
  // No datastore has the guid "gone", which counts as deleted.
  note(contentSha256, "gone");
  expect(begins()).toBe("closed");
  expect(begins({ isFromForm: true })).toBe("open");
  const unpacked = { type: "directory", path: vault.folder } as const;
  expect(begins({ source: unpacked, metadata: { originalSourceUri: path } })).toBe("closed");
});
