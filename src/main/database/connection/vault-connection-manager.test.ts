import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../testing/temp-infrastructure.ts";
import { VaultConnectionManager } from "./vault-connection-manager.ts";

let connections: VaultConnectionManager;
let dbPath: string;

beforeEach(() => {
  connections = new VaultConnectionManager();
  dbPath = join(tempFolder(), "vault-1a.db");
  onTestFinished(() => connections.closeAll());
});

it("opens a vault's file once, until it is refreshed or closed", () => {
  expect(connections.getRawConnection(dbPath)).toBeUndefined();
  const first = connections.getConnection(dbPath);
  expect(connections.getConnection(dbPath)).toBe(first);
  expect(connections.getRawConnection(dbPath)).toBe(first.raw);

  connections.refreshConnection(dbPath);
  expect(first.raw.open).toBe(false);
  const second = connections.getConnection(dbPath);
  expect(connections.getStats()).toEqual({ total: 1, paths: [dbPath] });

  connections.closeConnection(dbPath);
  expect(second.raw.open).toBe(false);
  expect(connections.hasConnection(dbPath)).toBe(false);
});

it("keeps no connection to a file that is no database", () => {
  writeFileSync(dbPath, "Dear Ann, ".repeat(100));
  expect(() => connections.getConnection(dbPath)).toThrow("not a database");
  expect(connections.hasConnection(dbPath)).toBe(false);
});

it("forgets a connection that cannot be closed", () => {
  const { raw } = connections.getConnection(dbPath);
  const rows = raw.prepare("SELECT 1 UNION SELECT 2").iterate();
  rows.next();
  connections.closeConnection(dbPath);
  expect(connections.hasConnection(dbPath)).toBe(false);
  rows.return?.();
  raw.close();
});
