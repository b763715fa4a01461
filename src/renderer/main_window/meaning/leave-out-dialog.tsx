/*
 * Asks for confirmation and then tells the main process to no longer include the source in the
 * search by meaning. The dialog gets the promise of that request, so a refusal can reach it and be
 * shown with the failure text.
 */
import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";

interface LeaveOutDialogProps {
  /**
   * The guid says which source is meant within the vault; the name serves only the texts.
   */
  readonly source: Pick<UiDatastore, "guid" | "name">;
  readonly onClose: () => void;
}

/** Ends the reading of a source's texts for good, until the user takes it in again. */
export function LeaveOutDialog({ source: { guid: datastoreGuid, name }, onClose }: LeaveOutDialogProps) {
  const { id: vaultId } = useVault();
  return (
    <ConfirmDialog
      title={`Leave “${name}” out of the search by meaning?`}
      consequence="It can still be found by its words. You can take it in again in the settings, and then all of it is read again."
      danger={false}
      confirmLabel="Leave out"
      failure={`“${name}” was not left out.`}
      onConfirm={() => ask(EmbeddingIpcChannel.INCLUDE_SOURCE, { vaultId, datastoreGuid, isIncluded: false })}
      onClose={onClose}
    />
  );
}
