/*
 * Asks for confirmation, clears the cached link previews of the current vault and measures its
 * storage again.
 */
import { LinkPreviewIpcChannel } from "../../../../shared/channels/link-previews.ts";
import { ask } from "../bridge/ask.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { remeasure } from "./storage-use.ts";

export function DeletePreviewsDialog({ onClose }: { readonly onClose: () => void }) {
  const { id: vaultId } = useVault();
  const deletePreviews = async () => {
    await ask(LinkPreviewIpcChannel.CLEAR_CACHE, { vaultId });
    // Comes after the clearing, or the sizes would still count the previews. If the clearing
    // fails, this is skipped and the error goes on to the dialog's onConfirm.
    await remeasure(vaultId);
  };
  return (
    <ConfirmDialog
      title="Delete all previews of web pages?"
      consequence="Their titles, descriptions and pictures leave this vault. Your links and bookmarks stay, and you can fetch a preview again as long as its page is there."
      confirmLabel="Delete previews"
      failure="The previews could not be deleted."
      onConfirm={deletePreviews}
      onClose={onClose}
    />
  );
}
