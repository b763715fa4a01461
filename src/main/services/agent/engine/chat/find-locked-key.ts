import { setImmediate as nextTurn } from "node:timers/promises";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { type NamedModel, needsUnreadKey } from "../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import { readWorkflowModel } from "../threads/read-workflow-model.ts";
import { readChatJobInput } from "./chat-job-input.ts";

type PendingJob = Pick<AgentJob, "type" | "input" | "metadata">;

/** Whether a job has to wait until its provider's key can be read, as after a start of the application. */
export async function findLockedKey(
  registry: AgentRegistry,
  whenSecretsOpen: () => Promise<void>,
  job: PendingJob,
): Promise<{ readonly removal: Promise<void> } | undefined> {
  const model = await findModelOf(registry, job);
  if (!model || !(await needsUnreadKey(registry.getProviderManager(), model))) return undefined;
  const removal = whenSecretsOpen();
  // There is nothing to wait for where a key can't be read although all are unlocked.
  const areOpen = await Promise.race([removal.then(() => true), nextTurn(false)]);
  return areOpen ? undefined : { removal };
}

async function findModelOf(registry: AgentRegistry, job: PendingJob): Promise<NamedModel | undefined> {
  if (job.type === "workflow") return readWorkflowModel(job);
  if (job.type !== "chat") return undefined;
  const { agentId, modelId, providerId } = readChatJobInput(job);
  const agent = await resolveAgentForChatRun(registry, agentId);
  return agent && { modelId: modelId ?? agent.config.model, providerId };
}
