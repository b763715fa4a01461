import {
  getRunPublisher,
  type RunPublisher,
  registerRunPublisher,
  unregisterRunPublisher,
} from "../../../action-registry/run-publishers.ts";
import type { RunClock } from "./run-clock.ts";

/** Stops a run's clock whenever one of its actions asks the user. Gives what ends this. */
export function followApprovals(runId: string, clock: RunClock, ownPublisher?: RunPublisher): () => void {
  const registered = getRunPublisher(runId);
  const publisher = registered ?? ownPublisher;
  registerRunPublisher(runId, {
    publishHITLRequested(event) {
      clock.pause();
      publisher?.publishHITLRequested(event);
    },
    publishHITLResolved(event) {
      clock.resume();
      publisher?.publishHITLResolved(event);
    },
    publishPolicyDecision: (event) => publisher?.publishPolicyDecision(event),
    publishCostPreviewRequested: (event) => publisher?.publishCostPreviewRequested(event),
    publishCostPreviewResolved: (event) => publisher?.publishCostPreviewResolved(event),
    publishEnrichedToolResult: (event) => publisher?.publishEnrichedToolResult(event),
  });
  return () => {
    if (registered) registerRunPublisher(runId, registered);
    else unregisterRunPublisher(runId);
  };
}
