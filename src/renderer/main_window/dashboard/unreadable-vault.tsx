import { Problem } from "../problems/problem.tsx";
import { useVaultCondition } from "../problems/vault-condition.ts";
import { VaultDamage } from "../problems/vault-damage.tsx";
import { useVault } from "../queries/vault-context.ts";

interface UnreadableVaultProps {
  readonly error: unknown;
  readonly onRetry: () => void;
}

/** Says why the vault shows nothing. Where its database is damaged, that comes with the ways back. */
export function UnreadableVault({ error, onRetry }: UnreadableVaultProps) {
  const { id: vaultId } = useVault();
  const { data: condition } = useVaultCondition(vaultId);
  if (condition && condition.state !== "sound") {
    return <VaultDamage vaultId={vaultId} condition={condition} />;
  }
  return <Problem what="The vault could not be read." error={error} onRetry={onRetry} />;
}
