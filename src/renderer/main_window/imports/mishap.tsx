/*
 * Shows an import that ended without success: its reason, what remains, and up to two buttons to
 * repeat it or to choose another file. The wording comes from explainMishap, and its label also
 * picks the colour and the text of the repeat button. If the import stopped over planned
 * deletions, a checkbox for consent decides what the repetition is allowed to do.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { goTo } from "../routing/route.ts";
import { RemovalConsent } from "../sources/removal-consent.tsx";
import { explainMishap } from "./describe-end.ts";
import type { ImportRun } from "./import-run.ts";
import { chooseOtherFile, repeatImport } from "./start-import.ts";

/**
 * The keys here and in REPEAT_LABELS have to match the labels that explainMishap gives.
 */
const COLORS = { Failed: "text-error-foreground", Interrupted: "text-warning-foreground", Cancelled: "" };

interface MishapProps {
  readonly run: ImportRun;
  /** Whether it is still to be made good. */
  readonly isOpen: boolean;
}

const REPEAT_LABELS = { Failed: "Try again", Interrupted: "Try again", Cancelled: "Import again" };

/** Why an import came to nothing, what of it was kept, and the ways on. */
export function Mishap({ run, isOpen }: MishapProps) {
  // Consent is asked only for an import begun by hand. For others the planned deletions are
  // ignored here, and no checkbox appears.
  const deletion = run.isByHand ? run.error?.deletion : undefined;
  const [hasConsent, setConsent] = useState(false);
  // The consent holds the number or list of deletions that was planned when the import failed, not
  // a general permission. Without the tick it stays undefined, and the repetition is sent without
  // any.
  const consent =
    deletion && hasConsent
      ? { confirmedDeletions: deletion.plannedDeletions, takesOutMissing: run.takesOutMissing === true }
      : undefined;
  // Stays on this screen when repeatImport reports that nothing was begun.
  const repetition = useMutation({
    mutationFn: () => repeatImport(run, consent),
    // The new one is an import of its own, which is followed there.
    onSuccess: (hasBegun) => hasBegun && goTo("/imports"),
  });
  const choice = useMutation({ mutationFn: () => chooseOtherFile(run) });
  const { label, reason, remains, needsOtherFile } = explainMishap(run);
  // Some say what to do step by step.
  const separator = reason.includes("\n") ? "\n\n" : " ";
  // There must be something to read again: a source, files or a fetch. Updates, reparses and
  // interrupted imports pass without one.
  const isRepeatable =
    run.source || run.files || run.isFetched || run.operation !== "import" || run.state === "interrupted";
  const repeat = isRepeatable && (
    <Button
      key="repeat"
      size="small"
      kind={consent ? "danger" : "normal"}
      busy={repetition.isPending}
      onClick={() => repetition.mutate()}
    >
      {REPEAT_LABELS[label]}
    </Button>
  );
  // A reparse reads no new file, so it offers no choice. A cancelled import offers one only when
  // it can't be repeated, and then as "Choose the file again".
  const choose = run.operation !== "reparse" && (run.state !== "cancelled" || !isRepeatable) && (
    <Button key="choose" size="small" busy={choice.isPending} onClick={() => choice.mutate()}>
      {run.isFetched ? "Check the token" : isRepeatable ? "Choose another file" : "Choose the file again"}
    </Button>
  );
  return (
    <>
      <p className="break-words whitespace-pre-line text-text-secondary">
        <span className={cx("font-medium", COLORS[label])}>{label}.</span> {reason}
        {separator}
        {remains}
      </p>
      {isOpen && (
        <div className="relative mt-2 mb-0.5 flex w-fit flex-col gap-3">
          {deletion && (
            <RemovalConsent entries={deletion.entries} checked={hasConsent} onChange={setConsent} />
          )}
          <div className="flex flex-wrap gap-2">{needsOtherFile ? [choose, repeat] : [repeat, choose]}</div>
        </div>
      )}
    </>
  );
}
