import { type NextStep, type Refusal, tellBesideButton } from "../../../../shared/imports/refusal.ts";
import { takeStep } from "./open-dropped.ts";
import { StepButton } from "./step-button.tsx";
import { TextWithActions } from "./text-with-actions.tsx";

interface RefusedProps {
  readonly refusal: Refusal;
  /** Of the file or folder, where the reason might be that of another one. */
  readonly name?: string;
  readonly onStep?: (step: NextStep) => void;
}

/** Why something isn't imported, with a button for what Kestrune can do about it. */
export function Refused({ refusal, name, onStep = takeStep }: RefusedProps) {
  const { reason, nextStep } = refusal;
  const text = tellBesideButton(refusal);
  return (
    <TextWithActions actions={<StepButton size="small" step={nextStep} onStep={onStep} />}>
      <p className="wrap-anywhere">{name && !reason.includes(name) ? `${name}: ${text}` : text}</p>
    </TextWithActions>
  );
}
