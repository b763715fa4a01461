import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { scanVaultData } from "../scan/scan-vault-data.ts";
import { backfillMissingVaultManifests } from "./backfill-missing-vault-manifests.ts";
import { deriveVaultManifest, updateVaultManifest } from "./derive-vault-manifest.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * The scan looks through the root, while manifests are derived from the one vault folder within
 * it.
 */
let root: string;
let folder: string;

beforeEach(() => {
  root = tempFolder();
  folder = join(root, "vault-1");
  mkdirSync(folder);
});

function addEvent(datastore: string, name: string, metadata: unknown): void {
  const path = join(folder, "datastores", datastore, "events", name);
  mkdirSync(path, { recursive: true });
  // Text is written as it stands, so that a test can leave broken JSON behind; anything else is
  // serialized.
  writeFileSync(
    join(path, "metadata.json"),
    typeof metadata === "string" ? metadata : JSON.stringify(metadata),
  );
}

const readManifest = () => JSON.parse(readFileSync(join(folder, "vault-metadata.json"), "utf8"));

describe("the manifest of a data folder", () => {
  it("describes the datastores by their event packages", async () => {
    addEvent("mail", "9", { datasourceName: "mail", stats: { totalBlocks: 90 } });
    addEvent("mail", "10", { datasourceName: "mail", stats: { totalBlocks: 100 } });
    addEvent("mail", "11", { datasourceName: "rewind", stats: { totalBlocks: 80 } });
    // Neither this package nor "tmp" is counted: one can't be parsed, the other has no number for
    // a name.
    addEvent("mail", "12", "{broken");
    addEvent("mail", "tmp", { datasourceName: "tmp" });
    // An empty object lacks the required datasource name, so this datastore has no readable
    // package and disappears from the manifest.
    addEvent("broken", "1", "{}");
    // A link to a folder is not itself a directory entry, or "mail" would be described twice.
    symlinkSync(join(folder, "datastores", "mail"), join(folder, "datastores", "link"));
    // The three events are 9, 10 and 11. The rewind is the newest, so its 80 blocks hold, not the
    // 100 before it.
    expect(await deriveVaultManifest(folder)).toMatchObject({
      schemaVersion: "1.0.0",
      vaultId: "unknown",
      vaultName: "",
      datastores: [
        { guid: "mail", datasourceName: "mail", eventCount: 3, lastEventSequence: 11, blockCount: 80 },
      ],
    });
  });

  it("keeps what it said before, unless it is told better", async () => {
    await updateVaultManifest(folder, { vaultId: "vault-1", vaultName: "Notes", dbSchemaVersion: "36" });
    const { createdAt, ...rest } = readManifest();
    // The version as a number has to be accepted and turned into text. If it were refused, the
    // whole manifest would count as missing and the vault id would be lost.
    const older = { createdAt, ...rest, directorySchemaVersion: 1 };
    writeFileSync(join(folder, "vault-metadata.json"), JSON.stringify(older));
    await updateVaultManifest(folder, { vaultName: "Letters" });
    const kept = { createdAt, vaultId: "vault-1", schemaVersion: "36", vaultName: "Letters", datastores: [] };
    expect(readManifest()).toMatchObject(kept);
    // Valid JSON, but not a manifest: nothing is taken over from it.
    writeFileSync(join(folder, "vault-metadata.json"), "{}");
    expect(await deriveVaultManifest(folder)).toMatchObject({ vaultId: "unknown" });
  });

  it("takes the place of drafts that an earlier run of the application has left", async () => {
    // Both have to stay: one has no number and code after its ending, the other is a draft of a
    // different file.
    const others = ["vault-metadata.json.tmp.copy", "vault-sources.json.tmp.1000.e52d268b1cdb"];
    for (const name of ["vault-metadata.json.tmp.1000.e52d268b1cdb", ...others]) {
      writeFileSync(join(folder, name), "");
    }
    await updateVaultManifest(folder, { vaultId: "vault-1" });
    expect(readdirSync(folder).sort()).toEqual(["vault-metadata.json", ...others]);
  });

  it("is added where it is missing, whatever happens to other vaults", async () => {
    // One vault comes after the failing one, which shows that the loop goes on.
    const vaults = ["has", "lacks", "fails", "lacks too"].map((id) => ({ id, dataPath: id }));
    const rebuildManifest = vi.fn(async ({ id }: { id: string }) => {
      if (id === "fails") throw new Error("no disk");
    });
    const logger = { info() {}, error() {} } as never;
    const summary = await backfillMissingVaultManifests({
      listVaults: async () => vaults,
      manifestExists: async ({ id }) => id === "has",
      rebuildManifest,
      logger,
    });
    expect(summary).toEqual({ scanned: 4, backfilled: 2, skipped: 1, failed: 1 });
    // For "lacks", "fails" and "lacks too"; the vault that has a manifest is never rebuilt.
    expect(rebuildManifest).toHaveBeenCalledTimes(3);
  });
});

describe("the search for data without a vault", () => {
  const scan = (activeId?: string) =>
    scanVaultData(
      {
        vaultsDataPath: root,
        vaultService: {
          // Without an id no vault is active, although the user's list still names the vault.
          getActiveVault: async () => (activeId ? ({ id: activeId } as never) : null),
          getUserVaults: async () => [{ id: "vault-1" }] as never,
        },
      },
      "anna",
    );

  it("describes a folder by its manifest, or by the newest events", async () => {
    addEvent("mail", "9", { datasourceName: "mail", stats: { totalBlocks: 900 }, completedAt: "2025-09" });
    // The newest event is the one with the highest number, not the latest date. This one has no
    // total, so its 100 added blocks count, and neither the 900 nor the later date of event 9
    // does.
    addEvent("mail", "10", { datasourceName: "mail", stats: { added: 100 }, completedAt: "2025-01" });
    addEvent("chat", "1", { datasourceName: "chat", stats: { totalBlocks: 5 }, completedAt: "2025-02" });
    // As the newest event of "chat" can't be read, the 5 blocks of the one before it are not
    // added, and the sum stays at 100.
    addEvent("chat", "2", "{broken");
    // Counts as a datastore while there is no manifest, which makes three with "mail" and "chat".
    mkdirSync(join(folder, "datastores", "bare"));
    // Neither the empty folder nor the link to the vault's folder may turn up in the result.
    mkdirSync(join(root, "vault-empty"));
    symlinkSync(folder, join(root, "vault-link"));
    const place = { vaultId: "vault-1", dataPath: folder, hasStaleActorsEntry: true };
    expect(await scan()).toEqual([
      {
        ...place,
        vaultName: null,
        hasVaultMetadata: false,
        datastoreCount: 3,
        totalBlockCount: 100,
        lastUpdatedAt: "2025-01",
      },
    ]);
    // From here on the manifest is what describes the folder. It leaves out "bare", which has no
    // events, so two datastores remain.
    await updateVaultManifest(folder, { vaultId: "vault-1", vaultName: "" });
    expect(await scan()).toMatchObject([
      { ...place, vaultName: "", hasVaultMetadata: true, datastoreCount: 2, totalBlockCount: 5 },
    ]);
    // The folder of the active vault is not reported at all.
    expect(await scan("vault-1")).toEqual([]);
  });
});
