/*
 * These tests run imports against a vault on disk and take its folder away, swap it or cancel the
 * work at a chosen moment. Each one gets its own setup from startImports, begins an import, and
 * polls until the import has reached the state the test needs before it interferes. The outcome is
 * then read from the last published events, the folder on disk and the rows in the vault's
 * database. Polling matters because handleStartImport answers before the import has ended.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { noteFolderMarked } from "../../../filesystem/vaults/folder-traces.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { getVaultCommitGate } from "../../../services/vault/write-gate/get-vault-commit-gate.ts";
import { importRequest, startImports, VAULT } from "./testing/start-imports.ts";

const PATIENCE = { timeout: 20_000 };

it("imports nothing into a vault whose folder is gone, and makes no new one", async () => {
  const { imports, events, vaultPath } = await startImports();
  // Holding the gate keeps the first import waiting, so the folder can vanish after it was
  // accepted but before it writes.
  await getVaultCommitGate().acquire(VAULT, "manual");
  const waiting = await imports.handleStartImport(importRequest());
  await expect.poll(() => imports.handleGetStatus(waiting)).toMatchObject({ waitingOnGate: true });
  rmSync(vaultPath, { recursive: true });
  const reason = expect.stringContaining(`The vault's folder is no longer there: ${vaultPath}.`);
  expect(await imports.handleStartImport(importRequest())).toMatchObject({
    accepted: false,
    message: reason,
  });

  // The waiting import was accepted while the folder still existed, so it has to notice the loss
  // after its wait and fail with the same reason.
  getVaultCommitGate().release(VAULT);
  await expect.poll(() => imports.isImportingInto(VAULT), PATIENCE).toBe(false);
  expect(events.at(-1)?.[1]).toMatchObject({ importId: waiting.importId, error: { message: reason } });
  expect(existsSync(vaultPath)).toBe(false);
});

it("writes nothing into an empty folder that is there while the vault's is locked", async () => {
  const { imports, vault, vaultPath } = await startImports();
  noteFolderMarked(vault());
  // An empty folder takes over the path, so finding that the path exists is not enough to let an
  // import in.
  renameSync(vaultPath, `${vaultPath}-locked`);
  mkdirSync(vaultPath);
  expect(await imports.handleStartImport(importRequest())).toMatchObject({
    accepted: false,
    message: expect.stringContaining("If it is on a drive or encrypted, connect or unlock it and try again."),
  });
  expect(readdirSync(vaultPath)).toEqual([]);
  expect(vault().all("SELECT 1 FROM datastore")).toEqual([]);
});

it("makes no new folder when the drive with the vault's goes away in the middle of an import", async () => {
  const { imports, events, vault, vaultPath } = await startImports();
  const pages = Array.from({ length: 5_000 }, (_, id) => ({ id: `page-${id}`, title: `Page ${id}` }));
  await imports.handleStartImport(importRequest({ source: { type: "data", data: { pages } } }));
  // The first block proves that writing has begun. The short interval leaves most of the 5,000
  // pages unwritten when the folder goes.
  await expect.poll(() => vault().get("SELECT 1 FROM block"), { ...PATIENCE, interval: 5 }).toBeDefined();
  rmSync(vaultPath, { recursive: true });
  await expect.poll(() => imports.isImportingInto(VAULT), PATIENCE).toBe(false);
  expect(events.at(-1)?.[1]).toMatchObject({
    error: { message: expect.stringContaining(`The vault's folder is no longer there: ${vaultPath}.`) },
  });
  expect(existsSync(vaultPath)).toBe(false);
});

it("ends everything that runs into a vault or waits to, before the vault is deleted", async () => {
  const started = await startImports({ maxConcurrentImports: 1 });
  const { imports, events, vault } = started;
  // With one import allowed at a time, this large one keeps the batch behind it waiting.
  const pages = Array.from({ length: 30_000 }, (_, id) => ({ id: `page-${id}`, title: `Page ${id}` }));
  await imports.handleStartImport(importRequest({ source: { type: "data", data: { pages } } }));
  const folder = tempFolder();
  const files = ["a.json", "b.json", "c.json"].map((name) => ({ path: join(folder, name), name, size: 2 }));
  for (const { path } of files) writeFileSync(path, "{}");
  const batch = importRequest({
    datastoreMode: "per-file",
    perFileNames: ["A", "B", "C"],
    source: { type: "files", files },
  });
  expect(await imports.handleStartImport(batch)).toMatchObject({ accepted: true });
  const countBlocks = () => vault().get<{ count: number }>("SELECT COUNT(*) AS count FROM block")!.count;
  await expect.poll(countBlocks, PATIENCE).toBeGreaterThan(0);

  await imports.cancelImportsInto(VAULT);
  expect(imports.isImportingInto(VAULT)).toBe(false);
  // Blocks were counted above zero before, so zero means the cancelled import's rows were removed
  // again.
  expect(countBlocks()).toBe(0);
  const told = events.map(([type]) => type).filter((type) => /:(?:started|cancelled|completed)$/.test(type));
  // One import plus three files makes four of each event, and a single completed one would break
  // the match.
  const ofEach = (type: string) => Array.from({ length: 1 + files.length }, () => type);
  expect(told.toSorted()).toEqual([...ofEach("import:v2:cancelled"), ...ofEach("import:v2:started")]);
});
