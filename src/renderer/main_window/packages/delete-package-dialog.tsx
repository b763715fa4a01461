/*
 * Asks before a package is deleted, as long as `packageToDelete` holds one, and renders nothing
 * otherwise. Confirming deletes it, leaves its screen if that is open, and notifies.
 */
import { useStore } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { goTo, parseRoute } from "../routing/route.ts";
import { deletePackage, packageToDelete } from "./package-tasks.ts";
import { nameOf } from "./packages.ts";

export default function DeletePackageDialog() {
  const summary = useStore(packageToDelete);
  if (!summary) return null;
  const remove = async () => {
    await deletePackage(summary);
    // The route is read only after the deletion, so it is the one shown by then. Other screens
    // stay where they are, and a failed deletion reaches neither this nor the notice.
    const [part, jobId] = parseRoute(window.location.hash).parts;
    if (part === "packages" && jobId === summary.jobId) goTo("/packages", {}, { replace: true });
    notify("success", `Deleted “${nameOf(summary)}”`);
  };
  return (
    <ConfirmDialog
      title={`Delete “${nameOf(summary)}”?`}
      consequence="Its files go, which can’t be undone. The entries from which it was made stay in your vault."
      confirmLabel="Delete package"
      failure="The package could not be deleted."
      onConfirm={remove}
      onClose={() => packageToDelete.set(null)}
    />
  );
}
