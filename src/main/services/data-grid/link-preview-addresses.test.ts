import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { QueryConnection } from "../../database/connection/query-connection.ts";
import { setUpConnection } from "../../database/connection/set-up-connection.ts";
import { createVaultTables } from "../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { createAddressFinder } from "./link-preview-addresses.ts";

/** Whoever waits for another's transaction waits longer than a test may take. */
const BUSY_TIMEOUT_MS = 60_000;

function connect(path: string): QueryConnection {
  const raw = new Database(path);
  onTestFinished(() => void raw.close());
  setUpConnection(raw, BUSY_TIMEOUT_MS);
  return new QueryConnection(raw);
}

it("finds a picture's address, even while somebody else writes", async () => {
  const path = join(tempFolder(), "vault.db");
  const vault = connect(path);
  createVaultTables(vault);
  const add = (sha256: string, storage_path: string) =>
    addRow(vault, "link_preview_resource", { sha256, storage_path, last_used_at: 1 });
  add("a", "vault://1a/a.png");
  add("b", "vault://1a/gone.png");
  add("c", "https://example.com/c.png");
  const addresses: Record<string, string> = {
    "vault://1a/a.png": "kestrune://local//data/a.png",
    "https://example.com/c.png": "https://example.com/c.png",
  };
  const files = {
    validateForWindow: async (file: string) => ({
      validPath: file in addresses,
      fullPath: addresses[file] ?? "",
    }),
  };
  const findAddress = createAddressFinder(files, () => vault);
  const findAll = () => Promise.all(["a", "b", "c", "unknown"].map(findAddress));
  const found = ["kestrune://local//data/a.png", undefined, undefined, undefined];
  const lastUse = () =>
    vault.get("SELECT last_used_at AS time FROM link_preview_resource WHERE sha256 = 'a'");

  const writer = connect(path);
  writer.run("BEGIN IMMEDIATE");
  expect(await findAll()).toEqual(found);
  writer.run("ROLLBACK");
  expect(lastUse()).toEqual({ time: 1 });
  expect(await findAll()).toEqual(found);
  expect(lastUse()).not.toEqual({ time: 1 });
  expect(vault.raw.pragma("busy_timeout", { simple: true })).toBe(BUSY_TIMEOUT_MS);
});
