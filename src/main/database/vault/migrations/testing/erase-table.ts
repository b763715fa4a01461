import { closeSync, openSync, writeSync } from "node:fs";
import { openVault } from "./open-vault.ts";

/** Damages a vault's file in a place that only a check of all of it finds. */
export function eraseTable(path: string, table: string): void {
  const vault = openVault(path);
  const { page } = vault.get<{ page: number }>(
    "SELECT rootpage AS page FROM sqlite_master WHERE name = ?",
    table,
  )!;
  const pageSize = vault.raw.pragma("page_size", { simple: true }) as number;
  vault.raw.close();
  const file = openSync(path, "r+");
  writeSync(file, Buffer.alloc(pageSize, 0xff), 0, pageSize, (page - 1) * pageSize);
  closeSync(file);
}
