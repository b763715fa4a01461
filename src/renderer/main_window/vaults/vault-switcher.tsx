import { ChevronsUpDown } from "lucide-react";
import mark from "../assets/mark.svg";
import { useVault } from "../queries/vault-context.ts";

/** The active vault's name, which opens the list of the others. */
export function VaultSwitcher() {
  const vault = useVault();
  return (
    <button
      type="button"
      className="flex h-10 w-full items-center gap-2.5 rounded-lg px-2 hover:bg-sidebar-accent"
    >
      <img src={mark} alt="" className="size-6 shrink-0" />
      <span className="min-w-0 flex-1 truncate text-left font-semibold collapsed:hidden">{vault.name}</span>
      <ChevronsUpDown aria-hidden className="size-4 shrink-0 text-text-tertiary collapsed:hidden" />
    </button>
  );
}
