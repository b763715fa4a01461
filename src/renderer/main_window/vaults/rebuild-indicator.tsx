/*
 * Shows the progress of a running rebuild as a button that leads back to its dialog.
 */
import { useStore } from "../bridge/store.ts";
import { formatShare } from "../formats/numbers.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { openVaultDialog } from "./vault-dialog-state.ts";
import { rebuildStore } from "./vault-rebuilds.ts";

/** The vault that is being rebuilt. Nothing while none is. */
export function RebuildIndicator() {
  // Takes the first running one if there are several. Finished and failed rebuilds stay out.
  const running = useStore(rebuildStore).find(({ state }) => state === "running");
  if (!running) return null;
  // Progress counts to 100 and is rounded down: 99.7 becomes 0.99, so the share doesn't look
  // complete too early.
  const { vaultId, name, progress } = running;
  return (
    <button
      type="button"
      onClick={() => openVaultDialog({ kind: "rebuild", vaultId })}
      className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 tabular-nums hover:bg-surface-3 hover:text-text-primary"
    >
      <Spinner className="size-3!" />
      <span className="max-w-56 truncate">Rebuilding {name}</span>
      <span>{formatShare(Math.floor(progress) / 100)}</span>
    </button>
  );
}
