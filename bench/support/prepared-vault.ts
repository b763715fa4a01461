import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { createFilledVault } from "./million-blocks.ts";
import { makeTemporaryFolder } from "./temporary-folder.ts";

/**
 * A vault database of about so many blocks, to which `complete` has added what a benchmark needs. It stays in the
 * system's temporary folder for the next run, as long as new vaults have the same schema.
 */
export function prepareVault(benchmark: string, blockCount: number, complete: string): string {
  const folder = join(tmpdir(), `kestrune-bench-${benchmark}`);
  mkdirSync(folder, { recursive: true });
  const suffix = `-${blockCount}.db`;
  const path = join(folder, `${hashSchema(complete)}${suffix}`);
  if (existsSync(path)) return path;
  for (const outdated of readdirSync(folder).filter((name) => name.endsWith(suffix))) {
    rmSync(join(folder, outdated));
  }
  console.log("The vault is being filled. This takes some minutes, once.");
  const unfinishedFolder = makeTemporaryFolder();
  const unfinished = join(unfinishedFolder, "vault.db");
  createFilledVault(unfinished, blockCount);
  const vault = new Database(unfinished);
  vault.exec(complete);
  vault.close();
  renameSync(unfinished, path);
  rmSync(unfinishedFolder, { recursive: true });
  return path;
}

function hashSchema(complete: string): string {
  const folder = makeTemporaryFolder();
  const empty = join(folder, "vault.db");
  createFilledVault(empty, 0);
  const vault = new Database(empty);
  const statements = vault.prepare("SELECT sql FROM sqlite_schema").pluck().all();
  vault.close();
  rmSync(folder, { recursive: true });
  return createHash("sha256")
    .update(JSON.stringify([statements, complete]))
    .digest("hex")
    .slice(0, 16);
}
