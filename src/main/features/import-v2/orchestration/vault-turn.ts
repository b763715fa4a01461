import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { getVaultCommitGate } from "../../../services/vault/write-gate/get-vault-commit-gate.ts";
import type { ActiveImport } from "./active-import.ts";
import { openImportVault } from "./import-vaults.ts";

const LONG_WAIT_MS = 1000;

/** Does the work of an import while nobody else changes the vault. A cancelled import stops waiting for that. */
export async function inVaultTurn<Result>(
  active: ActiveImport,
  logger: NamedLogger,
  work: () => Promise<Result>,
): Promise<Result> {
  const { importId, input, queueMetadata } = active;
  const { vaultId } = input;
  await waitForTurn(active, logger);
  const acquiredAt = Date.now();
  queueMetadata.gateAcquiredAt = acquiredAt;
  try {
    // It may have waited for hours, in which the vault was deleted or its drive unplugged.
    await openImportVault(vaultId);
    return await work();
  } finally {
    getVaultCommitGate().release(vaultId);
    const gateHeldMs = Date.now() - acquiredAt;
    logger.info("[CommitGate] Released after worker completion", { importId, vaultId, gateHeldMs });
  }
}

async function waitForTurn(active: ActiveImport, logger: NamedLogger): Promise<void> {
  const { importId, input, queueMetadata, cancellationToken } = active;
  const { vaultId } = input;
  const { priorityTier: priority } = queueMetadata;
  const cancellation = new AbortController();
  const unlink = cancellationToken.onCancel((reason) => cancellation.abort(new Error(reason ?? "cancelled")));
  const requestedAt = Date.now();
  queueMetadata.gateRequestedAt = requestedAt;
  try {
    await getVaultCommitGate().acquire(vaultId, priority, cancellation.signal);
  } catch (error) {
    const message = "[CommitGate] Upfront acquire failed; aborting import before worker spawn";
    logger.warn(message, { importId, vaultId, reason: messageOf(error) });
    throw error;
  } finally {
    unlink();
  }
  const gateWaitedMs = Date.now() - requestedAt;
  const details = { importId, vaultId, gateWaitedMs, priority };
  if (gateWaitedMs > LONG_WAIT_MS) {
    logger.warn("[CommitGate] Held acquire wait exceeded 1s — per-vault serialization in effect", details);
  } else logger.info("[CommitGate] Acquired before worker spawn", details);
}
