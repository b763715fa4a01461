import type { MigrationErrorRecord } from "./run-vault-migrations.ts";

/** What the user can do about vaults that could not be upgraded. */
export function explainMigrationFailure(error: MigrationErrorRecord | undefined): string {
  const { message = "", code, dbName, dbPath, backupPath } = error ?? {};
  if (/insufficient disk space|disk is full|ENOSPC/i.test(message)) {
    return "There is too little free disk space to upgrade your vaults. Free some and start Kestrune again: nothing was lost.";
  }
  if (code === "INTEGRITY_CHECK_FAILED") {
    return [
      `The database of “${dbName}” is damaged and was left as it is: ${dbPath}`,
      "Start Kestrune again to use your other vaults, and to see what can be done about this one.",
    ].join("\n");
  }
  const kept = backupPath && `\nIts content from before the upgrade is kept here: ${backupPath}`;
  const vault = dbPath ? `“${dbName}”` : "Your vaults";
  return `${vault} could not be upgraded to this version of Kestrune. Start it again to try once more.${kept ?? ""}`;
}
