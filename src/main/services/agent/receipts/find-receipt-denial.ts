import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import type { RunRecord } from "../../receipts/run-record.ts";
import type { ReceiptDenial } from "./explain-denial.ts";

/** Why a caller may not read the receipt of something that was done in a vault. Undefined where it may. */
export function findReceiptDenial(
  { vaultId, actor }: Pick<RunRecord, "vaultId" | "actor">,
  { actorId, capabilities, environment }: ExecutionContext,
): ReceiptDenial | undefined {
  const { activeVaultId } = environment;
  if (!activeVaultId || toVaultId(vaultId) !== toVaultId(activeVaultId)) return "vault-mismatch";
  // Whoever is kept to some datastores would read in the receipts of others what those read elsewhere.
  const isLimited = capabilities.data.datastoreScope !== undefined;
  return isLimited && actor.id !== actorId ? "not-found" : undefined;
}
