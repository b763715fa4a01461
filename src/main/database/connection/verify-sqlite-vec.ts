/*
 * Opens a throwaway in-memory database, loads sqlite-vec into it and reads its version to learn
 * whether the extension works. Failures of the load or the query become a result with ok false, so
 * callers branch on the fields instead of catching. The driver class and the target are
 * parameters, which lets a caller simulate either one.
 */
import type Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import type { NamedLogger } from "../../core/logging/named-logger.ts";

export interface SqliteVecVerification {
  readonly ok: boolean;
  /** Empty unless the extension works. */
  readonly version: string;
  readonly latencyMs: number;
  readonly unsupported?: true;
  readonly reason?: string;
}

export interface SqliteVecTarget {
  readonly platform: string;
  readonly arch: string;
}

/** Tells whether vectors can be searched on this machine. It never fails. */
export function verifySqliteVec(
  DatabaseClass: new (path: string) => Database.Database,
  logger?: NamedLogger,
  { platform, arch }: SqliteVecTarget = process,
): SqliteVecVerification {
  const start = performance.now();
  const elapsedMs = () => Math.round(performance.now() - start);
  if (platform === "win32" && arch === "arm64") {
    const reason = "sqlite-vec does not ship a native Windows ARM64 prebuild";
    const latencyMs = elapsedMs();
    logger?.info("sqlite-vec verification skipped for unsupported target", {
      platform,
      arch,
      reason,
      latencyMs,
    });
    return { ok: false, version: "", latencyMs, unsupported: true, reason };
  }
  try {
    // Properties are evaluated in order, so the latency is taken after the version has been read
    // and covers the whole load.
    const result = { ok: true, version: readVersion(DatabaseClass), latencyMs: elapsedMs() };
    logger?.info("sqlite-vec verification passed", result);
    return result;
  } catch (error) {
    const latencyMs = elapsedMs();
    logger?.error("sqlite-vec verification failed", { error, latencyMs });
    return { ok: false, version: "", latencyMs };
  }
}

function readVersion(DatabaseClass: new (path: string) => Database.Database): string {
  const database = new DatabaseClass(":memory:");
  // The database is closed even when loading throws.
  try {
    sqliteVec.load(database);
    return database.prepare<[], string>("SELECT vec_version() AS version").pluck().get()!;
  } finally {
    database.close();
  }
}
