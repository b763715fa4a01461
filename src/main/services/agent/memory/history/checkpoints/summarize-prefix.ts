/*
 * Writes summaries for the messages before a given position. Those that no usable summary covers
 * are cut into steps by token cost, and each step gets a checkpoint that also takes in the one
 * before, so the last stands for the whole beginning. A step is told the previous step's text,
 * which is why the steps run one after the other and stop at the first that ends without a
 * summary.
 */
import { messageOf } from "../../../../../libs/message-of.ts";
import type { AgentMessage } from "../../messages/agent-message.ts";
import { toInjectedSummary } from "../injected-summary.ts";
import { costOf } from "../select-sliding-window.ts";
import { summarizeForCheckpoint } from "./checkpoint-summarizer.ts";
import { type PrefixRequest, readTrimmedPrefix } from "./read-trimmed-prefix.ts";
import type { SummaryCheckpoint } from "./summary-checkpoint.ts";
import type { SummaryCheckpointOptions } from "./summary-checkpoint-options.ts";

const GENERATOR = "sliding-window-summary-checkpoint";
const STEP_TOKENS = 40_000;

/**
 * Sums up the beginning of a conversation: what has a summary already, together with what follows it. A long stretch takes
 * several steps, and none is lost when the application ends in between. A summary that fails is kept as such.
 */
export async function summarizePrefix(
  options: SummaryCheckpointOptions,
  request: Omit<PrefixRequest, "checkpoints">,
): Promise<void> {
  const { continues, messages } = await readTrimmedPrefix({ ...request, checkpoints: options.store });
  let latest = continues;
  for (const step of cutIntoSteps(messages)) {
    // Asked anew before each step, since the conversation can be cleared while a summarizer is at
    // work.
    if (await isCleared(request)) return;
    latest = await summarizeStep(options, step, latest);
    // Without a text, the next step would claim to cover messages that its summarizer was not told
    // of.
    if (!latest.summary) return;
  }
}

async function summarizeStep(
  { store, summarizer, generator = GENERATOR, generatorMetadata }: SummaryCheckpointOptions,
  messages: readonly [AgentMessage, ...AgentMessage[]],
  continues: SummaryCheckpoint | undefined,
): Promise<SummaryCheckpoint> {
  const [{ threadId }] = messages;
  const checkpoint = await store.createPending({
    threadId,
    coveredMessages: messages,
    continues,
    generator,
    generatorMetadata,
  });
  // A checkpoint left pending or failed by an earlier attempt is tried again; one that was written
  // is used as it is.
  const isWritten = checkpoint.status === "ready" || checkpoint.status === "superseded";
  if (isWritten || !summarizer) return checkpoint;
  try {
    const earlier = continues?.summary ? [toInjectedSummary(continues.summary)] : [];
    const summary = await summarizeForCheckpoint(summarizer, [...earlier, ...messages], checkpoint);
    // Awaited within the try, so that a failed write also ends in markFailed.
    return await store.markReady(checkpoint.id, { ...summary, generatorMetadata: summary.metadata });
  } catch (error) {
    return store.markFailed(checkpoint.id, { reason: messageOf(error) });
  }
}

// Whoever clears a conversation wants no summary of it either.
async function isCleared({ store, threadId, before }: Omit<PrefixRequest, "checkpoints">): Promise<boolean> {
  return (await store.getMessages(threadId, { limit: 1, before })).length === 0;
}

function cutIntoSteps(messages: readonly AgentMessage[]): [AgentMessage, ...AgentMessage[]][] {
  const steps: [AgentMessage, ...AgentMessage[]][] = [];
  let stepTokens = 0;
  for (const message of messages) {
    const cost = costOf(message);
    const step = steps.at(-1);
    // Costs of 30,000, 10,000 and 5 give two steps, as the first two fill 40,000 exactly. A
    // message above the limit gets a step of its own.
    if (step && stepTokens + cost <= STEP_TOKENS) {
      step.push(message);
      stepTokens += cost;
    } else {
      steps.push([message]);
      stepTokens = cost;
    }
  }
  return steps;
}
