import { chosenModelOf, unchosenModelOf } from "../../../../../shared/agent/model-of-conversation.ts";
import { isModelBuiltIn } from "../agents/is-model-built-in.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import type { NamedModel, WantedModel } from "./prepare-run-model.ts";
import { isModelHere } from "./to-called-model.ts";

export interface Answerer extends NamedModel {
  /** Who may answer in its place: another one of this computer's server, or whoever answers where nobody has chosen. */
  readonly substitute?: "here" | "any" | undefined;
}

/**
 * Who is to answer: the model that was chosen for the message or the conversation, then the agent's, and where nobody has
 * chosen either, the one that answered last. What nobody chose may change, but never from this computer to a service.
 */
export function findAnswerer(
  { config }: Pick<ResolvedAgent, "config">,
  { modelId, providerId, conversation = {} }: WantedModel = {},
): Answerer {
  const chosen = modelId || chosenModelOf(conversation);
  if (chosen || providerId) return { modelId: chosen ?? config.model, providerId };
  const last = unchosenModelOf(conversation);
  const isUnchosen = isModelBuiltIn(config);
  const goesOn = last && (isUnchosen || (isModelHere(last) && !isModelHere(config.model)));
  const answerer = goesOn ? last : config.model;
  if (isModelHere(answerer)) return { modelId: answerer, substitute: "here" };
  return { modelId: answerer, substitute: isUnchosen ? "any" : undefined };
}
