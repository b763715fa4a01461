/*
 * Tells apart why a vault shows no sources: it is damaged, its sources got lost, or nothing was
 * brought in yet.
 */
import { MissingSources } from "../problems/missing-sources.tsx";
import { useRebuildableVault, useVaultCondition } from "../problems/vault-condition.ts";
import { VaultDamage } from "../problems/vault-damage.tsx";
import { useVault } from "../queries/vault-context.ts";
import { FirstStep } from "./first-step.tsx";

/** A vault that can't be read seems to be empty, too. */
export function EmptyVault() {
  const { id: vaultId } = useVault();
  const { data: condition, isPending } = useVaultCondition(vaultId);
  const { data: rebuildable } = useRebuildableVault(vaultId);
  // Shows nothing until the condition is known, so that a damaged vault isn't greeted as a new
  // one.
  if (isPending) return null;
  if (condition && condition.state !== "sound")
    return <VaultDamage vaultId={vaultId} condition={condition} />;
  const hasLostSources = rebuildable !== undefined && rebuildable.missingCount > 0;
  return hasLostSources ? <MissingSources vaultId={vaultId} /> : <FirstStep />;
}
