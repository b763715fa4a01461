import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { withBusyTimeout } from "../../database/with-busy-timeout.ts";
import { errorTypeOf } from "../../libs/error-type-of.ts";
import type { EncryptionService } from "./encryption-service.ts";
import type { SecretRepository } from "./secret-repository.ts";

type Protection = Pick<EncryptionService, "canProtectFormer" | "protect" | "deletePlainTextKey">;

interface Secret {
  readonly scope: string;
  readonly data: Uint8Array;
}

const LONGEST_STALL_MS = 20;

const logger = OTelLoggerFactory.getLogger("kestrune.services.secrets");

/**
 * Encrypts anew what was stored when there was no keyring yet. The key that lies beside it goes with the last secret that
 * needed it, once the disk holds that. Where none is found, their file may only be away, so the key stays.
 */
export function protectFormerSecrets(
  encryption: Protection,
  findRepository: () => Pick<SecretRepository, "db">,
): void {
  try {
    if (!encryption.canProtectFormer()) return;
    const { db } = findRepository();
    withBusyTimeout(db.raw, LONGEST_STALL_MS, () => {
      const wasLastFound = db.transaction(() => protectAll(db, encryption));
      const [checkpoint] = db.raw.pragma("wal_checkpoint(TRUNCATE)") as { readonly busy: number }[];
      if (wasLastFound && checkpoint?.busy === 0) encryption.deletePlainTextKey();
    });
  } catch (error) {
    logger.warn("Some secrets stay without protection until the next start", {
      errorType: errorTypeOf(error),
    });
  }
}

/** Whether there were any, and none of them is left because it can't be read now. */
function protectAll(db: QueryConnection, encryption: Protection): boolean {
  let wasOneFound = false;
  let isOneLeft = false;
  for (const { scope, data } of db.all<Secret>("SELECT scope, data FROM secrets")) {
    try {
      const protectedData = encryption.protect(data);
      if (!protectedData) continue;
      db.run("UPDATE secrets SET data = ? WHERE scope = ?", protectedData, scope);
      wasOneFound = true;
    } catch (error) {
      logger.warn("A secret stays without protection", { errorType: errorTypeOf(error) });
      isOneLeft = true;
    }
  }
  return wasOneFound && !isOneLeft;
}
