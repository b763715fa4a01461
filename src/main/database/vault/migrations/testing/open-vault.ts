import Database from "better-sqlite3";
import { onTestFinished } from "vitest";
import { QueryConnection } from "../../../connection/query-connection.ts";
import { buildEarlyVault } from "./early-vault.ts";

/** Opens the file as the main part does, until the test ends. */
export function openVault(path = ":memory:"): QueryConnection {
  const raw = new Database(path);
  onTestFinished(() => void raw.close());
  raw.pragma("foreign_keys = ON");
  raw.pragma("synchronous = OFF");
  return new QueryConnection(raw);
}

export function earlyVault(version: number, path?: string): QueryConnection {
  const vault = openVault(path);
  buildEarlyVault(vault, version);
  return vault;
}
