import { useMutation } from "@tanstack/react-query";
import type { ApprovalFact } from "../../../../shared/actions/approval-payload.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { ask } from "../bridge/ask.ts";
import { Button } from "../primitives/button.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";

interface WholeFactProps {
  readonly questionId: string;
  readonly fact: ApprovalFact;
}

/** The beginning of a long text, and all of it for whoever wants to know what they allow. */
export function WholeFact({ questionId, fact }: WholeFactProps) {
  const { label, value } = fact;
  const { data, error, isPending, mutate } = useMutation({
    mutationFn: async () => {
      const whole = await ask(AgentIpcChannel.HITL_GET_WHOLE_FACT, {
        requestId: questionId,
        fact: { label, value },
      });
      if (whole === null) throw new Error("Nobody waits for an answer any more.");
      return whole;
    },
  });
  const isWhole = data !== undefined;
  return (
    <div ref={isWhole ? takeFocus : undefined} tabIndex={isWhole ? -1 : undefined} className="outline-none">
      {showHidden(data ?? value)}
      {!isWhole && (
        <div className="my-1">
          <Button size="small" busy={isPending} onClick={() => mutate()}>
            Show all of it
          </Button>
        </div>
      )}
      {error && <span role="alert">{explainBriefly(error)}</span>}
    </div>
  );
}

/** The button that was pressed is gone, and the arrow keys are to scroll what it has shown. */
const takeFocus = (element: HTMLElement | null) => element?.focus({ preventScroll: true });
