import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import type { KestruneBusIntegration } from "../../events/kestrune-bus-integration.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { RunFloor } from "../jobs/job-manager.ts";
import type { ChatJobInput } from "./chat-job-input.ts";

/** A question that is about to be answered. */
export interface StartedChat {
  readonly executionId: string;
  readonly input: ChatJobInput;
  readonly agent: ResolvedAgent;
  /** Where it stands in its conversation, if it could be written. */
  readonly question: MessagePosition | undefined;
  readonly telemetry: KestruneBusIntegration;
  readonly signal: AbortSignal;
  readonly floor?: RunFloor | undefined;
}
