/*
 * Puts the preparation of a retry through its refusals, its counting of attempts and its clearing
 * of the staging folder, using a vault database that is set up before each test. The shared vault
 * is replaced every time, so counts and statuses are set by the test itself. The retry helper
 * takes the recover step from the test, which lets a case change the datastore halfway through a
 * retry.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import { tempInfrastructure } from "../../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { ImportVault } from "../import-vaults.ts";
import { RECOVERY_RETRY_CAP, readRecoveryRetryCounts } from "./recovery-metadata.ts";
import { runRetryOrchestration } from "./run-retry-orchestration.ts";

const VAULT = "vault-1a";

let vault: ImportVault;

beforeEach(async () => {
  const api = new DatabaseAPI(appContext(), tempInfrastructure({}, VAULT));
  await initializeVaultDatabase(api, VAULT);
  vault = { id: VAULT, path: tempFolder(), databasePath: "", userId: "ann", connect: () => api.vault(VAULT) };
});

/**
 * Returns the row id, under which the attempts are recorded. The guid is fixed because the retry
 * helper looks for just that one.
 */
function addDatastore(status: string, blockCount = 0): number {
  const db = vault.connect();
  const id = addRow(db, "datastore", { guid: "notes", status, datasource: addRow(db, "datasource", {}) });
  for (let block = 0; block < blockCount; block += 1) {
    addRow(db, "block", { datastore: id, container: null, root_id: null });
  }
  return id;
}

const retry = (triggeredBy: "user" | "recovery-scan" = "user", recover = async () => {}) =>
  runRetryOrchestration({
    vault,
    datastoreGuid: "notes",
    triggeredBy,
    recover,
    logger: OTelLoggerFactory.getLogger("test"),
  });

it("counts the attempts, and lets only the user go on for ever", async () => {
  // Nothing has been added yet, so the lookup ends the retry before anything is counted.
  expect(await retry()).toEqual({ ok: false, reason: "not_found" });
  // A pending datastore with blocks may still be retried; the same blocks under the status
  // "failed" would stop it.
  const id = addDatastore("pending", 2);
  const staging = join(vault.path, ".import-staging/notes");
  mkdirSync(staging, { recursive: true });
  for (let attempt = 1; attempt <= RECOVERY_RETRY_CAP; attempt += 1) {
    // The count is read before it is raised: the first attempt reads 0 and reports 1, the last one
    // allowed reads the cap less one and reports the cap.
    expect(await retry("recovery-scan")).toMatchObject({ ok: true, retryCount: attempt });
  }
  expect(existsSync(staging)).toBe(false);
  expect(await retry("recovery-scan")).toEqual({ ok: false, reason: "retry_exhausted" });
  // The user's attempt is still counted, so the number goes past the cap.
  expect(await retry("user")).toMatchObject({ ok: true, retryCount: RECOVERY_RETRY_CAP + 1 });
  expect(readRecoveryRetryCounts(vault.connect(), [id]).get(id)).toBe(RECOVERY_RETRY_CAP + 1);
});

it.each([
  ["is whole", "active", 1, "not_interrupted"],
  ["has failed later, with content", "failed", 1, "has_committed_blocks"],
])("leaves a datastore alone that %s", async (_, status, blockCount, reason) => {
  const id = addDatastore(status, blockCount);
  expect(await retry()).toMatchObject({ ok: false, reason });
  // A refusal must not use up an attempt, so no count has been written at all.
  expect(readRecoveryRetryCounts(vault.connect(), [id]).size).toBe(0);
});

it("repeats nothing when only the record of the import was missing", async () => {
  addDatastore("pending", 1);
  // The status changes between the two lookups: the first still sees "pending" and goes on, the
  // second sees "active" and refuses.
  const recover = async () => void vault.connect().run("UPDATE datastore SET status = 'active'");
  expect(await retry("user", recover)).toMatchObject({ ok: false, reason: "not_interrupted" });
});
