import { labelOfStep, type NextStep } from "../../../../shared/imports/refusal.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";

interface StepButtonProps extends Pick<ButtonProps, "kind" | "size"> {
  readonly step: NextStep;
  readonly onStep: (step: NextStep) => void;
}

/** What Kestrune can do after a refusal. Nothing for mere advice. */
export function StepButton({ step, onStep, ...looks }: StepButtonProps) {
  const label = labelOfStep(step);
  if (!label) return null;
  return (
    <Button {...looks} className="max-w-full" title={label} onClick={() => onStep(step)}>
      {/* Folders may have long names. */}
      <span className="truncate">{label}</span>
    </Button>
  );
}
