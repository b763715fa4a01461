/*
 * Shows a failure as an alert with up to two ways out: asking again and opening settings. It
 * decides nothing about the cause; each line and button appears only if its value is there. An
 * empty message therefore leaves just the title.
 */
import { KeyRound, RotateCw, TriangleAlert } from "lucide-react";
import { Button } from "../../primitives/button.tsx";
import { goTo } from "../../routing/route.ts";
import type { AnswerFailure } from "./find-failure.ts";

interface FailureProps {
  /**
   * Its `settings` value does two things: it is the last part of the route that the button opens,
   * and it chooses the label. A new value needs a matching route, and gets the label for the
   * assistant's settings unless that is changed too.
   */
  readonly failure: AnswerFailure;
  /** What the attempts took all the same. */
  readonly cost?: string | undefined;
  /**
   * Without it there is no button to ask again.
   */
  readonly onAskAgain?: (() => void) | undefined;
}

/** Why there is no answer, and what to do about it. */
export const Failure = ({ failure: { title, message, settings }, cost, onAskAgain }: FailureProps) => (
  <div role="alert" className="flex items-start gap-3 rounded-xl bg-accent-destructive/8 p-3.5">
    <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-error-foreground" />
    <div className="min-w-0 flex-1">
      <p className="font-medium">{title}</p>
      {message && <p className="mt-0.5 wrap-anywhere text-text-secondary">{message}</p>}
      {cost && <p className="mt-0.5 text-text-secondary">It has cost {cost} all the same.</p>}
      <div className="mt-3 flex flex-wrap gap-2">
        {onAskAgain && (
          <Button size="small" icon={RotateCw} onClick={onAskAgain}>
            Ask again
          </Button>
        )}
        {settings && (
          <Button size="small" icon={KeyRound} onClick={() => goTo(`/settings/${settings}`)}>
            {settings === "models" ? "Open the settings for models" : "Open the assistant’s settings"}
          </Button>
        )}
      </div>
    </div>
  </div>
);
