/*
 * Chooses what to say about a vault by the state of its database. A sound one gets nothing, an
 * outdated one is handed to OutdatedVault, and the others get a title and text from a table, with
 * ways back unless the vault is merely too new.
 */
import type { VaultCondition } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { OutdatedVault } from "./outdated-vault.tsx";
import { canRebuild, useRebuildableVault } from "./vault-condition.ts";
import { VaultWaysBack } from "./vault-ways-back.tsx";

interface Account {
  readonly title: string;
  readonly text: string;
}

/**
 * The type leaves out the two states that are handled before the lookup. A state added to
 * VaultCondition therefore doesn't compile until it has an account here.
 */
const ACCOUNTS: Readonly<Record<Exclude<VaultCondition["state"], "sound" | "outdated">, Account>> = {
  damaged: {
    title: "This vault can’t be read",
    text: "The file of its database is damaged or gone. Kestrune has deleted nothing, and what you imported is still in the vault’s folder.",
  },
  newer: {
    title: "This vault needs a newer Kestrune",
    text: "A newer version than this one has used it last. Update Kestrune, then open the vault again. Nothing in it was lost.",
  },
  emptied: {
    title: "This vault has lost its database",
    text: "The file was gone, and Kestrune had to begin a new one. What you imported is still in the vault’s folder.",
  },
};

interface VaultDamageProps {
  readonly vaultId: string;
  readonly condition: VaultCondition;
}

/** Says what is wrong with a vault's database, and offers the ways back. */
export function VaultDamage({ vaultId, condition }: VaultDamageProps) {
  // Stands above the early returns because React needs the same hooks in each render. So the
  // request is made for a sound vault too.
  const { data: rebuildable } = useRebuildableVault(vaultId);
  if (condition.state === "sound") return null;
  if (condition.state === "outdated") return <OutdatedVault vaultId={vaultId} condition={condition} />;
  const { title, text } = ACCOUNTS[condition.state];
  // A newer vault gets no buttons: its text asks for an update of Kestrune, and a rebuild or an
  // old copy wouldn't help with that.
  return (
    <section role="alert" className="max-w-lg py-6">
      <h2 className="text-xl font-semibold">{title}</h2>
      <p className="mt-2 text-base text-text-secondary">{text}</p>
      {condition.state !== "newer" && (
        <>
          <p className="mt-2 mb-6 text-base text-text-secondary">
            {rebuildable &&
              canRebuild(condition, rebuildable) &&
              "Kestrune can rebuild the vault from there. "}
            {adviseOnCopy(condition)}
          </p>
          <VaultWaysBack vaultId={vaultId} condition={condition} />
        </>
      )}
    </section>
  );
}

/**
 * Without a backupTime, Kestrune knows of no copy, and the advice turns to one the user may have
 * made.
 */
const adviseOnCopy = ({ backupTime }: VaultCondition): string =>
  backupTime === undefined
    ? "If you have a copy of the database, close Kestrune and put the copy in its place."
    : "Kestrune has a copy from before its last update. To put it back, it closes and opens again, and it keeps the old file.";
