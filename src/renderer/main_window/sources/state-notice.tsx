/*
 * Shows one notice for a source, chosen by the state that useSourceState reports, or nothing when
 * there is no state. Deletion progress comes from deletionStore and the import from runStore, both
 * looked up by the guid of the source. Going back and a running import are drawn by components of
 * their own. A half-deleted or incomplete source gets a button here, which asks about deletion
 * again or starts the import anew.
 */
import { useMutation } from "@tanstack/react-query";
import { RotateCcw, Trash2 } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { ActiveImport } from "../imports/active-import.tsx";
import { datastoreGuidOf, isActive } from "../imports/import-run.ts";
import { runStore } from "../imports/import-runs.ts";
import { retryInterrupted } from "../imports/retry-interrupted.ts";
import { repeatImport } from "../imports/start-import.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Progress } from "../primitives/progress.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useVault } from "../queries/vault-context.ts";
import { deletionStore } from "./deletions.ts";
import { GoingBackNotice } from "./history/going-back-notice.tsx";
import { askToDelete } from "./source-question.ts";
import { useSourceState } from "./use-source-state.ts";

/** What goes on with the source, or went wrong, and what can be done about it. */
export function StateNotice({ datastore }: { datastore: UiDatastore }) {
  const vault = useVault();
  const state = useSourceState(datastore);
  // Undefined while the store holds no running deletion for this guid; only the "deleting" case
  // reads it.
  const percentage = useStore(deletionStore).running.get(datastore.guid);
  const runs = useStore(runStore).filter((each) => datastoreGuidOf(each) === datastore.guid);
  // An active run wins over the order in the store: with a finished run first and an active one
  // second, the second is taken. Without an active one the first is used, and without any run this
  // is undefined.
  const run = runs.find(isActive) ?? runs[0];
  const retry = useMutation({
    mutationFn: async () => {
      // A run that the store still knows can be repeated as it was. Without one, only the
      // datastore and the vault are left to start from.
      await (run ? repeatImport(run) : retryInterrupted(datastore, vault.id));
    },
    onError: (error) => notify("error", `The import could not be started. ${explainBriefly(error)}`),
  });
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (!state) return null;
  const notice = "mb-8 rounded-lg bg-surface-1 p-3.5";
  switch (state.kind) {
    case "deleting":
      return (
        <div role="status" className={notice}>
          <p className="mb-2.5 font-medium">{state.label}</p>
          <Progress label="Deleting" value={percentage} />
          <p className="mt-2.5 text-text-secondary">It goes on when you leave this screen.</p>
        </div>
      );
    case "importing":
      return (
        <div className={notice}>
          <ul>{run && <ActiveImport run={run} />}</ul>
        </div>
      );
    case "going-back":
      return <GoingBackNotice datastore={datastore} className={notice} />;
    case "half-deleted":
      return (
        <div className={notice}>
          <p className="font-medium">A part of this source is deleted</p>
          <p className="mt-0.5 mb-3 text-text-secondary">
            The deletion was interrupted. It is taken up again when Kestrune starts, or now if you want.
          </p>
          <Button size="small" icon={Trash2} onClick={() => askToDelete([datastore])}>
            Delete the rest
          </Button>
        </div>
      );
    case "incomplete":
      return (
        <div className={notice}>
          <p className="font-medium">This source is not complete</p>
          <p className="mt-0.5 mb-3 text-text-secondary">
            Its import was interrupted. What had arrived can be read. The next try begins from the start.
          </p>
          <Button size="small" icon={RotateCcw} busy={retry.isPending} onClick={() => retry.mutate()}>
            Import it again
          </Button>
        </div>
      );
  }
}
