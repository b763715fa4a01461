/*
 * Shows which step the freeing has reached, read from freeingStore, with a button to stop it.
 */
import { useMutation } from "@tanstack/react-query";
import { useStore } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Progress } from "../primitives/progress.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { freeingStore, stopFreeing } from "./freeing.ts";

/**
 * The keys are the steps that freeing.ts can set; a new step there needs a text here.
 */
const STEPS = {
  checking: "Checking that earlier states can be put together",
  clearing: "Clearing what is not needed",
  shrinking: "Shrinking the database",
};

/** Nothing while no space is being freed. */
export function FreeingNotice() {
  const freeing = useStore(freeingStore);
  const stop = useMutation({
    mutationFn: stopFreeing,
    // Concerns only the request to stop. Failures of the freeing itself are notified by
    // freeing.ts.
    onError: (error) => notify("error", `It could not be stopped. ${explainBriefly(error)}`),
  });
  if (!freeing) return null;
  // Used as visible text and as the label of the progress bar, which gets no value because the
  // store holds no percentage.
  const label = STEPS[freeing.step];
  return (
    <div role="status" className="rounded-lg bg-surface-1 p-3.5">
      <div className="mb-2.5 flex flex-wrap items-center justify-between gap-2">
        <p>{label}</p>
        <Button size="small" busy={freeing.isStopping} onClick={() => stop.mutate()}>
          Stop
        </Button>
      </div>
      <Progress label={label} />
    </div>
  );
}
