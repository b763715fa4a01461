import { useStore } from "../../bridge/store.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { consentRequest, prepareStorage } from "./unlock-secrets.ts";

/** Asks before secrets are used on a computer that can't protect them. Shown over whatever screen needs them. */
export default function ConsentDialog() {
  const request = useStore(consentRequest);
  if (!request) return null;
  return (
    <ConfirmDialog
      title="Go on without protection?"
      consequence="This computer has no keyring that could protect tokens and keys. Whoever can read your files could read them too. To be safe, cancel, and set up a keyring such as GNOME Keyring or KWallet first."
      confirmLabel="Go on unprotected"
      failure="The place for them could not be opened."
      onConfirm={async () => {
        await prepareStorage({ acceptPlaintextFallback: true });
        request.answer(true);
      }}
      onClose={() => request.answer(false)}
    />
  );
}
