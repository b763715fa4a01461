import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import { startEmbeddingServices } from "../testing/embedding-services.ts";
import { openEmbeddedVault } from "../testing/open-embedded-vault.ts";

const ON = { "embedding-enabled": true };
const LOCAL = { "local-embedding-enabled": true };
const OPENAI = { "embedding-service": "openai" };
const TWO_DAYS_MS = 48 * 60 * 60_000;
const silent = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };
const eventually = (check: () => Promise<void>) => vi.waitFor(check, { timeout: 25_000, interval: 100 });

it.each([
  ["goes on with an import that waited for another model", false],
  ["makes up for an import whose changes were cleaned up meanwhile", true],
])("%s, once the user has gone back to the old one", async (_, isCleanedUp) => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes({ train: "It leaves at noon." });
  await vault.waitForJobs("completed");
  const broken = join(vault.folder, "broken.gguf");
  writeFileSync(broken, `GGUF${"?".repeat(2000)}`);
  await vault.choose({ ...ON, ...LOCAL }, { "local-embedding-model-path": broken });
  await eventually(async () => expect((await vault.readCoverage()).trouble).toBe("model-unusable"));
  services.requests.splice(0);
  await vault.importNotes({ plane: "It lands at midnight." });
  await eventually(async () =>
    expect(await vault.readCoverage()).toMatchObject({ sources: [{ state: "in-progress" }] }),
  );
  if (isCleanedUp) {
    const { connectionManager } = vault.application.database;
    const tempDbs = new TempDbConsumerRegistry({
      getVaultDatabase: (vaultId) => connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks),
      logger: silent,
      clock: () => Date.now() + TWO_DAYS_MS,
    });
    expect(await tempDbs.cleanupExpired(vault.vaultId)).toBe(1);
  }
  expect(vault.listJobs()).toHaveLength(1);

  await vault.choose({ ...ON, "local-embedding-enabled": false });
  await vault.waitForJobs("completed", "completed");
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
  const sent = services.requests.flatMap(({ texts }) => texts).join("\n");
  expect(sent).toContain("midnight");
  expect(sent).not.toContain("noon");
});
