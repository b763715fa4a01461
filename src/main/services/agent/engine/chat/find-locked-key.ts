import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import { readChatJobInput } from "./chat-job-input.ts";
import { needsLockedKey } from "./prepare-run-model.ts";

/** Whether a chat has to wait until its provider's key can be read, as after a start of the application. */
export async function findLockedKey(
  registry: AgentRegistry,
  whenSecretsOpen: () => Promise<void>,
  job: AgentJob,
): Promise<{ readonly removal: Promise<void> } | undefined> {
  if (job.type !== "chat") return undefined;
  const input = readChatJobInput(job);
  const agent = await resolveAgentForChatRun(registry, input.agentId);
  const isLocked = agent && (await needsLockedKey(registry.getProviderManager(), agent, input));
  return isLocked ? { removal: whenSecretsOpen() } : undefined;
}
