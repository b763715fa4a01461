/*
 * Shows that a source is being taken back and offers to stop it. The run itself belongs to goBack;
 * this sends the request to stop and reads from the shared store whether one is under way.
 */
import { useMutation } from "@tanstack/react-query";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../../bridge/store.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useVault } from "../../queries/vault-context.ts";
import { goingBackStore, stopGoingBack } from "./going-back.ts";

/** Says that a source is being taken back, and stops that. */
export function GoingBackNotice({ datastore, className }: { datastore: UiDatastore; className: string }) {
  const { id: vaultId } = useVault();
  // Read from the store and not from the mutation, so the button is still busy when the screen was
  // left and opened again. Without an entry for this source it is false.
  const isStopping = useStore(goingBackStore).get(datastore.guid)?.isStopping ?? false;
  const stop = useMutation({
    // This settles when the request to stop is answered. The entry in the store goes when goBack
    // itself comes to its end.
    mutationFn: () => stopGoingBack(vaultId, datastore.guid),
    onError: (error) => notify("error", `It could not be stopped. ${explainBriefly(error)}`),
  });
  return (
    <div role="status" className={className}>
      <p className="mb-2.5 font-medium">Going back</p>
      <Progress label="Going back" />
      <div className="mt-2.5 flex flex-wrap items-center justify-between gap-3">
        <p className="text-text-secondary">It goes on when you leave this screen.</p>
        <Button size="small" busy={isStopping} onClick={() => stop.mutate()}>
          Stop
        </Button>
      </div>
    </div>
  );
}
