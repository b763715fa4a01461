import { useMutation } from "@tanstack/react-query";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "../primitives/button.tsx";
import { Problem } from "../problems/problem.tsx";

export interface WelcomeStepProps {
  readonly onNext: () => void;
  readonly onBack: () => void;
}

interface WelcomeFormProps {
  readonly title: string;
  readonly introduction: ReactNode;
  readonly submitLabel?: string;
  readonly isReady?: boolean;
  /** What failed: "Your name could not be saved." */
  readonly failure: string;
  readonly onSubmit: () => Promise<unknown>;
  readonly onBack?: () => void;
  /** Beside the button that goes on. */
  readonly otherWay?: ReactNode;
  readonly children: ReactNode;
}

/** One step: what it is about, its fields, and the way on once they are saved. */
export function WelcomeForm({ title, introduction, isReady = true, children, ...form }: WelcomeFormProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  const submission = useMutation({ mutationFn: form.onSubmit });
  useEffect(() => {
    const hasField = document.activeElement instanceof HTMLInputElement;
    if (!hasField) heading.current?.focus();
  }, []);
  return (
    <form
      className="animate-fade"
      onSubmit={(event) => {
        event.preventDefault();
        if (isReady && !submission.isPending) submission.mutate();
      }}
    >
      <h1 ref={heading} tabIndex={-1} className="text-3xl font-semibold tracking-tight outline-none">
        {title}
      </h1>
      <div className="mt-2 text-base text-text-secondary">{introduction}</div>
      <div className="mt-7 flex flex-col gap-6">
        {children}
        {submission.isError && <Problem what={form.failure} error={submission.error} />}
      </div>
      <footer className="mt-8 flex flex-wrap items-center gap-2">
        <Button type="submit" kind="primary" size="large" disabled={!isReady} busy={submission.isPending}>
          {form.submitLabel ?? "Continue"}
        </Button>
        {form.otherWay}
        {form.onBack && (
          <Button kind="quiet" size="large" onClick={form.onBack}>
            Back
          </Button>
        )}
      </footer>
    </form>
  );
}
