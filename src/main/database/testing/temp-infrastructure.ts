import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import type { DatabaseInfrastructureConfig } from "../database-infrastructure-config.ts";
import { initializeDatabaseInfrastructure } from "../initialize-database-infrastructure.ts";

// Every migration step is logged, which would bury what a failing test has to say.
OTelLoggerFactory.setLogLevel("error");

export function tempFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "kestrune-database-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** Database access in a folder of its own, which is gone after the test. */
export function tempInfrastructure(
  config: Partial<DatabaseInfrastructureConfig> = {},
  ...vaultIds: string[]
): DatabaseInfrastructure {
  const folder = tempFolder();
  for (const vaultId of vaultIds) mkdirSync(join(folder, vaultId));
  const infrastructure = initializeDatabaseInfrastructure({
    appDataPath: folder,
    vaultsBasePath: folder,
    ...config,
  });
  onTestFinished(async () => {
    await infrastructure.connectionManager.closeAllConnections();
    infrastructure.quotaEnforcer.destroy();
  });
  return infrastructure;
}
