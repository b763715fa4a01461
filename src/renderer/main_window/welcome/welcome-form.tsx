/*
 * Gives the steps of the welcome their common frame: heading, fields, error and buttons. Whichever
 * way the form is submitted, the event ends in one mutation that carries the label of the chosen
 * way to the step's onSubmit. While that runs, all buttons are disabled and the chosen one is
 * busy; if it rejects, the error appears below the fields.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { useSubmission } from "../primitives/use-submission.ts";
import { Problem } from "../problems/problem.tsx";
import { welcomeDraft } from "./welcome-draft.ts";

export interface WelcomeStepProps {
  readonly onNext: () => void;
  readonly onBack: () => void;
}

interface WelcomeFormProps {
  readonly title: string;
  readonly introduction: ReactNode;
  readonly isReady?: boolean;
  /** What failed: "Your name could not be saved." */
  readonly failure: string;
  /** The ways on, the usual one first. */
  readonly ways?: readonly [string, ...string[]];
  /**
   * Receives the label of the chosen way. It must reject on failure, since that is what brings up
   * the error.
   */
  readonly onSubmit: (way: string) => Promise<unknown>;
  readonly onBack?: () => void;
  readonly children: ReactNode;
}

/** One step: what it is about, its fields, and the ways on once they are saved. */
export function WelcomeForm({ title, introduction, isReady = true, children, ...form }: WelcomeFormProps) {
  const { ways = ["Continue"], onBack } = form;
  const heading = useRef<HTMLHeadingElement>(null);
  const submission = useSubmission(form.onSubmit, useStore(welcomeDraft));
  useEffect(() => {
    // React has applied a field's autoFocus before this effect runs, so such a field keeps the
    // focus. Otherwise the heading takes it, and screen readers announce the new step.
    const hasField = document.activeElement instanceof HTMLInputElement;
    if (!hasField) heading.current?.focus();
  }, []);
  return (
    <form
      className="animate-fade"
      // As from a field, where a step has one.
      onKeyDown={({ key, repeat, target, currentTarget }) => {
        // Key repeats are ignored so that an Enter held down since the last step doesn't submit
        // this one too. Enter on a button or in a field is left to the browser, which would
        // otherwise cause a second submission.
        if (key === "Enter" && !repeat && target === heading.current) currentTarget.requestSubmit();
      }}
      onSubmit={(event) => {
        event.preventDefault();
        const { submitter } = event.nativeEvent as SubmitEvent;
        // Submitting from the heading has no submitter, so the first way is taken. Enter in a
        // field comes to the same, as browsers then use the form's first submit button.
        submission.mutate((submitter as HTMLButtonElement | null)?.value || ways[0]);
      }}
    >
      <h1
        ref={heading}
        tabIndex={-1}
        className="text-3xl font-semibold tracking-tight outline-none tight:text-2xl"
      >
        {title}
      </h1>
      <div className="mt-2 text-base text-text-secondary">{introduction}</div>
      <div className="mt-7 flex flex-col gap-6">
        {children}
        {submission.isError && <Problem what={form.failure} error={submission.error} />}
      </div>
      <footer className="mt-8 flex flex-wrap items-center gap-2">
        {ways.map((way, index) => (
          <Button
            key={way}
            type="submit"
            value={way}
            kind={index === 0 ? "primary" : "normal"}
            size="large"
            disabled={!isReady || submission.isPending}
            busy={submission.isPending && submission.variables === way}
          >
            {way}
          </Button>
        ))}
        {onBack && (
          <Button kind="quiet" size="large" disabled={submission.isPending} onClick={onBack}>
            Back
          </Button>
        )}
      </footer>
    </form>
  );
}
