import { useRebuildableVault, useVaultCondition } from "../problems/vault-condition.ts";
import { VaultDamage } from "../problems/vault-damage.tsx";
import { useVault } from "../queries/vault-context.ts";
import { FirstStep } from "./first-step.tsx";

/** A vault that can't be read seems to be empty, too. */
export function EmptyVault() {
  const { id: vaultId } = useVault();
  const { data: condition, isPending } = useVaultCondition(vaultId);
  const { data: rebuildable } = useRebuildableVault(vaultId);
  if (isPending) return null;
  const isUsable = !condition || !["damaged", "newer", "outdated"].includes(condition.state);
  const hasLostSources = rebuildable !== undefined && rebuildable.missingCount > 0;
  return (
    <>
      {condition && <VaultDamage vaultId={vaultId} condition={condition} />}
      {isUsable && !hasLostSources && <FirstStep />}
    </>
  );
}
