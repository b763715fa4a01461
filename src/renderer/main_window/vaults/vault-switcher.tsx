/*
 * Shows the active vault's name as a menu trigger, lists the user's vaults with a check on the
 * active one, and offers to create or manage them. Choosing another vault hands it to switchVault.
 * While the shared openingVault store holds a vault, a spinner replaces the mark, the trigger
 * counts as busy and a hidden status line tells screen readers what is being opened. Opening the
 * menu refetches the list, so it can change while the menu is already showing.
 */
import { Check, ChevronsUpDown, Plus, Settings2 } from "lucide-react";
import { DropdownMenu } from "radix-ui";
import { useEffect } from "react";
import mark from "../assets/mark.svg";
import { useStore } from "../bridge/store.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { useAccount } from "../queries/account.ts";
import { useVault } from "../queries/vault-context.ts";
import { useVaults } from "../queries/vaults.ts";
import { goTo } from "../routing/route.ts";
import { checkVaultFolder, openingVault, switchVault } from "./switch-vault.ts";
import { useVaultCommands } from "./use-vault-commands.ts";
import { openVaultDialog } from "./vault-dialog-state.ts";

/**
 * Shared by the vaults and the two commands below them, so that all rows highlight alike. Radix
 * sets data-highlighted for the pointer and for the arrow keys, which a hover style would miss.
 */
const ITEM =
  "flex items-center gap-2.5 rounded-md px-2 py-1.5 outline-none data-highlighted:bg-surface-2 dark:data-highlighted:bg-surface-3";

/** The active vault's name, which opens the list of the others. */
export function VaultSwitcher() {
  useVaultCommands();
  const vault = useVault();
  // Until the list has loaded, or if it can't be, the active vault stands in as its one entry. The
  // menu is then never without the row that carries the check.
  const { data: vaults = [vault], refetch } = useVaults(useAccount().user.id);
  const opening = useStore(openingVault);
  // The vault being opened lends its name at once, ahead of the switch itself. The check in the
  // menu goes by vault.id instead, so it stays on the old vault until the context changes.
  const { name } = opening ?? vault;
  // Runs at the start and again whenever the context gives another vault object. The void matters:
  // an effect may return nothing but a cleanup function, and without it the arrow would hand React
  // the result of the call.
  useEffect(() => void checkVaultFolder(vault), [vault]);
  return (
    <>
      {/* Agents and programs outside make vaults too. */}
      <DropdownMenu.Root onOpenChange={(isOpen) => isOpen && void refetch()}>
        <DropdownMenu.Trigger
          aria-label={`Vault: ${name}`}
          aria-busy={opening !== null}
          title={name}
          className="flex h-10 w-full items-center gap-2.5 rounded-lg px-2 transition-colors hover:bg-sidebar-accent data-[state=open]:bg-sidebar-accent collapsed:justify-center"
        >
          {opening ? (
            <Spinner className="m-1 collapsed:block" />
          ) : (
            <img src={mark} alt="" className="size-6 shrink-0" />
          )}
          <span className="min-w-0 flex-1 truncate text-left font-semibold collapsed:hidden">{name}</span>
          <ChevronsUpDown aria-hidden className="size-4 shrink-0 text-text-tertiary collapsed:hidden" />
        </DropdownMenu.Trigger>
        <DropdownMenu.Portal>
          <DropdownMenu.Content
            align="start"
            sideOffset={4}
            collisionPadding={8}
            className="z-50 max-h-(--radix-dropdown-menu-content-available-height) w-60 animate-appear overflow-y-auto rounded-lg border border-border-default bg-surface-0 p-1 shadow-floating dark:bg-surface-2"
          >
            <DropdownMenu.RadioGroup aria-label="Vaults" value={vault.id}>
              {vaults.map((other) => (
                <DropdownMenu.RadioItem
                  key={other.id}
                  value={other.id}
                  className={ITEM}
                  onSelect={() => other.id !== vault.id && switchVault(other)}
                >
                  <span className="min-w-0 flex-1 truncate">{other.name}</span>
                  <DropdownMenu.ItemIndicator>
                    <Check aria-hidden className="size-4 text-accent-primary" />
                  </DropdownMenu.ItemIndicator>
                </DropdownMenu.RadioItem>
              ))}
            </DropdownMenu.RadioGroup>
            <DropdownMenu.Separator className="mx-1 my-1 h-px bg-border-subtle" />
            <DropdownMenu.Item className={ITEM} onSelect={() => openVaultDialog({ kind: "create" })}>
              <Plus aria-hidden className="size-4 text-text-tertiary" />
              New vault
            </DropdownMenu.Item>
            <DropdownMenu.Item className={ITEM} onSelect={() => goTo("/vaults")}>
              <Settings2 aria-hidden className="size-4 text-text-tertiary" />
              Manage vaults
            </DropdownMenu.Item>
          </DropdownMenu.Content>
        </DropdownMenu.Portal>
      </DropdownMenu.Root>
      <p role="status" className="sr-only">
        {opening && `Opening ${name}`}
      </p>
    </>
  );
}
