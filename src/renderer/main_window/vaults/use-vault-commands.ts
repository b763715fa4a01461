/*
 * Offers switching, creating and handling vaults as commands in the palette. The list is built
 * from the active vault and the user's vaults: one switch command for each of the others, one for
 * a new vault, and those of commandsOf when a vault is active. Most of them just open a dialog
 * through the shared dialog store.
 */
import { ArrowRightLeft, FolderOpen, FolderSymlink, Pencil, Plus, Trash2 } from "lucide-react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { useAccount } from "../queries/account.ts";
import { useActiveVault, useVaults } from "../queries/vaults.ts";
import { openFolder } from "./folders.ts";
import { switchVault } from "./switch-vault.ts";
import { openVaultDialog } from "./vault-dialog-state.ts";

const GROUP = "Vaults";

/** All that can be done with vaults, from every screen. */
export function useVaultCommands(): void {
  const active = useActiveVault();
  const { data: vaults = [] } = useVaults(useAccount().user.id);
  // Without an active vault the comparison is with undefined, so every vault is offered.
  const others = vaults.filter(({ id }) => id !== active?.id);
  useCommands([
    ...others.map(
      (vault): Command => ({
        id: `vault-switch-${vault.id}`,
        title: `Switch to ${vault.name}`,
        group: GROUP,
        icon: ArrowRightLeft,
        keywords: "open vault",
        run: () => switchVault(vault),
      }),
    ),
    {
      id: "vault-new",
      title: "New vault",
      group: GROUP,
      icon: Plus,
      keywords: "create add",
      run: () => openVaultDialog({ kind: "create" }),
    },
    ...(active ? commandsOf(active) : []),
  ]);
}

/**
 * These ids carry no vault id, unlike those for switching, because they are made for the active
 * vault alone.
 */
const commandsOf = (vault: VaultInfo): Command[] => [
  {
    id: "vault-rename",
    title: "Rename this vault",
    group: GROUP,
    icon: Pencil,
    run: () => openVaultDialog({ kind: "rename", vault }),
  },
  {
    id: "vault-folder",
    title: "Open this vault’s folder",
    group: GROUP,
    icon: FolderOpen,
    keywords: "files directory",
    run: () => openFolder(vault.dataPath),
  },
  {
    id: "vault-move",
    title: "Move this vault’s folder",
    group: GROUP,
    icon: FolderSymlink,
    // Leaves out `opens`, so the dialog asks the user to move the files first and doesn't switch
    // vaults afterwards.
    run: () => openVaultDialog({ kind: "folder", vault }),
  },
  {
    id: "vault-delete",
    title: "Delete this vault",
    group: GROUP,
    icon: Trash2,
    keywords: "remove",
    run: () => openVaultDialog({ kind: "delete", vault }),
  },
];
