import { useMutation } from "@tanstack/react-query";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../../bridge/store.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { datastoreGuidOf, isActive } from "../import-run.ts";
import { listRuns, runStore } from "../import-runs.ts";

interface UpdateButtonProps {
  readonly datastore: UiDatastore;
  /** Done when the update is on its way or over. Gives the reason if there can be none. */
  readonly onUpdate: () => Promise<string | undefined>;
}

/** Brings a source up to date with what lies on this computer. */
export function UpdateButton({ datastore: { guid, name }, onUpdate }: UpdateButtonProps) {
  const runs = useStore(runStore).filter((run) => datastoreGuidOf(run) === guid);
  const update = useMutation({
    mutationFn: onUpdate,
    onMutate: () => Date.now(),
    onSuccess(obstacle, _request, startedAt) {
      // An import that was begun tells of its end by itself, also after nobody waits for it any more.
      const isTold = listRuns().some((run) => datastoreGuidOf(run) === guid && run.startedAt >= startedAt);
      if (obstacle !== undefined && !isTold) notify("error", `“${name}” could not be updated. ${obstacle}`);
    },
    onError: (error) => notify("error", `“${name}” could not be updated. ${explainBriefly(error)}`),
  });
  return (
    <Button
      size="small"
      aria-label={`Update “${name}”`}
      busy={update.isPending || runs.some(isActive)}
      onClick={() => update.mutate()}
    >
      Update
    </Button>
  );
}
