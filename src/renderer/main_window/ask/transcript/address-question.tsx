/*
 * Stands between a click on an address in an answer and the browser. The dialog exists only while
 * the store writtenAddress holds an address; confirming hands that to openAddress, and closing
 * sets the store back to null.
 */
import { useStore } from "../../bridge/store.ts";
import { openAddress } from "../../content/links/open-address.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { writtenAddress } from "./written-address.ts";

/** Shows an address of the assistant before it is opened. */
export function AddressQuestion() {
  const url = useStore(writtenAddress);
  // Must come before the dialog is built: new URL throws on text that is no complete address, so
  // whatever enters the store has to parse.
  if (url === null) return null;
  return (
    <ConfirmDialog
      title="Open this page?"
      consequence={`The assistant wrote this address. ${new URL(url).host} gets all that stands in it.`}
      confirmLabel="Open page"
      danger={false}
      failure="The page could not be opened."
      onConfirm={async () => openAddress(url)}
      onClose={() => writtenAddress.set(null)}
    >
      <p className="max-h-40 overflow-y-auto rounded-md bg-surface-1 px-3 py-2 font-mono text-xs wrap-anywhere select-text">
        {url}
      </p>
    </ConfirmDialog>
  );
}
