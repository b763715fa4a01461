import { setImmediate as nextTurn } from "node:timers/promises";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { needsUnreadKey } from "../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import { readChatJobInput } from "./chat-job-input.ts";

/** Whether a chat has to wait until its provider's key can be read, as after a start of the application. */
export async function findLockedKey(
  registry: AgentRegistry,
  whenSecretsOpen: () => Promise<void>,
  job: Pick<AgentJob, "type" | "input">,
): Promise<{ readonly removal: Promise<void> } | undefined> {
  if (job.type !== "chat") return undefined;
  const input = readChatJobInput(job);
  const agent = await resolveAgentForChatRun(registry, input.agentId);
  if (!agent || !(await needsUnreadKey(registry.getProviderManager(), agent, input))) return undefined;
  const removal = whenSecretsOpen();
  // There is nothing to wait for where a key can't be read although all are unlocked.
  const areOpen = await Promise.race([removal.then(() => true), nextTurn(false)]);
  return areOpen ? undefined : { removal };
}
