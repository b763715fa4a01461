/*
 * Tells apart an upgrade that is still running from one that failed, and puts the ways out of it
 * below.
 */
import type { VaultCondition } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { explainObstacle } from "./explain-obstacle.ts";
import { VaultWaysBack } from "./vault-ways-back.tsx";

/**
 * Expects a condition whose state is “outdated”, which VaultDamage checks before it renders this.
 */
interface OutdatedVaultProps {
  readonly vaultId: string;
  readonly condition: VaultCondition;
}

/** Says why a vault stays closed whose database is still of an older version. */
export function OutdatedVault({ vaultId, condition }: OutdatedVaultProps) {
  // Without an obstacle, the upgrade counts as still at work. This one value picks both the
  // heading and the text, so they can't contradict each other.
  const { obstacle } = condition;
  return (
    <section role="alert" className="max-w-lg py-6">
      <h2 className="text-xl font-semibold">
        {obstacle ? "This vault could not be brought up to date" : "This vault is being brought up to date"}
      </h2>
      <p className="mt-2 mb-6 text-base text-text-secondary">
        {obstacle
          ? `${explainObstacle(obstacle)} Nothing in the vault was changed. It stays closed until it has the form that this version of Kestrune needs.`
          : "That can take a few minutes. Please leave Kestrune open."}
      </p>
      <VaultWaysBack vaultId={vaultId} condition={condition} />
    </section>
  );
}
