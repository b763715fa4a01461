import { closeSync, ftruncateSync, openSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { getVaultCommitGate } from "../../../services/vault/write-gate/get-vault-commit-gate.ts";
import { IMPORT_SIZE_LIMIT_BYTES } from "../shared/size-limit.ts";
import { importRequest, startImports, VAULT } from "./testing/start-imports.ts";

let started: Awaited<ReturnType<typeof startImports>>;

beforeEach(async () => {
  started = await startImports();
  // Nothing is to run here.
  await getVaultCommitGate().acquire(VAULT, "manual");
  return () => getVaultCommitGate().release(VAULT);
});

function hollowFile(name: string, size: number) {
  const path = join(tempFolder(), name);
  const file = openSync(path, "w");
  ftruncateSync(file, size);
  closeSync(file);
  return { path, name, size };
}

const perFile = (values: Partial<ImportInput>): Partial<ImportInput> => ({
  datastoreMode: "per-file",
  source: { type: "files", files: [hollowFile("a.json", 1), hollowFile("b.json", 1)] },
  ...values,
});

it.each<[string, () => Partial<ImportInput>, RegExp]>([
  ["no source", () => ({ source: {} as never }), /^Import request validation failed: source/],
  [
    "a system folder",
    () => ({ source: { type: "directory", path: "/etc/ssl" } }),
    /system directory: \/etc$/,
  ],
  ["an unknown datastore", () => ({ datastoreId: "gone" }), /no longer exists/],
  ["a foreign vault", () => ({ vaultId: "vault-2b" }), /^No access to vault "vault-2b"$/],
  ["a datastore without a name", () => ({ datastoreName: " " }), /needs a name/],
  ["a reparse of nothing", () => ({ forceReparse: true }), /does not name a datastore/],
  [
    "files without names for their datastores",
    () => perFile({}),
    /^perFileNames length \(0\) does not match files count \(2\)\.$/,
  ],
  [
    "an update file by file",
    () => perFile({ datastoreId: "x", perFileNames: ["A", "B"] }),
    /only supported for new imports/,
  ],
  [
    "a file that is too large",
    () => ({
      source: {
        type: "files",
        files: [
          hollowFile("fits.json", IMPORT_SIZE_LIMIT_BYTES),
          hollowFile("large.json", IMPORT_SIZE_LIMIT_BYTES + 1),
        ],
      },
    }),
    /can't be imported: large\.json$/,
  ],
])("refuses %s and starts nothing", async (_what, values, message) => {
  const answer = await started.imports.handleStartImport(importRequest(values()));
  expect(answer).toMatchObject({ accepted: false, message: expect.stringMatching(message) });
  expect(started.events).toEqual([]);
  expect(started.imports.isImportingInto(VAULT)).toBe(false);
});

it("takes a mailbox of any size that was unpacked, or that the vault has", async () => {
  const source = { type: "file", ...hollowFile("INBOX.mbox", IMPORT_SIZE_LIMIT_BYTES + 1) } as const;
  const request = importRequest({ datasourceName: "mbox", source });
  expect(await started.imports.handleStartImport(request)).toMatchObject({ accepted: false });
  const metadata = { originalSourceUri: "/downloads/INBOX.zip" };
  const answer = await started.imports.handleStartImport({ ...request, metadata });
  expect(answer).toMatchObject({ accepted: true });
});

it("refuses to update a source with another kind of importer", async () => {
  const { vault, imports } = started;
  const datasource = addRow(vault(), "datasource", { name: "markdown" });
  addRow(vault(), "datastore", { guid: "notes", name: "Notes", status: "active", datasource });
  const update = (datasourceName: string) =>
    imports.handleStartImport(importRequest({ datastoreId: "notes", datasourceName }));
  expect(await update("filesystem")).toMatchObject({
    accepted: false,
    message: 'Datastore "notes" belongs to datasource "markdown", not "filesystem".',
  });
  expect(await update("markdown")).toMatchObject({ accepted: true });
});

it("cancels all files of a batch at once", async () => {
  const { imports, events } = started;
  const { importId } = await imports.handleStartImport(importRequest(perFile({ perFileNames: ["A", "B"] })));
  expect(imports.listUnfinishedNames()).toEqual(["A", "B"]);
  expect(await imports.handleCancelImport({ importId })).toMatchObject({ success: true });
  expect(events.filter(([type]) => type === "import:v2:cancelled")).toHaveLength(2);
  await expect.poll(() => imports.isImportingInto(VAULT)).toBe(false);
  expect(await imports.handleCancelImport({ importId })).toMatchObject({ success: false });
});

it("begins no batch for which the queue has no room", async () => {
  const { imports, events } = await startImports({ maxQueuedImports: 1 });
  const answer = await imports.handleStartImport(importRequest(perFile({ perFileNames: ["A", "B"] })));
  expect(answer).toMatchObject({ accepted: false, message: expect.stringMatching(/queue is full/) });
  expect(events).toEqual([]);
});

it("knows by itself how to parse a datastore anew", async () => {
  const { vault, imports, events } = started;
  const datasource = addRow(vault(), "datasource", { name: "chatgpt" });
  const id = addRow(vault(), "datastore", { guid: "chats", name: "Chats", status: "active", datasource });
  const request = { datasourceName: "reparse", datastoreName: "", forceReparse: true, datastoreId: "chats" };
  const answer = await imports.handleStartImport(importRequest({ ...request, source: {} as never }));
  expect(answer).toMatchObject({ accepted: true });
  expect(events).toEqual([
    [
      "reparse:v2:started",
      expect.objectContaining({
        datasourceName: "chatgpt",
        datastoreName: "Chats",
        datastoreId: id,
        datastoreGuid: "chats",
        isUpdate: true,
        isReparse: true,
        vaultId: VAULT,
      }),
    ],
  ]);
});
