import { useMutation } from "@tanstack/react-query";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { explainMishap } from "./describe-end.ts";
import type { ImportRun } from "./import-run.ts";
import { runStore } from "./import-runs.ts";
import { isOpen } from "./list-runs.ts";
import { chooseOtherFile, repeatImport } from "./start-import.ts";

const COLORS = { Failed: "text-error-foreground", Interrupted: "text-warning-foreground", Cancelled: "" };

/** Why an import came to nothing, what of it was kept, and the ways on. */
export function Mishap({ run }: { run: ImportRun }) {
  const canMakeGood = isOpen(run, useStore(runStore));
  const repetition = useMutation({ mutationFn: () => repeatImport(run) });
  const choice = useMutation({ mutationFn: () => chooseOtherFile(run) });
  const { label, reason, remains, needsOtherFile } = explainMishap(run);
  const repeat = (
    <Button key="repeat" size="small" busy={repetition.isPending} onClick={() => repetition.mutate()}>
      {run.state === "interrupted" ? "Continue" : "Try again"}
    </Button>
  );
  const choose = run.operation !== "reparse" && (
    <Button key="choose" size="small" busy={choice.isPending} onClick={() => choice.mutate()}>
      Choose another file
    </Button>
  );
  return (
    <>
      <p className="break-words text-text-secondary">
        <span className={cx("font-medium", COLORS[label])}>{label}.</span> {reason} {remains}
      </p>
      {canMakeGood && (
        <div className="relative mt-2 mb-0.5 flex w-fit flex-wrap gap-2">
          {needsOtherFile ? [choose, repeat] : [repeat, choose]}
        </div>
      )}
    </>
  );
}
