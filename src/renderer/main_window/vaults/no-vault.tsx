/*
 * Fills the window while no vault is active, and offers the user's vaults to open, a new one to
 * create and others found on the computer. The texts and the weight of the “New vault” button
 * depend on whether the list holds a vault. The dialogs are mounted here too, since the buttons on
 * this screen only set shared state that those dialogs show.
 */
import { Plus } from "lucide-react";
import { useEffect, useRef } from "react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import mark from "../assets/mark.svg";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { useVaults } from "../queries/vaults.ts";
import { FoundVaults } from "./found-vaults.tsx";
import SwitchProblemDialog from "./switch-problem-dialog.tsx";
import { openingVault, switchVault } from "./switch-vault.ts";
import { openVaultDialog } from "./vault-dialog-state.ts";
import VaultDialogs from "./vault-dialogs.tsx";

/** In place of the frame while no vault is active. */
export function NoVault() {
  const { data: vaults } = useVaults(useAccount().user.id);
  const heading = useRef<HTMLHeadingElement>(null);
  // Runs once, when the screen appears. Later changes of the list don't pull the focus back to the
  // heading.
  useEffect(() => {
    document.title = "Kestrune";
    // The heading can take the focus from code because of its tabIndex of -1, which also keeps it
    // out of the tab order.
    heading.current?.focus();
  }, []);
  // The check for undefined also guards the list below, which maps over the vaults.
  const hasVaults = vaults !== undefined && vaults.length > 0;
  return (
    <main className="h-full overflow-y-auto">
      <div className="mx-auto flex min-h-full max-w-md flex-col justify-center px-6 py-12">
        <img src={mark} alt="" className="mb-5 size-10" />
        <h1 ref={heading} tabIndex={-1} className="text-2xl font-semibold tracking-tight outline-none">
          {hasVaults ? "Open a vault" : "You have no vault"}
        </h1>
        <p className="mt-1.5 text-text-secondary">
          {hasVaults
            ? "None is open. Choose one of yours to go on."
            : "A vault holds what you import, on this computer only. Create one to start."}
        </p>
        {hasVaults && (
          <ul className="mt-5 divide-y divide-border-subtle border-y border-border-subtle">
            {vaults.map((vault) => (
              <VaultRow key={vault.id} vault={vault} />
            ))}
          </ul>
        )}
        <div className="mt-5">
          <Button
            kind={hasVaults ? "normal" : "primary"}
            icon={Plus}
            onClick={() => openVaultDialog({ kind: "create" })}
          >
            New vault
          </Button>
        </div>
        <FoundVaults />
      </div>
      <VaultDialogs />
      <SwitchProblemDialog />
    </main>
  );
}

function VaultRow({ vault }: { vault: VaultInfo }) {
  // The store names the vault being opened, so only its own row looks busy. With none being
  // opened, the comparison is with undefined and fails for every row.
  const isOpening = useStore(openingVault)?.id === vault.id;
  return (
    <li className="flex items-center justify-between gap-4 py-2.5">
      <span className="truncate font-medium">{vault.name}</span>
      <Button
        size="small"
        busy={isOpening}
        aria-label={`Open ${vault.name}`}
        onClick={() => switchVault(vault)}
      >
        Open
      </Button>
    </li>
  );
}
