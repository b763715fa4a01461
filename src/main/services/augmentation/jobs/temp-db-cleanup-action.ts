import { z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";

const CleanupOutcomeSchema = z.object({
  ran: z.boolean(),
  /** How many temporary databases were removed. */
  reaped: z.number(),
  skipReason: z.enum(["active-vault-resolve-failed", "no-active-vault", "cleanup-threw"]).optional(),
});
export type CleanupOutcome = z.infer<typeof CleanupOutcomeSchema>;

export interface TempDbCleanupParts {
  /** `cleanupExpired` of the `TempDbConsumerRegistry`. */
  readonly cleanup: (vaultId: string) => Promise<number>;
  readonly getActiveVaultId: () => string | null | undefined | Promise<string | null | undefined>;
  readonly logger: NamedLogger;
}

/** What the scheduler does every few hours. Never fails: its next turn tries again. */
export function createTempDbCleanupAction(
  parts: TempDbCleanupParts,
): ActionDefinition<unknown, CleanupOutcome> {
  return {
    id: "system.tempdb.cleanupExpired",
    name: "TempDB Cleanup Expired",
    description: "Reap tempdb_registration rows past their 24h TTL on the active vault.",
    forPeople: {
      name: "Tidy up what searches have left",
      purpose: "Remove what searches have kept for more than a day",
    },
    domain: "system",
    inputSchema: z.unknown(),
    outputSchema: CleanupOutcomeSchema,
    vaultScoped: false,
    longRunning: false,
    tags: ["system", "tempdb", "cleanup"],
    execute: () => cleanUp(parts),
  };
}

async function cleanUp({ cleanup, getActiveVaultId, logger }: TempDbCleanupParts): Promise<CleanupOutcome> {
  let vaultId: string | null | undefined;
  try {
    vaultId = await getActiveVaultId();
  } catch (error) {
    const event = "tempdb-cleanup-active-vault-resolve-failed";
    logger.error("TempDB cleanup: getActiveVaultId threw", { event, error: messageOf(error) });
    return { ran: false, reaped: 0, skipReason: "active-vault-resolve-failed" };
  }
  if (!vaultId) {
    const event = "tempdb-cleanup-skipped-no-active-vault";
    logger.info("TempDB cleanup: no active vault — exiting cleanly", { event });
    return { ran: false, reaped: 0, skipReason: "no-active-vault" };
  }
  try {
    const reaped = await cleanup(vaultId);
    logger.info("TempDB cleanup completed", { event: "tempdb-cleanup-completed", vaultId, reaped });
    return { ran: true, reaped };
  } catch (error) {
    const event = "tempdb-cleanup-failed";
    logger.error("TempDB cleanup: cleanupExpired threw", { event, vaultId, error: messageOf(error) });
    return { ran: false, reaped: 0, skipReason: "cleanup-threw" };
  }
}
