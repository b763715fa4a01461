import type { VaultCondition } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { explainBriefly } from "./explain-problem.ts";
import { VaultWaysBack } from "./vault-ways-back.tsx";

interface OutdatedVaultProps {
  readonly vaultId: string;
  readonly condition: VaultCondition;
}

/** Says why a vault stays closed whose database is still of an older version. */
export function OutdatedVault({ vaultId, condition }: OutdatedVaultProps) {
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

const TOO_LITTLE_ROOM = /Required: (.+), Available: (.+)$/;

function explainObstacle(message: string): string {
  const [, required, available] = TOO_LITTLE_ROOM.exec(message) ?? [];
  if (required) {
    return `For a while, this takes ${required} of free space, and the drive has ${available}. Make room on it, then try again.`;
  }
  const explanation = explainBriefly(new Error(message));
  return explanation === message ? `The database says: ${message}.` : explanation;
}
